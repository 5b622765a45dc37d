/*
 * Remembers which vnode a name in a directory leads to, or that it leads nowhere. An entry stands
 * in its directory's tree, in one of two lists by age and, if it has a vnode, in that vnode's list
 * of names, which serves the way from a vnode to its path. Locks are taken in the order directory,
 * vnode's list, ages; whoever comes from the other end may just try. File systems get vnodes with
 * a reference, while path walks go from lock to lock and take one reference at the end.
 */
#include "vfs/name/namecache.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/file/access.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vfs_impl.h"
#include <climits>

static name_tree &entries_of(vnode *directory) REQUIRES(VNODE_TO_VIMPL(directory)->vi_nc_lock)
{
    return VNODE_TO_VIMPL(directory)->vi_nc_tree;
}

static name_list &names_of(vnode *vp) REQUIRES(VNODE_TO_VIMPL(vp)->vi_nc_listlock)
{
    return VNODE_TO_VIMPL(vp)->vi_nc_list;
}

/* In the order in which programs get them. */
enum counter : unsigned {
    NCS_GOODHITS,
    NCS_NEGHITS,
    NCS_BADHITS,   /* not wanted, and thrown away */
    NCS_FALSEHITS, /* the vnode was on its way out */
    NCS_MISS,
    // The name was longer than cache_maxlen and not looked for.
    NCS_LONG,
    NCS_PASS2,
    NCS_2PASSES,
    NCS_REVHITS,
    NCS_REVMISS,
    // The remembered owner and mode did not let the caller search.
    NCS_DENIED,
    NCS_COUNT,
};

// Each processor counts in its own, without a lock; add_counts() brings the difference into the
// sums.
struct nchcpu {
    std::uint32_t cur[NCS_COUNT];
    std::uint32_t last[NCS_COUNT]; /* what the sums have already */
};

// New and moved entries go to the end, so the first of each list is the one that has been there
// longest. The two counts together are the number of entries.
static constinit struct {
    tailq<namecache, &namecache::nc_lru> list[2];
    unsigned count[2];
} cache_lru = {};
// Taken last, after the locks of directories and vnodes.
static constinit kmutex cache_lru_lock = {};
static constinit pool_cache_of<namecache> *cache_pool = nullptr;

static constexpr std::size_t cache_maxlen = USHRT_MAX;
static constexpr int cache_lru_maxdeact = 2; /* entries moved at a time */
static constexpr int cache_lru_maxscan = 64;
static constexpr int cache_stat_interval = 300; /* seconds */

static constinit std::uint64_t nchstats[NCS_COUNT] = {};
static constinit kmutex cache_stat_lock = {};
static constinit callout cache_stat_callout = {};

static constexpr char cache_mp_name[] = ""; /* leads to what is mounted on the directory */
// A component that walk_path() asks for has at least one byte, so it cannot be taken for this
// entry.
static constexpr std::size_t cache_mp_nlen = 0;

static inline void count(counter which)
{
    /* A count that an interrupt takes away now and then does no harm. */
    curcpu()->ci_data.cpu_nch->cur[which]++;
}

// The hash fills the upper half and the length the lower. For "a" it is 5381 * 257 + 97 = 1383014,
// times 257 = 355434598, with 1 below. Names of different length thus have different keys, but
// equal keys do not prove equal names.
static std::uint64_t cache_key(const char *name, std::size_t length)
{
    KASSERT_TEXT(length <= USHRT_MAX, "nlen <= USHRT_MAX");
    std::uint32_t hash = 5381;
    for (std::size_t i = 0; i < length; i++)
        hash = hash * 257 + static_cast<std::uint8_t>(name[i]);
    return std::uint64_t{hash * 257} << 32 | length;
}

// The name ends the entry and has no terminator, so its length must go with it wherever it is
// used.
static std::size_t entry_size(std::size_t length)
{
    return offsetof(namecache, nc_name) + length;
}

// Must choose by the same length as new_entry(), or memory would go back to the wrong allocator.
static void free_entry(namecache *ncp)
{
    if (ncp->nc_nlen <= NAMECACHE_SHORT)
        pool_cache_put(cache_pool, ncp);
    else
        kmem_free(ncp, entry_size(ncp->nc_nlen));
}

// With the list that it is in already, the entry just goes to the end.
static void move_to(namecache *ncp, lru_id list) REQUIRES(cache_lru_lock)
{
    cache_lru.list[ncp->nc_lrulist].remove(ncp);
    cache_lru.count[ncp->nc_lrulist]--;
    ncp->nc_lrulist = list;
    cache_lru.list[list].push_back(ncp);
    cache_lru.count[list]++;
}

