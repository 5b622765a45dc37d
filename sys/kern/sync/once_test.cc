/* The configuration lock and the big kernel lock. */
#include "kern/sync/biglock.h"
#include "kern/sync/kernconfig.h"
#include "kern/test/ktest.h"

KTEST(configuration_lock_is_free_after_as_many_unlocks)
{
    kernconfig_lock();
    kernconfig_lock();
    kernconfig_unlock();
    KCHECK(kernconfig_is_held());
    kernconfig_unlock();
    KCHECK(!kernconfig_is_held());
}

KTEST(big_lock_counts_its_holds)
{
    int held = -1;

    _kernel_unlock(0, &held);
    KCHECK_EQ(held, 0);
    _kernel_lock(1);
    _kernel_lock(2);
    _kernel_unlock(-1, &held);
    KCHECK_EQ(held, 3);
    KCHECK(_kernel_locked_p());
    _kernel_unlock(0, &held);
    KCHECK_EQ(held, 2);
    KCHECK(!_kernel_locked_p());
}
