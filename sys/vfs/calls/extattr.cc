/*
 * Extended attributes, in two kinds of calls: one names the space that an attribute is in by
 * number, the other by how its name begins.
 */
#include "abi/extattr.h"
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/file/access.h"
#include "vfs/file/extattr.h"
#include "vfs/file/move.h"
#include "vfs/mount/mount.h"
#include <climits>

// The final null counts, so a name has at most 254 characters; copyinstr refuses a longer one.
static constexpr std::size_t NAME_SIZE = 255;

namespace
{

/* A program's transfer with an attribute. */
struct attribute_uio : buffer_uio {
    attribute_uio(lwp *l, ::uio_rw direction, user_ptr<void> data, std::size_t length)
        : buffer_uio(direction, data.pointer(), length, 0)
    {
        // The data pointer is an address in the calling process, and this says in whose memory it
        // is to be found.
        uio_vmspace = proc_of(l)->p_vmspace;
    }
    // What has been moved so far: of 100 bytes asked for with 40 left over, 60. It is right after
    // a failure, too.
    register_t done() const { return register_t(piece_length_ - uio_resid); }

private:
    // Set once the base is built, when uio_resid is still the whole length.
    std::size_t piece_length_ = uio_resid;
};

/* An attribute's name, as a program gives it: looked at before the file's. */
struct attribute_name {
    // The text is filled while `error` is initialized. If that is not zero, the text must not be
    // used.
    explicit attribute_name(user_ptr<const char> from)
        : error(copyinstr(from, text, sizeof(text), nullptr))
    {
    }
    operator const char *() const { return text; }

    char text[NAME_SIZE];
    int error;
};

} // namespace

// The name is in the kernel's memory by now, while a value is still in the program's; hence
// another trace function for each.
static void trace_name(const char *name)
{
    if (ktrace_on)
        ktr_kuser("xattr-name", name, strlen(name));
}

static void trace_data(const char *what, user_ptr<const void> data, std::size_t length)
{
    if (ktrace_on)
        ktruser(what, data, length);
}

/* Whether the attribute is there, or is not there, as the flags want it. */
static int may_set(vnode *vp, int attrnamespace, const char *name, kauth_cred *cred, int flag)
{
    // Without flags an attribute may be made or replaced, so there is nothing to look up.
    if (flag == 0)
        return 0;
    std::size_t size;
    // Without a uio only the size is asked for, which is enough to learn whether the attribute
    // exists. The caller holds the vnode's lock, so the answer still holds when the value is set.
    const int error = VOP_GETEXTATTR(vp, attrnamespace, name, nullptr, &size, cred);
    const bool missing = error == ENODATA || error == ENOATTR;
    // A missing attribute is an error only for XATTR_REPLACE, and the file system's own error is
    // returned. Any other failure is returned whatever the flags are.
    if (missing ? flag & XATTR_REPLACE : error != 0)
        return error;
    // A missing attribute gets here with its error still set and yields 0; one that is there
    // yields EEXIST if it was to be created. With both flags set, each case is refused.
    return error == 0 && flag & XATTR_CREATE ? EEXIST : 0;
}

// Gives the number of bytes taken in *retval, even when it fails. The vnode comes referenced but
// not locked: the lock is taken inside the transfer.
int extattr_set_vp(vnode *vp, int attrnamespace, const char *name, user_ptr<const void> data,
                   std::size_t length, lwp *l, register_t *retval, int flag)
{
    trace_name(name);
    trace_data("xattr-val", data, length);
    // A uio has one kind of pointer for both directions. UIO_WRITE only reads from it, so dropping
    // the const does no harm.
    attribute_uio uio(l, UIO_WRITE, as_user_ptr(const_cast<void *>(data.pointer())), length);
    const int error = vn_move(&uio, in_parts::no, [=](::uio *value) {
        // One lock around both the check and the change, so that nobody can make or remove the
        // attribute between them.
        vnode_lock_guard guard(vp);
        if (int refused = may_set(vp, attrnamespace, name, cred_of(l), flag))
            return refused;
        // Looked at after the flags, so a refusal by them comes before EINVAL for the length.
        return length > INT_MAX ? EINVAL
                                : VOP_SETEXTATTR(vp, attrnamespace, name, value, cred_of(l));
    });
    *retval = uio.done();
    return error;
}

