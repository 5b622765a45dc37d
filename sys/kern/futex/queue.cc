/* Waking those who wait for a word, and moving them to another one. */
#include "kern/futex/futex_impl.h"
#include "machine/atomic.h"

/*
 * Call the function for up to `count` waiters that have one of the bits and do not give up, each
 * locked. How many it were.
 */
template <class Function>
static int for_each_waiter(futex *f, int count, int bitset, Function function) REQUIRES(f->fx_qlock)
{
    int done = 0;

    for (futex_wait &fw : f->fx_queue) {
        if (done == count)
            break;
        if ((fw.fw_bitset & bitset) == 0)
            continue;
        mutex_guard guard(fw.fw_lock);
        if (fw.fw_aborting)
            continue;
        f->fx_queue.remove(&fw);
        atomic_dec_uint(&f->fx_refcnt); /* the caller has another reference */
        function(&fw);
        done++;
    }
    return done;
}

int futex_wake(futex *f, int count, int bitset)
{
    KASSERT(mutex_owned(&f->fx_qlock));
    return for_each_waiter(f, count, bitset, [](futex_wait *fw) {
        fw->fw_bitset = 0;
        cv_signal(&fw->fw_cv);
    });
}

void futex_requeue(futex *from, futex *to, int count)
{
    KASSERT(mutex_owned(&from->fx_qlock) && mutex_owned(&to->fx_qlock));

    /* Moved within one queue, the same waiters would come round for ever. */
    if (from == to)
        return;
    for_each_waiter(from, count, FUTEX_BITSET_MATCH_ANY, [to](futex_wait *fw) {
        mutex_is_held(to->fx_qlock); /* by who called futex_requeue() */
        atomic_inc_uint(&to->fx_refcnt);
        fw->fw_futex = to;
        to->fx_queue.push_back(fw);
    });
}

int futex_wake_at(const futex_key &key, int count, int bitset)
{
    futex_ref f;

    f.look_up(key);
    if (!f)
        return 0;
    mutex_guard guard(f->fx_qlock);
    return futex_wake(f.get(), count, bitset);
}
