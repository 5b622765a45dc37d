/*
 * The buffer cache: which blocks are in memory, and which of them make room for others.
 *
 * A buffer is busy, and then belongs to one thread, or stands on one of three queues. One that is
 * busy only for a moment keeps its place on the LRU queue, marked as used, and takes its new one at
 * the end when somebody looks for a buffer to reuse; one that a journal has locked keeps its place.
 * Memory comes in powers of two; a buffer without any is given back.
 */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/entropy/cprng.h"
#include "kern/sched/switch.h"
#include "kern/sync/wait_watch.h"
#include "kern/time/clock/ticks.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/km.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/vnode_impl.h"
#include <bit>
#include <new>
#include <utility>

using buf_chain = list<buf, &buf::b_hashlink>;

constinit kmutex bufcache_lock = {};
constinit kmutex buffer_lock = {};
constinit kcondvar needbuffer_cv = {};
/* Without the braces the compiler leaves the heads zero. */
constinit bufqueue bufqueues[BQ_COUNT] = {};
constinit unsigned bufmem = 0;
constinit unsigned bufmem_hiwater = 0;
constinit unsigned bufmem_lowater = 0;
constinit unsigned bufcache = 15;
constinit int bufs_out = 0;

static constinit vsize_t bufmem_valimit = 0;
static constinit unsigned nbuf = 0;
static constinit vm_map *buf_map = nullptr;
static constinit buf_chain *bufhashtbl = nullptr;
static constinit unsigned long bufhash = 0;
static constinit buf_chain invalhash; /* buffers that are no block of a file */
static constinit pool_cache_of<buf> *buf_cache = nullptr;

static constexpr vsize_t BUFMEM_LEAST = 512 * 1024;

static buf_chain &chain_of(const vnode *vp, daddr_t block)
{
    const auto address = reinterpret_cast<std::uintptr_t>(vp);
    return bufhashtbl[((address >> 8) + std::uint32_t(block)) & bufhash];
}

unsigned buf_hash_size()
{
    return bufhash + 1;
}

unsigned buf_hash_chain_length(unsigned index)
{
    mutex_guard guard(bufcache_lock);
    unsigned length = 0;
    for ([[maybe_unused]] const buf &bp : bufhashtbl[index])
        length++;
    return length;
}

/* Memory of 512 bytes, 1 KiB, ... 64 KiB. */
static constexpr unsigned MEMPOOLS = 8;
static constinit pool bmempools[MEMPOOLS] = {};
static constinit char bmempool_names[MEMPOOLS][8] = {};

static unsigned buf_mempoolidx(unsigned size)
{
    const unsigned index = size <= 512 ? 0 : std::bit_width(size - 1) - 9;
    if (index >= MEMPOOLS)
        panic("buf mem pool index %d", index);
    return index;
}

static int rounded_size(int size)
{
    return 512 << buf_mempoolidx(size);
}

/* The larger ones take their pages from addresses of their own. */
static constexpr vsize_t BUFPOOL_PAGE = 64 * 1024;

static void *bufpool_page_alloc(pool *, unsigned flags)
{
    const unsigned how =
        UVM_KMF_WIRED | (flags & PR_WAITOK ? 0u : UVM_KMF_NOWAIT | UVM_KMF_TRYLOCK);
    return reinterpret_cast<void *>(uvm_km_alloc(buf_map, BUFPOOL_PAGE, BUFPOOL_PAGE, how));
}

static void bufpool_page_free(pool *, void *page)
{
    uvm_km_free(buf_map, reinterpret_cast<vaddr_t>(page), BUFPOOL_PAGE, UVM_KMF_WIRED);
}

static constinit pool_allocator bufmempool_allocator = {
    .pa_alloc = bufpool_page_alloc, .pa_free = bufpool_page_free, .pa_pagesz = BUFPOOL_PAGE};

static void init_pools()
{
    buf_cache = pool_cache_init<buf>({.name = "bufpl", .ipl = IPL_SOFTBIO});
    for (unsigned i = 0; i < MEMPOOLS; i++) {
        const unsigned size = 512u << i;
        char *name = bmempool_names[i];
        snprintf(name, sizeof(bmempool_names[i]), size < 1024 ? "buf%ub" : "buf%uk",
                 size < 1024 ? size : size / 1024);
        pool_init(
            &bmempools[i], size,
            {.name = name,
             .align = 512,
             .allocator = size <= PAGE_SIZE ? &pool_allocator_nointr : &bufmempool_allocator});
        pool_setlowat(&bmempools[i], 1);
        pool_sethiwat(&bmempools[i], 1);
    }
}

