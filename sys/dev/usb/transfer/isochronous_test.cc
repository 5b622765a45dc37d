/* Isochronous transfers, in and out, as long as the controller works. */
#include "dev/tree/device.h"
#include "dev/usb/device/request.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "kern/test/usb_echo.h"
#include "kern/test/usb_events.h"
#include "machine/machdep.h"

static constinit echo_conversation talk = {};

/* The echo keeps silent at every n-th question; 0: at none. */
static void miss_every(unsigned n)
{
    const usb_device_request request = {
        .bmRequestType = 0x40, .bRequest = 1, .wValue = std::uint16_t(n)};
    KCHECK_EQ(usbd_do_request(echo->dev, &request, nullptr), USBD_NORMAL_COMPLETION);
}

KTEST(packets_go_out_and_come_back_in_order)
{
    KREQUIRE(wait_for_echo());
    for (unsigned endpoint = 1; endpoint <= ECHO_PAIRS; endpoint++) {
        talk.open(endpoint, 1024);
        talk.expect_all(20 * ECHO_PACKETS);
        /* After a silence the moments that would have been next have passed. */
        kpause("test", false, 10, nullptr);
        talk.expect_all(ECHO_AHEAD * ECHO_PACKETS);
        talk.close();
    }
}

KTEST(missed_packets_have_no_length_and_the_rest_is_in_order)
{
    KREQUIRE(wait_for_echo());
    talk.open(1);
    miss_every(5);
    const unsigned before = talk.in.empty;
    talk.expect_all(20 * ECHO_PACKETS);
    KCHECK(talk.in.empty - before >= 20 * ECHO_PACKETS / 4 - 1);
    miss_every(0);
    talk.close();
}

/* Each transfer is ended once: by itself or by the abort. Then the pipe is as good as new. */
KTEST(streams_are_cut_at_any_moment)
{
    KREQUIRE(wait_for_echo());
    talk.open(1);
    for (int round = 0; round < 20; round++) {
        talk.out.run(1000 * ECHO_PACKETS);
        talk.in.run(1000 * ECHO_PACKETS);
        delay(ktest_random() % 3000);
        if (round % 2)
            kpause("test", false, 1 + int(ktest_random() % 2), nullptr);
        usbd_abort_pipe(talk.in.pipe);
        usbd_abort_pipe(talk.out.pipe);
        KCHECK(talk.in.is_idle() && talk.out.is_idle());
        KCHECK_EQ(talk.in.status, USBD_CANCELLED);
        KCHECK_EQ(talk.out.status, USBD_CANCELLED);
        KCHECK_EQ(talk.in.wrong + talk.out.wrong, 0);

        /* What the echo still has is for nobody. */
        usbd_set_config(echo->dev, 1);
        talk.in.number = talk.out.number;
        talk.in.status = talk.out.status = USBD_NORMAL_COMPLETION;
        talk.expect_all(ECHO_PACKETS);
    }
    talk.close();
}

/* One that waits behind others is ended when they are through, and those behind it go on. */
KTEST(one_transfer_of_a_stream_is_cut)
{
    KREQUIRE(wait_for_echo());
    talk.open(1);
    for (unsigned victim = 0; victim < ECHO_AHEAD; victim++) {
        talk.in.status = USBD_NORMAL_COMPLETION;
        talk.in.run(ECHO_AHEAD * ECHO_PACKETS);
        talk.in.end = 0;
        {
            mutex_guard guard(*echo->dev->ud_bus->ub_lock);
            talk.in.pipe->up_methods->upm_abort(talk.in.transfers[victim].xfer);
        }
        KCHECK(!talk.in.transfers[victim].with_controller);
        KCHECK(wait_until([] { return talk.in.is_idle(); }));
        KCHECK(talk.in.status != USBD_NORMAL_COMPLETION);
    }
    talk.in.status = USBD_NORMAL_COMPLETION;
    talk.expect_all(ECHO_PACKETS);
    talk.close();
}

