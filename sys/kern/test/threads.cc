/*
 * Tells by its wait channel what a thread sleeps on.
 */
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"

bool is_asleep_on(const lwp *l, const void *wait_channel)
{
    return l->l_wchan == wait_channel;
}
