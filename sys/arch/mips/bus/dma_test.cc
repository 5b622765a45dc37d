/*
 * DMA maps against a model, byte by byte. The device is the processor itself, which goes to
 * memory past its caches.
 */
#include "abi/errno.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/mmu/cache.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/bus_dma.h"
#include "machine/physical.h"
#include "uvm/map/km.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include <array>

static constexpr std::size_t SIZE = 6 * PAGE_SIZE;

/* Pages that are neighbours by address, and anywhere in memory. */
class scattered_memory
{
public:
    // Wired, so that the pages keep their places in memory while maps refer to them.
    scattered_memory() : va_(uvm_km_alloc(kernel_map, SIZE, 0, UVM_KMF_WIRED)) {}
    ~scattered_memory() { uvm_km_free(kernel_map, va_, SIZE, UVM_KMF_WIRED); }
    scattered_memory(const scattered_memory &) = delete;
    scattered_memory &operator=(const scattered_memory &) = delete;

    std::uint8_t *data() const { return reinterpret_cast<std::uint8_t *>(va_); }

private:
    vaddr_t va_;
};

/* Memory with an address of its own for devices, in one piece. */
class dma_memory
{
public:
    explicit dma_memory(bus_dma_tag *tag, int flags = 0) : tag_(tag)
    {
        int count = 0;
        KCHECK_EQ(bus_dmamem_alloc(tag_, SIZE, PAGE_SIZE, 0, &segment_, 1, &count, 0), 0);
        KCHECK_EQ(count, 1);
        // Comes before the mapping, so that bus_dmamem_map() has stale lines in the caches to deal
        // with, as it would with memory used before.
        dirty();
        KCHECK_EQ(bus_dmamem_map(tag_, &segment_, 1, SIZE, &address_, flags), 0);
    }
    ~dma_memory()
    {
        bus_dmamem_unmap(tag_, address_, SIZE);
        bus_dmamem_free(tag_, &segment_, 1);
    }
    dma_memory(const dma_memory &) = delete;
    dma_memory &operator=(const dma_memory &) = delete;

    std::uint8_t *data() const { return static_cast<std::uint8_t *>(address_); }
    bus_addr_t physical() const { return segment_.ds_addr; }
    // The same memory through the cached window, whatever kind of mapping data() gives.
    std::uint8_t *cached() const
    {
        return reinterpret_cast<std::uint8_t *>(MIPS_KSEG0_START | vaddr_t(segment_.ds_addr));
    }

private:
    /* As the last owner left it: in the caches. */
    void dirty() { memset(cached(), 0xee, SIZE); }

    bus_dma_tag *tag_;
    bus_dma_segment segment_ = {};
    void *address_ = nullptr;
};

class dma_map
{
public:
    dma_map(bus_dma_tag *tag, int segments, bus_size_t largest, bus_size_t boundary) : tag_(tag)
    {
        KCHECK_EQ(bus_dmamap_create(tag, SIZE, segments, largest, boundary, 0, &map_), 0);
    }
    ~dma_map() { bus_dmamap_destroy(tag_, map_); }
    dma_map(const dma_map &) = delete;
    dma_map &operator=(const dma_map &) = delete;

    int load(void *buffer, std::size_t length)
    {
        return bus_dmamap_load(tag_, map_, buffer, length, nullptr, 0);
    }
    int load(uio *uio) { return bus_dmamap_load_uio(tag_, map_, uio, 0); }
    int load(mbuf *packet) { return bus_dmamap_load_mbuf(tag_, map_, packet, 0); }
    void sync(std::size_t offset, std::size_t length, int operation)
    {
        bus_dmamap_sync(tag_, map_, offset, length, operation);
    }
    // Lets tests look at the segments and sizes that a load has left in the map.
    bus_dmamap *operator->() const { return map_; }

    /* What the device sees at that place of the transfer. */
    volatile std::uint8_t &device_byte(std::size_t offset) const
    {
        const bus_dma_segment *ds = map_->dm_segs;
        // Finds the segment that holds the offset. With segments of 5 and 1000 bytes, offset 5 is
        // the first byte of the second. The offset must lie within the loaded length, as nothing
        // else ends the loop.
        for (; offset >= ds->ds_len; ds++)
            offset -= ds->ds_len;
        // Turns the bus address back into a physical one by the tag's window, then goes through
        // the uncached segment, so that the processor's caches have no part in it.
        return *reinterpret_cast<volatile std::uint8_t *>(
            MIPS_KSEG1_START |
            vaddr_t(ds->ds_addr - tag_->_wbase + tag_->_bounce_alloc_lo + offset));
    }

private:
    bus_dma_tag *tag_;
    bus_dmamap *map_ = nullptr;
};

