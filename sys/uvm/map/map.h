/*
 * Address maps. A map is a sorted list of entries, each a range with one object, one
 * protection and one inheritance; a tree over them finds an address, and the largest gap
 * below each node finds free space.
 *
 * The map's lock guards everything in it; `version` counts the times it was taken for
 * writing, so that a fault can tell whether the map changed while it slept. Lock order:
 * the map, the amap of an entry, its object.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "libc/gen/rb_tree.h"
#include "uvm/object/object.h"

struct lwp;
struct pmap;
struct proc;
struct uio;
struct vm_amap;
struct vm_map;
template <class T>
struct pool_cache_of;

struct vm_aref {
    int ar_pageoff; /* of the entry's start in the amap */
    vm_amap *ar_amap;
};

struct vm_map_entry {
    rb_node rb_node_;
    vaddr_t start;
    vaddr_t end;
    vsize_t gap;    /* free space behind this entry */
    vsize_t maxgap; /* the largest gap in the subtree */
    vm_map_entry *prev;
    vm_map_entry *next;
    union {
        uvm_object *uvm_obj;
        vm_map *submap;
    } object;
    voff_t offset;
    std::uint8_t entry_type;
    std::uint8_t flags;
    std::uint8_t advice;
    vm_prot_t protection;
    vm_prot_t max_protection;
    int inheritance;
    int wired_count;
    vm_aref aref;
    unsigned heard; /* of so many losses of the object */
};

enum : std::uint8_t {
    UVM_ET_OBJECT = 0x1,
    UVM_ET_SUBMAP = 0x2,
    UVM_ET_COPYONWRITE = 0x4,
    UVM_ET_NEEDSCOPY = 0x8, /* the amap must be copied before anything is written */

    UVM_MAP_STATIC = 0x4, /* `flags`: never unmapped */
    UVM_MAP_NOJOIN = 0x8,
    UVM_MAP_LAST = 0x10, /* unmapped, and nobody else refers to these pages of its object */

    UVM_ADVICE_NORMAL = 0,
    UVM_ADVICE_RANDOM = 1,
    UVM_ADVICE_SEQUENTIAL = 2,
};

enum : int {
    UVM_INHERIT_SHARE = 0,
    UVM_INHERIT_COPY = 1,
    UVM_INHERIT_NONE = 2,
    UVM_INHERIT_ZERO = 4,
};

struct vm_map {
    struct pmap *pmap;
    krwlock lock;
    lwp *busy;
    kmutex wait_lock GUARDS("waits for the map and for space");
    kcondvar wait_cv;
    unsigned flags;
    rb_tree tree GUARDED_BY(lock);
    /* Its `end` is the lowest address of the map, its `start` the highest. */
    vm_map_entry header GUARDED_BY(lock);
    int nentries GUARDED_BY(lock);
    vsize_t size GUARDED_BY(lock);
    volatile unsigned ref_count;
    vm_map_entry *hint; /* what was looked up last, also by readers */
    vm_map_entry *first_free GUARDED_BY(lock);
    unsigned version WRITES_GUARDED_BY(lock);
};

enum : unsigned {
    VM_MAP_PAGEABLE = 0x1,
    VM_MAP_WIREALL = 0x4,
    VM_MAP_DYING = 0x20,
    VM_MAP_DOWNWARD = 0x40,
    VM_MAP_VAWAIT = 0x100,
    VM_MAP_ONLY_SHARED = 0x200, /* see uvmspace_keep_shared() */
};

/* The request word of uvm_map(). */
using uvm_flag_t = std::uint32_t;

constexpr uvm_flag_t UVM_MAPFLAG(vm_prot_t prot, vm_prot_t maxprot, int inherit, int advice,
                                 uvm_flag_t flags)
{
    return uvm_flag_t(prot) | uvm_flag_t(inherit) << 4 | uvm_flag_t(maxprot) << 8 |
           uvm_flag_t(advice) << 12 | flags;
}

