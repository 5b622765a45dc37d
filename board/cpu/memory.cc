/* Virtual addresses: translation, the slow paths of loads and stores, and what they open. */
#include "cpu/core.h"
#include "machine/text.h"

#include <algorithm>
#include <bit>

namespace board
{

// Nothing is raised here: the result carries either a fault for the caller to pass to raise_at, or
// a physical address with its write and cache rights. The order of the tests matters, since the
// fixed segments must be settled before the TLB is asked.
processor::core::place processor::core::translate(std::uint32_t address, access kind) const
{
    const bool store = kind == access::store;
    // The upper half belongs to the kernel. Testing this before is_unmapped keeps a user program
    // from reaching physical memory through an unmapped address.
    if (address >> 31 && user_mode())
        return {.fault = store ? exc_address_store : exc_address_load};
    // Dropping the top three bits gives two views of the same memory: 0x80001000 and 0xa0001000
    // both become 0x1000, but only the first is cached.
    if (is_unmapped(address))
        return {.physical = address & 0x1fffffff, .writable = true, .cached = address >> 29 == 4};
    if (!(address >> 31) && (status_word & status::erl))
        return {.physical = address, .writable = true, .cached = false};

    const int found = translations.find(address, entry_hi & 0xff);
    if (found == tlb::twice)
        return {.fault = place::twice};
    // No entry at all asks for a refill. An entry that is present but invalid gives the same
    // exception code further down, without the refill flag.
    if (found == tlb::missing)
        return {.fault = store ? exc_tlb_store : exc_tlb_load, .refill = true};

    const tlb_entry &e = translations[found];
    // An entry maps a pair of pages, so half the pair's mask covers the offset in one page and the
    // next bit picks the half. With 4 KB pages the offset mask is 0xfff, and 0x00403123 has bit
    // 0x1000 set, so lo[1] is used.
    const std::uint32_t offset = e.pair_mask() >> 1;
    const std::uint32_t lo = e.lo[(address & (offset + 1)) != 0];
    if (!(lo & tlb_entry::valid))
        return {.fault = store ? exc_tlb_store : exc_tlb_load};
    if (store && !(lo & tlb_entry::dirty))
        return {.fault = exc_modified};
    // The frame number starts at bit 6 of lo and at bit 12 of the address: a frame field of
    // 0x48d00 becomes 0x1234000, and offset 0x123 makes it 0x1234123. For larger pages, ~offset
    // clears the frame bits that the offset supplies.
    return {.physical = ((lo & 0x3fffffc0) << 6 & ~offset) | (address & offset),
            .writable = (lo & tlb_entry::dirty) != 0,
            .cached = (lo & tlb_entry::cache_mode) != tlb_entry::uncached};
}

code_page &processor::core::code_at(std::uint32_t address, std::uint32_t frame)
{
    if (code_page *known = code.find(address, frame))
        return *known;
    code_page &added = code.add(address, frame);
    // A fetch window may still point at the page object that was just handed out for this address.
    // Left open, it would run the new page's blocks under the old address.
    for (view &v : views) {
        for (fetch_window &w : v.fetch)
            w = w.page == &added ? fetch_window{} : w;
    }
    return added;
}

block **processor::core::locate()
{
    // The loop ends only when a fetch window matches pc. After an exception it goes round again
    // with the new pc, and the view is chosen anew because the mode may have changed too.
    current = nullptr;
    for (;;) {
        seen = &views[user_mode()];
        fetch_window &w = seen->fetch_at(pc);
        // The two low bits stay in the comparison, so a misaligned pc never matches a page-aligned
        // tag and reaches the address error below.
        if (w.tag == (pc & (-page_size | 3)))
            return &w.page->slot[pc % page_size / 4];

        const place p = pc % 4 ? place{.fault = exc_address_load} : translate(pc, access::fetch);
        if (p.fault != place::found) {
            raise_at(pc, p);
        } else if (!memory.is_ram(p.physical)) {
            raise(exc_fetch_bus);
        } else {
            // This must come before the window is filled, because a full list closes every window
            // recorded in it.
            remember_mapped(pc);
            w = {pc & -page_size, &code_at(pc & -page_size, p.physical & -page_size)};
        }
    }
}

outcome processor::core::fetch_fault(std::uint32_t address)
{
    // The translation is repeated to learn why the fetch failed. If it succeeds, the address was
    // mapped but had no memory to run from, which is a bus error.
    const place p = translate(address, access::fetch);
    return p.fault != place::found ? raise_at(address, p) : raise(exc_fetch_bus);
}

static std::uint32_t read_ram(const std::uint8_t *at, unsigned size)
{
    // The lowest address holds the most significant byte, whatever the host's own order: bytes 12
    // 34 read as 0x1234.
    std::uint32_t value = 0;
    while (size--)
        value = value << 8 | *at++;
    return value;
}

static void write_ram(std::uint8_t *at, unsigned size, std::uint32_t value)
{
    while (size--) {
        at[size] = value;
        value >>= 8;
    }
}

outcome processor::core::read(std::uint32_t address, unsigned size, std::uint32_t &value)
{
    // The order decides which exception wins: alignment, translation, the debugger's watchpoints,
    // the watch registers, and only then the access itself.
    if (address % size)
        return raise_at(address, {.fault = exc_address_load});
    const place p = translate(address, access::load);
    if (p.fault != place::found)
        return raise_at(address, p);
    stop_at_watchpoint(address, size, access::load);
    if (watched(address, access::load))
        return raise(exc_watch);
    if (memory.is_ram(p.physical)) {
        value = read_ram(
            data_lines && p.cached ? data_lines->read(p.physical) : memory.ram(p.physical), size);
        open_window(address, p);
        return outcome::done;
    }

    // Time is brought up to this instruction first, so that the device answers for the present
    // moment.
    time.advance_to(moment());
    if (!memory.device_read(p.physical, size, value))
        return raise(exc_data_bus);
    return outcome::attend;
}

/* The aligned word around an address; faults report the address itself. */
outcome processor::core::read_part(std::uint32_t address, std::uint32_t &word)
{
    // Translating the unaligned address first makes a fault report it. The aligned word lies in
    // the same page, so the second translation in read finds the same mapping.
    const place p = translate(address, access::load);
    if (p.fault != place::found)
        return raise_at(address, p);
    return read(address & -4u, 4, word);
}

outcome processor::core::write(std::uint32_t address, unsigned size, std::uint32_t value)
{
    if (address % size)
        return raise_at(address, {.fault = exc_address_store});
    const place p = translate(address, access::store);
    if (p.fault != place::found)
        return raise_at(address, p);
    stop_at_watchpoint(address, size, access::store);
    if (watched(address, access::store))
        return raise(exc_watch);
    if (memory.is_ram(p.physical)) {
        // code_written raises this counter. If the store changed it, the answer is attend, so that
        // the caller does not simply carry on in a block that may have been dropped.
        const std::uint64_t dropped = statistics.pages_dropped;
        // A cached store stays in the cache's own bytes; memory sees it only once the line is
        // written back.
        if (data_lines && p.cached) {
            write_ram(data_lines->write(p.physical), size, value);
        } else {
            bus_master_writes(p.physical); /* the same for the cache */
            write_ram(memory.ram(p.physical), size, value);
            memory.ram_written(p.physical, size);
        }
        open_window(address, p);
        return statistics.pages_dropped == dropped ? outcome::done : outcome::attend;
    }

    time.advance_to(moment());
    if (!memory.device_write(p.physical, size, value))
        kernel_bug(text("store of %#x to %#010x (physical %#010x), where nobody is", value, address,
                        p.physical));
    return outcome::attend;
}

outcome processor::core::write_part(std::uint32_t address, std::uint32_t value, std::uint32_t mask)
{
    // Asking for store access before reading the old word makes a failure a store fault, not a
    // load fault.
    const place p = translate(address, access::store);
    if (p.fault != place::found)
        return raise_at(address, p);
    std::uint32_t word = 0;
    if (!memory.is_ram(p.physical))
        memory.device_read(p.physical & -4u, 4, word);
    else
        word = read_ram(data_lines && p.cached ? data_lines->read(p.physical & -4u)
                                               : memory.ram(p.physical & -4u),
                        4);
    // Bits set in mask come from value, the rest from memory: word 0x11223344, value 0xaabbccdd
    // and mask 0x0000ffff store 0x1122ccdd.
    return write(address & -4u, 4, (word & ~mask) | (value & mask));
}

/* Instructions are fetched from memory, never from what the data cache still keeps. */
const std::uint8_t *processor::core::instruction_bytes(std::uint32_t address,
                                                       std::uint32_t physical)
{
    const bool cached = address >> 29 != 5;
    return instruction_lines && cached ? instruction_lines->read(physical) : memory.ram(physical);
}

void processor::core::flush_line(std::uint32_t physical, bool write_back, bool invalidate)
{
    // Windows point straight into the cache's bytes, so they close before the line changes state.
    // A mere write-back closes them to stores only; loads may go on. The write-back has to precede
    // the invalidation, or modified bytes would be lost.
    if (data_lines->is_shared(physical) && data_lines->holds_page(physical))
        close_windows_to(data_lines->page_bytes(physical), invalidate);
    if (write_back)
        data_lines->write_back(physical);
    if (invalidate)
        data_lines->invalidate(physical);
}

void processor::core::forget_instructions(std::uint32_t physical)
{
    instruction_lines->invalidate(physical);
    code.drop(physical & -page_size);
    /* The last block of the page before may end in this one. */
    if (physical >= page_size)
        code.drop((physical & -page_size) - page_size);
}

/* Operations on an address are translated and can fault, also where RAM is always up to date. */
outcome processor::core::cache_operation(unsigned operation, std::uint32_t address)
{
    place p;
    // The other operations pick lines by index, so their address needs no mapping and cannot
    // fault.
    if (operation == cache_synci || operation >= 0x10) {
        p = translate(address, access::load);
        if (p.fault != place::found)
            return raise_at(address, p);
    }
    if (!data_lines || !memory.is_ram(p.physical))
        return outcome::done;

    switch (operation) {
    case 0x00:
        instruction_lines->each_indexed(address, [&](auto line) { forget_instructions(line); });
        return outcome::attend;
    case 0x01:
        data_lines->each_indexed(address, [&](auto line) { flush_line(line, true, true); });
        break;
    case 0x10:
        forget_instructions(p.physical);
        return outcome::attend;
    case 0x11:
        // The line is discarded without a write-back, so stores that have not reached memory are
        // lost.
        flush_line(p.physical, false, true);
        break;
    case 0x15:
        flush_line(p.physical, true, true);
        break;
    case 0x19:
        flush_line(p.physical, true, false);
        break;
    case cache_synci:
        // Both halves are needed: new instructions must reach memory, where instruction lines are
        // filled from, and the old lines and blocks must go so that the next fetch sees them.
        flush_line(p.physical, true, false);
        forget_instructions(p.physical);
        return outcome::attend;
    }
    return outcome::done;
}

/* Let the fast path reach a page of RAM, unless somebody must hear of each access. */
void processor::core::open_window(std::uint32_t address, const place &p)
{
    if (watches_page_of(address, access::load) || watches_page_of(address, access::store))
        return;
    const std::uint32_t page = address & -page_size;
    std::uint8_t *host = memory.ram(p.physical & -page_size);
    // Without an instruction cache, a store to a page with decoded code has to take the slow path,
    // where the code is dropped.
    bool writable = p.writable && (instruction_lines || !memory.code_lines(p.physical));
    if (data_lines && p.cached) {
        // A window covers a whole page, so the cache must hold all of it, and own all of it before
        // stores may bypass the checks.
        if (!data_lines->holds_page(p.physical))
            return;
        host = data_lines->page_bytes(p.physical);
        writable = writable && data_lines->owns_page(p.physical);
    } else if (data_lines) {
        // An uncached store to a page not yet shared must first pass through bus_master_writes.
        writable = writable && data_lines->is_shared(p.physical);
    }
    remember_mapped(address);
    // Subtracting the page here lets the fast path add the full address to host. A closed write
    // tag leaves loads fast and sends stores to write.
    seen->data_at(address) = {page, writable ? page : data_window::closed, host - page};
}

/* Before a window opens: when mappings change, this one must close. */
void processor::core::remember_mapped(std::uint32_t address)
{
    if (is_unmapped(address))
        return;
    // The list stays bounded by closing everything in it and starting again, which costs only some
    // slow accesses.
    if (mapped.size() >= 1024)
        close_windows();
    mapped.emplace_back(seen, address);
}

void processor::core::close_windows()
{
    for (const auto &[v, address] : mapped) {
        v->data_at(address) = {};
        v->fetch_at(address) = {};
    }
    mapped.clear();
}

void processor::core::close_all_windows()
{
    for (view &v : views)
        v = {};
    mapped.clear();
}

void processor::core::close_windows(const tlb_entry &e)
{
    if (is_unmapped(e.hi))
        return;
    // A nonzero mask means pages larger than 4 KB, which may span many windows, so all mapped ones
    // close. Otherwise the pair is two pages: for 0x00403000 these are 0x00402000 and 0x00403000.
    if (e.mask)
        return close_windows();
    for (view &v : views) {
        for (std::uint32_t address : {e.hi & ~0x1fffu, (e.hi & ~0x1fffu) + page_size}) {
            v.data_at(address) = {};
            v.fetch_at(address) = {};
        }
    }
}

/* Stores to a page of the host's memory must ask again, or loads too. */
void processor::core::close_windows_to(const std::uint8_t *host_page, bool reading)
{
    for (view &v : views) {
        for (data_window &w : v.data) {
            // host was stored less its page, so adding the tag gives back the start of the host
            // page.
            if (w.read_tag == data_window::closed || w.host + w.read_tag != host_page)
                continue;
            w.write_tag = data_window::closed;
            if (reading)
                w = {};
        }
    }
}

void processor::core::code_written(std::uint32_t frame)
{
    // With an instruction cache, old instructions stay in force until the program itself
    // invalidates them.
    if (instruction_lines)
        return;
    /* The last block of the page before may end in this one. */
    for (std::uint32_t dropped : {frame, frame - page_size}) {
        // For frame 0 the page before wraps to the top of the address space, which this test has
        // to filter out.
        if (memory.is_ram(dropped) && memory.code_lines(dropped)) {
            code.drop(dropped);
            memory.forget_code_lines(dropped);
        }
    }
    statistics.pages_dropped++;
}

/* From now on the cache must know which lines of the page it has. */
void processor::core::bus_master_writes(std::uint32_t frame)
{
    if (data_lines && data_lines->share(frame))
        close_windows_to(data_lines->page_bytes(frame), true);
}

bool processor::core::watched(std::uint32_t address, access kind) const
{
    // Inside an exception handler nothing is watched, so the handler can touch the watched address
    // itself.
    if (status_word & (status::exl | status::erl))
        return false;
    for (unsigned i = 0; i < 4; i++) {
        const bool everybody = watch_hi[i] >> 30 & 1;
        // The low three bits of watch_lo select the kinds of access, and the mask in watch_hi
        // widens the range: mask 0 at 0x1000 covers 0x1000 to 0x1007, mask 0xff8 covers up to
        // 0x1fff.
        if ((watch_lo[i] & unsigned(kind)) &&
            !((address ^ watch_lo[i]) & ~(watch_hi[i] & 0xff8) & -8u) &&
            (everybody || (watch_hi[i] >> 16 & 0xff) == (entry_hi & 0xff)))
            return true;
    }
    return false;
}

/* Before anything has happened: the instruction runs once the debugger has seen it. */
void processor::core::stop_at_watchpoint(std::uint32_t address, unsigned size, access kind) const
{
    for (const watchpoint &w : watchpoints)
        if (w.kinds & unsigned(kind) && address - w.address + size - 1 < w.length + size - 1)
            throw w;
}

bool processor::core::watches_page_of(std::uint32_t address, access kind) const
{
    // The same overlap test, with the whole page as the access. The kinds of a watchpoint are
    // ignored, so a page watched only for stores also keeps its loads on the slow path.
    for (const watchpoint &w : watchpoints)
        if (kind != access::fetch &&
            (address & -page_size) - w.address + page_size - 1 < w.length + page_size - 1)
            return true;
    return std::any_of(std::begin(watch_lo), std::end(watch_lo), [&](std::uint32_t lo) {
        return (lo & unsigned(kind)) && (lo ^ address) < page_size;
    });
}

} // namespace board
