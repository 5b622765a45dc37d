/*
 * Runs queued functions in threads, one for each queue. usb_add_task() appends a task and wakes
 * the thread, which takes it off, notes it as the current one and calls it without the lock. The
 * two functions for removal take off a task that has not started, and one of them also waits for a
 * running one. usb_start_task_threads() must come first, as it sets up the locks.
 */
#include "dev/usb/bus/task.h"
#include "kern/base/printf.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/kthread.h"
#include "machine/atomic.h"
#include "machine/ipl.h"
#include <array>

namespace
{

struct task_queue {
    kmutex lock;
    tailq<usb_task, &usb_task::next> tasks GUARDED_BY(lock);
    kcondvar cv; /* for the thread, and for those who wait until a task has ended */
    usb_task *current_task GUARDED_BY(lock);
    const char *name;
};

} // namespace

/* gcc 12 and gcc 14 have no initialiser in common for a plain array of these. */
static constinit std::array<task_queue, USB_NUM_TASKQS> usb_taskq = {{{}, {}}};

void usb_add_task(usb_task *task, unsigned queue)
{
    KASSERT(queue < USB_NUM_TASKQS);
    auto &taskq = usb_taskq[queue];

    mutex_guard guard(taskq.lock);
    // Callers for different queues hold different locks, so only the atomic exchange ensures that
    // one of them wins.
    if (atomic_cas_uint(&task->queue, USB_NUM_TASKQS, queue) != USB_NUM_TASKQS)
        return;
    taskq.tasks.push_back(task);
    // If this wakes somebody in usb_rem_task_wait() instead, nothing is lost: the thread is then
    // busy, and looks at the list before it sleeps.
    cv_signal(&taskq.cv);
}

static void take_off(task_queue &taskq, usb_task *task) REQUIRES(taskq.lock)
{
    // Off the list first: as soon as `queue` says none, somebody with the other lock may link the
    // task in again.
    taskq.tasks.remove(task);
    task->queue = USB_NUM_TASKQS;
}

bool usb_rem_task(usb_task *task)
{
    for (;;) {
        // Read without a lock, just to learn which lock to take; it counts only if it is still the
        // same under that lock.
        const unsigned queue = task->queue;
        if (queue == USB_NUM_TASKQS)
            return false;
        auto &taskq = usb_taskq[queue];
        mutex_guard guard(taskq.lock);
        if (task->queue != queue)
            continue; /* it ran, and came back elsewhere */
        take_off(taskq, task);
        return true;
    }
}

void usb_rem_task_wait(usb_task *task, unsigned queue)
{
    KASSERT(queue < USB_NUM_TASKQS);
    auto &taskq = usb_taskq[queue];
    const mutex_guard guard(taskq.lock);

    const unsigned on = task->queue;
    if (on != USB_NUM_TASKQS) {
        KASSERTMSG(on == queue, "task %p on q%d expected on q%d", static_cast<void *>(task),
                   int(on), int(queue));
        take_off(taskq, task);
    }
    // A task must not call this for itself, since it would wait for its own end.
    while (taskq.current_task == task)
        cv_wait(&taskq.cv, &taskq.lock);
}

static void usb_task_thread(void *argument)
{
    auto &taskq = *static_cast<task_queue *>(argument);

    mutex_enter(&taskq.lock);
    for (;;) {
        while (taskq.tasks.empty())
            cv_wait(&taskq.cv, &taskq.lock);
        usb_task *task = taskq.tasks.first();
        take_off(taskq, task);
        // Set under the same hold of the lock that took the task off, so usb_rem_task_wait() finds
        // it either queued or current.
        taskq.current_task = task;
        mutex_exit(&taskq.lock);

        task->fun(task->arg);

        mutex_enter(&taskq.lock);
        // Only the pointer is compared; the function may have freed its task or queued it again.
        KASSERTMSG(taskq.current_task == task, "somebody scribbled on usb taskq %p",
                   static_cast<void *>(&taskq));
        taskq.current_task = nullptr;
        cv_broadcast(&taskq.cv);
    }
}

void usb_start_task_threads()
{
    static constexpr const char *names[] = {"usbtask-hc", "usbtask-dr"};

    for (unsigned i = 0; i < USB_NUM_TASKQS; i++) {
        auto &taskq = usb_taskq[i];
        taskq.name = names[i];
        mutex_init(&taskq.lock, MUTEX_DEFAULT, IPL_VM);
        cv_init(&taskq.cv, "usbtsk");
        if (kthread_create(
                {.function = usb_task_thread, .argument = &taskq, .flags = KTHREAD_MPSAFE}, nullptr,
                "%s", taskq.name)) {
            printf("unable to create task thread: %s\n", taskq.name);
            panic("usb_create_event_thread task");
        }
    }
}
