/* Allocating from resource arenas, and giving ranges back. */
#include "abi/errno.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/time/clock/ticks.h"
#include "uvm/page/pdaemon.h"
#include <bit>

/* What a range has to be like. */
struct placement {
    vmem_size_t size;
    // A power of two and not zero: vmem_xalloc puts the quantum in place of 0.
    vmem_size_t align;
    vmem_size_t phase;
    // A power of two that the range may not straddle; 0 for no such boundary.
    vmem_size_t nocross;
    vmem_addr_t minaddr;
    // The last address allowed, not the one after it.
    vmem_addr_t maxaddr;
};

static bool vmem_cross_p(vmem_addr_t start, vmem_size_t size, vmem_size_t nocross)
{
    // The mask keeps the bits from the boundary up, and they differ if first and last address lie
    // on two sides of one. For 0x200 bytes at 0xf00 and a boundary of 0x1000, 0xf00 ^ 0x10ff has
    // bit 0x1000 set. A `nocross` of 0 masks everything away.
    return ((start ^ (start + size - 1)) & -nocross) != 0;
}

/* The first address from `start` on that is `phase` above a multiple of `align`. */
static vmem_addr_t vmem_align_up(vmem_addr_t start, vmem_size_t align, vmem_size_t phase)
{
    // Start 0x1234, alignment 0x1000 and phase 0x100: 0x1134 rounds up to 0x2000, giving 0x2100. A
    // start below the phase works too, since the unsigned wrap cancels out.
    return phase + ((start - phase + align - 1) & -align);
}

/* Where in the given range; false: nowhere. */
static bool vmem_fit(vmem_addr_t first, vmem_addr_t last, const placement &want,
                     vmem_addr_t *address)
{
    vmem_addr_t start = first > want.minaddr ? first : want.minaddr;
    // Ends are inclusive, so a range may reach the topmost address; that is also why the length
    // check uses `size - 1`.
    vmem_addr_t end = last < want.maxaddr ? last : want.maxaddr;
    if (end < start)
        return false;

    start = vmem_align_up(start, want.align, want.phase);
    if (start < first)
        start += want.align;
    if (vmem_cross_p(start, want.size, want.nocross)) {
        KASSERT_TEXT(want.align < want.nocross, "align < nocross");
        // Moves to the phase above the next boundary: 0x300 bytes at 0xe00 with a boundary of
        // 0x1000 go to 0x1000. Since `align` is a smaller power of two, the new start is still
        // aligned.
        start = vmem_align_up(start, want.nocross, want.phase);
    }
    /* A start below the range has wrapped around. */
    if (start < first || start < want.minaddr || start > end || end - start < want.size - 1)
        return false;
    *address = start;
    return true;
}

// List n holds blocks of 2^n up to 2^(n+1) - 1 quanta: 5 quanta have a bit width of 3 and go to
// list 2, with 4, 6 and 7.
static unsigned order_of(const vmem *vm, vmem_size_t size)
{
    vmem_size_t quanta = size >> vm->vm_quantum_shift;
    KASSERT_TEXT(size != 0 && quanta != 0, "size != 0 && qsize != 0");
    KASSERT((size & vm->vm_quantum_mask) == 0);
    return std::bit_width(quanta) - 1;
}

static void insert_free(vmem *vm, vmem_btag *bt) REQUIRES(vm->vm_lock)
{
    vm->vm_freelist[order_of(vm, bt->bt_size)].push_front(bt);
}

vmem_btag_list *bt_hashhead(vmem *vm, vmem_addr_t start)
{
    // The upper half is folded into the lower one because the mask keeps just low bits.
    std::uint32_t hash = (start >> vm->vm_quantum_shift) * 0x9e3779b1;
    return &vm->vm_hashlist[(hash >> 16 ^ hash) & vm->vm_hashmask];
}

// The tag needs its final start and size beforehand: the start picks the hash chain and the size
// goes into `vm_inuse`. free_busy takes both back.
static void insert_busy(vmem *vm, vmem_btag *bt) REQUIRES(vm->vm_lock)
{
    bt->bt_type = BT_TYPE_BUSY;
    bt_hashhead(vm, bt->bt_start)->push_front(bt);
    vm->vm_nbusytag++;
    if (vm->vm_maxbusytag < vm->vm_nbusytag)
        vm->vm_maxbusytag = vm->vm_nbusytag;
    vm->vm_inuse += bt->bt_size;
}

