/* Swap: where the pages of anonymous memory go when others need the memory more. */
#pragma once

#include "kern/base/vm_param.h"

struct lwp;
struct vm_page;

extern "C" {
void uvm_swap_init();          /* before the page daemon */
void uvm_swap_shutdown(lwp *); /* all is read back that memory has room for */
void uvm_swap_end_writing();   /* nothing is written out any more, nor on its way */
bool uvm_swapisfull();         /* nothing more can be written out; also without any swap */

/* Consecutive slots, as many as asked for, or with `less_ok` fewer. 0: there are none. */
int uvm_swap_alloc(int *nslots, bool less_ok);
/* Write busy pages; without PGO_SYNCIO they are let go when that has ended. 0, ENOMEM. */
int uvm_swap_put(int first_slot, vm_page **, int npages, int flags);
int uvm_swap_get(vm_page *, int slot, int flags); /* read a page; PGO_SYNCIO */
void uvm_swap_free(int first_slot, int nslots);
void uvm_swap_markbad(int first_slot, int nslots); /* never used again */
int uvm_swap_slot_of(const vm_page *);             /* of anonymous memory; 0: none */

/* Pages are encrypted where they are; this makes them readable again when they stay there. */
void uvm_swap_undo_encryption(int first_slot, vaddr_t mapped, int npages);
}
