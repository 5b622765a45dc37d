/* Swap: where the pages of anonymous memory go when others need the memory more. */
#pragma once

#include "kern/base/vm_param.h"

struct lwp;
struct vm_page;

extern "C" {
void uvm_swap_shutdown(lwp *); /* nothing is written out any more */
bool uvm_swapisfull(); /* nothing more can be written out; also without any swap */
int uvm_swap_get(vm_page *, int slot, int flags); /* read a page; PGO_SYNCIO */
void uvm_swap_free(int first_slot, int nslots);
void uvm_swap_markbad(int first_slot, int nslots); /* never used again */

/* Pages are encrypted where they are; this makes them readable again when they stay there. */
void uvm_swap_undo_encryption(int first_slot, vaddr_t mapped, int npages);
}
