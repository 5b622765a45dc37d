/*
 * Plays the part of an operating system's driver towards the simulated controller and checks what
 * comes back in registers, shared memory, descriptors and the interrupt line. Most tests follow
 * one path: plug a device into a root port, start the controller, reset the port, give the device
 * an address, then queue transfers. That order matters, since a port has no power before the start
 * and a device answers at address 0 until it is given another. Simulated time passes through the
 * host's delays, counted in microseconds, 1000 to a frame. Failures come from faults planted in
 * the controller or disk, or from descriptors and registers altered on purpose.
 */
#include "usb/controller/test_fixture.h"
#include "usb/device/hub.h"
#include "usb/ohci/test_driver.h"

#include <numeric>

namespace board::test
{
namespace
{

class ohci_test : public controller_test
{
protected:
    // Offsets of the root ports' registers. The low half of each holds the port's state, and bits
    // 16 to 20 hold its changes, which are cleared by writing ones to them.
    static constexpr std::uint32_t port_1 = 0x54, port_2 = 0x58;

    /* A disk behind the first root port, ready to take commands at address 5. */
    usb_disk &start_with_disk()
    {
        // The disk is capable of high speed, but this controller has only low and full speed, so
        // it has to work at full speed here.
        usb_disk &d = disk(usb_speed::high);
        controller_.port_at(1).plug(d);
        host_.start();
        // Bit 1 says that the port is enabled, which happens only when a reset ends with a device
        // present.
        EXPECT_TRUE(host_.reset_port(1) & 2);
        EXPECT_FALSE(host_.enumerate(5).empty());
        return d;
    }

