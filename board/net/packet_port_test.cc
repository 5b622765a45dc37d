/*
 * Tests a packet port from both sides: as software, through its registers and memories, and as the
 * other end of the wire, through plug(), receive() and the callback that fills `outside`. Sending
 * takes time on the clock, so a sent packet is looked for only after advance_to(). The interrupt
 * line is watched through `cpu`.
 */
#include "net/packet_port.h"

#include "soc/line_probe.h"

#include <gtest/gtest.h>

namespace board
{

struct port_fixture : testing::Test {
    port_fixture() : time(1'000'000), port(time, interrupt_line(cpu, 2))
    {
        port.sent = [this](packet bytes) { outside.push_back(std::move(bytes)); };
    }

    std::uint32_t word(std::uint32_t offset) { return read_word(port, offset); }

    // The clock and the line stand before the port, because members are made in this order and its
    // constructor takes both.
    clock time;
    line_probe cpu;
    packet_port port;
    std::vector<packet> outside;
};

TEST_F(port_fixture, sends_what_stands_in_its_memory)
{
    port.plug(packet_port::framing::network);
    port.write(packet_port::control, 4, packet_port::can_send);
    EXPECT_TRUE(cpu.high);
    port.write(packet_port::transmit_memory, 4, 0x45000102);
    port.write(packet_port::transmit_memory + 4, 1, 0x03);
    port.write(packet_port::send, 4, 5);
    // Nothing more can be sent while the packet is under way, so the line falls until the clock
    // has moved.
    EXPECT_FALSE(cpu.high);
    EXPECT_THROW(port.write(packet_port::send, 4, 5), run_stopped);

    time.advance_to(1000);
    EXPECT_TRUE(cpu.high);
    EXPECT_EQ(outside, std::vector<packet>({{0x45, 0, 1, 2, 3}}));

    port.unplug();
    port.write(packet_port::send, 4, 5);
    time.advance_to(2000);
    EXPECT_EQ(outside.size(), 1u);
    EXPECT_THROW(port.write(packet_port::send, 4, packet_port::largest_packet + 1), run_stopped);
}

TEST_F(port_fixture, received_packets_wait_for_each_other)
{
    EXPECT_FALSE(port.receive({1}));
    port.plug(packet_port::framing::ethernet);
    EXPECT_EQ(word(packet_port::kind), 1u);
    // Link up 8, link changed 4 and can send 2 make 0xe; the read clears the 4, which leaves 0xa.
    EXPECT_EQ(word(packet_port::status), 0xeu);
    EXPECT_EQ(word(packet_port::status), 0xau);

    port.write(packet_port::control, 4, packet_port::has_received);
    EXPECT_TRUE(port.receive({1, 2, 3}));
    EXPECT_TRUE(port.receive({4}));
    EXPECT_TRUE(cpu.high);
    EXPECT_EQ(word(packet_port::received), 3u);
    EXPECT_EQ(word(packet_port::receive_memory), 0x01020300u);
    port.write(packet_port::received, 4, 0);
    EXPECT_TRUE(cpu.high);
    EXPECT_EQ(word(packet_port::received), 1u);
    EXPECT_EQ(word(packet_port::receive_memory) >> 24, 4u);
    port.write(packet_port::received, 4, 0);
    EXPECT_FALSE(cpu.high);

    unsigned accepted = 0;
    // Nobody takes these, so receive() refuses at last, and that ends the loop.
    while (port.receive({1}))
        accepted++;
    EXPECT_GT(accepted, 10u);
    EXPECT_FALSE(port.receive(packet(packet_port::largest_packet + 1)));
}

} // namespace board
