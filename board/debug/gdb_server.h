/*
 * The remote end of a debugger: GDB's serial protocol over a pair of file descriptors.
 *
 * The kernel either runs, then the only thing to hear is an interrupt, or it is stopped,
 * then the debugger asks and finally says how to go on.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace board
{

/* What the debugger may look at and change while the kernel is stopped. */
class gdb_target
{
public:
    /* In GDB's order: r0 to r31, Status, LO, HI, BadVAddr, Cause, PC. */
    static constexpr unsigned register_count = 38;

    virtual ~gdb_target() = default;
    virtual std::uint32_t register_value(unsigned n) = 0;
    virtual void set_register(unsigned n, std::uint32_t value) = 0;
    /* Bytes at virtual addresses, as the kernel would see them now. */
    virtual std::optional<std::uint8_t> read_byte(std::uint32_t address) = 0;
    virtual bool write_byte(std::uint32_t address, std::uint8_t value) = 0;
    virtual void set_breakpoint(std::uint32_t address, bool present) = 0;
    /* Kinds: 1 for stores, 2 for loads, 3 for both. */
    virtual void set_watchpoint(std::uint32_t address, std::uint32_t length, unsigned kinds,
                                bool present) = 0;
    /* Of the watchpoint at which the kernel stands still; kinds of 0: at none. */
    virtual unsigned watchpoint_hit(std::uint32_t &address) = 0;
};

class gdb_server
{
public:
    enum class request { go_on, step, detach, kill };
    enum signal { interrupted = 2, trapped = 5, aborted = 6 };

    gdb_server(int in, int out, gdb_target &target) : in_(in), out_(out), target_(target) {}

    /* Wait for a debugger on a TCP port of this machine and return its connection. */
    static int accept(std::uint16_t port, const std::function<void()> &meanwhile);

    /* The kernel stands still: answer the debugger until it wants something to happen. */
    request serve();
    void report_stop(signal why);
    void report_exit(int status);
    /* While the kernel runs: did the debugger ask to stop it, or go away? */
    bool wants_stop();

private:
    std::optional<std::string> receive();
    void send(std::string_view text);
    void send_raw(std::string_view text);
    int next_byte();

    std::string answer(std::string_view packet);
    std::string read_registers();
    std::string write_registers(std::string_view values);
    std::string read_register(std::string_view arguments);
    std::string write_register(std::string_view arguments);
    std::string read_memory(std::string_view arguments);
    std::string write_memory(std::string_view arguments);
    std::string change_breakpoint(std::string_view packet);

    int in_, out_;
    gdb_target &target_;
    std::string last_stop_ = "S05";
    bool acknowledge_ = true;
};

} // namespace board
