/*
 * The end of vnodes: what happens with the last reference, how a file is taken away from its
 * vnode, and the thread that keeps their number down. What may wait for a server, or has to be
 * written to a disk other than the root's, is left to the syncer thread of that volume.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/uvm.h"
#include "vfs/file/advlock.h"
#include "vfs/mount/fstrans.h"
#include "vfs/name/namecache.h"
#include "vfs/vnode/dead.h"
#include "vfs/vnode/fifo.h"
#include "vfs/vnode/print.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vnode_impl.h"
#include <initializer_list>

static constinit kcondvar vdrain_gen_cv = {};
static constinit int vdrain_gen = 0; /* rises with each pass that had nothing to do */
static constinit bool vdrain_retry = false;

/* The vnode's lock, as far as it is held. */
namespace
{

struct held_lock {
    int lktype;

    void release(vnode *vp)
    {
        if (lktype != LK_NONE)
            VOP_UNLOCK(vp);
        lktype = LK_NONE;
    }
    /* Exclusively, without waiting. */
    bool try_lock(vnode *vp)
    {
        if (lktype == LK_EXCLUSIVE)
            return true;
        release(vp);
        if (vn_lock(vp, LK_EXCLUSIVE | LK_RETRY | LK_NOWAIT) != 0)
            return false;
        lktype = LK_EXCLUSIVE;
        return true;
    }
};

} // namespace

/* Is this the last reference? Else it is given up, and so is the lock. */
static bool is_last(vnode *vp, held_lock &held)
{
    for (;;) {
        const unsigned use = atomic_change(&vp->v_usecount, [](unsigned old) {
            return (old & VUSECOUNT_MASK) == 1 ? old & ~VUSECOUNT_VGET : old;
        });
        if ((use & VUSECOUNT_MASK) == 1)
            break;
        held.release(vp);
        if (vtryrele(vp))
            return false;
    }
    membar_acquire();
    return true;
}

static constexpr int MAPPED = VI_TEXT | VI_EXECMAP | VI_WRMAP;

static inline bool is_mapped(const vnode *vp)
{
    return vp->v_iflag & MAPPED || vp->v_vflag & VV_MAPPED;
}

/* It is no program any more, and nobody has it mapped; unless somebody uses it again. */
[[gnu::noinline]] static void forget_mappings(vnode *vp)
{
    rw_write_guard pages_guard(*vp->v_uobj.vmobjlock);
    mutex_guard guard(*vp->v_interlock);
    if (vp->v_usecount & VUSECOUNT_VGET)
        return;
    if (vp->v_iflag & VI_EXECMAP)
        cpu_count(CPU_COUNT_EXECPAGES, -vp->v_uobj.uo_npages);
    vp->v_iflag &= ~MAPPED;
    vp->v_vflag &= ~VV_MAPPED;
}

/* With the vnode locked, so that nobody can open it meanwhile. */
static void check_unused(vnode *vp)
{
    if (vp->v_op == dead_vnodeop_p)
        panic("dead but not clean");
    if (read_unlocked(vp->v_writecount) != 0)
        panic("%s: bad ref count", "vrelel");
    if ((vp->v_type == VBLK || vp->v_type == VCHR) && vp->v_specnode &&
        vp->v_specnode->sn_opencnt != 0)
        vprint("vrelel: missing VOP_CLOSE()", vp);
}

/* The last step: nobody uses it. False: somebody did meanwhile, and nothing has happened. */
static inline bool drop_reference(vnode *vp) RELEASES(vp->v_interlock)
{
    constexpr auto was_wanted = [](unsigned use) {
        return (use & VUSECOUNT_VGET) && (use & VUSECOUNT_MASK) == 1;
    };
    const unsigned use = atomic_change(
        &vp->v_usecount, [was_wanted](unsigned old) { return was_wanted(old) ? old : old - 1; });
    if ((use & VUSECOUNT_MASK) == 1 && !was_wanted(use)) {
        membar_acquire();
        if (VNODE_TO_VIMPL(vp)->vi_state == VS_RECLAIMED && vp->v_holdcnt == 0) {
            vcache_free(vp);
            return true;
        }
        lru_requeue(vp, lru_which(vp));
    }
    mutex_exit(vp->v_interlock);
    return !was_wanted(use);
}

