/* Opening files by name, and devices by number. */
#include "abi/errno.h"
#include "io/descriptor/filedesc.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "vfs/file/vnops.h"
#include "vfs/name/namei.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"
#include <utility>

// A running program and a swap file must not change under those who use them.
int vn_writechk(vnode *vp)
{
    return vp->v_iflag & (VI_TEXT | VI_SWAP) ? ETXTBSY : 0;
}

// Whether an existing file may be opened this way. The type is looked at first, so that a wrong
// kind of file gives its own error and not one about permissions.
int vn_openchk(vnode *vp, kauth_cred *cred, int flags)
{
    if (vp->v_type == VNON || vp->v_type == VBAD)
        return ENXIO;
    if (flags & O_DIRECTORY && vp->v_type != VDIR)
        return ENOTDIR;
    if (flags & O_REGULAR && vp->v_type != VREG)
        return EFTYPE;
    int wanted = 0;
    if (flags & FREAD)
        wanted |= VREAD;
    if (flags & FEXEC)
        wanted |= VEXEC;
    // Truncating changes the file, so it needs the right to write even if the file is opened for
    // reading alone.
    if (flags & FWRITE || flags & O_TRUNC) {
        wanted |= VWRITE;
        if (vp->v_type == VDIR)
            return EISDIR;
        if (int error = vn_writechk(vp))
            return error;
    }
    const int error = VOP_ACCESS(vp, wanted, cred);
    if (error == 0 && wanted & VWRITE)
        veriexec_purge(vp);
    return error;
}

/* What a lookup for creating brought is not going to be used. */
[[gnu::noinline]] static void abandon_parent(vnode *parent, vnode *found, componentname *cnp)
{
    // Releases only what belongs to the parent; `found`, if there is one, stays locked for the
    // caller. Without it the operation has ended in the file system already, and there is nothing
    // to abort.
    if (!parent)
        return;
    if (!found) {
        vput(parent);
        return;
    }
    VOP_ABORTOP(parent, cnp);
    // For a name like "." both are the same vnode, with two references but one lock. Only a
    // reference may go here, as `found` still needs the lock.
    if (parent == found)
        vrele(parent);
    else
        vput(parent);
}

// Makes a regular file in the locked parent, which is released whether that works or not. On
// success `ni_vp` is locked exclusively.
static int create_file(nameidata &nd, int flags, int mode)
{
    vattr va;
    vattr_null(&va);
    va.va_type = VREG;
    va.va_mode = mode;
    if (flags & O_EXCL)
        va.va_vaflags |= VA_EXCLUSIVE;
    const int error = VOP_CREATE(nd.ni_dvp, &nd.ni_vp, &nd.ni_cnd, &va);
    if (error == 0 && VOP_ISLOCKED(nd.ni_vp) != LK_EXCLUSIVE)
        vn_lock(nd.ni_vp, LK_EXCLUSIVE | LK_RETRY);
    vput(nd.ni_dvp);
    return error;
}

// Cuts the file to nothing. vattr_null() marks all attributes as not to be set, so the size is the
// only one that changes.
[[gnu::noinline]] int vn_empty(vnode *vp, kauth_cred *cred)
{
    vattr va;
    vattr_null(&va);
    va.va_size = 0;
    return VOP_SETATTR(vp, &va, cred);
}

// Opens a locked vnode. On an error it stays locked and referenced, and the caller lets go of it.
// Who has just created a file is not checked against its mode: a new file of mode 0444 can be
// opened for writing by its maker, once.
int vn_open_found(vnode *vp, int flags, bool created, kauth_cred *cred)
{
    if (vp->v_type == VSOCK)
        return EOPNOTSUPP;
    if (vp->v_type == VLNK)
        return EFTYPE;
    if (!created)
        if (int error = vn_openchk(vp, cred, flags))
            return error;
    if (flags & O_TRUNC && !(flags & (O_EXLOCK | O_SHLOCK))) /* or not before it has the lock */
        if (int error = vn_empty(vp, cred))
            return error;
    if (int error = VOP_OPEN(vp, flags, cred))
        return error;
    // Counted last, so that a failed open has nothing to take back. Each count is undone by
    // close_locked() with the same FWRITE.
    if (flags & FWRITE) {
        mutex_guard guard(*vp->v_interlock);
        vp->v_writecount++;
    }
    return 0;
}

