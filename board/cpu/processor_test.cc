/*
 * Runs short MIPS programs, assembled by small constexpr functions, on a processor with a megabyte
 * of RAM and compares registers, time and RAM with what the architecture promises. Most tests use
 * the bench fixture: put() stores a program, run() executes it for some cycles, and programs end
 * in a branch to itself so that surplus cycles do no harm. Handlers placed at the general vector
 * leave EPC, Cause or Count in registers for the test to read. The last test runs a whole program
 * image in several ways and expects the same output.
 */
#include "cpu/compare/bare_board.h"
#include "cpu/processor.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace board
{
/* The few instructions that these programs are written in. */
using word = std::uint32_t;
enum : word { zero = 0, v0 = 2, v1 = 3, a0 = 4, a1 = 5, t0 = 8, t1 = 9, k0 = 26, ra = 31 };

// The mask cuts a negative value to its 16 bits, so -4 becomes 0xfffc. addiu(v0, v0, 1) gives
// 0x24420001.
static constexpr word immediate(word opcode, word rt, word rs, int value)
{
    return opcode << 26 | rs << 21 | rt << 16 | (value & 0xffff);
}
// Opcode 0, with the operation in the low bits: jr(ra) is 0x03e00008.
static constexpr word three(word function, word rd, word rs, word rt)
{
    return rs << 21 | rt << 16 | rd << 11 | function;
}
static constexpr word lui(word rt, int value)
{
    return immediate(0x0f, rt, zero, value);
}
static constexpr word ori(word rt, word rs, int value)
{
    return immediate(0x0d, rt, rs, value);
}
static constexpr word addiu(word rt, word rs, int value)
{
    return immediate(0x09, rt, rs, value);
}
static constexpr word lw(word rt, int offset, word rs)
{
    return immediate(0x23, rt, rs, offset);
}
static constexpr word sw(word rt, int offset, word rs)
{
    return immediate(0x2b, rt, rs, offset);
}
// The distance counts in words from the delay slot: a bne at start + 12 with -4 goes back to
// start.
static constexpr word bne(word rs, word rt, int words)
{
    return immediate(0x05, rt, rs, words);
}
static constexpr word mfc0(word rt, word rd)
{
    return 0x10u << 26 | rt << 16 | rd << 11;
}
static constexpr word mtc0(word rt, word rd)
{
    return 0x10u << 26 | 4 << 21 | rt << 16 | rd << 11;
}
static constexpr word jr(word rs)
{
    return three(0x08, 0, rs, 0);
}
// Only 26 bits of the word address fit; the upper four bits of the target come from where the jump
// stands. jal(0x80003000) is 0x0c000c00.
static constexpr word jal(word target)
{
    return 3u << 26 | (target >> 2 & 0x3ffffff);
}
static constexpr word nop = 0, eret = 0x42000018, wait = 0x42000020, tlbwi = 0x42000002;
static constexpr word spin = 0x1000ffff; /* a branch to itself */

// Both lie in the unmapped segment, so the programs need no TLB entry. The vector is used once a
// program has cleared BEV, which is set after reset.
static constexpr word start = 0x80001000, general_vector = 0x80000180;

namespace
{

struct bench : testing::Test {
    memory_map memory{1 << 20};
    clock time{1'000'000};
    // Declared last and thus destroyed first: the processor refers to the memory and the clock
    // until its end.
    std::unique_ptr<processor> cpu = std::make_unique<processor>(ar9344_cpu, memory, time);

    bench() { cpu->reset(start, 0x80010000); }

    // Words go to the physical address, highest byte first, as the big-endian processor reads
    // them.
    void put(word address, std::initializer_list<word> program)
    {
        for (word w : program) {
            const std::uint8_t bytes[] = {std::uint8_t(w >> 24), std::uint8_t(w >> 16),
                                          std::uint8_t(w >> 8), std::uint8_t(w)};
            memory.load(address & 0x1fffffff, bytes);
            address += 4;
        }
    }
    /* The report of the run that a kernel bug ends. */
    std::string bug()
    {
        try {
            cpu->run(time.now() + 1000);
        } catch (const run_stopped &stop) {
            EXPECT_EQ(stop.why(), stop_reason::kernel_bug);
            return stop.what();
        }
        // A run that ends normally gives a text that none of the expected reports match.
        return "none";
    }
};

TEST_F(bench, time_passes_by_instructions_and_stops_between_any_two)
{
    // A round takes 5 cycles and adds 3 to v0 and 1 to v1, so v0 + 2 * v1 equals the time at any
    // stop. After 7 cycles v0 is 5 and v1 is 1.
    put(start, {addiu(v0, v0, 1), addiu(v0, v0, 1), addiu(v0, v0, 1), bne(v0, zero, -4),
                addiu(v1, v1, 1)});
    for (cycles until = 1; until < 40; until++) {
        cpu->run(until);
        /* A branch takes its slot along. */
        const cycles now = time.now();
        // A limit of 4 falls between the branch and its slot, so the run ends at 5.
        EXPECT_EQ(now, until % 5 == 4 ? until + 1 : std::max<cycles>(until, now));
        EXPECT_EQ(cpu->reg(v0) + 2 * cpu->reg(v1), now);
    }
}

TEST_F(bench, an_event_interrupts_at_its_very_instruction)
{
    put(general_vector, {mfc0(k0, 14), spin, nop});
    put(start, {addiu(v0, zero, 0x401), mtc0(v0, 12), addiu(v1, v1, 1), addiu(v1, v1, 1),
                addiu(v1, v1, 1), addiu(v1, v1, 1), addiu(v1, v1, 1), spin, nop});
    for (word moment = 2; moment < 7; moment++) {
        cpu->reset(start, 0x80010000);
        event device([&] { cpu->set_line(0, true); });
        time.after(moment, device);
        cpu->run(time.now() + 20);
        EXPECT_EQ(cpu->reg(v1), moment - 2);
        EXPECT_EQ(cpu->reg(k0), start + 4 * moment);
        // A reset of the processor leaves the lines as they are; a line still high would disturb
        // the next round.
        cpu->set_line(0, false);
    }
}

TEST_F(bench, wait_jumps_to_the_timer)
{
    put(general_vector, {mfc0(v1, 9), mfc0(a0, 13), spin, nop});
    // Compare becomes 0x100000. Count runs at half the clock, so the timer fires at time 0x200000
    // and the handler has 16 cycles left.
    put(start, {lui(v0, 0x10), mtc0(v0, 11), ori(v0, zero, 0x8001), mtc0(v0, 12), wait, spin, nop});
    cpu->run(0x200010);
    EXPECT_EQ(cpu->reg(v1), 0x100000u);
    // Of the pending bits only bit 15, the timer's line, is set; the exception code is 0 and the
    // interrupt is not in a delay slot.
    EXPECT_EQ(cpu->reg(a0) & 0x8000ff7c, 0x8000u);
    EXPECT_LT(cpu->statistics().instructions, 40u);
}

TEST_F(bench, seeds_move_the_timer_and_repeat)
{
    // A fresh clock and processor for each seed make the result depend on the seed alone.
    const auto interrupted_at = [&](std::uint64_t seed) {
        clock own(1'000'000);
        processor one(ar9344_cpu, memory, own, {.seed = seed});
        one.reset(start, 0x80010000);
        one.run(1000);
        return one.reg(v1);
    };
    put(general_vector, {mfc0(v1, 9), spin, nop});
    put(start, {ori(v0, zero, 100), mtc0(v0, 11), ori(v0, zero, 0x8001), mtc0(v0, 12), spin, nop});
    EXPECT_EQ(interrupted_at(0), 100u);
    EXPECT_EQ(interrupted_at(7), interrupted_at(7));
    std::set<word> moments;
    for (std::uint64_t seed = 1; seed < 20; seed++) {
        moments.insert(interrupted_at(seed));
        // A seed may delay the interrupt but never bring it forward.
        EXPECT_GE(*moments.begin(), 100u);
    }
    EXPECT_GT(moments.size(), 5u);
}

TEST_F(bench, the_interrupt_vector_follows_cause_iv)
{
    put(general_vector, {ori(v1, zero, 1), spin, nop});
    put(0x80000200, {ori(v1, zero, 2), spin, nop});
    // Bit 8 of Cause is a software interrupt, so the program interrupts itself as soon as Status
    // unmasks it. Bit 23 selects the vector at 0x200 in place of 0x180.
    put(start, {mtc0(v0, 13), ori(v0, zero, 0x101), mtc0(v0, 12), spin, nop});
    for (word iv : {0u, 1u << 23}) {
        cpu->reset(start, 0x80010000);
        cpu->set_reg(v0, iv | 0x100);
        cpu->run(time.now() + 20);
        EXPECT_EQ(cpu->reg(v1), iv ? 2u : 1u);
    }
}

TEST_F(bench, code_is_decoded_again_when_anybody_writes_it)
{
    put(start, {addiu(v0, zero, 1), jr(ra), nop});
    const auto result = [&] {
        cpu->set_pc(start);
        cpu->set_reg(ra, start + 4); /* ends in a loop behind the result */
        cpu->run(time.now() + 10);
        return cpu->reg(v0);
    };
    EXPECT_EQ(result(), 1u);
    const std::uint8_t two = 2, three = 3;
    // The last byte of the big-endian word is the low end of the immediate, so the 1 becomes a 2.
    memory.dma_write((start & 0xfffff) + 3, {&two, 1});
    EXPECT_EQ(result(), 2u);
    cpu->debug_write(start + 3, {&three, 1});
    EXPECT_EQ(result(), 3u);

    /* The delay slot of the page's last branch stands in the next page. */
    put(0x80002ffc, {jr(ra), addiu(v0, zero, 5), spin, nop});
    for (int value : {5, 6}) {
        // Only the slot's page is written while the block starts in the page before; the block
        // must go all the same.
        put(0x80003000, {addiu(v0, zero, value)});
        cpu->set_pc(0x80002ffc);
        cpu->set_reg(ra, 0x80003004);
        cpu->run(time.now() + 10);
        EXPECT_EQ(cpu->reg(v0), word(value));
    }

    /* A program that changes its next instruction. */
    put(start, {lw(t0, 0x100, a0), sw(t0, 12, a0), nop, addiu(v0, zero, 1), spin, nop});
    put(start + 0x100, {addiu(v0, zero, 77)});
    cpu->set_pc(start);
    cpu->set_reg(a0, start);
    cpu->run(time.now() + 10);
    EXPECT_EQ(cpu->reg(v0), 77u);
}

TEST_F(bench, breakpoints_stop_before_the_instruction_and_let_go)
{
    put(start, {addiu(v0, v0, 1), addiu(v0, v0, 1), addiu(v0, v0, 1), bne(v0, zero, -4), nop});
    // Has the loop decoded first, so that the breakpoints must also take effect in existing
    // blocks.
    cpu->run(20);
    cpu->set_breakpoint(start + 8, true);
    cpu->set_breakpoint(start + 16, true); /* a delay slot: its branch stops */
    cpu->set_pc(start);
    cpu->set_reg(v0, 0);
    for (word round = 0; round < 3; round++) {
        EXPECT_EQ(cpu->run(never), pause_reason::breakpoint);
        EXPECT_EQ(cpu->pc(), start + 8);
        // The stop comes before the third addition of a round: 2, then 5, then 8.
        EXPECT_EQ(cpu->reg(v0), 3 * round + 2);
        EXPECT_EQ(cpu->run(never), pause_reason::breakpoint);
        EXPECT_EQ(cpu->pc(), start + 12);
    }
    // The branch and its slot are one step, which also passes the breakpoint in the slot.
    cpu->step();
    EXPECT_EQ(cpu->pc(), start);
    cpu->set_breakpoint(start + 8, false);
    cpu->set_breakpoint(start + 16, false);
    EXPECT_EQ(cpu->run(time.now() + 100), pause_reason::time);
}

TEST_F(bench, kernel_bugs_end_the_run_with_their_reason)
{
    put(start, {lui(t0, 0xbf00), sw(t0, 0, t0)});
    EXPECT_NE(bug().find("0xbf000000 (physical 0x1f000000), where nobody is"), std::string::npos);
    // The store is reported precisely: pc stands on it and not behind it.
    EXPECT_EQ(cpu->pc(), start + 4);

    cpu->reset(start, 0x80010000);
    // With BEV clear, the unaligned load raises an address error, whose vector in RAM is still
    // unwritten.
    put(start, {mtc0(zero, 12), lw(v0, 1, zero)});
    EXPECT_NE(bug().find("nothing was written to its vector 0x80000180"), std::string::npos);

    cpu->reset(start, 0x80010000);
    // Entries 0 and 1 get the same EntryHi. Writing them is accepted; the report comes when the
    // load looks up the address.
    put(start, {mtc0(zero, 12), lui(v0, 0x40), mtc0(v0, 10), tlbwi, ori(t0, zero, 1), mtc0(t0, 0),
                tlbwi, lw(v0, 0, v0)});
    EXPECT_NE(bug().find("two TLB entries match 0x00400000"), std::string::npos);
}

TEST_F(bench, a_load_from_nowhere_is_precise)
{
    put(general_vector, {mfc0(v1, 14), mfc0(a0, 13), spin, nop});
    // Unlike a store to such an address, a load is a bus error that the kernel can handle: code 7,
    // with EPC on the load and v0 keeping its 9.
    put(start, {mtc0(zero, 12), lui(t0, 0xb700), addiu(v0, zero, 9), lw(v0, 0, t0), nop});
    cpu->run(20);
    EXPECT_EQ(cpu->reg(v1), start + 12);
    EXPECT_EQ(cpu->reg(a0) & 0x7c, 7u << 2);
    EXPECT_EQ(cpu->reg(v0), 9u);
}

TEST_F(bench, watch_registers_stop_each_kind_of_access)
{
    put(general_vector, {mfc0(v1, 14), mfc0(a0, 13), spin, nop});
    put(start, {mtc0(zero, 12), lui(t0, 0x8000), lw(v0, 0x2008, t0), sw(v0, 0x200c, t0),
                lw(v0, 0x2010, t0), addiu(v0, zero, 1), nop, spin, nop});
    const struct {
        word watch, stopped_at;
    } cases[] = {
        {0x80002008 | 2, start + 8},    {0x80002008 | 1, start + 12}, {0x80002010 | 3, start + 16},
        {(start + 24) | 4, start + 24}, {0x80002018 | 7, 0},
    };
    for (const auto &c : cases) {
        cpu->reset(start, 0x80010000);
        cpu->run(time.now() + 8); /* the fast paths are open when the watch begins */
        // The global bit, so that the watch applies whatever the address space.
        cpu->set(cp0::watch_hi, 1u << 30);
        cpu->set(cp0::watch_lo, c.watch);
        cpu->set_reg(v1, 0);
        cpu->set_pc(start);
        cpu->run(time.now() + 20);
        EXPECT_EQ(cpu->reg(v1), c.stopped_at);
        EXPECT_EQ(cpu->reg(a0) & 0x7c, c.stopped_at ? 23u << 2 : 0);
    }
}

/* Also in a delay slot: then the branch has not happened either. */
TEST_F(bench, a_watched_place_stops_the_run_before_it_is_touched)
{
    put(start, {lui(t0, 0x8000), addiu(v0, zero, 7), sw(v0, 0x200c, t0), lw(v1, 0x200c, t0), spin,
                sw(v0, 0x2010, t0)});
    const struct {
        watchpoint watched;
        word stopped_at;
    } cases[] = {
        {{0x8000200f, 1, 1}, start + 8}, {{0x8000200c, 4, 2}, start + 12},
        {{0x8000200e, 1, 3}, start + 8}, {{0x80002010, 4, 1}, start + 16},
        {{0x8000200b, 1, 3}, 0},         {{0x80002010, 4, 2}, 0},
    };
    for (const auto &[watched, stopped_at] : cases) {
        cpu->reset(start, 0x80010000);
        cpu->run(time.now() + 8); /* the fast paths are open when the watch begins */
        cpu->set_watchpoint(watched, true);
        cpu->set_pc(start);
        const pause_reason why = cpu->run(time.now() + 20);
        EXPECT_EQ(why, stopped_at ? pause_reason::breakpoint : pause_reason::time);
        EXPECT_EQ(cpu->watchpoint_hit().has_value(), stopped_at != 0);
        if (stopped_at) {
            EXPECT_EQ(cpu->pc(), stopped_at);
        }
        cpu->set_watchpoint(watched, false);
        EXPECT_EQ(cpu->run(time.now() + 20), pause_reason::time);
    }
}

TEST_F(bench, accumulators_need_the_extension_and_its_permission)
{
    // The number of the accumulator stands in rd when writing and in rs when reading; here it is
    // 1.
    constexpr word mthi1 = three(0x11, 1, v0, 0), mfhi1 = three(0x10, v1, 1, 0);
    put(general_vector, {mfc0(a0, 13), spin, nop});
    put(start, {mtc0(a1, 12), addiu(v0, zero, 42), mthi1, mfhi1, spin, nop});
    const struct {
        const cpu_identity &identity;
        word status, code, result;
    } cases[] = {
        {ar9344_cpu, 1 << 24, 0, 42}, {ar9344_cpu, 0, 26, 0}, {ar7161_cpu, 1 << 24, 10, 0}};
    for (const auto &c : cases) {
        // The old processor must go before the new one is made: its destructor clears the memory's
        // user, which would by then be the new one.
        cpu.reset();
        cpu = std::make_unique<processor>(c.identity, memory, time);
        cpu->reset(start, 0x80010000);
        cpu->set_reg(a1, c.status);
        cpu->run(time.now() + 20);
        EXPECT_EQ(cpu->reg(a0) >> 2 & 31, c.code);
        EXPECT_EQ(cpu->reg(v1), c.result);
    }
}

TEST_F(bench, incoherent_caches_show_what_was_not_synced)
{
    constexpr word buffer = 0x80004000, function = 0x80005000;
    const auto cache = [](word operation) { return immediate(0x2f, operation, a0, 0); };
    cpu.reset();
    cpu = std::make_unique<processor>(ar9344_cpu, memory, time,
                                      cpu_options{.incoherent_caches = true});

    // Each program gets a place of its own, so that no instruction line of an earlier one is
    // executed in its stead.
    const auto run = [&](std::initializer_list<word> program, word address, word value) {
        static word at = 0x80006000;
        put(at, program);
        put(at + 4 * program.size(), {spin, nop});
        cpu->set_pc(std::exchange(at, at + 0x100));
        cpu->set(cp0::status, 0);
        cpu->set_reg(a0, address);
        cpu->set_reg(v0, value);
        cpu->run(time.now() + 30);
        return cpu->reg(v0);
    };
    const auto in_ram = [&] { return memory.ram(buffer & 0xfffff)[3]; };
    const auto arrive = [&](std::uint8_t byte) {
        memory.dma_write((buffer & 0xfffff) + 3, {&byte, 1});
    };

    /* A device sees what was written back. */
    run({sw(v0, 0, a0)}, buffer, 1);
    // The store has reached only the data line; operation 0x19 then writes the line back and keeps
    // it.
    EXPECT_EQ(in_ram(), 0);
    run({cache(0x19)}, buffer, 0);
    EXPECT_EQ(in_ram(), 1);

    /* The processor sees what a device wrote once its own line is gone. */
    arrive(2);
    EXPECT_EQ(run({lw(v0, 0, a0)}, buffer, 0), 1u);
    // The uncached alias of the same address looks past the line and sees the device's 2.
    EXPECT_EQ(run({lw(v0, 0, a0)}, buffer | 0x20000000, 0), 2u);
    EXPECT_EQ(run({cache(0x11), lw(v0, 0, a0)}, buffer, 0), 2u);
    // Invalidating without writing back loses the 3, so RAM keeps the device's 2.
    run({sw(v0, 0, a0), cache(0x11)}, buffer, 3);
    EXPECT_EQ(in_ram(), 2);
    run({sw(v0, 0, a0), cache(0x15)}, buffer, 4);
    EXPECT_EQ(in_ram(), 4);
    arrive(5);
    EXPECT_EQ(run({lw(v0, 0, a0)}, buffer, 0), 5u);

    /* By index: way and set of this very line. */
    run({sw(v0, 0, a0)}, buffer, 6);
    // The next line, 32 bytes on, is another set: writing that one back leaves the 6 unwritten and
    // RAM at 5.
    run({cache(0x01)}, 0x80000000 + (buffer + 32) % 0x8000, 0);
    EXPECT_EQ(in_ram(), 5);
    run({cache(0x01)}, 0x80000000 + buffer % 0x8000, 0);
    EXPECT_EQ(in_ram(), 6);

    /* The first to arrive in a page of the processor's own: only invalidated lines are fresh. */
    constexpr word other = 0x80010000;
    // Three lines end up in different states: the first is written back and dropped, the second
    // stays written, and the third is only read.
    run({sw(v0, 0, a0), sw(v0, 32, a0)}, other, 7);
    EXPECT_TRUE(memory.cache_is_ahead((other & 0xfffff) + 3, 1));
    run({cache(0x15), lw(v0, 64, a0)}, other, 0);
    EXPECT_FALSE(memory.cache_is_ahead(other & 0xfffff, 32));
    for (word offset : {3, 35, 67})
        memory.dma_write((other & 0xfffff) + offset, std::array<std::uint8_t, 1>{8});
    // The first line is fetched anew and shows the device's 8. The second still holds its own 7,
    // and the third the 0 that was read before the device wrote.
    EXPECT_EQ(run({lw(v0, 0, a0)}, other, 0), 8u);
    EXPECT_EQ(run({lw(v0, 0, a0)}, other + 32, 0), 7u);
    EXPECT_EQ(run({lw(v0, 0, a0)}, other + 64, 0), 0u);

    /* Old instructions stay until they are invalidated. */
    const auto call = [&] { return run({three(0x09, ra, a0, 0), nop}, function, 0); };
    put(function, {addiu(v0, zero, 1), jr(ra), nop});
    EXPECT_EQ(call(), 1u);
    // Only the first word changes, and RAM alone has it; the call goes on using the old line until
    // operation 0x10 drops it.
    put(function, {addiu(v0, zero, 2)});
    EXPECT_EQ(call(), 1u);
    run({cache(0x10)}, function, 0);
    EXPECT_EQ(call(), 2u);
}

struct call_log final : call_tracer {
    std::vector<std::pair<word, word>> calls, returns;
    void called(word from, word to) override { calls.emplace_back(from, to); }
    void returned(word from, word to) override { returns.emplace_back(from, to); }
    void exception(unsigned, word) override {}
};

} // namespace

TEST_F(bench, the_tracer_hears_of_calls_and_returns)
{
    constexpr word function = 0x80003000;
    // The slot of the jalr clears the register that holds its target, so the target must have been
    // read before the slot runs.
    put(start, {jal(function), nop, lui(t0, 0x8000), ori(t0, t0, 0x3000), three(0x09, ra, t0, 0),
                addiu(t0, zero, 0), spin, nop});
    put(function, {jr(ra), nop});
    call_log log;
    cpu->trace_calls(&log);
    cpu->run(30);
    using pairs = std::vector<std::pair<word, word>>;
    EXPECT_EQ(log.calls, (pairs{{start, function}, {start + 16, function}}));
    // Returns lead behind the delay slots: from the call at start to start + 8, from the one at
    // start + 16 to start + 24.
    EXPECT_EQ(log.returns, (pairs{{function, start + 8}, {function, start + 24}}));
}

/*
 * The whole exercise again, interrupted at random: wherever a run is cut, and whatever is
 * watched meanwhile, the program must not notice.
 */
struct observed_run {
    std::string printed;
    std::uint64_t instructions = 0;
    // The sum over all profile entries; in a profiled run it must equal the instructions.
    std::uint64_t profiled = 0;
};

// The program ends by run_stopped, so the endless loop of slices and the run without limit both
// finish that way.
static observed_run observe(bool in_slices, bool profiled, bool stepped,
                            const cpu_options &options = {})
{
    observed_run result;
    const auto drive = [&](processor &cpu, const clock &time) {
        // The seed is fixed, so a failure comes back in the same place. Slices last from 0 to 99
        // cycles.
        std::mt19937 random(1);
        if (profiled)
            cpu.start_profile();
        try {
            for (int i = 0; stepped && i < 100'000; i++)
                cpu.step();
            while (in_slices)
                cpu.run(time.now() + random() % 100);
            cpu.run(never);
        } catch (const run_stopped &) {
            // The profile has to be read here, while the processor still exists; the exception
            // then goes on to run_bare().
            for (const profile_entry &e : cpu.profile())
                result.profiled += e.instructions;
            throw;
        }
    };
    const bare_run run = run_bare(
        BARE_IMAGES "/exercise.bin", ar7161_cpu, options, [&](char c) { result.printed += c; },
        drive);
    EXPECT_EQ(run.trouble, "");
    result.instructions = run.instructions;
    return result;
}

TEST(whole_program, does_not_notice_pauses_steps_or_the_profile)
{
    const observed_run plain = observe(false, false, false);
    // Without this, two runs that both broke off early could agree and pass.
    ASSERT_NE(plain.printed.find("end\n"), std::string::npos);
    const observed_run sliced = observe(true, true, false);
    EXPECT_EQ(sliced.printed, plain.printed);
    EXPECT_EQ(sliced.instructions, plain.instructions);
    EXPECT_EQ(sliced.profiled, plain.instructions);
    const observed_run stepped = observe(false, true, true);
    EXPECT_EQ(stepped.printed, plain.printed);
    EXPECT_EQ(stepped.instructions, plain.instructions);
    EXPECT_EQ(stepped.profiled, plain.instructions);
    EXPECT_EQ(observe(false, false, false, {.incoherent_caches = true}).printed, plain.printed);
}
} // namespace board
