/* Boundary tags that are not in use, and where more of them come from. */
#include "abi/errno.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/base/evcnt.h"
#include "kern/sched/switch.h"
#include "uvm/page/pdaemon.h"

static constexpr unsigned STATIC_BT_COUNT = 200;

/*
 * An allocation takes two tags, importing for it two more; the one that is left over lets
 * an arena go on while its reserve is being filled.
 */
static constexpr unsigned BT_MINRESERVE = 5;

constinit pool_of<vmem_btag> vmem_btag_pool = {};

/* For the arenas that memory for tags comes from. */
static constinit vmem_btag static_bts[STATIC_BT_COUNT] = {};
static constinit vmem_btag_list vmem_btag_freelist;
static constinit kmutex vmem_btag_lock = {};
static constinit kmutex vmem_btag_refill_lock = {};

constinit evcnt vmem_ev_static_bt_count = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "vmem", .ev_name = "static_bt_count"};
constinit evcnt vmem_ev_static_bt_inuse = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "vmem", .ev_name = "static_bt_inuse"};

void vmem_tags_init()
{
    mutex_init(&vmem_btag_lock, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&vmem_btag_refill_lock, MUTEX_DEFAULT, IPL_VM);
    for (vmem_btag &bt : static_bts)
        vmem_btag_freelist.push_front(&bt);
    vmem_ev_static_bt_count.ev_count += STATIC_BT_COUNT;
}

static bool is_static(const vmem_btag *bt)
{
    return bt >= static_bts && bt < static_bts + STATIC_BT_COUNT;
}

void bt_free(vmem *vm, vmem_btag *bt)
{
    vm->vm_freetags.push_front(bt);
    vm->vm_nfreetags++;
}

static void take_static_tags(vmem *vm) REQUIRES(vm->vm_lock)
{
    mutex_guard guard(vmem_btag_lock);
    while (vm->vm_nfreetags < BT_MINRESERVE) {
        vmem_btag *bt = vmem_btag_freelist.pop_front();
        if (!bt)
            return;
        vmem_ev_static_bt_inuse.ev_count++;
        bt_free(vm, bt);
    }
}

static int fill_reserve(vmem *vm) LETS_GO(vm->vm_lock)
{
    if (vm->vm_nfreetags < BT_MINRESERVE)
        take_static_tags(vm);
    while (vm->vm_nfreetags < BT_MINRESERVE) {
        mutex_exit(&vm->vm_lock);
        mutex_enter(&vmem_btag_refill_lock);
        vmem_btag *bt = pool_get(&vmem_btag_pool, PR_NOWAIT);
        mutex_exit(&vmem_btag_refill_lock);
        mutex_enter(&vm->vm_lock);
        if (!bt)
            return vm->vm_nfreetags < BT_MINRESERVE ? ENOMEM : 0;
        bt_free(vm, bt);
    }
    return 0;
}

void bt_refill(vmem *vm)
{
    mutex_guard guard(vm->vm_lock);
    fill_reserve(vm);
}

/* Memory for tags passes through three arenas, which must be able to give it any time. */
static void refill_sources(vmem *vm) LETS_GO(vm->vm_lock)
{
    if (!kmem_meta_arena)
        return;
    mutex_exit(&vm->vm_lock);
    bt_refill(kmem_arena);
    bt_refill(kmem_va_meta_arena);
    bt_refill(kmem_meta_arena);
    mutex_enter(&vm->vm_lock);
}

vmem_btag *bt_alloc(vmem *vm, unsigned flags)
{
    while (!(flags & VM_POPULATING) && vm->vm_nfreetags < BT_MINRESERVE) {
        if (fill_reserve(vm) == 0) {
            refill_sources(vm);
            continue;
        }
        if (flags & VM_NOSLEEP)
            return nullptr;
        uvm_kick_pdaemon();
        kpause("btalloc", false, 1, &vm->vm_lock);
    }
    vmem_btag *bt = vm->vm_freetags.pop_front();
    if (bt)
        vm->vm_nfreetags--;
    return bt;
}

/* Static tags are few, so they go back to where every arena finds them. */
static void return_static_tag(vmem_btag *bt)
{
    mutex_guard guard(vmem_btag_lock);
    vmem_btag_freelist.push_front(bt);
    vmem_ev_static_bt_inuse.ev_count--;
}

void bt_freetrim(vmem *vm, unsigned limit)
{
    vmem_btag_list surplus;

    while (vm->vm_nfreetags > limit) {
        vmem_btag *bt = vm->vm_freetags.pop_front();
        vm->vm_nfreetags--;
        if (is_static(bt))
            return_static_tag(bt);
        else
            surplus.push_front(bt);
    }
    mutex_exit(&vm->vm_lock);
    while (vmem_btag *bt = surplus.pop_front())
        pool_put(&vmem_btag_pool, bt);
}
