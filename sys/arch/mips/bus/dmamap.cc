/* Maps: from a buffer to the segments that a device is told. */
#include "abi/errno.h"
#include "arch/mips/bus/dma.h"
#include "arch/mips/bus/dma_events.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "machine/physical.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

// Turns a buffer into the list of address ranges that a device is given, and keeps that list in a
// map that is created once and may be loaded many times. Each load first clears the map, then
// hands its pieces to loading::add, which cuts them to size and lets add_piece join or append
// segments. dmamap_finish makes the result visible only when every piece has gone in. If a load of
// a buffer, mbuf chain or uio fails and the map's cookie allows it, load_bounce describes the
// map's own bounce buffer instead, and syncing then has to copy.
static unsigned sleeping(int flags)
{
    return flags & BUS_DMA_NOWAIT ? KM_NOSLEEP : KM_SLEEP;
}

// The segments share one allocation with the map. Destroying works the size out again from
// _dm_segcnt, so that field must stay as it was at creation.
static std::size_t map_size(int segments)
{
    return sizeof(bus_dmamap) + segments * sizeof(bus_dma_segment);
}

static std::size_t cookie_size(int segments)
{
    return sizeof(bus_dma_cookie) + segments * sizeof(bus_dma_segment);
}

// Decides whether syncing has to work on the caches, and whether pieces may share a segment
// although their virtual addresses do not follow on.
static bool caches_are_coherent()
{
    return mips_options.mips_cpu_flags & CPU_MIPS_D_CACHE_COHERENT;
}

// Does nothing without the flag, so a cookie whose buffer was never obtained can be passed too.
// The mapping goes before the pages under it.
static void free_bounce_buffer(bus_dma_tag *t, bus_dma_cookie *cookie)
{
    if (!(cookie->id_flags & _BUS_DMA_HAS_BOUNCE))
        return;
    t->_dmamem_unmap(t, cookie->id_bouncebuf, cookie->id_bouncebuflen);
    t->_dmamem_free(t, cookie->id_bouncesegs, cookie->id_nbouncesegs);
    cookie->id_bouncebuf = nullptr;
    cookie->id_bouncebuflen = 0;
    cookie->id_nbouncesegs = 0;
    cookie->id_flags &= ~_BUS_DMA_HAS_BOUNCE;
}

static int alloc_bounce_buffer(bus_dma_tag *t, bus_dmamap *map, int flags)
{
    bus_dma_cookie *cookie = map->_dm_cookie;
    if (!cookie)
        panic("_bus_dma_alloc_bouncebuf: no cookie");

    // The buffer is made for the largest load the map admits, in whole pages: with 4 KiB pages a
    // _dm_size of 5000 gives 8192. Later loads therefore fit without a new buffer.
    const bus_size_t length = round_page(map->_dm_size);
    int error = t->_dmamem_alloc(t, length, PAGE_SIZE, map->_dm_boundary, cookie->id_bouncesegs,
                                 map->_dm_segcnt, &cookie->id_nbouncesegs, flags);
    if (error)
        return error;
    error = t->_dmamem_map(t, cookie->id_bouncesegs, cookie->id_nbouncesegs, length,
                           &cookie->id_bouncebuf, flags);
    // The pages go back and the count returns to 0. The flag is still clear, so destroying the map
    // will not free them again.
    if (error) {
        t->_dmamem_free(t, cookie->id_bouncesegs, cookie->id_nbouncesegs);
        cookie->id_nbouncesegs = 0;
        return error;
    }
    cookie->id_bouncebuflen = length;
    cookie->id_flags |= _BUS_DMA_HAS_BOUNCE;
    return 0;
}

