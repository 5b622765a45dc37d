/* The file system as a whole: its space, its handles, and what waits to be written. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/system.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "miscfs/genfs/genfs.h"
#include "nfs/io/io.h"
#include "nfs/mount.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "vfs/mount/handle.h"
#include "vfs/mount/walk.h"

static int nfs_root(mount *mp, int lktype, vnode **vpp)
{
    vnode *vp = VFSTONFS(mp)->nm_rootvp;

    // The reference comes before the lock, because the vnode must not go away while this thread
    // sleeps for it. The caller gets both, or neither on error.
    vref(vp);
    if (lktype != LK_NONE)
        if (int error = vn_lock(vp, lktype | LK_RETRY)) {
            vrele(vp);
            return error;
        }
    *vpp = vp;
    return 0;
}

struct nfsv3_fsstat {
    be64 total;
    be64 free;
    be64 available; /* to ordinary users */
    be64 total_files;
    be64 free_files;
    be64 available_files;
    be32 invariant_for;
};
// 6 * 8 + 4: the record is laid over the reply, so the compiler must not round it up to 56.
static_assert(sizeof(nfsv3_fsstat) == 52);

struct nfsv2_fsstat {
    be32 transfer_size;
    be32 block_size;
    be32 blocks;
    be32 free;
    be32 available;
};
static_assert(sizeof(nfsv2_fsstat) == 20);

// Version 3 counts in bytes, which become blocks of 512 here. Where `available` is negative, users
// have nothing left, and the reserve is larger than what is free: with 1048576 bytes free and
// -512000 available, f_bfree is 2048, f_bavail 0 and f_bresvd 2048 + 1000 = 3048.
static void take_space(statvfs *sbp, const nfsv3_fsstat &told)
{
    constexpr int block = 512;
    const auto available = std::int64_t(std::uint64_t{told.available}) / block;

    sbp->f_frsize = block;
    sbp->f_blocks = told.total / block;
    sbp->f_bfree = told.free / block;
    sbp->f_bavail = max(available, std::int64_t{0});
    sbp->f_bresvd = sbp->f_bfree - available;
    sbp->f_files = told.total_files;
    sbp->f_ffree = sbp->f_favail = told.free_files;
    sbp->f_fresvd = 0;
}

static void take_space(statvfs *sbp, const nfsv2_fsstat &told)
{
    const auto number = [](std::uint32_t word) { return std::int32_t(word); };

    // Version 2 counts in blocks of the server's own size, so that size is passed on and the
    // counts need no conversion.
    sbp->f_frsize = told.block_size;
    sbp->f_blocks = number(told.blocks);
    sbp->f_bfree = number(told.free);
    sbp->f_bavail = number(told.available);
    // The reply of version 2 tells nothing about files.
    sbp->f_files = sbp->f_ffree = sbp->f_favail = sbp->f_fresvd = 0;
}

// The type of the record selects the take_space() that fits. If the reply is too short for it,
// `sbp` stays as it was and the reply has the error.
template <class Record>
static int read_space(nfs_reply &reply, statvfs *sbp)
{
    if (const auto *told = reply.record<Record>())
        take_space(sbp, *told);
    return reply.error();
}

static int ask_for_space(nfsmnt *nmp, kauth_cred *cred, statvfs *sbp)
{
    vnode *root = nmp->nm_rootvp;

    // Asked again here until it has succeeded once. Its error is ignored, since the space can be
    // told without it.
    if (nmp->version3() && !(nmp->nm_state & NMS_FSINFODONE))
        nfs_fsinfo(nmp, root, cred, curlwp);
    nfs_call call(VTONFS(root), NFSPROC_FSSTAT);
    nfs_reply reply;
    const int error = nfs_request(call, cred, curlwp, &reply);
    // Only version 3 puts attributes in front of the record. They have to be read first, even if
    // nobody wanted them, or the record would be taken from the wrong place.
    if (reply && nmp->version3())
        nfsm_postop_attributes(reply, root, NAC_NOTRUNC);
    if (error)
        return error;
    return nmp->version3() ? read_space<nfsv3_fsstat>(reply, sbp)
                           : read_space<nfsv2_fsstat>(reply, sbp);
}

static int nfs_statvfs(mount *mp, statvfs *sbp)
{
    nfsmnt *nmp = VFSTONFS(mp);
    // Credentials made for this call, so the request does not go out with those of the caller.
    kauth_cred *cred = kauth_cred_alloc();

    const int error = ask_for_space(nmp, cred, sbp);
    // Before the error is looked at, so that both ways out give them back.
    kauth_cred_free(cred);
    if (error)
        return error;
    sbp->f_flag = nmp->nm_flag;
    sbp->f_iosize = min(nmp->nm_readsize, nmp->nm_writesize);
    sbp->f_bsize = 512;
    copy_statvfs_info(sbp, mp);
    return 0;
}

// Chooses the vnodes for nfs_sync(), so that those with nothing to write are passed over without
// being locked.
static bool has_work(void *, vnode *vp)
{
    return has_dirty_blocks(vp) || vp->v_iflag & VI_ONWORKLST;
}