// Callers look at nc_lrulist without the lock. If another thread was faster, the entry merely
// moves to the end of the active list.
[[gnu::noinline]] static void namecache_activate(namecache *ncp)
{
    mutex_guard guard(cache_lru_lock);
    move_to(ncp, LRU_ACTIVE);
}

[[gnu::noinline]] static void deactivate_some() REQUIRES(cache_lru_lock)
{
    for (int i = 0; i < cache_lru_maxdeact; i++) {
        namecache *ncp = cache_lru.list[LRU_ACTIVE].first();
        if (!ncp)
            return;
        KASSERT(ncp->nc_lrulist == LRU_ACTIVE);
        move_to(ncp, LRU_INACTIVE);
    }
}

/* Keep the lists about equally long, a little each time. */
static inline void deactivate() REQUIRES(cache_lru_lock)
{
    KASSERT(mutex_owned(&cache_lru_lock));
    // With 1000 vnodes nothing moves below 500 entries. At 300 active and 250 inactive, two move
    // over and leave 298 and 252.
    const unsigned active = cache_lru.count[LRU_ACTIVE], inactive = cache_lru.count[LRU_INACTIVE];
    if (active + inactive >= unsigned(desiredvnodes) / 2 && active >= inactive)
        deactivate_some();
}

// The entry may be used as long as the directory's lock is held. The lock of the lists is taken
// just for one that had become inactive, so names in steady use do not contend for it.
[[gnu::always_inline]] static inline namecache *find_cached(vnode *dvp, const name_key &wanted)
    REQUIRES_SHARED(VNODE_TO_VIMPL(dvp)->vi_nc_lock)
{
    KASSERT_TEXT(rw_lock_held(&VNODE_TO_VIMPL(dvp)->vi_nc_lock), "rw_lock_held(&dvi->vi_nc_lock)");
    namecache *ncp = VNODE_TO_VIMPL(dvp)->vi_nc_tree.find(wanted);
    if (!ncp)
        return nullptr;
    KASSERT(ncp->nc_dvp == dvp);
    if (ncp->nc_lrulist != LRU_ACTIVE)
        namecache_activate(ncp);
    return ncp;
}

/* Out of sight of those who come from the vnode; its list may be locked already. */
static inline void forget_vnode(namecache *ncp, bool list_locked = false) UNCHECKED_LOCKS
{
    // An entry for a name that does not exist is in no vnode's list. nc_vp keeps its value here;
    // the callers then overwrite it or free the entry.
    vnode *vp = ncp->nc_vp;
    if (!vp)
        return;
    krwlock &listlock = VNODE_TO_VIMPL(vp)->vi_nc_listlock;
    if (!list_locked)
        rw_enter_writer(&listlock);
    names_of(vp).remove(ncp);
    if (!list_locked)
        rw_exit(&listlock);
}

/* With the directory's lock for writing, and with the vnode's list locked if `list_locked`. */
static void cache_remove(namecache *ncp, bool list_locked = false)
{
    vnode *dvp = ncp->nc_dvp;
    KASSERT_TEXT(rw_write_held(&VNODE_TO_VIMPL(dvp)->vi_nc_lock),
                 "rw_write_held(&dvi->vi_nc_lock)");
    forget_vnode(ncp, list_locked);
    entries_of(dvp).remove(ncp);
    {
        mutex_guard guard(cache_lru_lock);
        cache_lru.list[ncp->nc_lrulist].remove(ncp);
        cache_lru.count[ncp->nc_lrulist]--;
    }
    // Not before the entry has left the lists: namecache_reclaim() looks into entries that it
    // finds there, with no more than the lock of the lists.
    free_entry(ncp);
}

