/* The lock that keeps messages whole. */
#include "kern/print/lock.h"
#include "kern/base/assert.h"
#include "kern/print/kprintf.h"

static constinit kmutex kprintf_mtx{};
static constinit bool kprintf_inited = false;
static constinit unsigned passed = 0; /* times that a panic went on under its own lock */

void kprintf_init()
{
    KASSERT(!kprintf_inited && cold);
    mutex_init(&kprintf_mtx, MUTEX_DEFAULT, IPL_HIGH);
    kprintf_inited = true;
}

/* A panic that came under this very lock goes on without it. */
void kprintf_lock() UNCHECKED_LOCKS
{
    if (kprintf_inited && !output_lock(kprintf_mtx))
        passed++;
}

void kprintf_unlock()
{
    if (!kprintf_inited)
        return;
    if (passed > 0) {
        passed--;
        return;
    }
    KASSERT(mutex_owned(&kprintf_mtx));
    mutex_is_held(kprintf_mtx); /* kprintf_lock() has taken it, and has not passed it */
    mutex_spin_exit(&kprintf_mtx);
}
