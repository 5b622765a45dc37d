/*
 * A memory object: something whose pages can be mapped, with the pager that fetches and
 * stores them. Vnodes begin with one, and anonymous objects and physical maps hold one.
 *
 * `vmobjlock` guards the object and the identity of its pages; objects may share it. A
 * page carries the tree's dirty tag exactly while its status is not clean.
 */
#pragma once

#include "kern/base/vm_param.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"
#include "libc/gen/radix_tree.h"

struct fault_lookup;
struct ubc_map;
struct uvm_object;
struct vm_page;

struct uvm_pagerops {
    void (*pgo_init)();
    void (*pgo_reference)(uvm_object *);
    void (*pgo_detach)(uvm_object *);
    /* Resolves a fault itself. The object is locked; what is locked goes with the record. */
    int (*pgo_fault)(fault_lookup *, vaddr_t, vm_page **, int npages, int center, vm_prot_t,
                     int flags);
    int (*pgo_get)(uvm_object *, voff_t, vm_page **, int *npages, int center, vm_prot_t, int advice,
                   int flags);
    /* Entered with the object locked for writing, left with it unlocked. */
    int (*pgo_put)(uvm_object *, voff_t start, voff_t end, int flags);
    void (*pgo_markdirty)(vm_page *);
    /* What was to be put will never be there. With the object locked. */
    void (*pgo_lost)(uvm_object *, int error);
    /* What was put there is found again, whatever happens to the system. */
    int (*pgo_settle)(uvm_object *, voff_t start, voff_t end);
};

enum : int {
    PGO_CLEANIT = 0x0001,
    PGO_SYNCIO = 0x0002,
    PGO_DEACTIVATE = 0x0004,
    PGO_FREE = 0x0008,
    PGO_EVERYPAGE = 0x0010,   /* put: the whole object; fault: every page of the window */
    PGO_JOURNALHELD = 0x0020, /* put, get: inside a transaction of the journal */
    PGO_LOCKED = 0x0040,      /* get: only what is resident, without sleeping */
    PGO_FAILBUSY = 0x0080,    /* put: EDEADLK at a page that is being given up */
    PGO_AWAITED = 0x0100,     /* put: others will wait for it, whoever writes it */
    PGO_WILLOVERWRITE = 0x0200,
    PGO_BEYONDEOF = 0x0400,
    PGO_NOBLKALLOC = 0x0800,
    PGO_NOTIMES = 0x1000,
    PGO_RECLAIM = 0x2000, /* the vnode is losing its file */
    PGO_NODELOCKHELD = 0x4000,
    PGO_LAZY = 0x8000,  /* put: nobody waits for it */
    PGO_MUCH = 0x10000, /* put: who reads, or waits for less, comes first */
};

/* A slot of a page array that the caller does not want filled. */
inline vm_page *const PGO_DONTCARE = reinterpret_cast<vm_page *>(~std::uintptr_t{0});

/* A reference count that never falls: the object belongs to the kernel. */
inline constexpr unsigned UVM_OBJ_KERN = 0xfffffffe;

/* The link by which an object keeps its windows. */
enum class ubc_link { of_object };
using ubc_windows = list<ubc_map, ubc_link::of_object>;

struct uvm_object {
    krwlock *vmobjlock;
    const uvm_pagerops *pgops;
    int uo_npages WRITES_GUARDED_BY(vmobjlock);
    unsigned uo_refs;
    radix_tree uo_pages GUARDED_BY(vmobjlock); /* by page index */
    ubc_windows uo_ubc; /* of the buffer cache, that map it; under the lock of those */
    unsigned uo_losses WRITES_GUARDED_BY(vmobjlock); /* how often pages were not taken for good */
};

/* Have the pager fetch or store pages. The object's lock is given up, so get without PGO_LOCKED. */
inline int uvm_obj_get(uvm_object *uobj, voff_t offset, vm_page **pages, int *npages,
                       vm_prot_t access, int advice, int flags)
    RELEASES(uobj->vmobjlock) UNCHECKED_LOCKS
{
    return uobj->pgops->pgo_get(uobj, offset, pages, npages, 0, access, advice, flags);
}
inline int uvm_obj_put(uvm_object *uobj, voff_t start, voff_t end, int flags)
    RELEASES(uobj->vmobjlock) UNCHECKED_LOCKS
{
    return uobj->pgops->pgo_put(uobj, start, end, flags);
}

inline constexpr unsigned UVM_PAGE_DIRTY_TAG = 1;
inline constexpr unsigned UVM_PAGE_WRITEBACK_TAG = 2;

/* Walks the pages of an object in batches. */
struct uvm_page_array {
    unsigned ar_npages;
    unsigned ar_idx;
    uvm_object *ar_uobj;
    int ar_flags;
    vm_page *ar_pages[16];
};

enum : int {
    UVM_PAGE_ARRAY_FILL_DIRTY = 0x1,
    UVM_PAGE_ARRAY_FILL_WRITEBACK = 0x2,
    UVM_PAGE_ARRAY_FILL_DENSE = 0x4,
    UVM_PAGE_ARRAY_FILL_BACKWARD = 0x8,
};

extern "C" {
void uvm_obj_init(uvm_object *, const uvm_pagerops *, bool own_lock, unsigned refs);
void uvm_obj_destroy(uvm_object *, bool drop_lock);
void uvm_obj_clear(uvm_object *); /* without pages any more, it is as good as new */
void uvm_obj_setlock(uvm_object *, krwlock *);
int uvm_obj_wirepages(uvm_object *, voff_t start, voff_t end, struct pglist *);
void uvm_obj_unwirepages(uvm_object *, voff_t start, voff_t end);
bool uvm_obj_clean_p(uvm_object *);
bool uvm_obj_nowriteback_p(uvm_object *uobj) REQUIRES_SHARED(uobj->vmobjlock);
bool uvm_obj_page_dirty_p(vm_page *);
void uvm_obj_page_set_dirty(vm_page *);
void uvm_obj_page_clear_dirty(vm_page *);
bool uvm_obj_page_writeback_p(vm_page *);
void uvm_obj_page_set_writeback(vm_page *);
void uvm_obj_page_clear_writeback(vm_page *);
void uvm_object_printit(uvm_object *, bool full, void (*print)(const char *, ...));

void uvm_page_array_init(uvm_page_array *, uvm_object *, int flags);
void uvm_page_array_fini(uvm_page_array *);
void uvm_page_array_clear(uvm_page_array *);
vm_page *uvm_page_array_peek(uvm_page_array *);
void uvm_page_array_advance(uvm_page_array *);
int uvm_page_array_fill(uvm_page_array *, voff_t, unsigned wanted);
vm_page *uvm_page_array_fill_and_peek(uvm_page_array *, voff_t, unsigned wanted);
}
