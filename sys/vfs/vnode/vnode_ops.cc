/*
 * The operations' descriptors, and the functions that call a file system through them.
 *
 * Operations that change a vnode tell those who watch it, which costs nothing while nobody does.
 * Those that lock one are in vnode_lock.cc.
 */
#include "vfs/vnode/vnode_ops.h"
#include "abi/errno.h"
#include "io/descriptor/event.h"
#include "kern/base/assert.h"
#include "uvm/uio.h"
#include "vfs/vnode/dead.h"
#include "vfs/vnode/vnode_call.h"
#include "vfs/vnode/vnode_impl.h"
#include <span>

// Builds at compile time one descriptor for each operation, and defines the functions through
// which an operation reaches a file system. Each function packs its arguments into a record that
// begins with the descriptor and a vnode, and jumps through the slot of that vnode's vector which
// the descriptor names. Some begin a transaction around the call, since their vnode may come
// unlocked. Those with something to tell post a note afterwards to the watchers in the vnode's
// `v_klist`, under its interlock, and keep what the note needs, such as the old size, from before
// the call.
constexpr vnodeop_desc vop_default_desc = {0, "default", 0, nullptr, -1, -1, -1};

/* Where the vnodes of a record stand. */
static constexpr int first_vnode[] = {offsetof(vop_read_args, a_vp), -1};
// The offsets come from vop_remove_args, but link and rmdir use this list as well, so their
// records must have both vnodes at the same places. In the same way first_vnode, taken from
// vop_read_args, serves every operation that names no list. -1 ends a list.
static constexpr int first_two_vnodes[] = {offsetof(vop_remove_args, a_dvp),
                                           offsetof(vop_remove_args, a_vp), -1};
// The order matters: a vnode's index in this list is the shift of its flags in `rename_consumed`.
static constexpr int rename_vnodes[] = {
    offsetof(vop_rename_args, a_fdvp), offsetof(vop_rename_args, a_fvp),
    offsetof(vop_rename_args, a_tdvp), offsetof(vop_rename_args, a_tvp), -1};

// Starts with -1, "the record has no such member", for all three offsets, and fills in those that
// the record type turns out to have. Being consteval, it costs nothing when the kernel runs.
template <class Arguments>
static consteval vnodeop_desc describe_operation(int slot, const char *name, int flags = 0,
                                                 const int *vnodes = first_vnode)
{
    vnodeop_desc desc = {slot, name, flags, vnodes, -1, -1, -1};
    // The test depends on the template's parameter, so the branch is dropped before offsetof() is
    // looked at. Outside a template a record without the member would not compile.
    if constexpr (requires(Arguments a) { a.a_vpp; })
        desc.vdesc_vpp_offset = offsetof(Arguments, a_vpp);
    if constexpr (requires(Arguments a) { a.a_cred; })
        desc.vdesc_cred_offset = offsetof(Arguments, a_cred);
    if constexpr (requires(Arguments a) { a.a_cnp; })
        desc.vdesc_componentname_offset = offsetof(Arguments, a_cnp);
    // The descriptor has room for one component name. Rename has two, and the one of the source is
    // recorded.
    if constexpr (requires(Arguments a) { a.a_fcnp; })
        desc.vdesc_componentname_offset = offsetof(Arguments, a_fcnp);
    return desc;
}

// Flags are shifted by the vnode's index in the list. Index 1 is `a_vp`: the file system gives up
// the reference and the lock of what is removed, while the directory at index 0 stays with the
// caller, who still gets a note posted to it.
static constexpr int victim_consumed = VDESC_RELEASES << 1 | VDESC_UNLOCKS << 1;
// The factor 0b1111 sets the release flag for the indices 0 to 3, so all four references are given
// up. Only 2 and 3, the target directory and the target, are unlocked as well.
static constexpr int rename_consumed =
    VDESC_RELEASES * 0b1111 | VDESC_UNLOCKS << 2 | VDESC_UNLOCKS << 3;

