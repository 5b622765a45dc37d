/*
 * File systems: their types, and what is mounted.
 *
 * A mount lives as long as somebody refers to it (vfs_ref), and stays usable while somebody has
 * it busy (vfs_busy), which keeps unmounting and suspending out. Every vnode refers to its mount.
 *
 * `mountlist_lock` guards the list of mounts, `mnt_vnodelock` the vnodes of one, `mnt_updating`
 * is held while it is mounted, changed or unmounted.
 */
#pragma once

#include "abi/statvfs.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/mutex.h"
#include "lib/container/specificdata.h"
#include "vfs/mount/errand.h"
#include "vfs/vnode/vnode.h"

struct fid;
struct quotactl_args;
struct syncer;
struct transfer_map;
struct vfsops;
struct wapbl;
struct wapbl_ops;
struct wapbl_replay;

/* `mnt_iflag` */
enum : std::uint32_t {
    IMNT_GONE = 0x1,
    IMNT_UNMOUNT = 0x2,
    IMNT_WANTRDWR = 0x4,
    IMNT_WANTRDONLY = 0x8,
    IMNT_NCLOOKUP = 0x20, /* the name cache may answer without asking the file system */
    IMNT_DTYPE = 0x40,    /* directory entries tell the type */
    IMNT_SHRLOOKUP = 0x80,
    IMNT_MPSAFE = 0x100,
    IMNT_CAN_RWTORO = 0x200,
    IMNT_ONWORKLIST = 0x400,
};
inline constexpr char IMNT_BITS[] =
    "\20\1IMNT_GONE\2IMNT_UNMOUNT\3IMNT_WANTRDWR\4IMNT_WANTRDONLY\6IMNT_NCLOOKUP\7IMNT_DTYPE"
    "\10IMNT_SHRLOOKUP\11IMNT_MPSAFE\12IMNT_CAN_RWTORO\13IMNT_ONWORKLIST";

struct mount {
    kmutex *mnt_vnodelock;
    vfsops *mnt_op;
    vnode *mnt_vnodecovered; /* null: the root */
    mount *mnt_lower;
    void *mnt_data; /* the file system's */
    kmutex *mnt_renamelock;
    std::uint32_t mnt_flag WRITES_GUARDED_BY(mnt_updating);
    std::uint32_t mnt_iflag WRITES_GUARDED_BY(mnt_updating);
    int mnt_fs_bshift;  /* of its blocks */
    int mnt_dev_bshift; /* of the device's sectors */
    specificdata_reference mnt_specdataref;
    kmutex *mnt_updating;
    const wapbl_ops *mnt_wapbl_op;
    wapbl *mnt_wapbl; /* the journal, if it has one */
    wapbl_replay *mnt_wapbl_replay;
    std::uint64_t mnt_gen;
    volatile int mnt_refcnt;
    volatile unsigned mnt_forced; /* attempts to unmount it by force that are under way */
    time_t mnt_synclist_slot;     /* the syncer comes in this second of the uptime, or later */
    syncer *mnt_syncer;           /* null: that of the root's disk */
    transfer_map *mnt_transfers;  /* addresses, see uvm_pagermapin(); null: that of all disks */
    errands mnt_errands;
    int mnt_loss; /* an error: data is lost of files that nobody can ask about any more */
    tailq<vnode, &vnode::v_mntvnodes> mnt_vnodelist GUARDED_BY(mnt_vnodelock);
    statvfs mnt_stat;
};

/* `waitfor` of VFS_SYNC() */
enum : int {
    MNT_WAIT = 1,
    MNT_NOWAIT = 2,
    MNT_LAZY = 3,
};

/* Flags of vflush() */
enum : int {
    SKIPSYSTEM = 0x1,
    FORCECLOSE = 0x2, /* also those in use */
    WRITECLOSE = 0x4, /* only files that are written to or have no name */
};

enum : int {
    SUSPEND_SUSPEND = 1,
    SUSPEND_RESUME = 2,
};

extern "C" kmutex vfs_list_lock;

/* Its data, that is: the device of a disk may have its name there. */
inline bool is_on_server(const vnode *vp)
{
    return vp->v_type != VBLK && !(vp->v_mount->mnt_flag & MNT_LOCAL);
}

inline transfer_map *transfer_map_of(const vnode *vp)
{
    return vp->v_type != VBLK ? vp->v_mount->mnt_transfers : nullptr;
}