static vsize_t addresses()
{
    return buf_map ? vm_map_max(buf_map) - vm_map_min(buf_map) : 0;
}

vsize_t calc_cache_size(vsize_t vasz, int pct, int va_pct)
{
    std::uint64_t size = ptoa(physmem * pct / 100);
    if (vasz != 0) {
        std::uint64_t limit = std::uint64_t{vasz} * va_pct / 100;
        if (size > limit)
            size = limit;
    }
    return static_cast<vsize_t>(size);
}

unsigned long buf_memcalc()
{
    if (bufcache < 5) {
        printf("forcing bufcache %d -> 5", bufcache);
        bufcache = 5;
    } else if (bufcache > 95) {
        printf("forcing bufcache %d -> 95", bufcache);
        bufcache = 95;
    }
    const unsigned long bytes =
        calc_cache_size(addresses(), bufcache, buf_map == kernel_map ? 20 : 100) & ~PAGE_MASK;
    return bufmem_valimit && bytes > bufmem_valimit ? bufmem_valimit : bytes;
}

int buf_setvalimit(vsize_t size)
{
    if (size < BUFMEM_LEAST)
        return EINVAL;
    bufmem_valimit = size;
    return 0;
}

unsigned buf_nbuf()
{
    return nbuf;
}

void buf_set_watermarks(unsigned long memory)
{
    bufmem_hiwater = max(memory, static_cast<unsigned long>(BUFMEM_LEAST));
    bufmem_lowater = bufmem_hiwater / 8;
}

void bufinit()
{
    mutex_init(&bufcache_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&buffer_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&needbuffer_cv, "needbuf");
    buf_map = kernel_map;
    if (bufmem_valimit != 0) {
        vaddr_t start = 0, end = 0;
        buf_map = uvm_km_suballoc(kernel_map, &start, &end, bufmem_valimit, 0, false, nullptr);
        if (!buf_map)
            panic("bufinit: cannot allocate submap");
    }
    buf_set_watermarks(buf_memcalc());
    bio_init();
    init_pools();
    nbuf = bufmem_hiwater / 3072;
    bufhashtbl = hashinit<buf_chain>(nbuf, HASH_LIST, true, &bufhash);
    buf_create_nodes();
}

static inline buf *find_block(vnode *vp, daddr_t block)
{
    for (buf &bp : chain_of(vp, block))
        if (bp.b_lblkno == block && bp.b_vp == vp && !(bp.b_cflags & BC_INVAL))
            return &bp;
    return nullptr;
}

buf *incore(vnode *vp, daddr_t block)
{
    KASSERT(mutex_owned(&bufcache_lock));
    buf *bp = find_block(vp, block);
    KASSERT(!bp || bp->b_objlock == vp->v_interlock);
    return bp;
}

/* The page daemon must not wait for what others may wait for it to free. */
static bool may_not_wait()
{
    return curlwp == uvm.pagedaemon_lwp;
}

/* Off its chain, if it is on one. */
static void check_out_buffer(buf *bp) REQUIRES(bufcache_lock)
{
    if (!bp->b_hashlink.prev)
        return;
    buf_chain::remove(bp);
    bp->b_hashlink = {};
}

static inline void put_on_queue(buf *bp, bufqueue_id id, bool front = false) REQUIRES(bufcache_lock)
{
    bufqueue &queue = bufqueues[id];
    if (bp->b_freelistindex != -1)
        panic("double free of buffer? bp=%p, b_freelistindex=%d", static_cast<void *>(bp),
              bp->b_freelistindex);
    bp->b_freelistindex = id;
    queue.bq_bytes += bp->b_bufsize;
    if (front)
        queue.bq_head.push_front(bp);
    else
        queue.bq_head.push_back(bp);
}

static inline void take_off_queue(buf *bp) REQUIRES(bufcache_lock)
{
    KASSERT(bp->b_freelistindex != -1);
    bufqueue &queue = bufqueues[bp->b_freelistindex];
    KASSERT(queue.bq_bytes >= vsize_t(bp->b_bufsize));
    queue.bq_head.remove(bp);
    queue.bq_bytes -= bp->b_bufsize;
    if (queue.bq_cursor == bp)
        queue.bq_cursor = nullptr;
    bp->b_freelistindex = -1;
}