// Matches the start of a range; an address inside one finds nothing.
static vmem_btag *find_busy(vmem *vm, vmem_addr_t start) REQUIRES(vm->vm_lock)
{
    for (vmem_btag &bt : *bt_hashhead(vm, start))
        if (bt.bt_start == start)
            return &bt;
    return nullptr;
}

/* On the lists from the size's own on, every block that is large enough. */
static vmem_btag *find_best(vmem *vm, const placement &want, vmem_addr_t *address)
    REQUIRES(vm->vm_lock)
{
    // The first list mixes sizes, so a search for 6 quanta may meet a block of 4; hence the size
    // test. The first block that fits wins, not the smallest.
    for (unsigned order = order_of(vm, want.size); order < VMEM_MAXORDER; order++)
        for (vmem_btag &bt : vm->vm_freelist[order])
            if (bt.bt_size >= want.size && vmem_fit(bt.bt_start, BT_END(&bt), want, address))
                return &bt;
    return nullptr;
}

/* The first blocks of lists whose blocks are all large enough. */
static vmem_btag *find_instantly(vmem *vm, const placement &want, vmem_addr_t *address)
    REQUIRES(vm->vm_lock)
{
    unsigned order = order_of(vm, want.size);
    // 5 quanta begin at list 3, where blocks have at least 8; 4 quanta can begin at their own list
    // 2. Null is not final, since vmem_allocate then searches with find_best.
    if (!std::has_single_bit(want.size >> vm->vm_quantum_shift))
        order++;
    for (; order < VMEM_MAXORDER; order++) {
        vmem_btag *bt = vm->vm_freelist[order].first();
        if (bt && vmem_fit(bt->bt_start, BT_END(bt), want, address))
            return bt;
    }
    return nullptr;
}

// A span takes two tags, one marking its bounds and one for the free range inside it. Both are
// obtained before anything changes, so a failure leaves the arena as it was.
int vmem_add1(vmem *vm, vmem_addr_t addr, vmem_size_t size, btag_type type, unsigned flags)
{
    vmem_btag *span = bt_alloc(vm, flags);
    if (!span)
        return ENOMEM;
    vmem_btag *rest = bt_alloc(vm, flags);
    if (!rest) {
        bt_free(vm, span);
        return ENOMEM;
    }
    span->bt_type = type;
    span->bt_start = addr;
    span->bt_size = size;
    rest->bt_type = BT_TYPE_FREE;
    rest->bt_start = addr;
    rest->bt_size = size;
    // The list holds a span's tag and then its ranges in address order; free_busy finds neighbours
    // by this order.
    vm->vm_seglist.push_back(span);
    vm->vm_seglist.insert_after(span, rest);
    insert_free(vm, rest);
    vm->vm_size += size;
    return 0;
}

/*
 * Get a span from the source, which works without our lock. A span that the request does
 * not fit into goes back at once: another one would be no better.
 */
static int vmem_import(vmem *vm, const placement &want, unsigned flags) LETS_GO(vm->vm_lock)
{
    vmem_size_t size = want.size;
    vmem_addr_t addr;
    // Asks for 16 times as much to import less often; the bound keeps the product from
    // overflowing.
    if ((vm->vm_flags & VM_LARGEIMPORT) && size <= VMEM_ADDR_MAX / 16)
        size *= 16;

    // While the lock is off, others may allocate and free, so callers have to search again
    // afterwards.
    mutex_exit(&vm->vm_lock);
    int error = vm->vm_flags & VM_XIMPORT ? vm->vm_ximportfn(vm->vm_arg, size, &size, flags, &addr)
                                          : vm->vm_importfn(vm->vm_arg, size, flags, &addr);
    mutex_enter(&vm->vm_lock);
    // Whatever the source reports becomes ENOMEM, which await_space may still wait out; ERANGE
    // below ends the request.
    if (error != 0)
        return ENOMEM;

    vmem_addr_t somewhere;
    if (!vmem_fit(addr, addr + size - 1, want, &somewhere))
        error = ERANGE;
    else
        error = vmem_add1(vm, addr, size, BT_TYPE_SPAN, flags);
    // Reached for a span that does not fit and for one without tags to record it.
    if (error != 0 && vm->vm_releasefn) {
        mutex_exit(&vm->vm_lock);
        vm->vm_releasefn(vm->vm_arg, addr, size);
        mutex_enter(&vm->vm_lock);
    }
    return error;
}

/*
 * Free ranges may lie in the quantum caches of the arenas that import from this one, or of this
 * one itself, and nobody tells when they get there.
 */
