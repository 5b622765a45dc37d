/*
 * Memory that devices read and write by themselves.
 *
 * A driver creates a map for the largest transfer it will make, once; then, for each transfer,
 * loads a buffer into it, tells the device the segments, and unloads it. Around every transfer
 * bus_dmamap_sync() keeps the caches and the device's view in step: PRE before the device is
 * started, POST after it has finished, each for the range that it touches.
 *
 * Memory for descriptors that both sides use all the time comes from bus_dmamem_alloc().
 * A map belongs to one driver, which takes care that nobody else uses it meanwhile.
 */
#pragma once

#include "abi/types.h"
#include "machine/bus_space.h"

struct bus_dma_tag;
struct bus_dma_cookie;
struct mbuf;
struct proc;
struct uio;
struct vmspace;

struct bus_dma_segment {
    bus_addr_t ds_addr; /* as the device sees it */
    bus_size_t ds_len;
    vaddr_t _ds_vaddr; /* for the caches */
};

struct bus_dmamap {
    bus_size_t _dm_size;
    int _dm_segcnt;
    bus_size_t _dm_maxmaxsegsz;
    bus_size_t _dm_boundary;
    bus_addr_t _dm_bounce_thresh;
    int _dm_flags;
    vmspace *_dm_vmspace; /* of the loaded buffer */
    bus_dma_cookie *_dm_cookie;

    bus_size_t dm_maxsegsz; /* a driver may lower it before it loads */
    bus_size_t dm_mapsize;  /* loaded bytes; 0: nothing */
    int dm_nsegs;
    bus_dma_segment dm_segs[]; /* as many as _dm_segcnt */
};

enum : int {
    BUS_DMA_WAITOK = 0,
    BUS_DMA_NOWAIT = 0x1,
    BUS_DMA_ALLOCNOW = 0x2,
    BUS_DMA_COHERENT = 0x4, /* uncached, where that is possible */
    BUS_DMA_STREAMING = 0x8,
    BUS_DMA_READ = 0x100, /* from the device only */
    BUS_DMA_WRITE = 0x200,
    BUS_DMA_PREFETCHABLE = 0x800,

    BUS_DMASYNC_PREREAD = 1, /* the device is going to write memory */
    BUS_DMASYNC_POSTREAD = 2,
    BUS_DMASYNC_PREWRITE = 4, /* the device is going to read it */
    BUS_DMASYNC_POSTWRITE = 8,
};

struct bus_dma_tag {
    void *_cookie;
    bus_addr_t _wbase; /* where the device sees the lowest physical address */
    int _refcount;
    bus_addr_t _bounce_thresh;
    bus_addr_t _bounce_alloc_lo;
    bus_addr_t _bounce_alloc_hi;
    int (*_may_bounce)(bus_dma_tag *, bus_dmamap *, int flags, int *cookieflags);

    int (*_dmamap_create)(bus_dma_tag *, bus_size_t size, int nsegments, bus_size_t maxsegsz,
                          bus_size_t boundary, int flags, bus_dmamap **);
    void (*_dmamap_destroy)(bus_dma_tag *, bus_dmamap *);
    int (*_dmamap_load)(bus_dma_tag *, bus_dmamap *, void *, bus_size_t, proc *, int flags);
    int (*_dmamap_load_mbuf)(bus_dma_tag *, bus_dmamap *, mbuf *, int flags);
    int (*_dmamap_load_uio)(bus_dma_tag *, bus_dmamap *, uio *, int flags);
    int (*_dmamap_load_raw)(bus_dma_tag *, bus_dmamap *, bus_dma_segment *, int nsegs, bus_size_t,
                            int flags);
    void (*_dmamap_unload)(bus_dma_tag *, bus_dmamap *);
    void (*_dmamap_sync)(bus_dma_tag *, bus_dmamap *, bus_addr_t offset, bus_size_t, int ops);

    int (*_dmamem_alloc)(bus_dma_tag *, bus_size_t size, bus_size_t alignment, bus_size_t boundary,
                         bus_dma_segment *, int nsegs, int *rsegs, int flags);
    void (*_dmamem_free)(bus_dma_tag *, bus_dma_segment *, int nsegs);
    int (*_dmamem_map)(bus_dma_tag *, bus_dma_segment *, int nsegs, std::size_t, void **,
                       int flags);
    void (*_dmamem_unmap)(bus_dma_tag *, void *, std::size_t);
    std::int64_t (*_dmamem_mmap)(bus_dma_tag *, bus_dma_segment *, int nsegs, off_t, int protection,
                                 int flags);

    int (*_dmatag_subregion)(bus_dma_tag *, bus_addr_t min, bus_addr_t max, bus_dma_tag **,
                             int flags);
    void (*_dmatag_destroy)(bus_dma_tag *);
};

inline int bus_dmamap_create(bus_dma_tag *t, bus_size_t size, int nsegments, bus_size_t maxsegsz,
                             bus_size_t boundary, int flags, bus_dmamap **map)
{
    return t->_dmamap_create(t, size, nsegments, maxsegsz, boundary, flags, map);
}
inline void bus_dmamap_destroy(bus_dma_tag *t, bus_dmamap *map)
{
    t->_dmamap_destroy(t, map);
}
/* A null process: a buffer of the kernel. EFBIG: more segments than the map has. */
inline int bus_dmamap_load(bus_dma_tag *t, bus_dmamap *map, void *buffer, bus_size_t length,
                           proc *p, int flags)
{
    return t->_dmamap_load(t, map, buffer, length, p, flags);
}
/* The same for a packet, and for what a uio describes. */
inline int bus_dmamap_load_mbuf(bus_dma_tag *t, bus_dmamap *map, mbuf *packet, int flags)
{
    return t->_dmamap_load_mbuf(t, map, packet, flags);
}
inline int bus_dmamap_load_uio(bus_dma_tag *t, bus_dmamap *map, uio *uio, int flags)
{
    return t->_dmamap_load_uio(t, map, uio, flags);
}
inline void bus_dmamap_unload(bus_dma_tag *t, bus_dmamap *map)
{
    t->_dmamap_unload(t, map);
}
inline void bus_dmamap_sync(bus_dma_tag *t, bus_dmamap *map, bus_addr_t offset, bus_size_t length,
                            int ops)
{
    t->_dmamap_sync(t, map, offset, length, ops);
}

inline int bus_dmamem_alloc(bus_dma_tag *t, bus_size_t size, bus_size_t alignment,
                            bus_size_t boundary, bus_dma_segment *segs, int nsegs, int *rsegs,
                            int flags)
{
    return t->_dmamem_alloc(t, size, alignment, boundary, segs, nsegs, rsegs, flags);
}
inline void bus_dmamem_free(bus_dma_tag *t, bus_dma_segment *segs, int nsegs)
{
    t->_dmamem_free(t, segs, nsegs);
}
inline int bus_dmamem_map(bus_dma_tag *t, bus_dma_segment *segs, int nsegs, std::size_t size,
                          void **address, int flags)
{
    return t->_dmamem_map(t, segs, nsegs, size, address, flags);
}
inline void bus_dmamem_unmap(bus_dma_tag *t, void *address, std::size_t size)
{
    t->_dmamem_unmap(t, address, size);
}

/* A tag for the bus's memory between two addresses; it may be the same one. */
inline int bus_dmatag_subregion(bus_dma_tag *t, bus_addr_t min, bus_addr_t max,
                                bus_dma_tag **result, int flags)
{
    return t->_dmatag_subregion(t, min, max, result, flags);
}