/* Without a place for it: only its size. `what`: its name in a trace. */
template <class Get>
static int get_extattr(const char *what, vnode *vp, lwp *l, user_ptr<void> data, std::size_t length,
                       register_t *retval, Get get_into)
{
    // The length is not looked at here. The size starts at zero so that *retval has a value even
    // if the file system fails without setting one.
    if (!data) {
        vnode_lock_guard guard(vp);
        std::size_t size = 0;
        const int error = get_into(nullptr, &size);
        *retval = register_t(size);
        return error;
    }
    // Refused before anything is locked or moved; *retval stays as it was.
    if (length > INT_MAX)
        return EINVAL;
    attribute_uio uio(l, UIO_READ, data, length);
    // In one piece, so get_into need not go on from where an earlier part ended.
    const int error = vn_move(&uio, in_parts::no, [vp, &get_into](::uio *answer) {
        vnode_lock_guard guard(vp);
        return get_into(answer, nullptr);
    });
    *retval = uio.done();
    // Traced only now, since the program's memory holds the value only after the transfer, and
    // only as far as it was filled.
    if (error == 0)
        trace_data(what, data, std::size_t(uio.done()));
    return error;
}

// For a value of 40 bytes, *retval is 40 both without a place for it and with room for 100. The
// callback gets either a uio or a place for the size, and the other is null.
int extattr_get_vp(vnode *vp, int attrnamespace, const char *name, user_ptr<void> data,
                   std::size_t length, lwp *l, register_t *retval)
{
    trace_name(name);
    return get_extattr("xattr-val", vp, l, data, length, retval, [=](uio *uio, std::size_t *size) {
        return VOP_GETEXTATTR(vp, attrnamespace, name, uio, size, cred_of(l));
    });
}

// The flag goes to the file system and chooses the form of the list: EXTATTR_LIST_LENPREFIX puts a
// length before each name. There is no attribute name to trace.
int extattr_list_vp(vnode *vp, int attrnamespace, user_ptr<void> data, std::size_t length, int flag,
                    lwp *l, register_t *retval)
{
    return get_extattr("xattr-list", vp, l, data, length, retval, [=](uio *uio, std::size_t *size) {
        return VOP_LISTEXTATTR(vp, attrnamespace, uio, size, flag, cred_of(l));
    });
}

int extattr_delete_vp(vnode *vp, int attrnamespace, const char *name, lwp *l)
{
    vnode_lock_guard guard(vp);
    trace_name(name);
    const int error = VOP_DELETEEXTATTR(vp, attrnamespace, name, cred_of(l));
    // A file system may have no separate way to delete; then setting without a value removes the
    // attribute. Both attempts are made under the same lock. Any other error is final.
    return error == EOPNOTSUPP ? VOP_SETEXTATTR(vp, attrnamespace, name, nullptr, cred_of(l))
                               : error;
}

// Without a credential it is the kernel itself that asks, and nothing is checked. Otherwise kauth
// decides, with the usual rule for the file's owner and mode given to it as the file system's
// opinion.
int extattr_check_cred(vnode *vp, int attrnamespace, kauth_cred *cred, int accmode)
{
    if (cred == NOCRED)
        return 0;
    return kauth_authorize_vnode(cred, kauth_extattr_action(accmode), vp, nullptr,
                                 genfs_can_extattr(vp, cred, accmode, attrnamespace));
}

// Controls attributes for the whole mount that the path is on, not for one file. Both the
// attribute's name and the backing file may be left out, and are then passed on as null.
int sys_extattrctl(lwp *, const sys_extattrctl_args *uap, register_t *)
{
    char name[NAME_SIZE];
    // Copied before any vnode is held, so a bad address needs nothing undone.
    if (uap->attrname)
        if (int error = copyinstr(uap->attrname, name, sizeof(name), nullptr))
            return error;
    named_vnode target(AT_FDCWD, uap->path, NSM_FOLLOW_NOEMULROOT);
    if (target.error())
        return target.error();
    const mount_record mp(target);
    vnode *backing = nullptr;
    if (uap->filename) {
        named_vnode file(AT_FDCWD, uap->filename, NSM_FOLLOW_NOEMULROOT);
        if (file.error())
            return file.error();
        // The reference has to outlast this block, so it is taken from `file`, which would drop it
        // at the brace.
        backing = file.keep();
        vn_lock(backing, LK_EXCLUSIVE | LK_RETRY); /* the file system unlocks it */
    }
    const int error =
        VFS_EXTATTRCTL(mp, uap->cmd, backing, uap->attrnamespace, uap->attrname ? name : nullptr);
    // Only the reference is left to give back, as the lock is gone by now; vput would unlock a
    // second time.
    if (backing)
        vrele(backing);
    return error;
}

/* The two ways that a path is followed. */
template <class Function>
static int with_file(user_ptr<const char> path, Function function)
{
    return with_named(AT_FDCWD, path, NSM_FOLLOW_NOEMULROOT, function);
}
template <class Function>
static int with_link(user_ptr<const char> path, Function function)
{
    // If the last part of the path is a symbolic link, the link itself is the file.
    return with_named(AT_FDCWD, path, NSM_NOFOLLOW_NOEMULROOT, function);
}

