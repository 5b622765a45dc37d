/*
 * Runs isochronous descriptors through a simulated controller and then compares memory, status
 * words and what the device heard. The fixture plugs a device into port 2 and enumerates it at
 * address 9; each test writes a descriptor into RAM, and run_in_frame hangs it into the frame list
 * and waits for its interrupt. IN goes before OUT, because incoming data overwrites the pattern
 * that the last comparison needs intact.
 */
#include "usb/controller/test_fixture.h"
#include "usb/ehci/test_driver.h"

#include <numeric>

namespace board::test
{
namespace
{

class ehci_isochronous_test : public ::testing::Test, protected interrupt_sink
{
protected:
    // The data start 256 bytes before the end of a page, so the transfers cross into the next one.
    static constexpr std::uint32_t descriptor = 0x4000, data = 0x20f00;

    void set_line(unsigned, bool) override {}

    void start(isochronous_device &device)
    {
        controller_.port_at(2).plug(device);
        host_.start();
        ASSERT_TRUE(host_.reset_port(2) & 4);
        host_.through(0, 2, device.speed());
        ASSERT_FALSE(host_.enumerate(9).empty());
    }

    /* Insert the descriptor some frames ahead, as a driver does, and wait for its interrupt. */
    void run_in_frame(std::uint32_t type)
    {
        // The register counts microframes, so dividing by 8 gives the frame. The entry three ahead
        // begins between two and three frames from now; the first wait has to end before it and
        // the second after it.
        std::uint32_t frame = (host_.get(0x4c) / 8 + 3) % 1024;
        std::uint32_t entry = ehci_host::frame_list + 4 * frame, tree = ram_.word(entry);
        // The old entry becomes the descriptor's link, so the rest of the schedule still runs
        // behind it.
        ram_.set_word(descriptor, tree);
        ram_.set_word(entry, descriptor | type);
        host_.set(0x44, 0x3f);
        host_.delay(1800);
        EXPECT_EQ(host_.get(0x44) & 1, 0u);
        host_.delay(2500);
        EXPECT_EQ(host_.get(0x44) & 1, 1u);
        ram_.set_word(entry, tree);
    }

    clock clock_{400000000};
    small_memory ram_;
    ehci controller_{clock_, ram_, interrupt_line(*this, 1), 2};
    ehci_host host_{clock_, ram_, controller_};
};

TEST_F(ehci_isochronous_test, high_speed_packets_go_in_their_microframes_and_cross_pages)
{
    isochronous_device device(usb_speed::high);
    start(device);
    for (bool in : {true, false}) {
        SCOPED_TRACE(in);
        std::iota(ram_.data.begin() + data, ram_.data.begin() + data + 2048, 0);
        /* Four packets of 200 bytes, every other microframe; the second crosses a page. */
        for (unsigned slot = 0; slot < 8; slot++) {
            // The packets start at 3840, 4040, 4240 and 4440; the second has 56 bytes in page 0
            // and 144 in page 1.
            std::uint32_t offset = data % 4096 + 100 * slot;
            ram_.set_word(descriptor + 4 + 4 * slot,
                          slot % 2 ? 0
                                   : 0x80000000 | 200 << 16 | (slot == 6 ? 0x8000 : 0) |
                                         offset / 4096 << 12 | offset % 4096);
        }
        for (unsigned page = 0; page < 7; page++)
            ram_.set_word(descriptor + 36 + 4 * page, (data & ~0xfffu) + 4096 * page);
        ram_.set_word(descriptor + 36, ram_.word(descriptor + 36) | (in ? 1 : 2) << 8 | 9);
        ram_.set_word(descriptor + 40, ram_.word(descriptor + 40) | (in ? 0x800 : 0) | 1024);
        ram_.set_word(descriptor + 44, ram_.word(descriptor + 44) | 1);
        run_in_frame(0);

        for (unsigned n = 0; n < 4; n++) {
            std::uint32_t result = ram_.word(descriptor + 4 + 8 * n);
            EXPECT_EQ(result >> 28, 0u);
            EXPECT_EQ(result >> 16 & 0xfff, in ? 101 + n : 200);
            if (in) {
                // The last byte of packet n is n + 1, which differs from the pattern there, 100
                // for the first packet.
                EXPECT_EQ(ram_.data[data + 200 * n + 100 + n], n + 1);
            }
        }
    }
    EXPECT_EQ(device.heard, bytes(ram_.data.begin() + data, ram_.data.begin() + data + 800));
}

TEST_F(ehci_isochronous_test, full_speed_packets_pass_the_translator)
{
    isochronous_device device(usb_speed::full);
    start(device);
    for (bool in : {true, false}) {
        SCOPED_TRACE(in);
        std::iota(ram_.data.begin() + data, ram_.data.begin() + data + 1024, 7);
        ram_.set_word(descriptor + 4,
                      std::uint32_t(in) << 31 | 2 << 24 | 1 << 16 | (in ? 1 : 2) << 8 | 9);
        ram_.set_word(descriptor + 8, in ? 0xfc01 : 0x03);
        ram_.set_word(descriptor + 12, 0x80000000 | 376 << 16 | 0x80);
        ram_.set_word(descriptor + 16, data);
        // 376 bytes from 0x20f00 end at 0x21077, so the second page is 0x21000.
        ram_.set_word(descriptor + 20, ((data + 375) & ~0xfffu) | (in ? 0 : 0x0a));
        run_in_frame(4);
        EXPECT_EQ(ram_.word(descriptor + 12), 0x80000000 | (in ? 376 - 101 : 0) << 16);
    }
    EXPECT_EQ(device.heard, bytes(ram_.data.begin() + data, ram_.data.begin() + data + 376));

    /* Nobody there: an error, and all bytes left. */
    controller_.port_at(2).unplug();
    // The same word as for IN above: bit 31, port 2, hub 1, endpoint 1, address 9.
    ram_.set_word(descriptor + 4, 0x82010109);
    ram_.set_word(descriptor + 8, 0xfc01);
    ram_.set_word(descriptor + 12, 0x80000000 | 376 << 16 | 0x80);
    run_in_frame(4);
    EXPECT_EQ(ram_.word(descriptor + 12), 0x80000000 | 376 << 16 | 0x08);
}

} // namespace
} // namespace board::test
