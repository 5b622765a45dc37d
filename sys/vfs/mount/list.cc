/*
 * The list of all mounts, the list of each mount's vnodes, and the markers that walk them.
 *
 * Neither lock is held while a mount is made busy, a vnode is referenced or a file system works.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/mutex.h"
#include "kern/thread/head.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vnode_impl.h"
#include <utility>

// Markers stand in the same list as the mounts, so whoever scans it has to look at me_type before
// using me_mount.
struct mountlist_entry {
    tailq_link<mountlist_entry> me_list;
    mount *me_mount; /* a marker: that the walk has busy, or null */
    enum : int { ME_MOUNT = 0, ME_MARKER = 1 } me_type;
};

static constinit kmutex mountlist_lock = {};
static constinit tailq<mountlist_entry, &mountlist_entry::me_list> mountlist;

void mountlist_append(mount *mp)
{
    // Allocated before the lock is taken, so that nobody waits for memory with the list locked.
    auto *me = kmem_new<mountlist_entry>();
    me->me_mount = mp;
    mutex_guard guard(mountlist_lock);
    mountlist.push_back(me);
}

void mountlist_remove(mount *mp)
{
    mountlist_entry *me;
    {
        mutex_guard guard(mountlist_lock);
        // The type has to match as well: the marker of a walk that has this mount busy points to
        // the same mount.
        for (me = mountlist.first(); me; me = mountlist.next(me))
            if (me->me_type == mountlist_entry::ME_MOUNT && me->me_mount == mp)
                break;
        KASSERT_TEXT(me, "me != NULL");
        mountlist.remove(me);
    }
    kmem_delete(me);
}

bool mountlist_empty()
{
    return _mountlist_next(nullptr) == nullptr;
}

bool mountlist_is_locked()
{
    return mutex_owned(&mountlist_lock);
}

bool mountlist_has_fsid(fsid_t id)
{
    mutex_guard guard(mountlist_lock);
    for (mountlist_entry &me : mountlist)
        if (me.me_type == mountlist_entry::ME_MOUNT) {
            const fsid_t &other = me.me_mount->mnt_stat.f_fsidx;
            if (other.val[0] == id.val[0] && other.val[1] == id.val[1])
                return true;
        }
    return false;
}

// True if some mount covers a vnode of this one. A mount that covers nothing has a null
// mnt_vnodecovered and is passed over.
bool mountlist_has_one_below(const mount *mp)
{
    mutex_guard guard(mountlist_lock);
    for (mountlist_entry &me : mountlist)
        if (me.me_type == mountlist_entry::ME_MOUNT) {
            const vnode *covered = me.me_mount->mnt_vnodecovered;
            if (covered && covered->v_mount == mp)
                return true;
        }
    return false;
}

void mountlist_iterator_init(mount_iterator_t *marker)
{
    *marker = kmem_new<mountlist_entry>();
    (*marker)->me_type = mountlist_entry::ME_MARKER;
    mutex_guard guard(mountlist_lock);
    mountlist.push_front(*marker);
}

// A walk may be broken off at any point: the mount it still has busy is let go here.
void mountlist_iterator_destroy(mount_iterator_t marker)
{
    if (marker->me_mount)
        vfs_unbusy(marker->me_mount);
    {
        mutex_guard guard(mountlist_lock);
        mountlist.remove(marker);
    }
    kmem_delete(marker);
}

// Moves the marker behind the next entry, whatever that is: from marker, A, B the list becomes A,
// marker, B, and A is returned. Entries can come and go between two steps, since the marker keeps
// the place. Mounts appended during a walk are still met, as they join at the end.
mount *mountlist_iterator_step(mount_iterator_t marker)
{
    mutex_guard guard(mountlist_lock);
    KASSERT_TEXT(marker->me_type == mountlist_entry::ME_MARKER, "marker->me_type == ME_MARKER");
    while (mountlist_entry *me = mountlist.next(marker)) {
        mountlist.remove(marker);
        mountlist.insert_after(me, marker);
        if (me->me_type == mountlist_entry::ME_MARKER)
            continue;
        KASSERT_TEXT(me->me_mount, "mp != NULL");
        // Referenced before the list is unlocked; afterwards the mount might be removed and
        // released by others.
        vfs_ref(me->me_mount);
        return me->me_mount;
    }
    return nullptr;
}

// Lets go of the previous mount, then tries the following ones until one can be made busy; those
// that cannot are skipped. The reference from the step covers only the attempt, after which being
// busy keeps the mount.
static mount *next_busy(mount_iterator_t marker, int (*make_busy)(mount *))
{
    if (mount *mp = std::exchange(marker->me_mount, nullptr))
        vfs_unbusy(mp);
    while (mount *mp = mountlist_iterator_step(marker)) {
        const int error = make_busy(mp);
        vfs_rele(mp);
        if (error == 0)
            return marker->me_mount = mp;
    }
    return nullptr;
}