/* The entry may have to go: then the directory's lock is taken for writing. */
bool cache_lookup(vnode *dvp, const char *name, std::size_t length, std::uint32_t operation,
                  std::uint32_t flags, int *iswhiteout, vnode **vpp) UNCHECKED_LOCKS
{
    if (iswhiteout)
        *iswhiteout = 0;
    *vpp = nullptr;
    // Also keeps the length within the 16 bits that a key holds.
    if (length > cache_maxlen) {
        count(NCS_LONG);
        return false;
    }
    const name_key wanted = {cache_key(name, length), name, std::uint16_t(length)};
    const bool last = flags & ISLASTCN;
    // The lock's mode must be chosen before the entry is seen. This covers both cases below in
    // which it is removed.
    const bool may_remove = last && (!(flags & MAKEENTRY) || operation == CREATE);

    vnode_impl *dvi = VNODE_TO_VIMPL(dvp);
    rw_enter(&dvi->vi_nc_lock, may_remove ? RW_WRITER : RW_READER);
    namecache *ncp = find_cached(dvp, wanted);
    if (!ncp) {
        rw_exit(&dvi->vi_nc_lock);
        count(NCS_MISS);
        return false;
    }
    // To make a name, the file system must look into the directory anyway, so an entry that says
    // "not there" is of no use to it. Without MAKEENTRY the caller wants the name forgotten.
    if (!(flags & MAKEENTRY) || (!ncp->nc_vp && last && operation == CREATE)) {
        KASSERT_TEXT(last, "(cnflags & ISLASTCN) != 0");
        cache_remove(ncp);
        rw_exit(&dvi->vi_nc_lock);
        count(NCS_BADHITS);
        return false;
    }
    vnode *vp = ncp->nc_vp;
    // True with a null vnode: the name is known not to exist.
    if (!vp) {
        if (iswhiteout)
            *iswhiteout = ncp->nc_whiteout;
        else
            KASSERT(!ncp->nc_whiteout);
        rw_exit(&dvi->vi_nc_lock);
        count(NCS_NEGHITS);
        return true;
    }
    // While the lock is held the entry cannot go, nor the vnode be purged from the cache. The
    // attempt does not wait; if it fails, the caller has to ask the file system.
    const int error = vcache_tryvget(vp);
    rw_exit(&dvi->vi_nc_lock);
    if (error) {
        KASSERT(error == EBUSY);
        count(NCS_FALSEHITS);
        return false;
    }
    count(NCS_GOODHITS);
    *vpp = vp;
    return true;
}

// Takes the entry out and returns its vnode with a reference. Null if there was no entry, if the
// name was known not to exist, or if the vnode was on its way out; in the last two cases the entry
// is gone all the same.
vnode *cache_withdraw(vnode *dvp, const char *name, std::size_t length)
{
    if (length > cache_maxlen) {
        count(NCS_LONG);
        return nullptr;
    }
    const name_key wanted = {cache_key(name, length), name, std::uint16_t(length)};
    rw_write_guard guard(VNODE_TO_VIMPL(dvp)->vi_nc_lock);
    namecache *ncp = find_cached(dvp, wanted);
    count(ncp ? NCS_BADHITS : NCS_MISS);
    if (!ncp)
        return nullptr;
    // The reference comes first, since the entry is freed by the next line.
    vnode *vp = ncp->nc_vp && vcache_tryvget(ncp->nc_vp) == 0 ? ncp->nc_vp : nullptr;
    cache_remove(ncp);
    return vp;
}

// LOOKUP with MAKEENTRY meets none of the conditions for removal, so this call leaves the entry in
// place.
bool cache_lookup_raw(vnode *dvp, const char *name, std::size_t length, std::uint32_t flags,
                      int *iswhiteout, vnode **vpp)
{
    return cache_lookup(dvp, name, length, LOOKUP, flags | MAKEENTRY, iswhiteout, vpp);
}

/* Most directories are open to everybody, so that it does not matter who asks. */
static inline bool is_open_to_all(const vnode_impl *dvi)
{
    // Mode 0755 passes and 0750 does not. If something may refuse beyond the mode, the full check
    // is made.
    return (dvi->vi_nc_mode & 0111) == 0111 && !kauth_vnode_has_deniers();
}

/* May the credentials search the directory, as far as is remembered of it? */
static bool may_search(vnode *dvp, kauth_cred *cred, int accmode)
{
    const vnode_impl *dvi = VNODE_TO_VIMPL(dvp);
    // cache_enter_id() sets the three together, so callers that have found a valid mode may rely
    // on the owner as well.
    KASSERT(dvi->vi_nc_uid != uid_t(VNOVAL) && dvi->vi_nc_gid != gid_t(VNOVAL));
    const int decision = genfs_can_access(dvp, cred, dvi->vi_nc_uid, dvi->vi_nc_gid,
                                          dvi->vi_nc_mode & 07777, nullptr, accmode);
    return kauth_authorize_vnode(cred, KAUTH_VNODE_EXECUTE | KAUTH_VNODE_IS_EXEC, dvp, nullptr,
                                 decision) == 0;
}

