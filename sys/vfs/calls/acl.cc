/*
 * Calls that get, set and check a file's access-control list, in today's layout and an older one.
 */
#include "vfs/file/acl.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/thread/head.h"
#include "machine/copy.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include <span>

// Each call turns a path or a descriptor into a vnode and hands it, with the type and the
// program's list, to one of four workers that get, set, delete or check. The type also chooses the
// layout of the list: the two old numbers mean oldacl with its 32 entries, the others the kernel's
// own acl. Whatever the layout, the file system sees a new type number and a list in the kernel's
// form. Getting, setting and deleting hold the vnode lock around the file system's operation
// alone, not while the program's memory is copied.
enum : int {
    ACL_TYPE_ACCESS_OLD = 0,
    ACL_TYPE_DEFAULT_OLD = 1,
    ACL_TYPE_ACCESS = 2,
    ACL_TYPE_DEFAULT = 3,
};

struct oldacl_entry {
    std::uint32_t ae_tag;
    std::uint32_t ae_id;
    std::uint32_t ae_perm;
};

struct oldacl {
    std::uint32_t acl_cnt;
    oldacl_entry acl_entry[32];
};
// Programs lay this out in their own memory, so the size must stay: 4 bytes of count and 32
// entries of 12 bytes make 388.
static_assert(sizeof(oldacl) == 388);

static bool is_old(int type)
{
    return type == ACL_TYPE_ACCESS_OLD || type == ACL_TYPE_DEFAULT_OLD;
}

// The new numbers lie two above the old ones, so 0 becomes 2 and 1 becomes 3. Other numbers pass
// unchanged and are not refused here.
static int new_type(int type)
{
    return is_old(type) ? type + 2 : type;
}

static int acl_copyin(user_ptr<const void> from, int type, acl *aclp)
{
    if (!is_old(type)) {
        const int error = copyin(from, aclp, sizeof(*aclp));
        // The size is checked in the kernel's copy, which the program can no longer change. A
        // failed copy keeps its own error.
        return error == 0 && aclp->acl_maxcnt != ACL_MAX_ENTRIES ? EINVAL : error;
    }
    oldacl old;
    if (int error = copyin(from, &old, sizeof(old)))
        return error;
    // The count comes from the program and bounds the loop below: 32 is the most, and 33 would
    // read past the array.
    if (old.acl_cnt > std::size(old.acl_entry))
        return EINVAL;
    aclp->acl_cnt = old.acl_cnt;
    // The old layout has nothing for the last two fields of an entry, so they become 0.
    for (std::uint32_t i = 0; i < old.acl_cnt; i++)
        aclp->acl_entry[i] = {old.acl_entry[i].ae_tag, old.acl_entry[i].ae_id,
                              old.acl_entry[i].ae_perm, 0, 0};
    return 0;
}

static int acl_copyout(const acl *aclp, int type, user_ptr<void> to)
{
    if (!is_old(type)) {
        std::uint32_t room;
        // Before anything is written, the first word of the program's buffer must already hold
        // ACL_MAX_ENTRIES, which shows that it expects the large layout.
        if (int error = copyin(to, &room, sizeof(room)))
            return error;
        return room == ACL_MAX_ENTRIES ? copyout(aclp, to, sizeof(*aclp)) : EINVAL;
    }
    // All 388 bytes go out even for a short list, so the unused entries must be zeroed or they
    // would carry old contents of the kernel stack.
    oldacl old = {};
    // A list of more than 32 entries does not fit the old layout and is refused whole, not cut
    // short.
    if (aclp->acl_cnt > std::size(old.acl_entry))
        return EINVAL;
    old.acl_cnt = aclp->acl_cnt;
    for (std::uint32_t i = 0; i < old.acl_cnt; i++)
        old.acl_entry[i] = {aclp->acl_entry[i].ae_tag, aclp->acl_entry[i].ae_id,
                            aclp->acl_entry[i].ae_perm};
    return copyout(&old, to, sizeof(old));
}

