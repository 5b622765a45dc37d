/* What signals and stops do to a thread that sleeps in the kernel. */
#pragma once

#include "kern/base/annotations.h"

struct kcondvar;
struct kmutex;
struct lwp;

/*
 * What a signal means for a sleep of the current thread that signals can end: 0, EINTR or ERESTART.
 * Under p_lock. The thread may be stopped meanwhile, unless it has something in hand.
 */
int signal_in_sleep(lwp *);

/* Its process stops, and the thread has to let go of something before it can. */
bool must_stop_later(const lwp *);

/*
 * A wait that can last, but must not end for any signal. False: the current thread has been killed,
 * or has to end because its process goes on without it.
 */
bool cv_wait_unless_killed(kcondvar *, kmutex *mutex) REQUIRES(*mutex);

/* It has to end: no loop whose length a program chooses may keep it. */
bool is_killed(lwp *);
