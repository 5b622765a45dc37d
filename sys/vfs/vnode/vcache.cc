/*
 * Vnodes and the cache of them: one for each file that is in use or was lately, found by what
 * its file system calls it.
 */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/hashstat.h"
#include "kern/time/clock/ticks.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/pager/readahead.h"
#include "uvm/pager/vnode.h"
#include "vfs/name/namecache.h"
#include "vfs/vnode/dead.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/print.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode_impl.h"
#include <span>
#include <utility>

using vcache_chain = list<vnode_impl, &vnode_impl::vi_hash>;

// Guards the hash table with its mask, the keys of vnodes in it, and the end of VS_LOADING, which
// use_found tests with this lock alone. It is taken before a vnode's interlock, and vdrain_lock
// comes after both.
constinit kmutex vcache_lock = {};
// Guards the LRU lists, each vnode's place and time in them, and numvnodes.
constinit kmutex vdrain_lock = {};
constinit kcondvar vcache_cv = {};
constinit kcondvar vdrain_cv = {};
constinit unsigned numvnodes = 0;
constinit int desiredvnodes = 778;
constinit vnode_lru lru_list[LRU_COUNT] = {};
constinit mount *dead_rootmount = nullptr;

static constinit vcache_chain *vcache_hashtab = nullptr;
static constinit unsigned long vcache_hashmask = 0;
// The desiredvnodes for which the table was made, not its number of chains; vcache_rehash compares
// the two to see whether there is anything to do.
static constinit int vcache_hashsize = 0;
static constinit pool_cache_of<vnode_impl> *vcache_pool = nullptr;

const char *vstate_name(vnode_state state)
{
    static constexpr const char *names[] = {"ACTIVE",  "MARKER",     "LOADING",  "LOADED",
                                            "BLOCKED", "RECLAIMING", "RECLAIMED"};
    return unsigned(state) < std::size(names) ? names[state] : "ILLEGAL";
}

// VS_ACTIVE and VS_MARKER panic here, so callers have only the other five states to deal with.
vnode_state vstate_get(vnode *vp)
{
    KASSERT(mutex_owned(vp->v_interlock));
    const vnode_state state = VNODE_TO_VIMPL(vp)->vi_state;
    if (state == VS_ACTIVE || state == VS_MARKER) {
        vprint(nullptr, vp);
        panic("state is %s at %s:%d", vstate_name(state), __func__, __LINE__);
    }
    return state;
}

// The interlock is released during each sleep. The caller must keep the vnode from being freed
// meanwhile, as vcache_vget does with a hold, and must look again at whatever it read before.
void vstate_wait_stable(vnode *vp)
{
    for (;;) {
        const vnode_state state = vstate_get(vp);
        if (state == VS_LOADED || state == VS_RECLAIMED)
            return;
        cv_wait(&vp->v_cv, vp->v_interlock);
    }
}

void _vstate_assert(vnode *vp, vnode_state state, const char *function, int line, bool has_lock)
{
    if (vstate_fits(vp, state))
        return;
    // The first look may have met a change half done, so it is repeated under the interlock before
    // the panic. A caller that has the interlock already would deadlock on taking it again.
    if (!has_lock) {
        mutex_guard guard(*vp->v_interlock);
        if (vstate_fits(vp, state))
            return;
    }
    vprint(nullptr, vp);
    panic("state is %s, usecount %d, expected %s at %s:%d",
          vstate_name(VNODE_TO_VIMPL(vp)->vi_state), vrefcnt(vp), vstate_name(state), function,
          line);
}

// Tells apart the two ways in which a change of state can be refused: the vnode was not in the
// state to be left, or the gate bit in its use count, on which vcache_tryvget relies, did not fit
// that state.
void vstate_unexpected(vnode *vp, vnode_state from)
{
    const vnode_state now = VNODE_TO_VIMPL(vp)->vi_state;
    vprint(nullptr, vp);
    if (now != from)
        panic("from is %s, expected %s at %s:%d\n", vstate_name(now), vstate_name(from),
              "vstate_change", __LINE__);
    panic("state is %s, gate %d does not match at %s:%d\n", vstate_name(from),
          (vp->v_usecount & VUSECOUNT_GATE) != 0, "vstate_change", __LINE__);
}