static void take_back_cached(vmem *vm, const placement &want) LETS_GO(vm->vm_lock)
{
    vmem_addr_t somewhere;

    // Ranges the caches let go may come back to this arena, which needs its lock.
    mutex_exit(&vm->vm_lock);
    const bool any = pool_drain_all();
    mutex_enter(&vm->vm_lock);
    // Something came back, here or elsewhere, so a new search is worth more than a nap.
    if (any || find_best(vm, want, &somewhere))
        return;
    uvm_kick_pdaemon();
    // Sleeps a tenth of a second at most, because a range that goes into a quantum cache wakes
    // nobody.
    cv_timedwait(&vm->vm_cv, &vm->vm_lock, hz / 10);
}

/* Nothing fits: get or await more. An error means that there is no point in looking again. */
static int await_space(vmem *vm, const placement &want, unsigned flags) LETS_GO(vm->vm_lock)
{
    // Special alignment, phase or boundary: such a request neither imports nor sleeps.
    if (want.align != vm->vm_quantum_mask + 1 || want.phase != 0 || want.nocross != 0)
        return ENOMEM;
    if (vm->vm_importfn) {
        int error = vmem_import(vm, want, flags);
        if (error != ENOMEM)
            return error;
        vmem_addr_t somewhere; /* freed while the lock was */
        if (find_best(vm, want, &somewhere))
            return 0;
    } else if (want.size > vm->vm_size) {
        // Without a source the arena cannot grow here, so waiting would be pointless.
        return ENOMEM;
    }
    if (flags & VM_NOSLEEP)
        return ENOMEM;
    take_back_cached(vm, want);
    return 0;
}

/* Make [start, start + size) of a free range busy; the tags that are not needed stay set. */
static void vmem_carve(vmem *vm, vmem_btag *bt, vmem_addr_t start, vmem_size_t size,
                       vmem_btag **before, vmem_btag **busy) REQUIRES(vm->vm_lock)
{
    KASSERT(bt->bt_type == BT_TYPE_FREE);
    KASSERT(bt->bt_size >= size);
    // Off its free list before the size changes, since the size determines the list.
    vmem_btag_list::remove(bt);

    // Taking 0x2000 at 0x3000 from a free [0x1000, 0x9000) puts [0x1000, 0x3000) into `left` and
    // leaves [0x3000, 0x9000) to `bt`.
    if (start != bt->bt_start) {
        vmem_btag *left = *before;
        *before = nullptr;
        left->bt_type = BT_TYPE_FREE;
        left->bt_start = bt->bt_start;
        left->bt_size = start - bt->bt_start;
        bt->bt_start = start;
        bt->bt_size -= left->bt_size;
        insert_free(vm, left);
        vm->vm_seglist.insert_before(bt, left);
    }
    // In that example `taken` becomes [0x3000, 0x5000) and `bt` stays free from 0x5000 on. A rest
    // below one quantum is not split off but goes with the busy range.
    if (bt->bt_size - size > vm->vm_quantum_mask) {
        vmem_btag *taken = *busy;
        *busy = nullptr;
        taken->bt_start = bt->bt_start;
        taken->bt_size = size;
        bt->bt_start += size;
        bt->bt_size -= size;
        insert_free(vm, bt);
        vm->vm_seglist.insert_before(bt, taken);
        bt = taken;
    }
    insert_busy(vm, bt);
}

static int vmem_allocate(vmem *vm, const placement &want, unsigned flags, vmem_addr_t *address)
{
    vmem_btag *bt = nullptr;
    vmem_addr_t start = 0;

    mutex_enter(&vm->vm_lock);
    // A carve may need two more tags. They are obtained before the search, so a block once found
    // can be cut without asking for memory.
    vmem_btag *busy = bt_alloc(vm, flags);
    vmem_btag *before = busy ? bt_alloc(vm, flags) : nullptr;
    int error = before ? 0 : ENOMEM;

    if (error == 0 && (flags & VM_INSTANTFIT))
        bt = find_instantly(vm, want, &start);
    // An instant fit that found nothing falls through to the full search. await_space returning 0
    // promises no space, just another look.
    while (error == 0 && !bt) {
        bt = find_best(vm, want, &start);
        if (!bt)
            error = await_space(vm, want, flags);
    }
    if (bt)
        vmem_carve(vm, bt, start, want.size, &before, &busy);
    // Tags that the carve did not use are still set and go back.
    if (before)
        bt_free(vm, before);
    if (busy)
        bt_free(vm, busy);
    mutex_exit(&vm->vm_lock);
    if (error != 0)
        return ENOMEM;

    KASSERTMSG((start & vm->vm_quantum_mask) == 0, "vmem %s mask=0x%jx addr=0x%jx", vm->vm_name,
               std::uintmax_t(vm->vm_quantum_mask), std::uintmax_t(start));
    if (address)
        *address = start;
    return 0;
}