void bremfree(buf *bp)
{
    KASSERT(mutex_owned(&bufcache_lock));
    take_off_queue(bp);
}

/* There may be no interlock. */
int bbusy(buf *bp, bool interruptible, int timeout, kmutex *interlock) UNCHECKED_LOCKS
{
    KASSERT(mutex_owned(&bufcache_lock));
    if (!(bp->b_cflags & BC_BUSY)) {
        bp->b_cflags |= BC_BUSY;
        return 0;
    }
    if (may_not_wait())
        return EDEADLK;
    bp->b_cflags |= BC_WANTED;
    if (interlock)
        mutex_exit(interlock);
    const wait_watch watch("the buffer", bp, nullptr);
    const int error = interruptible ? cv_timedwait_sig(&bp->b_busycv, &bufcache_lock, timeout)
                                    : cv_timedwait(&bp->b_busycv, &bufcache_lock, timeout);
    if (interlock)
        mutex_enter(interlock);
    return error ? error : EPASSTHROUGH;
}

/* What is not locked. Journals limit what they lock, and wait for nobody to let go of others. */
static unsigned bytes_in_use()
{
    return bufmem - unsigned(bufqueues[BQ_LOCKED].bq_bytes);
}

/* The fuller the cache, the more seldom it grows: never above the high mark. */
static bool may_grow()
{
    if (bytes_in_use() < bufmem_lowater)
        return true;
    if (bufmem > bufmem_hiwater || !bufqueues[BQ_AGE].bq_head.empty())
        return false;
    std::uint32_t chance;
    cprng_fast(&chance, sizeof(chance));
    return (bufmem_hiwater - bufmem_lowater) / 16 * (chance & 15) >= bufmem - bufmem_lowater;
}

static buf *new_buffer() LETS_GO(bufcache_lock)
{
    mutex_exit(&bufcache_lock);
    buf *bp = pool_cache_get(buf_cache, PR_NOWAIT);
    if (bp) {
        new (bp) buf{};
        buf_init(bp);
        buf_set_flags(bp, BC_BUSY);
    }
    mutex_enter(&bufcache_lock);
    if (bp)
        bp->b_freelistindex = -1;
    bufs_out += bp != nullptr;
    return bp;
}

static void requeue_used() REQUIRES(bufcache_lock)
{
    const auto &queue = bufqueues[BQ_LRU].bq_head;
    while (buf *bp = queue.first()) {
        if (!(bp->b_cflags & BC_USED))
            return;
        bp->b_cflags &= ~BC_USED;
        take_off_queue(bp);
        put_on_queue(bp, BQ_LRU);
    }
}

/* A buffer to take: one that is clean, or whose file system is not suspended (`*mp`, if dirty). */
static buf *find_victim(mount **mp) REQUIRES(bufcache_lock)
{
    if (buf *bp = bufqueues[BQ_AGE].bq_head.first()) {
        KASSERT((bp->b_oflags & BO_DELWRI) == 0);
        return bp;
    }
    requeue_used();
    for (buf &bp : bufqueues[BQ_LRU].bq_head) {
        if ((bp.b_cflags & (BC_BUSY | BC_VFLUSH)) == BC_BUSY)
            continue;
        if (bp.b_cflags & BC_VFLUSH || !(bp.b_oflags & BO_DELWRI))
            return &bp;
        mount *owner = bp.b_vp->v_mount;
        if (!owner || fstrans_start_nowait(owner) == 0) {
            *mp = owner;
            return &bp;
        }
    }
    return nullptr;
}

static void forget_identity(buf *bp) REQUIRES(bufcache_lock)
{
    bp->b_cflags = BC_BUSY;
    bp->b_flags = 0;
    bp->b_dev = NODEV;
    bp->b_blkno = bp->b_lblkno = bp->b_rawblkno = 0;
    bp->b_iodone = nullptr;
    bp->b_error = bp->b_failures = bp->b_resid = bp->b_bcount = 0;
    check_out_buffer(bp);
    kmutex *lock = bp->b_objlock; /* brelvp() gives the buffer another one */
    mutex_guard guard(*lock);
    mutex_is_also(*lock, *bp->b_objlock);
    bp->b_oflags = 0;
    if (bp->b_vp)
        brelvp(bp);
}

