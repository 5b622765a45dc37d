/*
 * Drives a disk whose sectors are an array in memory, and lets tests make it refuse, fail, lose or
 * hold transfers. Requests from both device switches reach tdisk_strategy(), which hands them to
 * the common dk code; that calls tdisk_start(), and carry_out() copies the bytes and finishes the
 * buffer, either at once or when let_go() takes it from the held list. Tests steer this through
 * fields of memory_disk, some of which the driver counts down as it goes. create_memory_disk() has
 * to come first, as it also registers the driver.
 */
#include "kern/test/memory_disk.h"
#include "abi/errno.h"
#include "dev/disk/wedge.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/once.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/buffer/bufq.h"
#include <array>

static constinit cfdriver tdisk_cd = {.cd_name = "tdisk", .cd_class = DV_DISK};
static constinit int major_number = 400; /* which nobody has */

static memory_disk *disk_of(device *dev)
{
    return static_cast<memory_disk *>(device_private(dev));
}

static memory_disk *disk_of(dev_t dev)
{
    // Null for a unit that is not attached, which tdisk_open() turns into ENXIO.
    return static_cast<memory_disk *>(device_lookup_private(&tdisk_cd, DISKUNIT(dev)));
}

dev_t memory_disk::number(int part) const
{
    return MAKEDISKDEV(unsigned(major_number), device_unit(dk.sc_dev), part);
}

/* Does this write get to the disk? */
static bool is_written(memory_disk *md, buf *bp)
{
    // A count above 0 goes down, while -1 stays as it is. With 2, two writes succeed and the third
    // finds 0.
    if (md->writes_left != 0) {
        md->writes_left -= md->writes_left > 0;
        return true;
    }
    // Without a power failure a single write fails with EIO, and -1 lets the later ones through.
    // With one, the count stays at 0, so this write and those after it vanish without an error.
    if (!md->power_fails) {
        md->writes_left = -1;
        bp->b_error = EIO;
    }
    return false;
}

static void carry_out(memory_disk *md, buf *bp)
{
    const std::uint32_t secsize = md->dk.sc_dkdev.dk_geom.dg_secsize;
    std::size_t at = std::size_t(bp->b_rawblkno) * secsize;
    std::size_t length = std::size_t(bp->b_bcount);
    // For -1 this wraps to a huge number, which is why the sign is tested before it is used.
    const std::size_t bad = std::size_t(md->bad_sector) * secsize;

    /* Labels may lie, so that transfers of partitions go beyond the end of the disk. */
    if (std::uint64_t(bp->b_rawblkno) * secsize + length > md->size) {
        at = length = 0;
        bp->b_error = EIO;
    }
    // The sectors before the bad one are still moved. With sectors of 512 bytes, a transfer of
    // 2048 bytes from sector 10 and sector 12 bad, length becomes 1024 and b_resid is 1024 too.
    if (md->bad_sector >= 0 && bad >= at && bad < at + length) {
        length = bad - at;
        bp->b_error = EIO;
    }
    if (bp->b_flags & B_READ)
        memcpy(bp->b_data, md->bytes + at, length);
    else if (is_written(md, bp))
        memcpy(md->bytes + at, bp->b_data, length);
    bp->b_resid = bp->b_bcount - int(length);
    dk_done(&md->dk, bp);
}

static int tdisk_start(device *dev, buf *bp)
{
    memory_disk *md = disk_of(dev);
    // A refused buffer is neither noted nor kept here; EAGAIN leaves it with the dk code, which
    // starts it again later.
    if (md->refusals > 0) {
        md->refusals--;
        return EAGAIN;
    }
    // After 64 transfers the places are no longer noted, but started goes on counting and can
    // exceed the size of the array.
    if (md->started < int(std::size(md->order)))
        md->order[md->started] = bp->b_rawblkno;
    md->started++;
    if (!md->holds && !(md->holds_async && bp->b_flags & B_ASYNC)) {
        carry_out(md, bp);
        return 0;
    }
    md->held.push_back(bp);
    int count = 0;
    for ([[maybe_unused]] const buf &held : md->held)
        count++;
    md->most_held = max(md->most_held, count);
    return 0;
}

void memory_disk::let_go()
{
    // A buffer leaves the list before it is finished, because its owner may then free or reuse it.
    // The oldest goes first. holds does not change, so later transfers are kept again.
    while (buf *bp = held.pop_front())
        carry_out(this, bp);
}

static void tdisk_strategy(buf *bp)
{
    dk_strategy(&disk_of(bp->b_dev)->dk, bp);
}

static int tdisk_open(dev_t dev, int flags, int mode, lwp *l)
{
    memory_disk *md = disk_of(dev);
    return md ? dk_open(&md->dk, dev, flags, mode, l) : ENXIO;
}

static int tdisk_close(dev_t dev, int flags, int mode, lwp *l)
{
    return dk_close(&disk_of(dev)->dk, dev, flags, mode, l);
}

static int tdisk_ioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    memory_disk *md = disk_of(dev);
    // The count goes up first, so held_flush = 3 stops the third flush, which then looks once a
    // tick whether a test has changed the field. 0 stops none, as the first flush is number 1.
    if (command == DIO_SYNCCACHE)
        for (const int flush = ++md->flushed; md->held_flush == flush;)
            kpause("test", false, 1, nullptr);
    return dk_ioctl(&md->dk, dev, command, data, flags, l);
}

static int tdisk_read(dev_t dev, uio *uio, int)
{
    return physio(tdisk_strategy, nullptr, dev, B_READ, minphys, uio);
}

static int tdisk_write(dev_t dev, uio *uio, int)
{
    return physio(tdisk_strategy, nullptr, dev, 0, minphys, uio);
}

static int tdisk_firstopen(device *dev, dev_t, int, int)
{
    disk_of(dev)->opened++;
    return 0;
}

