/* For a board whose controller fails when the test says so. */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usb_echo.h"

static constinit echo_conversation talk = {};

KTEST(streams_end_with_their_controller)
{
    KREQUIRE(wait_for_echo());
    talk.open(1);
    talk.out.run(1000 * ECHO_PACKETS);
    talk.in.run(1000 * ECHO_PACKETS);
    kpause("test", false, 2, nullptr);
    printf_nostamp("break the controller\n");
    KCHECK(wait_until([] { return talk.in.is_idle() && talk.out.is_idle(); }));
    KCHECK_EQ(talk.in.status, USBD_IOERROR);
    KCHECK_EQ(talk.out.status, USBD_IOERROR);
    KCHECK_EQ(talk.in.wrong + talk.out.wrong, 0);
    talk.close();
}