/*
 * A busy buffer without identity. Null: it slept, or started a write that will free one; look
 * again.
 */
static buf *getnewbuf(int slpflag, int slptimeo, bool from_queue) LETS_GO(bufcache_lock)
{
    for (;;) {
        if (!from_queue && may_grow())
            if (buf *bp = new_buffer())
                return bp;
        mount *mp = nullptr;
        buf *bp = find_victim(&mp);
        if (!bp) {
            if (from_queue && may_not_wait())
                return nullptr;
            /* Those who have all the others may be waiting here, too, or for the processor. */
            const int most = from_queue ? slptimeo : hz / 4;
            const int error = slpflag & PCATCH
                                  ? cv_timedwait_sig(&needbuffer_cv, &bufcache_lock, most)
                                  : cv_timedwait(&needbuffer_cv, &bufcache_lock, most);
            if (from_queue || !error)
                return nullptr;
            if (buf *fresh = new_buffer())
                return fresh;
            slpflag = 0; /* a signal would end each wait before anybody else runs */
            continue;
        }
        if (bp->b_bufsize <= 0)
            panic("buffer %p: on queue but empty", static_cast<void *>(bp));

        if (bp->b_cflags & BC_VFLUSH) {
            /* It is being written where it stands, and will be free then. */
            bremfree(bp);
            bp->b_cflags = (bp->b_cflags & ~BC_VFLUSH) | BC_AGE;
            continue;
        }
        bremfree(bp);
        bp->b_cflags |= BC_BUSY;
        cv_broadcast(&bp->b_busycv);
        if (!(bp->b_oflags & BO_DELWRI)) {
            forget_identity(bp);
            return bp;
        }
        bp->b_cflags |= BC_AGE;
        mutex_exit(&bufcache_lock);
        bawrite(bp);
        if (mp)
            fstrans_done(mp);
        mutex_enter(&bufcache_lock);
        return nullptr;
    }
}

/* The common case: the block is there, valid and free. Null: it is not. */
static inline buf *take_cached(vnode *vp, daddr_t block, int size)
{
    mutex_guard guard(bufcache_lock);
    buf *bp = find_block(vp, block);
    if (!bp || bp->b_cflags & BC_BUSY || !(bp->b_oflags & (BO_DONE | BO_DELWRI)) ||
        bp->b_bcount != size)
        return nullptr;
    bp->b_cflags |= BC_BUSY;
    if (bp->b_freelistindex == BQ_AGE)
        take_off_queue(bp);
    return bp;
}

int bread(vnode *vp, daddr_t block, int size, int flags, buf **bpp)
{
    buf *bp = take_cached(vp, block, size);
    if (!bp)
        return read_block(vp, block, size, flags, bpp);
    count_transfer(vp, &statvfs::f_syncreads, &statvfs::f_asyncreads, false);
    if (flags & B_MODIFY) {
        if (!(flags & B_KEEPS_SOUND))
            bp->b_flags &= ~B_SOUND;
        if (!(bp->b_flags & B_COWDONE))
            return finish_read(bp, flags, bpp);
    }
    *bpp = bp;
    return 0;
}

