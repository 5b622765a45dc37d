#include "ddb/breakpoint.h"
#include "ddb/access.h"
#include "ddb/symbol.h"
#include "kern/base/printf.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"

/* Records of a table: those never used, those given back, and those in use, newest first. */
template <class Record>
struct record_table {
    static constexpr int SIZE = 100;

    Record table[SIZE];
    int next_free;
    Record *free_list;
    Record *used;
    bool inserted;

    Record *allocate()
    {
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
        for (Record **at = &used; *at; at = &(*at)->link) {
            Record *record = *at;
            if (!fits(*record))
                continue;
            *at = record->link;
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
};

static constinit record_table<db_bkpt> breakpoints = {};
static constinit record_table<db_wpt> watchpoints = {};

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

/* False: the address is nowhere, as is said. */
static bool is_mapped(std::uint32_t address)
{
    std::uint32_t word;

    if (address % sizeof(word) == 0 &&
        kcopy(reinterpret_cast<void *>(address), &word, sizeof(word)) == 0)
        return true;
    db_printf("no instruction at %#x\n", address);
    return false;
}

void db_plant(db_bkpt *bkpt)
{
    bkpt->bkpt_inst = std::uint32_t(db_get_value(bkpt->address, 4, false));
    db_put_value(bkpt->address, 4, DB_BREAK_INSTRUCTION);
}

void db_unplant(const db_bkpt *bkpt)
{
    db_put_value(bkpt->address, 4, db_value(bkpt->bkpt_inst));
}

void db_set_breakpoints()
{
    if (breakpoints.inserted)
        return;
    /* Memory may have gone since the breakpoint was set. */
    while (breakpoints.remove([](const db_bkpt &bkpt) { return !is_mapped(bkpt.address); })) {
    }
    for (db_bkpt *bkpt = breakpoints.used; bkpt; bkpt = bkpt->link)
        db_plant(bkpt);
    breakpoints.inserted = true;
}

void db_clear_breakpoints()
{
    if (!breakpoints.inserted)
        return;
    for (const db_bkpt *bkpt = breakpoints.used; bkpt; bkpt = bkpt->link)
        db_unplant(bkpt);
    breakpoints.inserted = false;
}

void db_breakpoint_cmd(std::uint32_t address, bool, std::uint32_t count, const char *)
{
    if (db_find_breakpoint_here(address)) {
        db_printf("Already set.\n");
        return;
    }
    if (!is_mapped(address))
        return;
    db_bkpt *bkpt = breakpoints.allocate();
    if (!bkpt) {
        db_printf("All breakpoints used.\nToo many breakpoints.\n");
        return;
    }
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
        db_printsym(bkpt->address, DB_STGY_PROC, db_printf);
        db_printf("\n");
    }
}

/* Watchpoints: the pages of their ranges are read-only while the kernel runs. */

void db_set_watchpoints()
{
    if (watchpoints.inserted)
        return;
    for (const db_wpt *watch = watchpoints.used; watch; watch = watch->link) {
        pmap *map = watch->map->pmap;
        pmap_protect(map, trunc_page(watch->loaddr), round_page(watch->hiaddr), VM_PROT_READ);
        pmap_update(map);
    }
    watchpoints.inserted = true;
}

void db_clear_watchpoints()
{
    watchpoints.inserted = false;
}

/* watch address [size] */
void db_watchpoint_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
    db_value size;

    if (!db_expression(&size))
        size = sizeof(std::uint32_t);
    db_skip_to_eol();
    const std::uint32_t end = address + std::uint32_t(size);
    if (!kernel_map) {
        db_printf("No map.\n");
        return;
    }
    for (const db_wpt *watch = watchpoints.used; watch; watch = watch->link) {
        if (watch->loaddr == address && watch->hiaddr == end) {
            db_printf("Already set.\n");
            return;
        }
    }
    db_wpt *watch = watchpoints.allocate();
    if (!watch) {
        db_printf("All watchpoints used.\nToo many watchpoints.\n");
        return;
    }
    watch->map = kernel_map;
    watch->loaddr = address;
    watch->hiaddr = end;
    watchpoints.inserted = false;
}

void db_deletewatch_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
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
