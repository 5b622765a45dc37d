/*
 * Writes a file's attributes into a request as the version of its mount has them, and brings nodes
 * up to date after calls that change a directory. The words go out one after another, so their
 * order is the protocol's and must stay. Once the reply is there, nfs_directory_changed deals with
 * the directory, and nfs_settle makes sure that a new node has a type.
 */
#include "nfs/node/change.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "lib/libkern/string.h"

static void put_optional(nfs_call &call, bool is_set, std::uint32_t value)
{
    // The flag goes out even if the value does not: two words for a value that is set, one for any
    // other.
    call.word(is_set ? nfs_true : nfs_false);
    if (is_set)
        call.word(value);
}

static void put_time(nfs_call &call, const timespec &time, bool is_now)
{
    // This comes first, so that VA_UTIMES_NULL does not touch a time that is not set.
    if (time.tv_sec == VNOVAL) {
        call.word(NFS_TIME_DONT_CHANGE);
    } else if (is_now) {
        call.word(NFS_TIME_SET_TO_SERVER);
    } else {
        call.word(NFS_TIME_SET_TO_CLIENT);
        call.word(std::uint32_t(time.tv_sec));
        call.word(time.tv_nsec);
    }
}

static void put_time_of_version2(nfs_call &call, const timespec &time)
{
    call.word(std::uint32_t(time.tv_sec));
    // Version 2 counts microseconds: 1,500,000 ns go out as 1500.
    call.word(time.tv_nsec == VNOVAL ? nfs_xdrneg1 : time.tv_nsec / 1000);
}

static void put_version3(nfs_call &call, const vattr &va, bool all)
{
    put_optional(call, va.va_mode != mode_t(VNOVAL), va.va_mode);
    put_optional(call, all && va.va_uid != uid_t(VNOVAL), va.va_uid);
    put_optional(call, all && va.va_gid != gid_t(VNOVAL), va.va_gid);
    const bool size = all && va.va_size != std::uint64_t(VNOVAL);
    call.word(size ? nfs_true : nfs_false);
    if (size)
        call.wide(va.va_size);
    const bool now = va.va_vaflags & VA_UTIMES_NULL;
    put_time(call, va.va_atime, now);
    put_time(call, va.va_mtime, now);
}

/* In version 2 a FIFO is a device without a number. */
static std::uint32_t mode_of_version2(const vattr &va, vtype type)
{
    if (va.va_mode == mode_t(VNOVAL))
        return nfs_xdrneg1;
    return (va.va_mode & ALLPERMS) | VTTOIF(type == VFIFO ? VCHR : type);
}

void nfs_put_attributes(nfs_call &call, const vattr &va, vtype type, nfs_setting what,
                        std::uint32_t size2)
{
    const bool all = what == nfs_setting::change;

    if (VFSTONFS(NFSTOV(call.node())->v_mount)->version3())
        return put_version3(call, va, all);
    call.word(mode_of_version2(va, type));
    call.word(all ? va.va_uid : nfs_xdrneg1);
    call.word(all ? va.va_gid : nfs_xdrneg1);
    call.word(size2);
    put_time_of_version2(call, va.va_atime);
    put_time_of_version2(call, va.va_mtime);
}

void nfs_directory_changed(vnode *dvp, nfs_reply &reply, int error)
{
    nfsnode *dnp = VTONFS(dvp);
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();

    // Set whatever `error` is, because a call whose reply got lost may have been carried out all
    // the same.
    dnp->n_flag |= NMODIFIED;
    if (!reply || !version3)
        return nfs_invalidate_attributes(dnp);
    nfsm_wcc_data(reply, dvp, NAC_CHANGED, error == 0);
}

bool nfs_is_handle_of(const nfsnode *np, const void *handle, int size)
{
    // The sizes are compared first, so memcmp never reads past the end of a shorter handle.
    return np->n_fhsize == size && memcmp(np->n_fhp, handle, size) == 0;
}

int nfs_settle(vnode *vp, kauth_cred *cred)
{
    vattr va;

    if (vp->v_type != VNON)
        return 0;
    if (int error = VOP_GETATTR(vp, &va, cred))
        return error;
    // The attributes came, but the node still has no type, so nobody could use it.
    return vp->v_type == VNON ? EBADRPC : 0;
}