/* The fewest segments for the buffer, as bytes that follow each other allow them. */
static int segments_needed(const std::uint8_t *buffer, std::size_t length, std::size_t largest,
                           std::size_t boundary)
{
    int count = 0;
    std::size_t run = 0;
    for (std::size_t i = 0; i < length; i++, run++) {
        const uvm_paddr_t pa = kvtophys(vaddr_t(buffer + i));
        // A segment ends when it is full, when the next byte begins a new boundary block, or when
        // that byte is not the next one in memory.
        if (i == 0 || run == largest || (boundary && pa % boundary == 0) ||
            pa != kvtophys(vaddr_t(buffer + i - 1)) + 1) {
            count++;
            run = 0;
        }
    }
    return count;
}

KTEST(segments_are_what_the_buffer_is_in_memory)
{
    bus_dma_tag *tag = arbus_get_bus_dma_tag();
    scattered_memory scattered;
    dma_memory whole(tag);

    for (int round = 0; round < 200; round++) {
        // At most SIZE - 2, so the length below has at least 2 values to choose from and the
        // buffer never passes the end.
        const std::size_t start = ktest_random() % (SIZE - 1);
        const std::size_t length = 1 + ktest_random() % (SIZE - start);
        /* Pages are cut into whole pieces, so that the model can be that simple. */
        const std::size_t largest = ktest_random() % 2 ? SIZE : PAGE_SIZE;
        // Either none, or a power of two from 1024 to 32768.
        const std::size_t boundary = ktest_random() % 2 ? 0 : 1024u << ktest_random() % 6;
        // Often too few, so that refused loads are tried as well.
        const int room = 1 + int(ktest_random() % 20);
        std::uint8_t *buffer = (ktest_random() % 2 ? scattered.data() : whole.data()) + start;
        dma_map map(tag, room, largest, boundary);

        const int error = map.load(buffer, length);
        const int needed = segments_needed(buffer, length, largest, boundary);
        // With segments of a page at most, the map may need more of them than the model's fewest,
        // so the error is foretold only for the larger limit.
        if (largest == SIZE)
            KCHECK_EQ(error, needed <= room ? 0 : EFBIG);
        if (error)
            continue;
        // The model gives a lower limit here, not an exact count.
        KCHECK(map->dm_nsegs >= needed && map->dm_nsegs <= room);
        KCHECK_EQ(map->dm_mapsize, length);
        std::size_t done = 0;
        for (int i = 0; i < map->dm_nsegs; i++) {
            const bus_dma_segment &ds = map->dm_segs[i];
            KCHECK(ds.ds_len > 0 && ds.ds_len <= largest);
            // First and last byte fall into the same boundary block.
            if (boundary)
                KCHECK_EQ(ds.ds_addr / boundary, (ds.ds_addr + ds.ds_len - 1) / boundary);
            // Samples the segment: one of 2000 bytes is looked at in places 0, 997 and 1994. Its
            // place in the buffer is `done`, the sum of the segments before it.
            for (bus_size_t at = 0; at < ds.ds_len; at += at + 1 < ds.ds_len ? 997 : 1)
                KCHECK_EQ(ds.ds_addr + min(at, ds.ds_len - 1),
                          kvtophys(vaddr_t(buffer + done + min(at, ds.ds_len - 1))));
            done += std::size_t(ds.ds_len);
        }
        KCHECK_EQ(done, length);
    }
    dma_map map(tag, 1, SIZE, 0);
    // One byte more than the map was created for gives EINVAL; EFBIG is for a buffer with too many
    // segments.
    KCHECK_EQ(map.load(whole.data(), SIZE + 1), EINVAL);
}

