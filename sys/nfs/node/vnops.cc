/* The operations of a server's files, and the smaller ones among them. */
#include "abi/errno.h"
#include "abi/pathconf.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "miscfs/specfs/specops.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "vfs/file/advlock.h"
#include "vfs/file/pages.h"
#include <bit>

// Answers from the cached attributes if nfs_getattrcache still accepts them. Otherwise one GETATTR
// fills both the cache and the caller's a_vap.
int nfs_getattr(vop_getattr_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);
    nfs_reply reply;

    if (np->n_flag & (NACC | NUPD))
        np->n_flag |= NCHG;
    nfs_delayedtruncate(vp);
    if (nfs_getattrcache(vp, ap->a_vap) == 0)
        return 0;
    nfs_call call(np, NFSPROC_GETATTR);
    if (int error = nfs_request(call, ap->a_cred, curlwp, &reply))
        return error;
    nfsm_loadattrcache(reply, vp, ap->a_vap);
    // Looked at only after the load, since taking the attributes out of the reply can itself fail.
    return reply.error();
}

/* With the file's transfers the caller's credential goes, as long as nobody else opens it. */
static void set_credential(vnode *vp, kauth_cred **place, kauth_cred *cred)
{
    // The new credential is held before others can find it. The swap leaves the old one in `cred`,
    // and that is freed once the interlock is released. If both are the same, its count ends where
    // it began.
    kauth_cred_hold(cred);
    {
        mutex_guard guard(*vp->v_interlock);
        std::swap(*place, cred);
    }
    kauth_cred_free(cred);
}

int nfs_open(vop_open_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);

    if (vp->v_type != VREG && vp->v_type != VDIR && vp->v_type != VLNK)
        return EACCES;
    // An open for reading and writing replaces both credentials, and each place holds its own
    // reference.
    if (ap->a_mode & FREAD)
        set_credential(vp, &np->n_rcred, ap->a_cred);
    if (ap->a_mode & FWRITE)
        set_credential(vp, &np->n_wcred, ap->a_cred);
    /*
     * Whoever opens a file sees what others had written until they closed it, or hears that the
     * file is gone. Of a new one the server has just told all.
     */
    if (!(ap->a_mode & O_CREAT))
        nfs_invalidate_attributes(np);
    return nfs_flushstalebuf(vp, ap->a_cred, curlwp, 0);
}

// Whatever was modified goes to the server at each close, also at that of a reader, so that those
// who open the file elsewhere afterwards can see it.
int nfs_close(vop_close_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);
    int error = 0;

    if (vp->v_type != VREG)
        return 0;
    if (np->n_flag & NMODIFIED) {
        // There are at most two rounds. The second comes only if the first had no error and the
        // file still does not count as clean; what the last look says does not hold up the close.
        error = nfs_write_back(vp);
        /* Of pages that were on their way, another look tells that they have not changed since. */
        if (!nfs_note_if_clean(vp) && !error) {
            error = nfs_write_back(vp);
            nfs_note_if_clean(vp);
        }
        nfs_invalidate_attributes(np);
    }
    // Only a descriptor that could write hears of a failed write-back; a reader's close returns 0.
    return ap->a_fflag & FWRITE ? error : 0;
}

int nfs_fsync(vop_fsync_args *ap)
{
    return nfs_write_back(ap->a_vp);
}

int nfs_read(vop_read_args *ap)
{
    if (ap->a_vp->v_type != VREG)
        return EISDIR;
    return nfs_bioread(ap->a_vp, ap->a_uio, ap->a_ioflag, ap->a_cred, 0);
}

int nfs_readlink(vop_readlink_args *ap)
{
    vnode *vp = ap->a_vp;

    if (vp->v_type != VLNK)
        return EPERM;
    // A link is read without being opened, so nfs_open has not set the credential for the
    // transfer.
    set_credential(vp, &VTONFS(vp)->n_rcred, ap->a_cred);
    return nfs_bioread(vp, ap->a_uio, 0, ap->a_cred, 0);
}

// A file on a server has no disk layout here, so the mapping is plain arithmetic: the vnode stands
// for its own device, and any block is followed by a long run.
static int nfs_bmap(vop_bmap_args *ap)
{
    const mount *mp = ap->a_vp->v_mount;
    constexpr int as_many_as_there_are = 1 << 20;

    if (ap->a_vpp)
        *ap->a_vpp = ap->a_vp;
    // From file system blocks to device blocks. With shifts of 13 and 9, for example, block 3
    // becomes 3 << 4 = 48.
    if (ap->a_bnp)
        *ap->a_bnp = ap->a_bn << (mp->mnt_fs_bshift - mp->mnt_dev_bshift);
    if (ap->a_runp)
        *ap->a_runp = as_many_as_there_are;
    return 0;
}

