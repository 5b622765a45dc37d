/* What programs ask of the drive itself: its door, and its cache. */
#include "abi/errno.h"
#include "dev/scsi/passthrough.h"
#include "dev/scsi/sd.h"
#include "io/descriptor/open_flags.h"

static constexpr int CACHING_PAGE = 8;
static constexpr int CACHING_PAGE_SIZE = 19;
static constexpr int CHANGEABLE = 0x40; /* which bits could be set */
static constexpr std::uint8_t READ_CACHE_DISABLE = 0x01;
static constexpr std::uint8_t WRITE_CACHE_ENABLE = 0x04;
static constexpr std::uint8_t CAN_BE_SAVED = 0x80;
static constexpr std::uint8_t FUA_AND_DPO = 0x10;

static int get_cache(sd_softc *sd, std::uint32_t *bits)
{
    if (sd->sc_periph->periph_version < 2)
        return EOPNOTSUPP;
    sd_mode_page answer;
    if (int error =
            sd_mode_sense(sd, SMS_DBD, &answer, CACHING_PAGE_SIZE, CACHING_PAGE, XS_CTL_SILENT))
        return error;
    const std::uint8_t *page = answer.page(CACHING_PAGE_SIZE);
    if (!page)
        return EIO;

    *bits = 0;
    if (!(page[2] & READ_CACHE_DISABLE))
        *bits |= DISK_CACHE_READ;
    if (page[2] & WRITE_CACHE_ENABLE)
        *bits |= DISK_CACHE_WRITE;
    if (page[0] & CAN_BE_SAVED)
        *bits |= DISK_CACHE_SAVE;
    if ((answer.device_specific() & FUA_AND_DPO) && !(sd->sc_periph->periph_quirks & PQUIRK_NOFUA))
        *bits |= DISK_CACHE_FUA | DISK_CACHE_DPO;

    if (sd_mode_sense(sd, SMS_DBD, &answer, CACHING_PAGE_SIZE, CACHING_PAGE | CHANGEABLE,
                      XS_CTL_SILENT) != 0 ||
        !(page = answer.page(CACHING_PAGE_SIZE)))
        return 0;
    if (page[2] & READ_CACHE_DISABLE)
        *bits |= DISK_CACHE_RCHANGE;
    if (page[2] & WRITE_CACHE_ENABLE)
        *bits |= DISK_CACHE_WCHANGE;
    return 0;
}

static int set_cache(sd_softc *sd, std::uint32_t bits)
{
    scsipi_periph *periph = sd->sc_periph;
    if (periph->periph_version < 2)
        return EOPNOTSUPP;
    sd_mode_page answer;
    if (int error = sd_mode_sense(sd, SMS_DBD, &answer, CACHING_PAGE_SIZE, CACHING_PAGE, 0))
        return error;
    std::uint8_t *page = answer.page(CACHING_PAGE_SIZE);
    if (!page)
        return EIO;

    const std::uint8_t old = page[2];
    page[2] = std::uint8_t((old & ~(READ_CACHE_DISABLE | WRITE_CACHE_ENABLE)) |
                           (bits & DISK_CACHE_READ ? 0 : READ_CACHE_DISABLE) |
                           (bits & DISK_CACHE_WRITE ? WRITE_CACHE_ENABLE : 0));
    if (page[2] == old)
        return 0;

    page[0] &= 0x3f;
    const unsigned length = unsigned(page - answer.data) + 2 + page[1];
    if (length > sizeof(answer.data))
        return EIO;
    /* The length of the data is reserved in this direction. */
    answer.data[0] = 0;
    if (answer.big)
        answer.data[1] = 0;
    const int byte2 = SMS_PF | (bits & DISK_CACHE_SAVE ? SMS_SP : 0);
    return answer.big ? scsipi_mode_select_big(periph, byte2, answer.data, int(length), 0,
                                               SDRETRIES, SD_MODE_TIMEOUT)
                      : scsipi_mode_select(periph, byte2, answer.data, int(length), 0, SDRETRIES,
                                           SD_MODE_TIMEOUT);
}

/* Does nobody else have the disk open? */
static bool is_alone(const disk *dk, int part)
{
    const std::uint32_t mine = 1u << part;
    return !(dk->dk_openmask & ~mine) && !(dk->dk_bopenmask & dk->dk_copenmask & mine);
}

static int eject(sd_softc *sd, int part, bool force)
{
    if (!is_removable(sd))
        return ENOTTY;
    if (!force) {
        disk *dk = &sd->sc_dksc.sc_dkdev;
        mutex_guard guard(dk->dk_openlock);
        if (!is_alone(dk, part))
            return EBUSY;
        if (int error = scsipi_prevent(sd->sc_periph, SPAMR_ALLOW, XS_CTL_IGNORE_NOT_READY))
            return error;
    }
    return scsipi_start(sd->sc_periph, SSS_STOP | SSS_LOEJ, 0);
}

int sdioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    sd_softc *sd = sd_of(dev);
    const int part = DISKPART(dev);
    auto *number = static_cast<std::uint32_t *>(data);

    if (!(sd->sc_periph->periph_flags & PERIPH_MEDIA_LOADED) && part != RAW_PART)
        return EIO;
    if ((command == DIO_SETCACHE || command == DIO_SYNCCACHE) && !(flags & FWRITE))
        return EBADF;

    switch (command) {
    case DIO_LOCK:
        return is_removable(sd)
                   ? scsipi_prevent(sd->sc_periph, *number != 0 ? SPAMR_PREVENT : SPAMR_ALLOW, 0)
                   : ENOTTY;
    case DIO_EJECT:
        return eject(sd, part, *number != 0);
    case DIO_OLD_EJECT:
        return eject(sd, part, true);
    case DIO_GETCACHE:
        return get_cache(sd, number);
    case DIO_SETCACHE:
        return set_cache(sd, *number);
    case DIO_SYNCCACHE:
        return sd_flush(sd, (sd->flags & SDF_DIRTY) || *number != 0 ? which_round::next
                                                                    : which_round::begun);
    default:
        break;
    }
    const int error = dk_ioctl(&sd->sc_dksc, dev, command, data, flags, l);
    return error == ENOTTY ? scsipi_do_ioctl(sd->sc_periph, dev, command, data, flags, l) : error;
}
