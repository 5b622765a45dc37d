/*
 * A new file system comes up over a directory. Until it is there whole it is suspended, so that
 * nobody gets into half of it.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/syncer.h"
#include <utility>

/* Of the flags that a program gives, those that describe a mount. */
static constexpr std::uint32_t MNT_KEPT = MNT_BASIC_FLAGS | MNT_IGNORE | MNT_FORCE;

/* Nobody stays in a directory that is covered now. */
static void replace_directories(cwdinfo *cwdi, vnode *covered, vnode *root)
{
    int replaced = 0;
    {
        rw_write_guard guard(cwdi->cwdi_lock);
        for (vnode **directory : {&cwdi->cwdi_cdir, &cwdi->cwdi_rdir})
            if (*directory == covered) {
                vref(root);
                *directory = root;
                replaced++;
            }
    }
    for (int i = 0; i < replaced; i++)
        vrele(covered);
}

/*
 * The record of some process that is in the directory, with a share of it. Where it is then is
 * looked at again with its lock.
 */
static cwdinfo *find_inside(vnode *covered)
{
    mutex_guard guard(proc_lock);
    for (proc &p : allproc) {
        cwdinfo *cwdi = p.p_flag & PK_MARKER ? nullptr : p.p_cwdi;
        if (cwdi && (read_unlocked(cwdi->cwdi_cdir) == covered ||
                     read_unlocked(cwdi->cwdi_rdir) == covered)) {
            atomic_inc_uint(&cwdi->cwdi_refcnt);
            return cwdi;
        }
    }
    return nullptr;
}

static void mount_checkdirs(mount *mp, vnode *covered)
{
    if (vrefcnt(covered) == 1)
        return;
    vnode *root;
    if (VFS_ROOT(mp, LK_EXCLUSIVE, &root))
        return; /* the disk is damaged, or gone: they stay below */
    while (cwdinfo *cwdi = find_inside(covered)) {
        replace_directories(cwdi, covered, root);
        cwdfree(cwdi);
    }
    if (rootvnode == covered) {
        vref(root);
        vrele(std::exchange(rootvnode, root));
    }
    vput(root);
}

/* Is the path still the directory that was asked for? */
static int find_again(user_ptr<const char> path, const vnode *covered)
{
    vnode *found;
    if (int error = namei_simple_user(path, NSM_FOLLOW_TRYEMULROOT, &found))
        return error;
    vrele(found);
    return found == covered ? 0 : EINVAL;
}

/* The directory comes back locked and with one more reference, if it is free. */
static int take_mountpoint(vnode *covered, lwp *l)
{
    if (int error = vn_lock(covered, LK_EXCLUSIVE))
        return error;
    const int error =
        covered->v_mountedhere ? EBUSY : vinvalbuf(covered, V_SAVE, l->l_cred, l, false, 0);
    if (error)
        VOP_UNLOCK(covered);
    else
        vref(covered);
    return error;
}

void start_extattr(mount *mp)
{
    const int error = VFS_EXTATTRCTL(mp, EXTATTR_CMD_START, nullptr, 0, nullptr);
    if (error)
        printf("%s: failed to start extattr: error = %d\n", mp->mnt_stat.f_mntonname, error);
    mutex_guard guard(*mp->mnt_updating);
    if (error == 0)
        mp->mnt_flag |= MNT_EXTATTR;
    else
        mp->mnt_flag &= ~MNT_EXTATTR;
}

/* It can be seen from here on. */
static void cover(mount *mp, vnode *covered) REQUIRES(mp->mnt_updating)
{
    cache_purge1(covered, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    mp->mnt_iflag &= ~IMNT_WANTRDWR;
    mountlist_append(mp);
    if (!(mp->mnt_flag & (MNT_RDONLY | MNT_ASYNC)))
        vfs_syncer_add_to_worklist(mp);
    covered->v_mountedhere = mp;
    vput(covered);
    mount_checkdirs(mp, covered);
}

static int start_mounted(mount *mp, std::uint32_t flags, lwp *l)
{
    vfs_ref(mp);
    VFS_STATVFS(mp, &mp->mnt_stat);
    const int error = VFS_START(mp, 0);
    if (error) {
        /* It covers the directory, but cannot be used: take it away again. */
        if (int unmounted = dounmount(mp, MNT_FORCE, l))
            panic("Unmounting fresh file system failed: %d", unmounted);
    } else if (flags & MNT_EXTATTR) {
        start_extattr(mp);
    }
    vfs_rele(mp);
    return error;
}

int mount_domount(lwp *l, vnode **vpp, vfsops *vfs, user_ptr<const char> path, std::uint32_t flags,
                  void *data, std::size_t *data_length)
{
    vnode *vp = *vpp;
    int error = kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_MOUNT, KAUTH_REQ_SYSTEM_MOUNT_NEW,
                                       vp, KAUTH_ARG(flags), data);
    if (error == 0 && vp->v_type != VDIR)
        error = ENOTDIR;
    if (error == 0 && flags & MNT_EXPORTED)
        error = EINVAL;
    if (error) {
        vfs_delref(vfs);
        return error;
    }

    mount *mp = vfs_mountalloc(vfs, vp);
    mp->mnt_stat.f_owner = kauth_cred_geteuid(l->l_cred);
    {
        mutex_guard guard(*mp->mnt_updating);
        mp->mnt_flag = flags & MNT_KEPT;
        error = vfs_syncer_start(mp);
        if (error == 0)
            error = VFS_MOUNT(mp, path, data, data_length);
        mp->mnt_flag &= ~MNT_OP_FLAGS;
    }
    if (error) {
        vfs_rele(mp);
        return error;
    }

    /* Nothing else can be suspended meanwhile, and a path may lead to a server that is silent. */
    error = find_again(path, vp);
    const int suspended = vfs_suspend_surely(mp);
    KASSERT_TEXT(suspended == 0 || suspended == EOPNOTSUPP, "error2 == 0 || error2 == EOPNOTSUPP");
    mutex_enter(mp->mnt_updating);
    if (error == 0)
        error = take_mountpoint(vp, l);
    if (error == 0)
        cover(mp, vp);
    else if (VFS_UNMOUNT(mp, MNT_FORCE))
        panic("Unmounting fresh file system failed");
    mutex_exit(mp->mnt_updating);
    if (suspended == 0)
        vfs_resume(mp);
    if (error) {
        vfs_set_lowermount(mp, nullptr);
        vfs_rele(mp);
        return error;
    }

    *vpp = nullptr; /* the mount has the reference now */
    return start_mounted(mp, flags, l);
}