/* The board's script pulls and plugs when it reads these lines. */
KTEST(streams_end_when_their_device_goes)
{
    constexpr int ROUNDS = 40, WARM_UP = 30;
    static constinit usage_count before, after;

    for (int round = 0; round < ROUNDS; round++) {
        KREQUIRE(wait_for_echo());
        if (round == WARM_UP) {
            kpause("test", false, 10, nullptr); /* until all of it has settled */
            read_usb_events();
            before.take();
        }
        talk.open(1 + round % ECHO_PAIRS);
        talk.out.run(1000 * ECHO_PACKETS);
        talk.in.run(1000 * ECHO_PACKETS);
        delay(ktest_random() % 3000);
        printf_nostamp("pull the plug\n");
        for (int tries = 0; tries < 20 && echo; tries++)
            wait_until([] { return !echo; });
        KCHECK(!echo);
        talk.close();
        KCHECK(talk.in.is_idle() && talk.out.is_idle());
        printf_nostamp("plug it in\n");
    }
    KREQUIRE(wait_for_echo());
    kpause("test", false, 10, nullptr);
    read_usb_events();
    after.take();
    KCHECK(after.same_as(before));
}

/* As a broken controller leaves it. */
KTEST(a_queue_that_is_not_empty_is_closed_all_the_same)
{
    KREQUIRE(wait_for_echo());
    if (!device_find_by_xname("ohci0"))
        return;
    usbd_pipe *pipe;
    KREQUIRE(usbd_open_pipe(echo->iface, 1, USBD_EXCLUSIVE, &pipe) == 0);
    ohci_ed &ed = static_cast<ohci_pipe *>(pipe)->sed->ed;
    ed.ed_flags = ed.ed_flags | OHCI_ED_SKIP;
    ed.ed_headp = ed.ed_headp + sizeof(ohci_soft_td);
    usbd_close_pipe(pipe);
    KREQUIRE(usbd_open_pipe(echo->iface, 1, USBD_EXCLUSIVE, &pipe) == 0);
    usbd_close_pipe(pipe);
}

/* Nor may a second one come round to the frames of the first. */
KTEST(a_transfer_that_is_longer_than_the_frame_list_is_refused)
{
    KREQUIRE(wait_for_echo());
    if (!device_find_by_xname("ehci0"))
        return;
    const unsigned limit = echo->dev->ud_speed == USB_SPEED_HIGH ? 4080 : 1020;
    auto *lengths = kmem_zalloc_array<std::uint16_t>(limit);
    usbd_pipe *pipe;
    usbd_xfer *first, *second;
    KREQUIRE(usbd_open_pipe(echo->iface, UE_DIR_IN | 1, USBD_EXCLUSIVE, &pipe) == 0);
    KREQUIRE(usbd_create_xfer(pipe, 1, 0, limit, &first) == 0);
    KREQUIRE(usbd_create_xfer(pipe, 1, 0, limit, &second) == 0);

    usbd_setup_isoc_xfer(first, nullptr, lengths, limit, 0, nullptr);
    KCHECK_EQ(usbd_transfer(first), USBD_INVAL);
    usbd_setup_isoc_xfer(first, nullptr, lengths, limit - 1, 0, nullptr);
    KCHECK_EQ(usbd_transfer(first), USBD_IN_PROGRESS);
    usbd_setup_isoc_xfer(second, nullptr, lengths, limit - 1, 0, nullptr);
    KCHECK_EQ(usbd_transfer(second), USBD_INVAL);
    KCHECK(wait_until([=] { return first->ux_done; }));
    KCHECK_EQ(first->ux_status, USBD_NORMAL_COMPLETION);

    usbd_destroy_xfer(first);
    usbd_destroy_xfer(second);
    usbd_close_pipe(pipe);
    kmem_free_array(lengths, limit);
}
