/*
 * Memory that devices reach by themselves, on a processor whose caches know nothing of them.
 *
 * Physical memory is where the bus sees it. A tag may still say that its devices reach only a
 * part of it: a buffer beyond goes through a bounce buffer, which sync() copies to and from.
 */
#pragma once

#include "machine/bus_dma.h"

enum : int {
    _BUS_DMAMAP_COHERENT = 0x10000, /* in `_dm_flags`: the caches need no care */
};

/* What a map has beside it when its buffers may have to bounce. */
enum : unsigned {
    _BUS_DMA_MIGHT_NEED_BOUNCE = 0x1,
    _BUS_DMA_HAS_BOUNCE = 0x2,
    _BUS_DMA_IS_BOUNCING = 0x4,
};

enum bus_dma_buftype : int {
    _BUS_DMA_BUFTYPE_INVALID = 0,
    _BUS_DMA_BUFTYPE_LINEAR = 1,
    _BUS_DMA_BUFTYPE_MBUF = 2,
    _BUS_DMA_BUFTYPE_UIO = 3,
    _BUS_DMA_BUFTYPE_RAW = 4,
};

struct bus_dma_cookie {
    unsigned id_flags;
    void *id_origbuf;
    bus_size_t id_origbuflen;
    bus_dma_buftype id_buftype;
    void *id_bouncebuf;
    bus_size_t id_bouncebuflen;
    int id_nbouncesegs;
    bus_dma_segment id_bouncesegs[];
};

extern "C" {
int _bus_dmamap_create(bus_dma_tag *, bus_size_t size, int nsegments, bus_size_t maxsegsz,
                       bus_size_t boundary, int flags, bus_dmamap **);
void _bus_dmamap_destroy(bus_dma_tag *, bus_dmamap *);
int _bus_dmamap_load(bus_dma_tag *, bus_dmamap *, void *, bus_size_t, proc *, int flags);
int _bus_dmamap_load_mbuf(bus_dma_tag *, bus_dmamap *, mbuf *, int flags);
int _bus_dmamap_load_uio(bus_dma_tag *, bus_dmamap *, uio *, int flags);
int _bus_dmamap_load_raw(bus_dma_tag *, bus_dmamap *, bus_dma_segment *, int nsegs, bus_size_t,
                         int flags);
void _bus_dmamap_unload(bus_dma_tag *, bus_dmamap *);
void _bus_dmamap_sync(bus_dma_tag *, bus_dmamap *, bus_addr_t offset, bus_size_t, int ops);

int _bus_dmamem_alloc(bus_dma_tag *, bus_size_t size, bus_size_t alignment, bus_size_t boundary,
                      bus_dma_segment *, int nsegs, int *rsegs, int flags);
void _bus_dmamem_free(bus_dma_tag *, bus_dma_segment *, int nsegs);
int _bus_dmamem_map(bus_dma_tag *, bus_dma_segment *, int nsegs, std::size_t, void **, int flags);
void _bus_dmamem_unmap(bus_dma_tag *, void *, std::size_t);
std::int64_t _bus_dmamem_mmap(bus_dma_tag *, bus_dma_segment *, int nsegs, off_t, int protection,
                              int flags);

int _bus_dmatag_subregion(bus_dma_tag *, bus_addr_t min, bus_addr_t max, bus_dma_tag **, int flags);
void _bus_dmatag_destroy(bus_dma_tag *);
}

/* Nothing of the memory stays in the caches. */
void bus_dma_flush_caches(vaddr_t, vsize_t);

/* The operations for a bus that sees all of memory as it stands. */
inline constexpr bus_dma_tag mips_bus_dma_operations = {
    ._dmamap_create = _bus_dmamap_create,
    ._dmamap_destroy = _bus_dmamap_destroy,
    ._dmamap_load = _bus_dmamap_load,
    ._dmamap_load_mbuf = _bus_dmamap_load_mbuf,
    ._dmamap_load_uio = _bus_dmamap_load_uio,
    ._dmamap_load_raw = _bus_dmamap_load_raw,
    ._dmamap_unload = _bus_dmamap_unload,
    ._dmamap_sync = _bus_dmamap_sync,
    ._dmamem_alloc = _bus_dmamem_alloc,
    ._dmamem_free = _bus_dmamem_free,
    ._dmamem_map = _bus_dmamem_map,
    ._dmamem_unmap = _bus_dmamem_unmap,
    ._dmamem_mmap = _bus_dmamem_mmap,
    ._dmatag_subregion = _bus_dmatag_subregion,
    ._dmatag_destroy = _bus_dmatag_destroy,
};