// Defines the static member `desc` of a record type. OPERATION(13, write) gives
// vop_write_args::desc with slot 13, the name "vop_write", no flags and first_vnode. __VA_OPT__
// adds the comma only if flags follow, so that otherwise the defaults of describe_operation()
// apply.
#define OPERATION(slot, name, ...)                                                                 \
    constexpr vnodeop_desc vop_##name##_args::desc =                                               \
        describe_operation<vop_##name##_args>(slot, "vop_" #name __VA_OPT__(, ) __VA_ARGS__)

// The number is the index into a vnode's vector. A new operation needs a free one here, the same
// place in `vfs_op_descs`, and a larger VNODE_OPS_COUNT.
OPERATION(1, bwrite);
OPERATION(2, parsepath);
OPERATION(3, lookup);
OPERATION(4, create);
OPERATION(5, mknod);
OPERATION(6, open);
OPERATION(7, close);
OPERATION(8, access);
OPERATION(9, accessx);
OPERATION(10, getattr);
OPERATION(11, setattr);
OPERATION(12, read);
OPERATION(13, write);
OPERATION(14, fallocate);
OPERATION(15, fdiscard);
OPERATION(16, ioctl);
OPERATION(17, fcntl);
OPERATION(18, poll);
OPERATION(19, kqfilter);
OPERATION(20, revoke);
OPERATION(21, mmap);
OPERATION(22, fsync);
OPERATION(23, seek);
OPERATION(24, remove, victim_consumed, first_two_vnodes);
// No flags: both vnodes stay with the caller, and VOP_LINK() relies on it when it posts to them
// after the call.
OPERATION(25, link, 0, first_two_vnodes);
OPERATION(26, rename, rename_consumed, rename_vnodes);
OPERATION(27, mkdir);
OPERATION(28, rmdir, victim_consumed, first_two_vnodes);
OPERATION(29, symlink);
OPERATION(30, readdir);
OPERATION(31, readlink);
OPERATION(32, abortop);
OPERATION(33, inactive);
OPERATION(34, reclaim);
// The slot has a name because has_own_lock() reads it from the vector without making a call.
OPERATION(VOP_LOCK_SLOT, lock);
OPERATION(36, unlock);
OPERATION(37, bmap);
OPERATION(38, strategy);
OPERATION(39, print);
OPERATION(40, islocked);
OPERATION(41, pathconf);
OPERATION(42, advlock);
OPERATION(43, whiteout);
OPERATION(44, getpages);
OPERATION(45, putpages);
OPERATION(46, getacl);
OPERATION(47, setacl);
OPERATION(48, aclcheck);
OPERATION(49, closeextattr);
OPERATION(50, getextattr);
OPERATION(51, listextattr);
OPERATION(52, openextattr);
OPERATION(53, deleteextattr);
OPERATION(54, setextattr);
#undef OPERATION