static int vcache_stats(hashstat_record *record, bool fill)
{
    strlcpy(record->hash_name, "vcache", sizeof(record->hash_name));
    strlcpy(record->hash_desc, "vnode cache hash", sizeof(record->hash_desc));
    if (!fill)
        return 0;
    record->hash_size = vcache_hashmask + 1;
    // The lock is taken anew for each chain, so the sums are no snapshot. If vcache_rehash shrinks
    // the table meanwhile, the mask keeps the index inside it: 700 in a table that now has 512
    // chains reads chain 188.
    for (unsigned long i = 0; i < record->hash_size; i++) {
        std::uint64_t length = 0;
        {
            mutex_guard guard(vcache_lock);
            for ([[maybe_unused]] vnode_impl &vip : vcache_hashtab[i & vcache_hashmask])
                length++;
        }
        if (length > 0) {
            record->hash_used++;
            record->hash_items += length;
            if (length > record->hash_maxchain)
                record->hash_maxchain = length;
        }
        preempt_point();
    }
    return 0;
}

/*
 * What the memory of a vnode keeps while it lies in the pool's cache: its locks, and lists with
 * nothing in them.
 */
static int vnode_ctor(void *, void *object, unsigned)
{
    auto *vip = new (object) vnode_impl{};
    vip->v_interlock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    uvm_obj_init(&vip->v_uobj, &uvm_vnodeops, true, 1);
    cv_init(&vip->v_cv, "vnode");
    return 0;
}

static void vnode_dtor(void *, void *object)
{
    auto *vip = static_cast<vnode_impl *>(object);
    mutex_obj_free(vip->v_interlock);
    uvm_obj_destroy(&vip->v_uobj, true);
    cv_destroy(&vip->v_cv);
}

void vfs_vnode_sysinit() HAS_IT_ALONE
{
    dead_rootmount = vfs_mountalloc(&dead_vfsops, nullptr);
    KASSERT_TEXT(dead_rootmount, "dead_rootmount != NULL");
    dead_rootmount->mnt_iflag |= IMNT_MPSAFE;

    mutex_init(&vdrain_lock, MUTEX_DEFAULT, IPL_NONE);
    vcache_pool = pool_cache_init<vnode_impl>({.name = "vcachepl",
                                               .align = COHERENCY_UNIT,
                                               .flags = PR_UNLINKED,
                                               .ctor = vnode_ctor,
                                               .dtor = vnode_dtor});
    mutex_init(&vcache_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&vcache_cv, "vcache");
    vcache_hashsize = desiredvnodes;
    vcache_hashtab = hashinit<vcache_chain>(desiredvnodes, HASH_LIST, true, &vcache_hashmask);
    hashstat_register("vcache", vcache_stats);
    cv_init(&vdrain_cv, "vdrain");
    // Last, when the locks, the table and the condition variables above are ready.
    vdrain_init();
}

// Multiplying by an odd number loses nothing modulo 2^32, and the last multiplication spreads the
// final byte as well. From 0, the bytes 1 and 2 give 1, then 259, then 259 * 257 = 66563.
static std::uint32_t hash_bytes(std::uint32_t h, const void *data, std::size_t length)
{
    auto *p = static_cast<const std::uint8_t *>(data);
    for (std::size_t i = 0; i < length; i++)
        h = h * 257 + p[i];
    return h * 257;
}

std::uint32_t vcache_hash(const vcache_key &key)
{
    KASSERT_TEXT(key.vk_key_len > 0, "key->vk_key_len > 0");
    // The lowest bits of the addresses of such records hardly differ and would add nothing.
    const auto of_mount = reinterpret_cast<std::uintptr_t>(key.vk_mount) / COHERENCY_UNIT;
    if (key.vk_key_len == sizeof(ino_t)) {
        /* Files that are used together mostly have numbers in a row: those never collide. */
        ino_t inode;
        __builtin_memcpy(&inode, key.vk_key, sizeof(inode));
        return std::uint32_t(inode) + (std::uint32_t(inode >> 32) + of_mount) * 257;
    }
    return hash_bytes(of_mount, key.vk_key, key.vk_key_len);
}