/*
 * Tell the file system, which may want to have the vnode gone. False: somebody wants it after all,
 * and it is still locked.
 */
[[gnu::always_inline]] static inline bool deactivate(vnode *vp, held_lock &held)
    TRY_ACQUIRES(true, vp->v_interlock)
{
    bool recycle = false;
    VOP_INACTIVE(vp, &recycle);
    if (!recycle) {
        held.release(vp);
        mutex_enter(vp->v_interlock);
        return true;
    }
    mutex_enter(vp->v_interlock);
    vstate_change(vp, VS_LOADED, VS_BLOCKED);
    if (vp->v_usecount & VUSECOUNT_VGET) {
        vstate_change(vp, VS_BLOCKED, VS_LOADED);
        mutex_exit(vp->v_interlock);
        return false;
    }
    vcache_reclaim(vp, true);
    held.lktype = LK_NONE;
    return true;
}

/*
 * Whoever has the last reference has the vnode alone, but for those who come through the gate. They
 * leave a mark, and then all begins again: the vnode may have been locked, mapped or revoked.
 */
void vrelel(vnode *vp, int flags, int lktype)
{
    held_lock held = {lktype};
    while (is_last(vp, held)) {
        if (VNODE_TO_VIMPL(vp)->vi_state == VS_RECLAIMED) {
            held.release(vp);
            mutex_enter(vp->v_interlock);
        } else {
            const bool defer = (flags & VRELEL_DEFER) || curlwp == uvm.pagedaemon_lwp;
            if (defer || !held.try_lock(vp)) {
                held.release(vp);
                mutex_guard guard(*vp->v_interlock);
                lru_requeue(vp, &lru_list[LRU_VRELE]);
                return;
            }
            if (is_mapped(vp))
                forget_mappings(vp);
            if (vp->v_usecount & VUSECOUNT_VGET)
                continue;
            check_unused(vp);
            if (!deactivate(vp, held))
                continue;
        }
        if (drop_reference(vp))
            return;
    }
}

/* If the key's bytes belong to the node that is about to go: keep a copy. */
namespace
{

class private_key
{
public:
    explicit private_key(vnode_impl *vip) : vip_(vip), length_(vip->vi_key.vk_key_len)
    {
        if (length_ == 0 || vip->vi_key.vk_key == &vip->vi_inode_key)
            return;
        bytes_ = length_ <= sizeof(small_) ? small_ : kmem_alloc_array<char>(length_);
        mutex_guard guard(vcache_lock);
        memcpy(bytes_, vip->vi_key.vk_key, length_);
        vip->vi_key.vk_key = bytes_;
    }
    /* Nobody can find the vnode from here on. */
    void remove_from_cache()
    {
        if (length_ == 0)
            return;
        {
            mutex_guard guard(vcache_lock);
            vcache_hash_remove(vip_);
        }
        if (bytes_ && bytes_ != small_)
            kmem_free_array(bytes_, length_);
    }

private:
    vnode_impl *vip_;
    std::size_t length_;
    char *bytes_ = nullptr;
    char small_[64];
};

} // namespace

/* Most files whose vnode goes have been written long ago, or never had contents. */
static inline bool has_data(const vnode *vp)
{
    return vp->v_uobj.uo_npages > 0 || vp->v_numoutput > 0 || has_blocks(vp) ||
           vp->v_iflag & (VI_PAGES | VI_ONWORKLST) || VNODE_TO_VIMPL(vp)->vi_losses ||
           vp->v_type == VBLK || vp->v_type == VCHR;
}

