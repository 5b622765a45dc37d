/* Per-CPU storage. There is one CPU: what visits all of them visits that one. */
#include "kern/sync/percpu.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/vmem.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"

static constexpr unsigned QUANTUM = 8; /* also keeps offset 0 unused */
// The offsets grow in large steps because each step replaces the CPU's whole storage.
static constexpr std::size_t IMPORT_STEP = 2048;

static constinit struct {
    kmutex lock;
    unsigned nextoff; /* handed to the arena so far */
    // Only records with a constructor; percpu_init_cpu() runs them for a CPU's new storage.
    list<percpu, &percpu::pc_list> ctor_list;
    lwp *busy; /* the thread that runs constructors */
    kcondvar cv;
} percpu_allocation{};

/* Readers look at other CPUs' storage; the writer replaces a CPU's. Taken last. */
constinit krwlock percpu_swap_lock;
static constinit vmem *percpu_offset_arena = nullptr;

// The address is good only until the storage is replaced, so it must not be kept beyond whatever
// holds off percpu_cpu_swap().
static void *copy_of(const percpu *pc, cpu_info *ci)
{
    KASSERT_TEXT(pc->pc_offset < percpu_allocation.nextoff, "off < percpu_allocation.nextoff");
    return static_cast<char *>(ci->ci_data.cpu_percpu.pcc_data) + pc->pc_offset;
}

/* One thread at a time runs constructors; it does so without the lock. */
static void constructors_begin() LETS_GO(percpu_allocation.lock)
{
    while (percpu_allocation.busy)
        cv_wait(&percpu_allocation.cv, &percpu_allocation.lock);
    // Stays set after the caller releases the lock, and that is what keeps other threads out while
    // a constructor runs.
    percpu_allocation.busy = curlwp;
}

static void constructors_end() REQUIRES(percpu_allocation.lock)
{
    KASSERT(percpu_allocation.busy == curlwp);
    percpu_allocation.busy = nullptr;
    cv_broadcast(&percpu_allocation.cv);
}

/* Give the CPU the larger block; the one that is not needed any more comes back in `block`. */
static void percpu_cpu_swap(void *cpu, void *block)
{
    auto ci = static_cast<cpu_info *>(cpu);
    auto fresh = static_cast<percpu_cpu *>(block);
    percpu_cpu *current = &ci->ci_data.cpu_percpu;

    KASSERT(ci == curcpu() || !mp_online);
    rw_write_guard guard(percpu_swap_lock);
    // Two growing threads may arrive in the wrong order. If the block of 4104 bytes is in place
    // already, the one of 2056 goes back unused.
    if (current->pcc_size >= fresh->pcc_size)
        return;

    const percpu_cpu old = *current;
    {
        /* Handlers use their copies too. */
        spl_guard closed(IPL_HIGH);
        // Only the old part is copied; the rest of the new block keeps whatever kmem_alloc() left
        // in it.
        if (old.pcc_size > 0)
            memcpy(fresh->pcc_data, old.pcc_data, old.pcc_size);
        // Copy and switch happen at one raised level, or a handler's write between them would go
        // to the old block and be lost.
        current->pcc_data = fresh->pcc_data;
    }
    current->pcc_size = fresh->pcc_size;
    *fresh = old;
}

static int percpu_backend_alloc(vmem *dummy, vmem_size_t size, vmem_size_t *got, unsigned flags,
                                vmem_addr_t *address)
{
    KASSERT(dummy == NULL);
    // Growing allocates memory and waits for a cross-call, both of which may sleep.
    if (flags & VM_NOSLEEP)
        return ENOMEM;

    // A request of 100 bytes imports 2048.
    size = round_up(size, IMPORT_STEP);
    mutex_enter(&percpu_allocation.lock);
    // Taken under the lock, so that two growing threads get separate ranges. The arena learns of
    // the range only on return, when the storage behind it is in place.
    const unsigned offset = percpu_allocation.nextoff;
    percpu_allocation.nextoff += size;
    mutex_exit(&percpu_allocation.lock);

    // The new block replaces all of the storage, not only the added range: the first import has
    // offset 8 and needs 8 + 2048 = 2056 bytes.
    const std::size_t total = offset + size;
    percpu_cpu pcc = {total, kmem_alloc(total, KM_SLEEP)};
    if (mp_online)
        xc_wait(xc_unicast(0, percpu_cpu_swap, &cpu_info_store, &pcc, &cpu_info_store));
    else
        percpu_cpu_swap(&cpu_info_store, &pcc);
    KASSERT_TEXT(pcc.pcc_size <= total, "pcc.pcc_size <= size");
    // After the swap this is the CPU's former block, or the new one if it was not needed. It is
    // null when the CPU had no storage before.
    if (pcc.pcc_data)
        kmem_free(pcc.pcc_data, pcc.pcc_size);

    *got = size;
    *address = offset;
    return 0;
}

void percpu_init()
{
    rw_init(&percpu_swap_lock);
    mutex_init(&percpu_allocation.lock, MUTEX_DEFAULT, IPL_NONE);
    percpu_allocation.nextoff = QUANTUM;
    cv_init(&percpu_allocation.cv, "percpu");
    percpu_offset_arena = vmem_xcreate({.name = "percpu", .quantum = QUANTUM, .flags = VM_SLEEP},
                                       percpu_backend_alloc);
}