// Indexed by slot, with the default descriptor in slot 0 and a null pointer at the end.
constexpr const vnodeop_desc *const vfs_op_descs[] = {
    &vop_default_desc,           &vop_bwrite_args::desc,
    &vop_parsepath_args::desc,   &vop_lookup_args::desc,
    &vop_create_args::desc,      &vop_mknod_args::desc,
    &vop_open_args::desc,        &vop_close_args::desc,
    &vop_access_args::desc,      &vop_accessx_args::desc,
    &vop_getattr_args::desc,     &vop_setattr_args::desc,
    &vop_read_args::desc,        &vop_write_args::desc,
    &vop_fallocate_args::desc,   &vop_fdiscard_args::desc,
    &vop_ioctl_args::desc,       &vop_fcntl_args::desc,
    &vop_poll_args::desc,        &vop_kqfilter_args::desc,
    &vop_revoke_args::desc,      &vop_mmap_args::desc,
    &vop_fsync_args::desc,       &vop_seek_args::desc,
    &vop_remove_args::desc,      &vop_link_args::desc,
    &vop_rename_args::desc,      &vop_mkdir_args::desc,
    &vop_rmdir_args::desc,       &vop_symlink_args::desc,
    &vop_readdir_args::desc,     &vop_readlink_args::desc,
    &vop_abortop_args::desc,     &vop_inactive_args::desc,
    &vop_reclaim_args::desc,     &vop_lock_args::desc,
    &vop_unlock_args::desc,      &vop_bmap_args::desc,
    &vop_strategy_args::desc,    &vop_print_args::desc,
    &vop_islocked_args::desc,    &vop_pathconf_args::desc,
    &vop_advlock_args::desc,     &vop_whiteout_args::desc,
    &vop_getpages_args::desc,    &vop_putpages_args::desc,
    &vop_getacl_args::desc,      &vop_setacl_args::desc,
    &vop_aclcheck_args::desc,    &vop_closeextattr_args::desc,
    &vop_getextattr_args::desc,  &vop_listextattr_args::desc,
    &vop_openextattr_args::desc, &vop_deleteextattr_args::desc,
    &vop_setextattr_args::desc,  nullptr,
};
// One more than the operations, for the null pointer at the end.
static_assert(std::size(vfs_op_descs) == VNODE_OPS_COUNT + 1);
// The size alone would not show two entries in the wrong order. If read and write changed places,
// index 12 would hold a descriptor with offset 13, and the build would stop here.
static_assert([] {
    for (int slot = 0; slot < VNODE_OPS_COUNT; slot++)
        if (vfs_op_descs[slot]->vdesc_offset != slot)
            return false;
    return true;
}());

/* For operations that may come with an unlocked vnode. */
template <class Arguments, class... Rest>
static int call_in_transaction(vnode *vp, Rest... rest)
{
    // Kept for the end, because the vnode may not be looked at again after the call: a rename
    // gives up the reference to the very vnode whose mount this is.
    mount *mp;
    // The function always returns 0, so start_transaction() cannot fail here and its result is not
    // needed. It only repeats while the vnode changes its mount.
    start_transaction(vp, &mp, [](mount *it) {
        fstrans_start(it);
        return 0;
    });
    const int error = call<Arguments>(vp, rest...);
    fstrans_done(mp);
    return error;
}

// True if somebody wants at least one of the notes in `hint`. Without the interlock the answer may
// be out of date at once, and serves only to skip work.
static inline bool is_watched(const vnode *vp, std::uint32_t hint)
{
    return (vp->v_klist->vk_interest & hint) != 0;
}

// Looks twice. The first look takes no lock, so a vnode that nobody watches costs one load and a
// test.
static inline void post(vnode *vp, std::uint32_t hint)
{
    if (!is_watched(vp, hint))
        return;
    mutex_guard guard(*vp->v_interlock);
    // The last watcher may have gone while this thread waited for the interlock.
    if (is_watched(vp, hint))
        knote_post(&vp->v_klist->vk_klist, hint);
}

// For callers in other files, as post() is static.
void vn_knote_post(vnode *vp, std::uint32_t hint)
{
    post(vp, hint);
}

/* Of every vnode that a file system hands out. */
static inline void check_sizes(vnode **vpp)
{
    // A file system has to set both sizes before it hands out a vnode. size_before() insists on
    // the first of them later.
    KASSERT((*vpp)->v_size != VSIZENOTSET && (*vpp)->v_writesize != VSIZENOTSET);
}

// What create, mknod, mkdir and symlink have in common. The note goes to the directory, not to the
// new vnode. After an error `*vpp` is not touched, as it need not hold a vnode.
template <class Arguments, class... Rest>
static inline int make_entry(std::uint32_t hint, vnode *dvp, vnode **vpp, Rest... rest)
{
    const int error = call<Arguments>(dvp, vpp, rest...);
    if (error == 0) {
        check_sizes(vpp);
        post(dvp, hint);
    }
    return error;
}

