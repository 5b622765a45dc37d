/*
 * Drives a test disk through its character device to check the pass-through ioctls. Two kinds of
 * failure are kept apart: a request the kernel refuses makes the ioctl return an error, while a
 * command that fails at the device makes it return 0 and leave the outcome in retsts. The rights
 * under test come from the flags given with each call, not from the open, which has both.
 */
#include "abi/errno.h"
#include "abi/scsi.h"
#include "abi/stat.h"
#include "io/descriptor/open_flags.h"
#include "kern/print/msgbuf.h"
#include "kern/test/ktest.h"
#include "kern/test/scsi_target.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

static constexpr std::uint8_t TEST_UNIT_READY = 0x00, INQUIRY = 0x12;

/* What a program sends reaches the device, and what the device says the program. */
KTEST(programs_send_commands)
{
    static std::uint8_t data[128];
    scsi_target *t = create_scsi_target(100, 512, 1, true);
    const dev_t dev = MAKEDISKDEV(8, device_unit(sd_of(t)->sc_dksc.sc_dev), RAW_PART);
    KCHECK_EQ(cdev_open(dev, FREAD | FWRITE, S_IFCHR, curlwp), 0);
    const auto send = [=](scsi_request &request, int flags) {
        return cdev_ioctl(dev, SCIOC_COMMAND, &request, flags | FKIOCTL, curlwp);
    };

    // The command asks for 36 bytes and the buffer offers 64, so datalen_used must come back as
    // 36.
    scsi_request inquiry = {.flags = SCSI_REQUEST_READ,
                            .timeout = 1000,
                            .cmd = {INQUIRY, 0, 0, 0, 36},
                            .cmdlen = 6,
                            .databuf = as_user_ptr(data).address(),
                            .datalen = 64};
    scsi_request request = inquiry;
    KCHECK_EQ(send(request, FREAD), 0);
    KCHECK_EQ(request.retsts, SCSI_REQUEST_OK);
    KCHECK_EQ(request.datalen_used, 36);
    KCHECK(memcmp(data + 8, "Quarix  Test disk", 17) == 0);

    scsi_request ready = {.timeout = 1000, .cmd = {TEST_UNIT_READY}, .cmdlen = 6};
    KCHECK_EQ(send(ready, FREAD), 0);
    KCHECK_EQ(ready.retsts, SCSI_REQUEST_OK);
    // The call still returns 0. Byte 12 of fixed-format sense data holds the additional sense
    // code, so the 0x28 set here has to turn up there.
    t->fail({.error = XS_SENSE, .key = SKEY_UNIT_ATTENTION, .asc = 0x28}, TEST_UNIT_READY);
    KCHECK_EQ(send(ready, FWRITE), 0);
    KCHECK_EQ(ready.retsts, SCSI_REQUEST_SENSE);
    KCHECK_EQ(ready.sense[12], 0x28);
    /* Nothing goes to the new medium that was meant for the old one. */
    KCHECK(!(sd_of(t)->sc_periph->periph_flags & PERIPH_MEDIA_LOADED));
    t->fail({.error = XS_TIMEOUT}, TEST_UNIT_READY);
    KCHECK_EQ(send(ready, FWRITE), 0);
    KCHECK_EQ(ready.retsts, SCSI_REQUEST_TIMEOUT);
    // A freeze count left above zero after the timeout would hold back later commands.
    KCHECK_EQ(sd_of(t)->sc_periph->periph_qfreeze, 0);

    /* FORMAT UNIT, MODE SELECT, WRITE (10), and of one code a harmful and a harmless command. */
    static constexpr struct {
        std::uint8_t code, service;
        int error;
    } for_readers[] = {
        {0x04, 0, EBADF}, {0x15, 0, EBADF}, {0x2a, 0, EBADF}, {0x9e, 0x11, EBADF}, {0x9e, 0x10, 0}};
    // Each row is sent with FREAD only. For 0x9e the second command byte decides: 0x11 is refused,
    // 0x10 goes through.
    for (const auto &c : for_readers) {
        request = inquiry;
        request.cmd[0] = c.code;
        request.cmd[1] = c.service;
        KCHECK_EQ(send(request, FREAD), c.error);
    }
    request = inquiry;
    // The command is still INQUIRY; asking for the write direction is enough to need FWRITE.
    request.flags |= SCSI_REQUEST_WRITE;
    KCHECK_EQ(send(request, FREAD), EBADF);

    request = inquiry;
    request.timeout = 0;
    KCHECK_EQ(send(request, FREAD), EINVAL);
    request = inquiry;
    request.cmdlen = 17;
    // The bad length must also leave a message, seen by the buffer's write position having moved.
    const auto said = msgbufp->mb_write;
    KCHECK_EQ(send(request, FREAD), EFAULT);
    KCHECK(msgbufp->mb_write != said);
    request = inquiry;
    request.databuf = 0;
    KCHECK_EQ(send(request, FREAD), EINVAL);
    request = inquiry;
    request.datalen = 0x20000; /* more than one transfer can move */
    KCHECK_EQ(send(request, FREAD), EIO);

    scsi_address address;
    KCHECK_EQ(cdev_ioctl(dev, SCIOC_IDENTIFY, &address, FREAD, curlwp), 0);
    KCHECK_EQ(address.type + address.target + address.lun, 0);
    KCHECK_EQ(cdev_close(dev, FREAD | FWRITE, S_IFCHR, curlwp), 0);
    remove_scsi_target(t);
}
