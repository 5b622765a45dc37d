/* Keeping the caches, and bounce buffers, in step with what devices read and write. */
#include "arch/mips/bus/dma.h"
#include "arch/mips/bus/dma_events.h"
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/mmu/cache.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

// Makes memory agree between processor and device around each transfer. _bus_dmamap_sync checks
// the range, copies into the bounce buffer before the device reads, drains the write buffer, has
// sync_caches work through the map's segments, and copies back after the device has written.
// copy_bounce picks the way of copying from the type that the load recorded, so a bouncing map
// must still be loaded and its original buffer still be there. The counters are shared with the
// functions that create, load and destroy maps.
constinit bus_dma_events dma_events = {};

// The counters need no constructor and may count before this runs; here they only get their names.
// The list itself is gone on return, but the counters and the names it points to are static.
void bus_dma_attach_events()
{
    const struct {
        evcnt *event;
        const char *name;
    } all[] = {
        {&dma_events.creates, "creates"},
        {&dma_events.bounced_creates, "bounced creates"},
        {&dma_events.loads, "loads"},
        {&dma_events.bounced_loads, "bounced loads"},
        {&dma_events.read_bounces, "read bounces"},
        {&dma_events.write_bounces, "write bounces"},
        {&dma_events.unloads, "unloads"},
        {&dma_events.bounced_unloads, "bounced unloads"},
        {&dma_events.destroys, "destroys"},
        {&dma_events.bounced_destroys, "bounced destroys"},
    };
    for (const auto &e : all)
        evcnt_attach_dynamic_nozero(e.event, EVCNT_TYPE_MISC, nullptr, "busdma", e.name);
}

/* Between the bounce buffer and the pieces of a uio, which stays as it is. */
static void copy_uio(const uio *uio, char *bounce, bus_size_t offset, bus_size_t length,
                     bool to_bounce)
{
    for (int i = 0; i < uio->uio_iovcnt && length > 0; i++) {
        const iovec &piece = uio->uio_iov[i];
        // Pieces wholly before the offset are passed over: with pieces of 100 and 200 bytes and
        // offset 150, the first is skipped and copying starts 50 bytes into the second. Empty
        // pieces go the same way.
        if (offset >= piece.iov_len) {
            offset -= piece.iov_len;
            continue;
        }
        const std::size_t count = min<bus_size_t>(piece.iov_len - offset, length);
        const user_ptr<char> address = piece.iov_base.as<char>() + offset;
        // Copying from a process can be long, so others get a chance to run before each piece.
        if (uio->uio_vmspace != proc0.p_vmspace)
            preempt_point();
        const int error = to_bounce ? copyin_vmspace(uio->uio_vmspace, address, bounce, count)
                                    : copyout_vmspace(uio->uio_vmspace, bounce, address, count);
        if (error)
            return;
        bounce += count;
        length -= count;
        // Only the first piece copied starts in its middle.
        offset = 0;
    }
}

static void copy_bounce(const bus_dma_cookie *cookie, bus_size_t offset, bus_size_t length,
                        bool to_bounce)
{
    // The bounce buffer mirrors the original byte for byte, so one offset serves for both, however
    // many pieces the original has.
    char *bounce = static_cast<char *>(cookie->id_bouncebuf) + offset;
    switch (cookie->id_buftype) {
    case _BUS_DMA_BUFTYPE_LINEAR: {
        char *buffer = static_cast<char *>(cookie->id_origbuf) + offset;
        memcpy(to_bounce ? bounce : buffer, to_bounce ? buffer : bounce, length);
        return;
    }
    case _BUS_DMA_BUFTYPE_MBUF: {
        auto *m = static_cast<mbuf *>(cookie->id_origbuf);
        if (to_bounce)
            m_copydata(m, int(offset), int(length), bounce);
        else
            m_copyback(m, int(offset), int(length), bounce);
        return;
    }
    case _BUS_DMA_BUFTYPE_UIO:
        copy_uio(static_cast<const uio *>(cookie->id_origbuf), bounce, offset, length, to_bounce);
        return;
    // Unloading leaves this type behind, so arriving here means that the map's cookie describes no
    // buffer.
    case _BUS_DMA_BUFTYPE_INVALID:
        panic("_bus_dmamap_sync: _BUS_DMA_BUFTYPE_INVALID");
    // Raw segments are never bounced by their load, so there is no original to copy.
    case _BUS_DMA_BUFTYPE_RAW:
        panic("_bus_dmamap_sync: _BUS_DMA_BUFTYPE_RAW");
    }
    panic("_bus_dmamap_sync: unknown buffer type %d\n", cookie->id_buftype);
}

/*
 * Both levels of caches, the primary one first. Without a second level its operations are null.
 */
static void writeback(vaddr_t va, vsize_t size)
{
    // What the primary cache writes back may land in the secondary one, which must therefore
    // follow, or the data would stop there short of memory.
    mips_cache_ops.pdcache_wb_range(va, size);
    if (mips_cache_ops.sdcache_wb_range)
        mips_cache_ops.sdcache_wb_range(va, size);
}