/*
 * It is no program any more; and who brings pages in for another reference looks at the mark, with
 * the object's lock. Releases the interlock.
 */
static inline void forget_program(vnode *vp) RELEASES(vp->v_interlock) UNCHECKED_LOCKS
{
    krwlock *objlock = nullptr;
    if (vrefcnt(vp) != 1 || vp->v_uobj.uo_npages != 0) {
        objlock = vp->v_uobj.vmobjlock;
        mutex_exit(vp->v_interlock);
        rw_enter(objlock, RW_WRITER);
        mutex_enter(vp->v_interlock);
    }
    if (vp->v_iflag & VI_EXECMAP)
        cpu_count(CPU_COUNT_EXECPAGES, -vp->v_uobj.uo_npages);
    vp->v_iflag = (vp->v_iflag & ~(VI_TEXT | VI_EXECMAP)) | VI_DEADCHECK;
    mutex_exit(vp->v_interlock);
    if (objlock)
        rw_exit(objlock);
}

void vcache_reclaim(vnode *vp, bool inactive)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    mount *mp = vp->v_mount;
    KASSERT(mutex_owned(vp->v_interlock));
    KASSERT(vrefcnt(vp) != 0);
    vstate_change(vp, VS_BLOCKED, VS_RECLAIMING);

    if (!vp->v_klist->vk_klist.empty())
        knote_post(&vp->v_klist->vk_klist, NOTE_REVOKE);
    vp->v_klist = &vip->vi_klist;
    vip->vi_resident = nullptr;
    vip->vi_due = nullptr;
    forget_program(vp);
    cache_purge(vp);
    private_key key(vip);

    fstrans_start(mp);
    if (has_data(vp))
        if (int error = vflush_and_forget(vp); error && vp->v_type != VBLK)
            mp->mnt_loss = error;
    lf_purge(&vip->vi_locks, vp);
    if (vp->v_type == VBLK || vp->v_type == VCHR)
        spec_node_revoke(vp);
    else if (vp->v_type == VFIFO)
        fifo_revoke(vp);

    bool recycle;
    if (!inactive)
        VOP_INACTIVE(vp, &recycle);
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    if (VOP_RECLAIM(vp))
        panic("%s: cannot reclaim", __func__);
    KASSERT(!vp->v_data);
    KASSERT((vp->v_iflag & VI_PAGES) == 0);
    key.remove_from_cache();

    mutex_enter(vp->v_interlock);
    vp->v_op = dead_vnodeop_p;
    vp->v_tag = VT_NON;
    mutex_exit(vp->v_interlock);

    /* Only now: who reads the mount first must not find the old operations behind it. */
    vp->v_vflag &= ~VV_ROOT;
    vfs_insmntque(vp, dead_rootmount);

    /* And last of all the state: whoever locks the vnode from now on stays in one mount. */
    mutex_enter(vp->v_interlock);
    vstate_change(vp, VS_RECLAIMING, VS_RECLAIMED);
    fstrans_done(mp);
    KASSERT((vp->v_iflag & VI_ONWORKLST) == 0);
}

bool vrecycle(vnode *vp)
{
    mutex_enter(vp->v_interlock);
    vstate_wait_stable(vp);
    if (vstate_get(vp) != VS_LOADED) {
        mutex_exit(vp->v_interlock);
        vrelel(vp, 0, LK_NONE);
        return true;
    }
    vstate_change(vp, VS_LOADED, VS_BLOCKED);
    bool alone = vrefcnt(vp) == 1;
    if (alone) {
        mutex_exit(vp->v_interlock);
        alone = vn_lock(vp, LK_EXCLUSIVE | LK_RETRY | LK_NOWAIT) == 0;
        mutex_enter(vp->v_interlock);
    }
    if (!alone) {
        vstate_change(vp, VS_BLOCKED, VS_LOADED);
        mutex_exit(vp->v_interlock);
        return false;
    }
    KASSERT(vrefcnt(vp) == 1);
    vcache_reclaim(vp, false);
    mutex_exit(vp->v_interlock);
    vrelel(vp, 0, LK_NONE);
    return true;
}