/* An inode number is copied, so that it outlives the file system's node. */
static void vcache_set_key(vnode_impl *vip, const vcache_key &key)
{
    vip->vi_key = key;
    // Goes by the length alone: any key of this size is copied. Longer or shorter ones still point
    // to the memory they were given with, which has to last as long as the vnode has that key.
    if (key.vk_key_len == sizeof(vip->vi_inode_key)) {
        __builtin_memcpy(&vip->vi_inode_key, key.vk_key, sizeof(vip->vi_inode_key));
        vip->vi_key.vk_key = &vip->vi_inode_key;
    }
}

// The result carries no reference and may be in the middle of loading or reclaiming. It stays
// valid only while vcache_lock is held, or until the caller has taken the interlock under it.
vnode_impl *vcache_hash_lookup(const vcache_key &key, std::uint32_t hash)
{
    KASSERT(mutex_owned(&vcache_lock));
    for (vnode_impl &vip : vcache_hashtab[hash & vcache_hashmask])
        if (vip.vi_key.vk_mount == key.vk_mount && vip.vi_key.vk_key_len == key.vk_key_len &&
            memcmp(vip.vi_key.vk_key, key.vk_key, key.vk_key_len) == 0)
            return &vip;
    return nullptr;
}

// Does not look for duplicates: for a new key, the caller must have looked it up without releasing
// vcache_lock since.
static inline void vcache_hash_insert(vnode_impl *vip, std::uint32_t hash)
{
    vcache_hashtab[hash & vcache_hashmask].push_front(vip);
}

void vcache_hash_remove(vnode_impl *vip)
{
    vcache_chain::remove(vip);
}

void vcache_rehash()
{
    if (vcache_hashsize == desiredvnodes)
        return;
    unsigned long mask;
    // Allocated before the lock is taken, since this may sleep.
    auto *table = hashinit<vcache_chain>(desiredvnodes, HASH_LIST, true, &mask);
    vcache_chain *old;
    unsigned long oldmask;
    {
        mutex_guard guard(vcache_lock);
        old = std::exchange(vcache_hashtab, table);
        oldmask = vcache_hashmask;
        vcache_hashmask = mask;
        vcache_hashsize = desiredvnodes;
        // All vnodes move under one hold of the lock, so no lookup can miss one that is between
        // the tables. The mask is the number of chains less one, hence the <=.
        for (unsigned long i = 0; i <= oldmask; i++)
            while (vnode_impl *vip = old[i].pop_front())
                vcache_hash_insert(vip, vcache_hash(vip->vi_key));
    }
    hashdone(old, HASH_LIST, oldmask);
}

/* A vnode counts as long as it is on one of the lists. */
static void lru_enter(vnode_impl *vip)
{
    // With a limit of 778 a growing count wakes the thread at 784, then at 800.
    mutex_guard guard(vdrain_lock);
    vip->vi_lrulisthd = &lru_list[LRU_FREE];
    vip->vi_lrulisttm = getticks();
    lru_list[LRU_FREE].queue.push_back(vip);
    /* Not for each: while all are in use, or have to be written first, the thread finds none. */
    if (++numvnodes > unsigned(desiredvnodes) && numvnodes % 16 == 0)
        cv_signal(&vdrain_cv);
}

static void lru_leave(vnode_impl *vip)
{
    mutex_guard guard(vdrain_lock);
    vip->vi_lrulisthd->queue.remove(vip);
    vip->vi_lrulisthd = nullptr;
    numvnodes--;
}

// The vnode goes to the end with a new time even if it was on that list already, so each queue has
// its oldest entries in front. Vnodes on LRU_VRELE wait for the thread to release them, so it is
// woken at once.
void lru_move(vnode *vp, vnode_lru *target)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(mutex_owned(vp->v_interlock));
    mutex_guard guard(vdrain_lock);
    vip->vi_lrulisthd->queue.remove(vip);
    vip->vi_lrulisthd = target;
    vip->vi_lrulisttm = getticks();
    target->queue.push_back(vip);
    if (target == &lru_list[LRU_VRELE])
        cv_signal(&vdrain_cv);
}

