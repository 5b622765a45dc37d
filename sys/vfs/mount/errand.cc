#include "vfs/mount/errand.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "vfs/mount/fstrans.h"

namespace
{

/* A thread, and the mount whose errands it does. */
struct runner {
    list_link<runner> link;
    const mount *of;
};

} // namespace

static constinit kmutex errands_lock = {};
static constinit kcondvar errands_new = {};
static constinit kcondvar errands_done = {};
static constinit tailq<errand, &errand::er_link> errands_due GUARDED_BY(errands_lock);
static constinit list<runner, &runner::link> runners GUARDED_BY(errands_lock);

static bool has_runner(const mount *mp) REQUIRES(errands_lock)
{
    for (const runner &each : runners)
        if (each.of == mp)
            return true;
    return false;
}

static errand *next_errand(const mount *mp) REQUIRES(errands_lock)
{
    for (errand &each : errands_due)
        if (each.er_mount == mp)
            return &each;
    return nullptr;
}

static const errand *errand_without_runner() REQUIRES(errands_lock)
{
    for (const errand &each : errands_due)
        if (!has_runner(each.er_mount))
            return &each;
    return nullptr;
}

static void run_errands(runner *self) REQUIRES(errands_lock)
{
    while (errand *next = next_errand(self->of)) {
        errands_due.remove(next);
        mutex_exit(&errands_lock);
        next->er_function(next);
        fstrans_lwp_dtor(curlwp); /* or a mount that goes would stay until the next errand */
        mutex_enter(&errands_lock);
        cv_broadcast(&errands_done);
    }
    runners.remove(self);
    kmem_delete(self);
}

static void runner_thread(void *self)
{
    {
        mutex_guard guard(errands_lock);
        run_errands(static_cast<runner *>(self));
    }
    kthread_exit(0);
}

/* Without memory for another thread, all other mounts wait for this one. */
static void start_runner(const mount *mp) REQUIRES(errands_lock)
{
    mutex_exit(&errands_lock);
    auto *self = kmem_new<runner>();
    self->of = mp;
    mutex_enter(&errands_lock);
    runners.push_front(self);
    mutex_exit(&errands_lock);
    const int error = kthread_create(
        {.function = runner_thread, .argument = self, .flags = KTHREAD_MPSAFE}, nullptr, "errand");
    mutex_enter(&errands_lock);
    if (error)
        run_errands(self);
}

static void errands_thread(void *)
{
    mutex_enter(&errands_lock);
    for (;;) {
        if (const errand *next = errand_without_runner())
            start_runner(next->er_mount);
        else
            cv_wait(&errands_new, &errands_lock);
    }
}

void errand_queue(errand *e, const mount *mp, void (*function)(errand *))
{
    e->er_mount = mp;
    e->er_function = function;
    mutex_guard guard(errands_lock);
    errands_due.push_back(e);
    cv_signal(&errands_new);
}

void errands_await(const mount *mp, int ticks)
{
    mutex_guard guard(errands_lock);

    while (has_runner(mp) || next_errand(mp))
        if (cv_timedwait_sig(&errands_done, &errands_lock, ticks))
            return;
}

void errands_init()
{
    mutex_init(&errands_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&errands_new, "errands");
    cv_init(&errands_done, "errand");
    if (int error = kthread_create({.function = errands_thread, .flags = KTHREAD_MPSAFE}, nullptr,
                                   "errands"))
        panic("errands_init %d", error);
}
