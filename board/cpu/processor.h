/*
 * The processor of both boards: big-endian MIPS32 release 2 without a floating-point unit.
 *
 * Instructions are decoded once into blocks that end at a branch, and kept by page; the
 * interpreter then runs from block to block without looking at memory again. One
 * instruction is one cycle. Interrupts, breakpoints and the end of a run fall exactly
 * between two instructions (a branch and its delay slot count as one).
 *
 * What a kernel must never do and real hardware would not report ends the run with
 * run_stopped(stop_reason::kernel_bug): two TLB entries for one address, a store to an
 * address where nobody is, an exception whose vector was never written.
 */
#pragma once

#include "cpu/identity.h"
#include "machine/clock.h"
#include "machine/device.h"
#include "machine/memory_map.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace board
{

/* Coprocessor 0 registers are named by number and select. */
struct cp0_name {
    std::uint8_t number;
    std::uint8_t select = 0;
};

namespace cp0
{
inline constexpr cp0_name index{0}, random{1}, entry_lo0{2}, entry_lo1{3}, context{4},
    user_local{4, 2}, page_mask{5}, wired{6}, hwrena{7}, bad_vaddr{8}, count{9}, entry_hi{10},
    compare{11}, status{12}, cause{13}, epc{14}, prid{15}, ebase{15, 1}, config{16}, watch_lo{18},
    watch_hi{19}, error_epc{30};
}

/* Hears of every function call and return while it is attached. */
class call_tracer
{
public:
    virtual ~call_tracer() = default;
    virtual void called(std::uint32_t from, std::uint32_t to) = 0;
    /* An unconditional jump: within a function, or the last thing that a function does. */
    virtual void jumped(std::uint32_t, std::uint32_t) {}
    virtual void returned(std::uint32_t from, std::uint32_t to) = 0;
    virtual void exception(unsigned code, std::uint32_t pc) = 0;
};

/* A piece of straight code and how many instructions were spent in it. */
struct profile_entry {
    std::uint32_t address;
    std::uint32_t length; /* in bytes */
    std::uint64_t instructions;
};

struct cpu_statistics {
    std::uint64_t instructions = 0; /* without the cycles slept in `wait` */
    cycles slept = 0;
    std::uint64_t tlb_writes = 0;
    std::uint64_t pages_dropped = 0; /* decoded code whose memory was written */
};

struct cpu_options {
    /* Not 0: timer interrupts come a few instructions late, differently for each seed. */
    std::uint64_t seed = 0;
    /* Keep written data from bus masters, and old instructions, until the kernel syncs. */
    bool incoherent_caches = false;
};

enum class pause_reason {
    time,       /* the given moment is reached */
    breakpoint, /* the next instruction has a breakpoint, or touches what is watched */
};

/* A place of which the debugger wants to know who touches it. */
struct watchpoint {
    std::uint32_t address, length;
    unsigned kinds; /* 1: stores, 2: loads, 3: both */

    bool operator==(const watchpoint &) const = default;
};

class processor final : public interrupt_sink
{
public:
    processor(const cpu_identity &, memory_map &, clock &, const cpu_options & = {});
    ~processor() override;
    processor(const processor &) = delete;
    processor &operator=(const processor &) = delete;

    /* Power-on and the board's reset: start at pc with this stack pointer. */
    void reset(std::uint32_t pc, std::uint32_t sp);

    /* Lines 0 to 5 are Cause bits 10 to 15; the timer shares line 5. */
    void set_line(unsigned line, bool high) override;

    /* Run until a moment on the clock. The first instruction runs despite a breakpoint. */
    pause_reason run(cycles until);
    /* Exactly one instruction, with its delay slot; an exception counts as one. */
    void step();

    std::uint32_t reg(unsigned n) const;
    void set_reg(unsigned n, std::uint32_t value);
    std::uint32_t hi() const;
    std::uint32_t lo() const;
    void set_hi(std::uint32_t);
    void set_lo(std::uint32_t);
    std::uint32_t pc() const;
    void set_pc(std::uint32_t);
    /* As mfc0 and mtc0 do it, with their side effects. */
    std::uint32_t get(cp0_name) const;
    void set(cp0_name, std::uint32_t value);

    /*
     * Memory at virtual addresses as the kernel would see it now, without exceptions or
     * device accesses. Returns how many bytes could be reached.
     */
    std::size_t debug_read(std::uint32_t address, std::span<std::uint8_t> to) const;
    std::size_t debug_write(std::uint32_t address, std::span<const std::uint8_t> from);
    std::optional<std::uint32_t> debug_word(std::uint32_t address) const;

    /* Virtual addresses; they cost nothing while other code runs. */
    void set_breakpoint(std::uint32_t address, bool present);
    void set_watchpoint(const watchpoint &, bool present);
    void forget_watchpoints();
    /* What the next instruction would have touched, if that ended the last run. */
    const std::optional<watchpoint> &watchpoint_hit() const;

    void trace_calls(call_tracer *); /* null: off */
    void start_profile();
    std::vector<profile_entry> profile() const;

    /* The time to the instruction, also while a tracer is told of a call. */
    cycles now() const;
    const cpu_statistics &statistics() const;

    struct core; /* the inside, known only to its own source files */

private:
    std::unique_ptr<core> core_;
};

} // namespace board