/* The block as it was, in a buffer of the wanted size; or an empty one for it. */
static buf *getblk_slowly(vnode *vp, daddr_t block, int size, int slpflag, int slptimeo)
{
    buf *bp;
    bool preserve;
    mutex_enter(&bufcache_lock);
    for (;;) {
        if ((bp = incore(vp, block))) {
            const int error = bbusy(bp, slpflag & PCATCH, slptimeo, nullptr);
            if (error == EPASSTHROUGH)
                continue;
            if (error) {
                mutex_exit(&bufcache_lock);
                return nullptr;
            }
            const bool dirty = bp->b_oflags & BO_DELWRI;
            const bool is_short = bp->b_oflags & (BO_DONE | BO_DELWRI) && bp->b_bcount < size;
            const bool is_cut =
                dirty && bp->b_bcount > size && vp->v_type == VBLK && !(bp->b_flags & B_LOCKED);
            if (is_short || is_cut) {
                if (vp->v_type != VBLK)
                    panic("getblk: block size invariant failed");
                /* Not all of it is known, or would be kept: begin again with what the disk has. */
                bremfree(bp);
                if (!dirty) {
                    brelsel(bp, BC_INVAL);
                    continue;
                }
                if (bp->b_flags & B_LOCKED) {
                    /* The journal alone may write it, and may be waiting for this thread. */
                    brelsel(bp, 0);
                    mutex_exit(&bufcache_lock);
                    return nullptr;
                }
                /* Started here, awaited above: a write that waits may be put off, and then lost. */
                bp->b_cflags |= BC_NOCACHE;
                mutex_exit(&bufcache_lock);
                bawrite(bp);
                mutex_enter(&bufcache_lock);
                continue;
            }
            bremfree(bp);
            preserve = true;
            break;
        }
        if (!(bp = getnewbuf(slpflag, slptimeo, false)))
            continue;
        if (incore(vp, block)) {
            /* Somebody was faster while we slept. */
            brelsel(bp, 0);
            continue;
        }
        chain_of(vp, block).push_front(bp);
        bp->b_blkno = bp->b_lblkno = bp->b_rawblkno = block;
        mutex_enter(vp->v_interlock);
        bgetvp(vp, bp);
        mutex_exit(vp->v_interlock);
        preserve = false;
        break;
    }
    mutex_exit(&bufcache_lock);

    if (bp->b_flags & B_LOCKED) {
        KASSERT(bp->b_bufsize >= size);
    } else if (bp->b_bcount != size && allocbuf(bp, size, preserve)) {
        mutex_guard guard(bufcache_lock);
        brelsel(bp, BC_INVAL);
        return nullptr;
    }
    bp->b_iopri = BPRIO_TIMELIMITED;
    return bp;
}

buf *getblk(vnode *vp, daddr_t block, int size, int slpflag, int slptimeo)
{
    buf *bp = take_cached(vp, block, size);
    if (!bp)
        bp = getblk_slowly(vp, block, size, slpflag, slptimeo);
    if (bp)
        bp->b_flags &= ~B_SOUND;
    return bp;
}

buf *geteblk(int size)
{
    buf *bp;
    {
        mutex_guard guard(bufcache_lock);
        while (!(bp = getnewbuf(0, 0, false)))
            ;
        bp->b_cflags |= BC_INVAL;
        invalhash.push_front(bp);
    }
    bp->b_iopri = BPRIO_TIMELIMITED;
    [[maybe_unused]] const int error = allocbuf(bp, size, 0);
    KASSERT(error == 0);
    return bp;
}

/* Null: only for the page daemon. */
static void *get_memory(int size)
{
    pool &memory = bmempools[buf_mempoolidx(size)];
    for (;;) {
        if (void *data = pool_get(&memory, PR_NOWAIT))
            return data;
        mutex_guard guard(bufcache_lock);
        if (buf_drain(1) > 0)
            continue;
        if (may_not_wait())
            return nullptr;
        cv_timedwait(&needbuffer_cv, &bufcache_lock, hz / 4);
    }
}

/* How much may go now. With bufcache_lock. */
static unsigned can_release()
{
    const unsigned used = bytes_in_use();
    if (used < bufmem_lowater)
        return 0;
    if (bufmem > bufmem_hiwater)
        return min(bufmem - bufmem_hiwater, used - bufmem_lowater);
    const unsigned invalid = bufqueues[BQ_AGE].bq_bytes;
    const int demand = uvmexp.free_target - uvm_availmem(false);
    if (demand < 0)
        return invalid;
    return max(invalid,
               min(min(131072u, (bufmem - bufmem_lowater) / 16), unsigned(demand) * PAGE_SIZE));
}

/* Free the memory of one buffer. */
static int buf_trim() LETS_GO(bufcache_lock)
{
    buf *bp = getnewbuf(PCATCH, 1, true);
    if (!bp)
        return 0;
    KASSERT((bp->b_cflags & BC_WANTED) == 0);
    const int size = bp->b_bufsize;
    bufmem -= size;
    if (size > 0) {
        pool_put(&bmempools[buf_mempoolidx(size)], bp->b_data);
        bp->b_bufsize = bp->b_bcount = 0;
    }
    brelsel(bp, 0);
    return size;
}