static int create_cookie(bus_dma_tag *t, bus_dmamap *map, unsigned cookie_flags, int flags)
{
    auto *cookie =
        kmem_intr_new_sized<bus_dma_cookie>(cookie_size(map->_dm_segcnt), sleeping(flags));
    if (!cookie)
        return ENOMEM;
    cookie->id_flags = cookie_flags;
    // The cookie hangs on the map before the buffer is tried. If that fails, _bus_dmamap_create
    // destroys the map and so finds the cookie to free.
    map->_dm_cookie = cookie;
    dma_events.bounced_creates.ev_count++;
    return alloc_bounce_buffer(t, map, flags);
}

int _bus_dmamap_create(bus_dma_tag *t, bus_size_t size, int nsegments, bus_size_t maxsegsz,
                       bus_size_t boundary, int flags, bus_dmamap **result)
{
    KASSERT(nsegments > 0);
    auto *map = kmem_intr_new_sized<bus_dmamap>(map_size(nsegments), sleeping(flags));
    if (!map)
        return ENOMEM;
    map->_dm_size = size;
    map->_dm_segcnt = nsegments;
    map->_dm_maxmaxsegsz = map->dm_maxsegsz = maxsegsz;
    map->_dm_boundary = boundary;
    // The threshold counts only if there is memory above it: 16 MiB stays on a machine with 64
    // MiB, but becomes 0, meaning no bouncing on its account, on one with 8 MiB.
    map->_dm_bounce_thresh = t->_bounce_thresh < ptoa(physmem) ? t->_bounce_thresh : 0;
    // Whether to wait concerns this call alone; each load brings its own flags.
    map->_dm_flags = flags & ~BUS_DMA_NOWAIT;
    dma_events.creates.ev_count++;

    int cookie_flags = 0, error = 0;
    if (t->_may_bounce)
        error = t->_may_bounce(t, map, flags, &cookie_flags);
    if (map->_dm_bounce_thresh)
        cookie_flags |= _BUS_DMA_MIGHT_NEED_BOUNCE;
    // A cookie exists only for maps that might bounce. Without one, the error of a failed load
    // goes straight to the caller.
    if (!error && (cookie_flags & _BUS_DMA_MIGHT_NEED_BOUNCE))
        error = create_cookie(t, map, cookie_flags, flags);
    // Destroying reads dm_nsegs and _dm_cookie, which may not have been set here yet, so both must
    // start out as zero.
    if (error) {
        _bus_dmamap_destroy(t, map);
        return error;
    }
    *result = map;
    return 0;
}

// A map may still be loaded here, and is then counted as unloaded as well. The bounce buffer goes
// before the cookie, because the cookie holds the list of its segments.
void _bus_dmamap_destroy(bus_dma_tag *t, bus_dmamap *map)
{
    if (map->dm_nsegs > 0)
        dma_events.unloads.ev_count++;
    if (bus_dma_cookie *cookie = map->_dm_cookie) {
        if (cookie->id_flags & _BUS_DMA_IS_BOUNCING)
            dma_events.bounced_unloads.ev_count++;
        free_bounce_buffer(t, cookie);
        kmem_intr_free(cookie, cookie_size(map->_dm_segcnt));
        dma_events.bounced_destroys.ev_count++;
    } else {
        dma_events.destroys.ev_count++;
    }
    kmem_intr_free(map, map_size(map->_dm_segcnt));
}

// The bounce buffer stays with the cookie for the next load; only the mark that it is in use goes.
void _bus_dmamap_unload(bus_dma_tag *, bus_dmamap *map)
{
    bus_dma_cookie *cookie = map->_dm_cookie;
    if (cookie && (cookie->id_flags & _BUS_DMA_IS_BOUNCING)) {
        cookie->id_flags &= ~_BUS_DMA_IS_BOUNCING;
        cookie->id_buftype = _BUS_DMA_BUFTYPE_INVALID;
        dma_events.bounced_unloads.ev_count++;
    } else {
        dma_events.unloads.ev_count++;
    }
    // dm_maxsegsz may have been lowered for one load, but never above _dm_maxmaxsegsz, which
    // prepare_dmamap checks. Unloading brings back the full value.
    map->dm_maxsegsz = map->_dm_maxmaxsegsz;
    map->dm_mapsize = 0;
    map->dm_nsegs = 0;
    map->_dm_flags &= ~_BUS_DMAMAP_COHERENT;
}