/* What a lookup for creating has brought: the file, or only the place for it. */
[[gnu::noinline]] static int use_or_create(nameidata &nd, int *flags, int mode, bool *created)
{
    // A new file is empty, so O_TRUNC goes, and vn_open_found() does not cut it again.
    if (!nd.ni_vp) {
        const int error = create_file(nd, *flags, mode);
        *flags &= ~O_TRUNC;
        *created = error == 0;
        return error;
    }
    KASSERT_TEXT(nd.ni_dvp || (*flags & O_EXCL) == 0, "(fmode & O_EXCL) == 0");
    abandon_parent(nd.ni_dvp, nd.ni_vp, &nd.ni_cnd);
    if (*flags & O_EXCL) {
        vput(nd.ni_vp);
        return EEXIST;
    }
    *flags &= ~O_CREAT;
    return 0;
}

/* Find the file, or make it. It comes back locked. */
static inline int find_or_create(nameidata &nd, int *flags, int mode, bool *created)
{
    *created = false;
    if (int error = namei(&nd))
        return error;
    // The vnode may still be null here, when the file is yet to be made. A refusal releases both
    // what was found and its parent.
    if (int error = veriexec_openchk(curlwp, nd.ni_vp, pathbuf_as_given(nd.ni_pathbuf), *flags)) {
        abandon_parent(nd.ni_dvp, nd.ni_vp, &nd.ni_cnd);
        if (nd.ni_vp)
            vput(nd.ni_vp);
        return error;
    }
    return *flags & O_CREAT ? use_or_create(nd, flags, mode, created) : 0;
}

/* The open of a device that stands for a descriptor: that is the result, if the caller can. */
static int take_descriptor(int error, bool *domove, int *fd)
{
    // The number was left in `l_dupfd` by the device's open. The caller gets 0 with no vnode, and
    // by `domove` knows whether to move the descriptor or to duplicate it.
    if (!domove)
        return fd_refuse_clone(error);
    *domove = error == EMOVEFD;
    *fd = curlwp->l_dupfd;
    return 0;
}

/* What was known of the name is not true any more: somebody else has replaced or made the file. */
static bool is_outdated(int error, int flags)
{
    // Without O_EXCL, EEXIST means that the lookup found nothing but another thread made the file
    // before we could. With O_EXCL it is the answer.
    return error == ESTALE || (error == EEXIST && !(flags & O_EXCL));
}