/* What a type of file systems does. */
struct vfsops {
    const char *vfs_name;
    std::size_t vfs_min_mount_data;
    int (*vfs_mount)(mount *, user_ptr<const char> path, void *data, std::size_t *length);
    int (*vfs_start)(mount *, int flags);
    int (*vfs_unmount)(mount *, int flags);
    int (*vfs_root)(mount *, int lktype, vnode **);
    int (*vfs_quotactl)(mount *, quotactl_args *);
    int (*vfs_statvfs)(mount *, statvfs *);
    int (*vfs_sync)(mount *, int waitfor, kauth_cred *);
    int (*vfs_vget)(mount *, ino_t, int lktype, vnode **);
    int (*vfs_loadvnode)(mount *, vnode *, const void *key, std::size_t length,
                         const void **new_key);
    int (*vfs_newvnode)(mount *, vnode *directory, vnode *, vattr *, kauth_cred *, void *extra,
                        std::size_t *key_length, const void **new_key);
    int (*vfs_fhtovp)(mount *, fid *, int lktype, vnode **);
    int (*vfs_vptofh)(vnode *, fid *, std::size_t *size);
    void (*vfs_init)();
    void (*vfs_reinit)(); /* the number of vnodes has changed; or null */
    void (*vfs_done)();
    int (*vfs_mountroot)(); /* or null */
    int (*vfs_snapshot)(mount *, vnode *, timespec *);
    int (*vfs_extattrctl)(mount *, int command, vnode *, int attrnamespace, const char *name);
    int (*vfs_suspendctl)(mount *, int command);
    int (*vfs_renamelock_enter)(mount *);
    void (*vfs_renamelock_exit)(mount *);
    int (*vfs_fsync)(vnode *, int flags);
    const vnodeopv_desc *const *vfs_opv_descs;

    int vfs_refcount GUARDED_BY(vfs_list_lock); /* mounts and lookups */
    list_link<vfsops> vfs_list GUARDED_BY(vfs_list_lock);
    /*
     * Or null. Before the file system is suspended for a change: what has to be read of the
     * program's memory, so that vfs_mount() finds all in `data`.
     */
    int (*vfs_read_update)(mount *, user_ptr<const char> path, void *data, std::size_t length);
    /* Or null. What vn_unlock_and_settle() waits for. */
    int (*vfs_settle)(mount *, int flags);
};

extern list<vfsops, &vfsops::vfs_list> vfs_list; /* all types, the newest first */

extern "C" {
extern std::uint64_t mountgen; /* of the next mount */
extern mount *dead_rootmount;  /* where vnodes without a file system belong */
extern vnode *rootvnode;

int vfs_attach(vfsops *);               /* EEXIST */
int vfs_detach(vfsops *);               /* EBUSY, ESRCH */
vfsops *vfs_getopsbyname(const char *); /* with a reference; null: there is none */
void vfs_delref(vfsops *);
void vfs_reinit(); /* there may be more vnodes, or fewer, from now on */

mount *vfs_mountalloc(vfsops *, vnode *covered);
int vfs_rootmountalloc(const char *type, const char *device, mount **);
void vfs_getnewfsid(mount *);
void vfs_ref(mount *);
void vfs_rele(mount *);
int vfs_busy(mount *); /* ENOENT: it is being unmounted */
int vfs_trybusy(mount *);
mount *vfs_busy_mount_of(vnode *); /* where the vnode is, and stays until vfs_unbusy() */
void vfs_unbusy(mount *);
int vfs_set_lowermount(mount *, mount *lower); /* ENOENT: it is being unmounted; null: none */
mount *vfs_getvfs(const fsid_t *);             /* with a reference */
std::uint32_t makefstype(const char *);

/* Rid the mount of its vnodes. EBUSY: some are in use. */
int vflush(mount *, vnode *skip, int flags);

/*
 * Of a disk's block or raw device. EBUSY: who writes to it writes to a mounted file system, and the
 * function is told of each, see spec_node_mounted_from(). EINVAL: no disk.
 */
int rawdev_mounted(vnode *, void (*tell)(mount *, void *) = nullptr, void *cookie = nullptr);
int usermount_common_policy(mount *, unsigned long flags); /* EPERM: not for ordinary users */
int set_statvfs_info(const char *on, int onspace, const char *from, int fromspace, const char *type,
                     mount *, lwp *);
void copy_statvfs_info(statvfs *, mount *);

/* The mount's operations. The first one takes the path from the program that mounts. */
int VFS_MOUNT(mount *, user_ptr<const char> path, void *data, std::size_t *length);
int VFS_START(mount *, int flags);
int VFS_UNMOUNT(mount *, int flags);
int VFS_ROOT(mount *, int lktype, vnode **);
int VFS_QUOTACTL(mount *, quotactl_args *);
int VFS_STATVFS(mount *, statvfs *);
int VFS_SYNC(mount *, int waitfor, kauth_cred *);
int VFS_FHTOVP(mount *, fid *, int lktype, vnode **);
int VFS_VPTOFH(vnode *, fid *, std::size_t *size);
int VFS_SNAPSHOT(mount *, vnode *, timespec *);
int VFS_EXTATTRCTL(mount *, int command, vnode *, int attrnamespace, const char *name);
/* Of file systems that have nothing to control. */
int vfs_stdextattrctl(mount *, int, vnode *, int, const char *);
int VFS_SUSPENDCTL(mount *, int command);
}

/* The record of a vnode's mount, for a scope: somebody may unmount it by force meanwhile. */
class mount_record
{
public:
    explicit mount_record(vnode *vp) : mp_(vfs_busy_mount_of(vp))
    {
        vfs_ref(mp_);
        vfs_unbusy(mp_);
    }
    ~mount_record() { vfs_rele(mp_); }
    mount_record(const mount_record &) = delete;
    mount_record &operator=(const mount_record &) = delete;

    operator mount *() const { return mp_; }

private:
    mount *mp_;
};
