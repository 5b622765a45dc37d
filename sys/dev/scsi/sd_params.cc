/* How large a disk is, and how it is divided: its answers, or something made up. */
#include "abi/errno.h"
#include "dev/scsi/scsipi_impl.h"
#include "dev/scsi/sd.h"
#include "kern/base/printf.h"
#include <bit>

static constexpr int SD_CAPACITY_TIMEOUT = 20000;
static constexpr unsigned long DEFAULT_RPM = 3600;
static constexpr unsigned long FABRICATED_HEADS = 64, FABRICATED_SECTORS = 32;

static std::uint32_t number(const std::uint8_t *at, int bytes)
{
    std::uint32_t value = 0;
    while (bytes-- > 0)
        value = value << 8 | *at++;
    return value;
}

template <std::size_t Length>
static int ask_disk(scsipi_periph *periph, std::uint8_t (&command)[Length], std::uint8_t *answer,
                    int size, unsigned control)
{
    /* Whoever opens the disk asks again. */
    const int retries = control & XS_CTL_DISCOVERY ? 0 : SDRETRIES;
    return scsipi_command(periph, command, Length, answer, size, retries, SD_CAPACITY_TIMEOUT,
                          nullptr, control | XS_CTL_DATA_IN);
}

std::uint64_t sd_read_capacity(scsipi_periph *periph, int *sector_size, unsigned control)
{
    control |= XS_CTL_SILENT;
    std::uint8_t command[10] = {0x25};
    std::uint8_t answer[32] = {};
    if (ask_disk(periph, command, answer, 8, control) != 0)
        return 0;
    if (number(answer, 4) != 0xffffffff) {
        *sector_size = int(number(answer + 4, 4));
        return std::uint64_t{number(answer, 4)} + 1;
    }
    std::uint8_t long_command[16] = {0x9e, 0x10};
    long_command[13] = sizeof(answer);
    if (ask_disk(periph, long_command, answer, sizeof(answer), control) != 0)
        return 0;
    *sector_size = int(number(answer + 8, 4));
    return (std::uint64_t{number(answer, 4)} << 32 | number(answer + 4, 4)) + 1;
}

static bool is_usable(int size)
{
    return std::has_single_bit(unsigned(size)) && size >= 256 && size <= 4096;
}

bool sd_validate_blksize(scsipi_periph *periph, int size)
{
    if (is_usable(size))
        return true;
    if (periph) {
        scsipi_printaddr(periph);
        printf("%s sector size: 0x%x.  Defaulting to %d bytes.\n",
               std::has_single_bit(unsigned(size)) ? "unsupported" : "preposterous", unsigned(size),
               SD_DEFAULT_BLKSIZE);
    }
    return false;
}

int sd_mode_sense(sd_softc *sd, std::uint8_t byte2, sd_mode_page *answer, int size, int page,
                  unsigned control)
{
    scsipi_periph *periph = sd->sc_periph;
    *answer = {};
    answer->big =
        (periph->periph_quirks & (PQUIRK_ONLYBIG | PQUIRK_NOBIGMODESENSE)) == PQUIRK_ONLYBIG;
    size += int(answer->header());
    return answer->big ? scsipi_mode_sense_big(periph, byte2, page, answer->data, size, control,
                                               SDRETRIES, SD_MODE_TIMEOUT)
                       : scsipi_mode_sense(periph, byte2, page, answer->data, size, control,
                                           SDRETRIES, SD_MODE_TIMEOUT);
}

/* Old disks do not know how to leave out the block descriptors. Null: there is no such page. */
static const std::uint8_t *get_page(sd_softc *sd, sd_mode_page *answer, int code, int size,
                                    unsigned control, int *error)
{
    control |= XS_CTL_SILENT;
    *error = sd_mode_sense(sd, SMS_DBD, answer, size, code, control);
    if (*error != 0)
        *error = sd_mode_sense(sd, 0, answer, 8 + size, code, control);
    if (*error != 0)
        return nullptr;
    *error = ERESTART;
    const std::uint8_t *page = answer->page(unsigned(size));
    return page && (page[0] & 0x3f) == code ? page : nullptr;
}

/* Rigid disks. */
static int sd_get_parms_page4(sd_softc *sd, disk_parms *dp, unsigned control)
{
    sd_mode_page answer;
    int error;
    const std::uint8_t *page = get_page(sd, &answer, 4, 24, control, &error);
    if (!page)
        return error;
    dp->heads = page[5];
    dp->cyls = number(page + 2, 3);
    if (dp->heads == 0 || dp->cyls == 0)
        return ERESTART;
    dp->sectors = static_cast<unsigned long>(dp->disksize / (dp->heads * dp->cyls));
    dp->rot_rate = number(page + 20, 2);
    return dp->sectors != 0 ? 0 : ERESTART;
}

/* Flexible ones. */
static int sd_get_parms_page5(sd_softc *sd, disk_parms *dp, unsigned control)
{
    sd_mode_page answer;
    int error;
    const std::uint8_t *page = get_page(sd, &answer, 5, 32, control, &error);
    if (!page)
        return error;
    dp->heads = page[4];
    dp->sectors = page[5];
    dp->cyls = number(page + 8, 2);
    dp->rot_rate = number(page + 28, 2);
    return dp->heads != 0 && dp->sectors != 0 && dp->cyls != 0 ? 0 : ERESTART;
}