enum : uvm_flag_t {
    UVM_FLAG_FIXED = 0x10000,
    UVM_FLAG_AMAPNOW = 0x20000,
    UVM_FLAG_NOJOIN = 0x40000,
    UVM_FLAG_COW = 0x80000,
    UVM_FLAG_AMAPSLACK = 0x100000,
    UVM_FLAG_LOCKTRY = 0x200000,
    UVM_FLAG_NOWAIT = 0x400000,
    UVM_FLAG_WAITVA = 0x800000,
    UVM_FLAG_MAYSTOP = 0x1000000, /* unmapping: the rest goes with the process if that is killed */
    UVM_FLAG_NOPAGES = 0x2000000,
    UVM_FLAG_COLORMATCH = 0x4000000,
    UVM_FLAG_UNMAP = 0x8000000,
};

/* uvm_mapent_trymerge(). */
inline constexpr int UVM_MERGE_COPYING = 0x1; /* the entry is about to get its own amap */

/* Carries a mapping from uvm_map_prepare() to uvm_map_enter(). */
struct uvm_map_args {
    vm_map_entry *uma_prev;
    vaddr_t uma_start;
    vsize_t uma_size;
    uvm_object *uma_uobj;
    voff_t uma_uoffset;
    uvm_flag_t uma_flags;
};

struct vmspace {
    vm_map vm_map_; /* first: a space is found from its map */
    volatile unsigned vm_refcnt;
    void *vm_shmstate;
    std::uint64_t vm_number; /* no other program's memory has it, or had it */
    unsigned vm_textpages;
    unsigned vm_datapages;
    unsigned vm_stackpages;
    unsigned vm_istackpages;
    unsigned vm_rsspeak;
    vaddr_t vm_textaddr;
    vaddr_t vm_dataaddr;
    vaddr_t vm_stacklimit;
    vaddr_t vm_stacktop;
};

/* uvm_map_pageable(): whether the map is locked for writing. */
enum : int {
    UVM_LK_IN = 0x1,
    UVM_LK_OUT = 0x2,
};

/* uvm_map_extract(). */
enum : int {
    UVM_EXTRACT_REMOVE = 0x1, /* from the source */
    UVM_EXTRACT_CONTIG = 0x2, /* the range must have no holes */
    UVM_EXTRACT_QREF = 0x4,   /* for a short while: leaves the source's entries in one piece */
    UVM_EXTRACT_MAXPROT = 0x8,
    UVM_EXTRACT_PRERESERVED = 0x10, /* the caller has reserved the destination */
    UVM_EXTRACT_ALLPROT = 0x20,
};