static void check_transaction(vnode *vp)
{
    KASSERT(vp->v_mount == dead_rootmount || fstrans_is_owner(vp->v_mount));
}

void vgone(vnode *vp)
{
    check_transaction(vp);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    int lktype = LK_EXCLUSIVE;
    mutex_enter(vp->v_interlock);
    vstate_wait_stable(vp);
    if (vstate_get(vp) == VS_LOADED) {
        vstate_change(vp, VS_LOADED, VS_BLOCKED);
        vcache_reclaim(vp, false);
        lktype = LK_NONE;
    }
    VSTATE_ASSERT(vp, VS_RECLAIMED);
    mutex_exit(vp->v_interlock);
    vrelel(vp, 0, lktype);
}

/* Null: it cannot be suspended, and need not be. EBUSY: others are in it, and wait for a server. */
static int suspend(mount *mp, mount **suspended)
{
    const int error = vfs_suspend_surely(mp);

    *suspended = error == 0 ? mp : nullptr;
    if (error == EBUSY)
        return error;
    KASSERT(error == 0 || error == EOPNOTSUPP || error == ENOENT);
    return 0;
}

/* A device has to go. Other file systems can be suspended between the tries. */
static mount *suspend_for_device(mount *mp)
{
    mount *suspended;

    while (suspend(mp, &suspended))
        kpause("revoke", false, 1, nullptr);
    return suspended;
}

/* Every vnode of the device, on whatever file system; each is suspended in its turn. */
static void revoke_device(vtype type, dev_t dev, mount **suspended, mount *current)
{
    vnode *vq;
    while (spec_node_lookup_by_dev(type, dev, VDEAD_NOWAIT, &vq) == 0) {
        if (vq->v_mount != current) {
            if (*suspended)
                vfs_resume(*suspended);
            current = vq->v_mount;
            *suspended = suspend_for_device(current);
        }
        vgone(vq);
    }
}

/*
 * What a disk or a server has to get is sent before the suspension, which others wait for. Where
 * somebody has the vnode locked and waits himself, the suspension finds that out.
 */
static void send_changes(vnode *vp)
{
    if (vp->v_type != VREG || vn_write_pages(vp, 0) != 0 ||
        vn_lock(vp, LK_EXCLUSIVE | LK_NOWAIT) != 0)
        return;
    VOP_FSYNC(vp, cred_of(curlwp), FSYNC_WAIT | FSYNC_NOPAGES, 0, 0);
    VOP_UNLOCK(vp);
}

/* The same for a disk, which may be open by another name. */
static void send_blocks(const vnode *vp)
{
    vnode *open;
    if (spec_node_lookup_by_dev(VBLK, spec_node_dev(vp), VDEAD_NOWAIT, &open) != 0)
        return;
    vn_fsync(open, cred_of(curlwp), FSYNC_WAIT);
    vrele(open);
}

int vrevoke(vnode *vp)
{
    if ((vp->v_type == VBLK || vp->v_type == VCHR) && !spec_node_in_use(vp))
        return 0;
    if (vp->v_type == VBLK)
        send_blocks(vp);
    return vrevoke_surely(vp);
}

/* The mount may go before it is suspended, but then so has the file. */
int vrevoke_surely(vnode *vp)
{
    KASSERT(vrefcnt(vp) > 0);
    send_changes(vp);
    mount *mp = vp->v_mount, *suspended;
    if (vp->v_type == VBLK || vp->v_type == VCHR)
        suspended = suspend_for_device(mp);
    else if (int error = suspend(mp, &suspended))
        return error;
    mutex_enter(vp->v_interlock);
    vstate_wait_stable(vp);
    if (vstate_get(vp) == VS_RECLAIMED) {
        mutex_exit(vp->v_interlock);
    } else if (vp->v_type != VBLK && vp->v_type != VCHR) {
        atomic_inc_uint(&vp->v_usecount);
        mutex_exit(vp->v_interlock);
        vgone(vp);
    } else {
        const dev_t dev = spec_node_dev(vp);
        const vtype type = vp->v_type;
        mutex_exit(vp->v_interlock);
        revoke_device(type, dev, &suspended, mp);
    }
    if (suspended)
        vfs_resume(suspended);
    return 0;
}