static int nfs_unlock(vop_unlock_args *ap)
{
    // A delayed truncation is done while the lock is still held. nfs_reclaim clears v_data, and a
    // vnode unlocked after that has no node to look at.
    if (ap->a_vp->v_data)
        nfs_delayedtruncate(ap->a_vp);
    return genfs_unlock(ap);
}

static int nfs_print(vop_print_args *ap)
{
    // These are the cached attributes, however old, and no request is made. nfs_loadvnode zeroes
    // them, so a node that has got none yet shows zeros.
    const vattr *known = VTONFS(ap->a_vp)->n_vattr;

    printf("tag VT_NFS, fileid %lld fsid 0x%llx", known->va_fileid, known->va_fsid);
    if (ap->a_vp->v_type == VFIFO)
        vn_fifo_bypass(ap);
    printf("\n");
    return 0;
}

// The limits as they lie in the reply: six big-endian words, 24 bytes. Order and size belong to
// the protocol, so a field must stay even if nobody asks for it.
struct nfsv3_pathconf {
    be32 linkmax;
    be32 name_max;
    be32 no_trunc;
    be32 chown_restricted;
    be32 case_insensitive;
    be32 case_preserving;
};

/* What only the server knows, and only in version 3 says. */
static int ask_server(vnode *vp, int name, register_t *value)
{
    if (!VFSTONFS(vp->v_mount)->version3())
        return EINVAL;
    nfs_call call(VTONFS(vp), NFSPROC_PATHCONF);
    nfs_reply reply;
    const int error = nfs_request(call, kauth_cred_get(), curlwp, &reply);
    // The attributes come before the limits, and also with a refusal. They have to be taken out
    // first, or the record below would start at the wrong place.
    if (reply)
        nfsm_postop_attributes(reply, vp);
    if (error)
        return error;
    const auto *limits = reply.record<nfsv3_pathconf>();
    // Without a complete record there are no limits to read, and the reply tells why.
    if (!limits)
        return reply.error();
    switch (name) {
    case PC_LINK_MAX:
        *value = limits->linkmax;
        break;
    // The smaller limit counts: a server may allow longer names than NFS_MAX_NAME, but they are
    // not promised here.
    case PC_NAME_MAX:
        *value = min(std::uint32_t{limits->name_max}, std::uint32_t{NFS_MAX_NAME});
        break;
    case PC_NO_TRUNC:
        *value = limits->no_trunc == nfs_true;
        break;
    // This is PC_CHOWN_RESTRICTED, the last of the four names that nfs_pathconf passes on. A fifth
    // would need its own case, or it would get this answer.
    default:
        *value = limits->chown_restricted == nfs_true;
    }
    return 0;
}

// The bits of a signed file size: those of the largest size and one for the sign. A limit of 2^40
// - 1 has 40 bits and gives 41. Version 2 is always 32.
static int count_size_bits(vnode *vp, register_t *bits)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);

    // Until FSINFO is done, nm_maxfilesize is not yet what the server said, so it is asked first,
    // and its failure is returned instead of a guess.
    if (nmp->version3() && !(nmp->nm_state & NMS_FSINFODONE))
        if (int error = nfs_fsinfo(nmp, vp, kauth_cred_get(), curlwp))
            return error;
    *bits = nmp->version3() ? std::bit_width(nmp->nm_maxfilesize) + 1 : 32;
    return 0;
}

int nfs_pathconf(vop_pathconf_args *ap)
{
    switch (ap->a_name) {
    case PC_LINK_MAX:
    case PC_NAME_MAX:
    case PC_NO_TRUNC:
    case PC_CHOWN_RESTRICTED:
        return ask_server(ap->a_vp, ap->a_name, ap->a_retval);
    // A fixed answer without a request; 512 is the least that POSIX allows.
    case PC_PIPE_BUF:
        *ap->a_retval = 512;
        return 0;
    case PC_SYNC_IO:
        *ap->a_retval = 1;
        return 0;
    case PC_FILESIZEBITS:
        return count_size_bits(ap->a_vp, ap->a_retval);
    default:
        return genfs_pathconf(ap);
    }
}

