#include "kern/process/lwp.h"
#include "kern/sync/mutex.h"
#include "kern/test/ktest.h"
#include <initializer_list>

static int level()
{
    return curcpu()->ci_cpl;
}

KTEST(level_decides_between_sleeping_and_spinning)
{
    static constexpr struct {
        int ipl;
        int level_while_held;
    } cases[] = {
        {IPL_NONE, IPL_NONE}, {IPL_SOFTCLOCK, IPL_NONE}, {IPL_SOFTSERIAL, IPL_NONE},
        {IPL_VM, IPL_VM},     {IPL_SCHED, IPL_SCHED},    {IPL_HIGH, IPL_HIGH},
    };
    for (auto &c : cases) {
        kmutex mutex;
        mutex_init(&mutex, MUTEX_DEFAULT, c.ipl);
        KCHECK(!mutex_owned(&mutex));
        mutex_enter(&mutex);
        KCHECK(mutex_owned(&mutex));
        KCHECK_EQ(level(), c.level_while_held);
        KCHECK_EQ(mutex_tryenter(&mutex), 0);
        KCHECK_EQ(level(), c.level_while_held);
        mutex_exit(&mutex);
        KCHECK(!mutex_owned(&mutex));
        KCHECK_EQ(level(), IPL_NONE);
        KCHECK_EQ(mutex_tryenter(&mutex), 1);
        mutex_exit(&mutex);
        KCHECK_EQ(level(), IPL_NONE);
        mutex_destroy(&mutex);
    }
    KCHECK(!mutex_owned(nullptr));
}

KTEST(level_falls_with_the_last_spin_mutex)
{
    kmutex low, high;
    mutex_init(&low, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&high, MUTEX_DEFAULT, IPL_SCHED);

    for (bool low_first : {false, true}) {
        mutex_spin_enter(&low);
        mutex_spin_enter(&high);
        mutex_spin_exit(low_first ? &low : &high);
        KCHECK_EQ(level(), IPL_SCHED);
        mutex_spin_exit(low_first ? &high : &low);
        KCHECK_EQ(level(), IPL_NONE);
    }

    /* Taken the other way round, and not from the lowest level. */
    int before = splvm();
    mutex_spin_enter(&high);
    mutex_spin_enter(&low);
    mutex_spin_exit(&low);
    KCHECK_EQ(level(), IPL_SCHED);
    mutex_spin_exit(&high);
    KCHECK_EQ(level(), IPL_VM);
    splx(before);
}

KTEST(shared_mutex_lives_until_the_last_reference)
{
    kmutex *mutex = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    mutex_obj_hold(mutex);
    KCHECK_EQ(mutex_obj_refcnt(mutex), 2);
    KCHECK(!mutex_obj_free(mutex));
    mutex_enter(mutex);
    mutex_exit(mutex);
    KCHECK(mutex_obj_free(mutex));
}
