/*
 * Runs an initialiser for the first who asks and a finaliser when the count of inits falls to
 * zero. One mutex guards the records, but is released around both callbacks. Meanwhile
 * ONCE_RUNNING keeps others asleep on the shared condition variable until the broadcast.
 */
#include "kern/sync/once.h"
#include "kern/base/assert.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "machine/ipl.h"

/* Shared by all records; initialisers run without it. */
static constinit kmutex oncemtx;
static constinit kcondvar oncecv;

void once_init()
{
    mutex_init(&oncemtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&oncecv, "runonce");
}

static void wait_while_running(once_t *o) LETS_GO(oncemtx)
{
    // A loop, because a wakeup may concern another record.
    while (o->o_status == ONCE_RUNNING)
        cv_wait(&oncecv, &oncemtx);
}

int _init_once(once_t *o, int (*initialise)())
{
    mutex_guard guard(oncemtx);

    wait_while_running(o);
    if (o->o_refcnt++ == 0) {
        // Set before the mutex is released, so that whoever comes during initialise() waits for
        // o_error.
        o->o_status = ONCE_RUNNING;
        mutex_exit(&oncemtx);
        int error = initialise();
        mutex_enter(&oncemtx);
        o->o_error = error;
        o->o_status = ONCE_DONE;
        cv_broadcast(&oncecv);
    }
    KASSERT(o->o_refcnt != 0);
    wait_while_running(o);
    return o->o_error;
}

void _fini_once(once_t *o, void (*finalise)())
{
    mutex_guard guard(oncemtx);

    wait_while_running(o);
    KASSERT(o->o_refcnt != 0);
    if (--o->o_refcnt != 0)
        return;
    o->o_status = ONCE_RUNNING;
    mutex_exit(&oncemtx);
    finalise();
    mutex_enter(&oncemtx);
    // The next _init_once() runs its initialiser again.
    o->o_status = ONCE_VIRGIN;
    cv_broadcast(&oncecv);
}
