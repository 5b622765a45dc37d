/* Signals that wait to be taken. All of it is guarded by the process's p_lock. */
#pragma once

#include "kern/signal/ksiginfo.h"
#include "kern/signal/sigpend.h"

struct lwp;
struct proc;

extern sigset_t stopsigmask, vforksigmask, sigcantmask;

/*
 * A record that can be queued, with a copy of what is given. Null when there is no memory: the
 * signal can go without.
 */
ksiginfo *ksiginfo_alloc(const proc *, const ksiginfo *);
void ksiginfo_free(ksiginfo *);

/* Make a signal pending. A record that was not queued is still the caller's. EAGAIN: too many. */
int sigput(sigpend *, proc *, int sig, ksiginfo *);

/*
 * Take a signal: this one, or without one the lowest that is in the mask (null: any). 0 when
 * there is none. `info` gets what is known of it, and may be null.
 */
int sigget(sigpend *, ksiginfo *info, int sig, const sigset_t *mask);

void sigclear(sigpend *, const sigset_t *mask, ksiginfo_queue *);
bool sigismasked(lwp *, int sig); /* would it be taken now? */

/* The first record of a signal, or null. */
ksiginfo *sigpeek(sigpend *, int sig);
