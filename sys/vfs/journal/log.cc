/*
 * Gathers a commit's records in a few large buffers, writes these round the ring without waiting
 * for each, and then makes them count with a header. A commit calls log_seek, log_put for each
 * piece, log_finish, and wapbl_write_commit only if that returned 0. Errors of single transfers
 * collect in jl_error until log_finish hands them over. Nothing here takes a lock or looks for
 * room in the ring: the caller sees to both.
 */
#include "vfs/journal/log.h"
#include "abi/disk.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/io.h"
#include "vfs/vnode/spec.h"

static constexpr std::size_t TRANSFER = 65536;

constinit int wapbl_flush_disk_cache = 1, wapbl_verbose_commit = 0, wapbl_allow_dpofua = 0,
              wapbl_journal_iobufs = 4;

static constexpr struct {
    evcnt journal_log::*counter;
    const char *name;
} events[] = {
    {&journal_log::jl_commits, "commit"},
    {&journal_log::jl_writes, "journal write total"},
    {&journal_log::jl_early_writes, "journal write finished async"},
    {&journal_log::jl_homes, "metadata async write"},
    {&journal_log::jl_syncs, "cache flush"},
};

/* Can it write a single block past its cache? */
static bool writes_through(vnode *devvp)
{
    std::uint32_t bits = 0;
    return wapbl_allow_dpofua && VOP_IOCTL(devvp, DIO_GETCACHE, &bits, FREAD, FSCRED) == 0 &&
           bits & DISK_CACHE_FUA;
}

void log_open(journal_log *jl, const fsid_t &id)
{
    const std::size_t block = log_block_size(jl);
    // Members not named here start at 0, among them the generation, which is how
    // wapbl_write_commit knows a first commit.
    jl->jl_header = kmem_new_sized<journal_header>(block);
    *jl->jl_header = {.wc_type = WAPBL_WC_HEADER,
                      .wc_len = std::int32_t(block),
                      .wc_version = 1,
                      .wc_log_dev_bshift = std::uint32_t(jl->jl_bshift),
                      .wc_fs_dev_bshift = std::uint32_t(jl->jl_bshift),
                      .wc_circ_off = jl->jl_circ_off,
                      .wc_circ_size = jl->jl_circ_size};
    jl->jl_scratch = kmem_alloc_array<std::uint8_t>(block);
    // Kept for the journal's lifetime, as log_close frees by this count even if the setting has
    // changed since.
    jl->jl_count = min(wapbl_journal_iobufs, 64);
    jl->jl_transfers = kmem_zalloc_array<log_transfer>(std::size_t(jl->jl_count));
    for (int i = 0; i < jl->jl_count; i++)
        jl->jl_transfers[i].lt_data = kmem_alloc_array<std::uint8_t>(TRANSFER);
    snprintf(jl->jl_event_group, sizeof(jl->jl_event_group), "wapbl fsid 0x%x/0x%x", id.val[0],
             id.val[1]);
    for (const auto &event : events)
        evcnt_attach_dynamic(&(jl->*event.counter), EVCNT_TYPE_MISC, nullptr, jl->jl_event_group,
                             event.name);
}

// Does not wait for transfers, so log_finish must have run after the last log_put.
void log_close(journal_log *jl)
{
    for (const auto &event : events)
        evcnt_detach(&(jl->*event.counter));
    for (int i = 0; i < jl->jl_count; i++)
        kmem_free_array(jl->jl_transfers[i].lt_data, TRANSFER);
    kmem_free_array(jl->jl_transfers, std::size_t(jl->jl_count));
    kmem_free_array(jl->jl_scratch, log_block_size(jl));
    kmem_free(jl->jl_header, log_block_size(jl));
}

/* --- Records. --- */

static daddr_t device_block(const journal_log *jl, off_t offset)
{
    // In bytes first, then in device units: with a shift of 12, jl_pbn 100 and offset 8192 it is
    // (409600 + 8192) / 512 = 816.
    return ((jl->jl_pbn << jl->jl_bshift) + offset) / DEV_BSIZE;
}

static void wait_for(journal_log *jl, log_transfer *transfer)
{
    buf *bp = transfer->lt_bp;
    if (!bp)
        return;
    // Must be read before the wait, after which every transfer is done and the buf is gone.
    if (bp->b_oflags & BO_DONE)
        jl->jl_early_writes.ev_count++;
    transfer->lt_bp = nullptr;
    // The first error stays; later transfers are still waited for, so that their bufs are given
    // back.
    if (int error = wapbl_finish_io(bp); error && jl->jl_error == 0)
        jl->jl_error = error;
}

