/* futex() and its operations. */
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/futex/futex_impl.h"
#include "kern/futex/syscalls.h"
#include "kern/process/proc.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/timeout.h"
#include "machine/copy.h"
#include "uvm/uio.h"

using futex_args = sys___futex_args;

/* The queues of two records, or of one. */
class SCOPED_GUARD queues_guard
{
public:
    // The record at the lower address is locked first, whichever argument it is, so that two calls
    // that move waiters in opposite directions cannot each hold the queue that the other one
    // needs. If a and b are the same record, both members name it and it is locked once.
    queues_guard(futex *a, futex *b) ACQUIRES(a->fx_qlock, b->fx_qlock)
        : first_(a < b ? a : b), second_(a < b ? b : a)
    {
        mutex_enter(&first_->fx_qlock);
        if (second_ != first_)
            mutex_enter(&second_->fx_qlock);
    }
    ~queues_guard() RELEASES()
    {
        if (second_ != first_)
            mutex_exit(&second_->fx_qlock);
        mutex_exit(&first_->fx_qlock);
    }
    queues_guard(const queues_guard &) = delete;
    queues_guard &operator=(const queues_guard &) = delete;

private:
    futex *first_, *second_;
};

static int futex_call_wake(const futex_args *uap, bool shared, int bitset, register_t *woken)
{
    futex_key key;

    // A negative count would never equal the number done in for_each_waiter(), which would then go
    // on to wake everybody who matches.
    if (uap->val < 0)
        return EINVAL;
    if (int error = key.find(uap->uaddr, shared))
        return error;
    *woken = futex_wake_at(key, uap->val, bitset);
    return 0;
}

static int futex_call_requeue(const futex_args *uap, bool shared, bool compare, register_t *woken)
{
    futex_key key, key2;
    futex_ref f, f2;

    if (uap->val < 0 || uap->val2 < 0)
        return EINVAL;
    if (int error = key.find(uap->uaddr, shared))
        return error;
    // Without a record nobody waits at the first word, so there is nothing to wake or move, and no
    // record is made for the second one.
    f.look_up(key);
    if (!f)
        return 0;
    if (int error = key2.find(uap->uaddr2, shared))
        return error;
    // Nobody need wait at the second word yet, so its record may have to be made. If no waiter is
    // moved there, f2 has the last reference and the record goes again on return.
    if (int error = f2.create(&key2))
        return error;

    // Declared after f and f2, and so destroyed before them: the queues must be unlocked before
    // the references go, as futex_rele() may free a record together with its lock.
    queues_guard guard(f.get(), f2.get());
    // Compared with the queues locked, so that no waiter can join between the comparison and the
    // move.
    if (compare && !futex_word_is(uap->uaddr, uap->val3))
        return EAGAIN;
    *woken = futex_wake(f.get(), uap->val, FUTEX_BITSET_MATCH_ANY);
    // Those just woken are off the queue already, so val2 counts others. Only the woken ones are
    // reported to the caller, not the moved ones.
    futex_requeue(f.get(), f2.get(), uap->val2);
    return 0;
}

/* The last argument of FUTEX_WAKE_OP. */
struct word_operation {
    unsigned op, oparg, cmp;
    int cmparg;

    // For example, 0x14001000 gives op 1, cmp 4, oparg 1 and cmparg 0.
    explicit word_operation(unsigned code)
        : op(code >> 28), oparg(code >> 12 & 0xfff), cmp(code >> 24 & 15), cmparg(code & 0xfff)
    {
    }

    // Must hold before apply() and holds() are used: their default cases take whatever is left for
    // XOR and GE. A shift by 32 or more would be undefined for a 32-bit operand.
    bool valid() const
    {
        return (op & ~FUTEX_OP_OPARG_SHIFT) <= FUTEX_OP_XOR && cmp <= FUTEX_OP_CMP_GE &&
               ((op & FUTEX_OP_OPARG_SHIFT) == 0 || oparg < 32);
    }

    std::uint32_t apply(std::uint32_t old) const
    {
        // With the shift flag oparg is the number of a bit: 5 stands for the operand 32.
        const std::uint32_t operand = op & FUTEX_OP_OPARG_SHIFT ? 1u << oparg : oparg;
        switch (op & ~FUTEX_OP_OPARG_SHIFT) {
        case FUTEX_OP_SET:
            return operand;
        case FUTEX_OP_ADD:
            return old + operand;
        case FUTEX_OP_OR:
            return old | operand;
        case FUTEX_OP_ANDN:
            return old & ~operand;
        default:
            return old ^ operand;
        }
    }