vmem_size_t vmem_roundup_size(vmem *vm, vmem_size_t size)
{
    // With a quantum of 4096, 5000 becomes 8192. A size near the top wraps to a small number,
    // which vmem_xalloc detects.
    return (size + vm->vm_quantum_mask) & ~vm->vm_quantum_mask;
}

static void vmem_check_flags([[maybe_unused]] unsigned flags)
{
    // Exactly one flag of each pair has to be set.
    KASSERT(!(flags & VM_SLEEP) != !(flags & VM_NOSLEEP));
    KASSERT_TEXT(!(flags & VM_BESTFIT) != !(flags & VM_INSTANTFIT),
                 "strat == VM_BESTFIT || strat == VM_INSTANTFIT");
}

int vmem_xalloc(vmem *vm, vmem_size_t size0, const vmem_place &place, unsigned flags,
                vmem_addr_t *address)
{
    vmem_size_t size = vmem_roundup_size(vm, size0);
    const auto [align, phase, nocross, minaddr, maxaddr] = place;

    KASSERT(size0 > 0);
    vmem_check_flags(flags);
    KASSERT((align & vm->vm_quantum_mask) == 0);
    KASSERT((align & (align - 1)) == 0);
    KASSERT((phase & vm->vm_quantum_mask) == 0);
    KASSERT((nocross & vm->vm_quantum_mask) == 0);
    KASSERT((nocross & (nocross - 1)) == 0);
    KASSERT((align == 0 && phase == 0) || phase < align);
    KASSERT(minaddr <= maxaddr);
    if (size < size0)
        return ENOMEM; /* wrapped: more than there are numbers */
    KASSERT(nocross == 0 || nocross >= size);
    // A range placed at the phase above a boundary must fit before the next one; vmem_fit relies
    // on this when it moves a start.
    KASSERT_TEXT(!vmem_cross_p(phase, size, nocross),
                 "!VMEM_CROSS_P(phase, phase + size - 1, nocross)");

    return vmem_allocate(
        vm, {size, align ? align : vm->vm_quantum_mask + 1, phase, nocross, minaddr, maxaddr},
        flags, address);
}

static vmem_qcache *qcache_for(vmem *vm, vmem_size_t size)
{
    // One cache for each number of quanta: with 4096 to a quantum, sizes 1 to 4096 use entry 0 and
    // 4097 to 8192 entry 1.
    return vm->vm_qcache[(size - 1) >> vm->vm_quantum_shift];
}

int vmem_alloc(vmem *vm, vmem_size_t size, unsigned flags, vmem_addr_t *address)
{
    KASSERT(size > 0);
    vmem_check_flags(flags);
    if (size <= vm->vm_qcache_max) {
        void *range = pool_cache_get(qcache_for(vm, size)->qc_cache,
                                     flags & VM_SLEEP ? PR_WAITOK : PR_NOWAIT);
        // The address travels as a pointer, so 0 reads as failure; an arena with quantum caches
        // must not contain it.
        if (!range)
            return ENOMEM;
        if (address)
            *address = reinterpret_cast<vmem_addr_t>(range);
        return 0;
    }
    int error = vmem_xalloc(vm, size, {}, flags, address);
    KASSERTMSG(error == 0 || (flags & VM_SLEEP) == 0, "vmem %s size=0x%jx", vm->vm_name,
               std::uintmax_t(size));
    return error;
}

// The neighbour has to be free and adjacent. `bt` must not be on a free list yet, as its size
// grows.
static void vmem_merge(vmem *vm, vmem_btag *bt, vmem_btag *neighbour) REQUIRES(vm->vm_lock)
{
    vmem_btag_list::remove(neighbour);
    vm->vm_seglist.remove(neighbour);
    if (bt->bt_start > neighbour->bt_start)
        bt->bt_start = neighbour->bt_start;
    bt->bt_size += neighbour->bt_size;
    bt_free(vm, neighbour);
}