/* What the current transfer has; the next one is free then. */
static void send_log(journal_log *jl)
{
    if (jl->jl_filled == 0)
        return;
    log_transfer *transfer = &jl->jl_transfers[jl->jl_current];
    transfer->lt_bp = wapbl_start_io(transfer->lt_data, jl->jl_filled, jl->jl_devvp,
                                     device_block(jl, jl->jl_at), 0);
    jl->jl_writes.ev_count++;
    // Only now, since the transfer above was started from the old position and length; this also
    // wraps at the ring's end.
    log_seek(jl, jl->jl_at + off_t(jl->jl_filled));
    jl->jl_current = (jl->jl_current + 1) % jl->jl_count;
    // log_put fills this buffer next, so its earlier write must be over. With four buffers, up to
    // three stay under way.
    wait_for(jl, &jl->jl_transfers[jl->jl_current]);
}

void log_seek(journal_log *jl, off_t offset)
{
    jl->jl_filled = 0;
    // 0 stands for an empty log, and the ring's end is the same place as its start.
    jl->jl_at =
        offset == 0 || offset == jl->jl_circ_off + jl->jl_circ_size ? jl->jl_circ_off : offset;
}

void log_put(journal_log *jl, const void *data, std::size_t length)
{
    const off_t end = jl->jl_circ_off + jl->jl_circ_size;
    auto *from = static_cast<const std::uint8_t *>(data);
    while (length > 0) {
        // Never 0 here: a piece that reaches the ring's end is sent at once, which moves jl_at
        // back to the start.
        const off_t left = end - jl->jl_at - off_t(jl->jl_filled);
        std::size_t piece = min(length, TRANSFER - jl->jl_filled);
        piece = left < off_t(piece) ? std::size_t(left) : piece;
        std::uint8_t *to = jl->jl_transfers[jl->jl_current].lt_data + jl->jl_filled;
        memcpy(to, from, piece);
        from += piece;
        length -= piece;
        jl->jl_filled += piece;
        // One transfer is one contiguous run on the disk, so it ends at the ring's end even if the
        // buffer has room. With 61440 bytes filled and 8192 to put, 4096 go out with this buffer
        // and 4096 begin the next.
        if (jl->jl_filled == TRANSFER || left == off_t(piece))
            send_log(jl);
    }
}

int log_finish(journal_log *jl)
{
    send_log(jl);
    for (int i = 0; i < jl->jl_count; i++)
        wait_for(jl, &jl->jl_transfers[i]);
    const int error = jl->jl_error;
    // The next commit starts without the errors of this one.
    jl->jl_error = 0;
    return error;
}

/* --- Headers. --- */

static int sync_cache(journal_log *jl, const char *which)
{
    if (!wapbl_flush_disk_cache)
        return 0;
    timespec begin, end;
    nanouptime(&begin);
    const int error = wapbl_cache_sync(jl->jl_devvp);
    jl->jl_syncs.ev_count++;
    if (wapbl_verbose_commit >= 2) {
        nanouptime(&end);
        end = end - begin;
        printf("wapbl_cache_sync: %s: dev 0x%llx %llu.%09d\n", which,
               std::uint64_t{spec_node_dev(jl->jl_devvp)}, std::uint64_t(end.tv_sec),
               int(end.tv_nsec));
    }
    return error;
}

/* The headers take turns: half of one may get written. */
static int write_header(journal_log *jl)
{
    journal_header *wc = jl->jl_header;
    // Generation 6 goes to the first log block and 7 to the second, so the header before this one
    // stays whole if the write is cut short.
    return wapbl_finish_io(wapbl_start_io(wc, log_block_size(jl), jl->jl_devvp,
                                          device_block(jl, wc->wc_generation % 2 << jl->jl_bshift),
                                          jl->jl_header_flags));
}

int wapbl_write_commit(journal_log *jl, off_t head, off_t tail)
{
    journal_header *wc = jl->jl_header;
    timespec now;
    getnanotime(&now);
    wc->wc_head = head;
    wc->wc_tail = tail;
    wc->wc_time = std::uint64_t(now.tv_sec);
    wc->wc_timensec = std::uint32_t(now.tv_nsec);
    // The disk is asked again only when the setting has changed, not for every commit.
    if (jl->jl_allow_dpofua != wapbl_allow_dpofua) {
        jl->jl_allow_dpofua = wapbl_allow_dpofua;
        jl->jl_header_flags = writes_through(jl->jl_devvp) ? B_MEDIA_FUA : 0u;
    }
    /* What the header speaks of, and what it no longer needs to, comes first. */
    int error = sync_cache(jl, "1");
    if (error == 0)
        error = write_header(jl);
    // The generation moves on only after a good write. From 0, both headers are written, as 0 and
    // 1, and the next commit has 2.
    if (error == 0 && wc->wc_generation++ == 0) {
        /* The other one is of an earlier journal, or older than this by all numbers. */
        error = write_header(jl);
        wc->wc_generation++;
    }
    // Once this returns, the caller may write over what the old header still needed, so the new
    // one must be on the medium. A header written past the cache is there already.
    if (error == 0 && !(jl->jl_header_flags & B_MEDIA_FUA))
        error = sync_cache(jl, "2");
    jl->jl_commits.ev_count += error == 0;
    return error;
}
