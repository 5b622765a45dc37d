/*
 * The records of resource arenas, for their own sources and for whoever keeps an arena in
 * static memory.
 *
 * `vm_seglist` has a tag for every range, by address. A span's tag comes before the free
 * and busy ones that tile it; two free ones are never neighbours. Free tags are also on
 * the list for their size, busy ones in the hash table by their start.
 *
 * Changing this takes tags, and tags are memory, which comes from an arena. So each arena
 * keeps a few spare ones, and refills them before it starts.
 *
 * Locks: `vmem_list_lock`, `vm_lock`, `vmem_btag_lock`. `vmem_btag_refill_lock` is taken
 * with none of them held.
 */
#pragma once

#include "kern/alloc/pool.h"
#include "kern/alloc/vmem.h"
#include "kern/base/evcnt.h"

enum btag_type : int {
    BT_TYPE_SPAN = 1, /* imported */
    BT_TYPE_SPAN_STATIC = 2,
    BT_TYPE_FREE = 3,
    BT_TYPE_BUSY = 4,
};

struct vmem_btag {
    tailq_link<vmem_btag> bt_seglist;
    list_link<vmem_btag> bt_list; /* free list, hash bucket, or spare tags */
    vmem_addr_t bt_start;
    vmem_size_t bt_size;
    btag_type bt_type;
};

inline vmem_addr_t BT_END(const vmem_btag *bt)
{
    return bt->bt_start + bt->bt_size - 1;
}

using vmem_btag_list = list<vmem_btag, &vmem_btag::bt_list>;

inline constexpr unsigned VMEM_MAXORDER = 32;
inline constexpr unsigned VMEM_QCACHE_IDX_MAX = 16;
inline constexpr unsigned VMEM_NAME_MAX = 16;

struct vmem_qcache {
    pool_cache *qc_cache;
    vmem *qc_vmem;
    char qc_name[VMEM_NAME_MAX + 1];
};

struct vmem {
    kcondvar vm_cv; /* something was freed */
    kmutex vm_lock;
    unsigned vm_flags;
    union {
        vmem_import_t *vm_importfn;
        vmem_ximport_t *vm_ximportfn; /* with VM_XIMPORT */
    };
    vmem_release_t *vm_releasefn;
    unsigned vm_nfreetags GUARDED_BY(vm_lock);
    vmem_btag_list vm_freetags GUARDED_BY(vm_lock);
    vmem *vm_arg; /* the source */
    tailq<vmem_btag, &vmem_btag::bt_seglist> vm_seglist GUARDED_BY(vm_lock);
    vmem_btag_list vm_freelist[VMEM_MAXORDER] GUARDED_BY(vm_lock); /* list i: from 2^i quanta */
    unsigned vm_hashsize WRITES_GUARDED_BY(vm_lock);
    unsigned vm_hashmask GUARDED_BY(vm_lock);
    unsigned vm_nbusytag GUARDED_BY(vm_lock);
    unsigned vm_maxbusytag WRITES_GUARDED_BY(vm_lock); /* the highest of late */
    vmem_btag_list *vm_hashlist GUARDED_BY(vm_lock);
    vmem_btag_list vm_hash0 GUARDED_BY(vm_lock); /* the table until it grows */
    vmem_size_t vm_quantum_mask;
    unsigned vm_quantum_shift;
    vmem_size_t vm_size WRITES_GUARDED_BY(vm_lock);
    vmem_size_t vm_inuse WRITES_GUARDED_BY(vm_lock);
    char vm_name[VMEM_NAME_MAX + 1];
    list_link<vmem> vm_alllist;

    vmem_size_t vm_qcache_max; /* sizes up to this come from caches; 0: none */
    pool_allocator vm_qcache_allocator;
    vmem_qcache vm_qcache_store[VMEM_QCACHE_IDX_MAX];
    vmem_qcache *vm_qcache[VMEM_QCACHE_IDX_MAX]; /* entry i - 1 serves i quanta */
};

extern list<vmem, &vmem::vm_alllist> vmem_list;
extern kmutex vmem_list_lock;
extern vmem *kmem_va_meta_arena;
extern pool_of<vmem_btag> vmem_btag_pool;
extern "C" pool_allocator pool_allocator_vmem_meta;

/* Spare tags. */
inline constexpr unsigned BT_MAXFREE = 64; /* kept by an arena */
extern evcnt vmem_ev_static_bt_count, vmem_ev_static_bt_inuse;
void vmem_tags_init();
vmem_btag *bt_alloc(vmem *vm, unsigned flags) LETS_GO(vm->vm_lock);
void bt_free(vmem *vm, vmem_btag *) REQUIRES(vm->vm_lock);
void bt_freetrim(vmem *vm, unsigned limit) RELEASES(vm->vm_lock);
void bt_refill(vmem *vm) EXCLUDES(vm->vm_lock);

int vmem_add1(vmem *vm, vmem_addr_t, vmem_size_t, btag_type, unsigned flags) LETS_GO(vm->vm_lock);
vmem_btag_list *bt_hashhead(vmem *vm, vmem_addr_t) REQUIRES(vm->vm_lock);

/* Gives every arena the hash table that suits it; also runs by itself, from time to time. */
void vmem_rehash_arenas();
