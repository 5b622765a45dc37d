/*
 * From directories to paths. Each step asks the name cache for the parent and the name, and reads
 * the parent where the cache does not know. No two directories are locked at once.
 *
 * On a server, a directory may never end, and another one be above itself. Whoever has got into
 * that can at least be killed.
 */
#include "abi/dirent.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"
#include "vfs/name/namei.h"
#include <utility>

namespace
{

/* The directory that the walk is at. */
struct walk {
    vnode *vp;          /* with a reference */
    int lock = LK_NONE; /* how it is locked */
    // Null if no path is wanted. Otherwise *bpp is the first byte of the path so far, and moves
    // down towards `start`.
    char **bpp;
    char *start;
    // The right to search `vp` is still to be checked. may_search() clears it, and getcwd_common()
    // sets it again for the next step.
    bool check_access;
    lwp *l;

    // Gives up the old lock before it takes the new one, so the directory may change in between;
    // the reference keeps the vnode. After a failure `lock` is LK_NONE, and a later unlock() does
    // nothing.
    int relock(int how)
    {
        if (lock == how)
            return 0;
        unlock();
        if (int error = vn_lock(vp, how | LK_RETRY))
            return error;
        lock = how;
        return 0;
    }
    void unlock()
    {
        if (std::exchange(lock, LK_NONE) != LK_NONE)
            VOP_UNLOCK(vp);
    }
    int may_search()
    {
        const int error = check_access ? VOP_ACCESS(vp, VEXEC, l->l_cred) : 0;
        check_access = false;
        return error;
    }
};

} // namespace

/* Leaves room for the slash that comes before each name. */
static int prepend(walk &at, const char *name, std::size_t length)
{
    if (!at.bpp)
        return 0;
    // A name needs one byte more than its length: with 5 bytes left, 4 letters fit and 5 give
    // ERANGE.
    if (std::size_t(*at.bpp - at.start) <= length)
        return ERANGE;
    *at.bpp -= length;
    memcpy(*at.bpp, name, length);
    return 0;
}

static void prepend_slash(walk &at)
{
    if (!at.bpp)
        return;
    // prepend() and cache_revlookup() both leave a byte for the slash, so a full buffer here means
    // that the accounting is broken.
    if (*at.bpp <= at.start)
        panic("getcwd: oops, went back too far");
    *--*at.bpp = '/';
}

/* Look for the directory among the entries that one read has brought. ENOENT: it is not there. */
static int find_entry(walk &at, const char *entries, std::size_t size, ino_t fileno)
{
    while (size > 0) {
        auto *entry = reinterpret_cast<const dirent *>(entries);
        // The size is compared first, so that d_reclen is not read from beyond the buffer. The
        // lower bound on d_reclen also makes each round advance.
        if (size < DIRENT_SIZE(0) || entry->d_reclen < DIRENT_SIZE(0) || entry->d_reclen > size ||
            DIRENT_NAME_OFFSET + entry->d_namlen > entry->d_reclen)
            return EINVAL;
        // A whiteout stands for a name that is hidden, so its file number says nothing about the
        // directory sought.
        if (entry->d_type != DT_WHT && entry->d_fileno == fileno)
            return prepend(at, entry->d_name, entry->d_namlen);
        entries += entry->d_reclen;
        size -= entry->d_reclen;
    }
    return ENOENT;
}

// Reads the parent block by block until an entry has the file number. EINVAL starts it again from
// the beginning twice; the third one is returned.
static int read_names(walk &at, vnode *parent, char *entries, std::size_t size, ino_t fileno)
{
    off_t offset = 0;
    int eof = 0;
    for (int tries = 3; !eof;) {
        if (killed_at_preempt_point())
            return EINTR;
        buffer_uio uio(UIO_READ, entries, size, offset);
        const int error = VOP_READDIR(parent, &uio, at.l->l_cred, &eof, nullptr, nullptr);
        if (error == EINVAL && --tries > 0) {
            /* It has changed, so that the offset is no entry's any more. */
            offset = 0;
            eof = 0;
            continue;
        }
        if (error)
            return error;
        offset = uio.uio_offset;
        const std::size_t length = size - uio.uio_resid;
        // A read that brings nothing ends the search, even if `eof` was not set.
        if (length == 0)
            break;
        // ENOENT means that this block does not have it, and the next is read. Success, ERANGE and
        // a malformed record end the search.
        if (int found = find_entry(at, entries, length, fileno); found != ENOENT)
            return found;
    }
    return ENOENT;
}

