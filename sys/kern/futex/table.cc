/* Finding the record of a word. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/futex/futex.h"
#include "kern/futex/futex_impl.h"
#include "kern/process/proc.h"
#include "machine/atomic.h"
#include "uvm/map/map.h"
#include <utility>

struct futex_order {
    static int compare(const futex &f, const uvm_voaddr &place)
    {
        if (f.fx_place.object != place.object)
            return rb_order(f.fx_place.object, place.object);
        return rb_order(f.fx_place.offset, place.offset);
    }
    static int compare(const futex &a, const futex &b) { return compare(a, b.fx_place); }
};

static constinit struct {
    kmutex lock;
    sorted_tree<futex, &futex::fx_node, futex_order> places GUARDED_BY(lock);
} futex_tab = {};

void futex_sys_init()
{
    mutex_init(&futex_tab.lock, MUTEX_DEFAULT, IPL_NONE);
    futex_robust_init();
}

/* Address spaces are aligned, so a private place has none of the types that shared ones have. */
static bool is_shared(const uvm_voaddr &place)
{
    return place.object & UVM_VOADDR_TYPE_MASK;
}

futex_key::~futex_key()
{
    if (is_shared(place_))
        uvm_voaddr_release(&place_);
}

int futex_key::find(futex_word word, bool shared)
{
    vmspace *vm = curproc()->p_vmspace;

    if (word.address() % sizeof(std::uint32_t) != 0)
        return EINVAL;
    if (shared && !uvm_is_private(&vm->vm_map_, word.address()))
        return uvm_voaddr_acquire(&vm->vm_map_, word.address(), &place_) ? 0 : EFAULT;
    /*
     * Words are aligned, so an odd offset is free for those that are private by their memory only.
     */
    place_ = {reinterpret_cast<std::uintptr_t>(vm), voff_t(word.address() | shared)};
    return 0;
}

uvm_voaddr futex_key::keep()
{
    return std::exchange(place_, {});
}

/* The table's lock keeps the last reference from going meanwhile. */
static futex *hold_if_found(const uvm_voaddr &place) REQUIRES(futex_tab.lock)
{
    futex *f = futex_tab.places.find(place);

    if (f)
        atomic_inc_uint(&f->fx_refcnt);
    return f;
}

void futex_ref::look_up(const futex_key &key)
{
    mutex_guard guard(futex_tab.lock);
    futex_ = hold_if_found(key.place());
}

/* With one reference. Null: there is no memory. */
static futex *new_futex(futex_key *key) HAS_IT_ALONE
{
    auto *f = kmem_new<futex>(KM_NOSLEEP);
    if (!f)
        return nullptr;
    mutex_init(&f->fx_qlock, MUTEX_DEFAULT, IPL_NONE);
    f->fx_queue.init();
    f->fx_refcnt = 1;
    f->fx_place = key->keep();
    return f;
}

static void free_futex(futex *f) HAS_IT_ALONE
{
    KASSERT(f->fx_queue.empty());
    if (is_shared(f->fx_place))
        uvm_voaddr_release(&f->fx_place);
    mutex_destroy(&f->fx_qlock);
    kmem_delete(f);
}

int futex_ref::create(futex_key *key)
{
    mutex_guard guard(futex_tab.lock);

    futex_ = hold_if_found(key->place());
    if (futex_)
        return 0;
    futex_ = new_futex(key);
    if (!futex_)
        return ENOMEM;
    futex_tab.places.insert(futex_);
    return 0;
}

futex *futex_ref::keep()
{
    return std::exchange(futex_, nullptr);
}

futex_ref::~futex_ref()
{
    if (futex_)
        futex_rele(futex_);
}

/* False: it is the last one. */
static bool give_up_one_of_several(futex *f)
{
    for (unsigned count = f->fx_refcnt; count != 1;) {
        const unsigned found = atomic_cas_uint(&f->fx_refcnt, count, count - 1);
        if (found == count)
            return true;
        count = found;
    }
    return false;
}

void futex_rele(futex *f)
{
    membar_release();
    if (give_up_one_of_several(f))
        return;
    {
        mutex_guard guard(futex_tab.lock);
        if (atomic_dec_uint_nv(&f->fx_refcnt) != 0)
            return; /* somebody has just found it */
        futex_tab.places.remove(f);
    }
    membar_acquire();
    free_futex(f);
}