/* All that the last life in this memory may have left behind. */
static vnode_impl *new_vnode(vtype type, vnode_state state, unsigned usecount) HAS_IT_ALONE
{
    vnode_impl *vip = pool_cache_get(vcache_pool, PR_WAITOK);
    vip->v_size = vip->v_writesize = VSIZENOTSET;
    vip->v_iflag = vip->v_uflag = vip->v_vflag = 0;
    // The gate bit is not set, so vcache_tryvget refuses the vnode until it is loaded.
    vip->v_usecount = usecount;
    vip->v_mount = nullptr;
    vip->v_op = nullptr;
    vip->v_mountedhere = nullptr;
    vip->v_type = type;
    vip->v_tag = VT_NON;
    vip->v_data = nullptr;
    vip->v_klist = &vip->vi_klist;
    vip->vi_klist.vk_interest = 0;
    vip->vi_state = state;
    vip->vi_losses = vip->vi_losses_told = 0;
    return vip;
}

// The new vnode has one reference, is on an LRU list and counted, but is in no chain yet. The
// caller either brings it to VS_LOADED or gives it to vcache_dealloc. This may sleep for memory,
// so vcache_lock must not be held.
static vnode_impl *vcache_alloc(const vcache_key &key)
{
    vnode_impl *vip = new_vnode(VNON, VS_LOADING, 1);
    cache_vnode_init(vip);
    vcache_set_key(vip, key);
    lru_enter(vip);
    return vip;
}

// Nobody else may have a way to the vnode any more. Markers end here as well, without having been
// on an LRU list or counted.
static void delete_vnode(vnode_impl *vip) HAS_IT_ALONE
{
    KASSERT(vip->v_klist == &vip->vi_klist);
    KASSERT(!vip->vi_locks);
    KASSERT(vip->v_numoutput == 0 && vip->v_cleanblkhd.empty() && vip->v_dirtyblkhd.empty());
    KASSERT(!rw_lock_held(&vip->vi_lock));
    if (!vip->vi_klist.vk_klist.empty())
        klist_fini(&vip->vi_klist.vk_klist);
    uvm_obj_clear(&vip->v_uobj);
    /* Locks that somebody else has, too, do not go to the next vnode. */
    if (mutex_obj_refcnt(vip->v_interlock) == 1 && rw_obj_refcnt(vip->v_uobj.vmobjlock) == 1)
        pool_cache_put(vcache_pool, vip);
    else
        pool_cache_destruct_object(vcache_pool, vip);
}

// Entered with the interlock held, which is released here; the vnode must not be touched
// afterwards. It leaves its LRU list first, while the interlock is still held, so that nobody
// finds it there any more.
void vcache_free(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(mutex_owned(vp->v_interlock));
    KASSERT(vrefcnt(vp) == 0);
    KASSERT(vp->v_holdcnt == 0);
    KASSERT(vp->v_writecount == 0);
    lru_leave(vip);
    mutex_exit(vp->v_interlock);

    if (vip->v_mount != dead_rootmount)
        vfs_insmntque(vip, nullptr);
    if (vip->v_type == VBLK || vip->v_type == VCHR)
        spec_node_destroy(vip);
    /* Those who had the file mapped may have read ahead, too, when it was taken away from them. */
    if (vip->v_type == VREG && vip->v_ractx)
        uvm_ra_freectx(vip->v_ractx);
    cache_vnode_fini(vip);
    delete_vnode(vip);
}

// A marker is not hashed, not counted and on no LRU list. Its use count is 0, so it goes back
// through vnfree_marker, not vrele.
vnode *vnalloc_marker(mount *mp)
{
    vnode_impl *vip = new_vnode(VBAD, VS_MARKER, 0);
    vip->v_mount = mp;
    return vip;
}

void vnfree_marker(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(vip->vi_state == VS_MARKER);
    delete_vnode(vip);
}

// Needs no lock: whether a vnode is a marker is settled when it is made.
bool vnis_marker(const vnode *vp)
{
    return VNODE_TO_VIMPL(vp)->vi_state == VS_MARKER;
}

/* One that was never loaded. */
static void vcache_dealloc(vnode_impl *vip) RELEASES(vcache_lock)
{
    KASSERT(mutex_owned(&vcache_lock));
    // The vnode must be out of its chain by now, as nothing below removes it. It gets the dead
    // mount and the dead operations, so that vrelel, which drops the reference from vcache_alloc,
    // treats it like any reclaimed vnode.
    vfs_insmntque(vip, dead_rootmount);
    mutex_enter(vip->v_interlock);
    vip->v_op = dead_vnodeop_p;
    vstate_change(vip, VS_LOADING, VS_RECLAIMED);
    mutex_exit(&vcache_lock);
    mutex_exit(vip->v_interlock);
    vrelel(vip, 0, LK_NONE);
}