    // Must stay ahead of host_, which is constructed with a reference to it. The 2 is the number
    // of root ports, which a test reads back from the low byte of register 0x48.
    ohci controller_{clock_, ram_, interrupt_line(*this, 1), 2};
    ohci_host host_{clock_, ram_, controller_};
};

TEST_F(ohci_test, registers_start_as_the_standard_says_and_the_frames_count)
{
    // Pairs of register offset and value. 0x2edf is 11999, one less than the 12000 bit times of a
    // 1 ms frame.
    const std::pair<unsigned, std::uint32_t> initial[] = {
        {0x00, 0x10},   {0x04, 0}, {0x0c, 0}, {0x10, 0},
        {0x34, 0x2edf}, {0x3c, 0}, {0x50, 0}, {0x54, 0},
    };
    for (auto [at, value] : initial)
        EXPECT_EQ(host_.get(at), value) << at;
    EXPECT_EQ(host_.get(0x48) & 0xff, 2u);

    host_.start();
    // Bits 6 and 7 hold the state: 0xbf >> 6 & 3 is 2, operational. The bits below it switch on
    // all four lists.
    EXPECT_EQ(host_.get(0x04), 0xbfu);
    EXPECT_FALSE(interrupt_);
    host_.delay(40'000);
    EXPECT_EQ(host_.get(0x3c), 40u);
    // The controller also writes the frame number to the shared memory, so it must agree with the
    // register.
    EXPECT_EQ(ram_.word(ohci_host::area + 0x80), 40u);
    EXPECT_EQ(host_.get(0x38), 0x80002edfu) << "a new frame has just begun";
    host_.delay(250);
    // 250 of 1000 microseconds are gone, so three quarters of the frame are left: 11999 * 3 / 4 =
    // 8999. The top bit is the frame's toggle and not part of the count.
    EXPECT_EQ(host_.get(0x38), 0x80000000u | 0x2edf * 3 / 4);
    // The start of a frame has long been noted in the status, so merely enabling its interrupt
    // raises the line at once. Disabling it below lowers the line although the status stays set.
    host_.set(0x10, 4);
    EXPECT_TRUE(interrupt_);
    host_.set(0x14, 4);
    EXPECT_FALSE(interrupt_);
    // Bit 8 gives the interrupts to the firmware. The ownership request in the next line must make
    // it disappear again, leaving 0xbf.
    host_.set(0x04, 0x1bf);
    host_.set(0x08, 8);
    EXPECT_EQ(host_.get(0x04), 0xbfu) << "firmware hands the controller over when asked";
}

/* Clearing the interrupt is no use while a port still has news: only the port can end it. */
TEST_F(ohci_test, ports_report_connection_reset_suspension_and_removal_until_that_is_cleared)
{
    // Plugged in before the start, so the connection can show only once the port gets power: then
    // 0x10101 is connected, powered and connection changed.
    controller_.port_at(2).plug(disk(usb_speed::high));
    EXPECT_EQ(host_.get(port_2), 0u) << "no power, no device";
    host_.start();
    EXPECT_EQ(host_.get(port_2), 0x10101u);
    EXPECT_TRUE(interrupt_);
    host_.set(0x0c, 0x40);
    EXPECT_EQ(host_.get(0x0c) & 0x40, 0x40u);
    EXPECT_TRUE(interrupt_);
    host_.set(0x14, 0x40);
    EXPECT_FALSE(interrupt_);
    host_.set(0x10, 0x40);
    EXPECT_TRUE(interrupt_);
    // Clears the connection change in the port itself, which is what finally lets the status bit
    // go.
    host_.set(port_2, 0x10000);
    EXPECT_EQ(host_.get(0x0c) & 0x40, 0u);
    EXPECT_FALSE(interrupt_);

    // Starts a port reset that takes about 10 ms: after 9 ms bit 4 is still set, and after 10.1 ms
    // the port is enabled and bit 20 reports the end.
    host_.set(port_2, 0x10);
    host_.delay(9'000);
    EXPECT_EQ(host_.get(port_2), 0x111u);
    host_.delay(1'100);
    EXPECT_EQ(host_.get(port_2), 0x100103u);
    EXPECT_TRUE(interrupt_);

    host_.set(port_2, 0x4);
    EXPECT_TRUE(host_.fetch(0, 0x80, 6, 0x100, 18).empty()) << "a suspended device is deaf";
    // Ends the suspension with resume signals, which take some 20 ms. Bit 18 then joins the reset
    // change, not cleared yet, to make 0x140103.
    host_.set(port_2, 0x8);
    host_.delay(20'100);
    EXPECT_EQ(host_.get(port_2), 0x140103u);
    EXPECT_EQ(host_.fetch(0, 0x80, 6, 0x100, 18).size(), 18u);

    // Clears all five change bits, so that what is read after the removal comes from the removal
    // alone.
    host_.set(port_2, 0x1f0000);
    controller_.port_at(2).unplug();
    EXPECT_EQ(host_.get(port_2), 0x30100u) << "gone, and therefore disabled";
    // Clears both changes and asks for a reset in a single write. With no device connected the
    // reset does not start; the connection change is set again instead.
    host_.set(port_2, 0x30010);
    EXPECT_EQ(host_.get(port_2), 0x10100u) << "there is nobody to reset";
}

TEST_F(ohci_test, a_disk_behind_a_root_port_works_and_takes_its_time)
{
    start_with_disk();
    bulk_only_client client(host_, 5);
    bytes written(65536), read(65536);
    // Mixes in the number of the 256-byte block, so that blocks differ: byte 0 is 0 but byte 256
    // is 1. Data moved by a whole block would not compare equal.
    for (std::size_t i = 0; i < written.size(); i++)
        written[i] = i ^ i >> 8;
    EXPECT_EQ(client.write(9, 128, written).end, disk_result::passed);

    const cycles before = clock_.now();
    EXPECT_EQ(client.read(9, 128, read), (disk_result{disk_result::passed, 65536}));
    EXPECT_EQ(read, written);
    // 400 cycles make a microsecond. 65536 bytes are 1024 packets of 64 bytes at 51 microseconds
    // each, 52224 in all. The upper limit adds a tenth and two frames for each of the three
    // stages, command, data and status: 63446.
    const std::uint64_t us = (clock_.now() - before) / 400, wire = 1024 * 51;
    EXPECT_GE(us, wire);
    EXPECT_LE(us, wire * 11 / 10 + 6000) << "at most two frames until each stage is reported";
}

TEST_F(ohci_test, disks_behind_a_hub_are_found_by_its_interrupts)
{
    usb_hub hub(clock_, 4);
    hub.port_at(3).plug(disk(usb_speed::full));
    controller_.port_at(1).plug(hub);
    host_.start();
    EXPECT_TRUE(host_.reset_port(1) & 2);
    EXPECT_FALSE(host_.enumerate(2).empty());

    expect_news_from_hub(host_, 2, 3);

    // Requests to port 3 of the hub: clear the connection change (16), start a reset (4) and, once
    // that had 11 ms to finish, clear the reset change (20).
    host_.order(2, 0x23, 1, 16, 3);
    host_.order(2, 0x23, 3, 4, 3);
    host_.delay(11'000);
    host_.order(2, 0x23, 1, 20, 3);
    EXPECT_FALSE(host_.enumerate(3).empty());
    bulk_only_client client(host_, 3);
    bytes data(4096, 1);
    EXPECT_EQ(client.read(0, 8, data).end, disk_result::passed);

    disks_.back()->rules = {parse_disk_fault("unplug")};
    EXPECT_EQ(client.read(0, 8, data).end, disk_result::lost);
    bytes changed(1);
    EXPECT_EQ(host_.transfer(2, 0x81, changed).end, ending::done);
    // The hub reports one bit for each port, with bit 0 for itself, so port 3 gives 8.
    EXPECT_EQ(changed[0], 1 << 3);
    controller_.port_at(1).unplug();
}

TEST_F(ohci_test, transfers_that_fail_leave_the_controller_ready_for_the_next)
{
    expect_recovery(host_, start_with_disk(), 5);
    // A reset puts the disk back to address 0, so it can be given a new one, 6 instead of 5.
    EXPECT_TRUE(host_.reset_port(1) & 2);
    EXPECT_FALSE(host_.enumerate(6).empty());
    bytes data(512);
    EXPECT_EQ(bulk_only_client(host_, 6).read(0, 1, data).end, disk_result::passed);
}

TEST_F(ohci_test, finished_transfers_are_reported_once_the_last_report_was_taken)
{
    start_with_disk();
    const request ask = {0x80, 6, 0, 1, 0, 0, 18, 0};
    bytes descriptor(18);
    auto first = host_.submit(5, ask, descriptor);
    host_.wait_for_frame();
    // Finished transfers are linked in front of each other, so the head of the done queue is the
    // one that finished last.
    EXPECT_EQ(host_.get(0x30), first.back());
    EXPECT_EQ(host_.get(0x0c) & 2, 0u) << "an interrupt was asked for one frame later";
    host_.wait_for_frame();
    EXPECT_EQ(host_.get(0x0c) & 2, 2u);
    EXPECT_TRUE(interrupt_);

    // The first report has not been taken yet, so the second queue has to wait in the controller's
    // register, even for 5 ms, instead of replacing it in shared memory.
    auto second = host_.submit(5, ask, descriptor);
    host_.delay(5'000);
    EXPECT_EQ(host_.get(0x30), second.back());
    EXPECT_EQ(host_.take_done(), first);
    EXPECT_FALSE(interrupt_);
    host_.delay(1'000);
    EXPECT_EQ(host_.take_done(), second);

    controller_.fail(controller_fault::stray);
    host_.delay(1'000);
    auto third = host_.submit(5, ask, descriptor);
    host_.delay(3'000);
    auto done = host_.take_done();
    // Three stages of the control transfer and the stray one.
    ASSERT_EQ(done.size(), 4u);
    EXPECT_EQ(done[0], ohci_host::area + 0xf0) << "nobody ever queued that";
}

TEST_F(ohci_test, periodic_endpoints_that_do_not_fit_into_a_frame_are_reported)
{
    host_.start();
    host_.wait_for_frame();
    // Address of the descriptor whose next pointer, at offset 12, gets the new endpoint; each
    // endpoint is thus appended to the one before.
    std::uint32_t before = ohci_host::periodic_list;
    for (std::uint32_t endpoint : {0x9000, 0x9040}) {
        const std::uint32_t transfer = endpoint + 16, tail = endpoint + 32;
        // Four words of an endpoint, then four of its only transfer: 1023 bytes from endpoint 1 of
        // address 99. One such packet takes at least 8184 of the 12000 bit times in a frame, so
        // two cannot fit.
        const std::uint32_t words[] = {
            1023 << 16 | 1 << 7 | 99, tail, transfer, 0, 0xf0f00000, ohci_host::buffer, tail,
            ohci_host::buffer + 1022};
        for (unsigned i = 0; i < 8; i++)
            ram_.set_word(endpoint + 4 * i, words[i]);
        // In the second round this shows that one endpoint alone caused no overrun.
        EXPECT_EQ(host_.get(0x0c) & 1, 0u);
        ram_.set_word(before + 12, endpoint);
        before = endpoint;
        host_.delay(1'000);
    }
    EXPECT_EQ(host_.get(0x0c) & 1, 1u);
    EXPECT_EQ(host_.get(0x08) >> 16, 1u);
}

TEST_F(ohci_test, an_address_outside_ram_halts_the_controller)
{
    start_with_disk();
    // Spoils the next pointer of the bulk endpoint; the write to 0x08 then tells the controller
    // that the bulk list has work, which makes it follow the pointer.
    ram_.set_word(host_.endpoint_of(5, 2) + 12, 0x7fffffe0);
    host_.set(0x08, 4);
    host_.delay(2'000);
    EXPECT_EQ(host_.get(0x0c) & 0x10, 0x10u);
    EXPECT_TRUE(interrupt_);
    // After the error the frame number has to stand still, until a new start counts from 0 again.
    const std::uint32_t frame = host_.get(0x3c);
    host_.delay(5'000);
    EXPECT_EQ(host_.get(0x3c), frame);
    host_.start();
    host_.delay(5'000);
    EXPECT_EQ(host_.get(0x3c), 5u);
}

TEST_F(ohci_test, the_controller_fails_on_command)
{
    start_with_disk();
    controller_.fail(controller_fault::error);
    host_.submit(5, {0x00, 9, 1, 0, 0, 0, 0, 0}, {});
    host_.delay(3'000);
    EXPECT_EQ(host_.get(0x0c) & 2, 0u);
    EXPECT_EQ(host_.get(0x0c) & 0x10, 0x10u);
    // Stopping the controller and then resetting a port is a broken rule in the test below, but
    // after a system error it has to pass without complaint.
    host_.set(0x04, 0);
    host_.set(port_1, 0x10); /* from software that does not know yet */
    host_.delay(20'000);
    host_.start();
    EXPECT_TRUE(host_.reset_port(1) & 2);
    EXPECT_FALSE(host_.enumerate(5).empty());

    controller_.fail(controller_fault::firmware);
    controller_.reset();
    host_.set(0x08, 8);
    host_.delay(1'000'000);
    // The firmware keeps bit 8 set even after a whole second, so a driver has to give up waiting.
    EXPECT_EQ(host_.get(0x04), 0x100u);

    controller_.fail(controller_fault::reset);
    host_.set(0x08, 1);
    host_.delay(1'000'000);
    EXPECT_EQ(host_.get(0x08), 1u);
}

/* Every rule that real hardware would let pass, broken once. */
TEST_F(ohci_test, broken_rules_end_the_run_with_a_report)
{
    bytes data(512);
    // Inverts the given bits of a word in memory, so the result depends on what was there: 64 <<
    // 16 turns a packet size of 64 into 0.
    auto flip = [&](std::uint32_t at, std::uint32_t bits) {
        ram_.set_word(at, ram_.word(at) ^ bits);
    };
    auto endpoint = [&](unsigned word) { return host_.endpoint_of(5, 0x81) + 4 * word; };
    auto transfer = [&] { host_.transfer(5, 0x81, data); };
    /* Nothing comes from the disk without a command, so the transfer stays active. */
    auto tamper = [&](std::function<void()> change) {
        // Set before the transfer is queued, so that the change falls into the time the host waits
        // for it.
        host_.meanwhile = change;
        transfer();
    };

    // Each rule pairs words expected in the complaint with the action that provokes it. An action
    // should break just one rule: 0x1400 is a multiple of 256, unlike 0x1080, so only the move
    // itself is wrong. In register 0x04, 0x7f asks for resume, 0xbf for operation and 0xff for
    // suspension.
    const broken_rule rules[] = {
        {"instead of 4", [&] { controller_.write(0x04, 2, 0); }},
        {"no register", [&] { host_.get(0x5c); }},
        {"read-only", [&] { host_.set(0x3c, 0); }},
        {"reserved bits", [&] { host_.set(0x04, 0x8bf); }},
        {"not aligned to 256", [&] { host_.set(0x18, 0x1080); }},
        {"shared memory changed", [&] { host_.set(0x18, 0x1400); }},
        {"list changed while it is in use", [&] { host_.set(0x28, 0x1400); }},
        {"moved on while it is enabled", [&] { host_.set(0x2c, 0x1400); }},
        {"not its toggle", [&] { host_.set(0x34, host_.get(0x34) ^ 1); }},
        {"during the controller's reset", [&] { host_.set(0x08, 1), host_.set(0x04, 0xbf); }},
        {"without resume signals",
         [&] { host_.set(0x04, 0xff), host_.delay(3'000), host_.set(0x04, 0xbf); }},
        {"less than 20 ms",
         [&] { host_.set(0x04, 0x7f), host_.delay(3'000), host_.set(0x04, 0xbf); }},
        {"controller does not run", [&] { host_.set(0x04, 0), host_.set(port_1, 0x10); }},
        {"largest packet", [&] { host_.set(0x34, 0x2edf), bulk_only_client(host_, 5).flush(); }},
        {"head of its queue", [&] { flip(endpoint(2), 4), transfer(); }},
        {"impossible packet size", [&] { flip(endpoint(0), 64 << 16), transfer(); }},
        {"not in the periodic list", [&] { flip(endpoint(0), 0x8000), transfer(); }},
        {"reused before the frame was over", [&] { tamper([&] { flip(endpoint(0), 1); }); }},
        {"given another queue", [&] { tamper([&] { flip(endpoint(2), 0x10); }); }},
        {"changed while it is active",
         [&] { tamper([&] { flip(host_.first_transfer(5, 0x81) + 12, 1); }); }},
        {"does not lead to the tail",
         [&] {
             // Element 1 is the status stage, the last of a request without data. A zero next
             // pointer at offset 8 cuts the queue off before its tail.
             ram_.set_word(host_.submit(5, {0x00, 9, 1, 0, 0, 0, 0, 0}, {})[1] + 8, 0);
             host_.delay(1'000);
         }},
        {"reused before it was reported",
         [&] {
             // The setup stage is finished after a frame but not yet reported, so it still belongs
             // to the controller when the bit is flipped.
             const std::uint32_t done = host_.submit(5, {0x00, 9, 1, 0, 0, 0, 0, 0}, {})[0];
             host_.wait_for_frame();
             flip(done, 1);
             host_.delay(2'000);
         }},
        {"done queue was overwritten",
         [&] {
             host_.submit(5, {0x00, 9, 1, 0, 0, 0, 0, 0}, {});
             host_.delay(5'000);
             // Acknowledges the report without taking the queue from shared memory, so the next
             // report lands on top of it.
             host_.set(0x0c, 2);
             host_.submit(5, {0x00, 9, 1, 0, 0, 0, 0, 0}, {});
             host_.delay(5'000);
         }},
        {"cache was not written back",
         [&] {
             // Offset 30 is the last byte of a 31-byte command block.
             ram_.unwritten = ohci_host::buffer + 30;
             bulk_only_client(host_, 5).flush();
         }},
        {"under dirty lines",
         [&] {
             // The 13 bytes received end at offset 12. The dirty byte right behind them is not
             // part of the data but shares its cache line.
             ram_.unwritten = ohci_host::buffer + 13;
             host_.fetch(5, 0x80, 6, 0x0100, 13);
         }},
        {"taken for a repetition and lost",
         [&] {
             bulk_only_client client(host_, 5);
             host_.clear_toggle(5, 0x81);
             client.flush();
         }},
    };
    expect_complaints(rules, host_, controller_, [this] {
        // Takes back the address that the two cache rules leave behind, so that it cannot disturb
        // another rule.
        ram_.unwritten = 0xffffffff;
        start_with_disk();
    });
}

/* Three packets; the second crosses a page. */
TEST_F(ohci_test, isochronous_packets_go_in_their_frames)
{
    // The data starts 3840 bytes into its page. With 150 bytes for each packet, the second covers
    // 3990 to 4139 and so crosses the boundary at 4096.
    constexpr std::uint32_t endpoint = 0x9000, first = 0x9020, tail = 0x9060, data = 0x20f00;
    isochronous_device device(usb_speed::full);
    controller_.port_at(1).plug(device);
    host_.start();
    EXPECT_TRUE(host_.reset_port(1) & 2);
    EXPECT_FALSE(host_.enumerate(9).empty());

    for (bool in : {true, false}) {
        SCOPED_TRACE(in);
        std::iota(ram_.data.begin() + data, ram_.data.begin() + data + 2048, 0);
        host_.wait_for_frame();
        // Three frames ahead, which leaves time to write the descriptors before the first packet
        // is due.
        const std::uint32_t start = host_.get(0x3c) + 3;
        // The count is stored less one, so 2 means three packets. The 6 asks for the report six
        // frames after the end.
        ram_.set_word(first, 0xf0000000 | 2 << 24 | 6 << 21 | start);
        ram_.set_word(first + 4, data & ~0xfffu);
        ram_.set_word(first + 8, tail);
        ram_.set_word(first + 12, data + 3 * 150 - 1);
        for (unsigned n = 0; n < 4; n += 2) {
            // The offset of packet k, where bit 12 selects the second page: packet 0 gives 0xef00,
            // packet 2 starts at 4140 and gives 0xf02c. Two of them share a word, the even one in
            // the lower half.
            auto psw = [&](unsigned k) { return 0xe000 | (data % 4096 + 150 * k); };
            ram_.set_word(first + 16 + 2 * n, psw(n) | psw(n + 1) << 16);
        }
        ram_.set_word(endpoint,
                      1023 << 16 | 0x8000 | (in ? 0x1000 : 0x800) | (in ? 1 : 2) << 7 | 9);
        ram_.set_word(endpoint + 4, tail);
        ram_.set_word(endpoint + 8, first);
        ram_.set_word(endpoint + 12, 0);
        // Linked last, when endpoint and transfer are complete, because the controller may read
        // them from the next frame on.
        ram_.set_word(ohci_host::periodic_list + 12, endpoint);

        host_.delay(3'500);
        // The upper half belongs to the second packet, whose code is still the one written above;
        // the lower half, checked next, has been replaced.
        EXPECT_EQ(ram_.word(first + 16) >> 28, 0xeu) << "one frame has passed, not two";
        EXPECT_NE(ram_.word(first + 16) >> 12 & 15, 0xeu);
        host_.delay(2'000);
        EXPECT_EQ(ram_.word(endpoint + 8), tail);
        EXPECT_EQ(ram_.word(first) >> 28, 0u);
        for (unsigned n = 0; n < 3; n++) {
            const std::uint32_t status =
                ram_.word(first + 16 + 4 * (n / 2)) >> 16 * (n % 2) & 0xffff;
            // Incoming packets are shorter than their 150 bytes: code 9, underrun, with the
            // received length of 101, 102 and 103. Outgoing ones are sent whole and leave 0.
            EXPECT_EQ(status, in ? 0x9000 | (101 + n) : 0) << n;
            if (in) {
                // The last byte of each packet received. The fill pattern had 100, 251 and 146
                // there, so 1, 2 and 3 can only come from the device.
                EXPECT_EQ(ram_.data[data + 150 * n + 100 + n], n + 1);
            }
        }
        host_.delay(8'000);
        EXPECT_EQ(host_.take_done(), std::vector<std::uint32_t>{first});
        // Unlinks the endpoint and lets a frame begin, so that the next round can rewrite
        // descriptors that are no longer in use.
        ram_.set_word(ohci_host::periodic_list + 12, 0);
        host_.wait_for_frame();
    }
    // The outgoing round comes last, so memory still holds the pattern that was sent, 3 * 150
    // bytes without gaps.
    EXPECT_EQ(device.heard, bytes(ram_.data.begin() + data, ram_.data.begin() + data + 450));
}

} // namespace
} // namespace board::test