extern "C" {
extern vm_map *kernel_map;
extern uvm_object *uvm_kernel_object;
extern vmspace vmspace0;
extern pool_cache_of<vmspace> *uvm_vmspace_cache;

void uvm_map_setup(vm_map *, vaddr_t minimum, vaddr_t maximum, unsigned flags);
void uvm_map_init();
void uvm_map_init_caches();
void uvm_map_reference(vm_map *);
bool uvm_map_lookup_entry(vm_map *map, vaddr_t, vm_map_entry **) REQUIRES_SHARED(map->lock);
vm_map_entry *uvm_map_findspace(vm_map *map, vaddr_t hint, vsize_t length, vaddr_t *result,
                                uvm_object *, voff_t, vsize_t align, uvm_flag_t)
    REQUIRES(map->lock);
void uvm_map_clip_start(vm_map *map, vm_map_entry *, vaddr_t) REQUIRES(map->lock);
void uvm_map_clip_end(vm_map *map, vm_map_entry *, vaddr_t) REQUIRES(map->lock);
void uvm_map_lock_entry(vm_map_entry *, krw_t);
void uvm_map_unlock_entry(vm_map_entry *);

void vm_map_lock(vm_map *map) ACQUIRES(map->lock);
bool vm_map_lock_try(vm_map *map) TRY_ACQUIRES(true, map->lock);
void vm_map_lock_read(vm_map *map) ACQUIRES_SHARED(map->lock);
void vm_map_unlock(vm_map *map) RELEASES(map->lock);
void vm_map_unlock_read(vm_map *map) RELEASES_SHARED(map->lock);
void vm_map_busy(vm_map *map) REQUIRES(map->lock);
void vm_map_unbusy(vm_map *);
inline bool vm_map_locked_p(vm_map *map) ASSERTS_HELD(map->lock)
{
    return rw_write_held(&map->lock);
}

int uvm_map(vm_map *, vaddr_t *start, vsize_t, uvm_object *, voff_t, vsize_t align, uvm_flag_t);
int uvm_map_prepare(vm_map *map, vaddr_t, vsize_t, uvm_object *, voff_t, vsize_t align, uvm_flag_t,
                    uvm_map_args *) TRY_ACQUIRES(false, map->lock);
int uvm_map_enter(vm_map *map, const uvm_map_args *, vm_map_entry *) RELEASES(map->lock);
int uvm_map_reserve(vm_map *, vsize_t, vaddr_t, vsize_t align, vaddr_t *, uvm_flag_t);
int uvm_map_replace(vm_map *map, vaddr_t start, vaddr_t end, vm_map_entry *, int nentries, vsize_t,
                    vm_map_entry **old) REQUIRES(map->lock);
int uvm_map_submap(vm_map *, vaddr_t start, vaddr_t end, vm_map *);
void uvm_unmap1(vm_map *, vaddr_t start, vaddr_t end, int flags);
void uvm_unmap_remove(vm_map *map, vaddr_t start, vaddr_t end, vm_map_entry **dead, int flags)
    REQUIRES(map->lock);
void uvm_unmap_all(vm_map *map, vm_map_entry **dead, int flags) /* of a map that is dying */
    REQUIRES(map->lock);
void uvm_unmap_detach(vm_map_entry *dead, int flags);
void uvm_deallocate(vm_map *, vaddr_t, vsize_t);
int uvm_mapent_trymerge(vm_map *map, vm_map_entry *, int flags) REQUIRES(map->lock);

void uvm_map_printit(vm_map *, bool full, void (*print)(const char *, ...));
void uvm_whatis(vaddr_t, void (*print)(const char *, ...)); /* the kernel maps it lies in */

/* What is allowed in a range, and what is expected of it. */
int uvm_map_protect(vm_map *, vaddr_t start, vaddr_t end, vm_prot_t, bool set_max);
int uvm_map_protect_user(lwp *, vaddr_t start, vaddr_t end, vm_prot_t);
int uvm_map_inherit(vm_map *, vaddr_t start, vaddr_t end, int inheritance);
int uvm_map_advice(vm_map *, vaddr_t start, vaddr_t end, int advice);
int uvm_map_willneed(vm_map *, vaddr_t start, vaddr_t end);
bool uvm_map_checkprot(vm_map *map, vaddr_t start, vaddr_t end, vm_prot_t) /* of all of it */
    REQUIRES_SHARED(map->lock);
bool uvm_kernacc(vaddr_t, std::size_t length, vm_prot_t);

/* Keep a range in memory, or no longer. EFAULT, EINVAL, or why a page cannot be had. */
int uvm_map_pageable(vm_map *, vaddr_t start, vaddr_t end, bool unwire, int lockflags);
int uvm_map_pageable_all(vm_map *, int flags, std::uint64_t limit); /* MCL_*; 0: unwire */
int uvm_map_clean(vm_map *, vaddr_t start, vaddr_t end, int flags); /* PGO_* */
int uvm_map_settle(vm_map *, vaddr_t start, vaddr_t end);           /* what others see of it, too */

/* Show a range of one map in another one, at an address that is stored. */
int uvm_map_extract(vm_map *from, vaddr_t start, vsize_t, vm_map *to, vaddr_t *address, int flags);

/* Between the kernel's buffers and a map that need not be the current one. */
int uvm_io(vm_map *, uio *, int flags);

/* Address spaces. They are shared by reference. */
vmspace *uvmspace_alloc(vaddr_t minimum, vaddr_t maximum, bool topdown);
void uvmspace_init(vmspace *, struct pmap *, vaddr_t minimum, vaddr_t maximum, bool topdown);
void uvmspace_addref(vmspace *);
void uvmspace_free(vmspace *);
/*
 * A process that ends waits for no page of a file while others may wait for its memory: such a
 * fault is EDEADLK. If its last thread still has to look into shared files, it keeps no more from
 * here on than what others have, too, and then can wait for them.
 */
void uvmspace_keep_shared(vmspace *);
void uvmspace_share(proc *, proc *child);
vmspace *uvmspace_fork(vmspace *);
/* The thread's process goes on in another space; the references are the caller's. */
void uvmspace_switch(lwp *, vmspace *);
/* An empty one for a new program of the current thread. */
void uvmspace_exec(lwp *, vaddr_t start, vaddr_t end, bool topdown);
}

