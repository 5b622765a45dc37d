/* Calls that mount, change and unmount file systems, and the events that tell of it. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/statvfs_buffer.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/hooks.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vfs_impl.h"
#include <span>
#include <utility>

// Bits, so that events can gather in one word: a watcher that has not yet read a mount and an
// unmount finds 1 | 2 = 3.
enum : long {
    VQ_MOUNT = 1,
    VQ_UNMOUNT = 2,
};

static constinit kmutex fs_klist_lock = {};
static constinit klist fs_klist;

static int filt_fsattach(knote *kn)
{
    mutex_guard guard(fs_klist_lock);
    // With EV_CLEAR the gathered bits are reset once a program has fetched them; without it the
    // note would stay ready after the first event.
    kn->kn_kevent.flags |= EV_CLEAR;
    return klist_insert(&fs_klist, kn);
}

static void filt_fsdetach(knote *kn)
{
    mutex_guard guard(fs_klist_lock);
    klist_remove(&fs_klist, kn);
}

static int filt_fs(knote *kn, long hint)
{
    // A post comes from tell_watchers, which already holds the lock. Other calls come without it
    // and take it below to read the bits.
    if (hint & NOTE_SUBMIT) {
        KASSERT(mutex_owned(&fs_klist_lock));
        kn->kn_kevent.fflags |= hint & ~NOTE_SUBMIT;
        return kn->kn_kevent.fflags != 0;
    }
    mutex_guard guard(fs_klist_lock);
    return kn->kn_kevent.fflags != 0;
}

constinit const filterops fs_filtops = {.f_flags = FILTEROP_MPSAFE,
                                        .f_attach = filt_fsattach,
                                        .f_detach = filt_fsdetach,
                                        .f_event = filt_fs};

void vfs_evfilt_fs_init()
{
    // Has to run before the first watcher attaches or the first mount is told of, as both use the
    // list and its lock.
    klist_init(&fs_klist);
    mutex_init(&fs_klist_lock, MUTEX_DEFAULT, IPL_NONE);
}

static void tell_watchers(long event)
{
    mutex_guard guard(fs_klist_lock);
    if (!fs_klist.empty())
        knote_post(&fs_klist, NOTE_SUBMIT | event);
}

// The index is the number that type_name may get in place of a name. Places 0 and 8 are empty and
// refused there, so a null type pointer gives ENODEV.
constinit const std::array<const char *, 10> mountcompatnames = {
    nullptr, "ffs", "nfs", "mfs", "msdos", "cd9660", "fdesc", "kernfs", nullptr, "afs"};

/* Programs of old give a number. */
static int type_name(user_ptr<const char> type, char (&name)[32])
{
    // A number arrives as an address that cannot be read: 2 makes the copy fail and then selects
    // "nfs". Other failed copies end here too, so a name that does not fit in 32 bytes with its
    // terminator gives ENODEV, its address being far above 9.
    if (copyinstr(type, name, sizeof(name), nullptr) != 0) {
        const vaddr_t index = type.address();
        if (index >= mountcompatnames.size() || !mountcompatnames[index])
            return ENODEV;
        strlcpy(name, mountcompatnames[index], sizeof(name));
    }
    if (strcmp(name, "ufs") == 0)
        strlcpy(name, "ffs", sizeof(name));
    return 0;
}

static int find_type(user_ptr<const char> type, vfsops **vfs)
{
    char name[32];
    if (int error = type_name(type, name))
        return error;
    *vfs = vfs_getopsbyname(name);
    // Loading the module only makes the operations known, hence the second lookup. What is found
    // carries a reference, which sys___mount50 gives up unless a new mount has taken it.
    if (!*vfs && module_autoload(name, MODULE_CLASS_VFS) == 0)
        *vfs = vfs_getopsbyname(name);
    return *vfs ? 0 : ENODEV;
}