mount *mountlist_iterator_next(mount_iterator_t marker)
{
    return next_busy(marker, vfs_busy);
}

mount *mountlist_iterator_trynext(mount_iterator_t marker)
{
    return next_busy(marker, vfs_trybusy);
}

// Searches from the head each time and takes no lock or reference, so nothing keeps the result in
// place. A mount that is not in the list gives null, just as the last one does.
mount *_mountlist_next(mount *mp)
{
    mountlist_entry *me = mountlist.first();
    if (mp) {
        while (me && (me->me_type != mountlist_entry::ME_MOUNT || me->me_mount != mp))
            me = mountlist.next(me);
        me = me ? mountlist.next(me) : nullptr;
    }
    while (me && me->me_type != mountlist_entry::ME_MOUNT)
        me = mountlist.next(me);
    return me ? me->me_mount : nullptr;
}

// The mount with the highest mnt_gen below the given one, referenced, or null. With 3, 5 and 8 in
// the list and 8 given, 3 is taken first, 5 replaces it and 8 is skipped; giving 5 next finds 3,
// and giving 3 ends it.
mount *vfs_unmount_next(std::uint64_t generation)
{
    mount *newest = nullptr;
    mount_walk walk;
    while (mount *mp = walk.next()) {
        if (mp->mnt_gen >= generation || (newest && mp->mnt_gen < newest->mnt_gen))
            continue;
        if (newest)
            vfs_rele(newest);
        newest = mp;
        // The walk has a mount busy only until its next step, so the candidate needs a reference
        // of its own.
        vfs_ref(newest);
    }
    return newest;
}

// Moves a vnode from the list of one mount to that of another. Each vnode in a list holds a
// reference to its mount; with null or dead_rootmount it is in no list and holds none.
void vfs_insmntque(vnode *vp, mount *mp)
{
    KASSERT_TEXT(!mp || (mp->mnt_iflag & IMNT_UNMOUNT) == 0 || vp->v_tag == VT_VFS,
                 "mp == NULL || (mp->mnt_iflag & IMNT_UNMOUNT) == 0 || vp->v_tag == VT_VFS");
    mount *old = vp->v_mount;
    const bool listed = old && old != dead_rootmount;
    if (listed) {
        mutex_guard guard(*old->mnt_vnodelock);
        old->mnt_vnodelist.remove(vp);
    }
    vp->v_mount = mp;
    if (mp && mp != dead_rootmount) {
        vfs_ref(mp);
        mutex_guard guard(*mp->mnt_vnodelock);
        mp->mnt_vnodelist.push_back(vp);
    }
    // Last, since this may be the reference that kept the old mount, and its lock and list were
    // needed above.
    if (listed)
        vfs_rele(old);
}

// The marker is itself a vnode in the list. Its v_usecount tells whether it is linked, 1 or 0, and
// changes under mnt_vnodelock once it is there.
void vfs_vnode_iterator_init(mount *mp, vnode_iterator_t *marker)
{
    *marker = vnalloc_marker(mp);
    mutex_guard guard(*mp->mnt_vnodelock);
    mp->mnt_vnodelist.push_front(*marker);
    (*marker)->v_usecount = 1;
}

void vfs_vnode_iterator_destroy(vnode_iterator_t marker)
{
    KASSERT(vnis_marker(marker));
    if (marker->v_usecount != 0) {
        mount *mp = marker->v_mount;
        mutex_guard guard(*mp->mnt_vnodelock);
        if (marker->v_usecount != 0) /* still: it may just have been unmounted */
            mp->mnt_vnodelist.remove(marker);
        marker->v_usecount = 0;
    }
    vnfree_marker(marker);
}

// Only markers may be left by now. Unlinking them and clearing their counts tells the walks that
// still own them to end, and not to touch the list again.
void vfs_end_vnode_iterators(mount *mp)
{
    mutex_guard guard(*mp->mnt_vnodelock);
    while (vnode *vp = mp->mnt_vnodelist.first()) {
        if (!vnis_marker(vp))
            panic("unmount: dangling vnode");
        mp->mnt_vnodelist.remove(vp);
        vp->v_usecount = 0;
    }
}

/*
 * From this vnode on, the first that is wanted. It comes locked, so that it is still what was asked
 * for when it gets its reference.
 */
static bool lock_next_wanted(mount *mp, vnode **vpp, vnode_filter_t *filter, void *context,
                             int deadflags) REQUIRES(mp->mnt_vnodelock)
    TRY_ACQUIRES(true, (*vpp)->v_interlock)
{
    for (vnode *vp = *vpp; vp; vp = mp->mnt_vnodelist.next(vp)) {
        mutex_enter(vp->v_interlock);
        if (!vnis_marker(vp) && vdead_check(vp, deadflags) == 0 &&
            (!filter || filter(context, vp))) {
            *vpp = vp;
            return true;
        }
        mutex_exit(vp->v_interlock);
    }
    return false;
}

