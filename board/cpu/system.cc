/* Coprocessor 0: exceptions, the timer, the TLB's instructions and all its registers. */
#include "cpu/core.h"
#include "machine/text.h"

#include <algorithm>
#include <utility>

namespace board
{

// Software can change only these bits: hi_bits leaves out bits 8 to 12 of EntryHi, which lie
// between the page pair's number and the address space number in the low eight bits.
static constexpr std::uint32_t tlb_pages = 0x1fffe000, lo_bits = 0x3fffffff;
static constexpr std::uint32_t hi_bits = 0xffffe0ff;

// Enters an exception for the instruction being executed or, with no current block, for a failed
// fetch or an interrupt at pc. An exception in a delay slot reports the branch before it, since
// only running the branch again can resume correctly: in a block at 0x80001000, a slot at index 3
// gives 0x80001008. cut_short takes back the instructions behind the failing one.
outcome processor::core::raise(exception_code number, unsigned coprocessor, bool refill)
{
    std::uint32_t at = pc;
    bool in_slot = false;
    if (current) {
        in_slot = current_op->at == current->delay_slot;
        at = current->pc + 4 * (current_op->at - in_slot);
        cut_short(current->count - current_op->at - 1);
    } else if (number != exc_interrupt) {
        /* Failing to fetch takes a cycle, but nothing was executed. */
        left--;
        statistics.instructions--;
    }

    if (tracer)
        tracer->exception(number, at);

    std::uint32_t offset = 0x180;
    // With EXL already set, EPC and the delay slot bit still belong to the outer exception and
    // must survive. A refill inside a handler therefore also goes to the general vector at 0x180
    // instead of offset 0.
    if (!(status_word & status::exl)) {
        epc = at;
        cause_word = (cause_word & ~cause::delay_slot) | (in_slot ? cause::delay_slot : 0);
        if (refill)
            offset = 0;
    }
    if (number == exc_interrupt && (cause_word & cause::iv))
        offset = 0x200;
    cause_word =
        (cause_word & ~(cause::code | cause::coprocessor)) | number << 2 | coprocessor << 28;
    status_word |= status::exl;

    const std::uint32_t vector = (status_word & status::bev ? 0xbfc00200 : 0x80000000) + offset;
    // Both possible bases lie in unmapped segments, so dropping the top three bits gives the
    // physical address: 0x80000180 becomes 0x180. Zero words are nops, and a processor would slide
    // through an empty vector without a trace.
    const std::uint32_t physical = vector & 0x1fffffff;
    if (!memory.is_ram(physical) || std::all_of(memory.ram(physical), memory.ram(physical) + 16,
                                                [](std::uint8_t byte) { return byte == 0; }))
        kernel_bug(text("exception %u at %#010x, but nothing was written to its vector "
                        "%#010x",
                        number, at, vector));
    current = nullptr;
    pc = vector;
    return outcome::raised;
}

outcome processor::core::raise_at(std::uint32_t address, const place &p)
{
    if (p.fault == place::twice)
        kernel_bug(text("two TLB entries match %#010x", address));
    bad_address = address;
    // Only TLB faults prepare the registers for a handler; other address faults leave EntryHi and
    // Context alone. Context receives the number of the page pair times 16: address 0x00403000 is
    // in pair 0x201 and gives 0x2010. The address space number in EntryHi is kept.
    if (p.fault <= exc_tlb_store) {
        entry_hi = (address & ~0x1fffu) | (entry_hi & 0xff);
        context = (context & 0xff800000) | (address >> 9 & 0x7ffff0);
    }
    return raise(exception_code(p.fault), 0, p.refill);
}

// ERL has precedence over EXL, so an error inside an exception handler first returns to that
// handler with EXL still set. Clearing linked makes a store conditional fail if its load linked
// came before the exception.
void processor::core::return_from_exception()
{
    linked = false;
    if (status_word & status::erl) {
        pc = error_epc;
        write_status(status_word & ~status::erl);
    } else {
        pc = epc;
        status_word &= ~status::exl;
    }
}

/* Code that runs in a mapped segment must be looked up again when mappings change. */
outcome processor::core::mapping_changed() const
{
    return current && is_unmapped(current->pc) ? outcome::done : outcome::attend;
}

outcome processor::core::write_status(std::uint32_t value)
{
    const std::uint32_t writable = 0x1071ff17 | (identity.has_dsp() ? status::mx : 0);
    const bool was_user = user_mode();
    // Keeps only the bits that differ and may be written, so the XOR below flips exactly those and
    // read-only bits keep their value. ERL changes how user addresses are translated, hence the
    // closed windows.
    const std::uint32_t changed = (status_word ^ value) & writable;
    status_word ^= changed;
    if (changed & status::erl)
        close_windows();
    return interrupt_ready() || was_user != user_mode() || (changed & status::erl) ? outcome::attend
                                                                                   : outcome::done;
}

void processor::core::update_lines()
{
    // Rebuilds the pending bits that hardware drives from the lines and timer_fired. The software
    // interrupt bits stay, because only a write to Cause changes them.
    cause_word = (cause_word & ~(cause::lines & ~cause::software)) | lines |
                 (timer_fired ? cause::timer : 0);
}

/* Count runs at half the clock; equality with Compare comes around every 2^32 counts. */
void processor::core::start_timer(cycles now)
{
    // Unsigned subtraction handles a Count about to wrap: from 0xfffffff0 to a Compare of 0x10 are
    // 0x20 counts. Halving now before adding puts the deadline on a count's first cycle: at cycle
    // 101, five counts ahead means (50 + 5) * 2 = 110.
    const std::uint32_t distance = compare - count_at(now);
    cycles when = (now / 2 + (distance ? distance : cycles(1) << 32)) * 2;
    // A seed can delay the timer by up to 63 cycles but never makes it early.
    if (options.seed)
        when += scatter(options.seed ^ scatter(when)) % 64;
    time.at(when, timer);
}

std::uint32_t processor::core::read_cp0(cp0_name name, cycles now) const
{
    // Number and select form one key, as in write_cp0: register 12, select 1 is 97. Registers
    // without a case or a test below read as zero.
    switch (name.number << 3 | name.select) {
    case 0 << 3:
        return index;
    case 1 << 3:
        return random;
    case 2 << 3:
        return entry_lo[0];
    case 3 << 3:
        return entry_lo[1];
    case 4 << 3:
        return context;
    case 4 << 3 | 2:
        return user_local;
    case 5 << 3:
        return page_mask;
    case 6 << 3:
        return wired;
    case 7 << 3:
        return hwrena;
    case 8 << 3:
        return bad_address;
    case 9 << 3:
        return count_at(now);
    case 10 << 3:
        return entry_hi;
    case 11 << 3:
        return compare;
    case 12 << 3:
        return status_word;
    case 12 << 3 | 1:
        return 7u << 29; /* the timer interrupts on line 7, vectors are not spaced */
    case 13 << 3:
        return cause_word;
    case 14 << 3:
        return epc;
    case 15 << 3:
        return identity.prid;
    case 15 << 3 | 1:
        return 0x80000000;
    case 30 << 3:
        return error_epc;
    }
    if (name.number == 16)
        return identity.config[name.select];
    if (name.number == 18 && name.select < 4)
        return watch_lo[name.select];
    // Bit 31 announces another watch register pair, so the last of the four leaves it clear.
    if (name.number == 19 && name.select < 4)
        return watch_hi[name.select] | (name.select < 3 ? 1u << 31 : 0);
    return 0;
}

outcome processor::core::write_cp0(cp0_name name, std::uint32_t value, cycles now)
{
    switch (name.number << 3 | name.select) {
    case 0 << 3:
        // Bit 31 is the failure mark of tlbp, which a write cannot change.
        index = (index & 1u << 31) | (value & 63);
        break;
    case 2 << 3:
        entry_lo[0] = value & lo_bits;
        break;
    case 3 << 3:
        entry_lo[1] = value & lo_bits;
        break;
    case 4 << 3:
        // Software owns the upper nine bits; the rest is what raise_at filled in at the last TLB
        // fault.
        context = (context & 0x7fffff) | (value & 0xff800000);
        break;
    case 4 << 3 | 2:
        if (identity.has_user_local())
            user_local = value;
        break;
    case 5 << 3:
        page_mask = value & tlb_pages;
        break;
    case 6 << 3:
        wired = value & 63;
        random = translations.size() - 1;
        break;
    case 7 << 3:
        hwrena = value & (identity.has_user_local() ? 0x2000000f : 0xf);
        break;
    case 9 << 3:
        // Count is held as an offset to half the cycle number, so it needs no ticking: writing 20
        // at cycle 1000 stores 20 - 500, modulo 2^32. Its distance to Compare has changed, so the
        // timer must be set again.
        count_offset = value - std::uint32_t(now / 2);
        start_timer(now);
        return outcome::attend;
    case 10 << 3:
        value &= hi_bits;
        std::swap(entry_hi, value);
        // After the swap, value holds the old EntryHi. Only another address space number changes
        // which entries match; the page number merely waits for a TLB instruction.
        if ((entry_hi ^ value) & 0xff) {
            close_windows();
            return mapping_changed();
        }
        break;
    case 11 << 3:
        compare = value;
        // Writing Compare is how a kernel acknowledges the timer interrupt, even if it writes the
        // same value.
        timer_fired = false;
        update_lines();
        start_timer(now);
        return outcome::attend;
    case 12 << 3:
        return write_status(value);
    case 13 << 3: {
        const std::uint32_t writable = cause::software | cause::iv;
        cause_word = (cause_word & ~writable) | (value & writable);
        return interrupt_ready() ? outcome::attend : outcome::done;
    }
    case 14 << 3:
        epc = value;
        break;
    case 30 << 3:
        error_epc = value;
        break;
    }
    if ((name.number == 18 || name.number == 19) && name.select < 4) {
        /* Whoever is watched now must leave the fast paths. */
        if (name.number == 18)
            watch_lo[name.select] = value;
        else
            watch_hi[name.select] = value & 0x40ff0ff8;
        close_all_windows();
        code.drop_all();
        return outcome::attend;
    }
    return outcome::done;
}

outcome processor::core::tlb_operation(unsigned function)
{
    if (function == 8) { /* tlbp */
        const int found = translations.find(entry_hi, entry_hi & 0xff);
        if (found == tlb::twice)
            kernel_bug(text("two TLB entries match %#010x", entry_hi));
        // A hit stores the bare index and so clears bit 31; a miss only sets that bit.
        index = found == tlb::missing ? index | 1u << 31 : found;
        return outcome::done;
    }

    // The remainder keeps the index inside the TLB: 20 with 16 entries selects entry 4. Function 6
    // writes at random; whatever is neither 8, 1 nor 6 writes at index.
    const unsigned chosen = (function == 6 ? random : index & 63) % translations.size();
    tlb_entry &e = translations[chosen];
    if (function == 1) { /* tlbr */
        // tlbr also loads the entry's address space number into EntryHi, which then becomes the
        // current one. The old number is saved to notice that.
        const std::uint32_t asid = entry_hi & 0xff;
        entry_hi = e.hi;
        entry_lo[0] = e.lo[0];
        entry_lo[1] = e.lo[1];
        page_mask = e.mask;
        if ((entry_hi & 0xff) == asid)
            return outcome::done;
        close_windows();
        return mapping_changed();
    }

    // Must come before the assignment, while e still describes the mapping that is about to
    // vanish.
    close_windows(e);
    /* An entry has one global bit, which both halves must ask for. */
    const std::uint32_t local = ~(entry_lo[0] & entry_lo[1]) & tlb_entry::global;
    e = {entry_hi, {entry_lo[0] & ~local, entry_lo[1] & ~local}, page_mask};
    close_windows(e);
    if (function == 6) {
        // Draws the next victim from the entries that are not wired: with 16 entries and 4 wired,
        // there are 12 choices, 4 to 15. If wired reaches the last entry or beyond, that entry is
        // always taken.
        const unsigned last = translations.size() - 1;
        const unsigned choices = wired < last ? last - wired + 1 : 1;
        random = last - scatter(statistics.tlb_writes++) % choices;
    }
    return mapping_changed();
}

outcome processor::core::read_hardware(unsigned number, std::uint32_t &value)
{
    // User code needs coprocessor 0 access or the register's own bit in HWREna. A refused or
    // unknown register raises a reserved instruction exception and leaves value untouched, so a
    // kernel may emulate it.
    const bool allowed = !user_mode() || (status_word & status::cu0) || (hwrena >> number & 1);
    if (allowed) {
        switch (number) {
        case 0: /* CPU number */
            value = 0;
            return outcome::done;
        case 1: /* distance between two synci */
            value = identity.cache_line();
            return outcome::done;
        case 2:
            value = count_at(moment());
            return outcome::done;
        case 3: /* cycles in a count */
            value = 2;
            return outcome::done;
        case 29:
            if (!identity.has_user_local())
                break;
            value = user_local;
            return outcome::done;
        }
    }
    return raise(exc_reserved);
}

} // namespace board
