/*
 * Makes, describes, changes, suspends and ends NFS mounts. nfs_mount() chooses by the mount's
 * flags; for a new mount it copies the arguments in, and mountnfs() builds the `nfsmnt`, applies
 * them and fetches the root vnode, which is kept until the unmount. The `nfsmnt` hangs on
 * `mnt_data`, and where that is null, describing and changing answer EIO. A mount that fails half
 * way and one that is unmounted both end in free_nfsmnt(), the latter only after its vnodes are
 * flushed and its I/O threads are done.
 */
#include "nfs/mount.h"
#include "abi/errno.h"
#include "dev/tree/iostat.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/calls/calls.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "miscfs/genfs/genfs.h"
#include "nfs/io/io.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/transport.h"
#include "nfs/settings.h"
#include "uvm/pager/pager.h"
#include "uvm/uio.h"
#include "vfs/mount/fstrans.h"
#include <utility>

static constinit unsigned nfs_mount_count = 0; /* so far: it numbers their statistics */

static nfsmnt *new_mount(mount *mp)
{
    auto *nmp = kmem_new<nfsmnt>();

    nmp->nm_vfsmount = mp;
    mp->mnt_transfers = uvm_pager_join();
    mutex_init(&nmp->nm_lock, MUTEX_DEFAULT, IPL_NONE);
    rw_init(&nmp->nm_verflock);
    cv_init(&nmp->nm_recvwait, "nfsrcv");
    cv_init(&nmp->nm_sendwait, "nfssnd");
    cv_init(&nmp->nm_queuewait, "nfsaio");
    cv_init(&nmp->nm_discwait, "nfsdis");
    // These are only starting values, as mountnfs() applies the arguments afterwards. The limit
    // fits version 2, whose offsets have 32 bits.
    nmp->nm_maxfilesize = 0xffffffff;
    nmp->nm_writesize = nmp->nm_readsize = nmp->nm_dirsize = 8192;
    nmp->nm_maxgroups = NGROUPS;
    nmp->nm_maxtries = 10;
    nmp->nm_rablocks = 2;
    nmp->nm_deadafter = 9;
    nmp->nm_timeout = 3 * nfs_ticks_a_second();
    return nmp;
}

static void free_nfsmnt(nfsmnt *nmp)
{
    uvm_pager_leave(std::exchange(nmp->nm_vfsmount->mnt_transfers, nullptr));
    nfs_count_mounts(-1);
    // The connection goes before the locks and condition variables that its users may sleep on.
    nfs_disconnect(nmp);
    // The address belongs to the mount from the moment mountnfs() stores it, so it is freed here
    // also when the mount fails.
    m_freem(nmp->nm_srvaddr);
    rw_destroy(&nmp->nm_verflock);
    mutex_destroy(&nmp->nm_lock);
    cv_destroy(&nmp->nm_recvwait);
    cv_destroy(&nmp->nm_sendwait);
    cv_destroy(&nmp->nm_queuewait);
    cv_destroy(&nmp->nm_discwait);
    nmp->nm_vfsmount->mnt_data = nullptr;
    kmem_delete(nmp);
}

/* A credential with which the owner of the root directory would read it. */
static void detect_cookies(nfsmnt *nmp, vnode *root, const vattr &va)
{
    kauth_cred *owner = kauth_cred_alloc();

    // Real, effective and saved ids are all set, so that it is the owner whichever of them is
    // looked at.
    kauth_cred_setuid(owner, va.va_uid);
    kauth_cred_seteuid(owner, va.va_uid);
    kauth_cred_setsvuid(owner, va.va_uid);
    kauth_cred_setgid(owner, va.va_gid);
    kauth_cred_setegid(owner, va.va_gid);
    kauth_cred_setsvgid(owner, va.va_gid);
    nfs_cookieheuristic(root, &nmp->nm_state, curlwp, owner);
    kauth_cred_free(owner);
}