// On success there is either a locked vnode with a reference in `vpp`, or null there and a
// descriptor in `fd`. A caller that passes no `domove` and `fd` cannot get the latter.
int vn_open(vnode *directory, pathbuf *pb, int nameflags, int flags, int mode, vnode **vpp,
            bool *domove, int *fd)
{
    constexpr int allowed = TRYEMULROOT | NOCHROOT;
    constexpr int most_attempts = 10; /* others may be faster more than once */
    KASSERT_TEXT((nameflags & allowed) == nameflags, "(nmode & (TRYEMULROOT | NOCHROOT)) == nmode");
    KASSERT_TEXT(vpp, "ret_vp != NULL");
    KASSERT_TEXT((domove == nullptr) == (fd == nullptr),
                 "(ret_domove == NULL) == (ret_fd == NULL)");
    *vpp = nullptr;
    if ((flags & (O_CREAT | O_DIRECTORY)) == (O_CREAT | O_DIRECTORY))
        return EINVAL;

    lwp *l = curlwp;
    nameidata nd(LOOKUP, nameflags | LOCKLEAF, pb, directory);
    if (flags & O_CREAT) {
        nd.ni_cnd.cn_nameiop = CREATE;
        nd.ni_cnd.cn_flags |= LOCKPARENT | (flags & O_EXCL ? 0 : std::uint32_t{NONEXCLCREATE});
        if ((flags & (O_TRUNC | O_EXCL)) == O_TRUNC)
            nd.ni_cnd.cn_flags |= CREATEABOVE;
    }
    // An exclusive create must not go through a symbolic link: the link itself counts as the
    // existing name.
    if (!(flags & O_NOFOLLOW) && (flags & (O_CREAT | O_EXCL)) != (O_CREAT | O_EXCL))
        nd.ni_cnd.cn_flags |= FOLLOW;

    // A lookup may use up the name, and another attempt needs it as it was given.
    pathbuf_keep(pb);
    l->l_dupfd = 0;
    // The lookup changes its flags, and use_or_create() the caller's. Each attempt has to start
    // from the first ones, or a second would no longer create.
    const std::uint32_t how = nd.ni_cnd.cn_flags;
    const int wanted = flags;
    bool created;
    int error;
    for (int attempt = 1;; attempt++) {
        error = find_or_create(nd, &flags, mode, &created);
        if (error == 0 && (error = vn_open_found(nd.ni_vp, flags, created, l->l_cred)))
            vput(nd.ni_vp);
        else if (error == 0)
            *vpp = nd.ni_vp;
        if (!is_outdated(error, wanted) || attempt == most_attempts)
            break;
        nd.ni_cnd.cn_flags = how;
        flags = wanted;
        pathbuf_restore(pb);
    }
    pathbuf_unkeep(pb);
    if (error == EDUPFD || error == EMOVEFD)
        error = take_descriptor(error, domove, fd);
    l->l_dupfd = 0;
    return error;
}

/* It stays locked. */
static int close_locked(vnode *vp, int flags, kauth_cred *cred)
{
    // `flags` must have the FWRITE of the open, or the count of writers goes wrong and
    // vn_marktext() with it.
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    if (flags & FWRITE) {
        mutex_guard guard(*vp->v_interlock);
        KASSERT(vp->v_writecount > 0);
        vp->v_writecount--;
    }
    return VOP_CLOSE(vp, flags, cred);
}

// The vnode comes unlocked, and the caller's reference is used up, even when an error is returned.
int vn_close(vnode *vp, int flags, kauth_cred *cred)
{
    const int error = close_locked(vp, flags, cred);
    vput(vp);
    return error;
}

int vn_close_file(file *fp)
{
    auto *vp = static_cast<vnode *>(fp->f_data);
    int error = close_locked(vp, fp->f_flag, fp->f_cred);
    // Last chance to tell a writer of data that was lost after his calls had returned. The vnode
    // is released all the same.
    if (fp->f_flag & FWRITE)
        error = vn_hear(fp, error);
    vput(vp);
    return error;
}

// Opens a block device by number, for reading and writing. It comes back unlocked with a
// reference, and counts as a writer until vn_close() with the same flags.
int vn_bdev_open(dev_t dev, vnode **vpp, lwp *l)
{
    vnode *vp;
    if (int error = bdevvp(dev, &vp))
        return error;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    if (int error = VOP_OPEN(vp, FREAD | FWRITE, l->l_cred)) {
        vput(vp);
        return error;
    }
    {
        mutex_guard guard(*vp->v_interlock);
        vp->v_writecount++;
    }
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

// The name only serves to learn the number: its vnode is closed again, and the device opened anew
// by number.
int vn_bdev_openpath(pathbuf *pb, vnode **vpp, lwp *l)
{
    vnode *vp;
    if (int error = vn_open(nullptr, pb, 0, FREAD | FWRITE, 0, &vp, nullptr, nullptr))
        return error;
    const bool is_block = vp->v_type == VBLK;
    // Taken while the vnode is still held; after the close it may be gone.
    const dev_t dev = is_block ? spec_node_dev(vp) : NODEV;
    // vn_open() gives it locked, and vn_close() takes the lock itself.
    VOP_UNLOCK(vp);
    vn_close(vp, FREAD | FWRITE, l->l_cred);
    return is_block ? vn_bdev_open(dev, vpp, l) : ENOTBLK;
}
