/*
 * The pages of a file: what the vnode pager offers to file systems.
 *
 * `v_size` is where the file ends, `v_writesize` where it will end when the write that is under way
 * has gone well; pages up to there may exist.
 */
#pragma once

#include "uvm/pager/vnode.h"

struct vm_page;
struct vnode;

/* How uvn_findpages() looks. */
enum : unsigned {
    UFP_NOWAIT = 0x1, /* neither for busy pages nor for memory */
    UFP_NOALLOC = 0x2,
    UFP_SKIPCACHED = 0x4, /* only make new ones */
    UFP_SKIPRDONLY = 0x8,
    UFP_DIRTYPAGES = 0x10, /* stop at the first that is missing or clean */
    UFP_DESCENDING = 0x20, /* the offset is that of the last slot */
    UFP_NOBUSY = 0x40,     /* leave them as they are; with the first two */
};

extern "C" {
/*
 * Fill the slots that are empty with the pages of an object, busy, which it makes where there are
 * none; returns how many. The object is locked, and may be unlocked meanwhile. A walk over the
 * object's pages, if given, is moved on.
 */
int uvn_findpages(uvm_object *, voff_t, unsigned *npages, vm_page **, uvm_page_array *,
                  unsigned flags);

void uvm_vnp_setsize(vnode *, voff_t); /* frees what lies behind */
void uvm_vnp_setwritesize(vnode *, voff_t);
/*
 * What programs have stored behind the end, in the last page, is not in the file when that grows
 * and leaves a gap: it goes, as far as the gap reaches.
 */
int uvm_vnp_clear_gap(vnode *, voff_t end_of_gap);
}