void vcache_make_anon(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    KASSERT(vp->v_type == VBLK || vp->v_type == VCHR);
    check_transaction(vp);
    VSTATE_ASSERT_UNLOCKED(vp, VS_ACTIVE);

    const std::uint32_t hash = vcache_hash(vip->vi_key);
    {
        mutex_guard guard(vcache_lock);
        KASSERT(vip == vcache_hash_lookup(vip->vi_key, hash));
        vcache_hash_remove(vip);
        vip->vi_key = {dead_rootmount, nullptr, 0};
    }

    bool recycle;
    if (vn_lock(vp, LK_EXCLUSIVE))
        panic("%s: cannot lock", __func__);
    VOP_INACTIVE(vp, &recycle);
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    if (VOP_RECLAIM(vp))
        panic("%s: cannot reclaim", __func__);
    cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    {
        mutex_guard guard(*vp->v_interlock);
        vp->v_op = spec_vnodeop_p;
        vp->v_vflag |= VV_MPSAFE;
    }
    vfs_insmntque(vp, dead_rootmount);
    vrele(vp);
}

/* Locked, for the release that was put off. */
static void take_to_release(vnode_impl *vip) RELEASES(vdrain_lock)
{
    KASSERT(vip->vi_lrulisthd == &lru_list[LRU_VRELE]);
    lru_list[LRU_VRELE].queue.remove(vip);
    vip->vi_lrulisthd = &lru_list[LRU_HOLD];
    vip->vi_lrulisttm = getticks();
    lru_list[LRU_HOLD].queue.push_back(vip);
    vdrain_retry = true;
    mutex_exit(&vdrain_lock);
    vn_lock(vip, LK_EXCLUSIVE | LK_RETRY);
}

/* What the drain thread might have to wait for is left to the volume's own, which hears from it. */
static bool is_in_charge(const syncer *volume, const vnode *vp)
{
    const mount *mp = vp->v_mount;
    const bool may_wait = !(mp->mnt_flag & MNT_LOCAL) || vp->v_iflag & VI_ONWORKLST;
    if (mp->mnt_syncer == volume || (!volume && !may_wait))
        return true;
    if (!volume)
        vfs_syncer_wake(mp);
    return false;
}

static void drain_release(vnode_impl *vip) LETS_GO(vdrain_lock)
{
    mount *mp = vip->v_mount;
    if (fstrans_start_nowait(mp) != 0)
        return;
    take_to_release(vip);
    fstrans_done(mp); /* a long file lets others in, and so must its thread */
    vrelel(vip, 0, LK_EXCLUSIVE);
    mutex_enter(&vdrain_lock);
}

static void drain_recycle(vnode_impl *vip, const syncer *volume) LETS_GO(vdrain_lock)
{
    if (vrefcnt(vip) > 0 || !mutex_tryenter(vip->v_interlock))
        return;
    mount *mp = vip->v_mount;
    if (vrefcnt(vip) > 0 || vip->vi_state != VS_LOADED || !is_in_charge(volume, vip) ||
        fstrans_start_nowait(mp) != 0) {
        mutex_exit(vip->v_interlock);
        return;
    }
    vdrain_retry = true;
    mutex_exit(&vdrain_lock);
    if (vcache_vget(vip) == 0 && !vrecycle(vip)) {
        vn_lock(vip, LK_EXCLUSIVE | LK_RETRY);
        vrelel(vip, 0, LK_EXCLUSIVE);
    }
    fstrans_done(mp);
    mutex_enter(&vdrain_lock);
}

