/*
 * Every ten seconds, in a thread of its own: hash tables of arenas that fit the number of
 * ranges that were busy of late. They grow at once. The number that counts is halved only when
 * a table is replaced: one whose ranges were free by then shrinks step by step, and another one
 * stays as it is until it has to grow again.
 */
#include "kern/alloc/kmem.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/sched/priorities.h"
#include "kern/thread/workqueue.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include <bit>
#include <utility>

static constexpr unsigned VMEM_HASHSIZE_MAX = 65536;
static constexpr int PRIORITY = PRI_XCALL - 2;

static constinit workqueue *vmem_rehash_wq = nullptr;
static constinit work vmem_rehash_wk = {};
static constinit callout vmem_rehash_ch = {};
static constinit int vmem_rehash_interval = 0;

/* Half of what it was, but not less than there are now. */
static unsigned decayed_peak(const vmem *vm) REQUIRES(vm->vm_lock)
{
    unsigned decayed = vm->vm_maxbusytag < 2 ? 0 : vm->vm_maxbusytag / 2 - 1;
    return decayed > vm->vm_nbusytag ? decayed : vm->vm_nbusytag;
}

static void vmem_rehash_arena(vmem *vm, unsigned size)
{
    auto *table = kmem_zalloc_array<vmem_btag_list>(size, KM_NOSLEEP);
    if (!table)
        return; /* the old one serves, if slower */

    mutex_enter(&vm->vm_lock);
    vm->vm_maxbusytag = decayed_peak(vm);
    vmem_btag_list *old = std::exchange(vm->vm_hashlist, table);
    unsigned oldsize = std::exchange(vm->vm_hashsize, size);
    vm->vm_hashmask = size - 1;
    for (unsigned i = 0; i < oldsize; i++)
        while (vmem_btag *bt = old[i].pop_front())
            bt_hashhead(vm, bt->bt_start)->push_front(bt);
    mutex_exit(&vm->vm_lock);

    if (old != &vm->vm_hash0)
        kmem_free_array(old, oldsize);
}

void vmem_rehash_arenas()
{
    mutex_guard guard(vmem_list_lock);
    for (vmem &vm : vmem_list) {
        unsigned desired = vm.vm_maxbusytag;
        if (desired < 1)
            desired = 1;
        if (desired > VMEM_HASHSIZE_MAX)
            desired = VMEM_HASHSIZE_MAX;
        if (desired > vm.vm_hashsize * 2 || desired * 2 < vm.vm_hashsize)
            vmem_rehash_arena(&vm, 1u << std::bit_width(desired));
    }
}

static void vmem_rehash_all([[maybe_unused]] work *wk, void *)
{
    KASSERT(wk == &vmem_rehash_wk);
    vmem_rehash_arenas();
    callout_schedule(&vmem_rehash_ch, vmem_rehash_interval);
}

static void vmem_rehash_all_kick(void *)
{
    workqueue_enqueue(vmem_rehash_wq, &vmem_rehash_wk, nullptr);
}

void vmem_rehash_start()
{
    int error = workqueue_create(&vmem_rehash_wq, {.name = "vmem_rehash",
                                                   .function = vmem_rehash_all,
                                                   .priority = PRIORITY,
                                                   .ipl = IPL_SOFTCLOCK,
                                                   .flags = WQ_MPSAFE});
    if (error != 0)
        panic("%s: workqueue_create %d\n", __func__, error);
    callout_init(&vmem_rehash_ch, CALLOUT_MPSAFE);
    callout_setfunc(&vmem_rehash_ch, vmem_rehash_all_kick, nullptr);
    vmem_rehash_interval = hz * 10;
    callout_schedule(&vmem_rehash_ch, vmem_rehash_interval);
}