// Takes a reference without a lock, but only while the gate is open; test and count are one atomic
// step, so the gate cannot close in between. With the gate open, a count of 0 becomes 1 and
// VUSECOUNT_VGET is set. On EBUSY nothing has changed, and the caller can take the interlock and
// use vcache_vget.
int vcache_tryvget(vnode *vp)
{
    const unsigned before = atomic_change(&vp->v_usecount, [](unsigned use) {
        return use & VUSECOUNT_GATE ? (use + 1) | VUSECOUNT_VGET : use;
    });
    if (!(before & VUSECOUNT_GATE))
        return EBUSY;
    // What others wrote before they let go of the vnode is visible from here on.
    membar_acquire();
    return 0;
}

// The interlock is held on entry and released on return, whatever the result.
int vcache_vget(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(mutex_owned(vp->v_interlock));

    /* So that it is not freed while we sleep; no need to tell the lists. */
    vp->v_holdcnt++;
    vstate_wait_stable(vp);
    vp->v_holdcnt--;

    // It may have been reclaimed during the sleep. Our hold kept others from freeing it, so if
    // nobody else has it, that is left to us.
    if (vip->vi_state == VS_RECLAIMED) {
        if (vp->v_holdcnt == 0 && vrefcnt(vp) == 0)
            vcache_free(vp);
        else
            mutex_exit(vp->v_interlock);
        return ENOENT;
    }
    VSTATE_ASSERT(vp, VS_LOADED);
    // Cannot fail: the state is VS_LOADED and the interlock, still held, keeps it so.
    [[maybe_unused]] int error = vcache_tryvget(vp);
    KASSERT(error == 0);
    mutex_exit(vp->v_interlock);
    return 0;
}

static void enter_mount(vnode_impl *vip, mount *mp)
{
    vfs_insmntque(vip, mp);
    if (mp->mnt_iflag & IMNT_MPSAFE)
        vip->v_vflag |= VV_MPSAFE;
}

[[gnu::always_inline]] static inline void set_loaded(vnode_impl *vip)
{
    mutex_guard guard(*vip->v_interlock);
    vstate_change(vip, VS_LOADING, VS_LOADED);
}

/* The vnode that the table has, if it lives; EAGAIN: look again. */
static int use_found(vnode_impl *vip, vnode **vpp) RELEASES(vcache_lock)
{
    // After the sleep the vnode may be gone, for instance because loading failed. So it is not
    // touched again, and the caller looks the key up anew.
    if (vip->vi_state == VS_LOADING) {
        cv_wait(&vcache_cv, &vcache_lock);
        mutex_exit(&vcache_lock);
        return EAGAIN;
    }
    // Taken before vcache_lock is released, so that the vnode cannot be freed between the two.
    mutex_enter(vip->v_interlock);
    mutex_exit(&vcache_lock);
    if (vcache_vget(vip) != 0)
        return EAGAIN;
    *vpp = vip;
    return 0;
}

static int load_vnode(vnode_impl *vip, mount *mp, const void *key, std::size_t length)
{
    const void *new_key = nullptr;
    // Called without vcache_lock, as the file system may have to read from a disk. Others who want
    // this key find the vnode in VS_LOADING and wait in use_found.
    if (int error = mp->mnt_op->vfs_loadvnode(mp, vip, key, length, &new_key)) {
        mutex_enter(&vcache_lock);
        vcache_hash_remove(vip);
        vcache_dealloc(vip);
        return error;
    }
    KASSERT_TEXT(new_key, "new_key != NULL");
    KASSERT_TEXT(memcmp(key, new_key, length) == 0, "memcmp(key, new_key, key_len) == 0");
    KASSERT_TEXT(vip->v_op, "vp->v_op != NULL");
    enter_mount(vip, mp);

    mutex_guard guard(vcache_lock);
    // Until now the key pointed to the caller's memory, unless it was copied; from here on it
    // points to what the file system keeps.
    vcache_set_key(vip, {mp, new_key, length});
    set_loaded(vip);
    return 0;
}

