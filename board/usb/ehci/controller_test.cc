/*
 * Drives the controller the way a driver would, through `ehci_host`, and checks what registers,
 * interrupt line and transfers show for it. Many tests begin with `start_with_disk`, and their
 * later steps count on its disk at address 5 behind port 1. Faults are switched on in the
 * controller or the disk, while `host_.meanwhile` lets a test act during a transfer. The last test
 * goes through a table of broken rules and expects the matching complaint for each.
 */
#include "usb/controller/test_fixture.h"
#include "usb/device/hub.h"
#include "usb/ehci/test_driver.h"

#include <numeric>

namespace board::test
{
namespace
{

class ehci_test : public controller_test
{
protected:
    /* A disk behind the first root port, ready to take commands at address 5. */
    usb_disk &start_with_disk(usb_speed speed = usb_speed::high)
    {
        usb_disk &d = disk(speed);
        controller_.port_at(1).plug(d);
        host_.start();
        host_.through(0, 1, speed);
        // The mask 4 is the enabled bit, which a port gains only by a reset that ran to its end.
        EXPECT_TRUE(host_.reset_port(1) & 4);
        EXPECT_FALSE(host_.enumerate(5).empty());
        return d;
    }

    // `host_` is built from this controller, so the controller has to be declared first.
    ehci controller_{clock_, ram_, interrupt_line(*this, 1), 2};
    ehci_host host_{clock_, ram_, controller_};
};

TEST_F(ehci_test, registers_show_themselves_in_the_byte_order_of_the_board)
{
    // The length reads as 0x40 whole or as a byte, while the version 0x0100 and the command
    // 0x00080000 arrive with their bytes swapped. `host_.get` gives the plain values: 0x12 for two
    // ports with switched power, and 0x1000 for a halted controller.
    std::uint32_t value;
    EXPECT_TRUE(controller_.read(0, 4, value));
    EXPECT_EQ(value, 0x40u);
    EXPECT_TRUE(controller_.read(0, 1, value));
    EXPECT_EQ(value, 0x40u);
    EXPECT_TRUE(controller_.read(2, 2, value));
    EXPECT_EQ(value, 0x0001u);
    EXPECT_TRUE(controller_.read(0x40, 4, value));
    EXPECT_EQ(value, 0x00000800u);
    EXPECT_EQ(host_.get(0x04), 0x12u);
    EXPECT_EQ(host_.get(0x44), 0x1000u);
}

TEST_F(ehci_test, ports_report_connection_reset_suspension_and_removal)
{
    for (usb_speed speed : {usb_speed::full, usb_speed::high}) {
        usb_disk &d = disk(speed);
        controller_.port_at(2).plug(d);
        host_.start();
        EXPECT_EQ(host_.get(0x88), 0u) << "no power, no device";
        host_.set(0x88, 0x1000);
        // Power 0x1000, line state J 0x800, connect change 2 and connected 1. Both speeds show J,
        // because a high-speed device also connects as a full-speed one.
        EXPECT_EQ(host_.get(0x88), 0x1803u);
        EXPECT_TRUE(interrupt_);
        // Clearing the change bit in the port does not lower the line; that takes the port event,
        // bit 2 of the status register, as well.
        host_.set(0x88, 0x1002);
        host_.set(0x44, 4);
        EXPECT_FALSE(interrupt_);
        // Power, enabled and connected, with the speed from bit 26 up; the line state is gone
        // because the port is enabled.
        EXPECT_EQ(host_.reset_port(2), 0x1005u | unsigned(speed) << 26);

        host_.set(0x88, host_.get(0x88) | 0x80);
        host_.through(0, 2, speed);
        EXPECT_TRUE(host_.fetch(0, 0x80, 6, 0x100, 18).empty()) << "a suspended device is deaf";
        // The zero written to the suspend bit changes nothing by itself: the port stays suspended
        // until the resume bit is cleared, at least 20 ms later.
        host_.set(0x88, (host_.get(0x88) & ~0x80u) | 0x40);
        host_.delay(20000);
        host_.set(0x88, host_.get(0x88) & ~0xc0u);
        EXPECT_EQ(host_.fetch(0, 0x80, 6, 0x100, 18).size(), 18u);

        controller_.port_at(2).unplug();
        // Only power and the connect change are left; enabled bit, speed and connection went with
        // the device.
        EXPECT_EQ(host_.get(0x88), 0x1002u);
        EXPECT_TRUE(interrupt_);
    }
}

/* Control transfers of every kind, and bulk data over several descriptors and pages. */
TEST_F(ehci_test, a_disk_behind_a_root_port_works_at_either_speed_and_takes_its_time)
{
    for (usb_speed speed : {usb_speed::full, usb_speed::high}) {
        start_with_disk(speed);
        bulk_only_client client(host_, 5);
        bytes written(65536), read(65536);
        // The start value differs between the speeds, and each block of 256 bytes begins with its
        // own number, 0 to 255, so that swapped or repeated blocks would show.
        std::iota(written.begin(), written.end(), std::uint8_t(speed));
        for (std::size_t i = 0; i < written.size(); i += 256)
            written[i] = i >> 8;
        EXPECT_EQ(client.write(9, 128, written).end, disk_result::passed);

        cycles before = clock_.now();
        EXPECT_EQ(client.read(9, 128, read), (disk_result{disk_result::passed, 65536}));
        EXPECT_EQ(read, written);
        /* 13 packets of 512 bytes a microframe, or 51 us for 64 bytes. */
        std::uint64_t us = (clock_.now() - before) / 400;
        // At high speed 128 packets take 128 * 125 / 13 = 1230 us, at full speed 1024 packets take
        // 1024 * 51 = 52224 us. The upper bound adds a tenth and 1500 us for the command and its
        // status, which gives 2853 us and 58946 us.
        std::uint64_t wire = speed == usb_speed::high ? 128 * 125 / 13 : 1024 * 51;
        EXPECT_GE(us, wire);
        EXPECT_LE(us, wire * 11 / 10 + 1500);
    }
}

TEST_F(ehci_test, disks_behind_a_hub_are_found_by_its_interrupts)
{
    usb_hub hub(clock_, 4);
    hub.port_at(3).plug(disk(usb_speed::full));
    controller_.port_at(1).plug(hub);
    host_.start();
    EXPECT_TRUE(host_.reset_port(1) & 4);
    EXPECT_FALSE(host_.enumerate(2).empty());
    // Byte 2 of the hub's descriptor is its number of ports.
    EXPECT_EQ(host_.fetch(2, 0xa0, 6, 0x2900, 9)[2], 4);

    expect_news_from_hub(host_, 2, 3);

    auto status = [&](unsigned port) {
        bytes s(4);
        request r = {0xa3, 0, 0, 0, std::uint8_t(port), 0, 4, 0};
        // The port's state fills the low 16 bits and its changes those above; the fourth byte is
        // left out.
        EXPECT_EQ(host_.control(2, r, s).end, ending::done);
        return s[0] | s[1] << 8 | s[2] << 16;
    };
    // Powered 0x100 and connected 1, with the connect change in the upper half. The next two
    // orders clear that change and start a reset.
    EXPECT_EQ(status(3), 0x10101);
    host_.order(2, 0x23, 1, 16, 3);
    host_.order(2, 0x23, 3, 4, 3);
    // The reset bit 0x10 is on, and the port is not enabled yet.
    EXPECT_EQ(status(3), 0x00111);
    host_.delay(11000);
    // After 11 ms the reset is over: the port is enabled, and 0x10 in the upper half announces the
    // end of the reset, which feature 20 clears.
    EXPECT_EQ(status(3), 0x100103);
    host_.order(2, 0x23, 1, 20, 3);

    /* Only the translator of the right port speaks to a slow device. */
    host_.through(2, 1, usb_speed::full);
    // The disk sits on port 3, so a request sent by way of port 1 finds nobody.
    EXPECT_TRUE(host_.fetch(0, 0x80, 6, 0x100, 8).empty());
    host_.close(0, 0);
    host_.through(2, 3, usb_speed::full);
    EXPECT_FALSE(host_.enumerate(3).empty());
    bulk_only_client client(host_, 3);
    bytes data(4096, 1);
    EXPECT_EQ(client.read(0, 8, data).end, disk_result::passed);

    /* A device that goes away fails its transfer, and the hub tells why. */
    disks_.back()->rules = {parse_disk_fault("unplug")};
    EXPECT_EQ(client.read(0, 8, data).end, disk_result::lost);
    bytes changed(1);
    EXPECT_EQ(host_.transfer(2, 0x81, changed).end, ending::done);
    // Connected and enabled are gone, power stays, and the connect change is set again.
    EXPECT_EQ(status(3), 0x10100);
    // The hub is a local of this test while the controller belongs to the fixture and outlives it,
    // so the hub must be unplugged before it is destroyed.
    controller_.port_at(1).unplug();
}

TEST_F(ehci_test, transfers_that_fail_leave_the_controller_ready_for_the_next)
{
    expect_recovery(host_, start_with_disk(), 5);
    EXPECT_TRUE(host_.reset_port(1) & 4);
    EXPECT_FALSE(host_.enumerate(6).empty());
    bytes data(512);
    EXPECT_EQ(bulk_only_client(host_, 6).read(0, 1, data).end, disk_result::passed);
}

TEST_F(ehci_test, an_address_outside_ram_halts_the_controller)
{
    start_with_disk();
    // Throwing the status is the way out of `transfer`, which would otherwise go on waiting for a
    // controller that has halted.
    host_.meanwhile = [&] {
        std::uint32_t status = host_.get(0x44);
        if (status & 0x10)
            throw status;
    };
    bytes command(31);
    // The link is well formed, aligned and with the type of a queue head, so that the address
    // alone is at fault.
    ram_.set_word(host_.head_of(5, 2), 0x7fffffe2);
    try {
        host_.transfer(5, 2, command);
        ADD_FAILURE() << "still running";
    } catch (std::uint32_t status) {
        // 0x1000 is halted and 0x10 the system error.
        EXPECT_EQ(status & 0x1010, 0x1010u);
        EXPECT_EQ(host_.get(0x40) & 1, 0u);
        EXPECT_TRUE(interrupt_);
    }
}

TEST_F(ehci_test, controllers_that_hang_say_so_in_their_registers)
{
    controller_.fail(controller_fault::reset);
    host_.set(0x40, 2);
    host_.delay(1000000);
    EXPECT_EQ(host_.get(0x40) & 2, 2u);
    // This clears the stuck reset bit. It has to happen before any further register write, since
    // with the fault healed a write during a reset is a complaint.
    controller_.reset();
    controller_.heal(controller_fault::reset);
    controller_.fail(controller_fault::start);
    // Host mode comes first, because without it the controller would not start even without the
    // fault.
    host_.set(0xa8, 3);
    host_.set(0x40, 0x80001);
    host_.delay(1000000);
    EXPECT_EQ(host_.get(0x44) & 0x1000, 0x1000u);
}

TEST_F(ehci_test, a_stray_interrupt_comes_once)
{
    start_with_disk();
    // The first round shows that nothing comes unasked. The fault set at its end gives the second
    // round its interrupt, and the third finds the fault used up.
    for (std::uint32_t wanted : {0u, 1u, 0u}) {
        host_.set(0x44, 1);
        host_.delay(2000);
        EXPECT_EQ(host_.get(0x44) & 1, wanted);
        if (!wanted)
            controller_.fail(controller_fault::stray);
    }
}

/* An interrupt endpoint's queue head is free once the frame index moved on by two frames. */
TEST_F(ehci_test, queue_heads_may_be_reused_once_the_controller_cannot_hold_them)
{
    start_with_disk();
    bytes data(512);
    host_.patience_ms = 5;
    for (bool periodic : {true, false}) {
        SCOPED_TRACE(periodic);
        const std::uint8_t endpoint = periodic ? 0x83 : 0x81;
        if (periodic)
            host_.poll_as_interrupt(5, endpoint);
        const std::uint32_t head = host_.head_of(5, endpoint);
        host_.delay(3000);
        host_.unlink(5, endpoint);
        if (periodic)
            host_.wait_for_frames(2);
        else
            host_.ring_doorbell();
        /* It comes back for another device. */
        const std::uint32_t before = periodic ? ehci_host::dummy_head : ehci_host::ring_head;
        // The head takes over its predecessor's link and gets another device address before the
        // predecessor points to it, so the controller never meets a half-built head.
        ram_.set_word(head, ram_.word(before));
        ram_.set_word(head + 4, ram_.word(head + 4) ^ 1);
        ram_.set_word(before, head | 2);
        EXPECT_EQ(complaint([&] { host_.delay(3000); }), "nothing");
    }
}

TEST_F(ehci_test, a_transfer_may_be_taken_back_before_the_controller_saw_it)
{
    start_with_disk();
    const std::uint32_t head = host_.head_of(5, 0x81);
    host_.delay(1000);
    // Word 4 of the queue head offers a descriptor while word 6 holds the halted bit 0x40. No
    // delay stands between these writes and the unlinking.
    ram_.set_word(head + 16, ehci_host::descriptors);
    ram_.set_word(head + 24, 0x40);
    host_.unlink(5, 0x81);
    EXPECT_EQ(complaint([&] { host_.delay(1000), host_.ring_doorbell(); }), "nothing");
}

TEST_F(ehci_test, software_can_survive_a_controller_that_gives_up)
{
    start_with_disk();
    host_.patience_ms = 20;
    // Strikes when the next transfer finishes, so the host sees a timeout instead of the end of
    // its transfer.
    controller_.fail(controller_fault::error);
    bytes data(512);
    // A port reset on a halted controller is normally a complaint; after a system error it is let
    // through, because the driver may not have noticed yet.
    EXPECT_EQ(complaint([&] {
                  EXPECT_EQ(host_.transfer(5, 0x81, data).end, ending::timed_out);
                  bulk_only_client(host_, 5).read(0, 1, data);
                  host_.reset_port(1);
              }),
              "nothing");
    EXPECT_EQ(host_.get(0x44) & 0x1000, 0x1000u);
    host_.patience_ms = 1000;
    host_.start();
    EXPECT_TRUE(host_.reset_port(1) & 4);
    EXPECT_FALSE(host_.enumerate(5).empty());
}

/* Every rule that real hardware would let pass, broken once. */
TEST_F(ehci_test, broken_rules_end_the_run_with_a_report)
{
    bytes data(512);
    // Address of a 32-bit word in the queue head of the disk's bulk input endpoint; word 0 is the
    // link, words 1 and 2 describe the endpoint.
    auto head = [&](unsigned word) { return host_.head_of(5, 0x81) + 4 * word; };
    auto transfer = [&] { host_.transfer(5, 0x81, data); };
    auto tamper = [&](std::function<void()> change) {
        host_.meanwhile = change;
        transfer();
    };
    auto flip = [&](std::uint32_t at, std::uint32_t bits) {
        ram_.set_word(at, ram_.word(at) ^ bits);
    };

    // Each entry pairs a part of the expected message with the steps that provoke it. Clearing the
    // run bit and writing again at once meets a controller that still runs, since it halts only at
    // the next microframe. In 0x20031 the threshold is a valid 2, so that only the early start is
    // wrong, while 0x00030031 carries a 3.
    const broken_rule rules[] = {
        {"instead of 4", [&] { controller_.write(0x40, 2, 0); }},
        {"has not halted yet", [&] { host_.set(0x40, host_.get(0x40) | 2); }},
        {"has not halted yet", [&] { host_.set(0x40, 0), host_.set(0x40, 2); }},
        {"started again before", [&] { host_.set(0x40, 0), host_.set(0x40, 0x20031); }},
        {"8 bytes and DATA0",
         [&] {
             // The top bit selects DATA1, while the packet of a setup stage must be DATA0; the
             // rest equals the usual token.
             host_.setup_token = 0x80080e80;
             host_.order(5, 0x00, 9, 1);
         }},
        {"two devices answer at address 0",
         [&] {
             // After their resets both disks listen at address 0, and the request finds the two of
             // them.
             controller_.port_at(2).plug(disk(usb_speed::high));
             host_.reset_port(1);
             host_.reset_port(2);
             host_.fetch(0, 0x80, 6, 0x0100, 8);
         }},
        {"reserved bits", [&] { host_.set(0x40, host_.get(0x40) | 0x80); }},
        {"interrupt threshold", [&] { host_.set(0x40, 0x00030031); }},
        {"not aligned to 4096", [&] { host_.set(0x54, 0x1800); }},
        {"ring changed while it is in use", [&] { host_.set(0x58, 0x4000); }},
        {"shorter than 50 ms",
         [&] {
             // Starts the reset and ends it after 10 ms instead of 50.
             host_.set(0x84, 0x1100);
             host_.delay(10000);
             host_.set(0x84, 0x1000);
         }},
        {"reset and enabled", [&] { host_.set(0x84, host_.get(0x84) | 0x100); }},
        {"no queue head", [&] { flip(head(0), 4), transfer(); }},
        {"reserved speed", [&] { flip(head(1), 0x1000), transfer(); }},
        {"impossible packet size", [&] { flip(head(1), 512 << 16), transfer(); }},
        {"multiplier 0", [&] { flip(head(2), 0x40000000), transfer(); }},
        {"start mask in the ring", [&] { flip(head(2), 1), transfer(); }},
        {"changed while its transfer is active", [&] { tamper([&] { flip(head(7), 0x1000); }); }},
        {"was changed while it was active",
         [&] {
             host_.meanwhile = [&] {
                 ram_.set_word(ehci_host::descriptors + 4, 0x5001);
                 controller_.port_at(1).unplug();
             };
             transfer();
         }},
        {"reused before the doorbell answered",
         [&] {
             transfer();
             // Changes the device address in a head that is still linked, without ringing the
             // doorbell.
             flip(head(1), 1);
             transfer();
         }},
        {"unlinked and reused before the doorbell",
         [&] {
             std::uint32_t at = head(0), before = ehci_host::ring_head;
             transfer();
             // Follows the ring from its head to the element that points to `at`, so that the head
             // can be taken out by hand.
             while ((ram_.word(before) & ~0x1fu) != at)
                 before = ram_.word(before) & ~0x1fu;
             ram_.set_word(before, ram_.word(at));
             // 250 us are two microframes, enough for the ring to run without the head before it
             // is touched again.
             host_.delay(250);
             ram_.set_word(at + 16, 0x5000);
             host_.delay(250);
         }},
        {"before two frames had passed",
         [&] {
             host_.poll_as_interrupt(5, 0x83);
             const std::uint32_t at = host_.head_of(5, 0x83);
             host_.delay(3000);
             host_.unlink(5, 0x83);
             // The doorbell covers the ring alone, so it does not free a head of the periodic
             // list; two frames would have to pass first.
             host_.ring_doorbell();
             flip(at + 4, 1);
             host_.delay(3000);
         }},
        {"cache was not written back",
         [&] {
             // Offset 30 is the last byte of the 31-byte command that the controller reads.
             ram_.unwritten = ehci_host::buffer + 30;
             bulk_only_client(host_, 5).flush();
         }},
        {"under dirty lines",
         [&] {
             // The 13 bytes received end at offset 12; the dirty byte lies just behind them, in
             // the same cache line.
             ram_.unwritten = ehci_host::buffer + 13;
             host_.fetch(5, 0x80, 6, 0x0100, 13);
         }},
        {"taken for a repetition and lost",
         [&] {
             bulk_only_client client(host_, 5);
             host_.clear_toggle(5, 0x81);
             client.flush();
         }},
    };
    // Undoes what a rule may have changed in memory and token, then sets the disk up afresh.
    expect_complaints(rules, host_, controller_, [this] {
        ram_.unwritten = 0xffffffff;
        host_.setup_token = 0x00080e80;
        start_with_disk();
    });
}

} // namespace
} // namespace board::test