/* A directory that is found is locked in place of the one before. */
[[gnu::always_inline]] static inline bool lookup_linked(vnode *dvp, const name_key &wanted,
                                                        vnode **vpp, krwlock **plock,
                                                        kauth_cred *cred) UNCHECKED_LOCKS
{
    // Without the flag the names are not to be used without asking the file system.
    if (!(dvp->v_mount->mnt_iflag & IMNT_NCLOOKUP))
        return false;
    vnode_impl *dvi = VNODE_TO_VIMPL(dvp);
    krwlock *lock = &dvi->vi_nc_lock;
    const bool kept = *plock == lock; /* "." */
    // The lock of the directory before is still held, and two directories have no fixed order, so
    // waiting here could be a deadlock.
    if (!kept && !rw_tryenter(lock, RW_READER))
        return false;

    bool allowed = true;
    // FSCRED stands for the kernel itself, as when a mount is crossed. For others an unknown mode
    // is a failure that is not counted as a refusal.
    if (cred != FSCRED) {
        allowed = dvi->vi_nc_mode != mode_t(VNOVAL);
        if (allowed && !is_open_to_all(dvi) && !may_search(dvp, cred, VEXEC)) {
            allowed = false;
            count(NCS_DENIED);
        }
    }
    namecache *ncp = allowed ? find_cached(dvp, wanted) : nullptr;
    // *plock is left as it was, so the walk still holds the directory that it came from.
    if (!ncp) {
        if (!kept)
            rw_exit(lock);
        if (allowed)
            count(NCS_MISS);
        return false;
    }
    count(ncp->nc_vp ? NCS_GOODHITS : NCS_NEGHITS);
    *vpp = ncp->nc_vp;
    // Until here the old lock kept this directory from being purged; from now on its own does. The
    // vnode found has no reference, and may be used as long as *plock is held.
    if (!kept && *plock)
        rw_exit(*plock);
    *plock = lock;
    return true;
}

// For walks that hold one lock at a time: *plock is null at the start and belongs to the caller in
// the end. True with a null vnode means that the name does not exist.
bool cache_lookup_linked(vnode *dvp, const char *name, std::size_t length, vnode **vpp,
                         krwlock **plock, kauth_cred *cred)
{
    if (length > cache_maxlen) {
        count(NCS_LONG);
        return false;
    }
    const name_key wanted = {cache_key(name, length), name, std::uint16_t(length)};
    return lookup_linked(dvp, wanted, vpp, plock, cred);
}

/* The component that a path begins with, and its hash in the same pass. */
static inline name_key first_component(const char *path)
{
    // Must give the same key as cache_key(), or entries made there would not be found here.
    std::uint32_t hash = 5381;
    const char *end = path;
    for (; *end != '/' && *end != '\0'; end++)
        hash = hash * 257 + static_cast<std::uint8_t>(*end);
    return {std::uint64_t{hash * 257} << 32 | std::uint32_t(end - path), path,
            std::uint16_t(end - path)};
}

static inline const char *skip_slashes(const char *path)
{
    while (*path == '/')
        path++;
    return path;
}

/* "." or "..", which are not a vnode's true names. */
static bool is_dots(const char *name, std::size_t length)
{
    return name[0] == '.' && (length == 1 || (length == 2 && name[1] == '.'));
}

/*
 * One name further, and on to what is mounted there. EOPNOTSUPP: the cache does not know the way;
 * if it was lost between two mounts, `walk.directory` is null, since nothing keeps it any more.
 */
[[gnu::always_inline]] static inline int step(cache_walk &walk, const name_key &name,
                                              krwlock **lock, vnode **vpp)
{
    vnode *directory = walk.directory;
    const bool up = name.length == 2 && name.name[0] == '.' && name.name[1] == '.';
    vnode *found;
    // At the root of a mounted file system ".." leads to what it covers, which the directory's own
    // entries do not know.
    if ((up && (!walk.may_go_up || directory->v_vflag & VV_ROOT)) ||
        name.length > KERNEL_NAME_MAX || !lookup_linked(directory, name, &found, lock, walk.cred))
        return EOPNOTSUPP;
    // In the root of a union mount a missing name may still be in the directory below.
    if (!found)
        return directory->v_vflag & VV_ROOT && directory->v_mount->mnt_flag & MNT_UNION ? EOPNOTSUPP
                                                                                        : ENOENT;
    // Mounts may lie on each other. Each crossing exchanges the lock for that of the covered
    // directory.
    while (found->v_type == VDIR && found->v_mountedhere) {
        if (!cache_cross_mount(&found, lock))
            return EOPNOTSUPP;
        // Its lock has just been given up, so the walk may not go back to it if a later crossing
        // fails.
        walk.directory = nullptr;
    }
    *vpp = found;
    return 0;
}

/* As cache_lookup_path(), with the lock of the last directory's entries held in the end. */
static inline int walk_path(cache_walk &walk, bool follow, krwlock **lock, vnode **vpp)
{
    walk.path = skip_slashes(walk.path);
    while (*walk.path != '\0') {
        const name_key name = first_component(walk.path);
        const char *const end = walk.path + name.length;
        walk.path = skip_slashes(end);
        const bool last = *walk.path == '\0';
        vnode *found;
        if (int error = step(walk, name, lock, &found))
            return error;
        // What is no directory can just be the last name and without a slash after it: in "file/"
        // the path has moved beyond `end`. Symbolic links that are to be followed are left to the
        // slow way too.
        if (found->v_type != VDIR && (walk.path != end || (found->v_type == VLNK && follow)))
            return EOPNOTSUPP;
        if (last) {
            *vpp = found;
            // The lock of the last directory is still held and keeps the vnode until it has its
            // reference.
            return vcache_tryvget(found) == 0 ? 0 : EOPNOTSUPP;
        }
        walk.directory = found;
    }
    // Reached if the path held no name at all, as "/" does.
    return EOPNOTSUPP;
}

