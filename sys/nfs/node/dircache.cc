/*
 * Finds the block and entry that a directory cookie leads to, with one hash table and one age
 * queue per directory. nfs_enterdircache() makes the table when it is first needed and records a
 * position; nfs_searchdircache() finds it again by either kind of cookie. Except for dzero, what
 * they return is counted and goes back with nfs_putdircache(). Lookups and insertions hold the
 * vnode's interlock, and memory for them is allocated before it is taken.
 */
#include "nfs/node/dircache.h"
#include "kern/alloc/kmem.h"
#include "lib/container/hash_table.h"
#include "nfs/nfsmount.h"
#include "nfs/node/nfsnode.h"
#include <utility>

constinit nfs_dcentry dzero = {};

bool nfs_translates_cookies(const vnode *vp)
{
    return VFSTONFS(vp->v_mount)->nm_flag & NFSMNT_XLATECOOKIE;
}

static int nfs_dirhash(std::uint64_t cookie)
{
    int sum = 0;

    // The bytes add up with their signs, and the mask brings even a negative sum into 0 to 63:
    // 0x0500 gives list 5, while 0xf0 counts as -16 and gives list 48.
    for (int shift = 0; shift < 64; shift += 8)
        sum += std::int8_t(cookie >> shift);
    return sum & (NFS_DIRCACHE_LISTS - 1);
}

void nfs_initdircache(vnode *vp)
{
    nfsnode *np = VTONFS(vp);
    unsigned long mask;
    auto table = hashinit<nfs_dclist>(NFS_DIRCACHE_LISTS, HASH_LIST, true, &mask);
    {
        // Two threads may each have made a table. The first to get here installs its own; the
        // other still has one in `table` after the block and frees it.
        mutex_guard guard(*vp->v_interlock);
        if (!np->n_dirhashtbl) {
            np->n_dirlru.init();
            np->n_dircount = 0;
            std::swap(np->n_dirhashtbl, table);
        }
    }
    if (table)
        hashdone(table, HASH_LIST, mask);
}

void nfs_donedircache(vnode *vp) HAS_IT_ALONE
{
    nfsnode *np = VTONFS(vp);

    if (!np->n_dirhashtbl)
        return;
    // The entries go before the table, since this call reaches nothing once n_dirhashtbl is null.
    nfs_invaldircache(vp, NFS_INVALDIRCACHE_FORCE);
    hashdone(std::exchange(np->n_dirhashtbl, nullptr), HASH_LIST, NFS_DIRCACHE_LISTS - 1);
}

void nfs_initdirxlatecookie(vnode *vp)
{
    nfsnode *np = VTONFS(vp);
    KASSERT(nfs_translates_cookies(vp));
    auto generations = kmem_zalloc_array<std::uint32_t>(NFS_DIRCACHE_LISTS);
    {
        mutex_guard guard(*vp->v_interlock);
        if (!np->n_dirgens)
            std::swap(np->n_dirgens, generations);
    }
    if (generations)
        kmem_free_array(generations, NFS_DIRCACHE_LISTS);
}

static nfs_dcentry *find_cookie(const nfsnode *np, std::uint64_t cookie)
    REQUIRES(np->n_vnode->v_interlock)
{
    for (nfs_dcentry &dc : np->n_dirhashtbl[nfs_dirhash(cookie)])
        if (dc.dc_owncookie == cookie)
            return &dc;
    return nullptr;
}

static nfs_dcentry *find_translated(const nfsnode *np, std::uint32_t cookie)
    REQUIRES(np->n_vnode->v_interlock)
{
    const unsigned list = cookie >> 24;

    // The top byte comes from the caller's cookie and can be up to 255, while the table has lists
    // 0 to 63.
    if (list >= unsigned{NFS_DIRCACHE_LISTS})
        return nullptr;
    for (nfs_dcentry &dc : np->n_dirhashtbl[list]) {
        if (dc.dc_xlatecookie != cookie)
            continue;
        /* What it stood in is gone: from now on a block begins here. */
        if (dc.dc_state & DCE_STALE) {
            dc.dc_blkcookie = dc.dc_owncookie;
            dc.dc_entryno = 0;
            dc.dc_state &= ~DCE_STALE;
        }
        return &dc;
    }
    return nullptr;
}

nfs_dcentry *nfs_searchdircache(vnode *vp, std::uint64_t cookie, bool translated)
{
    const nfsnode *np = VTONFS(vp);

    if (cookie == 0)
        return &dzero;
    mutex_guard guard(*vp->v_interlock);
    if (!np->n_dirhashtbl)
        return nullptr;
    nfs_dcentry *dc =
        translated ? find_translated(np, std::uint32_t(cookie)) : find_cookie(np, cookie);
    // The count goes up before the interlock is released, or the entry could be evicted and freed
    // before the caller uses it.
    if (dc)
        dc->dc_refcnt++;
    return dc;
}

static void nfs_putdircache_unlocked([[maybe_unused]] nfsnode *np, nfs_dcentry *dc)
    REQUIRES(np->n_vnode->v_interlock)
{
    if (dc == &dzero || --dc->dc_refcnt > 0)
        return;
    // nfs_unlinkdircache() clears dc_cached before it drops the cache's reference, so an entry
    // whose count reaches zero must be off both lists.
    KASSERT(!dc->dc_cached);
    kmem_delete(dc);
}

void nfs_putdircache(nfsnode *np, nfs_dcentry *dc)
{
    if (dc == &dzero)
        return;
    mutex_guard guard(*NFSTOV(np)->v_interlock);
    nfs_putdircache_unlocked(np, dc);
}