static int nfs_sync(mount *mp, int, kauth_cred *)
{
    int result = 0;

    for (vnode_walk walk(mp); vnode *vp = walk.next(has_work);) {
        // A vnode that cannot be locked is left out and is no error of the sync. The walk has
        // given a reference, which must be dropped here, too.
        if (vn_lock(vp, LK_EXCLUSIVE)) {
            vrele(vp);
            continue;
        }
        // One file's failure does not keep the others from being written. Of several errors the
        // last is returned.
        if (int error = nfs_write_back(vp))
            result = error;
        vput(vp);
    }
    // While the mount is put off, calls end with EINTR though no signal need have come. The caller
    // is told of a timeout instead, and the data stays dirty.
    return result == EINTR && VFSTONFS(mp)->nm_state & NMS_PUTOFF ? ETIMEDOUT : result;
}

static int nfs_fhtovp(mount *mp, fid *fid, int, vnode **vpp)
{
    const bool version3 = VFSTONFS(mp)->version3();
    // `fid_len` includes the header, as nfs_vptofh() stores it.
    const int size = int{fid->fid_len} - int(sizeof(*fid));
    nfsnode *np;
    vattr va;

    *vpp = nullptr;
    // The handle comes from outside and its length is checked before any byte is used. Version 2
    // has one length only. Version 3 takes multiples of 4 up to the maximum, and the lower bound
    // of 1 keeps out 0 and the negative sizes of a `fid_len` shorter than the header.
    if (size % 4 != 0 || size < (version3 ? 1 : NFS_V2_HANDLE) ||
        size > (version3 ? NFS_MAX_HANDLE : NFS_V2_HANDLE))
        return EINVAL;
    if (int error = nfs_nget1(mp, fid->fid_data, size, &np, 0))
        return error;
    // A well-formed handle may still belong to no file. An error from here, such as for a stale
    // handle, goes to the caller, and vput() gives back both the lock and the reference.
    if (int error = VOP_GETATTR(NFSTOV(np), &va, curlwp->l_cred)) {
        vput(NFSTOV(np));
        return error;
    }
    *vpp = NFSTOV(np);
    return 0;
}

static int nfs_vptofh(vnode *vp, fid *fid, std::size_t *size)
{
    const nfsnode *np = VTONFS(vp);
    // The needed size is stored even when the room is too small, so a caller that gets E2BIG can
    // come back with a buffer that fits.
    const std::size_t room = *size, needed = sizeof(*fid) + np->n_fhsize;

    *size = needed;
    if (room < needed)
        return E2BIG;
    fid->fid_len = std::uint16_t(needed);
    fid->fid_reserved = 0;
    memcpy(fid->fid_data, np->n_fhp, np->n_fhsize);
    return 0;
}

static void nfs_vfs_init()
{
    nfs_init();
    nfs_node_init();
    nfs_kqinit();
    nfs_iodinit();
    // Grows with the memory: 512 for each page, which is an eighth of it where pages have 4096
    // bytes.
    nfs_commitsize = physmem * 512;
}

// nfs_init() ran first, so nfs_fini() comes last, after all that may build on it.
static void nfs_vfs_done()
{
    nfs_node_done();
    nfs_kqfini();
    nfs_iodfini();
    nfs_fini();
}

// What answers EOPNOTSUPP has no counterpart here: a file is found by its handle, for instance,
// and not by its inode number alone.
constinit vfsops nfs_vfsops = {
    .vfs_name = "nfs",
    .vfs_min_mount_data = sizeof(nfs_args),
    .vfs_mount = nfs_mount,
    .vfs_start = [](mount *, int) { return 0; },
    .vfs_unmount = nfs_unmount,
    .vfs_root = nfs_root,
    .vfs_quotactl = [](mount *, quotactl_args *) -> int { return EOPNOTSUPP; },
    .vfs_statvfs = nfs_statvfs,
    .vfs_sync = nfs_sync,
    .vfs_vget = [](mount *, ino_t, int, vnode **) -> int { return EOPNOTSUPP; },
    .vfs_loadvnode = nfs_loadvnode,
    .vfs_fhtovp = nfs_fhtovp,
    .vfs_vptofh = nfs_vptofh,
    .vfs_init = nfs_vfs_init,
    .vfs_done = nfs_vfs_done,
    .vfs_mountroot = nfs_mountroot,
    .vfs_snapshot = [](mount *, vnode *, timespec *) -> int { return EOPNOTSUPP; },
    .vfs_extattrctl = vfs_stdextattrctl,
    .vfs_suspendctl = nfs_suspendctl,
    .vfs_renamelock_enter = genfs_renamelock_enter,
    .vfs_renamelock_exit = genfs_renamelock_exit,
    .vfs_fsync = [](vnode *, int) -> int { return EOPNOTSUPP; },
    .vfs_opv_descs = nfs_vnodeopv_descs,
};