/* The walk ends with the lock of the last directory. */
int cache_lookup_path(cache_walk walk, bool follow, vnode **vpp) UNCHECKED_LOCKS
{
    // `walk` is a copy, so after EOPNOTSUPP the caller can start the slow way from where it was.
    krwlock *lock = nullptr;
    const int error = walk_path(walk, follow, &lock, vpp);
    if (lock)
        rw_exit(lock);
    return error;
}

/* Its steps end with the lock of the last directory. */
bool cache_go_ahead(cache_walk *walk) UNCHECKED_LOCKS
{
    // Goes as far as the cache knows the way, but leaves the last name: "usr/src/sys" at best ends
    // in usr/src with "sys" to do. Errors are not reported, since the slow way meets them again.
    cache_walk at = *walk;
    krwlock *lock = nullptr;
    for (;;) {
        const name_key name = first_component(at.path);
        const char *const next = skip_slashes(at.path + name.length);
        vnode *found;
        if (*next == '\0' || step(at, name, &lock, &found) != 0 || found->v_type != VDIR)
            break;
        at.directory = found;
        at.path = next;
    }
    // At least one name must be done and the directory still be known; it gets its reference
    // before the lock goes.
    const bool moved = at.path != walk->path && at.directory && vcache_tryvget(at.directory) == 0;
    if (lock)
        rw_exit(lock);
    // The caller now has a reference to the new directory; the one before was not released here.
    if (moved)
        *walk = at;
    return moved;
}

/* A true name of the vnode: those stand first. */
static namecache *first_name(vnode *vp) REQUIRES_SHARED(VNODE_TO_VIMPL(vp)->vi_nc_listlock)
{
    for (namecache &ncp : VNODE_TO_VIMPL(vp)->vi_nc_list) {
        KASSERT_TEXT(ncp.nc_vp == vp, "ncp->nc_vp == vp");
        KASSERT_TEXT(ncp.nc_dvp, "ncp->nc_dvp != NULL");
        // Entries for mounts stand among the true names, but have no name to show.
        if (ncp.nc_nlen == cache_mp_nlen)
            continue;
        // cache_enter() puts "." and ".." at the end, so behind one of them no true name follows.
        return is_dots(ncp.nc_name, ncp.nc_nlen) ? nullptr : &ncp;
    }
    return nullptr;
}

// From a vnode to a directory that has it, with a reference, and its name before *bpp. -1 means
// that the cache cannot tell; EACCES and ERANGE are answers.
int cache_revlookup(vnode *vp, vnode **dvpp, char **bpp, char *start, bool check_access,
                    int accmode)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    *dvpp = nullptr;
    rw_read_guard guard(VNODE_TO_VIMPL(vp)->vi_nc_listlock);
    if (check_access) {
        if (vip->vi_nc_mode == mode_t(VNOVAL))
            return -1;
        if (!may_search(vp, curlwp->l_cred, accmode)) {
            count(NCS_DENIED);
            return EACCES;
        }
    }
    namecache *ncp = first_name(vp);
    if (!ncp) {
        count(NCS_REVMISS);
        return -1;
    }
    if (ncp->nc_lrulist != LRU_ACTIVE)
        namecache_activate(ncp);
    // An equal length is refused too, which leaves a byte for the caller's slash. No reference is
    // held yet that would have to be given back.
    if (bpp && *bpp - start <= ncp->nc_nlen)
        return ERANGE;
    // The list's lock keeps the entry in place, and with it the directory, while the attempt is
    // made.
    if (int error = vcache_tryvget(ncp->nc_dvp)) {
        KASSERT(error == EBUSY);
        return -1;
    }
    // Nothing can fail any more, so after an error *bpp is still as the caller left it.
    if (bpp) {
        *bpp -= ncp->nc_nlen;
        memcpy(*bpp, ncp->nc_name, ncp->nc_nlen);
    }
    *dvpp = ncp->nc_dvp;
    count(NCS_REVHITS);
    return 0;
}

