/* Of two folders each may be in the other, as far as their volume or server says. */
#pragma once

#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "vfs/vnode/vnode.h"

/* The thread needs both, and whichever it has to wait for, others can have the second one. */
inline void expect_single_locks(vnode *busy, vnode *other, void (*body)(void *), void *argument)
{
    test_threads threads;
    vn_lock(busy, LK_EXCLUSIVE | LK_RETRY);
    threads.start(body, argument);
    kpause("test", false, hz / 10, nullptr);
    const bool first = vn_lock(other, LK_EXCLUSIVE | LK_NOWAIT) == 0;
    KCHECK(first);
    VOP_UNLOCK(busy);
    if (!first)
        return;
    kpause("test", false, hz / 10, nullptr);
    const bool second = vn_lock(busy, LK_EXCLUSIVE | LK_NOWAIT) == 0;
    KCHECK(second);
    if (second)
        VOP_UNLOCK(busy);
    VOP_UNLOCK(other);
}