int buf_drain(int bytes)
{
    KASSERT(mutex_owned(&bufcache_lock));
    int freed = 0;
    while (freed < bytes && bytes_in_use() > bufmem_lowater) {
        const int size = buf_trim();
        if (size == 0)
            break;
        freed += size;
    }
    return freed;
}

static void trim_surplus()
{
    mutex_guard guard(bufcache_lock);
    while (can_release() > 0) {
        if (preempt_needed()) {
            mutex_exit(&bufcache_lock);
            preempt();
            mutex_enter(&bufcache_lock);
        }
        if (buf_trim() == 0)
            return;
    }
}

int allocbuf(buf *bp, int size, int preserve)
{
    const int wanted = rounded_size(size), old = bp->b_bufsize;
    const int old_count = std::exchange(bp->b_bcount, size);
    if (wanted != old) {
        void *data = get_memory(wanted);
        if (!data) {
            bp->b_bcount = old_count;
            return ENOMEM;
        }
        {
            /* Its queue knows how much memory it has. */
            mutex_guard guard(bufcache_lock);
            if (bp->b_freelistindex != -1)
                take_off_queue(bp);
        }
        if (old > 0) {
            if (preserve)
                memcpy(data, bp->b_data, min(old, wanted));
            pool_put(&bmempools[buf_mempoolidx(old)], bp->b_data);
        }
        bp->b_data = data;
        bp->b_bufsize = wanted;
        mutex_enter(&bufcache_lock);
        bufmem += wanted - old;
        const bool surplus = bufmem > bufmem_hiwater;
        mutex_exit(&bufcache_lock);
        if (surplus)
            trim_surplus();
    }
    if (mount *mp = journalled_mount(bp->b_vp))
        mp->mnt_wapbl_op->wo_wapbl_resize_buf(mp->mnt_wapbl, bp, old, old_count);
    return 0;
}

/* It has nothing worth keeping, and nobody shall pass it in search of another block. */
static void release_invalid(buf *bp) REQUIRES(bufcache_lock)
{
    check_out_buffer(bp);
    if (bp->b_flags & B_LOCKED)
        if (mount *mp = journalled_mount(bp->b_vp)) {
            KASSERT(bp->b_iodone != mp->mnt_wapbl_op->wo_wapbl_biodone);
            mp->mnt_wapbl_op->wo_wapbl_remove_buf(mp->mnt_wapbl, bp);
        }
    kmutex *lock = bp->b_objlock;
    mutex_enter(lock);
    mutex_is_also(*lock, *bp->b_objlock);
    bp->b_oflags &= ~(BO_DONE | BO_DELWRI);
    if (vnode *vp = bp->b_vp) {
        reassignbuf(bp, vp);
        brelvp(bp);
    } else {
        KASSERT(lock == &buffer_lock);
    }
    mutex_exit(lock);
    cv_broadcast(&bp->b_busycv);
    if (bp->b_bufsize > 0)
        put_on_queue(bp, BQ_AGE, true);
}

/*
 * Changes that were to be written some day have not been. The buffer has them still: several files
 * may have theirs in it, and who made them is not there to make them again. It is dirty before
 * anybody hears that the write has ended. But if the disk never takes them, the memory is needed.
 */
void keep_changes(buf *bp)
{
    constexpr int most_failures = 4;
    if (bp->b_cflags & (BC_INVAL | BC_NOCACHE))
        return;
    if (++bp->b_failures == most_failures)
        return;
    bp->b_cflags = (bp->b_cflags & ~BC_AGE) | BC_REFUSED; /* nobody can have its place yet */
    bp->b_oflags |= BO_DELWRI;
    reassignbuf(bp, bp->b_vp);
}

static void end_delayed_write(buf *bp) REQUIRES(bufcache_lock)
{
    mutex_guard guard(*bp->b_objlock);
    bp->b_oflags &= ~BO_OWED;
    if (bp->b_oflags & BO_DELWRI) {
        bp->b_error = 0;
        bp->b_oflags &= ~BO_DONE;
    } else {
        bp->b_failures = 0;
        bp->b_cflags &= ~BC_REFUSED;
    }
}

