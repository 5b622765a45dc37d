/*
 * Resource arenas hand out ranges of numbers: kernel addresses above all, but also swap
 * slots or offsets of per-CPU storage.
 *
 * An arena consists of spans, its own or imported from a source when it runs dry. Each
 * span is tiled by free and busy ranges, described by boundary tags. Small sizes may go
 * through quantum caches, which are pool caches of ranges.
 */
#pragma once

#include "abi/types.h"
#include "machine/ipl.h"

struct vmem;

using vmem_addr_t = std::uintptr_t;
using vmem_size_t = std::size_t;

/* Exactly one of VM_SLEEP and VM_NOSLEEP, and one of the two strategies, are given. */
enum : unsigned {
    VM_SLEEP = 0x1,
    VM_NOSLEEP = 0x2,
    VM_INSTANTFIT = 0x1000, /* the first block of the first list whose blocks all fit */
    VM_BESTFIT = 0x2000,
    VM_BOOTSTRAP = 0x10000,
    VM_POPULATING = 0x40000,
    VM_LARGEIMPORT = 0x80000,
    VM_XIMPORT = 0x100000,

    VMEM_ALLOC = 1, /* what vmem_size() counts */
    VMEM_FREE = 2,
};

inline constexpr vmem_addr_t VMEM_ADDR_MIN = 0;
inline constexpr vmem_addr_t VMEM_ADDR_MAX = ~vmem_addr_t{0};

using vmem_import_t = int(vmem *source, vmem_size_t size, unsigned flags, vmem_addr_t *);
using vmem_ximport_t = int(vmem *source, vmem_size_t size, vmem_size_t *got, unsigned flags,
                           vmem_addr_t *);
using vmem_release_t = void(vmem *source, vmem_addr_t, vmem_size_t);
using vmem_printer = void (*)(const char *format, ...);

struct vmem_setup {
    const char *name;
    vmem_addr_t base = 0;
    vmem_size_t size = 0; /* of the first span; 0: there is none yet */
    vmem_size_t quantum;  /* a power of two that all sizes are rounded up to */
    vmem_import_t *importfn = nullptr;
    vmem_release_t *releasefn = nullptr;
    vmem *source = nullptr; /* the argument of both */
    vmem_size_t qcache_max = 0;
    unsigned flags;
    int ipl = IPL_NONE;
};

/* Where a range may lie. */
struct vmem_place {
    vmem_size_t align = 0; /* a power of two; 0: any quantum */
    vmem_size_t phase = 0; /* how far behind a multiple of it */
    vmem_size_t nocross = 0;
    vmem_addr_t minaddr = VMEM_ADDR_MIN;
    vmem_addr_t maxaddr = VMEM_ADDR_MAX;
};

extern "C" {
extern vmem *kmem_arena;
extern vmem *kmem_va_arena;
extern vmem *kmem_meta_arena;

vmem *vmem_create(const vmem_setup &);
vmem *vmem_xcreate(const vmem_setup &, vmem_ximport_t *); /* imports may bring more than asked */
vmem *vmem_init(vmem *store, const vmem_setup &);
void vmem_destroy(vmem *);
int vmem_add(vmem *, vmem_addr_t, vmem_size_t, unsigned flags);
int vmem_alloc(vmem *, vmem_size_t, unsigned flags, vmem_addr_t *);
int vmem_xalloc(vmem *, vmem_size_t, const vmem_place &, unsigned flags, vmem_addr_t *);
void vmem_free(vmem *, vmem_addr_t, vmem_size_t);
void vmem_xfree(vmem *, vmem_addr_t, vmem_size_t);
void vmem_xfreeall(vmem *);
vmem_size_t vmem_size(vmem *, int typemask);
vmem_size_t vmem_roundup_size(vmem *, vmem_size_t);
void vmem_subsystem_init(vmem *kmem);
void vmem_rehash_start();

/* For the debugger. */
void vmem_print(vmem *, const char *modifiers, vmem_printer);
void vmem_printall(const char *modifiers, vmem_printer);
void vmem_whatis(vmem_addr_t, vmem_printer);
}
