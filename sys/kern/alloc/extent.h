/*
 * Extent maps: which parts of a range of numbers are taken. For bus addresses, I/O ports and
 * the like, where users also claim ranges that they name themselves.
 *
 * The map lists the taken regions, by address and never overlapping; all else is free.
 * Neighbours are merged, so a region may hold several allocations, and any part of one can
 * be freed. An early extent has no lock and nobody waits for it.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include <cstddef>

enum : int {
    EX_NOWAIT = 0x0,
    EX_WAITOK = 0x1,     /* may sleep for memory */
    EX_FAST = 0x2,       /* the first fit instead of the tightest */
    EX_CATCH = 0x4,      /* signals end a sleep */
    EX_NOCOALESCE = 0x8, /* creation: regions are neither merged nor split */
    EX_MALLOCOK = 0x10,  /* when the extent's own descriptors run out, take others */
    EX_WAITSPACE = 0x20, /* sleep until the space is free */
    EX_BOUNDZERO = 0x40, /* boundaries count from 0, not from the start of the extent */
    EX_EARLY = 0x80,     /* creation: before there are locks */
};

enum : int {
    EXF_FIXED = 0x1, /* descriptors stand in memory of the creator */
    EXF_NOCOALESCE = 0x2,
    EXF_EARLY = 0x4,
};

struct extent_region {
    list_link<extent_region> er_link;
    unsigned long er_start;
    unsigned long er_end; /* the last address */
    int er_flags;
};

struct extent {
    const char *ex_name;
    kmutex ex_lock;
    kcondvar ex_cv; /* space or a descriptor was freed */
    list<extent_region, &extent_region::er_link> ex_regions GUARDED_BY(ex_lock);
    unsigned long ex_start;
    unsigned long ex_end; /* the last address */
    int ex_flags;
    bool ex_flwanted GUARDED_BY(ex_lock); /* somebody waits for a descriptor */
};

/* At the start of memory that the creator provides; the descriptors follow. */
struct extent_fixed {
    extent fex_extent;
    list<extent_region, &extent_region::er_link> fex_freelist GUARDED_BY(fex_extent.ex_lock);
    void *fex_storage;
    std::size_t fex_storagesize;
};

inline constexpr std::size_t EXTENT_DESCRIPTOR_SIZE = (sizeof(extent_region) + 7) & ~7;

/* How much memory an extent takes that shall have room for so many regions. */
constexpr std::size_t EXTENT_FIXED_STORAGE_SIZE(std::size_t regions)
{
    return sizeof(extent_fixed) + regions * EXTENT_DESCRIPTOR_SIZE;
}

static_assert(sizeof(extent) == 44 && sizeof(extent_fixed) == 56 && EXTENT_DESCRIPTOR_SIZE == 24);

struct extent_request {
    unsigned long size;
    unsigned long alignment = 1;
    unsigned long skew = 0;     /* how far above a multiple of the alignment */
    unsigned long boundary = 0; /* none of its multiples is crossed; 0: all may be */
    unsigned long substart = 0;
    unsigned long subend = 0; /* the last address */
};

extern "C" {
void extent_init();

extent *extent_create(const char *name, unsigned long start, unsigned long end, void *storage,
                      std::size_t storagesize, int flags);
void extent_destroy(extent *);

/* Exactly this range. EAGAIN: it is taken. ENOMEM: no descriptor. */
int extent_alloc_region(extent *, unsigned long start, unsigned long size, int flags);

/* A free range as it was asked for, within [substart, subend]. */
int extent_alloc_subregion(extent *, const extent_request &, int flags, unsigned long *result);
int extent_free(extent *, unsigned long start, unsigned long size, int flags);
void extent_print(extent *);
}

/* The same anywhere in the extent. */
inline int extent_alloc(extent *ex, extent_request request, int flags, unsigned long *result)
{
    request.substart = ex->ex_start;
    request.subend = ex->ex_end;
    return extent_alloc_subregion(ex, request, flags, result);
}
