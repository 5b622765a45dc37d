/*
 * Commands of programs. The layer only carries them: what the device answers goes back as it is,
 * and nothing is tried again. Data move between the program's memory and the device.
 */
#include "dev/scsi/passthrough.h"
#include "abi/errno.h"
#include "abi/scsi.h"
#include "dev/scsi/scsipi_impl.h"
#include "dev/tree/device.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/member.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/pager/buf.h"
#include "uvm/uio.h"
#include <climits>

/* A command that is under way. Its buffer tells which one it is. */
struct scsi_ioctl {
    // physio hands the strategy routine nothing but the buf, so the record is built round it and
    // request_of gets back from the one to the other.
    buf si_bp;
    // A copy of the program's request. scsipi_user_done writes the results here and send_command
    // copies them back at the end.
    scsi_request si_screq;
    scsipi_periph *si_periph;
};

static scsi_ioctl *request_of(buf *bp)
{
    return record_of<scsi_ioctl, &scsi_ioctl::si_bp>(bp);
}

static unsigned control_of(const scsi_request &request)
{
    // A direction is set only along with data: a request with SCSI_REQUEST_READ and datalen 0 goes
    // out as one without a transfer.
    unsigned control = XS_CTL_USERCMD;
    if ((request.flags & SCSI_REQUEST_READ) && request.datalen > 0)
        control |= XS_CTL_DATA_IN;
    if ((request.flags & SCSI_REQUEST_WRITE) && request.datalen > 0)
        control |= XS_CTL_DATA_OUT;
    if (request.flags & SCSI_REQUEST_TARGET)
        control |= XS_CTL_TARGET;
    if (request.flags & SCSI_REQUEST_ESCAPE)
        control |= XS_CTL_ESCAPE;
    return control;
}

static int run_for_program(scsi_ioctl *si)
{
    scsi_request &request = si->si_screq;
    buf *bp = &si->si_bp;

    // physio cuts a transfer to what the adapter can take, but a command cannot be sent in pieces.
    // If 131072 bytes are asked for and the adapter takes 65536, the first buf does not match
    // datalen and nothing is sent.
    if (std::uint32_t(bp->b_bcount) != request.datalen) {
        static constinit message_limit limit = {};
        if (limit.allows()) {
            scsipi_printaddr(si->si_periph);
            printf("physio split the request.. cannot proceed\n");
        }
        return EIO;
    }
    if (request.timeout == 0)
        return EINVAL;
    if (request.cmdlen > sizeof(request.cmd)) {
        static constinit message_limit limit = {};
        if (limit.allows()) {
            scsipi_printaddr(si->si_periph);
            printf("cmdlen too big\n");
        }
        return EFAULT;
    }
    // The time is cut to INT_MAX, since 0xffffffff would turn negative as an int. The buf goes
    // along so that scsipi_user_done can find the request.
    return scsipi_command(si->si_periph, request.cmd, request.cmdlen,
                          static_cast<std::uint8_t *>(bp->b_data), bp->b_bcount, 0,
                          int(min(request.timeout, std::uint32_t{INT_MAX})), bp,
                          control_of(request));
}

// Ends the buf also for a request that was refused before it was sent, because physio waits for
// biodone. send_command calls it directly when there are no data.
static void scsistrategy(buf *bp)
{
    bp->b_error = run_for_program(request_of(bp));
    if (bp->b_error != 0)
        bp->b_resid = bp->b_bcount;
    biodone(bp);
}

// Turns the adapter's error into the word the program gets. A kind that is not listed is printed
// and told as unknown.
static std::uint8_t outcome_of(const scsipi_xfer *xs)
{
    switch (xs->error) {
    case XS_NOERROR:
        return SCSI_REQUEST_OK;
    case XS_SENSE:
        return SCSI_REQUEST_SENSE;
    case XS_SHORTSENSE:
    case XS_RESET:
        return SCSI_REQUEST_UNKNOWN;
    case XS_SELTIMEOUT:
    case XS_TIMEOUT:
        return SCSI_REQUEST_TIMEOUT;
    case XS_BUSY:
        return SCSI_REQUEST_BUSY;
    case XS_DRIVER_STUFFUP:
        scsipi_printaddr(xs->xs_periph);
        printf("passthrough: adapter inconsistency\n");
        return SCSI_REQUEST_UNKNOWN;
    default:
        scsipi_printaddr(xs->xs_periph);
        printf("unknown error category %d from adapter\n", xs->error);
        return SCSI_REQUEST_UNKNOWN;
    }
}

// Runs when the command has ended and stores the outcome in the record that send_command owns. It
// needs xs->bp to get there, so a transfer without one is a panic.
void scsipi_user_done(scsipi_xfer *xs)
{
    if (!xs->bp) {
        scsipi_printaddr(xs->xs_periph);
        printf("user command with no buf\n");
        panic("scsipi_user_done");
    }
    scsi_request &request = request_of(xs->bp)->si_screq;
    request.status = xs->status;
    request.retsts = outcome_of(xs);
    // After an error datalen_used keeps the value the program passed in.
    if (xs->error == XS_NOERROR)
        request.datalen_used = std::uint32_t(xs->datalen - xs->resid);
    if (xs->error == XS_SENSE || xs->error == XS_SHORTSENSE) {
        // A short sense is four bytes. The program can tell it by senselen_used, as retsts says
        // just unknown for it.
        request.senselen_used = xs->error == XS_SENSE ? sizeof(xs->sense) : 4;
        memcpy(request.sense, &xs->sense, request.senselen_used);
    }
    if (xs->xs_control & XS_CTL_ASYNC) {
        mutex_guard guard(*chan_mtx(channel_of(xs)));
        scsipi_put_xs(xs);
    }
}

