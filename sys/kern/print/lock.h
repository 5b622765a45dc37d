/* How the locks on the way of a message are taken. */
#pragma once

#include "kern/base/debugger.h"
#include "kern/base/system.h"
#include "kern/sync/mutex.h"

/*
 * False when this CPU holds the lock already and is about to stop, or was stopped by the debugger:
 * the fault lies in what the lock protects, and its message matters more than the lock.
 */
inline bool output_lock(kmutex &mutex) TRY_ACQUIRES(true, mutex)
{
    if ((doing_shutdown | fatal_trap | db_active) && mutex_owned(&mutex))
        return false;
    mutex_spin_enter(&mutex);
    return true;
}