void percpu_init_cpu(cpu_info *ci)
{
    percpu_cpu *pcc = &ci->ci_data.cpu_percpu;

    // A CPU that has its storage keeps it, so a second call does nothing.
    if (pcc->pcc_size != 0)
        return;
    KASSERT(pcc->pcc_data == NULL);
    // Covers every offset handed out so far; 0 means that percpu_init() has not run.
    pcc->pcc_size = percpu_allocation.nextoff;
    if (pcc->pcc_size == 0)
        return;
    pcc->pcc_data = kmem_zalloc(pcc->pcc_size, KM_SLEEP);

    mutex_guard guard(percpu_allocation.lock);
    constructors_begin();
    for (percpu &pc : percpu_allocation.ctor_list) {
        KASSERT_TEXT(pc.pc_ctor, "pc->pc_ctor");
        // Released because a constructor may sleep. The list stays as it is meanwhile:
        // percpu_create() and percpu_free() change it only when `busy` is clear.
        mutex_exit(&percpu_allocation.lock);
        pc.pc_ctor(copy_of(&pc, ci), pc.pc_cookie, ci);
        mutex_enter(&percpu_allocation.lock);
    }
    constructors_end();
}

static void zero_copy(void *copy, void *pc, cpu_info *)
{
    memset(copy, 0, static_cast<percpu *>(pc)->pc_size);
}

percpu *percpu_alloc(std::size_t size)
{
    return percpu_create(size, nullptr, nullptr, nullptr);
}

percpu *percpu_create(std::size_t size, percpu_callback constructor, percpu_callback destructor,
                      void *cookie)
{
    vmem_addr_t offset;
    vmem_alloc(percpu_offset_arena, size, VM_SLEEP | VM_BESTFIT, &offset);

    auto pc = kmem_new<percpu>();
    *pc = {
        .pc_offset = offset,
        .pc_size = size,
        .pc_ctor = constructor,
        .pc_dtor = destructor,
        .pc_cookie = cookie,
        .pc_list = {},
    };
    if (!constructor) {
        // The offset may have had an earlier user, and grown storage is not zeroed, so the copy is
        // cleared here.
        percpu_foreach(pc, zero_copy, pc);
        return pc;
    }

    mutex_enter(&percpu_allocation.lock);
    // Held until the record is in the list, so that percpu_init_cpu() cannot walk the list between
    // the constructor's run and the insertion.
    constructors_begin();
    mutex_exit(&percpu_allocation.lock);

    /* Not in place: the constructor may sleep, and the storage may be replaced meanwhile. */
    void *block = kmem_zalloc(size, KM_SLEEP);
    constructor(block, cookie, &cpu_info_store);
    // Keeps the storage in place from the moment copy_of() computes the address to the end of the
    // copying.
    percpu_traverse_enter();
    memcpy(copy_of(pc, &cpu_info_store), block, size);
    percpu_traverse_exit();
    // Unlike a plain memset() before a free, this one is not optimised away.
    explicit_memset(block, 0, size);
    kmem_free(block, size);

    mutex_guard guard(percpu_allocation.lock);
    // The insertion follows under the same hold of the lock, so a woken thread finds the record in
    // the list.
    constructors_end();
    percpu_allocation.ctor_list.push_front(pc);
    return pc;
}

void percpu_free(percpu *pc, std::size_t size)
{
    // The size goes back to the arena below and must be the one that was allocated.
    KASSERT(size == pc->pc_size);

    if (pc->pc_ctor) {
        mutex_guard guard(percpu_allocation.lock);
        // The thread that runs constructors walks the list without the lock; removing a record
        // under it would break its walk.
        while (percpu_allocation.busy)
            cv_wait(&percpu_allocation.cv, &percpu_allocation.lock);
        list<percpu, &percpu::pc_list>::remove(pc);
    }
    if (pc->pc_dtor) {
        // The destructor gets a private copy, as the constructor did, so it runs without
        // percpu_swap_lock.
        void *block = kmem_alloc(size, KM_SLEEP);
        percpu_traverse_enter();
        void *copy = copy_of(pc, &cpu_info_store);
        memcpy(block, copy, size);
        explicit_memset(copy, 0, size);
        percpu_traverse_exit();
        pc->pc_dtor(block, pc->pc_cookie, &cpu_info_store);
        explicit_memset(block, 0, size);
        kmem_free(block, size);
    }
    // Comes after the destructor: from here on another record may get the same offset.
    vmem_free(percpu_offset_arena, pc->pc_offset, size);
    kmem_delete(pc);
}

void percpu_traverse_enter()
{
    // As a reader, it keeps percpu_cpu_swap() from replacing the storage until
    // percpu_traverse_exit().
    rw_enter(&percpu_swap_lock, RW_READER);
}

void percpu_traverse_exit()
{
    rw_exit(&percpu_swap_lock);
}

// The pointer is to be used between percpu_traverse_enter() and percpu_traverse_exit().
void *percpu_getptr_remote(percpu *pc, cpu_info *ci)
{
    return copy_of(pc, ci);
}

void percpu_foreach(percpu *pc, percpu_callback callback, void *argument)
{
    percpu_traverse_enter();
    // The callback runs with percpu_swap_lock held as reader. It must not create per-CPU records,
    // since growing the storage takes that lock as writer.
    callback(copy_of(pc, &cpu_info_store), argument, &cpu_info_store);
    percpu_traverse_exit();
}

struct percpu_call {
    percpu *pc;
    percpu_callback callback;
    void *argument;
};

static void percpu_xcfunc(void *record, void *)
{
    auto call = static_cast<percpu_call *>(record);

    // Runs on the CPU that owns the copy, and reaches it by reference instead of through
    // percpu_swap_lock.
    call->callback(percpu_getref(call->pc), call->argument, curcpu());
    percpu_putref(call->pc);
}

void percpu_foreach_xcall(percpu *pc, unsigned xcall_flags, percpu_callback callback,
                          void *argument)
{
    percpu_call call = {pc, callback, argument};

    // `call` is on this stack, so the wait must last until the callback has returned.
    xc_wait(xc_unicast(xcall_flags, percpu_xcfunc, &call, nullptr, &cpu_info_store));
}