/* Above the number of vnodes, old entries make room: some at each call. */
[[gnu::noinline]] static void namecache_reclaim()
{
    // 1000 vnodes give 7 entries for each call, 100000 would give 781 and are held to 64.
    const int toscan = clamp(desiredvnodes >> 7, 1, cache_lru_maxscan);
    mutex_enter(&cache_lru_lock);
    for (int i = 0; i < toscan; i++) {
        deactivate();
        namecache *ncp = cache_lru.list[LRU_INACTIVE].first();
        if (!ncp)
            break;
        krwlock &lock = VNODE_TO_VIMPL(ncp->nc_dvp)->vi_nc_lock;
        // A directory's lock comes before that of the lists elsewhere, so here it may just be
        // tried.
        if (!rw_tryenter(&lock, RW_WRITER)) {
            // To the end, so that the next round meets another entry instead of the busy one.
            move_to(ncp, LRU_INACTIVE);
            continue;
        }
        // cache_remove() takes this lock itself. The entry cannot go meanwhile, since that needs
        // the directory's lock, which is held for writing.
        mutex_exit(&cache_lru_lock);
        cache_remove(ncp);
        rw_exit(&lock);
        mutex_enter(&cache_lru_lock);
    }
    mutex_exit(&cache_lru_lock);
}

/*
 * An entry for a name that the directory has none for. Null: for want of memory the name is not
 * remembered. Waiting could be for somebody who needs the lock.
 */
[[gnu::noinline]] static namecache *new_entry(vnode *dvp, const name_key &name)
    REQUIRES(VNODE_TO_VIMPL(dvp)->vi_nc_lock)
{
    const bool is_short = name.length <= NAMECACHE_SHORT;
    void *memory = is_short ? pool_cache_get(cache_pool, PR_NOWAIT)
                            : kmem_alloc(entry_size(name.length), KM_NOSLEEP);
    if (!memory)
        return nullptr;
    auto *ncp = static_cast<namecache *>(memory);
    ncp->nc_dvp = dvp;
    // Tells forget_vnode(), which cache_enter() calls next, that there is no list to leave.
    ncp->nc_vp = nullptr;
    ncp->nc_key = name.key;
    ncp->nc_nlen = name.length;
    memcpy(ncp->nc_name, name.name, name.length);
    // The caller has looked for the name and holds the lock for writing ever since, so the tree
    // cannot have it.
    [[maybe_unused]] const namecache *inserted = entries_of(dvp).insert(ncp);
    KASSERT_TEXT(inserted == ncp, "oncp == ncp");

    mutex_guard lru_guard(cache_lru_lock);
    ncp->nc_lrulist = LRU_ACTIVE;
    cache_lru.list[LRU_ACTIVE].push_back(ncp);
    cache_lru.count[LRU_ACTIVE]++;
    deactivate();
    return ncp;
}

// Makes the name lead to `vp`, or nowhere if that is null. An entry that exists is changed in
// place, so a name has one entry in its directory.
void cache_enter(vnode *dvp, vnode *vp, const char *name, std::size_t length, std::uint32_t flags)
{
    KASSERT_TEXT(length != cache_mp_nlen || name == cache_mp_name,
                 "namelen != cache_mp_nlen || name == cache_mp_name");
    if (!(flags & MAKEENTRY))
        return;
    if (length > cache_maxlen) {
        count(NCS_LONG);
        return;
    }
    // Read without the lock, since the limit need not be exact. It comes before the directory's
    // lock, as making room tries the locks of other directories.
    if (cache_lru.count[LRU_ACTIVE] + cache_lru.count[LRU_INACTIVE] > unsigned(desiredvnodes))
        namecache_reclaim();

    const name_key wanted = {cache_key(name, length), name, std::uint16_t(length)};
    rw_write_guard guard(VNODE_TO_VIMPL(dvp)->vi_nc_lock);
    namecache *ncp = entries_of(dvp).find(wanted);
    if (!ncp && !(ncp = new_entry(dvp, wanted)))
        return;
    if (ncp->nc_lrulist != LRU_ACTIVE)
        namecache_activate(ncp);
    // The entry must leave the list of its old vnode while nc_vp still says which one that is.
    forget_vnode(ncp);
    ncp->nc_vp = vp;
    ncp->nc_whiteout = flags & ISWHITEOUT;
    if (!vp)
        return;
    rw_write_guard list_guard(VNODE_TO_VIMPL(vp)->vi_nc_listlock);
    // first_name() relies on this order and stops at the first "." or "..".
    if (is_dots(name, length))
        names_of(vp).push_back(ncp);
    else
        names_of(vp).push_front(ncp);
}

// Remembers who may search a directory; VNOVAL means unknown and sends callers to the file system.
void cache_enter_id(vnode *vp, mode_t mode, uid_t uid, gid_t gid, bool valid)
{
    if (vp->v_type != VDIR)
        return;
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    rw_write_guard guard(vip->vi_nc_lock);
    // lookup_linked() reads these fields under the first lock and cache_revlookup() under the
    // second, so a change needs both.
    rw_write_guard list_guard(vip->vi_nc_listlock);
    vip->vi_nc_mode = valid ? mode : VNOVAL;
    vip->vi_nc_uid = valid ? uid : VNOVAL;
    vip->vi_nc_gid = valid ? gid : VNOVAL;
}

