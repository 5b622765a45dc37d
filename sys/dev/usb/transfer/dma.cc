/*
 * Gives out DMA memory and keeps what comes back on two free lists under one lock. A request of at
 * most 128 bytes, aligned to no more than that, gets a fragment of a shared block; a larger one
 * gets a block of its own. Both look in a free list first and have a block made only when nothing
 * fits. usb_freemem() tells the two kinds apart by UDMA_WHOLE, so that bit must be right before a
 * piece is handed out.
 */
#include "dev/usb/transfer/dma.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"

static constexpr std::size_t USB_MEM_SMALL = 128;
static constexpr std::size_t USB_MEM_BLOCK = 8192;

enum : unsigned { /* of blocks */
                  UDMA_WHOLE = 0x1,
                  UDMA_COHERENT = USBMALLOC_COHERENT,
};

namespace
{

/* Stands in the free memory itself. */
struct usb_frag_dma {
    usb_dma_block *ufd_block;
    std::uint32_t ufd_offs;
    usb_frag_dma *ufd_next;
};
static_assert(sizeof(usb_frag_dma) <= USB_MEM_SMALL);

} // namespace

/* Not held while a block is made: that sleeps. */
static constinit kmutex usb_blk_lock = {};
static constinit usb_dma_block *usb_blk_freelist GUARDED_BY(usb_blk_lock) = nullptr;
static constinit int usb_blk_nfree GUARDED_BY(usb_blk_lock) = 0;
static constinit usb_frag_dma *usb_frag_freelist GUARDED_BY(usb_blk_lock) = nullptr;

static void clear_dma_block(usb_dma_block *block)
{
    memset(block->kaddr, 0, block->size);
    bus_dmamap_sync(block->tag, block->map, 0, block->size, BUS_DMASYNC_PREREAD);
}

/* Takes back what was made, as far as it got. */
static void destroy_block(usb_dma_block *block)
{
    // Undoes the steps of create_block() in reverse; a field that is still zero marks a step that
    // was not reached.
    if (block->map)
        bus_dmamap_destroy(block->tag, block->map);
    if (block->kaddr)
        bus_dmamem_unmap(block->tag, block->kaddr, block->size);
    if (block->nsegs)
        bus_dmamem_free(block->tag, block->segs, block->nsegs);
    kmem_free_array(block->segs, block->nsegs_alloc);
    kmem_delete(block);
}

static int create_block(bus_dma_tag *tag, std::size_t size, std::size_t align, unsigned flags,
                        usb_dma_block **result)
{
    const int coherent = flags & USBMALLOC_COHERENT ? BUS_DMA_COHERENT : 0;
    auto *block = kmem_new<usb_dma_block>();
    block->tag = tag;
    block->size = size;
    block->align = align;
    // The other request flags must not get in: USBMALLOC_SEGMENTED has the value that means
    // UDMA_WHOLE in a block.
    block->flags = flags & UDMA_COHERENT;
    // Room for one segment per 8192 bytes, rounded up: 16384 bytes give (16384 + 8191) / 8192 = 2.
    block->nsegs_alloc =
        flags & USBMALLOC_SEGMENTED ? int((size + USB_MEM_BLOCK - 1) / USB_MEM_BLOCK) : 1;
    block->segs = kmem_zalloc_array<bus_dma_segment>(block->nsegs_alloc);

    void *address = nullptr;
    int error = bus_dmamem_alloc(tag, size, align, 0, block->segs, block->nsegs_alloc,
                                 &block->nsegs, BUS_DMA_WAITOK);
    if (!error)
        error = bus_dmamem_map(tag, block->segs, block->nsegs, size, &address, coherent);
    block->kaddr = static_cast<char *>(address);
    if (!error)
        error = bus_dmamap_create(tag, size, block->nsegs, size, 0, BUS_DMA_WAITOK, &block->map);
    if (!error)
        error = bus_dmamap_load(tag, block->map, block->kaddr, size, nullptr, BUS_DMA_WAITOK);
    if (error) {
        destroy_block(block);
        return error;
    }
    *result = block;
    return 0;
}

// Returns with the lock held, on failure too, but drops it around create_block(), so the free
// lists may have changed meanwhile. *result is written on success only.
static int usb_block_allocmem(bus_dma_tag *tag, std::size_t size, std::size_t align, unsigned flags,
                              usb_dma_block **result) LETS_GO(usb_blk_lock)
{
    KASSERT(mutex_owned(&usb_blk_lock));
    KASSERT(size != 0);

    // First fit: a larger or more strictly aligned block will do. One of several segments goes
    // only to those who allow it.
    for (usb_dma_block **at = &usb_blk_freelist; *at; at = &(*at)->next) {
        usb_dma_block *block = *at;
        if ((block->nsegs == 1 || (flags & USBMALLOC_SEGMENTED)) && block->tag == tag &&
            block->size >= size && block->align >= align &&
            (block->flags & UDMA_COHERENT) == (flags & USBMALLOC_COHERENT)) {
            *at = block->next;
            usb_blk_nfree--;
            if (flags & USBMALLOC_ZEROED)
                clear_dma_block(block);
            *result = block;
            return 0;
        }
    }

    mutex_exit(&usb_blk_lock);
    int error = create_block(tag, size, align, flags, result);
    if (!error && (flags & USBMALLOC_ZEROED))
        clear_dma_block(*result);
    mutex_enter(&usb_blk_lock);
    return error;
}

