/*
 * The page-replacement policy: which pages are in use, and which may be taken back.
 *
 * It keeps an active and an inactive queue. Who changes what a page is needed for only
 * notes a request in the page, under its interlock; uvm_pageunlock() hands the page over,
 * and the queues are changed for many pages at once.
 */
#pragma once

#include "kern/sync/rwlock.h"

struct uvm_cpu;
struct vm_anon;
struct vm_page;

extern "C" {
void uvmpdpol_init();
void uvmpdpol_init_cpu(uvm_cpu *);
void uvmpdpol_reinit();
void uvmpdpol_sysctlsetup();

/* Requests; the last one counts. The owner's lock is held. */
void uvmpdpol_pageactivate(vm_page *pg) REQUIRES(pg->interlock);
void uvmpdpol_pagedeactivate(vm_page *pg) REQUIRES(pg->interlock);
void uvmpdpol_pageenqueue(vm_page *pg) REQUIRES(pg->interlock);
void uvmpdpol_pagedequeue(vm_page *pg) REQUIRES(pg->interlock);
void uvmpdpol_pagerealize(vm_page *); /* without the interlock: carry it out, soon */

bool uvmpdpol_pageisqueued_p(vm_page *);
bool uvmpdpol_pageisunused_p(vm_page *); /* the page daemon may take it, too */
bool uvmpdpol_pageactivate_p(vm_page *); /* false: activating it would change nothing */
void uvmpdpol_anfree(vm_anon *);

/* The idle loop, with preemption off: carry out what waits for long. */
void uvmpdpol_idle(uvm_cpu *);

/* For the page daemon. */
void uvmpdpol_tune();
bool uvmpdpol_needsscan_p();
void uvmpdpol_estimatepageable(int *active, int *inactive); /* either may be null */
void uvmpdpol_scaninit();
vm_page *uvmpdpol_selectvictim(krwlock **owner_lock); /* null: none is left */
void uvmpdpol_scanfini();
void uvmpdpol_balancequeue(int swap_shortage);
}
