/* File systems go: one of them, or all when the system stops. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "machine/ipl.h"
#include "uvm/pager/swap.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/hooks.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/sync.h"
#include "vfs/vnode/syncer.h"

/* Make the file system let go of everything. */
static int unmount_suspended(mount *mp, int flags, lwp *l) REQUIRES(mp->mnt_updating)
{
    mp->mnt_iflag |= IMNT_UNMOUNT;
    const std::uint32_t async = mp->mnt_flag & MNT_ASYNC;
    mp->mnt_flag &= ~MNT_ASYNC;
    cache_purgevfs(mp);

    int error = 0;
    if (!(mp->mnt_flag & MNT_RDONLY) && !(flags & MNT_FORCE))
        error = VFS_SYNC(mp, MNT_WAIT, l->l_cred);
    if (error == 0)
        error = VFS_UNMOUNT(mp, flags);
    if (error == 0) {
        if (mp->mnt_iflag & IMNT_ONWORKLIST)
            vfs_syncer_remove_from_worklist(mp);
        mp->mnt_iflag |= IMNT_GONE;
        return 0;
    }

    mp->mnt_iflag &= ~IMNT_UNMOUNT;
    mp->mnt_flag |= async;
    return error;
}

/*
 * A disk may be slow, and a server away for long. What they have to get is sent before the
 * suspension, during which nothing else can be unmounted.
 */
static int sync_ahead(mount *mp, int flags, lwp *l)
{
    if (mp->mnt_flag & MNT_RDONLY || flags & MNT_FORCE)
        return 0;
    vfs_write_files(mp);
    if (int error = vfs_busy(mp))
        return error;
    const int error = VFS_SYNC(mp, MNT_WAIT, l->l_cred);
    vfs_unbusy(mp);
    return error;
}

static int suspend_and_unmount(mount *mp, int flags, lwp *l, bool also_covered)
{
    const bool suspend = !fstrans_is_owner(mp);
    if (suspend) {
        if (int error = sync_ahead(mp, flags, l))
            return error;
        if (int error = vfs_suspend(mp, 0))
            return error;
    }
    KASSERT((mp->mnt_iflag & IMNT_GONE) == 0);
    /* From here on nothing is mounted anywhere. Nobody would get to the other one any more. */
    if (!also_covered && mountlist_has_one_below(mp)) {
        if (suspend)
            vfs_resume(mp);
        return EBUSY;
    }

    vnode *covered = mp->mnt_vnodecovered;
    const bool extattr = mp->mnt_flag & MNT_EXTATTR;
    mutex_enter(mp->mnt_updating);
    const int error = unmount_suspended(mp, flags, l);
    mutex_exit(mp->mnt_updating);
    if (error) {
        if (suspend)
            vfs_resume(mp);
        if (extattr)
            start_extattr(mp);
        return error;
    }

    if (covered)
        covered->v_mountedhere = nullptr;
    if (suspend)
        vfs_resume(mp);
    mountlist_remove(mp);
    vfs_end_vnode_iterators(mp);
    vfs_hooks_unmount(mp);
    vfs_set_lowermount(mp, nullptr);
    vfs_rele(mp); /* the list's */
    if (covered)
        vrele(covered);
    return 0;
}

/*
 * Where somebody waits for a server or a disk, that can end if the file system is to go by force.
 */
static int unmount_one(mount *mp, int flags, lwp *l, bool also_covered)
{
    if (!(flags & MNT_FORCE))
        return suspend_and_unmount(mp, flags, l, also_covered);
    vfs_ref(mp);
    atomic_inc_uint(&mp->mnt_forced);
    const int error = suspend_and_unmount(mp, flags, l, also_covered);
    atomic_dec_uint(&mp->mnt_forced);
    vfs_rele(mp);
    return error;
}

int dounmount(mount *mp, int flags, lwp *l)
{
    return unmount_one(mp, flags, l, true);
}

int dounmount_unless_covered(mount *mp, int flags, lwp *l)
{
    return unmount_one(mp, flags, l, false);
}

/* With the reference that it uses up. */
static int unmount_and_tell(mount *mp, int flags, lwp *l, bool verbose, const char *how)
{
    const int error = dounmount(mp, flags, l);
    if (error == 0 && verbose)
        aprint_verbose("%sunmounted %s on %s type %s\n", how, mp->mnt_stat.f_mntfromname,
                       mp->mnt_stat.f_mntonname, mp->mnt_stat.f_fstypename);
    else if (verbose)
        printf("unmount of %s failed with error %d\n", mp->mnt_stat.f_mntonname, error);
    /* Whoever wrote the data has no way left to hear of it. */
    if (error == 0 && verbose && mp->mnt_loss)
        printf("WARNING: some data did not reach %s, error %d\n", mp->mnt_stat.f_mntfromname,
               mp->mnt_loss);
    vfs_rele(mp);
    return error;
}

bool vfs_unmount_forceone(lwp *l)
{
    mount *mp = vfs_unmount_next(mountgen);
    return mp && unmount_and_tell(mp, MNT_FORCE, l, true, "forcefully ") == 0;
}

bool vfs_unmountall1(lwp *l, bool force, bool verbose)
{
    bool any_gone = false, any_left = false;
    std::uint64_t generation = mountgen;
    while (mount *mp = vfs_unmount_next(generation)) {
        generation = mp->mnt_gen;
        if (unmount_and_tell(mp, force ? int{MNT_FORCE} : 0, l, verbose, "") == 0)
            any_gone = true;
        else
            any_left = true;
    }
    if (verbose) {
        printf("unmounting done\n");
        if (any_left)
            printf("WARNING: some file systems would not unmount\n");
    }
    if (mountlist_empty())
        uvm_swap_shutdown(l);
    return any_gone;
}

bool vfs_unmountall(lwp *l)
{
    printf("unmounting file systems...\n");
    return vfs_unmountall1(l, true, true);
}

void vfs_sync_all(lwp *l)
{
    printf("syncing disks... ");
    suspendsched();
    spl0();
    doing_shutdown = 1;
    do_sys_sync(l);
    printf(vfs_syncwait() ? "giving up\n" : "done\n");
}

void vfs_shutdown()
{
    vfs_sync_all(curlwp);
    if (!panicstr)
        vfs_unmountall(curlwp);
}