static bool is_root(const vnode *vp)
{
    // A path to some file inside would lead to the same mount, so callers use this to insist on
    // its top directory.
    return vp->v_vflag & VV_ROOT;
}

/* How is it mounted? */
static int mount_getargs(lwp *l, vnode *vp, const sys___mount50_args *uap, void *data,
                         std::size_t *length)
{
    const mount_record record(vp);
    mount *mp = record;
    // MNT_GETARGS has to stand alone: combined with MNT_UPDATE, for instance, it gives EINVAL.
    if (*length == 0 || uap->flags & ~int{MNT_GETARGS})
        return EINVAL;
    if (int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_MOUNT,
                                           KAUTH_REQ_SYSTEM_MOUNT_GET, mp, data))
        return error;
    if (!is_root(vp))
        return EINVAL;
    // While it is busy, the mount cannot be unmounted under the query.
    if (vfs_busy(mp))
        return EPERM;
    int error;
    {
        mutex_guard guard(*mp->mnt_updating);
        // The flag turns VFS_MOUNT into a question that fills `data`. It is set and cleared under
        // one hold of the lock, so that no update finds it set.
        mp->mnt_flag |= MNT_GETARGS;
        error = VFS_MOUNT(mp, uap->path, data, length);
        mp->mnt_flag &= ~MNT_OP_FLAGS;
    }
    vfs_unbusy(mp);
    return error ? error : copyout(data, uap->data, *length);
}

/* The attributes that programs add to files begin and end with the mount's option. */
static void change_extattr(mount *mp, bool before, bool wanted)
{
    // Only a change needs work: off to on starts the attributes, on to off stops them. The failure
    // path takes mnt_updating, so the caller must not hold it.
    if (wanted && !before) {
        start_extattr(mp);
    } else if (before && !wanted) {
        const int error = VFS_EXTATTRCTL(mp, EXTATTR_CMD_STOP, nullptr, 0, nullptr);
        // The attributes are still running, so the option is shown as set again. The update that
        // asked for this still succeeds.
        if (error) {
            printf("%s: failed to stop extattr, error = %d", mp->mnt_stat.f_mntonname, error);
            mutex_guard guard(*mp->mnt_updating);
            mp->mnt_flag |= MNT_EXTATTR;
        }
    }
}

/* With the file system suspended. */
static int update_suspended(mount *mp, const sys___mount50_args *uap, void *data,
                            std::size_t *length) REQUIRES(mp->mnt_updating)
{
    constexpr std::uint32_t changed = MNT_OP_FLAGS | MNT_BASIC_FLAGS;
    const std::uint32_t old = mp->mnt_flag, flags = uap->flags;
    // Bits outside the two groups keep their old value, whatever the caller passes.
    mp->mnt_flag = (old & ~changed) | (flags & changed);
    // The exclusive or picks out a real change: writable to read-only sets IMNT_WANTRDONLY, the
    // reverse sets IMNT_WANTRDWR, and equal bits set neither.
    if ((old ^ flags) & MNT_RDONLY)
        mp->mnt_iflag |= flags & MNT_RDONLY ? IMNT_WANTRDONLY : IMNT_WANTRDWR;
    if (mp->mnt_iflag & IMNT_WANTRDONLY)
        mp->mnt_flag &= ~(MNT_RDONLY | MNT_ASYNC); /* not before everything is written */

    int error = VFS_MOUNT(mp, uap->path, data, length);
    // Arguments that the file system refuses may be a request about exports. EJUSTRETURN from the
    // hook means that they are not, and the first error stands.
    if (error && data)
        if (int exported = vfs_hooks_reexport(mp, uap->path, data); exported != EJUSTRETURN)
            error = exported;
    // A failure brings back all the old flags. After success, the bits held back above are set at
    // last.
    if (error)
        mp->mnt_flag = old;
    else if (mp->mnt_iflag & IMNT_WANTRDONLY)
        mp->mnt_flag |= flags & (MNT_RDONLY | MNT_ASYNC);
    mp->mnt_flag &= ~MNT_OP_FLAGS;
    mp->mnt_iflag &= ~(IMNT_WANTRDONLY | IMNT_WANTRDWR);

    // The syncer serves mounts that are neither read-only nor asynchronous. Comparing with
    // IMNT_ONWORKLIST keeps a mount from being added or removed twice, also when the update failed
    // and the old flags are back.
    const bool wants_syncer = !(mp->mnt_flag & (MNT_RDONLY | MNT_ASYNC));
    const bool has_syncer = mp->mnt_iflag & IMNT_ONWORKLIST;
    if (wants_syncer && !has_syncer)
        vfs_syncer_add_to_worklist(mp);
    else if (!wants_syncer && has_syncer)
        vfs_syncer_remove_from_worklist(mp);
    return error;
}

