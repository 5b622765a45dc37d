/*
 * A list of functions that may change while it runs. No lock is held while a function runs,
 * and removing one that is running waits until it returns, unless it removes itself.
 *
 * `hl_mutex` guards the list. A hook that was removed during a run has no function any
 * more and is freed at the run's end.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct simplehook_entry {
    list_link<simplehook_entry> hk_list;
    int (*hk_fn)(void *);
    void *hk_arg;
};

enum : int {
    HKLIST_IDLE = 0,
    HKLIST_BUSY = 1,
};

struct simplehook {
    list<simplehook_entry, &simplehook_entry::hk_list> hl_hooks GUARDED_BY(hl_mutex);
    kmutex hl_mutex;
    kmutex *hl_cvlock; /* the lock that somebody waits with for the running hook */
    lwp *hl_runner GUARDED_BY(hl_mutex);
    kcondvar hl_waitcv;
    int hl_state GUARDED_BY(hl_mutex);
    simplehook_entry *hl_running GUARDED_BY(hl_mutex);
    char hl_name[128];
};

extern "C" {
simplehook *simplehook_create(int ipl, const char *name);
void simplehook_destroy(simplehook *); /* must be idle */

simplehook_entry *simplehook_establish(simplehook *, int (*)(void *), void *);
/* The caller's lock, which the hook may take, is given up while waiting. Null: none. */
void simplehook_disestablish(simplehook *, simplehook_entry *, kmutex *);

int simplehook_dohooks(simplehook *); /* EBUSY when it runs already */
bool simplehook_has_hooks(simplehook *);
}
