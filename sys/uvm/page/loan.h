/* Loans: a page that is lent to the kernel or to an anon must not change under it. */
#pragma once

struct uvm_object;
struct vm_anon;
struct vm_page;

extern "C" {
/*
 * Give the object a copy of its own in place of a lent page. The copy is busy; null when there
 * is no memory for it.
 */
vm_page *uvm_loanbreak(vm_page *);
/* The same for an anon; the page may belong to an object, which is unlocked. ENOMEM. */
int uvm_loanbreak_anon(vm_anon *, uvm_object *);
}