// Returns the next wanted vnode with a reference, or null at the end. With wait, vnodes that are
// just being reclaimed are waited for instead of passed over.
static vnode *next_vnode(vnode_iterator_t marker, vnode_filter_t *filter, void *context, bool wait)
{
    mount *mp = marker->v_mount;
    int error;
    do {
        KASSERT(vnis_marker(marker));
        mutex_enter(mp->mnt_vnodelock);
        if (marker->v_usecount == 0) { /* it has been unmounted */
            mutex_exit(mp->mnt_vnodelock);
            return nullptr;
        }
        vnode *vp = mp->mnt_vnodelist.next(marker);
        // The marker is out of the list during the search. If nothing is found it stays out, so
        // later calls return null at once and the destructor has nothing to unlink.
        mp->mnt_vnodelist.remove(marker);
        marker->v_usecount = 0;
        if (!lock_next_wanted(mp, &vp, filter, context, wait ? 0 : VDEAD_NOWAIT)) {
            mutex_exit(mp->mnt_vnodelock);
            return nullptr;
        }
        mp->mnt_vnodelist.insert_after(vp, marker);
        marker->v_usecount = 1;
        mutex_exit(mp->mnt_vnodelock);
        // Called with the interlock held. ENOENT means that the vnode was reclaimed after all; the
        // marker is already behind it, so the next turn goes on from there.
        error = vcache_vget(vp);
        KASSERT(error == 0 || error == ENOENT);
        if (error == 0)
            return vp;
    } while (true);
}

vnode *vfs_vnode_iterator_next(vnode_iterator_t marker, vnode_filter_t *filter, void *context)
{
    return next_vnode(marker, filter, context, false);
}

/* Whether a file that only writers keep from being unmounted may stay. EBUSY: not yet. */
static int check_written(vnode *vp, bool *stays)
{
    vattr va;
    *stays = true;
    if (vp->v_type != VREG)
        return 0;
    // The vnode died before it could be locked, so nothing is left to flush and the caller just
    // drops its reference.
    if (int error = vn_lock(vp, LK_EXCLUSIVE)) {
        KASSERT(error == ENOENT);
        return 0;
    }
    int error = VOP_FSYNC(vp, cred_of(curlwp), FSYNC_WAIT, 0, 0);
    if (error == 0)
        error = VOP_GETATTR(vp, &va, cred_of(curlwp));
    VOP_UNLOCK(vp);
    mutex_guard guard(*vp->v_interlock);
    // A file stays if nobody writes to it and it still has a name. One open for writing, mapped
    // writable or without links has to go. After an error it stays too, and the error goes to the
    // caller.
    const bool is_written = vp->v_writecount > 0 || vp->v_iflag & VI_WRMAP;
    *stays = error != 0 || (!is_written && va.va_nlink > 0);
    return error;
}

/* One vnode less, if that can be. The caller's reference is used up. */
static int flush_vnode(vnode *vp, vnode *skip, int flags)
{
    bool stays = vp == skip || (flags & SKIPSYSTEM && vp->v_vflag & VV_SYSTEM);
    int error = 0;
    if (!stays && flags & WRITECLOSE)
        error = check_written(vp, &stays);
    if (stays) {
        vrele(vp);
        return error;
    }
    // On success the reference has gone with the vnode, so there is no vrele() here.
    if (vrecycle(vp))
        return 0;
    if ((flags & FORCECLOSE) == 0) {
        vrele(vp);
        return EBUSY;
    }
    // A device that others still use lives on without this file system; any other vnode is killed
    // under its users.
    if (vrefcnt(vp) > 1 && (vp->v_type == VBLK || vp->v_type == VCHR))
        vcache_make_anon(vp);
    else
        vgone(vp);
    return 0;
}

static int flush_once(mount *mp, vnode *skip, int flags)
{
    int busy = 0;
    vnode_walk walk(mp);
    for (;;) {
        // The list may be long, and no lock is held at this point.
        preempt_point();
        vnode *vp = next_vnode(walk.marker(), nullptr, nullptr, true);
        if (!vp)
            return busy > 0 ? EBUSY : 0;
        const int error = flush_vnode(vp, skip, flags);
        // A busy vnode does not end the pass, so that as many as possible are freed; any other
        // error does.
        if (error == EBUSY)
            busy++;
        else if (error)
            return error;
    }
}

int vflush(mount *mp, vnode *skip, int flags)
{
    int error = EBUSY;
    /* Releasing one vnode may free others that it used. */
    for (int pass = 0; pass < 3 && error == EBUSY; pass++) {
        // Releases that were put off still count as references, and would make their vnodes look
        // busy. A vnode that another one held may thus fail in the first pass and go in the
        // second; after three the result is EBUSY.
        vrele_flush(mp);
        error = flush_once(mp, skip, flags);
    }
    return error;
}