/* What the calls have in common, whichever way they name the file. */
template <class Function>
static int with_name(user_ptr<const char> from, Function function)
{
    // The text lives on this stack, so the function may use the pointer only until it returns.
    attribute_name name(from);
    return name.error ? name.error : function(static_cast<const char *>(name));
}

// From the outside in: the name is copied, the path is looked up, then the work is done. The first
// failure ends the call, and the vnode's reference is dropped on the way out. Zero flags: the
// attribute is made or replaced.
int sys_extattr_set_file(lwp *l, const sys_extattr_set_file_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            return extattr_set_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval,
                                  0);
        });
    });
}

// Takes the same arguments as setting does; only the direction of the data differs.
int sys_extattr_get_file(lwp *l, const sys_extattr_set_file_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            return extattr_get_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval);
        });
    });
}

int sys_extattr_delete_file(lwp *l, const sys_extattr_delete_file_args *uap, register_t *)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            return extattr_delete_vp(vp, uap->attrnamespace, name, l);
        });
    });
}

// There is no name to copy, so the path is the first thing that can fail.
int sys_extattr_list_file(lwp *l, const sys_extattr_list_file_args *uap, register_t *retval)
{
    return with_file(uap->path, [=](vnode *vp) {
        return extattr_list_vp(vp, uap->attrnamespace, uap->data, uap->nbytes,
                               EXTATTR_LIST_LENPREFIX, l, retval);
    });
}

// As for a file, but a link at the end of the path gets the attribute itself.
int sys_extattr_set_link(lwp *l, const sys_extattr_set_file_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            return extattr_set_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval,
                                  0);
        });
    });
}

int sys_extattr_get_link(lwp *l, const sys_extattr_set_file_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            return extattr_get_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval);
        });
    });
}

int sys_extattr_delete_link(lwp *l, const sys_extattr_delete_file_args *uap, register_t *)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            return extattr_delete_vp(vp, uap->attrnamespace, name, l);
        });
    });
}

int sys_extattr_list_link(lwp *l, const sys_extattr_list_file_args *uap, register_t *retval)
{
    return with_link(uap->path, [=](vnode *vp) {
        return extattr_list_vp(vp, uap->attrnamespace, uap->data, uap->nbytes,
                               EXTATTR_LIST_LENPREFIX, l, retval);
    });
}

// with_fd keeps the descriptor's file in use until the attribute is done with, unlike the calls by
// path, which hold a reference to the vnode.
int sys_extattr_set_fd(lwp *l, const sys_extattr_set_fd_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_fd(uap->fd, [=](vnode *vp) {
            return extattr_set_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval,
                                  0);
        });
    });
}

// Shares its arguments with the call that sets, like the two by path.
int sys_extattr_get_fd(lwp *l, const sys_extattr_set_fd_args *uap, register_t *retval)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_fd(uap->fd, [=](vnode *vp) {
            return extattr_get_vp(vp, uap->attrnamespace, name, uap->data, uap->nbytes, l, retval);
        });
    });
}

int sys_extattr_delete_fd(lwp *l, const sys_extattr_delete_fd_args *uap, register_t *)
{
    return with_name(uap->attrname, [=](const char *name) {
        return with_fd(
            uap->fd, [=](vnode *vp) { return extattr_delete_vp(vp, uap->attrnamespace, name, l); });
    });
}

// The same form as the lists by path, so a program can read all three alike.
int sys_extattr_list_fd(lwp *l, const sys_extattr_list_fd_args *uap, register_t *retval)
{
    return with_fd(uap->fd, [=](vnode *vp) {
        return extattr_list_vp(vp, uap->attrnamespace, uap->data, uap->nbytes,
                               EXTATTR_LIST_LENPREFIX, l, retval);
    });
}

// The dot is compared, too: "system.x" is in the system's space, "systemx" and "user.x" in the
// user's. The prefix stays part of the name that the file system gets.
static int space_of(const char *name)
{
    for (const char *prefix : {"system.", "security.", "trusted."})
        if (strncmp(name, prefix, strlen(prefix)) == 0)
            return EXTATTR_NAMESPACE_SYSTEM;
    return EXTATTR_NAMESPACE_USER;
}

// The calls that tell the space by the name report a lack of support as ENOTSUP, which is another
// number here; other errors pass unchanged.
static int xattr_error(int error)
{
    return error == EOPNOTSUPP ? ENOTSUP : error;
}

