/*
 * Anonymous objects: memory without a file behind it, which begins as zeroes and goes to swap.
 *
 * An object notes for each page the swap slot that holds it: small ones in an array, large
 * ones in a hash table of clusters, of which only those with a slot exist.
 */
#pragma once

#include "uvm/object/object.h"

/* Flags of uao_create(). The kernel's object is made in two steps: it is needed before swap. */
enum : int {
    UAO_FLAG_KERNOBJ = 0x1,
    UAO_FLAG_KERNSWAPINIT = 0x2,
};

extern "C" {
extern const uvm_pagerops aobj_pager;

void uao_init();
uvm_object *uao_create(std::uint64_t size, int flags); /* with one reference; may sleep */
/* What a range holds now. Null: a page cannot be read, or the current thread has to end. */
uvm_object *uao_copy(uvm_object *, voff_t start, vsize_t size);
void uao_reference(uvm_object *);
void uao_detach(uvm_object *);
void uao_forget_range(uvm_object *, voff_t start, voff_t end); /* what nobody will look at again */
void uao_set_pgfl(uvm_object *, int free_list);                /* where its pages come from */

bool uao_has_page(uvm_object *, voff_t offset);              /* in memory or in swap */
int uao_find_swslot(uvm_object *, std::uint64_t page_index); /* 0: none */
/* The slot before, or -1 when there is no memory to note the new one. */
int uao_set_swslot(uvm_object *, std::uint64_t page_index, int slot);
void uao_dropswap(uvm_object *, std::uint64_t page_index);
/* For pages that are not in memory. An end of 0 is that of the object. */
void uao_dropswap_range(uvm_object *uobj, std::uint64_t first_page, std::uint64_t end_page)
    REQUIRES(uobj->vmobjlock);

/* Read in what stands in a range of swap. True: a page could not be read. */
bool uao_swap_off(int first_slot, int end_slot);
}