static void fabricate(const sd_softc *sd, disk_parms *dp)
{
    const scsipi_adapter *adapt = sd->sc_periph->periph_channel->chan_adapter;

    printf("%s: fabricating a geometry\n", sd->sc_dksc.sc_xname);
    if (!adapt->adapt_getgeom ||
        adapt->adapt_getgeom(sd->sc_periph, dp, static_cast<unsigned long>(dp->disksize)) == 0) {
        dp->heads = FABRICATED_HEADS;
        dp->sectors = FABRICATED_SECTORS;
        dp->cyls =
            static_cast<unsigned long>(dp->disksize / (FABRICATED_HEADS * FABRICATED_SECTORS));
    }
    dp->rot_rate = DEFAULT_RPM;
}

static void get_geometry(sd_softc *sd, disk_parms *dp, unsigned control)
{
    const bool removable = is_removable(sd);
    auto *first = removable ? sd_get_parms_page5 : sd_get_parms_page4;
    auto *second = removable ? sd_get_parms_page4 : sd_get_parms_page5;

    if (sd->type == T_OPTICAL || (sd->sc_periph->periph_quirks & PQUIRK_SHY) ||
        (first(sd, dp, control) != 0 && second(sd, dp, control) != 0))
        fabricate(sd, dp);
    if (dp->rot_rate == 0)
        dp->rot_rate = DEFAULT_RPM;
}

/* For media that are not there, or not formatted. */
static int read_format_capacities(scsipi_periph *periph, disk_parms *dp, int *sector_size,
                                  unsigned control)
{
    std::uint8_t command[12] = {0x23};
    std::uint8_t answer[12] = {};
    command[8] = sizeof(answer);
    const int error = ask_disk(periph, command, answer, sizeof(answer), control);
    if (error == EFTYPE)
        return SDGP_RESULT_UNFORMATTED;
    if (error != 0 || answer[3] == 0)
        return SDGP_RESULT_OFFLINE;
    switch (answer[8] & 3) {
    case 1:
        return SDGP_RESULT_UNFORMATTED;
    case 3:
        return SDGP_RESULT_OFFLINE;
    default:
        dp->disksize = number(answer + 4, 4);
        *sector_size = int(number(answer + 9, 3));
        return dp->disksize != 0 ? SDGP_RESULT_OK : SDGP_RESULT_OFFLINE;
    }
}

static int get_usual_parms(sd_softc *sd, disk_parms *dp, unsigned control)
{
    scsipi_periph *periph = sd->sc_periph;
    int size = 0;

    dp->disksize = sd_read_capacity(periph, &size, control);
    if (dp->disksize == 0) {
        if (int result = read_format_capacities(periph, dp, &size, control))
            return result;
    } else if (!is_usable(size)) {
        sd_mode_page answer;
        if (sd_mode_sense(sd, 0, &answer, 8, 0, control | XS_CTL_SILENT) == 0 &&
            answer.descriptors() >= 8)
            size = int(number(answer.data + answer.header() + 5, 3));
    }
    dp->blksize = unsigned(sd_validate_blksize(periph, size) ? size : SD_DEFAULT_BLKSIZE);
    get_geometry(sd, dp, control);
    return SDGP_RESULT_OK;
}

/* Simplified devices have a page of their own for all that there is to say. */
static int get_simplified_parms(sd_softc *sd, disk_parms *dp, unsigned control)
{
    scsipi_periph *periph = sd->sc_periph;
    int size = SD_DEFAULT_BLKSIZE;
    const std::uint64_t capacity = sd_read_capacity(periph, &size, control);
    if (capacity == 0)
        return SDGP_RESULT_OFFLINE;

    sd_mode_page answer = {};
    constexpr int PAGE_SIZE_OF_6 = 13;
    if (scsipi_mode_sense(periph, SMS_DBD, 6, answer.data, 4 + PAGE_SIZE_OF_6, control, SDRETRIES,
                          SD_MODE_TIMEOUT) != 0)
        return SDGP_RESULT_OFFLINE;
    const std::uint8_t *page = answer.page(PAGE_SIZE_OF_6);
    if (!page)
        return SDGP_RESULT_OFFLINE;
    if (!is_usable(size))
        size = int(number(page + 3, 2));
    dp->blksize = unsigned(sd_validate_blksize(periph, size) ? size : SD_DEFAULT_BLKSIZE);
    dp->heads = FABRICATED_HEADS;
    dp->sectors = FABRICATED_SECTORS;
    dp->cyls = static_cast<unsigned long>(capacity / (FABRICATED_HEADS * FABRICATED_SECTORS));
    dp->rot_rate = DEFAULT_RPM;
    dp->disksize = std::uint64_t{page[5]} << 32 | number(page + 6, 4);
    if (page[5] == 0 && dp->disksize != capacity) {
        printf("RBC size: mode sense=%llu, get cap=%llu\n",
               static_cast<unsigned long long>(dp->disksize),
               static_cast<unsigned long long>(capacity));
        dp->disksize = capacity;
    }
    return SDGP_RESULT_OK;
}

int sd_get_parms(sd_softc *sd, disk_parms *dp, unsigned control)
{
    const int result = sd->type == T_SIMPLE_DIRECT ? get_simplified_parms(sd, dp, control)
                                                   : get_usual_parms(sd, dp, control);
    if (result != SDGP_RESULT_OK)
        return result;
    dp->disksize512 = dp->disksize * dp->blksize / DEV_BSIZE;

    disk *dk = &sd->sc_dksc.sc_dkdev;
    dk->dk_geom = {};
    dk->dk_geom.dg_secperunit = std::int64_t(dp->disksize);
    dk->dk_geom.dg_secsize = std::uint32_t(dp->blksize);
    dk->dk_geom.dg_nsectors = std::uint32_t(dp->sectors);
    dk->dk_geom.dg_ntracks = std::uint32_t(dp->heads);
    dk->dk_geom.dg_ncylinders = std::uint32_t(dp->cyls);
    disk_set_info(sd->sc_dksc.sc_dev, dk, sd->typename_);
    return SDGP_RESULT_OK;
}
