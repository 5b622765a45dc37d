/* What devices say about commands that failed. */
#include "abi/errno.h"
#include "dev/scsi/commands.h"
#include "dev/scsi/scsipi_impl.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"

/* A device tells each piece of news once. After so many it just always says the same. */
static constexpr int MOST_NEWS = 8;

static bool scsi_verbose_loaded = false;

static void load_verbose()
{
    if (!scsi_verbose_loaded)
        module_autoload("scsiverbose", MODULE_CLASS_MISC);
}

static int scsipi_print_sense_stub(scsipi_xfer *xs, int verbosity)
{
    load_verbose();
    return scsi_verbose_loaded ? scsipi_print_sense(xs, verbosity) : 0;
}

static void scsipi_print_sense_data_stub(const scsi_sense_data *sense, int verbosity)
{
    load_verbose();
    if (scsi_verbose_loaded)
        scsipi_print_sense_data(sense, verbosity);
}

constinit scsi_sense_printer *scsipi_print_sense = scsipi_print_sense_stub;
constinit scsi_sense_data_printer *scsipi_print_sense_data = scsipi_print_sense_data_stub;

namespace
{

/* An error number, and whether there is anything left to say. */
struct verdict {
    int error;
    bool quiet = false;
};

} // namespace

static void lose_medium(scsipi_periph *periph)
{
    const mutex_guard guard(*chan_mtx(periph->periph_channel));

    if (periph->periph_flags & PERIPH_REMOVABLE)
        periph->periph_flags &= ~PERIPH_MEDIA_LOADED;
}

static int retry_after_sense(scsipi_xfer *xs)
{
    if (xs->xs_retries <= 0)
        return EIO;
    xs->xs_retries--;
    return ERESTART;
}

static int retry_after_news(scsipi_xfer *xs)
{
    return xs->xs_requeuecnt < MOST_NEWS ? ERESTART : retry_after_sense(xs);
}

static verdict not_ready(const scsipi_xfer *xs)
{
    const unsigned control = xs->xs_control;
    lose_medium(xs->xs_periph);
    if (control & XS_CTL_IGNORE_NOT_READY)
        return {0, true};
    if (xs->sense.asc == 0x3a) /* no medium */
        return {ENODEV, (control & (XS_CTL_SILENT_NODEV | XS_CTL_SILENT)) != 0};
    return {EIO, (control & XS_CTL_SILENT) != 0};
}

static verdict illegal_request(const scsipi_xfer *xs)
{
    const unsigned control = xs->xs_control;
    if (control & XS_CTL_IGNORE_ILLEGAL_REQUEST)
        return {0, true};
    if ((control & XS_CTL_DISCOVERY) && sense_is(xs->sense, 0x25, 0x00)) /* no such unit */
        return {EINVAL, true};
    if (control & XS_CTL_SILENT)
        return {EIO, true};
    return {EINVAL};
}

static bool was_reset(const scsi_sense_data &sense)
{
    return sense_is(sense, 0x29, 0x00);
}

void scsipi_note_news(const scsipi_xfer *xs)
{
    if (xs->error == XS_SENSE && sense_has_key(xs->sense) &&
        sense_key(xs->sense) == SKEY_UNIT_ATTENTION && !was_reset(xs->sense))
        lose_medium(xs->xs_periph);
}

static verdict unit_attention(scsipi_xfer *xs)
{
    const unsigned control = xs->xs_control;
    int error = ERESTART;
    if (!was_reset(xs->sense) && (xs->xs_periph->periph_flags & PERIPH_REMOVABLE)) {
        lose_medium(xs->xs_periph);
        if (!(control & XS_CTL_IGNORE_MEDIA_CHANGE))
            return {EIO, (control & XS_CTL_SILENT) != 0};
    }
    error = retry_after_news(xs);
    return {error, error == ERESTART};
}

static verdict judge_sense(scsipi_xfer *xs)
{
    const bool nothing_moved = xs->datalen != 0 && xs->resid == xs->datalen;
    switch (sense_key(xs->sense)) {
    case SKEY_NO_SENSE:
        /* It failed, and does not say why: there are no data. */
        return {nothing_moved ? retry_after_sense(xs) : 0};
    case SKEY_RECOVERED_ERROR:
        if (nothing_moved)
            xs->resid = 0;
        return {0};
    case SKEY_NOT_READY:
        return not_ready(xs);
    case SKEY_ILLEGAL_REQUEST:
        return illegal_request(xs);
    case SKEY_UNIT_ATTENTION:
        return unit_attention(xs);
    case SKEY_DATA_PROTECT:
        return {EROFS};
    case SKEY_BLANK_CHECK:
    case SKEY_EQUAL:
        return {0};
    case SKEY_ABORTED_COMMAND:
        return {retry_after_sense(xs)};
    case SKEY_VOLUME_OVERFLOW:
        return {ENOSPC};
    default:
        return {EIO};
    }
}