/* Parts of one buffer go out and come in, at any alignment, while the rest is in use. */
static void transfer_at_random(bus_dma_tag *tag, std::uint8_t *buffer, std::size_t length)
{
    dma_map map(tag, 20, SIZE, 0);
    // What the buffer should hold, kept up by hand with each change from either side.
    auto *model = kmem_alloc_array<std::uint8_t>(length);

    KREQUIRE(map.load(buffer, length) == 0);
    // Filled after the load, so a bounce buffer filled at load time would be out of date. Only
    // sync() can bring these bytes to the device.
    for (std::size_t i = 0; i < length; i++)
        model[i] = buffer[i] = std::uint8_t(ktest_random());
    for (int round = 0; round < 200; round++) {
        const std::size_t start = ktest_random() % length;
        // From 1 to 300 bytes, or to the end of the buffer if that is nearer. As start is below
        // length, the divisor is never 0.
        const std::size_t count = 1 + ktest_random() % min(length - start, std::size_t{300});
        const std::size_t beside = ktest_random() % length;
        // The processor writes somewhere before the transfer, perhaps in a cache line that the
        // transfer shares. That byte must survive the sync operations.
        model[beside] = buffer[beside] = std::uint8_t(ktest_random());

        if (ktest_random() % 2) {
            // What the processor wrote may still be only in its caches, or only in the original of
            // a bounce buffer. From here on the device must see it.
            map.sync(start, count, BUS_DMASYNC_PREWRITE);
            for (std::size_t i = start; i < start + count; i++)
                KCHECK_EQ(map.device_byte(i), model[i]);
            map.sync(start, count, BUS_DMASYNC_POSTWRITE);
        } else {
            // No changed cache line may be left over the range, or writing it back later would
            // destroy what the device stores.
            map.sync(start, count, BUS_DMASYNC_PREREAD);
            for (std::size_t i = start; i < start + count; i++)
                map.device_byte(i) = model[i] = std::uint8_t(ktest_random());
            // Until this, the processor may still see old bytes from its caches, or from a buffer
            // that the bounce copy has not reached.
            map.sync(start, count, BUS_DMASYNC_POSTREAD);
        }
        // Looks 40 bytes to either side too, where a careless sync would spoil neighbours in the
        // same cache lines. The test for 40 keeps the unsigned start from wrapping below 0.
        for (std::size_t i = start < 40 ? 0 : start - 40; i < min(start + count + 40, length); i++)
            KCHECK_EQ(buffer[i], model[i]);
    }
    // Finds damage further away than the window checked in each round.
    KCHECK_EQ(memcmp(buffer, model, length), 0);
    kmem_free_array(model, length);
}

KTEST(device_and_processor_see_the_same)
{
    scattered_memory memory;
    // Any alignment up to 99. With 200 bytes taken off the length, the buffer still ends inside
    // the memory.
    const std::size_t start = ktest_random() % 100;
    transfer_at_random(arbus_get_bus_dma_tag(), memory.data() + start, SIZE - 200);
}

/* Memory with some more below it, which is free. */
class high_memory
{
public:
    // Two pieces are allocated, one after the other, and the first is given up again, which leaves
    // room for a bounce buffer. This relies on below_ being declared before memory_, as members
    // are initialized in that order.
    explicit high_memory(bus_dma_tag *tag) : below_(new(storage_) dma_memory(tag)), memory_(tag)
    {
        below_->~dma_memory();
    }
    operator dma_memory &() { return memory_; }

private:
    // Raw storage, because the first piece has to end its life in the constructor, before its
    // owner does.
    alignas(dma_memory) char storage_[sizeof(dma_memory)];
    dma_memory *below_;
    dma_memory memory_;
};

/* A device that reaches only the memory below the buffer. */
KTEST(what_a_device_cannot_reach_bounces)
{
    bus_dma_tag *all = arbus_get_bus_dma_tag(), *below;
    high_memory high(all);
    dma_memory &memory = high;
    // The last address below the buffer, so no byte of the buffer is within reach.
    const bus_addr_t limit = memory.physical() - 1;

    KCHECK_EQ(all->_dmatag_subregion(all, 0, limit, &below, 0), 0);
    KCHECK(below != all);
    {
        dma_map map(below, 20, SIZE, 0);
        KCHECK_EQ(map.load(memory.data() + 5, 3 * PAGE_SIZE), 0);
        // No segment may name the buffer itself: all must lie in the copy, below the limit.
        for (int i = 0; i < map->dm_nsegs; i++)
            KCHECK(map->dm_segs[i].ds_addr + map->dm_segs[i].ds_len <= limit);
    }
    transfer_at_random(below, memory.data() + 5, 3 * PAGE_SIZE);
    below->_dmatag_destroy(below);

    // A limit that leaves nothing out gives back the tag it was asked of, so there is no new one
    // to destroy.
    KCHECK_EQ(all->_dmatag_subregion(all, 0, UINT32_MAX, &below, 0), 0);
    KCHECK_EQ(below, all);
}