/* For the notes that say whether a file has grown. */
static std::uint64_t size_before(vnode *vp)
{
    // Held for the reading only: the guard ends with this function, so the file system is called
    // without the interlock.
    mutex_guard guard(*vp->v_interlock);
    KASSERT(vp->v_size != VSIZENOTSET);
    return vp->v_size;
}

int VOP_LOOKUP(vnode *dvp, vnode **vpp, componentname *cnp)
{
    // After an error, as for a name that is not there, `*vpp` is left unchecked.
    const int error = call<vop_lookup_args>(dvp, vpp, cnp);
    if (error == 0)
        check_sizes(vpp);
    return error;
}

int VOP_CREATE(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap)
{
    return make_entry<vop_create_args>(NOTE_WRITE, dvp, vpp, cnp, vap);
}

int VOP_MKNOD(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap)
{
    return make_entry<vop_mknod_args>(NOTE_WRITE, dvp, vpp, cnp, vap);
}

int VOP_MKDIR(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap)
{
    // The new directory's ".." is one more link to its parent, hence NOTE_LINK for the parent too.
    return make_entry<vop_mkdir_args>(NOTE_WRITE | NOTE_LINK, dvp, vpp, cnp, vap);
}

int VOP_SYMLINK(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap, const char *target)
{
    return make_entry<vop_symlink_args>(NOTE_WRITE, dvp, vpp, cnp, vap, target);
}

int VOP_OPEN(vnode *vp, int mode, kauth_cred *cred)
{
    const int error = call<vop_open_args>(vp, mode, cred);
    if (error == 0)
        post(vp, NOTE_OPEN);
    return error;
}

int VOP_CLOSE(vnode *vp, int fflag, kauth_cred *cred)
{
    const int error = call<vop_close_args>(vp, fflag, cred);
    // This look is without the lock, and lets the common case go without taking it.
    if (error != 0 || !is_watched(vp, NOTE_CLOSE | NOTE_CLOSE_WRITE))
        return error;
    // post() would not do: the vector has to be compared under the same hold of the interlock in
    // which the note is posted. Just one of the two notes goes out, NOTE_CLOSE_WRITE if the file
    // was open for writing and NOTE_CLOSE if not.
    mutex_guard guard(*vp->v_interlock);
    /* Whoever revoked it meanwhile has told the watchers, and taken their list. */
    if (vp->v_op != dead_vnodeop_p)
        knote_post(&vp->v_klist->vk_klist, fflag & FWRITE ? NOTE_CLOSE_WRITE : NOTE_CLOSE);
    return 0;
}

int VOP_SETATTR(vnode *vp, vattr *vap, kauth_cred *cred)
{
    // The old size, and the interlock needed to read it, matter only to watchers.
    if (!is_watched(vp, NOTE_ATTRIB | NOTE_EXTEND))
        return call<vop_setattr_args>(vp, vap, cred);
    // VNOVAL means that the size is to stay, and then the old one is not asked for. Going from 100
    // bytes to 300 gives NOTE_ATTRIB and NOTE_EXTEND; from 300 to 100, or to the same size,
    // NOTE_ATTRIB alone.
    const bool resize = vap->va_size != std::uint64_t(VNOVAL);
    const std::uint64_t old_size = resize ? size_before(vp) : 0;
    const int error = call<vop_setattr_args>(vp, vap, cred);
    if (error == 0)
        post(vp,
             NOTE_ATTRIB | (resize && vap->va_size > old_size ? std::uint32_t{NOTE_EXTEND} : 0));
    return error;
}

int VOP_READ(vnode *vp, uio *uio, int ioflag, kauth_cred *cred)
{
    const int error = call<vop_read_args>(vp, uio, ioflag, cred);
    // Also when nothing was left to read: success counts, not the number of bytes.
    if (error == 0)
        post(vp, NOTE_READ);
    return error;
}