// Writes back and then drops the lines, so that neither stale nor dirty data is left. Also used on
// pages that are about to be mapped uncached.
void bus_dma_flush_caches(vaddr_t va, vsize_t size)
{
    mips_cache_ops.pdcache_wbinv_range(va, size);
    if (mips_cache_ops.sdcache_wbinv_range)
        mips_cache_ops.sdcache_wbinv_range(va, size);
}

// Works by position in the cache instead of by address, for segments that have no virtual address
// to look up.
static void writeback_invalidate_index(vaddr_t va, vsize_t size)
{
    mips_cache_ops.pdcache_wbinv_range_index(va, size);
    if (mips_cache_ops.sdcache_wbinv_range_index)
        mips_cache_ops.sdcache_wbinv_range_index(va, size);
}

/* Lines that lie in the range only in part hold somebody else's data, too. */
static void invalidate_range(vaddr_t va, vsize_t size)
{
    const vsize_t mask = mips_cache_info.mci_dcache_align_mask;
    const vsize_t line = mips_cache_info.mci_dcache_align;
    // With lines of 32 bytes, va 0x1010 and size 0x58, the line at 0x1000 is flushed, leaving va
    // 0x1020 and size 0x48. The tail of 8 bytes has the line at 0x1060 flushed, and 0x1020 to
    // 0x1060 is just invalidated.
    if (const vsize_t start = va & mask) {
        bus_dma_flush_caches(va & ~mask, line);
        const vsize_t rest = line - start;
        // The range ends within its first line, which is done. Going on would take more from the
        // unsigned size than it has.
        if (size <= rest)
            return;
        va += rest;
        size -= rest;
    }
    if (const vsize_t end = size & mask) {
        size -= end;
        bus_dma_flush_caches(va + size, line);
    }
    if (size == 0)
        return;
    // Only whole lines are left. Their contents may be thrown away unwritten, since the device is
    // about to replace them.
    mips_cache_ops.pdcache_inv_range(va, size);
    if (mips_cache_ops.sdcache_inv_range)
        mips_cache_ops.sdcache_inv_range(va, size);
}

// Nothing here stops at the last segment; the caller has made sure that offset and length lie
// within dm_mapsize.
static void sync_caches(const bus_dmamap *map, bus_addr_t offset, bus_size_t length, int ops)
{
    for (const bus_dma_segment *ds = map->dm_segs; length > 0; ds++) {
        if (offset >= ds->ds_len) {
            offset -= ds->ds_len;
            continue;
        }
        const vsize_t size = vsize_t(min(ds->ds_len - offset, length));
        const vaddr_t va = ds->_ds_vaddr + vaddr_t(offset);
        // The comparisons are for equality, so a sync for reading and writing at once matches
        // neither and gets the full flush, which covers both.
        if (ds->_ds_vaddr == 0)
            writeback_invalidate_index(va, size);
        else if (ops == BUS_DMASYNC_PREWRITE)
            writeback(va, size);
        else if (ops == BUS_DMASYNC_PREREAD)
            invalidate_range(va, size);
        else
            bus_dma_flush_caches(va, size);
        offset = 0;
        length -= size;
    }
}

void _bus_dmamap_sync(bus_dma_tag *, bus_dmamap *map, bus_addr_t offset, bus_size_t length, int ops)
{
    constexpr int PRE = BUS_DMASYNC_PREREAD | BUS_DMASYNC_PREWRITE;
    constexpr int POST = BUS_DMASYNC_POSTREAD | BUS_DMASYNC_POSTWRITE;
    // One call stands either before the transfer or after it, and the copies and cache work differ
    // between the two.
    if ((ops & PRE) && (ops & POST))
        panic("_bus_dmamap_sync: mix PRE and POST");
    // An unloaded map has size 0, so syncing it panics even with length 0.
    if (offset >= map->dm_mapsize)
        panic("%s: bad offset 0x%jx >= 0x%jx", __func__, std::uintmax_t(offset),
              std::uintmax_t(map->dm_mapsize));
    // Subtracting cannot wrap, as offset is known to be smaller; adding offset and length could.
    if (length > map->dm_mapsize - offset)
        panic("%s: bad length 0x%jx + 0x%jx > 0x%jx", __func__, std::uintmax_t(offset),
              std::uintmax_t(length), std::uintmax_t(map->dm_mapsize));

    const bus_dma_cookie *cookie = map->_dm_cookie;
    const bool bouncing = cookie && (cookie->id_flags & _BUS_DMA_IS_BOUNCING) && length > 0;
    // The copy must come before the cache work below: it lands in the cache, and the device would
    // otherwise read old memory.
    if (bouncing && (ops & BUS_DMASYNC_PREWRITE)) {
        dma_events.write_bounces.ev_count++;
        copy_bounce(cookie, offset, length, true);
    }
    // Done on coherent machines too, since stores may still wait in the write buffer when the
    // driver starts the device.
    wbflush();
    if ((ops & PRE) && !(map->_dm_flags & _BUS_DMAMAP_COHERENT))
        sync_caches(map, offset, length, ops);
    // The original gets the data only now; until this sync it holds what it held before the
    // transfer.
    if (bouncing && (ops & BUS_DMASYNC_POSTREAD)) {
        dma_events.read_bounces.ev_count++;
        copy_bounce(cookie, offset, length, false);
    }
}
