/*
 * Anons: each holds one page of anonymous memory, in memory, in swap or in both.
 *
 * `an_lock` is the lock of the amaps that the anon is in, and guards the page too. A free
 * anon has neither lock, page nor slot.
 *
 * Who only wants to know an anon again, or to keep its wired page, holds it. That is no
 * reference: the page is not shared, and is written without a copy.
 */
#pragma once

#include "kern/sync/rwlock.h"

struct vm_page;

struct vm_anon {
    krwlock *an_lock;
    int an_ref WRITES_GUARDED_BY(an_lock); /* slots of amaps that hold it */
    vm_page *an_page WRITES_GUARDED_BY(an_lock);
    int an_swslot WRITES_GUARDED_BY(an_lock); /* 0: none; SWSLOT_BAD: cannot be read */
    int an_holds WRITES_GUARDED_BY(an_lock);
    int an_copies; /* a hint, see page/lend.h: so many reads are copied, and not lent */
};

inline constexpr int SWSLOT_BAD = -1;

/* After a loan that was broken: the memory, or the file, is one that is written to. */
inline constexpr int COPIES_AFTER_LOAN = 31;

extern "C" {
void uvm_anon_init();

/* With one reference and no lock yet. Null when there is no memory: never sleeps. */
vm_anon *uvm_analloc();
void uvm_anfree(vm_anon *);     /* without references; its lock, if any, is held for writing */
void uvm_anon_unref(vm_anon *); /* one reference less, and the same with the last one */

/*
 * Without references a held anon stays, and so does its page while that is wired. It is locked
 * to be held, and not to be let go.
 */
void uvm_anon_hold(vm_anon *);
void uvm_anon_let_go(vm_anon *);

void uvm_anon_dropswap(vm_anon *);

/* False: somebody is reading or writing the page, and will free it and the anon. */
bool uvm_anon_free_page(vm_anon *);

/*
 * Lock the object that lent the anon's page, if there is one, for writing. False: somebody else has
 * it. Objects are locked after anons, but this one is found through the page.
 */
bool uvm_anon_lock_lender(vm_page *, krwlock **lender);
/* If the object that lent the page is gone, what was borrowed belongs to the anon from now on. */
void uvm_anon_inherit_page(vm_page *pg) REQUIRES(pg->interlock);

/* For an anon that lost its last reference while its page was busy; releases the lock. */
void uvm_anon_release(vm_anon *);
}
