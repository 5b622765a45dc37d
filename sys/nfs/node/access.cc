/* Who may do what with a file: the server decides, and its last answer is remembered. */
#include "vfs/file/access.h"
#include "abi/errno.h"
#include "kern/auth/actions.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include <utility>

static bool is_read_only(const vnode *vp, int accmode)
{
    // Only what is stored on the volume is protected. Writing to a device, FIFO or socket does not
    // change the volume, so it is allowed on a read-only mount too.
    const bool is_stored = vp->v_type == VREG || vp->v_type == VDIR || vp->v_type == VLNK;
    return accmode & VWRITE && vp->v_mount->mnt_flag & MNT_RDONLY && is_stored;
}

int nfsspec_access(vop_access_args *ap)
{
    vnode *vp = ap->a_vp;
    const int accmode = ap->a_accmode;
    vattr va;

    // Owner, group and mode are needed for the decision, so without attributes there is none.
    if (int error = VOP_GETATTR(vp, &va, ap->a_cred))
        return error;
    if (is_read_only(vp, accmode))
        return EROFS;
    // Directories count as executable, files if any of the three bits is set: 0644 & 0111 is 0,
    // 0755 is not. So even the superuser cannot execute a file without such a bit.
    const std::uint64_t executable =
        vp->v_type == VDIR || va.va_mode & 0111 ? std::uint64_t{KAUTH_VNODE_IS_EXEC} : 0;
    const int decision =
        genfs_can_access(vp, ap->a_cred, va.va_uid, va.va_gid, va.va_mode, nullptr, accmode);
    return kauth_authorize_vnode(ap->a_cred, kauth_accmode_to_action(accmode) | executable, vp,
                                 nullptr, decision);
}

/* The server goes by the user and all groups: a program may have one more than its user has. */
static bool is_same_caller(const kauth_cred *a, const kauth_cred *b)
{
    // The groups are compared in their order. The same ones in another order count as another
    // caller, which costs only one more question.
    return a == b || (a->cr_euid == b->cr_euid && a->cr_egid == b->cr_egid &&
                      a->cr_ngroups == b->cr_ngroups &&
                      memcmp(a->cr_groups, b->cr_groups, a->cr_ngroups * sizeof(gid_t)) == 0);
}

/* Was the last question from this caller, and has nothing changed since? */
static bool is_remembered(const vnode *vp, const kauth_cred *cred) REQUIRES(*vp->v_interlock)
{
    const nfsnode *np = VTONFS(vp);

    // A stamp of -1 means that there is no answer. A timeout of 0 makes the comparison fail at
    // once, so without attribute caching nothing is remembered.
    return np->n_accstamp != -1 && is_same_caller(np->n_acccred, cred) &&
           time_uptime - np->n_accstamp < nfs_attrtimeo(VFSTONFS(vp->v_mount), np);
}

/* Who may do something may do a part of it; who may not, nothing that includes it. */
static bool recall_access(vnode *vp, int accmode, const kauth_cred *cred, int *error)
{
    const nfsnode *np = VTONFS(vp);
    mutex_guard guard(*vp->v_interlock);
    // Read and write were granted, read is asked: the common part is all that is asked, so it is
    // known. Write was refused, read and write are asked: the common part is all that was refused,
    // known too. Read and write were refused, write is asked: the server must say.
    const int common = accmode & np->n_accmode;

    *error = np->n_accerror;
    return is_remembered(vp, cred) && common == (*error ? np->n_accmode : accmode);
}

static void remember_access(vnode *vp, int accmode, kauth_cred *cred, int error)
{
    nfsnode *np = VTONFS(vp);

    // The swap below leaves the node's old credentials in `cred`, and they are freed after the
    // lock is released. If nothing is swapped, it is this very reference that is given back.
    kauth_cred_hold(cred);
    {
        mutex_guard guard(*vp->v_interlock);
        // Another caller, an old answer or another verdict: start anew. Otherwise the stamp stays,
        // so the answer ages from the first question.
        if (!is_remembered(vp, cred) || np->n_accerror != error) {
            np->n_accstamp = time_uptime;
            std::swap(np->n_acccred, cred);
            np->n_accmode = accmode;
            np->n_accerror = error;
        } else if (!error) {
            // Grants add up.
            np->n_accmode |= accmode;
        } else if ((accmode & np->n_accmode) == accmode) {
            // A refusal of less says more: if read and write were refused and now write alone is,
            // keep write. A refusal that is no part of the old one is not kept.
            np->n_accmode = accmode;
        }
    }
    kauth_cred_free(cred);
}

static std::uint32_t rights_for(vtype type, int accmode)
{
    const bool is_directory = type == VDIR;
    std::uint32_t rights = 0;

    if (accmode & VREAD)
        rights |= NFS_ACCESS_READ;
    // Writing to a directory includes removing names from it, and searching it is a right of its
    // own.
    if (accmode & VWRITE)
        rights |= NFS_ACCESS_MODIFY | NFS_ACCESS_EXTEND |
                  (is_directory ? std::uint32_t{NFS_ACCESS_DELETE} : 0);
    if (accmode & VEXEC)
        rights |= is_directory ? NFS_ACCESS_LOOKUP : NFS_ACCESS_EXECUTE;
    return rights;
}

static int ask_server(vnode *vp, int accmode, kauth_cred *cred)
{
    const std::uint32_t wanted = rights_for(vp->v_type, accmode);
    nfs_call call(VTONFS(vp), NFSPROC_ACCESS);
    nfs_reply reply;

    call.word(wanted);
    const int error = nfs_request(call, cred, curlwp, &reply);
    // Attributes come before the answer, also in a reply that reports an error, so they are read
    // before the error is looked at.
    if (reply)
        nfsm_postop_attributes(reply, vp);
    if (error)
        return error;
    const std::uint32_t granted = reply.word();
    if (reply.error())
        return reply.error();
    // A part is not enough: if a file may be modified but not extended, writing is refused.
    return (granted & wanted) == wanted ? 0 : EACCES;
}

int nfs_access(vop_access_args *ap)
{
    vnode *vp = ap->a_vp;
    int error;

    if (recall_access(vp, ap->a_accmode, ap->a_cred, &error))
        return error;
    // Version 2 has no such procedure, so the mode decides here.
    if (!VFSTONFS(vp->v_mount)->version3())
        return nfsspec_access(ap);
    error = ask_server(vp, ap->a_accmode, ap->a_cred);
    // This grant is not remembered, because recall_access does not look whether the mount is
    // read-only.
    if (!error && is_read_only(vp, ap->a_accmode))
        return EROFS;
    // Other errors, such as a time-out, say nothing about the rights of the caller.
    if (!error || error == EACCES)
        remember_access(vp, ap->a_accmode, ap->a_cred, error);
    return error;
}