// Entered with the lock held, left without it: bt_freetrim drops it on both paths.
static void free_busy(vmem *vm, vmem_btag *bt) RELEASES(vm->vm_lock)
{
    KASSERT(vm->vm_nbusytag > 0);
    vmem_btag_list::remove(bt);
    vm->vm_nbusytag--;
    vm->vm_inuse -= bt->bt_size;
    bt->bt_type = BT_TYPE_FREE;

    vmem_btag *next = vm->vm_seglist.next(bt);
    // Two free ranges are not left side by side, so one look in each direction is enough.
    if (next && next->bt_type == BT_TYPE_FREE)
        vmem_merge(vm, bt, next);
    // A span's tag comes before its ranges, so there is a predecessor.
    vmem_btag *before = vm->vm_seglist.prev(bt);
    if (before->bt_type == BT_TYPE_FREE) {
        vmem_merge(vm, bt, before);
        before = vm->vm_seglist.prev(bt);
    }
    KASSERT_TEXT(before->bt_type != BT_TYPE_FREE, "BT_ISSPAN_P(t) || t->bt_type == BT_TYPE_BUSY");

    cv_broadcast(&vm->vm_cv);
    // Only a span of this type whose whole size is free goes back to its source; otherwise the
    // range waits on a free list.
    if (!vm->vm_releasefn || before->bt_type != BT_TYPE_SPAN || before->bt_size != bt->bt_size) {
        insert_free(vm, bt);
        bt_freetrim(vm, BT_MAXFREE);
        return;
    }
    /* All of an imported span is free again. */
    vmem_addr_t start = before->bt_start;
    // Copied, because both tags are given up before the release function is called.
    vmem_size_t size = before->bt_size;
    vm->vm_seglist.remove(bt);
    vm->vm_seglist.remove(before);
    bt_free(vm, bt);
    bt_free(vm, before);
    vm->vm_size -= size;
    bt_freetrim(vm, BT_MAXFREE);
    vm->vm_releasefn(vm->vm_arg, start, size);
}

void vmem_xfree(vmem *vm, vmem_addr_t addr, vmem_size_t size)
{
    KASSERT(size > 0);
    KASSERTMSG((addr & vm->vm_quantum_mask) == 0, "vmem %s mask=0x%jx addr=0x%jx", vm->vm_name,
               std::uintmax_t(vm->vm_quantum_mask), std::uintmax_t(addr));

    mutex_enter(&vm->vm_lock);
    vmem_btag *bt = find_busy(vm, addr);
    KASSERTMSG(bt != NULL, "vmem %s addr 0x%jx size 0x%jx", vm->vm_name, std::uintmax_t(addr),
               std::uintmax_t(size));
    // `size` is a check: what is freed is the range in the tag, and the two may differ by less
    // than a quantum.
    KASSERT(bt->bt_size - vmem_roundup_size(vm, size) <= vm->vm_quantum_mask);
    free_busy(vm, bt);
}

void vmem_free(vmem *vm, vmem_addr_t addr, vmem_size_t size)
{
    KASSERT(size > 0);
    KASSERTMSG((addr & vm->vm_quantum_mask) == 0, "vmem %s mask=0x%jx addr=0x%jx", vm->vm_name,
               std::uintmax_t(vm->vm_quantum_mask), std::uintmax_t(addr));
    // The size picks the same way back as in vmem_alloc, so it has to round to the same number of
    // quanta as the one allocated.
    if (size <= vm->vm_qcache_max)
        pool_cache_put(qcache_for(vm, size)->qc_cache, reinterpret_cast<void *>(addr));
    else
        vmem_xfree(vm, addr, size);
}

void vmem_xfreeall(vmem *vm)
{
    KASSERT(vm->vm_qcache_max == 0);
    for (;;) {
        mutex_enter(&vm->vm_lock);
        // Starts over after each range, because free_busy drops the lock and may have merged tags
        // away.
        vmem_btag *bt = vm->vm_seglist.first();
        while (bt && bt->bt_type != BT_TYPE_BUSY)
            bt = vm->vm_seglist.next(bt);
        if (!bt) {
            mutex_exit(&vm->vm_lock);
            return;
        }
        free_busy(vm, bt);
    }
}

vmem_size_t vmem_size(vmem *vm, int typemask)
{
    switch (typemask) {
    case VMEM_ALLOC:
        return vm->vm_inuse;
    case VMEM_FREE:
        // Ranges resting in a quantum cache count as in use, since vmem_free does not touch
        // `vm_inuse` for them.
        return vm->vm_size - vm->vm_inuse;
    case VMEM_ALLOC | VMEM_FREE:
        return vm->vm_size;
    default:
        panic("vmem_size");
    }
}