/* The root directory, unlocked. The server may be asked for the first time here. */
static int get_root(nfsmnt *nmp, const nfs_remote &from, vnode **vpp)
{
    mount *mp = nmp->nm_vfsmount;
    nfsnode *np;
    vattr va;

    if (int error = nfs_nget1(mp, from.handle, from.handle_size, &np, 0))
        return error;
    vnode *vp = NFSTOV(np);
    if (int error = VOP_GETATTR(vp, &va, curlwp->l_cred)) {
        VOP_UNLOCK(vp);
        vfs_suspend_surely(mp);
        vgone(vp);
        vfs_resume(mp);
        return error;
    }
    if (nmp->version3() && vp->v_type == VDIR)
        detect_cookies(nmp, vp, va);
    // A root of unknown type is taken for a directory, but only after the test above, so its
    // cookies are not examined.
    if (vp->v_type == VNON)
        vp->v_type = VDIR;
    vp->v_vflag |= VV_ROOT;
    // The lock goes but the reference stays: it becomes that of `nm_rootvp`, and nfs_unmount()
    // ends it with vgone().
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

/* A mount tries to connect as long as it takes, so that must be possible at all. */
static int check_socket(const nfs_args &args, const mbuf *address)
{
    socket *so;

    if (args.sotype != SOCK_STREAM && args.sotype != SOCK_DGRAM)
        return EPROTOTYPE;
    // This socket is only a trial and is closed at once.
    const int error = socreate({.domain = mtod<const sockaddr>(address)->sa_family,
                                .type = args.sotype,
                                .protocol = args.proto},
                               &so);
    if (!error)
        soclose(so);
    return error;
}

static int set_up_connection(nfsmnt *nmp, const nfs_args &args, const nfs_remote &from)
{
    mount *mp = nmp->nm_vfsmount;
    // A version 2 handle has one fixed size, while version 3 allows a range. copy_in() has checked
    // only the upper bound, so an empty handle is refused here.
    const int least = nmp->version3() ? 1 : NFS_V2_HANDLE;
    const int most = nmp->version3() ? NFS_MAX_HANDLE : NFS_V2_HANDLE;

    if (from.handle_size < least || from.handle_size > most)
        return EINVAL;
    if (int error = check_socket(args, from.address))
        return error;
    if (int error = set_statvfs_info(from.path, UIO_SYSSPACE, from.host, UIO_SYSSPACE,
                                     nfs_vfsops.vfs_name, mp, curlwp))
        return error;
    /* A connection waits for the first call: a server that is down keeps nobody here. */
    if (args.sotype == SOCK_DGRAM)
        if (int error = nfs_connect(nmp, nullptr, &lwp0)) /* it serves all, not only who mounts */
            return error;
    return get_root(nmp, from, &nmp->nm_rootvp);
}

int mountnfs(mount *mp, const nfs_args &args, const nfs_remote &from)
{
    constexpr int first_threads = 4;
    nfsmnt *nmp = new_mount(mp);
    char name[sizeof(io_stats::io_name)];

    mp->mnt_data = nmp;
    mp->mnt_stat.f_namemax = NFS_MAX_NAME;
    mp->mnt_stat.f_iosize = 61440;
    mp->mnt_dev_bshift = 9;
    vfs_getnewfsid(mp);
    nmp->nm_srvaddr = from.address;
    nfs_decode_args(nmp, args);
    int error = nfs_count_mounts(1);
    // A negative number means that nobody has chosen one yet. A 0 that was set on purpose stays.
    if (!error && nfs_niothreads < 0)
        error = nfs_set_niothreads(first_threads);
    if (!error)
        error = set_up_connection(nmp, args, from);
    if (error) {
        free_nfsmnt(nmp);
        return error;
    }
    // The statistics come last, so a failed mount has none to free and uses up no number. Numbers
    // are not given back: after nfs0 and nfs1 comes nfs2, even if nfs1 is gone.
    snprintf(name, sizeof(name), "nfs%u", nfs_mount_count++);
    nmp->nm_iostat = iostat_alloc(IOSTAT_NFS, nmp, name);
    return 0;
}

/* Others may use and change the mount meanwhile: its caller has a reference besides. */
static int copy_address_out(mount *mp, const any_address &server, user_ptr<void> to)
    LETS_GO(mp->mnt_updating)
{
    // MNT_GETARGS belongs to this request alone, so it is cleared before others can get the lock.
    // copyout() may sleep on a page fault, so neither the lock nor the transaction is held across
    // it, and `server` is a copy that no change to the mount can touch.
    mp->mnt_flag &= ~MNT_GETARGS;
    mutex_exit(mp->mnt_updating);
    fstrans_done(mp);
    const int error = copyout(&server, to, server.address.sa_len);
    fstrans_start(mp);
    mutex_enter(mp->mnt_updating);
    return error;
}

static int tell_args(mount *mp, nfs_args *args, std::size_t *length) LETS_GO(mp->mnt_updating)
{
    nfsmnt *nmp = VFSTONFS(mp);
    if (!nmp)
        return EIO;
    nfs_describe_args(nmp, args);
    args->addrlen = 0;
    *length = sizeof(*args);
    if (!args->addr)
        return 0;
    any_address server;
    const auto *known = mtod<const sockaddr>(nmp->nm_srvaddr);
    memcpy(&server, known, known->sa_len);
    args->addrlen = known->sa_len;
    return copy_address_out(mp, server, args->addr);
}

static int update_args(nfsmnt *nmp, nfs_args *args)
{
    constexpr int kept = NFSMNT_VERS3 | NFSMNT_XLATECOOKIE;

    if (!nmp)
        return EIO;
    // This comes before any change, so a refused update leaves the mount as it was.
    if (int error = check_socket(*args, nmp->nm_srvaddr))
        return error;
    // Version and cookie translation stay as they were mounted, whatever the new flags say,
    // because handles and cookies already in use depend on them.
    args->flags = (args->flags & ~kept) | (nmp->nm_flag & kept);
    nfs_decode_args(nmp, *args);
    return 0;
}

/* The address comes last: then there is nothing to give back. */
static int copy_in(const nfs_args &args, user_ptr<const char> path, nfs_remote *from)
{
    // As unsigned, a negative size is huge and fails too. The check must precede copyin(), which
    // fills an array of fixed size.
    if (unsigned(args.fhsize) > NFS_MAX_HANDLE)
        return EINVAL;
    from->handle_size = args.fhsize;
    int error = copyin(args.fh, from->handle, args.fhsize);
    if (!error)
        error = copyinstr(path, from->path, sizeof(from->path), nullptr);
    if (!error)
        error = copyinstr(args.hostname, from->host, sizeof(from->host), nullptr);
    if (!error)
        error = sockargs(&from->address, args.addr, args.addrlen, MT_SONAME);
    return error;
}

int nfs_mount(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
{
    auto *args = static_cast<nfs_args *>(data);

    if (!args || *length < sizeof(*args))
        return EINVAL;
    // Asked before the version is checked, so the arguments can be described to a caller who left
    // that field empty.
    if (mp->mnt_flag & MNT_GETARGS)
        return tell_args(mp, args, length);
    if (args->version != NFS_ARGS_VERSION)
        return EPROGMISMATCH;
    if (args->flags & (NFSMNT_LEASES | NFSMNT_KERBAUTH))
        return EPROGUNAVAIL;
    if (mp->mnt_flag & MNT_UPDATE)
        return update_args(VFSTONFS(mp), args);

    auto *from = kmem_new<nfs_remote>();
    int error = copy_in(*args, path, from);
    if (!error)
        error = mountnfs(mp, *args, *from);
    kmem_delete(from);
    return error;
}

int nfs_suspendctl(mount *mp, int command)
{
    nfsmnt *nmp = VFSTONFS(mp); /* null: the mount has gone, and resumes */
    const bool begins = command == SUSPEND_SUSPEND;
    const bool by_force = begins && mp->mnt_forced != 0;

    // Force comes before anything that waits, since what is waited for may itself be waiting for a
    // dead server. It is taken back below if the suspension fails.
    if (by_force)
        nfs_force(nmp, true);
    /* For hidden names that are to go. */
    if (begins)
        errands_await(mp, 5 * hz);
    else if (nmp)
        nfs_suspended(nmp, false);
    const int error = genfs_suspendctl(mp, command);
    if (by_force && error)
        nfs_force(nmp, false);
    // The mark is set only once genfs_suspendctl() has succeeded, and on resuming it is removed
    // before that call lets others go on.
    if (begins && !by_force && !error)
        nfs_suspended(nmp, true);
    return error;
}

int nfs_unmount(mount *mp, int flags)
{
    nfsmnt *nmp = VFSTONFS(mp);
    vnode *root = nmp->nm_rootvp;
    const bool by_force = flags & MNT_FORCE;

    if (by_force) {
        nfs_force(nmp, true);
        nfs_remove_hidden_names(mp);
    }
    vn_lock(root, LK_EXCLUSIVE | LK_RETRY);
    // One reference is the mount's own; more mean that somebody still uses the root. vflush()
    // below passes over the root, which has to last until the others are gone.
    int error = !by_force && vrefcnt(root) > 1 ? EBUSY : 0;
    if (!error)
        error = vflush(mp, root, by_force ? int{FORCECLOSE} : 0);
    // A loss is reported by one unmount, which fails with it. The exchange clears it, so the next
    // attempt is not stopped by the same loss.
    if (!error && !by_force)
        error = std::exchange(mp->mnt_loss, 0);
    VOP_UNLOCK(root);
    if (error) {
        nfs_force(nmp, false);
        return error;
    }
    vgone(root); /* which may be a file, and have something to write */
    {
        mutex_guard guard(nmp->nm_lock);
        nmp->nm_state |= NMS_UNMOUNTING;
    }
    // I/O threads may still be using the mount, so it is looked at once a second until none does.
    // Only then can its memory go.
    while (nfs_iodbusy(nmp) > 0)
        kpause("nfsumnt", false, hz, nullptr);
    iostat_free(nmp->nm_iostat);
    free_nfsmnt(nmp);
    return 0;
}