int VOP_WRITE(vnode *vp, uio *uio, int ioflag, kauth_cred *cred)
{
    if (!is_watched(vp, NOTE_WRITE | NOTE_EXTEND))
        return call<vop_write_args>(vp, uio, ioflag, cred);
    // The file system counts `uio_resid` down as it copies, so both this and the old size must be
    // noted before the call. Writing 50 bytes at offset 80 of a file of 100 leaves 0 and offset
    // 130, which is past 100: NOTE_WRITE and NOTE_EXTEND. If it fails after 10 bytes, 40 are left
    // and the offset is 90: NOTE_WRITE alone, and the error is still returned.
    const std::size_t wanted = uio->uio_resid;
    const std::uint64_t old_size = size_before(vp);
    const int error = call<vop_write_args>(vp, uio, ioflag, cred);
    /* Also after an error: what was written before it is there. */
    if (uio->uio_resid < wanted)
        post(vp, NOTE_WRITE |
                     (std::uint64_t(uio->uio_offset) > old_size ? std::uint32_t{NOTE_EXTEND} : 0));
    return error;
}

int VOP_SETACL(vnode *vp, int type, acl *aclp, kauth_cred *cred)
{
    const int error = call<vop_setacl_args>(vp, type, aclp, cred);
    if (error == 0)
        post(vp, NOTE_ATTRIB);
    return error;
}

int VOP_LINK(vnode *dvp, vnode *vp, componentname *cnp)
{
    const int error = call<vop_link_args>(dvp, vp, cnp);
    if (error == 0) {
        post(dvp, NOTE_WRITE);
        post(vp, NOTE_LINK);
    }
    return error;
}

namespace
{

/* Keeps a file that is being removed in memory while somebody watches it. */
class watched_victim
{
public:
    // Whether there is a watcher is settled here, before the file system is called. With none, the
    // pointer is null and the other members do nothing. The hold is needed because the call gives
    // up the caller's reference, and the note can be posted only after it.
    explicit watched_victim(vnode *vp) : vp_(is_watched(vp, NOTE_DELETE | NOTE_LINK) ? vp : nullptr)
    {
        if (vp_)
            vhold(vp_);
    }
    // Runs when the operation returns, thus after tell() and also after an error.
    ~watched_victim()
    {
        if (vp_)
            holdrele(vp_);
    }
    void tell(std::uint32_t hint)
    {
        if (!vp_)
            return;
        // Unlike post(), this does not look at the interest again; the list is gone through as it
        // is now.
        mutex_guard guard(*vp_->v_interlock);
        knote_post(&vp_->v_klist->vk_klist, hint);
    }

private:
    vnode *vp_;
};

} // namespace

int VOP_REMOVE(vnode *dvp, vnode *vp, componentname *cnp)
{
    watched_victim victim(vp);
    // Built by hand, not by call(), whose record is gone when it returns: the file system leaves
    // the number of remaining links in `a_nlink`.
    vop_remove_args record = {&vop_remove_args::desc, dvp, vp, cnp, 0};
    const int error = dvp->v_op[vop_remove_args::desc.vdesc_offset](&record);
    if (error == 0) {
        post(dvp, NOTE_WRITE);
        // A file with two names has one left and gives NOTE_LINK; with its last name gone it gives
        // NOTE_DELETE. The record starts with 0, so a file system that does not set the number
        // counts as having deleted the file.
        victim.tell(record.a_nlink > 0 ? NOTE_LINK : NOTE_DELETE);
    }
    return error;
}

int VOP_RMDIR(vnode *dvp, vnode *vp, componentname *cnp)
{
    watched_victim victim(vp);
    const int error = call<vop_rmdir_args>(dvp, vp, cnp);
    if (error == 0) {
        // The counterpart of VOP_MKDIR(): with the ".." of the removed directory its parent loses
        // a link.
        post(dvp, NOTE_WRITE | NOTE_LINK);
        victim.tell(NOTE_DELETE);
    }
    return error;
}

/*
 * What is in a block device's buffers has nothing to do with the file system that its node lies on.
 * Whoever takes the device away suspends that one, and waits for the device's own volume.
 */
