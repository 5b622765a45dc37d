/* Loans: a page that is lent to the kernel or to an anon must not change under it. */
#pragma once

struct vm_page;

extern "C" {
/*
 * Give the object a copy of its own in place of a lent page. The copy is busy; null when there
 * is no memory for it.
 */
vm_page *uvm_loanbreak(vm_page *);
}
