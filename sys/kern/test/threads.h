/*
 * Threads for tests. They start in the order of their priority as soon as the test sleeps
 * or yields; the end of the scope waits for all of them. So they have no such scopes themselves:
 * see kthread_join().
 */
#pragma once

#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"

class test_threads
{
public:
    test_threads() = default;
    ~test_threads() { join(); }
    test_threads(const test_threads &) = delete;
    test_threads &operator=(const test_threads &) = delete;

    /* `body` ends with kthread_exit(0). */
    lwp *start(void (*body)(void *), void *argument, int priority = PRI_KTHREAD)
    {
        KASSERT(count_ < MAXIMUM);
        int error = kthread_create({.function = body,
                                    .argument = argument,
                                    .priority = priority,
                                    .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN,
                                    .cpu = &cpu_info_store},
                                   &threads_[count_], "test/%u", count_);
        KASSERT(error == 0);
        return threads_[count_++];
    }

    void join()
    {
        while (count_ > 0)
            kthread_join(threads_[--count_]);
    }

private:
    static constexpr unsigned MAXIMUM = 12;
    lwp *threads_[MAXIMUM];
    unsigned count_ = 0;
};

/* Wants the processor at every tick of a scope, and counts how many go by until it has it. */
class pause_watch
{
public:
    pause_watch()
    {
        threads_.start(look, this);
        kpause("test", false, 2, nullptr);
    }
    ~pause_watch() { longest(); }

    int longest() /* the last thing that it is asked */
    {
        done_ = true;
        threads_.join();
        return longest_;
    }

private:
    static void look(void *self)
    {
        auto watch = static_cast<pause_watch *>(self);

        for (unsigned before = getticks(); !watch->done_; before = getticks()) {
            kpause("test", false, 1, nullptr);
            const int pause = int(getticks() - before);
            watch->longest_ = pause > watch->longest_ ? pause : watch->longest_;
        }
        kthread_exit(0);
    }

    volatile bool done_ = false;
    int longest_ = 0;
    test_threads threads_;
};

bool is_asleep_on(const lwp *, const void *wait_channel);

/*
 * Has a mutex held by a thread of its own for a scope, or until release(). Who waits for the
 * mutex then lends its priority to that thread, and the test goes on like any other.
 */
class mutex_held_elsewhere
{
public:
    explicit mutex_held_elsewhere(kmutex &mutex) : mutex_(mutex)
    {
        cv_init(&released_, "held");
        lwp *holder = threads_.start(hold, this);
        while (!is_asleep_on(holder, &released_))
            yield();
    }
    ~mutex_held_elsewhere() { release(); }

    void release()
    {
        mutex_guard guard(lock_);
        release_ = true;
        cv_broadcast(&released_);
    }

private:
    static void hold(void *self)
    {
        auto held = static_cast<mutex_held_elsewhere *>(self);

        mutex_enter(&held->mutex_);
        mutex_enter(&held->lock_);
        while (!held->release_)
            cv_wait(&held->released_, &held->lock_);
        mutex_exit(&held->lock_);
        mutex_exit(&held->mutex_);
        kthread_exit(0);
    }

    kmutex &mutex_;
    kmutex lock_ = {};
    kcondvar released_;
    bool release_ GUARDED_BY(lock_) = false;
    test_threads threads_;
};

/* Let others run until the condition holds; false when it still does not after two seconds. */
template <class Condition>
bool wait_until(Condition condition)
{
    for (int ticks = 0; ticks < 200; ticks++) {
        if (condition())
            return true;
        kpause("test", false, 1, nullptr);
    }
    return false;
}

inline bool wait_until_asleep_on(const lwp *l, const void *wait_channel)
{
    return wait_until([=] { return is_asleep_on(l, wait_channel); });
}
