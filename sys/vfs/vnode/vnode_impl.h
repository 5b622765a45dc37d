/* The private part of a vnode: its place in the cache, and what the name cache keeps with it. */
#pragma once

#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "kern/time/clock/ticks.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namecache_entry.h"
#include "vfs/vnode/vnode.h"

enum vnode_state : int {
    VS_ACTIVE = 0, /* in assertions only: loaded or blocked, and in use */
    VS_MARKER = 1,
    VS_LOADING = 2,
    VS_LOADED = 3, /* the only one in which it can be had without waiting */
    VS_BLOCKED = 4,
    VS_RECLAIMING = 5,
    VS_RECLAIMED = 6,
};

/* The marks in `v_usecount`. */
inline constexpr unsigned VUSECOUNT_VGET = 0x40000000; /* somebody came through the gate */
inline constexpr unsigned VUSECOUNT_GATE = 0x80000000; /* references may be had without a lock */

struct vcache_key {
    mount *vk_mount;
    const void *vk_key; /* longer ones than inode numbers belong to the file system's node */
    std::size_t vk_key_len;
};

extern "C" {
extern kmutex vcache_lock; /* the table, and who leaves VS_LOADING */
extern kmutex vdrain_lock; /* the lists, and the number */
}

struct vnode_impl : vnode {
    vcache_key vi_key; /* see vcache_set_key() */
    ino_t vi_inode_key;
    vnode_klist vi_klist;
    struct vnode_lru *vi_lrulisthd;
    tailq_link<vnode_impl> vi_lrulist GUARDED_BY(vdrain_lock);
    struct syncer_slot *vi_synclist_slot;
    unsigned vi_lrulisttm WRITES_GUARDED_BY(vdrain_lock);
    tailq_link<vnode_impl> vi_synclist;
    off_t vi_synced; /* up to here, while the syncer is in the middle of a long file */
    list_link<vnode_impl> vi_hash GUARDED_BY(vcache_lock);
    vnode_state vi_state WRITES_GUARDED_BY(v_interlock);
    struct lockf *vi_locks; /* see vfs/file/advlock.h */
    /* How often data was lost, of how many times somebody has heard, and the last error. */
    unsigned vi_losses WRITES_GUARDED_BY(v_interlock); /* see vfs/vnode/losses.h */
    unsigned vi_losses_told WRITES_GUARDED_BY(v_interlock);
    int vi_loss WRITES_GUARDED_BY(v_interlock);
    const struct vnode_resident_ops *vi_resident; /* null: all goes through the file system */
    const std::uint32_t *vi_due; /* with the former: what the file system has noted for later */
    /* Who adds so much that it takes several parts: nobody else adds anything in between. */
    lwp *vi_appender WRITES_GUARDED_BY(v_interlock);

    /* The names in a directory, and the names of a vnode. */
    alignas(COHERENCY_UNIT) name_tree vi_nc_tree GUARDED_BY(vi_nc_lock);
    name_list vi_nc_list GUARDED_BY(vi_nc_listlock);
    mode_t vi_nc_mode; /* VNOVAL: not known */
    uid_t vi_nc_uid;
    gid_t vi_nc_gid;
    alignas(COHERENCY_UNIT) krwlock vi_lock GUARDS("the file");
    krwlock vi_nc_lock;
    krwlock vi_nc_listlock;
};

inline vnode_impl *VNODE_TO_VIMPL(vnode *vp)
{
    return static_cast<vnode_impl *>(vp);
}
inline const vnode_impl *VNODE_TO_VIMPL(const vnode *vp)
{
    return static_cast<const vnode_impl *>(vp);
}

