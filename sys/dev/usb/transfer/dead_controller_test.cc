/* For boards whose controller fails; each test is for a start of its own. */
#include "abi/errno.h"
#include "dev/disk/disk.h"
#include "dev/disk/disklabel.h"
#include "dev/scsi/sd.h"
#include "dev/switch/devsw.h"
#include "dev/usb/device/request.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usb_echo.h"
#include "kern/time/clock/timecounter.h"

static constinit echo_conversation talk = {};

/*
 * Of the requests that are sent again and again the controller has one, and the others wait. Each
 * is tried once more after it has failed, while the others still wait.
 */
static constexpr int REQUESTS = 3;
static constinit volatile int refused = 0;

static void send_request(usbd_xfer *xfer)
{
    usb_device_request request = {};
    request.bmRequestType = UT_READ_DEVICE;
    request.bRequest = UR_GET_STATUS;
    request.wLength = 2;
    usbd_setup_default_xfer(
        xfer, echo->dev,
        {.request = request, .length = 2, .callback = [](usbd_xfer *ended, void *, usbd_status) {
             send_request(ended);
         }});
    if (usbd_transfer(xfer) != USBD_IN_PROGRESS)
        refused = refused + 1;
}

KTEST(streams_end_with_their_controller)
{
    KREQUIRE(wait_for_echo());
    usbd_xfer *requests[REQUESTS];
    for (usbd_xfer *&xfer : requests) {
        KREQUIRE(usbd_create_xfer(echo->dev->ud_pipe0, 2, 0, 0, &xfer) == 0);
        send_request(xfer);
    }
    talk.open(1);
    talk.out.run(1000 * ECHO_PACKETS);
    talk.in.run(1000 * ECHO_PACKETS);
    kpause("test", false, 2, nullptr);
    printf_nostamp("break the controller\n");
    KCHECK(wait_until([] { return talk.in.is_idle() && talk.out.is_idle(); }));
    KCHECK_EQ(talk.in.status, USBD_IOERROR);
    KCHECK_EQ(talk.out.status, USBD_IOERROR);
    KCHECK_EQ(talk.in.wrong + talk.out.wrong, 0);
    KCHECK(wait_until([] { return refused == REQUESTS; }));
    for (usbd_xfer *xfer : requests)
        usbd_destroy_xfer(xfer);
    talk.close();
}

/* As after a panic: no interrupt tells of the error. The dump has to fail, and soon. */
KTEST(a_dump_to_a_dead_controller_ends)
{
    static constinit char block[512] = {};
    constexpr dev_t DISK = MAKEDISKDEV(8, 0, RAW_PART);
    KREQUIRE(bdev_open(DISK, FREAD | FWRITE, 0, curlwp) == 0);
    const dkdriver *driver = disk_find("sd0")->dk_driver;
    printf_nostamp("break the controller\n");
    kpause("test", false, 2, nullptr);

    timeval before, after;
    microuptime(&before);
    {
        spl_guard closed(IPL_HIGH);
        panicstr = "test";
        KCHECK_EQ(driver->d_dumpblocks(device_lookup(&sd_cd, 0), block, 0, 1), EIO);
        panicstr = nullptr;
    }
    microuptime(&after);
    KCHECK(after.tv_sec - before.tv_sec <= 1);
}
