/* A journal in words, for the debugger. */
#include "vfs/vnode/print.h"
#include "kern/base/printf.h"
#include "vfs/journal/commit.h"

// The first three lists are counted in `printed`, which picks between formats that differ only in
// how they end. Buffers are compared with wl_bufcount: of seven, the sixth ends its line and the
// seventh has no comma. The other two don't look for a last one, so theirs keeps its comma.
static void print_transaction(const wapbl *wl, vfs_print_function *print) SYSTEM_STANDS_STILL
{
    int printed = 0;
    print("bufs =");
    for (const buf &bp : wl->wl_bufs)
        print(++printed == wl->wl_bufcount ? " %p" : printed % 6 ? " %p," : " %p,\n\t", &bp);
    print("\ndealloced blks = ");
    printed = 0;
    for (const wapbl_dealloc &wd : wl->wl_dealloclist)
        print(++printed % 4 ? " %lld:%d," : " %lld:%d,\n\t", wd.wd_blkno, int(wd.wd_len));
    print("\nregistered inodes = ");
    printed = 0;
    // The mask is the highest index of the table, not its size, so it is included.
    for (unsigned long i = 0; i <= wl->wl_inohashmask; i++)
        for (const wapbl_ino &wi : wl->wl_inohash[i])
            print(++printed % 4 ? " %llu/0%06o," : " %llu/0%06o,\n\t", std::uint64_t{wi.wi_ino},
                  wi.wi_mode);
    // Two passes over the same transfers: a null lt_bp means that one is free.
    for (const bool busy : {false, true}) {
        print(busy ? "\niobufs busy =" : "\niobufs free =");
        for (int i = 0; i < wl->wl_log.jl_count; i++)
            if (const log_transfer &transfer = wl->wl_log.jl_transfers[i];
                busy == (transfer.lt_bp != nullptr))
                print(" %p", &transfer);
    }
    print("\n");
}

// No lock is taken here, so nobody may change the lists while they are walked.
void wapbl_print(wapbl *wl, int full, vfs_print_function *print) SYSTEM_STANDS_STILL
{
    const journal_log &jl = wl->wl_log;
    print("wapbl %p", wl);
    print("\nlogvp = %p, devvp = %p, logpbn = %lld\n", jl.jl_devvp, jl.jl_devvp, jl.jl_pbn);
    print("circ = %zu, header = %zu, head = %lld tail = %lld\n", std::size_t(jl.jl_circ_size),
          std::size_t(jl.jl_circ_off), wl->wl_head, wl->wl_tail);
    print("fs_dev_bshift = %d, log_dev_bshift = %d\n", jl.jl_bshift, jl.jl_bshift);
    // The journal keeps one error, not a number of them: errcnt is 0 or 1, and the entries below
    // repeat the same value.
    print("bufcount = %zu, bufbytes = %zu bcount = %zu reclaimable = %zu reserved = %zu errcnt = "
          "%d\n",
          std::size_t(wl->wl_bufcount), wl->wl_bufbytes, wl->wl_bcount, wl->wl_reclaimable_bytes,
          wl->wl_reserved_bytes, wl->wl_error != 0);
    print("\tdealloccnt = %d, dealloclim = %d\n", wl->wl_dealloccnt, MOST_DEALLOCATIONS);
    print("\tinohashcnt = %d, inohashmask = 0x%08x\n", wl->wl_inohashcnt,
          unsigned(wl->wl_inohashmask));
    print("entries:\n");
    for (const wapbl_entry &we : wl->wl_entries)
        print("\tbufcount = %zu, reclaimable = %zu, error = %d\n", std::size_t(we.we_bufcount),
              we.we_reclaimable_bytes, wl->wl_error != 0);
    if (full)
        print_transaction(wl, print);
}

// Null is allowed and prints nothing.
void wapbl_dump(wapbl *wl)
{
    if (wl)
        wapbl_print(wl, 1, printf);
}