extern "C" {
const char *vstate_name(vnode_state);
void _vstate_assert(vnode *, vnode_state, const char *function, int line, bool has_lock);
vnode_state vstate_get(vnode *vp) REQUIRES(vp->v_interlock);
void vstate_wait_stable(vnode *vp) LETS_GO(vp->v_interlock);
[[noreturn, gnu::cold]] void vstate_unexpected(vnode *, vnode_state from);

vnode *vnalloc_marker(mount *);
void vnfree_marker(vnode *);
bool vnis_marker(const vnode *);

/* The way out for references. `lktype`: the vnode's lock, which is given up, too. */
enum : int { VRELEL_DEFER = 0x1 };
void vrelel(vnode *vp, int flags, int lktype) EXCLUDES(vp->v_interlock);
bool vtryrele(vnode *); /* if it is not the last */
/* `inactive`: the file system has just been told that nobody uses it. */
void vcache_reclaim(vnode *vp, bool inactive) LETS_GO(vp->v_interlock);
void vcache_free(vnode *vp) RELEASES(vp->v_interlock);
void vrele_flush(mount *);
void vdrain_volume(const syncer *); /* its own thread does what may wait for it */
void vdrain_resumed(); /* releases may have been put off while a file system was suspended */
int vfs_drainvnodes();
void vdrain_init();

/*
 * The vnode belongs to another mount now, and holds a reference to it. Those of `dead_rootmount`
 * hold none and are on no list: it stays, and nobody asks for all of them.
 */
void vfs_insmntque(vnode *, mount *);
void vfs_vnode_sysinit();
}

inline bool vstate_fits(const vnode *vp, vnode_state wanted)
{
    const vnode_state now = VNODE_TO_VIMPL(vp)->vi_state;
    return wanted == VS_ACTIVE ? (now == VS_LOADED || now == VS_BLOCKED) && vrefcnt(vp) > 0
                               : now == wanted;
}

#define VSTATE_ASSERT(vp, state)          VSTATE_ASSERT_WITH(vp, state, true)
#define VSTATE_ASSERT_UNLOCKED(vp, state) VSTATE_ASSERT_WITH(vp, state, false)
#define VSTATE_ASSERT_WITH(vp, state, has_lock)                                                    \
    (vstate_fits(vp, state) ? (void)0 : _vstate_assert(vp, state, __func__, __LINE__, has_lock))

/* Vnodes that nobody uses, the oldest first. */
struct vnode_lru {
    tailq<vnode_impl, &vnode_impl::vi_lrulist> queue;
};
enum lru_index : int {
    LRU_VRELE = 0, /* whose last release waits for the drain thread */
    LRU_FREE = 1,
    LRU_HOLD = 2,
    LRU_COUNT = 3,
};
extern vnode_lru lru_list[LRU_COUNT];

extern "C" {
extern kcondvar vcache_cv; /* somebody has left it */
extern kcondvar vdrain_cv;
extern unsigned numvnodes;
void lru_move(vnode *vp, vnode_lru *) REQUIRES(vp->v_interlock);

/* Where one that nobody uses belongs; with the interlock. */
inline vnode_lru *lru_which(const vnode *vp) REQUIRES(vp->v_interlock)
{
    return &lru_list[vp->v_holdcnt > 0 ? LRU_HOLD : LRU_FREE];
}

/* With the interlock. A vnode that goes to and fro stays where it is for a second. */
inline void lru_requeue(vnode *vp, vnode_lru *target) REQUIRES(vp->v_interlock)
{
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    if (target != vip->vi_lrulisthd || getticks() - vip->vi_lrulisttm >= unsigned(hz))
        lru_move(vp, target);
}

/*
 * With the interlock, and from VS_LOADING on with vcache_lock. The gate is open in VS_LOADED, and
 * only there.
 */
[[gnu::always_inline]] inline void vstate_change(vnode *vp, vnode_state from, vnode_state to)
    REQUIRES(vp->v_interlock)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(mutex_owned(vp->v_interlock));
    if (from == VS_LOADING)
        KASSERT(mutex_owned(&vcache_lock));
    const bool gate = vp->v_usecount & VUSECOUNT_GATE;
    if (vip->vi_state != from || gate != (from == VS_LOADED))
        vstate_unexpected(vp, from);
    if (to == VS_LOADED) {
        membar_release();
        atomic_or_uint(&vp->v_usecount, VUSECOUNT_GATE);
    } else if (from == VS_LOADED) {
        atomic_and_uint(&vp->v_usecount, ~VUSECOUNT_GATE);
    }
    vip->vi_state = to;
    if (from == VS_LOADING)
        cv_broadcast(&vcache_cv);
    if (to == VS_LOADED || to == VS_RECLAIMED)
        cv_broadcast(&vp->v_cv);
}

/* Of the table, by key. One that stands there changes its key under vcache_lock. */
std::uint32_t vcache_hash(const vcache_key &);
vnode_impl *vcache_hash_lookup(const vcache_key &, std::uint32_t hash) REQUIRES(vcache_lock);
void vcache_hash_remove(vnode_impl *) REQUIRES(vcache_lock);
void vcache_rehash();
}