// Loading a map that is still loaded unloads it first. That also resets dm_maxsegsz, so a smaller
// limit has to be set after the unload to have an effect.
static void prepare_dmamap(bus_dma_tag *t, bus_dmamap *map)
{
    if (map->dm_nsegs > 0)
        _bus_dmamap_unload(t, map);
    KASSERT(map->dm_maxsegsz <= map->_dm_maxmaxsegsz);
}

namespace
{

/* Where a load has got: it goes on in the last segment while that fits. */
struct loading {
    bus_dma_tag *tag;
    bus_dmamap *map;
    vmspace *space; /* null: the kernel's */
    // Index of the last segment filled; -1 means none, so the count is this plus one.
    int segment = -1;

    int add(vaddr_t va, bus_size_t length);

private:
    int add_piece(vaddr_t va, uvm_paddr_t pa, bus_size_t size);
    uvm_paddr_t physical(vaddr_t va) const;
};

uvm_paddr_t loading::physical(vaddr_t va) const
{
    if (!space)
        return kvtophys(va);
    uvm_paddr_t pa;
    // There is no way to fault a page in from here, so a process's buffer must be resident before
    // it is loaded.
    if (!pmap_extract(space->vm_map_.pmap, va, &pa))
        panic("_bus_dmamap_load: no page at %#x", unsigned(va));
    return pa;
}

int loading::add_piece(vaddr_t va, uvm_paddr_t pa, bus_size_t size)
{
    // From the processor's address to the device's: with _bounce_alloc_lo 0x10000000 and _wbase 0,
    // physical 0x10002000 becomes 0x2000.
    const bus_addr_t address = pa - tag->_bounce_alloc_lo + tag->_wbase;
    // The boundary must be a power of two. 0x10000 gives a mask that clears the low 16 bits, and
    // two addresses with equal masked values lie in the same block. Without a boundary the mask is
    // 0 and the comparison below holds for any pair.
    const bus_addr_t window = map->_dm_boundary ? ~(map->_dm_boundary - 1) : 0;
    if (segment >= 0) {
        bus_dma_segment &last = map->dm_segs[segment];
        // Joining needs more than adjacent bus addresses. Syncing walks the caches from _ds_vaddr
        // over the whole length, so the virtual addresses must follow on too, unless the caches
        // need no such work.
        if (address == last.ds_addr + last.ds_len &&
            (va == last._ds_vaddr + last.ds_len || caches_are_coherent()) &&
            last.ds_len + size <= map->dm_maxsegsz &&
            (last.ds_addr & window) == (address & window)) {
            last.ds_len += size;
            return 0;
        }
    }
    // The array has room for _dm_segcnt segments, and the next one would lie past it. The load
    // functions may answer this error with the bounce buffer.
    if (segment + 1 >= map->_dm_segcnt)
        return EFBIG;
    /* The caches are worked on through the window that shows all memory. */
    if (va < MIPS_KSEG0_START)
        va = MIPS_KSEG0_START | vaddr_t(pa);
    KASSERT_TEXT(va >= MIPS_KSEG0_START, "ds->_ds_vaddr < 0");
    map->dm_segs[++segment] = {address, size, va};
    return 0;
}

int loading::add(vaddr_t va, bus_size_t length)
{
    /* What is seen without a map is one piece, for a device that reaches all of it. */
    const bool in_pages =
        space || va < MIPS_KSEG0_START || va >= MIPS_KSEG2_START || tag->_bounce_alloc_hi != 0;
    // Each turn takes the largest piece that is certain to be contiguous and within the limits.
    // dm_maxsegsz must not be 0, or no turn would get any further.
    while (length > 0) {
        const uvm_paddr_t pa = physical(va);
        // The upper limit is exclusive, and 0 stands for none. Only the first address of a piece
        // is tested, which is why a tag with an upper limit goes page by page.
        if (pa < tag->_bounce_alloc_lo || (tag->_bounce_alloc_hi && pa >= tag->_bounce_alloc_hi))
            return EINVAL;
        bus_size_t size = length;
        if (in_pages)
            size = min<bus_size_t>(PAGE_SIZE - (va & PAGE_MASK), length);
        size = min(size, map->dm_maxsegsz);
        if (map->_dm_boundary) {
            const bus_addr_t address = pa - tag->_bounce_alloc_lo + tag->_wbase;
            // Stops at the next boundary: with a boundary of 0x10000 and address 0x2f000, 0x10000
            // - 0xf000 leaves 0x1000 bytes.
            size = min(size, map->_dm_boundary - (address & (map->_dm_boundary - 1)));
        }
        if (int error = add_piece(va, pa, size))
            return error;
        va += vaddr_t(size);
        length -= size;
    }
    return 0;
}

} // namespace

