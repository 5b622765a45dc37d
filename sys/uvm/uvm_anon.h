/*
 * Anons: each holds one page of anonymous memory, in memory, in swap or in both.
 *
 * `an_lock` is the lock of the amaps that the anon is in, and guards the page too. A free
 * anon has neither lock, page nor slot.
 */
#pragma once

#include "kern/sync/rwlock.h"

struct vm_page;

struct vm_anon {
    krwlock *an_lock;
    int an_ref; /* slots of amaps that hold it */
    vm_page *an_page;
    int an_swslot; /* 0: none; SWSLOT_BAD: cannot be read */
};

inline constexpr int SWSLOT_BAD = -1;

extern "C" {
/* For an anon that lost its last reference while its page was busy; releases the lock. */
void uvm_anon_release(vm_anon *);
}
