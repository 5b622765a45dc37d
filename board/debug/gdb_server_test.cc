/*
 * Plays the debugger's side of the serial protocol against a gdb_server, over a socket pair and
 * with a small fake machine behind it. talk() queues a whole conversation on one end, lets serve()
 * work through it in the same thread, then collects what was answered. Expected answers are
 * spelled out byte for byte, acknowledgements included, and the machine's registers, memory and
 * breakpoints show what the packets changed.
 */
#include "debug/gdb_server.h"

#include <gtest/gtest.h>
#include <map>
#include <set>
#include <sys/socket.h>
#include <unistd.h>

namespace board
{

namespace
{

struct small_machine : gdb_target {
    std::uint32_t registers[register_count] = {};
    std::map<std::uint32_t, std::uint8_t> memory{{0x80000000, 0xab}, {0x80000001, 0xcd}};
    std::set<std::uint32_t> breakpoints;

    std::uint32_t register_value(unsigned n) override { return registers[n]; }
    void set_register(unsigned n, std::uint32_t value) override { registers[n] = value; }
    std::optional<std::uint8_t> read_byte(std::uint32_t address) override
    {
        const auto found = memory.find(address);
        return found == memory.end() ? std::nullopt : std::optional(found->second);
    }
    bool write_byte(std::uint32_t address, std::uint8_t value) override
    {
        // operator[] would create a missing byte; without this test a write to 0x90000000 would
        // succeed.
        if (!memory.contains(address))
            return false;
        memory[address] = value;
        return true;
    }
    void set_breakpoint(std::uint32_t address, bool present) override
    {
        if (present)
            breakpoints.insert(address);
        else
            breakpoints.erase(address);
    }
    void set_watchpoint(std::uint32_t, std::uint32_t, unsigned, bool) override {}
    unsigned watchpoint_hit(std::uint32_t &) override { return 0; }
};

struct gdb_server_test : testing::Test {
    int wire[2];
    small_machine machine;

    void SetUp() override { ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, wire), 0); }
    void TearDown() override
    {
        close(wire[0]);
        close(wire[1]);
    }

    static std::string packet(std::string_view text)
    {
        // The checksum is the sum of the characters modulo 256, in two hex digits: "OK" gives 0x4f
        // + 0x4b = 0x9a, so the packet is "$OK#9a".
        unsigned sum = 0;
        for (const char c : text)
            sum += std::uint8_t(c);
        char end[8];
        std::snprintf(end, sizeof(end), "#%02x", sum & 0xff);
        return "$" + std::string(text) + end;
    }

    /* The answers to some packets, as they come over the wire. */
    std::string talk(std::string_view sent, gdb_server::request wanted)
    {
        gdb_server server(wire[1], wire[1], machine);
        // Everything is written before serve() starts, as no second thread could do it later. The
        // last packet must therefore be one that ends serve(), like c or s.
        EXPECT_EQ(write(wire[0], sent.data(), sent.size()), ssize_t(sent.size()));
        EXPECT_EQ(server.serve(), wanted);
        char buffer[4096];
        const ssize_t length = recv(wire[0], buffer, sizeof(buffer), MSG_DONTWAIT);
        return std::string(buffer, length < 0 ? 0 : length);
    }
};

} // namespace

TEST_F(gdb_server_test, reads_and_writes_memory_and_registers)
{
    machine.registers[29] = 0x80123456;
    // Register numbers are hexadecimal: p1d reads register 29, P25 writes register 37, the PC.
    // Memory is read before 7f goes in, hence "abcd". Both accesses to 0x90000000 give E14, and
    // the final c gets nothing but its "+".
    EXPECT_EQ(talk(packet("p1d") + packet("P25=80020000") + packet("m80000000,4") +
                       packet("M80000001,1:7f") + packet("m90000000,1") + packet("M90000000,1:00") +
                       packet("Z0,80020010,4") + packet("c"),
                   gdb_server::request::go_on),
              "+" + packet("80123456") + "+" + packet("OK") + "+" + packet("abcd") + "+" +
                  packet("OK") + "+" + packet("E14") + "+" + packet("E14") + "+" + packet("OK") +
                  "+");
    EXPECT_EQ(machine.registers[37], 0x80020000u);
    EXPECT_EQ(machine.memory[0x80000001], 0x7f);
    EXPECT_TRUE(machine.breakpoints.contains(0x80020010));
}

TEST_F(gdb_server_test, a_damaged_packet_is_asked_for_again)
{
    // The characters add up to 0x252, so the right checksum would be 52. With 00 the packet earns
    // a "-" and no data.
    EXPECT_EQ(talk("$m80000000,1#00" + packet("s"), gdb_server::request::step), "-+");
}

TEST_F(gdb_server_test, a_closed_connection_detaches)
{
    gdb_server server(wire[1], wire[1], machine);
    shutdown(wire[0], SHUT_WR);
    EXPECT_EQ(server.serve(), gdb_server::request::detach);
}

TEST_F(gdb_server_test, hears_an_interrupt_while_the_kernel_runs)
{
    gdb_server server(wire[1], wire[1], machine);
    EXPECT_FALSE(server.wants_stop());
    EXPECT_EQ(write(wire[0], "\003", 1), 1);
    EXPECT_TRUE(server.wants_stop());
    // The call before took the byte off the wire, so one interrupt counts once.
    EXPECT_FALSE(server.wants_stop());
}

} // namespace board