/* Pieces of different sizes, copied to a place that the device reaches and back. */
KTEST(scattered_pieces_bounce_too)
{
    // Odd lengths, an empty piece that must take no place in the transfer, and a whole page: 9228
    // bytes together.
    static constexpr std::uint32_t SIZES[] = {5, 0, 1000, 31, PAGE_SIZE};
    bus_dma_tag *all = arbus_get_bus_dma_tag(), *below;
    high_memory high(all);
    dma_memory &memory = high;
    iovec pieces[std::size(SIZES)];
    uio uio = {.uio_iov = pieces, .uio_iovcnt = std::size(SIZES), .uio_rw = UIO_READ};
    uio_setup_sysspace(&uio);
    // With 50 bytes between them, the pieces begin at 3, 58, 108, 1158 and 1239 of the memory.
    std::uint8_t *at = memory.data() + 3;
    for (std::size_t i = 0; i < std::size(SIZES); i++) {
        pieces[i] = {as_user_ptr(at), SIZES[i]};
        uio.uio_resid += SIZES[i];
        at += SIZES[i] + 50;
    }
    KCHECK_EQ(all->_dmatag_subregion(all, 0, memory.physical() - 1, &below, 0), 0);
    {
        dma_map map(below, 20, SIZE, 0);
        KCHECK_EQ(map.load(&uio), 0);
        for (std::size_t i = 0; i < SIZE; i++)
            memory.data()[i] = std::uint8_t(i * 7 / 5);
        // The copy has to gather the pieces without the gaps, so the offset in the loop below runs
        // on from one to the next.
        map.sync(0, uio.uio_resid, BUS_DMASYNC_PREWRITE);
        std::size_t offset = 0;
        for (const iovec &piece : pieces)
            for (std::uint32_t i = 0; i < piece.iov_len; i++, offset++)
                KCHECK_EQ(map.device_byte(offset),
                          static_cast<std::uint8_t *>(piece.iov_base.pointer())[i]);

        /* What comes in lies across two pieces, and nothing beside them changes. */
        map.sync(1000, 10, BUS_DMASYNC_PREREAD);
        for (int i = 0; i < 10; i++)
            map.device_byte(1000 + i) = std::uint8_t(200 + i);
        map.sync(1000, 10, BUS_DMASYNC_POSTREAD);
        // The third piece begins at byte 5 of the transfer, as the second is empty. Byte 1000 of
        // the transfer is thus its byte 995, and 1005 is the first of the fourth piece.
        const std::uint8_t *third = memory.data() + 3 + 5 + 50 + 50, *fourth = third + 1050;
        // The byte just before the incoming ones, and below the one just behind the piece, still
        // have the pattern that was written at first.
        KCHECK_EQ(third[994], std::uint8_t((3 + 105 + 994) * 7 / 5));
        KCHECK_EQ(third[995], 200);
        KCHECK_EQ(third[999], 204);
        KCHECK_EQ(third[1000], std::uint8_t((3 + 105 + 1000) * 7 / 5));
        KCHECK_EQ(fourth[0], 205);
        KCHECK_EQ(fourth[4], 209);
    }
    // The block above has ended the map's life by now, which must not outlast its tag.
    below->_dmatag_destroy(below);
}

/* The device reads a packet and answers in it, directly or by way of a copy. */
static void answer_in_packet(bus_dma_tag *tag, mbuf *packet)
{
    const int length = packet->m_pkthdr.len;
    dma_map map(tag, 20, SIZE, 0);
    KCHECK_EQ(map.load(packet), 0);
    // One call prepares both directions, since the device reads each byte and then overwrites it
    // in place.
    map.sync(0, length, BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD);
    for (int i = 0; i < length; i++) {
        KCHECK_EQ(map.device_byte(i), std::uint8_t(i));
        map.device_byte(i) = std::uint8_t(i * 3);
    }
    map.sync(0, length, BUS_DMASYNC_POSTWRITE | BUS_DMASYNC_POSTREAD);
    int i = 0;
    for (const mbuf *m = packet; m; m = m->m_next)
        for (int at = 0; at < m->m_len; at++, i++)
            KCHECK_EQ(std::uint8_t(m->m_data[at]), std::uint8_t(i * 3));
    // The chain held as many bytes as its header says, so none was left out of the comparison.
    KCHECK_EQ(i, length);
}