static int vacl_get_acl(lwp *l, vnode *vp, int type, user_ptr<void> to)
{
    acl *aclp = acl_alloc(KM_SLEEP);
    int error;
    {
        vnode_lock_guard guard(vp);
        error = VOP_GETACL(vp, new_type(type), aclp, cred_of(l));
    }
    // The copy may fault and wait for memory, so it comes after the lock is dropped.
    if (error == 0)
        error = acl_copyout(aclp, type, to);
    acl_free(aclp);
    return error;
}

static int vacl_set_acl(lwp *l, vnode *vp, int type, user_ptr<const void> from)
{
    acl *aclp = acl_alloc(KM_SLEEP);
    // The list is read first, so a bad one fails before the vnode is locked or the file system is
    // asked.
    int error = acl_copyin(from, type, aclp);
    if (error == 0) {
        vnode_lock_guard guard(vp);
        error = VOP_SETACL(vp, new_type(type), aclp, cred_of(l));
    }
    acl_free(aclp);
    return error;
}

static int vacl_delete(lwp *l, vnode *vp, int type, user_ptr<void>)
{
    vnode_lock_guard guard(vp);
    // A null list is what asks the file system to remove the one it has. The unused last parameter
    // is there so that by_path and by_fd can call this like the other workers.
    return VOP_SETACL(vp, new_type(type), nullptr, cred_of(l));
}

static int vacl_aclcheck(lwp *l, vnode *vp, int type, user_ptr<const void> from)
{
    acl *aclp = acl_alloc(KM_SLEEP);
    int error = acl_copyin(from, type, aclp);
    if (error == 0)
        error = VOP_ACLCHECK(vp, new_type(type), aclp, cred_of(l));
    acl_free(aclp);
    return error;
}

/* The three ways of naming a file. */
template <class Do>
static int by_path(lwp *l, user_ptr<const char> path, namei_simple_flags how, int type,
                   user_ptr<void> list, Do what)
{
    // The vnode must stay held until what() has returned, so vp lives to the end of the function.
    named_vnode vp(AT_FDCWD, path, how);
    return vp.error() ? vp.error() : what(l, vp, type, list);
}

template <class Do>
static int by_fd(lwp *l, int fd, int type, user_ptr<void> list, Do what)
{
    vnode_of_fd vp(fd);
    return vp.error() ? vp.error() : what(l, vp, type, list);
}

int sys___acl_get_file(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_FOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_get_acl);
}

int sys___acl_get_link(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_NOFOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_get_acl);
}

int sys___acl_get_fd(lwp *l, const sys___acl_get_fd_args *uap, register_t *)
{
    return by_fd(l, uap->fd, uap->type, uap->aclp, vacl_get_acl);
}

int sys___acl_set_file(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_FOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_set_acl);
}

int sys___acl_set_link(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_NOFOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_set_acl);
}

int sys___acl_set_fd(lwp *l, const sys___acl_get_fd_args *uap, register_t *)
{
    return by_fd(l, uap->fd, uap->type, uap->aclp, vacl_set_acl);
}

int sys___acl_delete_file(lwp *l, const sys___acl_delete_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_FOLLOW_NOEMULROOT, uap->type, nullptr, vacl_delete);
}

int sys___acl_delete_link(lwp *l, const sys___acl_delete_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_NOFOLLOW_NOEMULROOT, uap->type, nullptr, vacl_delete);
}

int sys___acl_delete_fd(lwp *l, const sys___acl_delete_fd_args *uap, register_t *)
{
    return by_fd(l, uap->fd, uap->type, nullptr, vacl_delete);
}

int sys___acl_aclcheck_file(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_FOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_aclcheck);
}

int sys___acl_aclcheck_link(lwp *l, const sys___acl_get_file_args *uap, register_t *)
{
    return by_path(l, uap->path, NSM_NOFOLLOW_NOEMULROOT, uap->type, uap->aclp, vacl_aclcheck);
}

int sys___acl_aclcheck_fd(lwp *l, const sys___acl_get_fd_args *uap, register_t *)
{
    return by_fd(l, uap->fd, uap->type, uap->aclp, vacl_aclcheck);
}
