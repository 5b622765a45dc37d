/*
 * Loans: pages that somebody else uses as well, without a copy.
 *
 * As long as a page is lent, its contents do not change: all mappings are read-only, and whoever
 * wants to write first has the owner get a copy in its place. The page then lives on for those who
 * borrowed it, and goes with the last loan. The kernel borrows from objects and anons; an anon may
 * borrow from an object, and becomes the owner when that one lets go of the page.
 *
 * A wired page has to stay what it is, so it is not lent, and a lent one is not wired.
 *
 * `loan_count` and `uanon` change with the page locked, and its owner too if it has one, which
 * comes first. Only an anon gives back what it has borrowed without its object's lock: who holds
 * that may find fewer loans than a moment ago, never more.
 */
#pragma once

#include "kern/base/vm_param.h"

struct uvm_object;
struct vm_anon;
struct vm_map;
struct vm_page;

/* What is borrowed, and stands in the array. */
enum : int {
    UVM_LOAN_TOANON = 0x1, /* anons, which their owner has to copy before he writes */
    UVM_LOAN_TOPAGE = 0x2,
};

extern "C" {
void uvm_loan_init();

/*
 * Borrow what a program has in a range of whole pages; memory that was never used is one page of
 * zeroes. All or nothing: ENOENT, EINVAL.
 */
int uvm_loan(vm_map *, vaddr_t start, vsize_t length, void **result, int flags);
void uvm_unloan(void **, int count, int flags);

/* Borrow pages of an object: EBUSY for a wired one, or what the pager says. */
int uvm_loanuobjpages(uvm_object *, voff_t, int npages, vm_page **);

/*
 * Give the object a copy of its own in place of a lent page. The copy is busy; null when there
 * is no memory for it. The second one waits then, with the object unlocked and the page busy.
 */
vm_page *uvm_loanbreak(vm_page *);
vm_page *uvm_loanbreak_busy(vm_page *, const char *wmesg);
/* The same for an anon; the page may belong to an object, which is unlocked. ENOMEM. */
int uvm_loanbreak_anon(vm_anon *, uvm_object *);
}