/* Both spaces, one behind the other. Who may not see the system's sees an empty one. */
static int list_both(vnode *vp, user_ptr<void> list, std::size_t size, lwp *l, register_t *retval)
{
    register_t first = 0, second = 0;
    if (int error = extattr_list_vp(vp, EXTATTR_NAMESPACE_USER, list, size, 0, l, &first))
        return xattr_error(error);
    // The second list goes right behind the first: with room for 100 and 30 bytes of user names,
    // it starts at 30 with room for 70. Without a place both calls give only sizes, and their sum
    // is what the whole list needs.
    const user_ptr<void> rest = list ? user_ptr<void>(list.as<char>() + first) : nullptr;
    const int error = extattr_list_vp(vp, EXTATTR_NAMESPACE_SYSTEM, rest,
                                      list ? size - std::size_t(first) : 0, 0, l, &second);
    // EPERM alone counts as an empty space. After any other error the whole call fails and *retval
    // is not set, even if the user's names have been copied out.
    if (error && error != EPERM)
        return xattr_error(error);
    *retval = first + (error ? 0 : second);
    return 0;
}

// Unlike the calls with a number for the space, this one does not tell the program how much was
// written: the count ends in `written`. The flags get to may_set, which can refuse.
int sys_setxattr(lwp *l, const sys_setxattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            register_t written;
            return xattr_error(extattr_set_vp(vp, space_of(name), name, uap->value, uap->size, l,
                                              &written, uap->flags));
        });
    });
}

// With no place for the value, the result is its size.
int sys_getxattr(lwp *l, const sys_getxattr_args *uap, register_t *retval)
{
    return with_name(uap->name, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            return xattr_error(
                extattr_get_vp(vp, space_of(name), name, uap->value, uap->size, l, retval));
        });
    });
}

// Both spaces in one list, without length prefixes, as the names themselves tell the space.
int sys_listxattr(lwp *l, const sys_listxattr_args *uap, register_t *retval)
{
    return with_file(uap->path,
                     [=](vnode *vp) { return list_both(vp, uap->list, uap->size, l, retval); });
}

int sys_removexattr(lwp *l, const sys_removexattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_file(uap->path, [=](vnode *vp) {
            return xattr_error(extattr_delete_vp(vp, space_of(name), name, l));
        });
    });
}

// The same as sys_setxattr except that a link at the end of the path is not followed; the next
// three calls differ from theirs in the same way.
int sys_lsetxattr(lwp *l, const sys_setxattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            register_t written;
            return xattr_error(extattr_set_vp(vp, space_of(name), name, uap->value, uap->size, l,
                                              &written, uap->flags));
        });
    });
}

int sys_lgetxattr(lwp *l, const sys_getxattr_args *uap, register_t *retval)
{
    return with_name(uap->name, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            return xattr_error(
                extattr_get_vp(vp, space_of(name), name, uap->value, uap->size, l, retval));
        });
    });
}

int sys_llistxattr(lwp *l, const sys_listxattr_args *uap, register_t *retval)
{
    return with_link(uap->path,
                     [=](vnode *vp) { return list_both(vp, uap->list, uap->size, l, retval); });
}

int sys_lremovexattr(lwp *l, const sys_removexattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_link(uap->path, [=](vnode *vp) {
            return xattr_error(extattr_delete_vp(vp, space_of(name), name, l));
        });
    });
}

// The name is copied before the descriptor is looked at, so a bad name is reported even if the
// descriptor is bad as well.
int sys_fsetxattr(lwp *l, const sys_fsetxattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_fd(uap->fd, [=](vnode *vp) {
            register_t written;
            return xattr_error(extattr_set_vp(vp, space_of(name), name, uap->value, uap->size, l,
                                              &written, uap->flags));
        });
    });
}

int sys_fgetxattr(lwp *l, const sys_fgetxattr_args *uap, register_t *retval)
{
    return with_name(uap->name, [=](const char *name) {
        return with_fd(uap->fd, [=](vnode *vp) {
            return xattr_error(
                extattr_get_vp(vp, space_of(name), name, uap->value, uap->size, l, retval));
        });
    });
}

int sys_flistxattr(lwp *l, const sys_flistxattr_args *uap, register_t *retval)
{
    return with_fd(uap->fd,
                   [=](vnode *vp) { return list_both(vp, uap->list, uap->size, l, retval); });
}

// The space comes from the name here, too, so removing a "trusted." attribute asks the system's
// space.
int sys_fremovexattr(lwp *l, const sys_fremovexattr_args *uap, register_t *)
{
    return with_name(uap->name, [=](const char *name) {
        return with_fd(uap->fd, [=](vnode *vp) {
            return xattr_error(extattr_delete_vp(vp, space_of(name), name, l));
        });
    });
}