/* Hold a map's lock for a scope. */
class SCOPED_GUARD map_guard
{
public:
    explicit map_guard(vm_map *map) ACQUIRES(map->lock) : map_(map) { vm_map_lock(map); }
    ~map_guard() RELEASES() { vm_map_unlock(map_); }
    map_guard(const map_guard &) = delete;
    map_guard &operator=(const map_guard &) = delete;

private:
    vm_map *const map_;
};

class SCOPED_GUARD map_read_guard
{
public:
    explicit map_read_guard(vm_map *map) ACQUIRES_SHARED(map->lock) : map_(map)
    {
        vm_map_lock_read(map);
    }
    ~map_read_guard() RELEASES() { vm_map_unlock_read(map_); }
    map_read_guard(const map_read_guard &) = delete;
    map_read_guard &operator=(const map_read_guard &) = delete;

private:
    vm_map *const map_;
};

/* Hold the locks of an entry's amap and object for a scope, for writing. */
class entry_guard
{
public:
    explicit entry_guard(vm_map_entry *entry) : entry_(entry)
    {
        uvm_map_lock_entry(entry, RW_WRITER);
    }
    ~entry_guard() { uvm_map_unlock_entry(entry_); }
    entry_guard(const entry_guard &) = delete;
    entry_guard &operator=(const entry_guard &) = delete;

private:
    vm_map_entry *const entry_;
};

/* A reference to an address space, for a scope. Whoever looks the space up puts it here. */
class vmspace_guard
{
public:
    vmspace_guard() = default;
    ~vmspace_guard()
    {
        if (held_)
            uvmspace_free(held_);
    }
    vmspace_guard(const vmspace_guard &) = delete;
    vmspace_guard &operator=(const vmspace_guard &) = delete;

    vmspace **place() { return &held_; }
    operator vmspace *() const { return held_; }
    vmspace *operator->() const { return held_; }

private:
    vmspace *held_ = nullptr;
};

/* The part of a range that lies in the map; empty if it was turned around. */
void uvm_map_clamp_range(const vm_map *, vaddr_t *start, vaddr_t *end);
/* The entry that holds the address, or the next one; the header at the end. */
vm_map_entry *uvm_map_first_in_range(vm_map *map, vaddr_t) REQUIRES_SHARED(map->lock);

/* Records of entries, and one more at the end of a map; its size is left alone. */
vm_map_entry *uvm_mapent_alloc(int flags);           /* null only with UVM_FLAG_NOWAIT */
vm_map_entry *uvm_mapent_copy(const vm_map_entry *); /* without references of its own */
void uvm_mapent_free(vm_map_entry *);
void uvm_mapent_append(vm_map *map, vm_map_entry *) REQUIRES(map->lock);

/* The bounds of a map change only while nobody else knows it. */
inline vaddr_t vm_map_min(const vm_map *map)
{
    return read_unlocked(map->header.end);
}
inline vaddr_t vm_map_max(const vm_map *map)
{
    return read_unlocked(map->header.start);
}
inline vsize_t entry_size(const vm_map_entry *entry)
{
    return entry->end - entry->start;
}
inline bool VM_MAPENT_ISWIRED(const vm_map_entry *entry)
{
    return entry->wired_count != 0;
}