    // Takes the word as it was before the change, and as a signed number: 0xffffffff is -1 here
    // and less than 0.
    bool holds(int old) const
    {
        switch (cmp) {
        case FUTEX_OP_CMP_EQ:
            return old == cmparg;
        case FUTEX_OP_CMP_NE:
            return old != cmparg;
        case FUTEX_OP_CMP_LT:
            return old < cmparg;
        case FUTEX_OP_CMP_LE:
            return old <= cmparg;
        case FUTEX_OP_CMP_GT:
            return old > cmparg;
        default:
            return old >= cmparg;
        }
    }
};

static int change_word(futex_word word, const word_operation &operation, std::uint32_t *old)
{
    if (int error = ufetch_32(word, old))
        return error;
    // If *old is 5 and another thread makes the word 7, the swap changes nothing and reports 7;
    // the next round applies the operation to 7. So *old ends as the value that was really
    // replaced.
    for (;;) {
        std::uint32_t found;
        if (int error = ucas_32(word, *old, operation.apply(*old), &found))
            return error;
        if (found == *old)
            return 0;
        *old = found;
    }
}

static int futex_call_wake_op(const futex_args *uap, bool shared, register_t *woken)
{
    const word_operation operation(uap->val3);
    futex_key key, key2;
    std::uint32_t old;

    if (uap->val < 0 || uap->val2 < 0 || !operation.valid())
        return EINVAL;
    if (int error = key.find(uap->uaddr, shared))
        return error;
    // Both places are found before the word is changed, so that a failure here leaves the
    // program's memory as it was.
    if (int error = key2.find(uap->uaddr2, shared))
        return error;

    /* Changed before anybody is looked for, as by all who wake. */
    if (int error = change_word(uap->uaddr2, operation, &old))
        return error;
    *woken = futex_wake_at(key, uap->val, FUTEX_BITSET_MATCH_ANY);
    if (operation.holds(old))
        *woken += futex_wake_at(key2, uap->val2, FUTEX_BITSET_MATCH_ANY);
    return 0;
}

int sys___futex(lwp *, const sys___futex_args *uap, register_t *retval)
{
    const bool shared = (uap->op & FUTEX_PRIVATE_FLAG) == 0;
    const clockid_t clock = uap->op & FUTEX_CLOCK_REALTIME ? CLOCK_REALTIME : CLOCK_MONOTONIC;
    timespec time;

    // Read before the operation is looked at: a bad pointer fails even where no time is used.
    if (uap->timeout)
        if (int error = copyin(uap->timeout, &time))
            return error;
    const timespec *limit = uap->timeout ? &time : nullptr;

    *retval = 0;
    switch (uap->op & ~(FUTEX_PRIVATE_FLAG | FUTEX_CLOCK_REALTIME)) {
    case FUTEX_WAIT:
        // The time is a duration here; FUTEX_WAIT_BITSET below takes a point on the clock.
        return futex_func_wait(uap->uaddr, shared, uap->val, FUTEX_BITSET_MATCH_ANY,
                               {clock_of_limit(clock, 0), false, limit});
    case FUTEX_WAIT_BITSET:
        // A cleared fw_bitset is the sign of having been woken, so a wait with no bits would end
        // at once as a success.
        if (uap->val3 == 0)
            return EINVAL;
        return futex_func_wait(uap->uaddr, shared, uap->val, uap->val3, {clock, true, limit});
    case FUTEX_WAKE:
        return futex_call_wake(uap, shared, FUTEX_BITSET_MATCH_ANY, retval);
    case FUTEX_WAKE_BITSET:
        return futex_call_wake(uap, shared, uap->val3, retval);
    case FUTEX_REQUEUE:
        return futex_call_requeue(uap, shared, false, retval);
    case FUTEX_CMP_REQUEUE:
        return futex_call_requeue(uap, shared, true, retval);
    case FUTEX_WAKE_OP:
        return futex_call_wake_op(uap, shared, retval);
    default:
        return ENOSYS;
    }
}

int sys___futex_set_robust_list(lwp *l, const sys___futex_set_robust_list_args *uap, register_t *)
{
    // Address 0 passes and means that there is no list: futex_release_all_lwp() then walks
    // nothing.
    if (uap->len != sizeof(robust_list_head) || uap->head.address() % sizeof(vaddr_t) != 0)
        return EINVAL;
    l->l_robust_head = uap->head.address();
    return 0;
}

int sys___futex_get_robust_list(lwp *l, const sys___futex_get_robust_list_args *uap, register_t *)
{
    vaddr_t head = l->l_robust_head;

    if (uap->lwpid != 0) {
        // Held over the search and the reading of the other thread's field, but no longer when the
        // result is copied out.
        mutex_guard guard(*l->l_proc->p_lock);
        const lwp *other = lwp_find(l->l_proc, uap->lwpid);
        if (!other)
            return ESRCH;
        head = other->l_robust_head;
    }
    if (int error = copyout(head, uap->headp))
        return error;
    return copyout(std::uint32_t{sizeof(robust_list_head)}, uap->lenp);
}
