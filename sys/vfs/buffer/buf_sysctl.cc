/* kern.buf lists the cache; vm.bufcache and the water marks say how large it is. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/hashstat.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/pager/pager.h"
#include "vfs/buffer/buf_impl.h"
#include <climits>

// Serves the buffer cache to sysctl: a listing of the queued buffers, the settings of its size
// with the bytes in use, and figures on the hash table. For a listing, sysctl_dobuf() checks the
// request and lets list_buffers() walk the queues, each buffer being turned into a buf_record and
// copied out with bufcache_lock let go. If a queue changes meanwhile, it starts over. A new
// setting is checked first, then stored, and the cache is drained towards the high mark.
// buf_create_nodes() makes these nodes known.
enum : int { KERN_BUF = 76 };

/* A buffer, as programs get it. */
struct buf_record {
    std::uint32_t b_flags; /* all three words */
    std::uint32_t b_error;
    std::uint32_t b_prio;
    std::uint32_t b_dev;
    std::uint64_t b_bufsize;
    std::uint64_t b_bcount;
    std::uint64_t b_resid;
    std::uint64_t b_addr;
    std::uint64_t b_blkno;
    std::uint64_t b_rawblkno;
    std::uint64_t b_iodone;
    std::uint64_t b_proc;
    std::uint64_t b_vp;
    std::uint64_t b_saveaddr;
    std::uint64_t b_lblkno;
};
// Programs rely on this layout: 4 * 4 bytes and 11 * 8 bytes make 104, without padding.
static_assert(sizeof(buf_record) == 104);

template <class T>
static std::uint64_t address(T *p, bool expose)
{
    std::uint64_t value = reinterpret_cast<std::uintptr_t>(p);
    // Equal pointers still give equal values, so that records of the same vnode can be matched
    // without showing where it is.
    if (!expose) {
        std::uint64_t hashed;
        hash_value(&hashed, sizeof(hashed), &value, sizeof(value));
        value = hashed;
    }
    return value;
}

static void describe_buf(const buf *bp, bool expose, buf_record *record)
{
    *record = {};
    record->b_flags = bp->b_flags | bp->b_cflags | bp->b_oflags;
    record->b_error = bp->b_error;
    record->b_prio = bp->b_iopri;
    record->b_dev = std::uint32_t(bp->b_dev);
    record->b_bufsize = std::int64_t{bp->b_bufsize};
    record->b_bcount = std::int64_t{bp->b_bcount};
    record->b_resid = std::int64_t{bp->b_resid};
    record->b_addr = address(static_cast<const char *>(bp->b_data), expose);
    record->b_blkno = bp->b_blkno;
    record->b_rawblkno = bp->b_rawblkno;
    record->b_iodone = address(bp->b_iodone, expose);
    record->b_proc = address(bp->b_uproc, expose);
    record->b_vp = address(bp->b_vp, expose);
    record->b_saveaddr = address(static_cast<const char *>(bp->b_saveaddr), expose);
    record->b_lblkno = bp->b_lblkno;
}

namespace
{

struct listing {
    const sysctl_request *request;
    std::size_t element; /* what the caller wants for each record: more, or less */
    int count;
    bool expose;
    std::size_t done;
    std::size_t needed;
};

} // namespace

/* With the cache locked, but for the copying. EAGAIN: the queue has changed, begin again. */
static int list_queue(listing &ls, bufqueue &queue) LETS_GO(bufcache_lock)
{
    const sysctl_request *r = ls.request;
    for (buf *bp = queue.bq_head.first(); bp; bp = queue.bq_head.next(bp)) {
        // Noted before the lock is let go for the copying. If bp leaves the queue then, the cursor
        // no longer equals it, and following its link would lead astray, so the listing ends with
        // EAGAIN.
        queue.bq_cursor = bp;
        // done grows only by an element that fits, so the subtraction cannot wrap. With 200 bytes
        // and elements of 104, the first is copied; the second finds 96 left and is only added to
        // needed, which becomes 208.
        if (*r->oldlenp - ls.done >= ls.element && ls.count > 0) {
            buf_record record;
            describe_buf(bp, ls.expose, &record);
            mutex_exit(&bufcache_lock);
            const int error =
                sysctl_copyout(r->l, &record, r->oldp + ls.done, min(ls.element, sizeof(record)));
            mutex_enter(&bufcache_lock);
            if (error)
                return error;
            if (queue.bq_cursor != bp)
                return EAGAIN;
            ls.done += ls.element;
        }
        ls.needed += ls.element;
        if (ls.count > 0 && ls.count != INT_MAX)
            ls.count--;
    }
    return 0;
}

