/*
 * A list of callbacks that share work: a run stops at the first that returns non-zero, and
 * the next run goes on behind it, so that nobody is always asked first.
 *
 * `ch_mutex` guards the list and the count of runs. A run calls without the lock; whoever
 * removes an entry waits until no run is in progress.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct callback_entry {
    tailq_link<callback_entry> ce_q;
    int (*ce_func)(callback_entry *, void *object, void *argument);
    void *ce_arg;
};

struct callback_head {
    kmutex ch_mutex;
    kcondvar ch_waitcv;
    tailq<callback_entry, &callback_entry::ce_q> ch_entries;
    callback_entry *ch_cursor; /* runs next; null: the first */
    int ch_nentries GUARDED_BY(ch_mutex);
    int ch_running WRITES_GUARDED_BY(ch_mutex);
};

extern "C" {
void callback_head_init(callback_head *, int ipl);
void callback_head_destroy(callback_head *);
void callback_register(callback_head *, callback_entry *, void *object,
                       int (*)(callback_entry *, void *object, void *argument));
void callback_unregister(callback_head *, callback_entry *);
int callback_run_roundrobin(callback_head *, void *argument); /* the last one's result */
}