/* Walk a list whose lock the function gives up; it ends the walk by returning false. */
template <class Function>
static void walk_lru(lru_index which, vnode_impl *marker, Function function) LETS_GO(vdrain_lock)
{
    auto &queue = lru_list[which].queue;
    queue.push_front(marker);
    while (vnode_impl *vip = queue.next(marker)) {
        queue.remove(marker);
        queue.insert_after(vip, marker);
        if (!vnis_marker(vip) && !function(vip))
            break;
    }
    queue.remove(marker);
}

/*
 * One pass over the vnodes of a volume, or over those of all: releases that were put off, and
 * the oldest ones that nobody uses while there are too many.
 */
static void drain_vnodes(vnode_impl *marker, const syncer *volume) LETS_GO(vdrain_lock)
{
    const unsigned target = desiredvnodes - desiredvnodes / 10;

    walk_lru(LRU_VRELE, marker, [volume](vnode_impl *vip) LETS_GO(vdrain_lock) {
        if (is_in_charge(volume, vip))
            drain_release(vip);
        return true;
    });
    for (lru_index which : {LRU_FREE, LRU_HOLD})
        walk_lru(which, marker, [volume, target](vnode_impl *vip) LETS_GO(vdrain_lock) {
            if (numvnodes < target)
                return false;
            drain_recycle(vip, volume);
            return true;
        });
}

void vdrain_volume(const syncer *volume)
{
    auto *marker = VNODE_TO_VIMPL(vnalloc_marker(nullptr));
    mutex_enter(&vdrain_lock);
    drain_vnodes(marker, volume);
    mutex_exit(&vdrain_lock);
    vnfree_marker(marker);
}

static void vdrain_thread(void *)
{
    auto *marker = VNODE_TO_VIMPL(vnalloc_marker(nullptr));
    mutex_enter(&vdrain_lock);
    for (;;) {
        vdrain_retry = false;
        drain_vnodes(marker, nullptr);
        if (vdrain_retry) {
            kpause("vdrainrt", false, 1, &vdrain_lock);
        } else {
            vdrain_gen++;
            cv_broadcast(&vdrain_gen_cv);
            cv_wait(&vdrain_cv, &vdrain_lock);
        }
    }
}

void vdrain_init()
{
    cv_init(&vdrain_gen_cv, "vdrainwt");
    if (int error = kthread_create(
            {.function = vdrain_thread, .priority = PRI_XCALL - 2, .flags = KTHREAD_MPSAFE},
            nullptr, "vdrain"))
        panic("kthread_create(vdrain) failed: %d", error);
}

void vdrain_resumed()
{
    mutex_guard guard(vdrain_lock);
    if (!lru_list[LRU_VRELE].queue.empty())
        cv_signal(&vdrain_cv);
}

void vrele_flush(mount *mp)
{
    KASSERT(fstrans_is_owner(mp));
    auto *marker = VNODE_TO_VIMPL(vnalloc_marker(nullptr));
    mutex_enter(&vdrain_lock);
    walk_lru(LRU_VRELE, marker, [&](vnode_impl *vip) LETS_GO(vdrain_lock) {
        if (vip->v_mount != mp)
            return true;
        take_to_release(vip);
        vrelel(vip, 0, LK_EXCLUSIVE);
        mutex_enter(&vdrain_lock);
        return true;
    });
    mutex_exit(&vdrain_lock);
    vnfree_marker(marker);
}

int vfs_drainvnodes()
{
    {
        mutex_guard guard(vdrain_lock);
        for (int i = 0; i < 2; i++) {
            const int gen = vdrain_gen;
            while (gen == vdrain_gen) {
                cv_broadcast(&vdrain_cv);
                cv_wait(&vdrain_gen_cv, &vdrain_lock);
            }
        }
    }
    if (numvnodes >= unsigned(desiredvnodes))
        return EBUSY;
    vcache_rehash();
    return 0;
}