// Called only after every piece has gone in. A failed load leaves dm_nsegs at 0, so the map still
// counts as unloaded even if some segments were written.
static void dmamap_finish(const loading &load, bus_size_t size, bool coherent)
{
    bus_dmamap *map = load.map;
    map->dm_mapsize = size;
    map->dm_nsegs = load.segment + 1;
    map->_dm_vmspace = load.space;
    if (coherent)
        map->_dm_flags |= _BUS_DMAMAP_COHERENT;
}

/* The device cannot reach the buffer: sync() will copy it. */
static int load_bounce(bus_dma_tag *t, bus_dmamap *map, void *buffer, bus_size_t length,
                       bus_dma_buftype type, int flags)
{
    bus_dma_cookie *cookie = map->_dm_cookie;
    KASSERT_TEXT(cookie != nullptr, "cookie != NULL");
    KASSERT(cookie->id_flags & _BUS_DMA_MIGHT_NEED_BOUNCE);
    if (!(cookie->id_flags & _BUS_DMA_HAS_BOUNCE))
        if (int error = alloc_bounce_buffer(t, map, flags))
            return error;
    // Only the pointer is kept. The buffer, mbuf chain or uio must stay in place until the map is
    // unloaded, because each sync copies through it.
    cookie->id_origbuf = buffer;
    cookie->id_origbuflen = length;
    cookie->id_buftype = type;

    // A fresh start at segment -1 overwrites what the failed attempt left. The bounce buffer is
    // the kernel's, so there is no address space to give, even if the original belonged to a
    // process.
    loading load = {t, map, nullptr};
    if (int error = load.add(vaddr_t(cookie->id_bouncebuf), length))
        return error;
    dmamap_finish(load, length, caches_are_coherent());
    cookie->id_flags |= _BUS_DMA_IS_BOUNCING;
    dma_events.bounced_loads.ev_count++;
    return 0;
}

// Asked after any failed add, so a buffer in too many pieces bounces just like one out of the
// device's reach.
static bool may_bounce(const bus_dmamap *map)
{
    return map->_dm_cookie && (map->_dm_cookie->id_flags & _BUS_DMA_MIGHT_NEED_BOUNCE);
}

int _bus_dmamap_load(bus_dma_tag *t, bus_dmamap *map, void *buffer, bus_size_t length, proc *p,
                     int flags)
{
    prepare_dmamap(t, map);
    if (length > map->_dm_size)
        return EINVAL;
    const vaddr_t va = vaddr_t(buffer);
    loading load = {t, map, p ? p->p_vmspace : nullptr};
    if (int error = load.add(va, length))
        return may_bounce(map) ? load_bounce(t, map, buffer, length, _BUS_DMA_BUFTYPE_LINEAR, flags)
                               : error;
    // A buffer in the uncached window never enters the caches, so syncing can skip them even on a
    // machine where they are not coherent.
    const bool uncached = va >= MIPS_KSEG1_START && va < MIPS_KSEG2_START;
    dmamap_finish(load, length, uncached || caches_are_coherent());
    dma_events.loads.ev_count++;
    return 0;
}