static int mount_update(lwp *l, vnode *vp, const sys___mount50_args *uap, void *data,
                        std::size_t *length)
{
    const mount_record record(vp);
    mount *mp = record;
    const std::uint32_t flags = uap->flags;
    if (!is_root(vp))
        return EINVAL;
    // A mount that is already read-only passes; a writable one needs IMNT_CAN_RWTORO for a reload
    // or a step down to read-only.
    if (flags & (MNT_RELOAD | MNT_RDONLY) && !(mp->mnt_flag & MNT_RDONLY) &&
        !(mp->mnt_iflag & IMNT_CAN_RWTORO))
        return EOPNOTSUPP;
    // A union shows the directory underneath, and a mount that covers nothing has none.
    if (flags & MNT_UNION && !mp->mnt_vnodecovered)
        return EOPNOTSUPP;
    if (int error =
            kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_MOUNT, KAUTH_REQ_SYSTEM_MOUNT_UPDATE,
                                   mp, KAUTH_ARG(flags), data))
        return error;
    // This optional step runs before the suspension, so its error can return at once with nothing
    // to resume.
    if (auto *read_update = mp->mnt_op->vfs_read_update)
        if (int error = read_update(mp, uap->path, data, *length))
            return error;
    // From here on every path has to reach vfs_resume, or writers would wait for good.
    if (int error = vfs_suspend(mp, 0))
        return error;
    // Read before the update, which overwrites the bit.
    const bool had_extattr = mp->mnt_flag & MNT_EXTATTR;
    int error;
    {
        mutex_guard guard(*mp->mnt_updating);
        error = update_suspended(mp, uap, data, length);
    }
    vfs_resume(mp);
    if (error == 0)
        change_extattr(mp, had_extattr, flags & MNT_EXTATTR);
    return error;
}

namespace
{

/* The file system's arguments, in the kernel's memory. */
class mount_data
{
public:
    ~mount_data()
    {
        if (data_)
            kmem_free_array(data_, size_);
    }
    int copy_in(user_ptr<const void> from, std::size_t length)
    {
        // No arguments is a valid case: data() stays null and the file system decides.
        if (!from)
            return 0;
        // The bound keeps a program from choosing how much kernel memory is allocated.
        if (length == 0 || length > 8192)
            return EINVAL;
        // Both members are set before the copy, so the destructor also frees the buffer when
        // copyin fails.
        size_ = length;
        data_ = kmem_alloc_array<char>(length);
        return copyin(from, data_, length);
    }
    void *data() const { return data_; }

private:
    char *data_ = nullptr;
    std::size_t size_ = 0;
};

} // namespace

