/*
 * Runs the processor in slices: a pass of run() lets due events act, sleeps or takes a waiting
 * interrupt, then gives execute() a budget of cycles that ends at the next event or at the
 * caller's moment. Within a slice the clock lags behind and the present is `deadline - left`;
 * settle() turns an exit by exception back into a plain pc. The processor methods are thin covers
 * over one shared core. Whatever changes the operations to be decoded, such as a breakpoint, a
 * tracer or the profile, drops the decoded code so that it is built anew.
 */
#include "cpu/processor.h"

#include "cpu/core.h"
#include "cpu/decode.h"
#include "machine/text.h"

#include <algorithm>
#include <utility>

namespace board
{

// Called without a block, interpret() runs nothing and hands out its table of handlers, which is
// indexed in the order of the enumeration.
const void *handler_of(operation o)
{
    return processor::core::interpret(nullptr)[unsigned(o)];
}

processor::core::core(const cpu_identity &id, memory_map &map, clock &clock, const cpu_options &opt)
    : identity(id), memory(map), time(clock), options(opt), timer([this] {
          // The flag has to be set before update_lines(), which works out the lines from it; the
          // timer is then started again for its next round.
          timer_fired = true;
          update_lines();
          start_timer(time.now());
      }),
      translations(id.tlb_entries()), code(map.ram_size()), single(new std::byte[sizeof(block)])
{
    // The storage is raw bytes, so the block must be constructed in place before anything reads
    // it.
    new (single.get()) block{};
    if (options.incoherent_caches) {
        instruction_lines =
            std::make_unique<line_cache>(memory, identity.cache_way_size(16),
                                         identity.cache_ways(16), line_cache::use::instructions);
        data_lines = std::make_unique<line_cache>(memory, identity.cache_way_size(7),
                                                  identity.cache_ways(7), line_cache::use::data);
    }
    // The memory map keeps a pointer to this core, and the destructor takes it back.
    memory.set_user(this);
}

processor::core::~core()
{
    memory.set_user(nullptr);
}

void processor::core::reset(std::uint32_t start, std::uint32_t sp)
{
    std::fill(std::begin(r), std::end(r), 0);
    r[29] = sp;
    pc = start;
    current = nullptr;
    // The processor starts with BEV and ERL set, so a kernel must clear both before its own
    // vectors and interrupts work.
    status_word = status::bev | status::erl;
    cause_word = 0;
    /* Where the processor was before: anywhere. */
    error_epc = options.seed ? std::uint32_t(scatter(options.seed)) : 0;
    epc = bad_address = index = wired = page_mask = entry_hi = context = 0;
    entry_lo[0] = entry_lo[1] = hwrena = user_local = compare = 0;
    random = translations.size() - 1;
    std::fill(std::begin(watch_lo), std::end(watch_lo), 0);
    std::fill(std::begin(watch_hi), std::end(watch_hi), 0);
    /* Entries of the unmapped segment match nothing. */
    for (unsigned i = 0; i < translations.size(); i++)
        translations[i] = {.hi = 0x80000000 + i * 0x2000};
    for (view &v : views)
        v = {};
    mapped.clear();
    code.drop_all();
    if (data_lines) {
        instruction_lines->clear();
        data_lines->clear();
    }
    // Count advances once in two cycles; this offset makes it read 0 now. At time 1000 the offset
    // is -500, and 1000 / 2 - 500 = 0.
    count_offset = -std::uint32_t(time.now() / 2);
    timer_fired = linked = sleeping = false;
    update_lines();
    start_timer(time.now());
}

/* True: something woke the processor before `until`. */
bool processor::core::sleep(cycles until)
{
    // A pending line that Status masks in ends the sleep, whether or not interrupts are enabled as
    // a whole; run() decides afterwards if one is taken.
    while (!(status_word & cause_word & status::masks)) {
        if (time.now() >= until)
            return false;
        const cycles asleep = time.now();
        // Jumps from event to event, since only an event can raise a line while no instruction
        // runs. It never passes `until`.
        time.advance_to(std::min(until, time.next_event()));
        statistics.slept += time.now() - asleep;
    }
    sleeping = false;
    return true;
}

/* The run was left from within an operation: let pc and time tell which one. */
void processor::core::settle()
{
    if (!current)
        return;
    // A delay slot cannot be resumed alone, so pc goes back to its branch. With the slot at index
    // 3 of a block at 0x80001000, pc becomes 0x80001008.
    const bool in_slot = current_op->at == current->delay_slot;
    pc = current->pc + 4 * (current_op->at - in_slot);
    // Gives back what did not run: in a block of 4 instructions left at index 2, that is 2.
    cut_short(current->count - current_op->at);
    current = nullptr;
}

pause_reason processor::core::run(cycles until)
{
    // Lets the first instruction pass its own breakpoint; otherwise a run that stopped there could
    // never go on.
    passing = breakpoints.empty() ? nowhere : pc;
    watchpoint_hit.reset();
    for (;;) {
        // Does not move the clock, but events due at this very moment get their turn before the
        // lines are examined.
        time.advance_to(time.now());
        // No block is being executed at this point, so dropped ones can go.
        code.bury();
        if (time.now() >= until)
            return pause_reason::time;
        // A sleep that reached `until` goes back to the top, where the time check ends the run.
        if (sleeping && !sleep(until))
            continue;
        if (interrupt_ready()) {
            current = nullptr;
            raise(exc_interrupt);
        }

        const cycles start = time.now();
        const cycles longest = start + (1u << 30); /* a `missing` block must never fit */
        deadline = std::min({until, time.next_event(), longest});
        // With start 100 and deadline 140, a `left` of 15 means that 25 instructions have run and
        // the time is 125.
        left = deadline - start;
        try {
            execute();
        } catch (const watchpoint &hit) {
            // The access has not happened yet. settle() puts pc on its instruction, and the
            // ordinary path below then does the accounting and reports a breakpoint.
            settle();
            watchpoint_hit = hit;
            at_breakpoint = true;
        } catch (...) {
            settle();
            statistics.instructions += deadline - left - start;
            throw;
        }
        current = nullptr;
        statistics.instructions += deadline - left - start;
        time.advance_to(deadline - left);
        if (std::exchange(at_breakpoint, false))
            return pause_reason::breakpoint;
    }
}

static const char *const register_names[32] = {"zero", "at", "v0", "v1", "a0", "a1", "a2", "a3",
                                               "t0",   "t1", "t2", "t3", "t4", "t5", "t6", "t7",
                                               "s0",   "s1", "s2", "s3", "s4", "s5", "s6", "s7",
                                               "t8",   "t9", "k0", "k1", "gp", "sp", "s8", "ra"};

// May be called in the middle of a block, when pc is out of date; the place then comes from the
// current operation. Unlike settle(), it names a delay slot itself and not its branch. Only TLB
// entries with a valid page are listed.
std::string processor::core::describe() const
{
    std::uint32_t here = pc;
    if (current)
        here = current->pc + 4 * current_op->at;
    std::string all = text("pc %08x  hi %08x  lo %08x  %llu instructions\n", here, r[reg::hi],
                           r[reg::lo], (unsigned long long)statistics.instructions);
    for (unsigned i = 0; i < 32; i++)
        all += text("%4s %08x%s", register_names[i], r[i], i % 4 == 3 ? "\n" : "  ");
    all += text("status %08x  cause %08x  epc %08x  badvaddr %08x  entryhi %08x\n", status_word,
                cause_word, epc, bad_address, entry_hi);
    for (unsigned i = 0; i < translations.size(); i++) {
        const tlb_entry &e = translations[i];
        if ((e.lo[0] | e.lo[1]) & tlb_entry::valid)
            all += text("tlb %2u  hi %08x  lo %08x %08x  mask %08x\n", i, e.hi, e.lo[0], e.lo[1],
                        e.mask);
    }
    return all;
}

// The report is made before the throw unwinds to run(), while the current operation is still
// known.
void processor::core::kernel_bug(const std::string &what) const
{
    throw run_stopped(stop_reason::kernel_bug, what + "\n" + describe());
}

processor::processor(const cpu_identity &id, memory_map &map, clock &clock, const cpu_options &opt)
    : core_(std::make_unique<core>(id, map, clock, opt))
{
    // The MIPS reset vector, with no stack yet.
    core_->reset(0xbfc00000, 0);
}

processor::~processor() = default;

void processor::reset(std::uint32_t pc, std::uint32_t sp)
{
    core_->reset(pc, sp);
}

void processor::set_line(unsigned line, bool high)
{
    const std::uint32_t bit = 1u << (10 + line);
    core_->lines = (core_->lines & ~bit) | (high ? bit : 0);
    core_->update_lines();
}

pause_reason processor::run(cycles until)
{
    return core_->run(until);
}

void processor::step()
{
    // With nothing left that could wake the processor there is no instruction to step.
    if (core_->sleeping && !core_->sleep(never))
        return;
    // One cycle is one instruction; a branch overruns the limit by its slot.
    core_->run(core_->time.now() + 1);
}

std::uint32_t processor::reg(unsigned n) const
{
    return core_->r[n & 31];
}

void processor::set_reg(unsigned n, std::uint32_t value)
{
    // Register 0 must stay 0, because operations read it from the array like the others.
    if (n & 31)
        core_->r[n & 31] = value;
}

std::uint32_t processor::hi() const
{
    return core_->r[reg::hi];
}

std::uint32_t processor::lo() const
{
    return core_->r[reg::lo];
}

void processor::set_hi(std::uint32_t value)
{
    core_->r[reg::hi] = value;
}

void processor::set_lo(std::uint32_t value)
{
    core_->r[reg::lo] = value;
}

std::uint32_t processor::pc() const
{
    return core_->pc;
}

void processor::set_pc(std::uint32_t pc)
{
    core_->pc = pc;
    // A new pc ends a `wait`; otherwise the next run would sleep on instead of starting there.
    core_->sleeping = false;
}

std::uint32_t processor::get(cp0_name name) const
{
    return core_->read_cp0(name, core_->time.now());
}

void processor::set(cp0_name name, std::uint32_t value)
{
    core_->write_cp0(name, value, core_->time.now());
}

/* Calls visit(physical address, offset, length) for every piece of RAM in the range. */
template <typename Visit>
static std::size_t each_piece(const processor::core &c, std::uint32_t address, std::size_t size,
                              Visit visit)
{
    std::size_t done = 0;
    while (done < size) {
        const std::uint32_t at = address + done;
        // Pages next to each other may lie apart in RAM, so each is translated anew. The walk ends
        // at the first one that faults or is no RAM, and the bytes before it count as done.
        const auto p = c.translate(at, access::load);
        if (p.fault != p.found || !c.memory.is_ram(p.physical))
            break;
        // Up to the end of the page: if page_size is 4096, 0x20 bytes from 0x80000ff0 become two
        // pieces of 0x10.
        const std::size_t length = std::min<std::size_t>(size - done, page_size - at % page_size);
        visit(p.physical, done, length);
        done += length;
    }
    return done;
}

std::size_t processor::debug_read(std::uint32_t address, std::span<std::uint8_t> to) const
{
    core &c = *core_;
    return each_piece(c, address, to.size(), [&](auto physical, auto done, auto length) {
        c.memory.dma_read(physical, to.subspan(done, length));
        // With separate caches RAM may be behind the processor, so the bytes of its data lines are
        // laid over those from RAM.
        for (std::size_t i = 0; c.data_lines && i < length; i++)
            to[done + i] = c.data_lines->peek(physical + i);
    });
}

std::size_t processor::debug_write(std::uint32_t address, std::span<const std::uint8_t> from)
{
    core &c = *core_;
    return each_piece(c, address, from.size(), [&](auto physical, auto done, auto length) {
        c.memory.dma_write(physical, from.subspan(done, length));
        // Both caches may hold an old copy that would hide the write, so they get the new bytes
        // too.
        for (std::size_t i = 0; c.data_lines && i < length; i++) {
            c.data_lines->poke(physical + i, from[done + i]);
            c.instruction_lines->poke(physical + i, from[done + i]);
        }
        // Blocks decoded from old instruction lines outlive a write to RAM in this mode; they are
        // dropped by hand.
        if (c.data_lines)
            c.code.drop_all();
    });
}

std::optional<std::uint32_t> processor::debug_word(std::uint32_t address) const
{
    std::uint8_t bytes[4];
    // All four bytes or nothing: a word that runs into an unreachable page has no value.
    if (debug_read(address, bytes) != sizeof bytes)
        return std::nullopt;
    return std::uint32_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

void processor::set_breakpoint(std::uint32_t address, bool present)
{
    if (present)
        core_->breakpoints.insert(address);
    else
        core_->breakpoints.erase(address);
    // Breakpoints are operations within the blocks, so decoded code neither stops at a new one nor
    // forgets an old one.
    core_->code.drop_all();
}

void processor::set_watchpoint(const watchpoint &wanted, bool present)
{
    // Removing first keeps a place from being listed twice when it is set again.
    std::erase(core_->watchpoints, wanted);
    if (present)
        core_->watchpoints.push_back(wanted);
    // Open windows let accesses through without a look at the list.
    core_->close_all_windows();
}

void processor::forget_watchpoints()
{
    core_->watchpoints.clear();
}

const std::optional<watchpoint> &processor::watchpoint_hit() const
{
    return core_->watchpoint_hit;
}

void processor::trace_calls(call_tracer *tracer)
{
    core_->tracer = tracer;
    core_->code.drop_all();
}

void processor::start_profile()
{
    core_->profiling = true;
    core_->code.drop_all();
}

std::vector<profile_entry> processor::profile() const
{
    // Instructions spent in dropped blocks and in the block for single steps count too; without
    // these two calls the sum would fall short.
    core_->code.bury();
    core_->code.remember(block_in(core_->single));
    std::vector<profile_entry> all;
    for (const auto &[address, spent] : core_->code.spent_by_block())
        all.push_back({address, spent.length, spent.instructions});
    std::sort(all.begin(), all.end(),
              [](const profile_entry &a, const profile_entry &b) { return a.address < b.address; });
    return all;
}

cycles processor::now() const
{
    // During a slice, as when a tracer is being told of a call, the clock still shows an earlier
    // time.
    return core_->current ? core_->moment() : core_->time.now();
}

const cpu_statistics &processor::statistics() const
{
    return core_->statistics;
}

} // namespace board