static int move_data(scsi_ioctl *si, dev_t dev, int flags)
{
    const scsi_request &request = si->si_screq;
    const bool read = request.flags & SCSI_REQUEST_READ;
    iovec piece = {user_ptr<void>(request.databuf), request.datalen};
    // A call from within the kernel (FKIOCTL) has a kernel address in databuf, so it is looked up
    // in vmspace0 and not in the process.
    uio uio = {.uio_iov = &piece,
               .uio_iovcnt = 1,
               .uio_offset = 0,
               .uio_resid = request.datalen,
               .uio_rw = read ? UIO_READ : UIO_WRITE,
               .uio_vmspace = flags & FKIOCTL ? &vmspace0 : curproc()->p_vmspace};
    return physio(scsistrategy, &si->si_bp, dev, read ? int{B_READ} : 0,
                  si->si_periph->periph_channel->chan_adapter->adapt_minphys, &uio);
}

static int send_command(scsipi_periph *periph, dev_t dev, scsi_request *request, int flags)
{
    // Data need an address and at least one direction. This is tested before anything is
    // allocated.
    if (request->datalen > 0 &&
        (request->databuf == 0 || !(request->flags & (SCSI_REQUEST_READ | SCSI_REQUEST_WRITE))))
        return EINVAL;

    auto *si = kmem_new<scsi_ioctl>();
    buf *bp = &si->si_bp;
    buf_init(bp);
    si->si_screq = *request;
    si->si_periph = periph;
    int error;
    if (request->datalen > 0) {
        error = move_data(si, dev, flags);
    } else {
        bp->b_dev = dev;
        bp->b_uproc = curproc();
        bp->b_flags = B_READ; /* nobody counts it as a write */
        scsistrategy(bp);
        error = bp->b_error;
    }
    *request = si->si_screq;
    // The results are back with the caller by now, also after an error, so the record may go.
    buf_destroy(bp);
    kmem_delete(si);
    return error;
}

static int identify_unit(const scsipi_periph *periph, scsi_address *address)
{
    const unsigned kind = SCSIPI_BUSTYPE_TYPE(periph->periph_channel->chan_bustype->bustype_type);
    if (kind != SCSIPI_BUSTYPE_SCSI && kind != SCSIPI_BUSTYPE_ATAPI)
        return ENXIO;
    *address = {kind, std::uint32_t(device_unit(device_parent(periph->periph_dev))),
                std::uint32_t(periph->periph_target),
                kind == SCSIPI_BUSTYPE_SCSI ? std::uint32_t(periph->periph_lun) : 0};
    return 0;
}

/* Who may only read a device sends nothing that changes it, whatever the request calls itself. */
static bool only_reads(const scsi_request &request)
{
    static constexpr std::uint8_t READ_CAPACITY_16[] = {0x9e, 0x10};
    static constexpr std::uint8_t reading[] = {
        0x00, /* TEST UNIT READY */
        0x03, /* REQUEST SENSE */
        0x08, /* READ (6) */
        0x12, /* INQUIRY */
        0x1a, /* MODE SENSE (6) */
        0x25, /* READ CAPACITY (10) */
        0x28, /* READ (10) */
        0x4d, /* LOG SENSE */
        0x5a, /* MODE SENSE (10) */
        0x88, /* READ (16) */
        0xa0, /* REPORT LUNS */
        0xa8, /* READ (12) */
    };
    if (request.flags & SCSI_REQUEST_WRITE)
        return false;
    // Opcode 0x9e covers several commands, told apart by the low five bits of byte 1: 9e 10 reads
    // the capacity, 9e 11 does not pass.
    if (request.cmd[0] == READ_CAPACITY_16[0])
        return (request.cmd[1] & 0x1f) == READ_CAPACITY_16[1];
    // The list names what counts as reading, so an opcode that is not in it is treated as writing.
    return memchr(reading, request.cmd[0], sizeof(reading)) != nullptr;
}

static bool is_allowed(unsigned long command, const void *data, int flags)
{
    if (flags & FWRITE || command == SCIOC_IDENTIFY || command == SCIOC_OLD_IDENTIFY)
        return true;
    // The order of the test matters: data is a request only when the command is SCIOC_COMMAND, and
    // other commands bring other types.
    return command == SCIOC_COMMAND && only_reads(*static_cast<const scsi_request *>(data));
}

/* A command reaches all of the device, whichever part of it is open. */
static int authorize_scsi_request(dev_t dev, const scsi_request &request, const lwp *l)
{
    const unsigned access = only_reads(request) ? KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_READS
                                                : KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_ALL;
    return kauth_authorize_device_passthru(cred_of(l), dev, access, nullptr);
}

int scsipi_do_ioctl(scsipi_periph *periph, dev_t dev, unsigned long command, void *data, int flags,
                    lwp *l)
{
    if (!data)
        return EINVAL;
    if (!is_allowed(command, data, flags))
        return EBADF;

    switch (command) {
    case SCIOC_COMMAND: {
        auto *request = static_cast<scsi_request *>(data);
        // is_allowed has looked at how the device was opened; this looks at who the caller is.
        // Both must agree.
        if (int error = authorize_scsi_request(dev, *request, l))
            return error;
        return send_command(periph, dev, request, flags);
    }
    case SCIOC_DEBUG:
        periph->periph_dbflags = *static_cast<const unsigned *>(data) & 0xf;
        return 0;
    case SCIOC_IDENTIFY:
        return identify_unit(periph, static_cast<scsi_address *>(data));
    case SCIOC_RECONFIG:
    case SCIOC_DECONFIG:
        return EINVAL;
    default:
        return ENOTTY;
    }
}
