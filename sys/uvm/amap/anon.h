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

struct vm_amap;
struct vm_page;

struct vm_anon {
    krwlock *an_lock;
    int an_ref; /* slots of amaps that hold it */
    vm_page *an_page;
    int an_swslot; /* 0: none; SWSLOT_BAD: cannot be read */
    int an_holds;
};

inline constexpr int SWSLOT_BAD = -1;

extern "C" {
void uvm_anon_init();

/* With one reference and no lock yet. Null when there is no memory: never sleeps. */
vm_anon *uvm_analloc();
void uvm_anfree(vm_anon *); /* without references; its lock, if any, is held for writing */

/*
 * Without references a held anon stays, and so does its page while that is wired. It is locked
 * to be held, and not to be let go.
 */
void uvm_anon_hold(vm_anon *);
void uvm_anon_let_go(vm_anon *);

void uvm_anon_dropswap(vm_anon *);

/* The page; if it was lent by an object, that object is locked for writing too. */
vm_page *uvm_anon_lockloanpg(vm_anon *);
/* If the object that lent the page is gone, what was borrowed belongs to the anon from now on. */
void uvm_anon_inherit_page(vm_page *);

/* Bring the data back from swap for good, and unlock. True: they cannot be read. */
bool uvm_anon_pagein(vm_amap *, vm_anon *);

/* For an anon that lost its last reference while its page was busy; releases the lock. */
void uvm_anon_release(vm_anon *);
}
