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

extern "C" {
extern vmem *kmem_arena;
extern vmem *kmem_va_arena;
extern vmem *kmem_meta_arena;

vmem *vmem_create(const char *name, vmem_addr_t base, vmem_size_t size, vmem_size_t quantum,
                  vmem_import_t *, vmem_release_t *, vmem *source, vmem_size_t qcache_max,
                  unsigned flags, int ipl);
vmem *vmem_xcreate(const char *name, vmem_addr_t base, vmem_size_t size, vmem_size_t quantum,
                   vmem_ximport_t *, vmem_release_t *, vmem *source, vmem_size_t qcache_max,
                   unsigned flags, int ipl);
vmem *vmem_init(vmem *, const char *name, vmem_addr_t base, vmem_size_t size, vmem_size_t quantum,
                vmem_import_t *, vmem_release_t *, vmem *source, vmem_size_t qcache_max,
                unsigned flags, int ipl);
void vmem_destroy(vmem *);
int vmem_add(vmem *, vmem_addr_t, vmem_size_t, unsigned flags);
int vmem_alloc(vmem *, vmem_size_t, unsigned flags, vmem_addr_t *);
int vmem_xalloc(vmem *, vmem_size_t, vmem_size_t align, vmem_size_t phase, vmem_size_t nocross,
                vmem_addr_t minaddr, vmem_addr_t maxaddr, unsigned flags, vmem_addr_t *);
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
