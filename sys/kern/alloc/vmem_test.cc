/*
 * Tests arenas by working out independently what they should hold. check_arena walks the segment
 * list and compares its own sums with what vmem_size reports. The random test also keeps one flag
 * for each quantum, from which it judges whether a granted range was allowed and whether a refusal
 * was justified. The other tests each pin one behaviour to known addresses or sizes: alignment
 * phases, import from a second arena, waking a sleeper, hash table size and address lookup. Each
 * test creates its arenas, gives back the ranges it took and then destroys them.
 */
#include "abi/errno.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"
#include <array>
#include <initializer_list>

static constexpr vmem_size_t QUANTUM = 0x1000;

/* Each span is tiled by free and busy ranges, and no two free ones are neighbours. */
static void check_arena(vmem *vm)
{
    vmem_size_t size = 0, inuse = 0;
    // expected is where the next range has to start, span_end where the current span stops. Both
    // begin at 0, so the comparison at the very first span tag passes.
    vmem_addr_t expected = 0, span_end = 0;
    btag_type before = BT_TYPE_SPAN;
    for (vmem_btag *bt = vm->vm_seglist.first(); bt; bt = vm->vm_seglist.next(bt)) {
        // A span's tag comes before the ranges that tile it. Meeting the next one therefore closes
        // the span before: its ranges must have ended exactly at its end, with no gap and no
        // excess.
        if (bt->bt_type == BT_TYPE_SPAN || bt->bt_type == BT_TYPE_SPAN_STATIC) {
            KCHECK_EQ(expected, span_end);
            expected = bt->bt_start;
            span_end = bt->bt_start + bt->bt_size;
            size += bt->bt_size;
        } else {
            KCHECK_EQ(bt->bt_start, expected);
            // At the first range of a span, before holds the span's own type. Free ranges on the
            // two sides of a span boundary are thus not taken for neighbours.
            KCHECK(bt->bt_size > 0 && !(bt->bt_type == BT_TYPE_FREE && before == BT_TYPE_FREE));
            expected += bt->bt_size;
            inuse += bt->bt_type == BT_TYPE_BUSY ? bt->bt_size : 0;
        }
        before = bt->bt_type;
    }
    // No tag follows the last span, so its end is checked here.
    KCHECK_EQ(expected, span_end);
    KCHECK_EQ(size, vmem_size(vm, VMEM_ALLOC | VMEM_FREE));
    KCHECK_EQ(inuse, vmem_size(vm, VMEM_ALLOC));
}

static constexpr unsigned QUANTA = 256;
// Set for each quantum that the random test holds. That arena starts at address 0, so quantum i is
// the address i * QUANTUM.
static bool taken[QUANTA];

// A range that runs past the last quantum counts as not free, so callers may try any start below
// QUANTA without checking the end themselves.
static bool is_free(unsigned first, unsigned count)
{
    for (unsigned i = first; i < first + count; i++)
        if (i >= QUANTA || taken[i])
            return false;
    return true;
}

// A nocross of 0 means no boundary, and a high of ~0u no upper limit. phase has to be below align,
// or no start could match it.
struct request {
    unsigned count, align, phase, nocross, low, high; /* in quanta; high is the last one */
};

// The constraints of vmem_xalloc, restated in quanta. A range crosses a boundary when its first
// and last quantum lie in different blocks: with nocross 32, 4 quanta from 30 end at 33, and 30 /
// 32 is 0 while 33 / 32 is 1.
static bool allows(const request &r, unsigned first)
{
    return first % r.align == r.phase && first >= r.low && first + r.count - 1 <= r.high &&
           (r.nocross == 0 || first / r.nocross == (first + r.count - 1) / r.nocross);
}

