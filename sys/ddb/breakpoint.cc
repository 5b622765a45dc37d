/*
 * Keeps breakpoints and watchpoints in two fixed tables and puts them into force when the kernel
 * goes on. The commands change the tables alone; db_set_breakpoints then plants what is in one,
 * and db_set_watchpoints takes a watch register for each entry of the other. db_clear_watchpoints
 * gives the registers back. The watching flag records that registers are held, so that setting
 * twice takes none twice and clearing twice frees none twice.
 */
#include "ddb/breakpoint.h"
#include "arch/mips/ddb/plant.h"
#include "arch/mips/ddb/step.h"
#include "arch/mips/trap/watchpoint.h"
#include "ddb/symbol.h"
#include "kern/base/printf.h"
#include "machine/copy.h"
#include "uvm/map/map.h"

/* Records of a table: those never used, those given back, and those in use, newest first. */
template <class Record>
struct record_table {
    static constexpr int SIZE = 100;

    Record table[SIZE];
    // Entries from here on were never handed out. It does not go down again, as a record given
    // back goes to free_list.
    int next_free;
    Record *free_list;
    Record *used;

    Record *allocate()
    {
        // A reused record keeps its old contents except for link, so the caller has to fill in the
        // fields it relies on.
        Record *record = free_list;
        if (record)
            free_list = record->link;
        else if (next_free < SIZE)
            record = &table[next_free++];
        else
            return nullptr;
        record->link = used;
        return used = record;
    }

    /* Takes the first one that fits. */
    template <class Fits>
    bool remove(Fits fits)
    {
        // Walks the links rather than the records, so that taking out the first one, which used
        // itself points to, needs no case of its own.
        for (Record **at = &used; *at; at = &(*at)->link) {
            Record *record = *at;
            if (!fits(*record))
                continue;
            *at = record->link;
            // Not before the line above, which still needs link to close the gap in the list of
            // those in use.
            record->link = free_list;
            free_list = record;
            return true;
        }
        return false;
    }
};

struct db_wpt {
    vm_map *map;
    std::uint32_t loaddr;
    std::uint32_t hiaddr;
    db_wpt *link;
    cpu_watchpoint *watcher; /* while the kernel runs */
};

static constinit record_table<db_bkpt> breakpoints = {};
static constinit record_table<db_wpt> watchpoints = {};
static constinit bool watching = false;

static bool db_map_equal(const vm_map *a, const vm_map *b)
{
    return (a ? a : kernel_map) == (b ? b : kernel_map);
}

db_bkpt *db_find_breakpoint_here(std::uint32_t address)
{
    for (db_bkpt *bkpt = breakpoints.used; bkpt; bkpt = bkpt->link)
        if (db_map_equal(bkpt->map, kernel_map) && bkpt->address == address)
            return bkpt;
    return nullptr;
}

/* False: it is not the kernel's, or nobody's, as is said. */
static bool takes_breakpoint(std::uint32_t address)
{
    constexpr std::uint32_t KERNEL_START = 0x80000000;
    auto *place = reinterpret_cast<void *>(address);
    std::uint32_t word;

    // The order matters: an address that is too low or not aligned is turned down before it is
    // touched. The word is then read and written back unchanged, because planting needs both, and
    // kcopy reports a fault instead of taking it.
    if (address >= KERNEL_START && address % sizeof(word) == 0 &&
        kcopy(place, &word, sizeof(word)) == 0 && kcopy(&word, place, sizeof(word)) == 0)
        return true;
    db_printf("address %p is invalid\n", place);
    return false;
}

// Each remove takes out one record, so it is repeated until none fits. Planting starts after that,
// with the addresses that can still be written.
void db_set_breakpoints()
{
    /* Memory may have gone since the breakpoint was set. */
    while (
        breakpoints.remove([](const db_bkpt &bkpt) { return !takes_breakpoint(bkpt.address); })) {
    }
    for (db_bkpt *bkpt = breakpoints.used; bkpt; bkpt = bkpt->link)
        db_plant(bkpt);
}

void db_breakpoint_cmd(std::uint32_t address, bool, std::uint32_t count, const char *)
{
    if (db_find_breakpoint_here(address)) {
        db_printf("Already set.\n");
        return;
    }
    if (!takes_breakpoint(address))
        return;
    if (db_is_way_in(address)) {
        db_printf("The debugger itself comes by there.\n");
        return;
    }
    db_bkpt *bkpt = breakpoints.allocate();
    if (!bkpt) {
        db_printf("All breakpoints used.\nToo many breakpoints.\n");
        return;
    }
    // UINT32_MAX is what the command loop passes when no count was typed; it then stops at every
    // passage.
    const int times = count == UINT32_MAX ? 1 : int(count);
    bkpt->map = kernel_map;
    bkpt->address = address;
    bkpt->init_count = bkpt->count = times;
    bkpt->flags = 0;
}