int VOP_BWRITE(vnode *vp, buf *bp)
{
    if (vp->v_type == VBLK)
        return call<vop_bwrite_args>(vp, bp);
    return call_in_transaction<vop_bwrite_args>(vp, bp);
}

/* Operations that only pass on what they are given. */
int VOP_PARSEPATH(vnode *dvp, const char *name, std::size_t *retval)
{
    return call<vop_parsepath_args>(dvp, name, retval);
}
int VOP_ACCESS(vnode *vp, int accmode, kauth_cred *cred)
{
    // call() begins no transaction. A caller who has locked the vnode is inside one already, which
    // VOP_LOCK() or vn_lock() began.
    return call<vop_access_args>(vp, accmode, cred);
}
int VOP_ACCESSX(vnode *vp, int accmode, kauth_cred *cred)
{
    return call<vop_accessx_args>(vp, accmode, cred);
}
int VOP_GETATTR(vnode *vp, vattr *vap, kauth_cred *cred)
{
    return call<vop_getattr_args>(vp, vap, cred);
}
int VOP_FALLOCATE(vnode *vp, off_t pos, off_t len)
{
    return call<vop_fallocate_args>(vp, pos, len);
}
int VOP_FDISCARD(vnode *vp, off_t pos, off_t len)
{
    return call<vop_fdiscard_args>(vp, pos, len);
}
/* A FIFO's pipe goes when the file is revoked. A device is kept otherwise, and may take long. */
int VOP_IOCTL(vnode *vp, unsigned long command, void *data, int fflag, kauth_cred *cred)
{
    if (vp->v_type == VFIFO)
        return call_in_transaction<vop_ioctl_args>(vp, command, data, fflag, cred);
    // No transaction here, or a device that takes long would hold up whoever wants to suspend the
    // file system its node lies on.
    return call<vop_ioctl_args>(vp, command, data, fflag, cred);
}
int VOP_FCNTL(vnode *vp, unsigned long command, void *data, int fflag, kauth_cred *cred)
{
    return call<vop_fcntl_args>(vp, command, data, fflag, cred);
}
int VOP_POLL(vnode *vp, int events)
{
    // The vnode may be unlocked, and then there is no transaction that came with a lock.
    return call_in_transaction<vop_poll_args>(vp, events);
}
int VOP_KQFILTER(vnode *vp, knote *kn)
{
    return call_in_transaction<vop_kqfilter_args>(vp, kn);
}
int VOP_REVOKE(vnode *vp, int flags)
{
    return call<vop_revoke_args>(vp, flags);
}
int VOP_MMAP(vnode *vp, int prot, kauth_cred *cred)
{
    return call_in_transaction<vop_mmap_args>(vp, prot, cred);
}
int VOP_FSYNC(vnode *vp, kauth_cred *cred, int flags, off_t offlo, off_t offhi)
{
    return call<vop_fsync_args>(vp, cred, flags, offlo, offhi);
}
int VOP_SEEK(vnode *vp, off_t oldoff, off_t newoff, kauth_cred *cred)
{
    return call_in_transaction<vop_seek_args>(vp, oldoff, newoff, cred);
}
int VOP_RENAME(vnode *fdvp, vnode *fvp, componentname *fcnp, vnode *tdvp, vnode *tvp,
               componentname *tcnp)
{
    // The source directory comes first, so its vector is used and its mount has the transaction.
    // No note is posted here: when the call returns, the references to all four vnodes have been
    // given up, see `rename_consumed`.
    return call_in_transaction<vop_rename_args>(fdvp, fvp, fcnp, tdvp, tvp, tcnp);
}
int VOP_READDIR(vnode *vp, uio *uio, kauth_cred *cred, int *eofflag, off_t **cookies, int *ncookies)
{
    return call<vop_readdir_args>(vp, uio, cred, eofflag, cookies, ncookies);
}
int VOP_READLINK(vnode *vp, uio *uio, kauth_cred *cred)
{
    return call<vop_readlink_args>(vp, uio, cred);
}
int VOP_ABORTOP(vnode *dvp, componentname *cnp)
{
    return call_in_transaction<vop_abortop_args>(dvp, cnp);
}
int VOP_INACTIVE(vnode *vp, bool *recycle)
{
    return call<vop_inactive_args>(vp, recycle);
}
int VOP_RECLAIM(vnode *vp)
{
    return call<vop_reclaim_args>(vp);
}
int VOP_BMAP(vnode *vp, daddr_t bn, vnode **vpp, daddr_t *bnp, int *runp)
{
    return call_in_transaction<vop_bmap_args>(vp, bn, vpp, bnp, runp);
}
int VOP_STRATEGY(vnode *vp, buf *bp)
{
    return call<vop_strategy_args>(vp, bp);
}
int VOP_PRINT(vnode *vp)
{
    return call_in_transaction<vop_print_args>(vp);
}
int VOP_PATHCONF(vnode *vp, int name, register_t *retval)
{
    return call<vop_pathconf_args>(vp, name, retval);
}
int VOP_ADVLOCK(vnode *vp, void *id, int op, flock *fl, int flags)
{
    return call<vop_advlock_args>(vp, id, op, fl, flags);
}
int VOP_WHITEOUT(vnode *dvp, componentname *cnp, int flags)
{
    return call<vop_whiteout_args>(dvp, cnp, flags);
}
int VOP_GETPAGES(vnode *vp, off_t offset, vm_page **m, int *count, int centeridx, int access_type,
                 int advice, int flags)
{
    return call<vop_getpages_args>(vp, offset, m, count, centeridx, access_type, advice, flags);
}
/* The file system releases the lock of the pages. */
int VOP_PUTPAGES(vnode *vp, off_t offlo, off_t offhi, int flags) UNCHECKED_LOCKS
{
    return call<vop_putpages_args>(vp, offlo, offhi, flags);
}
int VOP_GETACL(vnode *vp, int type, acl *aclp, kauth_cred *cred)
{
    // Begins its own transaction, which VOP_SETACL() does not.
    return call_in_transaction<vop_getacl_args>(vp, type, aclp, cred);
}
int VOP_ACLCHECK(vnode *vp, int type, acl *aclp, kauth_cred *cred)
{
    return call_in_transaction<vop_aclcheck_args>(vp, type, aclp, cred);
}
int VOP_CLOSEEXTATTR(vnode *vp, int commit, kauth_cred *cred)
{
    return call<vop_closeextattr_args>(vp, commit, cred);
}
int VOP_GETEXTATTR(vnode *vp, int attrnamespace, const char *name, uio *uio, std::size_t *size,
                   kauth_cred *cred)
{
    return call<vop_getextattr_args>(vp, attrnamespace, name, uio, size, cred);
}
int VOP_LISTEXTATTR(vnode *vp, int attrnamespace, uio *uio, std::size_t *size, int flag,
                    kauth_cred *cred)
{
    return call<vop_listextattr_args>(vp, attrnamespace, uio, size, flag, cred);
}
int VOP_OPENEXTATTR(vnode *vp, kauth_cred *cred)
{
    return call<vop_openextattr_args>(vp, cred);
}
int VOP_DELETEEXTATTR(vnode *vp, int attrnamespace, const char *name, kauth_cred *cred)
{
    return call<vop_deleteextattr_args>(vp, attrnamespace, name, cred);
}
int VOP_SETEXTATTR(vnode *vp, int attrnamespace, const char *name, uio *uio, kauth_cred *cred)
{
    return call<vop_setextattr_args>(vp, attrnamespace, name, uio, cred);
}

// Fits any slot of a vector, because it takes the record as an untyped pointer and never looks
// into it.
int vn_default_error(void *)
{
    // As this is an error, the functions above post no note. VOP_WRITE(), which goes by
    // `uio_resid`, finds it unchanged and posts none either.
    return EOPNOTSUPP;
}