static int tdisk_lastclose(device *dev)
{
    disk_of(dev)->closed++;
    return 0;
}

static int tdisk_size(dev_t dev)
{
    return dk_size(&disk_of(dev)->dk, dev);
}

static constexpr dkdriver tdisk_driver = {
    .d_strategy = tdisk_strategy,
    .d_minphys = minphys,
    .d_open = tdisk_open,
    .d_close = tdisk_close,
    .d_diskstart = tdisk_start,
    .d_lastclose = tdisk_lastclose,
    .d_firstopen = tdisk_firstopen,
};

static constinit const bdevsw tdisk_bdevsw = {
    .d_open = tdisk_open,
    .d_close = tdisk_close,
    .d_strategy = tdisk_strategy,
    .d_ioctl = tdisk_ioctl,
    .d_dump = no_entry,
    .d_psize = tdisk_size,
    .d_discard = no_entry,
    .d_devtounit = disklabel_dev_unit,
    .d_cfdriver = &tdisk_cd,
    .d_flag = D_DISK | D_MPSAFE,
};

static constinit const cdevsw tdisk_cdevsw = {
    .d_open = tdisk_open,
    .d_close = tdisk_close,
    .d_read = tdisk_read,
    .d_write = tdisk_write,
    .d_ioctl = tdisk_ioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_devtounit = disklabel_dev_unit,
    .d_cfdriver = &tdisk_cd,
    .d_flag = D_DISK | D_MPSAFE,
};

static int tdisk_match(device *, cfdata *, void *)
{
    return 1;
}

static void tdisk_attach(device *, device *self, void *)
{
    // There are no bytes behind the disk yet; create_memory_disk() adds them after the attachment,
    // so nothing may be transferred before that.
    memory_disk *md = disk_of(self);
    dk_init(&md->dk, self, 0);
    disk_init(&md->dk.sc_dkdev, md->dk.sc_xname, &tdisk_driver);
    md->dk.sc_flags |= DKF_NOENTROPY;
    dk_attach(&md->dk);
    disk_attach(&md->dk.sc_dkdev);
    bufq_alloc(&md->dk.sc_bufq, BUFQ_DISK_DEFAULT, BUFQ_SORT_RAWBLOCK);
    // Left at zero, these would mean that sector 0 is bad and that the next write fails.
    md->bad_sector = -1;
    md->writes_left = -1;
    md->held.init();
}

static int tdisk_detach(device *self, int flags)
{
    memory_disk *md = disk_of(self);
    dk_softc *dk = &md->dk;
    if (int error = disk_begindetach(&dk->sc_dkdev, tdisk_lastclose, self, flags))
        return error;
    // Held transfers have to be finished while the bytes and the dk state still exist, or those
    // who wait for them would sleep on.
    md->let_go();
    dk_drain(dk);
    dkwedge_delall(&dk->sc_dkdev);
    bufq_free(dk->sc_bufq);
    disk_detach(&dk->sc_dkdev);
    disk_destroy(&dk->sc_dkdev);
    dk_detach(dk);
    kmem_free_array(md->bytes, md->size);
    return 0;
}

static constinit cfattach tdisk_ca = {
    .ca_name = "tdisk",
    .ca_devsize = sizeof(memory_disk),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = tdisk_match,
    .ca_attach = tdisk_attach,
    .ca_detach = tdisk_detach,
};

static int register_driver()
{
    int character_major = major_number;
    config_cfdriver_attach(&tdisk_cd);
    config_cfattach_attach("tdisk", &tdisk_ca);
    const int error =
        devsw_attach("tdisk", &tdisk_bdevsw, &major_number, &tdisk_cdevsw, &character_major);
    // Both numbers must come out equal, because number() serves for the block and the character
    // device alike.
    KASSERT(error == 0 && character_major == major_number);
    return error;
}

memory_disk *create_memory_disk(std::int64_t sectors, std::uint32_t secsize)
{
    static constinit once_t once = {};
    // FSTATE_STAR gives each new disk a free unit. The entry is static because the attached device
    // keeps pointing to it.
    static constinit cfdata entry = {"tdisk", "tdisk", 0, FSTATE_STAR, nullptr, 0, nullptr};
    RUN_ONCE(&once, register_driver);

    device *dev = config_attach_pseudo(&entry);
    KASSERT(dev);
    memory_disk *md = disk_of(dev);
    md->size = std::size_t(sectors) * secsize;
    md->bytes = kmem_zalloc_array<std::uint8_t>(md->size);
    md->dk.sc_dkdev.dk_geom = {
        .dg_secperunit = sectors, .dg_secsize = secsize, .dg_nsectors = 8, .dg_ntracks = 2};
    disk_set_info(dev, &md->dk.sc_dkdev, "memory");
    return md;
}

void remove_memory_disk(memory_disk *md)
{
    // The memory of md goes with the device, so the pointer is dead afterwards. The disk must be
    // closed by now, or the detachment is refused.
    const int error = config_detach(md->dk.sc_dev, DETACH_QUIET);
    KASSERT(error == 0);
}

int transfer(memory_disk *md, int part, unsigned direction, daddr_t block, void *data, int length)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_dev = md->number(part);
    bp->b_cflags |= BC_BUSY;
    bp->b_flags = direction;
    bp->b_blkno = block;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = length;
    // If the disk holds this transfer, biowait() sleeps until another thread calls let_go().
    tdisk_strategy(bp);
    const int error = biowait(bp);
    // An error hides a partial count: 1024 bytes moved before a bad sector still give -EIO. This
    // is worked out before putiobuf() takes the buffer away.
    const int done = error != 0 ? -error : bp->b_bcount - bp->b_resid;
    putiobuf(bp);
    return done;
}