void db_delete_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
    if (!breakpoints.remove([&](const db_bkpt &bkpt) {
            return db_map_equal(bkpt.map, kernel_map) && bkpt.address == address;
        }))
        db_printf("Not set.\n");
}

void db_listbreak_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    if (!breakpoints.used) {
        db_printf("No breakpoints set\n");
        return;
    }
    db_printf(" Map      Count    Address\n");
    for (const db_bkpt *bkpt = breakpoints.used; bkpt; bkpt = bkpt->link) {
        db_printf("%s%p %5d    ", "*", static_cast<void *>(bkpt->map), bkpt->init_count);
        db_printsym(bkpt->address, DB_STGY_XTRN, db_printf);
        db_printf("\n");
    }
}

/*
 * Watchpoints. Most of the kernel's memory is not mapped through pages that could be made
 * read-only, so each takes a watch register while the kernel runs.
 */

/*
 * The address bits that differ within the range, down to the 8 bytes that the processor tells
 * apart.
 */
static std::uint32_t bits_within(std::uint32_t start, std::uint32_t end)
{
    // The end is exclusive, so the last byte is end - 1. For 0x1004 to 0x1014 the difference is
    // 0x1004 ^ 0x1013 = 0x17.
    std::uint32_t bits = (start ^ (end - 1)) | 7;
    // Fills the gaps below the highest bit until the result is one less than a power of two: 0x17
    // becomes 0x1f, a block of 32 bytes that holds the whole range.
    while (bits & (bits + 1))
        bits |= bits >> 1;
    return bits;
}

void db_set_watchpoints()
{
    if (watching)
        return;
    for (db_wpt *watch = watchpoints.used; watch; watch = watch->link) {
        watch->watcher = cpuwatch_alloc();
        // One that gets no register stays in the table and is tried again the next time. Its null
        // watcher makes db_clear_watchpoints pass it by.
        if (!watch->watcher) {
            db_printf("no watch register for %#x\n", watch->loaddr);
            continue;
        }
        *watch->watcher = {.cw_addr = watch->loaddr,
                           .cw_mask = bits_within(watch->loaddr, watch->hiaddr) & 0xff8,
                           .cw_mode = CPUWATCH_WRITE | CPUWATCH_MASK};
    }
    cpuwatch_set_all();
    watching = true;
}

/* The debugger's own accesses are nobody's concern. */
void db_clear_watchpoints()
{
    // Ahead of the test, so that it happens even when no registers are held on behalf of the
    // table.
    cpuwatch_clr_all();
    if (!watching)
        return;
    // The pointers are left as they are; db_set_watchpoints writes them anew before they are used
    // again.
    for (db_wpt *watch = watchpoints.used; watch; watch = watch->link)
        if (watch->watcher)
            cpuwatch_free(watch->watcher);
    watching = false;
}

/* watch address [size] */
void db_watchpoint_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
    db_value size;

    // The size is still on the line only if the command's entry has DB_CMD_MORE, as read_arguments
    // drops the rest otherwise.
    if (!db_expression(&size))
        size = sizeof(std::uint32_t);
    db_skip_to_eol();
    if (size <= 0) {
        db_printf("Nothing to watch.\n");
        return;
    }
    const std::uint32_t end = address + std::uint32_t(size);
    if (!kernel_map) {
        db_printf("No map.\n");
        return;
    }
    // Only the very same range counts as a duplicate; ranges that overlap are both kept and take a
    // register each.
    for (const db_wpt *watch = watchpoints.used; watch; watch = watch->link) {
        if (watch->loaddr == address && watch->hiaddr == end) {
            db_printf("Already set.\n");
            return;
        }
    }
    // The mask reaches up to bit 11, so a register covers at most an aligned block of 4096 bytes.
    // Even a short range is refused if it crosses such a boundary: 0x1ffc to 0x2004 gives 0x3fff.
    if (bits_within(address, end) > 0xfff) {
        db_printf("No register watches so much.\n");
        return;
    }
    db_wpt *watch = watchpoints.allocate();
    if (!watch) {
        db_printf("All watchpoints used.\nToo many watchpoints.\n");
        return;
    }
    watch->map = kernel_map;
    watch->loaddr = address;
    watch->hiaddr = end;
    watch->watcher = nullptr;
}

void db_deletewatch_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
    // An address anywhere in the range will do. Where several ranges hold it, the newest goes.
    if (!watchpoints.remove(
            [&](const db_wpt &watch) { return watch.loaddr <= address && address < watch.hiaddr; }))
        db_printf("Not set.\n");
}

void db_listwatch_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    if (!watchpoints.used) {
        db_printf("No watchpoints set\n");
        return;
    }
    db_printf(" Map        Address  Size\n");
    for (const db_wpt *watch = watchpoints.used; watch; watch = watch->link)
        db_printf("%s%p  %8lx  %lx\n", "*", static_cast<void *>(watch->map),
                  static_cast<unsigned long>(watch->loaddr),
                  static_cast<unsigned long>(watch->hiaddr - watch->loaddr));
}