static request random_request()
{
    // 1 to 12 quanta, without constraints in about half of the cases.
    request r = {1 + ktest_random() % 12, 1, 0, 0, 0, ~0u};
    if (ktest_random() % 2)
        return r;
    // The remainder is taken before the shift, so the alignment is 1, 2, 4, 8 or 16 quanta.
    r.align = 1u << ktest_random() % 5;
    r.phase = ktest_random() % r.align;
    r.nocross = ktest_random() % 2 ? 0 : 32;
    if (r.nocross && r.phase % 32 + r.count > 32)
        r.phase = 0;
    // The window may be narrower than the request or reach beyond the arena. With low 250 and high
    // 252, for example, 12 quanta cannot fit and the arena has to refuse.
    r.low = ktest_random() % QUANTA;
    r.high = r.low + ktest_random() % QUANTA;
    return r;
}

KTEST(random_requests_agree_with_a_row_of_flags)
{
    struct range {
        unsigned first, count;
    };
    // The first out entries are the ranges held, in no order. Each holds at least one quantum, so
    // QUANTA entries suffice.
    static range ranges[QUANTA];
    unsigned out = 0;
    vmem *vm = vmem_create(
        {.name = "random", .size = QUANTA * QUANTUM, .quantum = QUANTUM, .flags = VM_SLEEP});

    for (unsigned step = 0; step < 6000; step++) {
        // The odds of allocating change every 500 steps between 5 and 3 in 8, so that the arena
        // tends to fill and to drain by turns. With nothing held there is nothing to free, and it
        // allocates whatever the draw.
        if (out == 0 || ktest_random() % 8 < (step / 500 % 2 ? 3u : 5u)) {
            request r = random_request();
            bool constrained = r.align > 1 || r.nocross || r.low || r.high != ~0u;
            unsigned strategy = ktest_random() % 2 ? VM_INSTANTFIT : VM_BESTFIT;
            vmem_addr_t address = 0;
            // The size falls short of whole quanta by up to QUANTUM - 1 bytes, and the arena must
            // round it up: 0x2001 to 0x3000 bytes all take 3 quanta. maxaddr is the last byte
            // allowed, so a high of 5 becomes 0x5fff.
            int error =
                vmem_xalloc(vm, r.count * QUANTUM - ktest_random() % QUANTUM,
                            {.align = r.align * QUANTUM,
                             .phase = r.phase * QUANTUM,
                             .nocross = r.nocross * QUANTUM,
                             .minaddr = r.low * QUANTUM,
                             .maxaddr = constrained && r.high != ~0u ? (r.high + 1) * QUANTUM - 1
                                                                     : VMEM_ADDR_MAX},
                            VM_NOSLEEP | strategy, &address);
            unsigned first = address / QUANTUM;
            if (error == 0) {
                KCHECK(is_free(first, r.count) && allows(r, first));
                ranges[out++] = {first, r.count};
                for (unsigned i = 0; i < r.count; i++)
                    taken[first + i] = true;
            } else {
                // A refusal is right only if no start at all would do. This is asked of both
                // strategies, so an instant fit that overlooks a usable range fails here.
                for (unsigned i = 0; i < QUANTA; i++)
                    KCHECK(!(is_free(i, r.count) && allows(r, i)));
            }
        } else {
            range &r = ranges[ktest_random() % out];
            // The size given back is in whole quanta, although fewer bytes may have been asked
            // for.
            vmem_xfree(vm, r.first * QUANTUM, r.count * QUANTUM);
            for (unsigned i = 0; i < r.count; i++)
                taken[r.first + i] = false;
            // The last entry fills the hole. r refers to the slot itself, so its flags have to be
            // cleared before this overwrites it.
            r = ranges[--out];
        }
        check_arena(vm);
    }
    vmem_xfreeall(vm);
    KCHECK_EQ(vmem_size(vm, VMEM_ALLOC), 0);
    check_arena(vm);
    vmem_destroy(vm);
}