KTEST(packets_are_transferred_where_they_are)
{
    bus_dma_tag *all = arbus_get_bus_dma_tag(), *below;
    high_memory high(all);
    dma_memory &memory = high;
    KCHECK_EQ(all->_dmatag_subregion(all, 0, memory.physical() - 1, &below, 0), 0);
    // The first tag reaches the packet where it is. The second cannot reach its outside buffer and
    // has to copy.
    for (bus_dma_tag *tag : {all, below}) {
        mbuf *packet = m_gethdr(M_MAYSLEEP, MT_DATA);
        // The buffer belongs to `memory`, so freeing the packet only returns the mbuf to its
        // cache.
        m_extadd(packet, {.buffer = memory.data() + 32,
                          .size = 1000,
                          .free = [](mbuf *m, void *, std::size_t, void *) {
                              pool_cache_put(mb_cache, m);
                          }});
        // An odd length, so the second mbuf begins at an odd place in the transfer. The header has
        // the sum: 999 + 500 = 1499.
        packet->m_len = 999;
        packet->m_next = m_getcl(M_MAYSLEEP, MT_DATA, 0);
        packet->m_next->m_len = 500;
        packet->m_pkthdr.len = 1499;
        int i = 0;
        for (mbuf *m = packet; m; m = m->m_next)
            for (int at = 0; at < m->m_len; at++)
                m->m_data[at] = char(i++);
        answer_in_packet(tag, packet);
        m_freem(packet);
    }
    below->_dmatag_destroy(below);
}

/* Neighbours in memory whose addresses do not follow each other: the caches are told both. */
KTEST(pieces_that_only_memory_joins_stay_apart)
{
    scattered_memory memory;
    std::uint8_t *end = memory.data() + SIZE - 64;
    vaddr_t next;
    // A kernel address for the 64 bytes that follow in physical memory, though not in the first
    // mapping.
    KREQUIRE(mm_md_direct_mapped_phys(kvtophys(vaddr_t(end)) + 64, &next));
    iovec pieces[] = {{as_user_ptr(end), 64}, {user_ptr<void>(next), 64}};
    // The second piece lies in memory that this test does not own, so the transfer only goes out
    // and never writes to it.
    uio uio = {.uio_iov = pieces, .uio_iovcnt = 2, .uio_resid = 128, .uio_rw = UIO_WRITE};
    uio_setup_sysspace(&uio);

    dma_map map(arbus_get_bus_dma_tag(), 4, SIZE, 0);
    KCHECK_EQ(map.load(&uio), 0);
    // Joined into one segment, they would seem to be 128 bytes from the first address on, and
    // sync() would work on addresses past the end of the mapping instead of the second piece.
    KCHECK_EQ(map->dm_nsegs, 2);
    KCHECK_EQ(map->dm_segs[1].ds_addr, map->dm_segs[0].ds_addr + 64);
    map.sync(0, 128, BUS_DMASYNC_PREWRITE);
}

KTEST(uncached_memory_keeps_what_is_written)
{
    dma_memory memory(arbus_get_bus_dma_tag(), BUS_DMA_COHERENT);
    KCHECK_EQ(vaddr_t(memory.data()), MIPS_KSEG1_START | vaddr_t(memory.physical()));
    memset(memory.data(), 0x11, SIZE);
    /* Other use of the caches pushes out what the last owner left in them. */
    mips_cache_ops.pdcache_wbinv_all();
    // If mapping had left the old 0xee lines in the caches, the write-back above would have put
    // them over the 0x11. One byte in four is enough to find such a line.
    for (std::size_t i = 0; i < SIZE; i += 4)
        KCHECK_EQ(memory.data()[i], 0x11);
}

KTEST(memory_for_devices_is_where_it_is_asked_for)
{
    bus_dma_tag *tag = arbus_get_bus_dma_tag();
    for (int round = 0; round < 60; round++) {
        const bus_size_t size = PAGE_SIZE * (1 + ktest_random() % 8);
        const bus_size_t alignment = PAGE_SIZE << ktest_random() % 5;
        // 8, 16 or 32 pages, never less than the largest size, so that a piece which crosses no
        // boundary can exist.
        const bus_size_t boundary = ktest_random() % 2 ? 0 : 8 * PAGE_SIZE << ktest_random() % 3;
        bus_dma_segment segment;
        int count = 0;
        KREQUIRE(bus_dmamem_alloc(tag, size, alignment, boundary, &segment, 1, &count, 0) == 0);
        KCHECK_EQ(count, 1);
        KCHECK_EQ(segment.ds_len, size);
        KCHECK_EQ(segment.ds_addr % alignment, 0);
        if (boundary)
            KCHECK_EQ(segment.ds_addr / boundary, (segment.ds_addr + size - 1) / boundary);
        // The last page of the piece gives its page number; the offset just behind it gives -1.
        KCHECK_EQ(tag->_dmamem_mmap(tag, &segment, 1, size - PAGE_SIZE, 0, 0),
                  atop(segment.ds_addr + size - PAGE_SIZE));
        KCHECK_EQ(tag->_dmamem_mmap(tag, &segment, 1, size, 0, 0), -1);
        bus_dmamem_free(tag, &segment, 1);
    }
}