/* With the directory locked exclusively; the parent comes back with a reference. */
static int scan_parent(walk &at, vnode **parent)
{
    // Filled in if a path is wanted; without one the function returns before it uses it.
    vattr va;
    if (at.bpp)
        if (int error = VOP_GETATTR(at.vp, &va, at.l->l_cred))
            return error;
    componentname cn = {};
    cn.cn_nameiop = LOOKUP;
    cn.cn_flags = ISLASTCN | ISDOTDOT | RDONLY;
    cn.cn_cred = at.l->l_cred;
    cn.cn_nameptr = "..";
    cn.cn_namelen = 2;
    const int error = VOP_LOOKUP(at.vp, parent, &cn);
    // The file number and the block size are in `va` by now, so the child need not stay locked
    // while the parent is read.
    at.unlock();
    if (error || !at.bpp)
        return error;

    if (int lock_error = vn_lock(*parent, LK_SHARED)) {
        vrele(std::exchange(*parent, nullptr));
        return lock_error;
    }
    // A block size of 128 gives a buffer of 512 bytes, and one of a megabyte gives 65536.
    const std::size_t size = clamp<std::size_t>(va.va_blocksize, 512, 65536);
    char *entries = kmem_alloc_array<char>(size);
    const int scan_error = read_names(at, *parent, entries, size, va.va_fileid);
    VOP_UNLOCK(*parent);
    kmem_free_array(entries, size);
    if (scan_error)
        vrele(std::exchange(*parent, nullptr));
    return scan_error;
}

/* From the root of a file system to the directory that it covers. EJUSTRETURN: it is the end. */
static int cross_mounts(walk &at, vnode *root)
{
    if (!(at.vp->v_vflag & VV_ROOT))
        return 0;
    if (int error = at.relock(LK_SHARED))
        return error;
    if (int error = at.may_search())
        return error;
    while (at.vp->v_vflag & VV_ROOT) {
        // Compared before the mount is left: the walk's root may itself be the root of a mounted
        // file system, and must not be passed.
        if (at.vp == root)
            return EJUSTRETURN;
        vnode *covered = at.vp->v_mount->mnt_vnodecovered;
        // The top of everything was reached without meeting `root`, so the directory does not lie
        // below it.
        if (!covered)
            return ENOENT;
        // The covered directory is reached through the mount of the old one, so it gets its
        // reference before the old one is released.
        vref(covered);
        at.unlock();
        vrele(std::exchange(at.vp, covered));
        if (covered->v_vflag & VV_ROOT)
            if (int error = at.relock(LK_SHARED))
                return error;
    }
    return 0;
}

/* One directory up. EJUSTRETURN: it was the root. */
static int go_up(walk &at, vnode *root)
{
    if (int error = cross_mounts(at, root))
        return error;
    // Where the cache knows owner and mode, cache_revlookup() checks them itself. Otherwise the
    // file system is asked here, which clears the flag.
    if (at.check_access && !cache_have_id(at.vp)) {
        if (int error = at.relock(LK_EXCLUSIVE))
            return error;
        if (int error = at.may_search())
            return error;
    }
    vnode *parent;
    int error = cache_revlookup(at.vp, &parent, at.bpp, at.start, at.check_access, VEXEC);
    // -1 means that the cache cannot tell, and the parent has to be read. Other errors, such as
    // ERANGE or EACCES, are final.
    if (error == -1) {
        error = at.relock(LK_EXCLUSIVE);
        if (error == 0)
            error = at.vp->v_type == VDIR ? scan_parent(at, &parent) : ENOTDIR;
    }
    if (error)
        return error;
    // The name is in the buffer already and its slash comes last: for /usr/src the buffer grows
    // from "src" over "/src" and "usr/src" to "/usr/src".
    at.unlock();
    vrele(std::exchange(at.vp, parent));
    prepend_slash(at);
    return 0;
}

