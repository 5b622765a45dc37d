/* Looking at all processes, and at what one of them is doing. */
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"

/* A place in the list that stays while processes come and go. */
static proc *new_marker() HAS_IT_ALONE
{
    auto marker = kmem_new<proc>();

    marker->p_flag = PK_MARKER;
    return marker;
}

// The marker stands behind the process during the callback, and the next one is read from the
// marker. So the callback may release proc_lock and even free its process, but must hold the lock
// again on return. A nonzero result ends the walk.
int proclist_foreach_call(list<proc, &proc::p_list> *processes, int (*callback)(proc *, void *),
                          void *argument)
{
    using process_list = list<proc, &proc::p_list>;
    proc *marker = new_marker();
    int result = 0;

    mutex_enter(&proc_lock);
    for (proc *p = processes->first(); p && result == 0;) {
        // Markers of other walks can be met here while their callbacks have released the lock;
        // they are no processes.
        if (p->p_flag & PK_MARKER) {
            p = process_list::next(p);
            continue;
        }
        process_list::insert_after(p, marker);
        result = callback(p, argument);
        KASSERT(mutex_owned(&proc_lock));
        p = process_list::next(marker);
        process_list::remove(marker);
    }
    mutex_exit(&proc_lock);
    kmem_delete(marker);
    return result;
}

// The highest rank wins, and l_cpticks decides between equals: of two LSRUN threads with 3 and 9
// ticks the second is taken, but a sleeping one with 50 loses to both. Null only if there are no
// threads.
lwp *proc_active_lwp(proc *p)
{
    static constexpr std::uint8_t ranks[] = {
        [0] = 0,      [LSIDL] = 2,  [LSRUN] = 6,    [LSSLEEP] = 5,     [LSSTOP] = 4,
        [LSZOMB] = 0, [LSDEAD] = 1, [LSONPROC] = 7, [LSSUSPENDED] = 3,
    };
    lwp *best = nullptr;

    KASSERT(mutex_owned(p->p_lock));
    for (lwp &l : p->p_lwps) {
        const int ahead = best ? ranks[l.l_stat] - ranks[best->l_stat] : 1;
        if (ahead > 0 || (ahead == 0 && l.l_cpticks > best->l_cpticks))
            best = &l;
    }
    return best;
}