static int do_sys_mount(lwp *l, const sys___mount50_args *uap, vnode **vpp, vfsops **vfs,
                        register_t *retval)
{
    vnode *vp = *vpp;
    std::size_t length = uap->data_len;
    const bool existing = uap->flags & (MNT_GETARGS | MNT_UPDATE);
    if (!existing)
        if (int error = find_type(uap->type, vfs))
            return error;
    // Callers that give no length get the least that the file system accepts. A query is left at 0
    // and refused.
    if (length == 0 && !(uap->flags & MNT_GETARGS)) {
        constexpr std::size_t old_export_arguments = 112;
        length = (existing ? vp->v_mount->mnt_op : *vfs)->vfs_min_mount_data;
        // An update may carry export arguments instead, so with a minimum of 40 the length becomes
        // 112, while 200 stays 200.
        if (uap->flags & MNT_UPDATE && length < old_export_arguments)
            length = old_export_arguments;
    }
    mount_data data;
    if (int error = data.copy_in(uap->data, length))
        return error;
    if (uap->flags & MNT_GETARGS) {
        const int error = mount_getargs(l, vp, uap, data.data(), &length);
        *retval = length;
        return error;
    }
    if (uap->flags & MNT_UPDATE)
        return mount_update(l, vp, uap, data.data(), &length);
    // The exchange hands over the reference to the operations and leaves null, so that
    // sys___mount50 does not release it again.
    return mount_domount(l, vpp, std::exchange(*vfs, nullptr), uap->path, uap->flags, data.data(),
                         &length);
}

int sys___mount50(lwp *l, const sys___mount50_args *uap, register_t *retval)
{
    vnode *vp;
    vfsops *vfs = nullptr;
    if (int error = namei_simple_user(uap->path, NSM_FOLLOW_TRYEMULROOT, &vp))
        return error;
    const int error = do_sys_mount(l, uap, &vp, &vfs, retval);
    // Any success is told, that of an update or a query too.
    if (error == 0)
        tell_watchers(VQ_MOUNT);
    // Whatever do_sys_mount has not used up is still set here and is given back.
    if (vfs)
        vfs_delref(vfs);
    if (vp)
        vrele(vp);
    return error;
}

static int check_unmount(lwp *l, mount *mp, bool at_root)
{
    if (int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_MOUNT,
                                           KAUTH_REQ_SYSTEM_MOUNT_UNMOUNT, mp))
        return error;
    return mp->mnt_flag & MNT_ROOTFS || !at_root ? EINVAL : 0;
}

/*
 * A mount to which no path leads any more still has its name: its disk may be damaged or gone, or
 * the file system that it is mounted in. It comes with a reference. Null: there is none.
 */
static mount *find_by_name(user_ptr<const char> path)
{
    const path_guard name(path);
    if (name.error())
        return nullptr;
    const statvfs_buffer status;
    mount *found = nullptr;
    mount_walk all;
    while (mount *mp = all.next()) {
        /* Whoever has a root of his own has other names for them, and none for those outside. */
        if (dostatvfs(mp, status, curlwp, MNT_NOWAIT, false) != 0 ||
            strcmp(status->f_mntonname, pathbuf_as_given(name)) != 0)
            continue;
        // Of several mounts with one name, the last in the walk wins; the earlier one loses its
        // reference.
        if (found)
            vfs_rele(found);
        vfs_ref(mp);
        found = mp;
    }
    return found;
}

int sys_unmount(lwp *l, const sys_unmount_args *uap, register_t *)
{
    vnode *vp;
    mount *mp;
    int error = namei_simple_user(uap->path, NSM_NOFOLLOW_TRYEMULROOT, &vp);
    // The lookup's own error is what the caller sees if the name matches no mount either.
    if (error) {
        mp = find_by_name(uap->path);
        if (!mp)
            return error;
        error = check_unmount(l, mp, true);
    } else {
        mp = vfs_busy_mount_of(vp);
        error = check_unmount(l, mp, is_root(vp));
        // The unmount would wait for this hold, and the vnode would keep the file system in use.
        // Both go first; the reference to the mount keeps `mp` valid until vfs_rele.
        fstrans_done(mp);
        vrele(vp);
    }
    if (error == 0)
        error = dounmount_unless_covered(mp, uap->flags, l);
    vfs_rele(mp);
    if (error == 0)
        tell_watchers(VQ_UNMOUNT);
    return error;
}