// Walks from `directory` up to `root` and writes the path backwards, ending before the byte that
// *bpp pointed to. Without `bpp` it just finds out whether `root` is above. ENOENT also stands for
// a walk that took more than `limit` steps.
int getcwd_common(vnode *directory, vnode *root, char **bpp, char *start, int limit, int flags,
                  lwp *l)
{
    if (!root) {
        const directories_of own(l->l_proc);
        return getcwd_common(directory, own.root(), bpp, start, limit, flags, l);
    }
    vref(root);
    // Each step releases the directory that it leaves, so the walk needs a reference of its own
    // beside the caller's.
    vref(directory);

    const bool check_access = flags & GETCWD_CHECK_ACCESS;
    walk at = {.vp = directory, .bpp = bpp, .start = start, .check_access = check_access, .l = l};
    int error = 0;
    // The loop does not run for the root itself, whose path is the slash alone.
    if (directory == root)
        prepend_slash(at);
    while (error == 0 && at.vp != root) {
        // With a limit of 2, two steps are made and the third gives ENOENT.
        error = limit-- == 0 ? ENOENT : killed_at_preempt_point() ? EINTR : go_up(at, root);
        at.check_access = check_access;
    }
    at.unlock();
    vrele(at.vp);
    vrele(root);
    return error == EJUSTRETURN ? 0 : error;
}

// A directory counts as under itself. Any error makes it false, also when the caller was killed on
// the way.
bool vn_isunder(vnode *directory, vnode *root, lwp *l)
{
    return getcwd_common(directory, root, nullptr, nullptr, GETCWD_NO_LIMIT, 0, l) == 0;
}

// A caller without a root of its own has everybody under it. One that has a root does not have
// those under it that have none.
bool proc_isunder(proc *p, lwp *l)
{
    const directories_of ours(l->l_proc);
    if (!ours.own_root)
        return true;
    const directories_of theirs(p);
    return theirs.own_root && vn_isunder(theirs.own_root, ours.own_root, l);
}

int sys___getcwd(lwp *l, const sys___getcwd_args *uap, register_t *retval)
{
    constexpr std::size_t longest = 4096;
    // The shortest result is "/" with its terminator.
    if (uap->length < 2)
        return ERANGE;
    const std::size_t length = min(std::size_t(uap->length), longest);
    char *path = kmem_alloc_array<char>(length);
    char *end = path + length, *at = end - 1;
    *at = '\0';
    int error;
    {
        const directories_of own(l->l_proc);
        // Each step adds at least a slash and one letter, so 4096 bytes cannot hold more than 2048
        // steps.
        error = getcwd_common(own.current, own.root(), &at, path, int(length / 2),
                              GETCWD_CHECK_ACCESS, l);
    }
    if (error == ERANGE && length == longest) /* programs would ask with ever more room */
        error = ENAMETOOLONG;
    // The length includes the terminator: "/usr" returns 5.
    if (error == 0) {
        *retval = end - at;
        error = copyout(at, uap->bufp, end - at);
    }
    kmem_free_array(path, length);
    return error;
}

// For a file that is no directory, the name comes from the cache alone, and ENOENT means that it
// is not remembered. `path` gets the result at its beginning, with the terminator.
int vnode_to_path(char *path, std::size_t length, vnode *vp, lwp *l, proc *p)
{
    KASSERT(vrefcnt(vp) > 0);
    char *end = path + length, *at = end - 1;
    *at = '\0';
    vnode *directory = vp;
    // cache_revlookup() returns its directory with a reference; this one makes the vrele() below
    // right in both cases.
    if (vp->v_type == VDIR)
        vref(vp);
    else if (int error = cache_revlookup(vp, &directory, &at, path, false, 0))
        return error == -1 ? ENOENT : error;

    const directories_of own(l->l_proc);
    // For /etc/motd the buffer holds "motd", gets its slash here, and then "/etc" before it.
    // cache_revlookup() has left the byte.
    if (directory != vp && directory != own.root()) /* which brings its own slash */
        *--at = '/';
    const int error =
        getcwd_common(directory, own.root(), &at, path, int(length / 2), GETCWD_CHECK_ACCESS, l);
    vrele(directory);
    if (error)
        return error;

    const emul *emul = p->p_emul;
    // If both processes run under the same emulation, the directory in which that keeps its files
    // is cut off the front.
    if (emul == l->l_proc->p_emul && emul->e_path) {
        const std::size_t prefix = strlen(emul->e_path);
        if (strncmp(at, emul->e_path, prefix) == 0)
            at += prefix;
    }
    // The two ranges may overlap.
    memmove(path, at, end - at);
    return 0;
}
