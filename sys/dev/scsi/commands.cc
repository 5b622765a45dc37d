/*
 * Builds the command blocks that many kinds of devices share and sends them with scsipi_command(),
 * whose error number goes back to the caller. Each function fills in a local array and hands it to
 * run_command(), which takes the block's length from the array's type. Quirks of the device can
 * make a command succeed unsent or shorten an exchange, and scsipi_prevent() also records one for
 * later calls.
 */
#include "dev/scsi/commands.h"
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

enum : std::uint8_t {
    TEST_UNIT_READY = 0x00,
    INQUIRY = 0x12,
    MODE_SELECT_6 = 0x15,
    MODE_SENSE_6 = 0x1a,
    START_STOP_UNIT = 0x1b,
    PREVENT_ALLOW_REMOVAL = 0x1e,
    MODE_SELECT_10 = 0x55,
    MODE_SENSE_10 = 0x5a,
};

static constexpr int SHORT_INQUIRY = 36; /* all that old devices stand */

static int retries_of(unsigned control)
{
    // Four retries mean up to five tries. During discovery one must do, as many addresses have no
    // device behind them.
    return control & XS_CTL_DISCOVERY ? 0 : 4;
}

template <std::size_t Length>
static int run_command(scsipi_periph *periph, std::uint8_t (&command)[Length], void *data, int size,
                       int retries, int timeout, unsigned control)
{
    return scsipi_command(periph, command, Length, static_cast<std::uint8_t *>(data), size, retries,
                          timeout, nullptr, control);
}

int scsipi_test_unit_ready(scsipi_periph *periph, unsigned control)
{
    // Such a device is taken to be ready without being asked.
    if (periph->periph_quirks & PQUIRK_NOTUR)
        return 0;
    std::uint8_t command[6] = {TEST_UNIT_READY};
    return run_command(periph, command, nullptr, 0, retries_of(control), 10000, control);
}

int scsipi_inquire(scsipi_periph *periph, scsipi_inquiry_data *data, unsigned control)
{
    // Asks for 36 bytes first, and for the full 74 only if the answer says that there is more. If
    // the second try fails, its error is returned although the first one succeeded.
    std::uint8_t command[6] = {INQUIRY, 0, 0, 0, SHORT_INQUIRY};
    int error = run_command(periph, command, data, SHORT_INQUIRY, retries_of(control), 10000,
                            control | XS_CTL_DATA_IN);
    // The data are looked at only if the command succeeded. The limit is 36 - 4 = 32, so an
    // additional length of 31 or 32 ends here and 33 goes on. The vendor's name has no terminator,
    // hence memcmp() over its eight bytes.
    if (error != 0 || data->additional_length <= SHORT_INQUIRY - 4 ||
        (periph->periph_quirks & PQUIRK_SHY) ||
        memcmp(data->vendor, "ES-6600 ", sizeof(data->vendor)) == 0)
        return error;
    command[4] = sizeof(*data);
    return run_command(periph, command, data, sizeof(*data), retries_of(control), 10000,
                       control | XS_CTL_DATA_IN);
}

int scsipi_prevent(scsipi_periph *periph, int what, unsigned control)
{
    if (periph->periph_quirks & PQUIRK_NODOORLOCK)
        return 0;
    std::uint8_t command[6] = {PREVENT_ALLOW_REMOVAL, 0, 0, 0, std::uint8_t(what)};
    /* One that has locked its door knows the command, and must open it again. */
    const bool may_fall_silent = (periph->periph_quirks & PQUIRK_SHY) && what == SPAMR_PREVENT;
    // A shy device that does not know the command is not asked again and again. To unlock the door
    // is worth four retries even there.
    const int error =
        run_command(periph, command, nullptr, 0, may_fall_silent ? 0 : 4, 5000, control);
    // This call still reports EIO, but later ones return 0 at the top without sending anything.
    if (error == EIO && may_fall_silent)
        periph->periph_quirks |= PQUIRK_NODOORLOCK; /* nobody waits for it again */
    return error;
}

int scsipi_start(scsipi_periph *periph, int what, unsigned control)
{
    std::uint8_t command[6] = {START_STOP_UNIT, 0, 0, 0, std::uint8_t(what)};
    // Starting gets the longer time. SSS_START | SSS_LOEJ is 3 and counts as a start, while
    // SSS_LOEJ alone, 2, ejects and gets the short one.
    return run_command(periph, command, nullptr, 0, 4, what & SSS_START ? 60000 : 10000, control);
}

int scsipi_mode_sense(scsipi_periph *periph, int byte2, int page, void *data, int length,
                      unsigned control, int retries, int timeout)
{
    // The length has one byte here, so 255 is the most; 256 would be sent as 0. Longer pages need
    // scsipi_mode_sense_big().
    std::uint8_t command[6] = {MODE_SENSE_6, std::uint8_t(byte2), std::uint8_t(page), 0,
                               std::uint8_t(length)};
    return run_command(periph, command, data, length, retries, timeout, control | XS_CTL_DATA_IN);
}

int scsipi_mode_sense_big(scsipi_periph *periph, int byte2, int page, void *data, int length,
                          unsigned control, int retries, int timeout)
{
    std::uint8_t command[10] = {MODE_SENSE_10, std::uint8_t(byte2), std::uint8_t(page)};
    // The length goes high byte first: 0x0123 becomes 0x01, 0x23. It must fit into 16 bits.
    command[7] = std::uint8_t(length >> 8);
    command[8] = std::uint8_t(length);
    return run_command(periph, command, data, length, retries, timeout, control | XS_CTL_DATA_IN);
}

int scsipi_mode_select(scsipi_periph *periph, int byte2, void *data, int length, unsigned control,
                       int retries, int timeout)
{
    // The same limit of 255 bytes holds here, but the data go to the device.
    std::uint8_t command[6] = {MODE_SELECT_6, std::uint8_t(byte2), 0, 0, std::uint8_t(length)};
    return run_command(periph, command, data, length, retries, timeout, control | XS_CTL_DATA_OUT);
}

int scsipi_mode_select_big(scsipi_periph *periph, int byte2, void *data, int length,
                           unsigned control, int retries, int timeout)
{
    std::uint8_t command[10] = {MODE_SELECT_10, std::uint8_t(byte2)};
    command[7] = std::uint8_t(length >> 8);
    command[8] = std::uint8_t(length);
    return run_command(periph, command, data, length, retries, timeout, control | XS_CTL_DATA_OUT);
}

/* The three upper bits of a command's code tell how long it is. */
void scsipi_print_cdb(const std::uint8_t *command)
{
    // INQUIRY, 0x12, is in group 0 and has 6 bytes; MODE_SENSE_10, 0x5a, is in group 2 and has 10.
    // The caller's buffer must be as long as the table says, since nothing else bounds the loop.
    static constexpr int length_of_group[8] = {6, 10, 10, 15, 16, 12, 15, 15};
    printf("0x%02x", command[0]);
    for (int i = 1; i < length_of_group[command[0] >> 5]; i++)
        printf(" %02x", command[i]);
}