static void print_info(const scsipi_xfer *xs)
{
    const auto info = int(std::uint32_t(xs->sense.info));
    switch (sense_key(xs->sense)) {
    case SKEY_NOT_READY:
    case SKEY_ILLEGAL_REQUEST:
    case SKEY_UNIT_ATTENTION:
    case SKEY_DATA_PROTECT:
        return;
    case SKEY_BLANK_CHECK:
        printf(", requested size: %d (decimal)", info);
        return;
    case SKEY_ABORTED_COMMAND:
        if (xs->xs_retries > 0)
            printf(", retrying");
        printf(", cmd 0x%x, info 0x%x", xs->cmd[0], unsigned(info));
        return;
    default:
        printf(", info = %d (decimal)", info);
    }
}

static void report_sense(scsipi_xfer *xs)
{
    static constexpr const char *error_mes[] = {
        "soft error (corrected)", "not ready",
        "medium error",           "non-media hardware failure",
        "illegal request",        "unit attention",
        "readonly device",        "no data found",
        "vendor unique",          "copy aborted",
        "command aborted",        "search returned equal",
        "volume overflow",        "verify miscompare",
        "unknown error key",
    };
    const scsi_sense_data &sense = xs->sense;
    const std::uint8_t key = sense_key(sense);
    if (key == 0 || (xs->xs_control & XS_CTL_SILENT) ||
        !xs->xs_periph->periph_complaints.allows() || scsipi_print_sense(xs, 0) != 0)
        return;

    scsipi_printaddr(xs->xs_periph);
    printf("%s", error_mes[key - 1]);
    if (sense.response_code & 0x80)
        print_info(xs);
    if (sense.extra_len != 0) {
        const auto *extra = reinterpret_cast<const std::uint8_t *>(&sense) + 8;
        printf(", data =");
        for (unsigned i = 0; i < sense.extra_len && i < sizeof(sense) - 8; i++)
            printf(" %02x", extra[i]);
    }
    printf("\n");
}

/* Before there were sense keys, the code was all, and a block's number. */
static int interpret_old_code(const scsipi_xfer *xs)
{
    const scsi_sense_data &sense = xs->sense;
    const unsigned code = sense.response_code & 0x7f;
    switch (code) {
    case 0x00:
        return 0;
    case 0x04:
        lose_medium(xs->xs_periph);
        return xs->xs_control & XS_CTL_IGNORE_NOT_READY ? 0 : EIO;
    case 0x20:
        return xs->xs_control & XS_CTL_IGNORE_ILLEGAL_REQUEST ? 0 : EINVAL;
    case 0x25:
        return EACCES;
    default:
        if (!xs->xs_periph->periph_complaints.allows())
            return EIO;
        scsipi_printaddr(xs->xs_periph);
        printf("Sense Error Code 0x%x", code);
        if (sense.response_code & 0x80) {
            const auto *bytes = reinterpret_cast<const std::uint8_t *>(&sense);
            printf(" at block no. %d (decimal)", bytes[1] << 16 | bytes[2] << 8 | bytes[3]);
        }
        printf("\n");
        return EIO;
    }
}

int scsipi_interpret_sense(scsipi_xfer *xs)
{
    const scsipi_periphsw *psw = xs->xs_periph->periph_switch;
    if (psw->psw_error)
        if (int error = psw->psw_error(xs); error != EJUSTRETURN)
            return error;
    if (!sense_has_key(xs->sense))
        return interpret_old_code(xs);

    if ((xs->sense.response_code & 0x7f) == 0x71 && xs->xs_periph->periph_losses.allows()) {
        scsipi_printaddr(xs->xs_periph);
        printf(" DEFERRED ERROR, key = 0x%x\n", sense_key(xs->sense));
    }
    const verdict v = judge_sense(xs);
    if (!v.quiet)
        report_sense(xs);
    return v.error;
}