static void free_fragment(usb_dma_block *block, std::uint32_t offset) REQUIRES(usb_blk_lock)
{
    auto *fragment = reinterpret_cast<usb_frag_dma *>(block->kaddr + offset);
    fragment->ufd_block = block;
    fragment->ufd_offs = offset;
    fragment->ufd_next = usb_frag_freelist;
    usb_frag_freelist = fragment;
}

// Size and alignment need no test: each fragment has 128 bytes and starts at a multiple of 128 in
// a block aligned to at least that.
static usb_frag_dma *take_fragment(const bus_dma_tag *tag, unsigned coherent) REQUIRES(usb_blk_lock)
{
    for (usb_frag_dma **at = &usb_frag_freelist; *at; at = &(*at)->ufd_next) {
        usb_frag_dma *fragment = *at;
        if (fragment->ufd_block->tag == tag &&
            (fragment->ufd_block->flags & UDMA_COHERENT) == coherent) {
            *at = fragment->ufd_next;
            return fragment;
        }
    }
    return nullptr;
}

static int allocate_fragment(bus_dma_tag *tag, std::size_t size, unsigned flags, usb_dma *dma)
    LETS_GO(usb_blk_lock)
{
    const unsigned coherent = flags & USBMALLOC_COHERENT;
    usb_frag_dma *fragment;
    // The second look succeeds, as the lock is held from the return of usb_block_allocmem()
    // through the cutting into 8192 / 128 = 64 fragments.
    while (!(fragment = take_fragment(tag, coherent))) {
        usb_dma_block *block;
        // Zeroing the block would be wasted, as list records are written into it next; the piece
        // taken is cleared below.
        if (int error = usb_block_allocmem(tag, USB_MEM_BLOCK, USB_MEM_SMALL,
                                           flags & ~USBMALLOC_ZEROED, &block))
            return error;
        // A block from the free list still has this bit from its earlier use. Left set, it would
        // make usb_freemem() put back the whole block while other fragments of it are in use.
        block->flags &= ~UDMA_WHOLE;
        for (std::uint32_t offset = 0; offset < USB_MEM_BLOCK; offset += USB_MEM_SMALL)
            free_fragment(block, offset);
    }
    dma->udma_block = fragment->ufd_block;
    dma->udma_offs = fragment->ufd_offs;
    if (flags & USBMALLOC_ZEROED) {
        // This wipes the list record too, so the block and offset had to be read before.
        memset(fragment, 0, size);
        usb_syncmem(dma, 0, size, BUS_DMASYNC_PREREAD);
    }
    return 0;
}

// 100 bytes aligned to 256 get a whole block, since a fragment promises only 128; 9000 bytes
// become 16384. On failure *dma is left as it was.
int usb_allocmem(bus_dma_tag *tag, std::size_t size, std::size_t align, unsigned flags,
                 usb_dma *dma)
{
    mutex_guard guard(usb_blk_lock);
    if (size <= USB_MEM_SMALL && align <= USB_MEM_SMALL)
        return allocate_fragment(tag, size, flags, dma);

    size = round_up(size, USB_MEM_BLOCK);
    if (int error = usb_block_allocmem(tag, size, align, flags, &dma->udma_block))
        return error;
    dma->udma_block->flags |= UDMA_WHOLE;
    dma->udma_offs = 0;
    return 0;
}

void usb_freemem(usb_dma *dma)
{
    usb_dma_block *block = dma->udma_block;
    mutex_guard guard(usb_blk_lock);
    if (!(block->flags & UDMA_WHOLE)) {
        free_fragment(block, dma->udma_offs);
        return;
    }
    // Whole blocks can be cut up later, but fragments are never joined again: a block once cut
    // stays cut.
    block->next = usb_blk_freelist;
    usb_blk_freelist = block;
    usb_blk_nfree++;
}

// With two segments of 8192 bytes, offset 10000 lies 1808 bytes into the second. The address holds
// for the device only up to the end of that segment.
bus_addr_t usb_dmaaddr(const usb_dma *dma, std::size_t offset)
{
    const usb_dma_block *block = dma->udma_block;
    offset += dma->udma_offs;
    KASSERTMSG(offset < block->size, "offset %d vs %zu", int(offset), block->size);
    const bus_dma_segment *segment = block->segs;
    for (int left = block->nsegs; offset >= segment->ds_len; segment++) {
        KASSERT(--left > 0);
        offset -= segment->ds_len;
    }
    return segment->ds_addr + offset;
}

void usb_syncmem(const usb_dma *dma, std::size_t offset, std::size_t length, int ops)
{
    const usb_dma_block *block = dma->udma_block;
    bus_dmamap_sync(block->tag, block->map, dma->udma_offs + offset, length, ops);
}