// No lock is held, so the answer can be out of date. cache_revlookup() looks again under its lock,
// and returns -1 if the mode has been lost.
bool cache_have_id(vnode *vp)
{
    return vp->v_type == VDIR && vp->v_mount->mnt_iflag & IMNT_NCLOOKUP &&
           VNODE_TO_VIMPL(vp)->vi_nc_mode != mode_t(VNOVAL);
}

void cache_enter_mount(vnode *covered, vnode *root)
{
    KASSERT_TEXT(vrefcnt(covered) > 0, "vrefcnt(cvp) > 0");
    KASSERT_TEXT(vrefcnt(root) > 0, "vrefcnt(rvp) > 0");
    KASSERT_TEXT(covered->v_type == VDIR, "cvp->v_type == VDIR");
    KASSERT_TEXT((root->v_vflag & VV_ROOT) != 0, "(rvp->v_vflag & VV_ROOT) != 0");
    if (root->v_type == VDIR)
        cache_enter(covered, root, cache_mp_name, cache_mp_nlen, MAKEENTRY);
}

// On a hit *root has a reference. The entry was made with a root, so unlike a name it does not
// stand for something missing.
bool cache_lookup_mount(vnode *covered, vnode **root)
{
    const bool hit =
        cache_lookup(covered, cache_mp_name, cache_mp_nlen, LOOKUP, MAKEENTRY, nullptr, root);
    KASSERT_TEXT((*root != nullptr) == hit, "(*vn_ret != NULL) == ret");
    return hit;
}

bool cache_cross_mount(vnode **dvpp, krwlock **plock)
{
    // The covered directory is read from *dvpp and the root is stored there. On failure both *dvpp
    // and *plock are unchanged.
    return cache_lookup_linked(*dvpp, cache_mp_name, cache_mp_nlen, dvpp, plock, FSCRED);
}

// cache_purge() must have been here: a remaining entry would point to a vnode that is gone.
void cache_vnode_fini(vnode *vp) HAS_IT_ALONE
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT_TEXT(!entries_of(vp).first(), "RB_TREE_MIN(&vi->vi_nc_tree) == NULL");
    KASSERT_TEXT(names_of(vp).empty(), "TAILQ_EMPTY(&vi->vi_nc_list)");
    KASSERT(!rw_lock_held(&vip->vi_nc_lock) && !rw_lock_held(&vip->vi_nc_listlock));
}

static void purge_children(vnode *dvp)
{
    rw_write_guard guard(VNODE_TO_VIMPL(dvp)->vi_nc_lock);
    // Each removal changes the tree, so it starts from the first again until there is none.
    while (namecache *ncp = entries_of(dvp).first())
        cache_remove(ncp);
}

/* Against the order of locks: where a directory is busy, wait for it without the list. */
static void purge_parents(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    vnode *blocked = nullptr;
    rw_enter(&vip->vi_nc_listlock, RW_WRITER);
    while (namecache *ncp = names_of(vp).first()) {
        vnode *dvp = ncp->nc_dvp;
        krwlock &lock = VNODE_TO_VIMPL(dvp)->vi_nc_lock;
        // Elsewhere a directory's lock comes before the list's, so with the list locked it may
        // just be tried.
        if (rw_tryenter(&lock, RW_WRITER)) {
            cache_remove(ncp, true);
            rw_exit(&lock);
            blocked = nullptr;
            continue;
        }
        // Without the list's lock the entry may be freed, and its directory with it; the hold
        // keeps the vnode while its lock is waited for.
        vhold(dvp);
        rw_exit(&vip->vi_nc_listlock);
        rw_enter(&lock, RW_WRITER);
        // Taken just to wait for its holder. The entry may be gone by now, so the loop starts from
        // the head of the list.
        rw_exit(&lock);
        holdrele(dvp);
        // The same directory was busy twice in a row: a tick of sleep lets the others get on.
        if (blocked == dvp)
            kpause("ncpurge", false, 1, nullptr);
        blocked = dvp;
        rw_enter(&vip->vi_nc_listlock, RW_WRITER);
    }
    rw_exit(&vip->vi_nc_listlock);
}

// Three things that can be asked for together: the names that lead to the vnode, the names in it,
// and a single name in it.
void cache_purge1(vnode *vp, const char *name, std::size_t length, int flags)
{
    if (flags & PURGE_PARENTS)
        purge_parents(vp);
    if (flags & PURGE_CHILDREN)
        purge_children(vp);
    if (!name || length > cache_maxlen)
        return;
    rw_write_guard guard(VNODE_TO_VIMPL(vp)->vi_nc_lock);
    if (namecache *ncp = find_cached(vp, {cache_key(name, length), name, std::uint16_t(length)}))
        cache_remove(ncp);
}

