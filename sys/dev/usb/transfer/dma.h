/*
 * Memory that USB host controllers reach: for their descriptors, and for the data of transfers.
 *
 * Small pieces are cut out of blocks. What is freed is kept for the next one who asks, so that
 * the common case neither allocates nor maps anything. Threads only; allocating may sleep.
 */
#pragma once

#include "machine/bus_dma.h"
#include <cstddef>

struct usb_dma_block {
    bus_dma_tag *tag;
    bus_dmamap *map;
    char *kaddr;
    bus_dma_segment *segs;
    int nsegs;
    int nsegs_alloc;
    std::size_t size;
    std::size_t align;
    unsigned flags;
    usb_dma_block *next; /* free */
};

/* A piece of such memory. */
struct usb_dma {
    usb_dma_block *udma_block;
    std::uint32_t udma_offs;

    void *address(std::size_t offset = 0) const { return udma_block->kaddr + udma_offs + offset; }
};

enum : unsigned {
    USBMALLOC_SEGMENTED = 0x1, /* may lie in several pieces, as the device sees it */
    USBMALLOC_COHERENT = 0x2,  /* both sides use it all the time */
    USBMALLOC_ZEROED = 0x4,
};

extern "C" {
/* 0, or the error of the bus's DMA layer. */
int usb_allocmem(bus_dma_tag *, std::size_t size, std::size_t align, unsigned flags, usb_dma *);
void usb_freemem(usb_dma *);
bus_addr_t usb_dmaaddr(const usb_dma *, std::size_t offset);
void usb_syncmem(const usb_dma *, std::size_t offset, std::size_t length, int ops);
}
