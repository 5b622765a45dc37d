/*
 * Tests the cache of directory positions, first with the server's cookies alone and then with
 * translated 32-bit ones. Each test enters positions in a `directory` and looks them up before and
 * after nfs_invaldircache(). Entries from enter() and find() have to be put back before the test
 * ends, because the destructor flushes by force, which asserts that only the cache still refers to
 * them.
 */
#include "kern/test/ktest.h"
#include "kern/test/nfs_mount.h"
#include <initializer_list>

namespace
{
/* A directory that nobody reads. */
struct directory : test_mount {
    explicit directory(int flags) : test_mount(NFSMNT_VERS3 | flags) { vn.v_type = VDIR; }
    ~directory() { nfs_donedircache(&vn); }

    nfs_dcentry *enter(std::uint64_t cookie, std::uint64_t block, int entry)
    {
        nfs_dcentry *dc = nfs_enterdircache(&vn, cookie, block, entry);
        KCHECK(dc->dc_owncookie == cookie);
        return dc;
    }
    nfs_dcentry *find(std::uint64_t cookie, bool translated = false)
    {
        return nfs_searchdircache(&vn, cookie, translated);
    }
    void put(nfs_dcentry *dc) { nfs_putdircache(&node, dc); }
    bool knows(std::uint64_t cookie)
    {
        nfs_dcentry *dc = find(cookie);
        if (dc)
            put(dc);
        return dc != nullptr;
    }
};
} // namespace

KTEST(directory_cookies_lead_to_their_blocks)
{
    directory dir(0);

    // There is no table yet: cookie 0 is answered before the table is looked at, and 7 gets null
    // for want of one.
    KCHECK_EQ(dir.find(0), &dzero);
    KCHECK_EQ(dir.find(7), nullptr);
    KCHECK_EQ(nfs_enterdircache(&dir.vn, 0, 0, 0), &dzero);
    dir.put(&dzero);

    /* More than it keeps: the oldest go. */
    const std::uint64_t stride = 0x100000001;
    // 595 cookies go in, so the first 10 are evicted. The 35th, for example, is entry 5 of the
    // block that starts at one stride.
    for (int i = 1; i <= NFS_DIRCACHE_MAX + 10; i++)
        dir.put(dir.enter(i * stride, i / 30 * stride, i % 30));
    KCHECK_EQ(dir.node.n_dircount, NFS_DIRCACHE_MAX);
    for (int i = 1; i <= NFS_DIRCACHE_MAX + 10; i++) {
        nfs_dcentry *dc = dir.find(i * stride);
        KCHECK_EQ(dc != nullptr, i > 10);
        if (!dc)
            continue;
        KCHECK(dc->dc_blkcookie == i / 30 * stride && dc->dc_entryno == i % 30);
        dir.put(dc);
    }

    /* Who holds an entry keeps it as it was, while others see the new place. */
    nfs_dcentry *held = dir.find(20 * stride), *moved = dir.enter(20 * stride, 5, 1);
    KCHECK(held != moved);
    KCHECK_EQ(held->dc_entryno, 20);
    nfs_dcentry *found = dir.find(20 * stride);
    KCHECK_EQ(found, moved);
    KCHECK_EQ(dir.node.n_dircount, NFS_DIRCACHE_MAX);
    for (nfs_dcentry *dc : {held, moved, found})
        dir.put(dc);

    dir.node.n_flag |= NDIREOFKNOWN;
    nfs_invaldircache(&dir.vn, NFS_INVALDIRCACHE_KEEPEOF);
    KCHECK((dir.node.n_flag & NDIREOFKNOWN) != 0);
    KCHECK(!dir.knows(20 * stride));
    KCHECK_EQ(dir.node.n_dircount, 0);
}

KTEST(short_directory_cookies_outlast_their_blocks)
{
    directory dir(NFSMNT_XLATECOOKIE);

    /* 5 and 0x0500 are in the same list. */
    nfs_dcentry *first = dir.enter(5, 0, 3), *second = dir.enter(0x0500, 0, 4);
    KCHECK_EQ(first->dc_xlatecookie, 0x05000001u);
    KCHECK_EQ(second->dc_xlatecookie, 0x05000002u);
    dir.put(first);
    dir.put(second);
    // List 5 has given out numbers 1 and 2 so far. The next two name lists 65 and 255, past the
    // last one, 63.
    KCHECK_EQ(dir.find(0x05000003, true), nullptr);
    KCHECK_EQ(dir.find(0x41000000, true), nullptr);
    KCHECK_EQ(dir.find(0xff000001, true), nullptr);

    nfs_invaldircache(&dir.vn, 0);
    nfs_dcentry *dc = dir.find(0x05000001, true);
    KREQUIRE(dc);
    KCHECK(dc->dc_owncookie == 5 && dc->dc_blkcookie == 5 && dc->dc_entryno == 0);
    dir.put(dc);

    /* A stale one gets its new place, and keeps its cookie. */
    dc = dir.enter(0x0500, 9, 7);
    KCHECK_EQ(dc->dc_xlatecookie, 0x05000002u);
    KCHECK_EQ(dc->dc_entryno, 7);
    dir.put(dc);

    /* No cookie looks like the start of the directory, however many there were. */
    dir.node.n_dirgens[0] = 0xffffff;
    // Cookie 64 is 0x40, which the mask turns into list 0. The number after 0xffffff has 24 zero
    // bits and is passed over, so this entry gets 1.
    dc = dir.enter(64, 0, 1);
    KCHECK_EQ(dc->dc_xlatecookie, 1u);
    dir.put(dc);
}