// Returns the vnode with a reference but not locked. Of several threads that miss the same key,
// one loads it and the others wait for the outcome; if loading fails, the next of them tries for
// itself.
int vcache_get(mount *mp, const void *key, std::size_t length, vnode **vpp)
{
    const vcache_key vkey = {mp, key, length};
    const std::uint32_t hash = vcache_hash(vkey);
    *vpp = nullptr;

    for (;;) {
        mutex_enter(&vcache_lock);
        if (vnode_impl *vip = vcache_hash_lookup(vkey, hash)) {
            if (use_found(vip, vpp) == 0)
                return 0;
            continue;
        }
        mutex_exit(&vcache_lock);

        if (int error = vfs_busy(mp))
            return error;
        vnode_impl *vip = vcache_alloc(vkey);
        mutex_enter(&vcache_lock);
        // The lock was free during the allocation, so somebody else may have entered the key. Then
        // our vnode is dropped and the next round finds theirs.
        if (vcache_hash_lookup(vkey, hash)) {
            vcache_dealloc(vip);
            vfs_unbusy(mp);
            continue;
        }
        vcache_hash_insert(vip, hash);
        mutex_exit(&vcache_lock);
        int error = load_vnode(vip, mp, key, length);
        vfs_unbusy(mp);
        if (error == 0)
            *vpp = vip;
        return error;
    }
}

/*
 * An earlier node of the same name may be on its way out. Who walks over the mount's vnodes and
 * waits for the new one could as well have met the earlier.
 */
static void insert_new(vnode_impl *vip) LETS_GO(vcache_lock)
{
    const std::uint32_t hash = vcache_hash(vip->vi_key);
    while (vnode_impl *old = vcache_hash_lookup(vip->vi_key, hash)) {
        mutex_enter(old->v_interlock);
        mutex_exit(&vcache_lock);
        // Waits until the old vnode is reclaimed and frees it if we are the last. The chain may
        // have changed meanwhile, so the loop looks again.
        [[maybe_unused]] int error = vcache_vget(old);
        KASSERT(error == ENOENT);
        mutex_enter(&vcache_lock);
    }
    vcache_hash_insert(vip, hash);
}

/*
 * Whoever makes something in a directory has that locked, which keeps its mount as being busy does;
 * others come without one.
 */
int vcache_new(mount *mp, vnode *dvp, vattr *vap, kauth_cred *cred, void *extra, vnode **vpp)
{
    *vpp = nullptr;
    const bool kept = dvp && dvp->v_mount == mp;
    if (!kept)
        if (int error = vfs_busy(mp))
            return error;
    // The key stays empty until the file system has made the file and fills it in below.
    vnode_impl *vip = vcache_alloc({mp, nullptr, 0});
    int error = mp->mnt_op->vfs_newvnode(mp, dvp, vip, vap, cred, extra, &vip->vi_key.vk_key_len,
                                         &vip->vi_key.vk_key);
    if (error) {
        mutex_enter(&vcache_lock);
        vcache_dealloc(vip);
        if (!kept)
            vfs_unbusy(mp);
        return error;
    }
    KASSERT_TEXT(vip->v_op, "vp->v_op != NULL");
    // Only vnodes of dead_rootmount have no key; they stay out of the table and are not found by
    // lookups.
    KASSERT((vip->vi_key.vk_key_len == 0) == (mp == dead_rootmount));
    // Assigning the key to itself changes nothing; the call is for the copy of an inode number.
    vcache_set_key(vip, vip->vi_key);
    enter_mount(vip, mp);
    {
        mutex_guard guard(vcache_lock);
        if (vip->vi_key.vk_key_len > 0)
            insert_new(vip);
        set_loaded(vip);
    }
    if (!kept)
        vfs_unbusy(mp);
    *vpp = vip;
    return 0;
}