/*
 * The lists come before the locks: whoever took the last entry out holds a lock until it does not
 * need the vnode any more.
 */
static inline bool has_names(vnode *vp) UNCHECKED_LOCKS
{
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    if (!vip->vi_nc_list.empty() || !vip->vi_nc_tree.empty())
        return true;
    // Keeps the look at the locks after the look at the lists. The other way round, a thread could
    // take out the last entry in between and go unnoticed while it still uses the vnode.
    membar_acquire();
    return rw_lock_held(&vip->vi_nc_listlock) || rw_lock_held(&vip->vi_nc_lock);
}

void cache_purge(vnode *vp)
{
    // Most calls find nothing, and are spared two locks for writing.
    if (has_names(vp))
        cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
}

// Every entry belongs to a directory, so emptying the directories of a file system is enough.
// Entries for what is mounted on them go too.
void cache_purgevfs(mount *mp)
{
    vnode_walk walk(mp);
    while (vnode *vp = walk.next([](void *, vnode *it) { return it->v_type == VDIR; })) {
        purge_children(vp);
        vrele(vp);
    }
}

void namecache_count_pass2()
{
    count(NCS_PASS2);
}

void namecache_count_2passes()
{
    count(NCS_2PASSES);
}

static void add_counts(nchcpu *counts)
{
    for (unsigned i = 0; i < NCS_COUNT; i++) {
        const std::uint32_t now = counts->cur[i];
        // The difference is taken in 32 bits, so it is right when the count wraps: from 4294967290
        // to 4 makes 10.
        nchstats[i] += std::uint32_t(now - counts->last[i]);
        counts->last[i] = now;
    }
}

/* Bring the sums up to date, and copy them when somebody wants them. */
static void cache_update_stats(void *copy)
{
    mutex_guard guard(cache_stat_lock);
    for (unsigned index = 0; index < maxcpus; index++)
        if (cpu_info *ci = cpu_lookup(index))
            add_counts(ci->ci_data.cpu_nch);
    if (copy)
        memcpy(copy, nchstats, sizeof(nchstats));
    // Runs for the timer and for those who ask; either way the next run is a full interval from
    // now.
    callout_schedule(&cache_stat_callout, cache_stat_interval * hz);
}

static int cache_stat_sysctl(const sysctl_request *r, const sysctlnode *)
{
    // Without a buffer the caller just learns how much room is needed.
    if (!r->oldp) {
        *r->oldlenp = sizeof(nchstats);
        return 0;
    }
    if (*r->oldlenp == 0)
        return 0;
    // A copy, so that writing to user memory, which may fault and sleep, happens without the lock
    // of the sums.
    std::uint64_t stats[NCS_COUNT];
    {
        const tree_unlocked open;
        cache_update_stats(stats);
    }
    *r->oldlenp = min(sizeof(stats), *r->oldlenp);
    return sysctl_copyout(r->l, stats, r->oldp, *r->oldlenp);
}

// Must come before the processor's first lookup, as count() does not check the pointer.
void cache_cpu_init(cpu_info *ci)
{
    ci->ci_data.cpu_nch = kmem_new<nchcpu>();
}

void nchinit()
{
    cache_pool = pool_cache_init<namecache>({.name = "namecache", .align = COHERENCY_UNIT});
    KASSERT(cache_pool);
    mutex_init(&cache_lru_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&cache_stat_lock, MUTEX_DEFAULT, IPL_NONE);
    callout_init(&cache_stat_callout, CALLOUT_MPSAFE);
    callout_setfunc(&cache_stat_callout, cache_update_stats, nullptr);
    // The first run; after that cache_update_stats() arranges the next one itself.
    callout_schedule(&cache_stat_callout, cache_stat_interval * hz);
    sysctl_createv({.path = {CTL_VFS, CTL_CREATE},
                    .name = "namecache_stats",
                    .type = CTLTYPE_STRUCT,
                    .flags = CTLFLAG_PERMANENT,
                    .handler = cache_stat_sysctl});
}

// Goes through the two lists by age, which together hold every entry, and takes no locks. If there
// are several names, all are printed and the directory of the last is used for the line about the
// parent.
void namecache_print(vnode *vp, void (*print)(const char *format, ...))
{
    vnode *directory = nullptr;
    auto print_names = [print](vnode *of, const char *what, vnode **dvpp) {
        for (const auto &list : cache_lru.list)
            for (namecache &ncp : list)
                if (ncp.nc_vp == of) {
                    print("%s %.*s\n", what, ncp.nc_nlen, ncp.nc_name);
                    *dvpp = ncp.nc_dvp;
                }
    };
    print_names(vp, "name", &directory);
    if (!directory) {
        print("name not found\n");
        return;
    }
    vnode *above;
    print_names(directory, "parent", &above);
}