// Null until the vnode layer builds the operation vectors from nfs_vnodeopv_descs and stores them
// here. nfs_loadvnode gives each new vnode the first one, so that has to happen before any node is
// loaded.
constinit vnodeop_t *nfsv2_vnodeop_p = nullptr, *spec_nfsv2nodeop_p = nullptr,
                    *fifo_nfsv2nodeop_p = nullptr;

/* Of all of them, whatever they are. */
static constexpr vnodeopv_entry_desc common_entries[] = {
    vop<genfs_accessx>,
    vop<nfs_getattr>,
    vop<nfs_setattr>,
    vop<genfs_fcntl>,
    vop<nfs_inactive>,
    vop<nfs_reclaim>,
    vop<genfs_lock>,
    vop<nfs_unlock>,
    vop<genfs_islocked>,
    vop<nfs_print>,
    {},
};

// Regular files, directories and links share this table, so operations such as nfs_read and
// nfs_readlink check v_type themselves. What is not named falls to vn_default_error. The empty
// entry ends the list.
static constexpr vnodeopv_entry_desc file_entries[] = {
    vop_default<vn_default_error>,
    vop_with<vop_bwrite_args, genfs_badop>,
    vop<genfs_parsepath>,
    vop<nfs_lookup>,
    vop<nfs_create>,
    vop<nfs_mknod>,
    vop<nfs_open>,
    vop<nfs_close>,
    vop<nfs_access>,
    vop<nfs_read>,
    vop<nfs_write>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop_with<vop_fdiscard_args, genfs_eopnotsupp>,
    vop_with<vop_ioctl_args, genfs_enoioctl>,
    vop<genfs_poll>,
    vop<nfs_kqfilter>,
    vop<genfs_revoke>,
    vop<genfs_mmap>,
    vop<nfs_fsync>,
    vop<genfs_seek>,
    vop<nfs_remove>,
    vop<nfs_link>,
    vop<nfs_rename>,
    vop<nfs_mkdir>,
    vop<nfs_rmdir>,
    vop<nfs_symlink>,
    vop<nfs_readdir>,
    vop<nfs_readlink>,
    vop<genfs_abortop>,
    vop<nfs_bmap>,
    vop<nfs_strategy>,
    vop<nfs_pathconf>,
    vop<vn_advlock>, /* the server knows nothing of these locks */
    vop<nfs_getpages>,
    vop<genfs_putpages>,
    {},
};

// Only what NFS does differently for devices; the rest comes from specop_entries when the lists
// are joined below.
static constexpr vnodeopv_entry_desc device_entries[] = {
    vop<nfsspec_close>, vop<nfsspec_access>, vop<nfsspec_read>, vop<nfsspec_write>, {},
};

// Operations that neither this list nor the common one names go to the FIFO code through the
// default.
static constexpr vnodeopv_entry_desc fifo_entries[] = {
    vop_default<vn_fifo_bypass>,
    vop<nfsfifo_close>,
    vop<nfsspec_access>,
    vop<nfsfifo_read>,
    vop<nfsfifo_write>,
    vop<nfs_fsync>,
    {},
};

static constinit const auto nfsv2_vnodeop_entries = vop_join(file_entries, common_entries);
static constexpr auto device_node_entries = vop_join(device_entries, common_entries);
static constinit const auto spec_nfsv2nodeop_entries =
    vop_join(specop_entries, device_node_entries.list);
static constinit const auto fifo_nfsv2nodeop_entries = vop_join(fifo_entries, common_entries);

// Each description ties a list of entries to the pointer that receives the finished vector.
static constinit const vnodeopv_desc nfsv2_vnodeop_opv_desc = {&nfsv2_vnodeop_p,
                                                               nfsv2_vnodeop_entries.list};
static constinit const vnodeopv_desc spec_nfsv2nodeop_opv_desc = {&spec_nfsv2nodeop_p,
                                                                  spec_nfsv2nodeop_entries.list};
static constinit const vnodeopv_desc fifo_nfsv2nodeop_opv_desc = {&fifo_nfsv2nodeop_p,
                                                                  fifo_nfsv2nodeop_entries.list};
// The null at the end tells whoever walks the array where to stop.
constinit const vnodeopv_desc *const nfs_vnodeopv_descs[] = {
    &nfsv2_vnodeop_opv_desc, &spec_nfsv2nodeop_opv_desc, &fifo_nfsv2nodeop_opv_desc, nullptr};