// First half of giving a vnode another key. A placeholder in VS_LOADING takes the new key, and
// EEXIST says that it is in use. After success vcache_rekey_exit has to follow, or those who look
// for the new key wait for ever.
int vcache_rekey_enter(mount *mp, vnode *vp, const void *old_key, std::size_t old_length,
                       const void *new_key, std::size_t new_length)
{
    const vcache_key old_vkey = {mp, old_key, old_length}, new_vkey = {mp, new_key, new_length};
    const std::uint32_t old_hash = vcache_hash(old_vkey), new_hash = vcache_hash(new_vkey);

    /* Whoever looks for the new key waits for this one. */
    vnode_impl *reserved = vcache_alloc(new_vkey);
    mutex_enter(&vcache_lock);
    if (vcache_hash_lookup(new_vkey, new_hash)) {
        vcache_dealloc(reserved);
        return EEXIST;
    }
    vcache_hash_insert(reserved, new_hash);
    vnode_impl *vip = vcache_hash_lookup(old_vkey, old_hash);
    KASSERT(vip && vip == vp);
    KASSERT(vip->vi_key.vk_key != old_key);
    // The vnode now uses the caller's copy of the old key, so the file system may overwrite its
    // own. That copy has to last until vcache_rekey_exit.
    vcache_set_key(vip, old_vkey);
    mutex_exit(&vcache_lock);
    return 0;
}

// Second half, once the file system has changed its own key. Here new_key has to be the lasting
// memory of the file system, as the vnode's key will point there unless it is copied.
void vcache_rekey_exit(mount *mp, vnode *vp, const void *old_key, std::size_t old_length,
                       const void *new_key, std::size_t new_length)
{
    const vcache_key old_vkey = {mp, old_key, old_length}, new_vkey = {mp, new_key, new_length};
    const std::uint32_t old_hash = vcache_hash(old_vkey), new_hash = vcache_hash(new_vkey);

    mutex_enter(&vcache_lock);
    vnode_impl *vip = vcache_hash_lookup(old_vkey, old_hash);
    KASSERT(vip && vip == vp);
    vnode_impl *reserved = vcache_hash_lookup(new_vkey, new_hash);
    KASSERT(reserved);
    VSTATE_ASSERT_UNLOCKED(reserved, VS_LOADING);
    // The placeholder leaves before the vnode takes the key, so that the key is never in the table
    // twice.
    vcache_hash_remove(reserved);
    vcache_set_key(vip, new_vkey);
    if (old_hash != new_hash) {
        vcache_hash_remove(vip);
        vcache_hash_insert(vip, new_hash);
    }
    // Ends VS_LOADING and releases vcache_lock; those who waited look again and find the renamed
    // vnode.
    vcache_dealloc(reserved);
}

// Only for callers who have a reference already. The step from 0 to 1 has to go through
// vcache_tryvget or vcache_vget, which see whether the vnode still lives.
void vref(vnode *vp)
{
    KASSERT(vrefcnt(vp) > 0);
    atomic_inc_uint(&vp->v_usecount);
}

// Drops a reference unless it is the last: 3 becomes 2 and the result is true, while 1 stays 1 and
// the result is false. The caller then still has its reference and passes it to vrelel. The gate
// and other bits outside the mask do not count.
bool vtryrele(vnode *vp)
{
    membar_release();
    const unsigned before = atomic_change(
        &vp->v_usecount, [](unsigned use) { return (use & VUSECOUNT_MASK) == 1 ? use : use - 1; });
    KASSERT_TEXT((before & VUSECOUNT_MASK) > 0, "(use & VUSECOUNT_MASK) > 1");
    return (before & VUSECOUNT_MASK) > 1;
}

void vrele(vnode *vp)
{
    if (!vtryrele(vp))
        vrelel(vp, 0, LK_NONE);
}

void vrele_async(vnode *vp)
{
    if (!vtryrele(vp))
        vrelel(vp, VRELEL_DEFER, LK_NONE);
}

void vput(vnode *vp)
{
    int lktype = LK_NONE;
    // With other users left, the lock is released first. If they go in the meantime, vtryrele
    // fails and vrelel gets an unlocked vnode. The only user keeps the lock and tells vrelel its
    // kind.
    if (vrefcnt(vp) > 1) {
        VOP_UNLOCK(vp);
        if (vtryrele(vp))
            return;
    } else {
        lktype = rw_write_held(&VNODE_TO_VIMPL(vp)->vi_lock) ? int{LK_EXCLUSIVE} : VOP_ISLOCKED(vp);
        KASSERT(lktype != LK_NONE);
    }
    vrelel(vp, 0, lktype);
}