static void nfs_unlinkdircache(nfsnode *np, nfs_dcentry *dc) REQUIRES(np->n_vnode->v_interlock)
{
    KASSERT(dc != &dzero);
    if (!dc->dc_cached)
        return;
    nfs_dclist::remove(dc);
    np->n_dirlru.remove(dc);
    np->n_dircount--;
    dc->dc_cached = false;
    // This may free `dc`, so it comes last. An entry that someone still holds lives on outside the
    // cache until it is put back.
    nfs_putdircache_unlocked(np, dc);
}

namespace
{
struct position {
    std::uint64_t cookie, block;
    int entry;
};
} // namespace

static void set_position(nfs_dcentry *dc, const position &where)
{
    dc->dc_owncookie = where.cookie;
    dc->dc_blkcookie = where.block;
    dc->dc_entryno = where.entry;
    dc->dc_state = 0;
}

/* In 32 bits: the list, and a number that no other entry of the list had for long. Never 0. */
static std::uint32_t translated_cookie(const nfsnode *np, int list)
{
    constexpr std::uint32_t number_mask = 0xffffff;
    std::uint32_t *generation = &np->n_dirgens[list];

    // A number whose low 24 bits are zero is skipped, so 1 follows 0xffffff. Otherwise list 0
    // would yield cookie 0, which nfs_searchdircache() answers with dzero.
    do
        ++*generation;
    while (!(*generation & number_mask));
    return std::uint32_t(list) << 24 | (*generation & number_mask);
}

static void insert_entry(vnode *vp, nfs_dcentry *dc, const position &where)
    REQUIRES(vp->v_interlock)
{
    nfsnode *np = VTONFS(vp);
    const int list = nfs_dirhash(where.cookie);

    set_position(dc, where);
    if (nfs_translates_cookies(vp))
        dc->dc_xlatecookie = translated_cookie(np, list);
    // Lookups do not reorder the queue, so its first entry is the one inserted longest ago. It
    // leaves before the new one is linked, which keeps the count within NFS_DIRCACHE_MAX.
    if (np->n_dircount == NFS_DIRCACHE_MAX)
        nfs_unlinkdircache(np, np->n_dirlru.first());
    np->n_dirhashtbl[list].push_front(dc);
    np->n_dirlru.push_back(dc);
    np->n_dircount++;
    dc->dc_cached = true;
    dc->dc_refcnt = 1;
}

/* With a reference. Null: it takes a new entry, which the next try may use. */
static nfs_dcentry *try_to_enter(vnode *vp, const position &where, nfs_dcentry **spare)
{
    nfsnode *np = VTONFS(vp);
    mutex_guard guard(*vp->v_interlock);
    nfs_dcentry *dc = find_cookie(np, where.cookie);

    /* Programs have the cookie of a stale one, so it stays and tells the new place. */
    if (dc && dc->dc_state & DCE_STALE) {
        set_position(dc, where);
    } else if (!dc || dc->dc_blkcookie != where.block || dc->dc_entryno != where.entry) {
        if (!*spare)
            return nullptr;
        if (dc)
            nfs_unlinkdircache(np, dc);
        dc = std::exchange(*spare, nullptr);
        insert_entry(vp, dc, where);
    }
    // insert_entry() sets the count to 1 for the cache; this adds the caller's, so a new entry is
    // returned with 2.
    dc->dc_refcnt++;
    return dc;
}

nfs_dcentry *nfs_enterdircache(vnode *vp, std::uint64_t cookie, std::uint64_t block_cookie,
                               int entry)
{
    const nfsnode *np = VTONFS(vp);
    nfs_dcentry *spare = nullptr, *dc;

    if (cookie == 0)
        return &dzero;
    if (!np->n_dirhashtbl)
        nfs_initdircache(vp);
    if (!np->n_dirgens && nfs_translates_cookies(vp))
        nfs_initdirxlatecookie(vp);
    // One allocation is enough, as a try returns null only without a spare. If another thread
    // enters the same position meanwhile, the spare is left over and freed below.
    while (!(dc = try_to_enter(vp, {cookie, block_cookie, entry}, &spare)))
        spare = kmem_new<nfs_dcentry>();
    if (spare)
        kmem_delete(spare);
    return dc;
}

void nfs_invaldircache(vnode *vp, int flags)
{
    nfsnode *np = VTONFS(vp);
    const bool force = flags & NFS_INVALDIRCACHE_FORCE;

    if (vp->v_type != VDIR)
        panic("nfs: invaldircache: not dir");
    if (!(flags & NFS_INVALDIRCACHE_KEEPEOF))
        np->n_flag &= ~NDIREOFKNOWN;
    if (!np->n_dirhashtbl)
        return;

    mutex_guard guard(*vp->v_interlock);
    if (nfs_translates_cookies(vp) && !force) {
        for (nfs_dcentry &dc : np->n_dirlru)
            dc.dc_state |= DCE_STALE;
        return;
    }
    while (nfs_dcentry *dc = np->n_dirlru.first()) {
        // In a forced flush the cache must hold the only reference; an entry that a caller has not
        // put back trips this.
        KASSERT(!force || dc->dc_refcnt == 1);
        nfs_unlinkdircache(np, dc);
    }
    if (force && np->n_dirgens)
        kmem_free_array(std::exchange(np->n_dirgens, nullptr), NFS_DIRCACHE_LISTS);
}
