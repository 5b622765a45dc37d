/*
 * Waiting for objects: every object that can be polled embeds a `selinfo`.
 *
 * Its poll routine tells what is ready and, where nothing is, leaves the caller's name with
 * selrecord(). When its state changes, it calls selnotify(), which wakes the caller and tells
 * the event queues that watch the object. The object's own lock is held around all of these.
 *
 * An object names one waiter. Of any others it only remembers the cluster of CPUs that they wait
 * in, and the next notification wakes all waiters of that cluster, who then look again.
 */
#pragma once

#include "abi/poll.h"
#include "io/descriptor/event.h"

struct cpu_info;
struct lwp;
struct selcluster;
enum class selinfo_link;

struct selinfo {
    std::uint64_t sel_collision; /* clusters of CPUs that had a second waiter here */
    klist sel_klist;
    selcluster *sel_cluster; /* the one of the waiter that is named */
    lwp *volatile sel_lwp;
    std::uintptr_t sel_fdinfo; /* what it was looking at */
    list_link<selinfo> sel_chain;
};

inline list_link<selinfo> &link_by(const selinfo *sip, selinfo_link)
{
    return const_cast<selinfo *>(sip)->sel_chain;
}

/*
 * Would a notification reach anybody, or somebody who sleeps elsewhere? The object's lock is held.
 * It is one test for all of them, as nearly always nobody is there.
 */
inline bool is_watched(const selinfo &sip, const lwp *sleeper = nullptr)
{
    return (sip.sel_collision | std::uintptr_t(sip.sel_lwp) | std::uintptr_t(sleeper) |
            std::uintptr_t(sip.sel_klist.first())) != 0;
}

extern "C" {
void selinit(selinfo *);
void seldestroy(selinfo *);
void selrecord(lwp *selector, selinfo *);
/* `events`: what has become ready; 0: unknown. The hint is for knote_post(). */
void selnotify(selinfo *, int events, long hint);
int selrecord_knote(selinfo *, knote *); /* like klist_insert() */
bool selremove_knote(selinfo *, knote *);

/*
 * Until the function has found something, for a thread that waits for several objects. It leaves
 * the thread's name with all of them. EINTR; 0 may be a false alarm.
 */
int sel_wait_until(const char *what, bool (*look)(void *), void *argument);

/* Of a CPU that is attached. */
void selsysinit(cpu_info *);
}