static int list_buffers(listing &ls)
{
    mutex_guard guard(bufcache_lock);
    for (bufqueue &queue : bufqueues)
        if (int error = list_queue(ls, queue))
            return error;
    return 0;
}

static int sysctl_dobuf(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    if (r->namelen != 4)
        return EINVAL;
    const int element = r->name[2], count = r->name[3];
    if (r->name[0] != 0 || r->name[1] != 0 || element < 1 || count < 0)
        return EINVAL;
    // Only the size is asked for: room for 20 more buffers than there are now, as their number may
    // grow before the next call. With 100 buffers and elements of 104 bytes that is 12480.
    if (!r->oldp) {
        *r->oldlenp = std::size_t(bufs_out + 20) * element;
        return 0;
    }

    const bool expose = !r->l || get_expose_address(proc_of(r->l));
    int error = EAGAIN;
    for (int tries = 0; error == EAGAIN && tries < 100; tries++) {
        listing ls = {r, std::size_t(element), count, expose, 0, 0};
        const tree_unlocked open;
        error = list_buffers(ls);
        if (error == 0)
            *r->oldlenp = ls.needed;
    }
    return error;
}

static int sysctl_bufvm_update(const sysctl_request *r, const sysctlnode *node)
{
    // A copy, so that a value that fails a check below never reaches the variable.
    unsigned value = *static_cast<unsigned *>(static_cast<void *>(node->sysctl_data));
    if (int error = sysctl_lookup_in(r, node, value); error || !r->newp)
        return error;

    void *which = node->sysctl_data;
    if (which == &bufcache) {
        if (value > 100)
            return EINVAL;
        bufcache = value;
        buf_set_watermarks(buf_memcalc());
    } else if (which == &bufmem_lowater) {
        // In 64 bits with a sign, a low mark above the high one gives a negative difference and is
        // refused; an unsigned one would wrap to a large number.
        if (std::int64_t{bufmem_hiwater} - value < 16)
            return EINVAL;
        bufmem_lowater = value;
    } else {
        /* Some who need a block have another one in hand. */
        if (std::int64_t{value} - bufmem_lowater < 16 || value < 2 * MAXPHYS)
            return EINVAL;
        bufmem_hiwater = value;
    }

    // Destroyed after the guard, so bufcache_lock is already free when the tree is locked again.
    const tree_unlocked open;
    mutex_guard guard(bufcache_lock);
    while (bufmem > bufmem_hiwater && buf_drain((bufmem - bufmem_hiwater) / 2048) > 0)
        ;
    return 0;
}

static int bufhash_stats(hashstat_record *record, bool fill)
{
    strlcpy(record->hash_name, "bufhash", sizeof(record->hash_name));
    strlcpy(record->hash_desc, "buffer hash", sizeof(record->hash_desc));
    if (!fill)
        return 0;
    record->hash_size = buf_hash_size();
    // bufcache_lock is not held over the table, so the sums are a picture and not exact.
    for (unsigned i = 0; i < buf_hash_size(); i++) {
        const unsigned length = buf_hash_chain_length(i);
        record->hash_used += length > 0;
        record->hash_items += length;
        record->hash_maxchain = max(record->hash_maxchain, std::uint64_t{length});
        preempt_point();
    }
    return 0;
}

void buf_create_nodes()
{
    const sysctl_item kern[] = {
        {.number = KERN_BUF, .name = "buf", .type = CTLTYPE_NODE, .handler = sysctl_dobuf}};
    // bufmem has no write flag and no handler. The others share one handler, which tells them
    // apart by the address in .data.
    const sysctl_item vm[] = {
        {.number = CTL_CREATE,
         .name = "bufcache",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = &bufcache,
         .handler = sysctl_bufvm_update},
        {.number = CTL_CREATE, .name = "bufmem", .type = CTLTYPE_INT, .data = &bufmem},
        {.number = CTL_CREATE,
         .name = "bufmem_lowater",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = &bufmem_lowater,
         .handler = sysctl_bufvm_update},
        {.number = CTL_CREATE,
         .name = "bufmem_hiwater",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = &bufmem_hiwater,
         .handler = sysctl_bufvm_update},
    };
    sysctl_create_items(CTL_KERN, kern);
    sysctl_create_items(CTL_VM, vm);
    hashstat_register("bufhash", bufhash_stats);
}