void brelsel(buf *bp, unsigned set)
{
    KASSERT(mutex_owned(&bufcache_lock));
    KASSERT((bp->b_cflags & BC_BUSY) != 0);
    KASSERT(!cv_has_waiters(&bp->b_done));
    KASSERT(!bp->b_iodone);
    bp->b_cflags |= set;
    if (bp->b_freelistindex != -1 && !(bp->b_cflags & BC_VFLUSH))
        take_off_queue(bp);
    if (bp->b_oflags & BO_OWED)
        end_delayed_write(bp);
    cv_signal(&needbuffer_cv);
    if (bp->b_cflags & BC_WANTED)
        bp->b_cflags &= ~(BC_WANTED | BC_AGE);
    if (bp->b_flags & B_COWDONE && !(bp->b_oflags & BO_DELWRI))
        bp->b_flags &= ~B_COWDONE;
    if (bp->b_flags & B_LOCKED)
        bp->b_error = 0;
    if (bp->b_cflags & BC_NOCACHE || bp->b_error != 0)
        bp->b_cflags |= BC_INVAL;

    bool queued = false;
    if (bp->b_cflags & BC_VFLUSH) {
        bp->b_cflags &= ~BC_VFLUSH;
        queued =
            !(bp->b_cflags & (BC_INVAL | BC_AGE)) && !(bp->b_flags & B_LOCKED) && bp->b_error == 0;
        if (!queued && bp->b_freelistindex != -1)
            bremfree(bp);
    }
    if (queued && bp->b_freelistindex != -1)
        ; /* it was written where it stood */
    else if (bp->b_bufsize <= 0 || bp->b_cflags & BC_INVAL)
        release_invalid(bp);
    else
        put_on_queue(bp, bp->b_flags & B_LOCKED  ? BQ_LOCKED
                         : bp->b_cflags & BC_AGE ? BQ_AGE
                                                 : BQ_LRU);

    bp->b_cflags &= ~(BC_AGE | BC_USED | BC_BUSY | BC_NOCACHE);
    bp->b_flags &= ~B_ASYNC;
    if (bp->b_bufsize > 0) {
        cv_signal(&bp->b_busycv);
        return;
    }
    cv_broadcast(&bp->b_busycv);
    buf_destroy(bp);
    bufs_out--;
    pool_cache_put(buf_cache, bp);
}

/* A valid block that only goes back to its queue, with nobody waiting for that. */
static bool needs_nothing(const buf *bp) REQUIRES(bufcache_lock)
{
    const bool is_locked = bp->b_flags & B_LOCKED;
    return (bp->b_cflags & ~BC_USED) == BC_BUSY && !(bp->b_flags & B_ASYNC) &&
           is_locked == (bp->b_freelistindex == BQ_LOCKED) && !(bp->b_oflags & BO_OWED) &&
           bp->b_error == 0 && bp->b_bufsize > 0 && !cv_has_waiters(&bp->b_busycv) &&
           !cv_has_waiters(&needbuffer_cv);
}

[[gnu::noinline]] static void brelse_with(buf *bp, unsigned set)
{
    mutex_guard guard(bufcache_lock);
    brelsel(bp, set);
}

void brelse(buf *bp, unsigned set)
{
    if (set != 0) {
        brelse_with(bp, set);
        return;
    }
    mutex_guard guard(bufcache_lock);
    if (!needs_nothing(bp)) {
        brelsel(bp, 0);
        return;
    }
    KASSERT(!bp->b_iodone);
    if (!(bp->b_oflags & BO_DELWRI))
        bp->b_flags &= ~B_COWDONE;
    const bool keeps_place = bp->b_freelistindex == BQ_LRU;
    if (bp->b_freelistindex == -1)
        put_on_queue(bp, BQ_LRU);
    bp->b_cflags = keeps_place ? int{BC_USED} : 0;
}

void binvalbuf(vnode *vp, daddr_t block)
{
    mutex_enter(&bufcache_lock);
    while (buf *bp = incore(vp, block)) {
        const int error = bbusy(bp, false, 0, nullptr);
        if (error == EPASSTHROUGH)
            continue;
        if (error) /* the page daemon leaves it alone */
            break;
        bremfree(bp);
        if (bp->b_oflags & BO_DELWRI) {
            bp->b_cflags |= BC_NOCACHE;
            mutex_exit(&bufcache_lock);
            bwrite(bp);
            return;
        }
        brelsel(bp, BC_INVAL);
        break;
    }
    mutex_exit(&bufcache_lock);
}