int _bus_dmamap_load_mbuf(bus_dma_tag *t, bus_dmamap *map, mbuf *m0, int flags)
{
    prepare_dmamap(t, map);
    if (!(m0->m_flags & M_PKTHDR))
        panic("_bus_dmamap_load_mbuf: no packet header");
    const bus_size_t length = m0->m_pkthdr.len;
    if (length > map->_dm_size)
        return EINVAL;
    loading load = {t, map, nullptr};
    // Empty mbufs are passed over. Neighbouring ones may still end up in one segment, as the same
    // loading goes on through the whole chain.
    for (mbuf *m = m0; m; m = m->m_next)
        if (m->m_len > 0)
            if (int error = load.add(vaddr_t(m->m_data), m->m_len))
                return may_bounce(map)
                           ? load_bounce(t, map, m0, length, _BUS_DMA_BUFTYPE_MBUF, flags)
                           : error;
    dmamap_finish(load, length, caches_are_coherent());
    dma_events.loads.ev_count++;
    return 0;
}

int _bus_dmamap_load_uio(bus_dma_tag *t, bus_dmamap *map, uio *uio, int flags)
{
    prepare_dmamap(t, map);
    const bus_size_t length = uio->uio_resid;
    if (length > map->_dm_size)
        return EINVAL;
    // proc0's address space is the kernel's own, which loading knows as null.
    loading load = {t, map, uio->uio_vmspace == proc0.p_vmspace ? nullptr : uio->uio_vmspace};
    bus_size_t left = length;
    for (int i = 0; i < uio->uio_iovcnt && left > 0; i++) {
        // The uio may describe more than is left to transfer: with uio_resid 100 and pieces of 60
        // and 80 bytes, 60 and 40 are loaded.
        const bus_size_t piece = min<bus_size_t>(left, uio->uio_iov[i].iov_len);
        if (int error = load.add(uio->uio_iov[i].iov_base.address(), piece))
            return may_bounce(map) ? load_bounce(t, map, uio, length, _BUS_DMA_BUFTYPE_UIO, flags)
                                   : error;
        left -= piece;
    }
    dmamap_finish(load, length, caches_are_coherent());
    dma_events.loads.ev_count++;
    return 0;
}

int _bus_dmamap_load_raw(bus_dma_tag *t, bus_dmamap *map, bus_dma_segment *segs, int nsegs,
                         bus_size_t size, int flags)
{
    prepare_dmamap(t, map);
    if (size > map->_dm_size)
        return EINVAL;
    const bool uncached = (flags & BUS_DMA_COHERENT) && !caches_are_coherent();
    loading load = {t, map, nullptr};
    bus_size_t total = 0;
    for (int i = 0; i < nsegs; i++) {
        // The segments are physical addresses, reached through a window that shows only what
        // MIPS_PHYS_MASK covers.
        if (segs[i].ds_addr >= MIPS_PHYS_MASK)
            return EFBIG;
        const vaddr_t window = uncached ? MIPS_KSEG1_START : MIPS_KSEG0_START;
        // No bounce follows a failure here, unlike in the other loads; the caller gets the error.
        if (int error = load.add(window | vaddr_t(segs[i].ds_addr), segs[i].ds_len))
            return error;
        total += segs[i].ds_len;
    }
    // The map's size is the sum of the segments, not the size that was passed, so syncing can
    // reach exactly what was loaded.
    dmamap_finish(load, total, caches_are_coherent());
    dma_events.loads.ev_count++;
    return 0;
}