// With alignment 0x4000 and phase 0x2000 the possible addresses are 0x2000, 0x6000, 0xa000 and
// 0xe000, so the second request has to pass over the free 0x4000. With phase 0x10000 the lowest
// one is 0x10000, just behind the arena's end, and even VM_SLEEP must return an error.
KTEST(phase_and_size_limits)
{
    vmem *vm =
        vmem_create({.name = "small", .size = 0x10000, .quantum = 0x2000, .flags = VM_SLEEP});
    vmem_addr_t address;
    for (vmem_addr_t wanted : {0x2000u, 0x6000u}) {
        KCHECK_EQ(vmem_xalloc(vm, 0x2000, {.align = 0x4000, .phase = 0x2000},
                              VM_NOSLEEP | VM_BESTFIT, &address),
                  0);
        KCHECK_EQ(address, wanted);
    }
    /* Neither waits for what can never be. */
    KCHECK_EQ(vmem_xalloc(vm, 0x2000, {.align = 0x20000, .phase = 0x10000}, VM_SLEEP | VM_BESTFIT,
                          &address),
              ENOMEM);
    KCHECK_EQ(vmem_alloc(vm, VMEM_ADDR_MAX, VM_NOSLEEP | VM_INSTANTFIT, &address), ENOMEM);
    vmem_xfreeall(vm);
    vmem_destroy(vm);
}

KTEST(imported_spans_go_back_when_they_are_free)
{
    vmem *source = vmem_create({.name = "source",
                                .base = 0x100000,
                                .size = 64 * QUANTUM,
                                .quantum = QUANTUM,
                                .flags = VM_SLEEP});
    // Without a base or size it starts with no span and takes what it needs from source. The
    // caches serve up to 4 quanta, so of the sizes below 1 and 3 pass through them and 5 does not.
    vmem *vm = vmem_create({.name = "importer",
                            .quantum = QUANTUM,
                            .importfn = vmem_alloc,
                            .releasefn = vmem_free,
                            .source = source,
                            .qcache_max = 4 * QUANTUM,
                            .flags = VM_SLEEP});
    static vmem_addr_t addresses[64];

    /* Small sizes pass through quantum caches, larger ones do not. */
    for (vmem_size_t size : {QUANTUM, 3 * QUANTUM, 5 * QUANTUM}) {
        unsigned count = 0;
        // Runs until the source can give no more. It has 64 quanta, so addresses has room even for
        // the smallest size.
        while (vmem_alloc(vm, size, VM_NOSLEEP | VM_INSTANTFIT, &addresses[count]) == 0)
            count++;
        // Caches and imported spans may leave some quanta unusable, so the bound is loose: 44
        // ranges of one quantum, 12 of three and 5 of five.
        KCHECK(count >= 48 * QUANTUM / size - 4);
        check_arena(vm);
        for (unsigned i = 0; i < count; i++)
            vmem_free(vm, addresses[i], size);
        // Freed ranges may rest in the quantum caches and still count as allocated in the arena.
        // An inactive time of 0 lets the reclaim below give them up at once; the variable is
        // global, so it is set to 10 again afterwards.
        pool_inactive_time = 0;
        for (vmem_qcache &qc : vm->vm_qcache_store)
            if (qc.qc_cache)
                pool_cache_reclaim(qc.qc_cache);
        pool_inactive_time = 10;
        // Not even free space may remain: a span that is wholly free has to go back to the source.
        KCHECK_EQ(vmem_size(vm, VMEM_ALLOC | VMEM_FREE), 0);
        KCHECK_EQ(vmem_size(source, VMEM_ALLOC), 0);
    }

    /* No span can fit into this window, so it asks for one and gives up. */
    vmem_addr_t address;
    // The window ends at 0xfff and the source starts at 0x100000. The check after this one shows
    // that the span asked for was given back.
    KCHECK_EQ(vmem_xalloc(vm, QUANTUM, {.maxaddr = QUANTUM - 1}, VM_SLEEP | VM_BESTFIT, &address),
              ENOMEM);
    KCHECK_EQ(vmem_size(source, VMEM_ALLOC), 0);
    vmem_destroy(vm);
    vmem_destroy(source);
}

// Set by the sleeper once its allocation returns, and read by the test to see whether it still
// waits.
static constinit bool satisfied = false;

static void allocate_half(void *arena)
{
    vmem_addr_t address;
    vmem_alloc(static_cast<vmem *>(arena), 8 * QUANTUM, VM_SLEEP | VM_INSTANTFIT, &address);
    satisfied = true;
    kthread_exit(0);
}

