/*
 * Nobody sleeps with something in hand that everybody needs while waiting for something that a user
 * controls. A thread that is stopped in its sleep would do just that. So one that has such a thing,
 * which is counted in `l_in_hand`, or is in a transaction of a file system, does not stop there: a
 * stop ends the sleep with ERESTART, if signals can end it, and the thread stops on its way to user
 * mode.
 */
#pragma once

#include "kern/thread/lwp.h"

/* File systems fill it in. */
using thread_question = bool(const lwp *);
extern thread_question *const is_in_file_system;

/* Of the current thread, or of one that sleeps and is locked. */
inline bool has_something_in_hand(const lwp *l)
{
    return l->l_in_hand > 0 || is_in_file_system(l);
}