// A hold keeps the memory of the vnode, not its file: it may be reclaimed meanwhile. Only for a
// vnode without users does the first hold, like the last release, change the LRU list it belongs
// on.
void vholdl(vnode *vp)
{
    KASSERT(mutex_owned(vp->v_interlock));
    if (vp->v_holdcnt++ == 0 && vrefcnt(vp) == 0)
        lru_requeue(vp, lru_which(vp));
}

void vhold(vnode *vp)
{
    mutex_guard guard(*vp->v_interlock);
    vholdl(vp);
}

void holdrelel(vnode *vp)
{
    KASSERT(mutex_owned(vp->v_interlock));
    if (vp->v_holdcnt <= 0)
        panic("%s: holdcnt vp %p", __func__, static_cast<void *>(vp));
    if (--vp->v_holdcnt == 0 && vrefcnt(vp) == 0)
        lru_requeue(vp, lru_which(vp));
}

void holdrele(vnode *vp)
{
    mutex_enter(vp->v_interlock);
    holdrelel(vp);
    // The last hold on a reclaimed vnode without users frees it; vcache_free then releases the
    // interlock.
    if (VNODE_TO_VIMPL(vp)->vi_state == VS_RECLAIMED && vp->v_holdcnt == 0 && vrefcnt(vp) == 0)
        vcache_free(vp);
    else
        mutex_exit(vp->v_interlock);
}

void vwakeup(buf *bp)
{
    vnode *vp = bp->b_vp;
    if (!vp)
        return;
    KASSERT(bp->b_objlock == vp->v_interlock);
    KASSERT(mutex_owned(vp->v_interlock));
    mutex_is_also(*bp->b_objlock, *vp->v_interlock);
    /*
     * Who has changed a block and waits for its transfer is told of the error; who has a function
     * for its end sees to it.
     */
    const bool concerns_others = bp->b_flags & B_ASYNC || bp->b_oflags & BO_OWED;
    // A block with BO_DELWRI is still to be written, so nothing is lost yet.
    if (bp->b_error && concerns_others && !(bp->b_oflags & BO_DELWRI) && !bp->b_iodone)
        vn_note_loss(vp, bp->b_error);
    if (--vp->v_numoutput < 0)
        panic("%s: neg numoutput, vp %p", __func__, static_cast<void *>(vp));
    // Those who wait for a change of state sleep on the same variable, so everybody who wakes has
    // to test their condition again.
    if (vp->v_numoutput == 0)
        cv_broadcast(&vp->v_cv);
}

// The interlock is held before and after, but without VDEAD_NOWAIT it may be released for a sleep.
// Only with that flag can VS_RECLAIMING be seen and EBUSY returned; a vnode still loading then
// counts as alive.
int vdead_check(vnode *vp, int flags)
{
    KASSERT(mutex_owned(vp->v_interlock));
    if (!(flags & VDEAD_NOWAIT))
        vstate_wait_stable(vp);
    switch (vstate_get(vp)) {
    case VS_RECLAIMING:
        KASSERT_TEXT(flags & VDEAD_NOWAIT, "ISSET(flags, VDEAD_NOWAIT)");
        return EBUSY;
    case VS_RECLAIMED:
        return ENOENT;
    default:
        return 0;
    }
}

bool vn_is_revoked(const vnode *vp)
{
    return vp->v_op == dead_vnodeop_p;
}

void vshareilock(vnode *vp, vnode *from)
{
    kmutex *old = vp->v_interlock;
    // The new lock is held before the old one is dropped, so this also works when both vnodes
    // share one already.
    mutex_obj_hold(from->v_interlock);
    vp->v_interlock = from->v_interlock;
    mutex_obj_free(old);
}

void vshareklist(vnode *vp, vnode *from)
{
    // Notes are guarded by the interlock, so vshareilock has to come first. The list stays part of
    // the other vnode; v_klist must point to the vnode's own again before delete_vnode, which
    // asserts it.
    KASSERT_TEXT(vp->v_interlock == from->v_interlock, "tvp->v_interlock == fvp->v_interlock");
    vp->v_klist = from->v_klist;
}
