#include "kern/sync/kernconfig.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/sync/mutex.h"
#include "machine/ipl.h"

static constinit kmutex kernconfig_mutex;
static constinit lwp *kernconfig_lwp = nullptr;
static constinit int kernconfig_recurse = 0;

void kernconfig_lock_init()
{
    mutex_init(&kernconfig_mutex, MUTEX_DEFAULT, IPL_NONE);
    kernconfig_lwp = nullptr;
    kernconfig_recurse = 0;
}

/* Recursive, which the rules about locks do not know. */
void kernconfig_lock() UNCHECKED_LOCKS
{
    KASSERT(!cpu_intr_p());

    /* Read without the mutex: only the holder can find itself here. */
    if (kernconfig_lwp == curlwp) {
        kernconfig_recurse++;
        KASSERT(kernconfig_recurse > 1);
        return;
    }
    mutex_enter(&kernconfig_mutex);
    kernconfig_lwp = curlwp;
    kernconfig_recurse = 1;
}

/* See kernconfig_lock(). */
void kernconfig_unlock() UNCHECKED_LOCKS
{
    KASSERT(kernconfig_is_held());
    KASSERT(kernconfig_recurse != 0);
    if (--kernconfig_recurse == 0) {
        kernconfig_lwp = nullptr;
        mutex_exit(&kernconfig_mutex);
    }
}

bool kernconfig_is_held()
{
    return mutex_owned(&kernconfig_mutex);
}
