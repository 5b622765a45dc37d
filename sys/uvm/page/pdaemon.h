/*
 * The page daemon gets memory back from those who use it least. Allocators never wait for
 * it: who may sleep calls uvm_wait() after a failure, holding no lock the daemon may need,
 * and tries again.
 */
#pragma once

#include "kern/cpu/count.h"
#include "kern/sync/rwlock.h"
#include "uvm/uvm.h"

struct vm_page;

extern "C" {
void uvm_pageout(void *); /* what the daemon's thread runs, for ever */

extern volatile unsigned uvm_extrapages; /* to free beside the usual target; atomically */

void uvm_wait(const char *wmesg);
void uvm_kick_pdaemon(); /* wakes it if memory is short */
bool uvm_reclaimable();  /* false: waiting is hopeless */
/* uvm_wait() for a page of a program, which may have to do without: then ENOMEM. */
int uvm_await_page(const char *wmesg);
void uvm_wait_for_turn(const char *wmesg);

/* Pages that were on their way to backing store. */
void uvm_pageout_start(int npages); /* they will be free when they have been written */
void uvm_pageout_done(int npages);

/*
 * Lock a page's owner for writing; the page's interlock is held before and not after. Null
 * when there is no owner, or when it changed meanwhile.
 */
krwlock *uvmpd_trylockowner(vm_page *pg) RELEASES(pg->interlock);
inline void uvmpd_unlockowner(krwlock *owner) UNCHECKED_LOCKS
{
    rw_exit(owner);
}
bool uvmpd_dropswap(vm_page *); /* true: there was a swap slot */
}

/*
 * Before a thread asks for memory of which a program may take much, while it has nothing that other
 * users wait for. Below the target, one thread of the user who holds most goes on ten times a
 * second. Each page fault passes here, so it looks at what its own CPU has counted.
 */
inline void uvm_let_others_first(const char *wmesg)
{
    if (int(curcpu()->ci_data.cpu_counts[CPU_COUNT_FREEPAGES]) < uvmexp.free_target)
        uvm_wait_for_turn(wmesg);
}

/* More of files waits for a disk than others could have of memory without waiting for one. */
inline bool uvm_has_much_changed()
{
    const auto &counts = curcpu()->ci_data.cpu_counts;
    return counts[CPU_COUNT_FILEDIRTY] > counts[CPU_COUNT_FREEPAGES] + counts[CPU_COUNT_FILECLEAN];
}

/* One sweep over what is used least. */
void uvmpd_scan();

/* The thread that has pools and the buffer cache give back what they only keep. */
void uvmpd_start_pool_drain();
void uvmpd_drain_pools(bool everything); /* tells it to begin; also with what was just used? */
void uvmpd_empty_pools();                /* if they keep much, and waits a little for it */

/* How often everything was drained, and how many pages came of it the last time. */
struct pool_drains {
    unsigned count;
    int pages;
};
extern pool_drains uvmpd_pool_drains;