KTEST(sleeper_gets_what_is_freed_for_it)
{
    vmem *vm = vmem_create(
        {.name = "awaited", .size = 16 * QUANTUM, .quantum = QUANTUM, .flags = VM_SLEEP});
    // Taking all 16 quanta one by one makes every address known, so none is stored, and each can
    // be freed separately below.
    for (unsigned i = 0; i < 16; i++)
        KREQUIRE(vmem_alloc(vm, QUANTUM, VM_SLEEP | VM_INSTANTFIT, nullptr) == 0);
    lwp *sleeper;
    KREQUIRE(
        kthread_create(
            {.function = allocate_half, .argument = vm, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
            &sleeper, "sleeper") == 0);
    // Frees quanta 4 to 11, pausing a tick before each so that the sleeper can run. At the last
    // check 7 neighbours are free, one too few; the eighth completes a range of 8 from 0x4000 to
    // 0xbfff.
    for (unsigned i = 4; i < 12; i++) {
        kpause("test", false, 1, nullptr);
        KCHECK(!satisfied);
        vmem_free(vm, i * QUANTUM, QUANTUM);
    }
    // Joining waits for the thread to end, so satisfied has its final value when it is read next.
    kthread_join(sleeper);
    KCHECK(satisfied);
    vmem_xfreeall(vm);
    vmem_destroy(vm);
}

/*
 * The table follows the number of busy ranges up at once, and down by halves; but not down if they
 * are still busy while it grows.
 */
KTEST(hash_table_follows_the_load)
{
    // The sizes expected after each call when the load has dropped from 300 ranges to 10: half of
    // the one before, down to 16, where it stays.
    static constexpr unsigned sizes_after[] = {512, 256, 128, 64, 32, 16, 16};
    vmem_addr_t addresses[300];

    for (unsigned freed_before : {0, 1}) {
        vmem *vm = vmem_create(
            {.name = "hashed", .size = 0x1000000, .quantum = QUANTUM, .flags = VM_SLEEP});
        for (vmem_addr_t &address : addresses)
            KREQUIRE(vmem_alloc(vm, QUANTUM, VM_SLEEP | VM_INSTANTFIT, &address) == 0);
        for (unsigned step = 0; step < std::size(sizes_after); step++) {
            // The condition on step makes this loop run in one step only. With 0 the ranges go
            // before the first call; with 1 that call still sees all 300, and 512 is expected
            // after every call.
            for (unsigned i = 10; step == freed_before && i < 300; i++)
                vmem_free(vm, addresses[i], QUANTUM);
            vmem_rehash_arenas();
            KCHECK_EQ(vm->vm_hashsize, sizes_after[freed_before == 0 ? step : 0]);
        }
        for (unsigned i = 0; i < 10; i++)
            vmem_free(vm, addresses[i], QUANTUM);
        vmem_destroy(vm);
    }
}

static char printed[256];

// Stands in for a print function and appends to printed, so the output of several calls can be
// compared as one string.
static void collect(const char *format, ...)
{
    std::size_t length = strlen(printed);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(printed + length, sizeof(printed) - length, format, arguments);
    va_end(arguments);
}

KTEST(debugger_finds_the_range_of_an_address)
{
    vmem *vm = vmem_create({.name = "numbers",
                            .base = 0x90000000,
                            .size = 0x10000,
                            .quantum = QUANTUM,
                            .flags = VM_SLEEP});
    vmem_addr_t address;
    KREQUIRE(vmem_alloc(vm, 2 * QUANTUM, VM_SLEEP | VM_INSTANTFIT, &address) == 0);
    // The range starts at 0x90000000 and is 0x2000 long. 0x1234 is 4660, and 0x9000ffff lies
    // 0xdfff, or 57343, behind the free range's start at 0x90002000.
    vmem_whatis(address + 0x1234, collect);
    vmem_whatis(0x9000ffff, collect);
    KCHECK_EQ(strcmp(printed, "0x90001234 is 0x90000000+4660 in VMEM 'numbers' (allocated)\n"
                              "0x9000ffff is 0x90002000+57343 in VMEM 'numbers' (free)\n"),
              0);
    vmem_free(vm, address, 2 * QUANTUM);
    vmem_destroy(vm);
}
