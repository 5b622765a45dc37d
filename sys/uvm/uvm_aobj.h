/* Anonymous objects: memory without a file behind it, which goes to swap. */
#pragma once

#include "uvm/uvm_object.h"

extern "C" {
extern const uvm_pagerops aobj_pager;

void uao_init();
uvm_object *uao_create(voff_t size, int flags); /* with one reference */
void uao_reference(uvm_object *);
void uao_detach(uvm_object *);
int uao_find_swslot(uvm_object *, std::uint64_t page_index); /* 0: none */
/* The slot before, or -1 when there is no memory to note the new one. */
int uao_set_swslot(uvm_object *, std::uint64_t page_index, int slot);
void uao_dropswap(uvm_object *, std::uint64_t page_index);
}
