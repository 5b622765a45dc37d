/* `sd`: SCSI disks, optical disks, and what USB sticks claim to be. */
#pragma once

#include "dev/disk/driver.h"
#include "dev/scsi/commands.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "kern/sync/rounds.h"
#include "kern/time/timer/callout.h"

/* `flags`, guarded by `chan_mtx`. */
enum : unsigned {
    SDF_ANCIENT = 0x10, /* at most 255 sectors at once */
    SDF_DIRTY = 0x20,   /* something written may be in the disk's cache only */
    SDF_SILENT = 0x40,  /* a transfer has had all its tries without an answer; none came since */
};

struct sd_softc {
    dk_softc sc_dksc;
    unsigned flags;
    scsipi_periph *sc_periph;
    disk_parms params;
    callout sc_callout; /* tries again to start transfers */
    rounds sc_flushes;
    std::uint8_t type;
    char name[16];
    char typename_[17]; /* the same, terminated */
};

enum sd_parms_result : int {
    SDGP_RESULT_OK = 0,
    SDGP_RESULT_OFFLINE = 1,
    SDGP_RESULT_UNFORMATTED = 2,
};

inline constexpr int SDRETRIES = 4;
inline constexpr int SD_DEFAULT_BLKSIZE = 512;
inline constexpr int SD_MODE_TIMEOUT = 6000;

/* A page of the disk's settings, behind a header and perhaps block descriptors. */
struct sd_mode_page {
    std::uint8_t data[8 + 8 + 32];
    bool big; /* the header has 8 bytes, not 4 */

    unsigned header() const { return big ? 8 : 4; }
    unsigned descriptors() const { return big ? data[6] << 8 | data[7] : data[3]; }
    std::uint8_t device_specific() const { return big ? data[3] : data[2]; }
    /* Null: not all of it is there. */
    std::uint8_t *page(unsigned size)
    {
        const unsigned at = header() + descriptors();
        return at + size <= sizeof(data) ? data + at : nullptr;
    }
};

extern cfattach sd_ca;
extern cfdriver sd_cd;
extern const cdevsw sd_cdevsw;
extern const bdevsw sd_bdevsw;

extern "C" {
int sd_get_parms(sd_softc *, disk_parms *, unsigned control);
std::uint64_t sd_read_capacity(scsipi_periph *, int *sector_size, unsigned control);
bool sd_validate_blksize(scsipi_periph *, int size); /* says so, unless the device is null */
int sd_mode_sense(sd_softc *, std::uint8_t byte2, sd_mode_page *, int size, int page,
                  unsigned control);
/* What was written until now leaves the disk's cache. */
int sd_flush(sd_softc *, which_round = which_round::next);
int sdioctl(dev_t, unsigned long command, void *data, int flags, lwp *);
}

inline sd_softc *sd_of(dev_t dev)
{
    return static_cast<sd_softc *>(device_lookup_private(&sd_cd, DISKUNIT(dev)));
}
inline bool is_removable(const sd_softc *sd)
{
    return sd->sc_periph->periph_flags & PERIPH_REMOVABLE;
}
