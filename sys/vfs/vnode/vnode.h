/*
 * Vnodes: files, directories and devices as the kernel holds them.
 *
 * There is one for each file that is in use or was lately. Whoever uses a vnode holds a
 * reference (vref, vrele); pages and buffers hold it more weakly (vhold, holdrele), so that it
 * can lose its file but not its memory. With the last reference the file system is told
 * (VOP_INACTIVE); the vnode stays in the cache until its memory is wanted (VOP_RECLAIM).
 *
 * Locks: vn_lock() keeps the file as it is and may sleep long; `v_interlock` guards the counts
 * and flags here and is held for moments. Order: the vnode's lock, the lock of its pages
 * (`v_uobj.vmobjlock`), `v_interlock`. Directories are locked before what they contain.
 */
#pragma once

#include "abi/fcntl.h"
#include "io/descriptor/event.h"
#include "io/descriptor/open_flags.h"
#include "kern/sync/condvar.h"
#include "uvm/object/object.h"
#include "uvm/pager/buf.h"
#include "vfs/vnode/vattr.h"
#include "vfs/vnode/vnode_ops.h"

enum uio_rw : int;
enum uio_seg : int;
struct device;
struct kauth_cred;
struct kinfo_file;
struct lwp;
struct mount;
struct pathbuf;
struct specnode;
struct uvm_ractx;

/* Which file system made it. */
enum vtagtype : int {
    VT_NON = 0,
    VT_UFS = 1,
    VT_NFS = 2,
    VT_MFS = 3,
    VT_VFS = 21,
};

/* `v_iflag`, under the interlock; the mapping bits under the lock of the pages, too. */
enum : int {
    VI_TEXT = 0x100,    /* a program that runs */
    VI_EXECMAP = 0x200, /* has executable mappings */
    VI_WRMAP = 0x400,   /* has writable shared mappings */
    VI_PAGES = 0x800,   /* has resident pages */
    VI_SWAP = 0x1000,   /* pages of programs are written there */
    VI_ONWORKLST = 0x4000,
    VI_DEADCHECK = 0x8000, /* whoever brings pages in looks whether it is dead */
};

enum : int {
    VV_ROOT = 0x1, /* of its file system */
    VV_SYSTEM = 0x2,
    VV_ISTTY = 0x4,
    VV_MAPPED = 0x8,
    VV_MPSAFE = 0x10,
};
/* Of these two and `v_uflag`, which share no bit. */
inline constexpr char VNODE_BITS[] =
    "\20\1ROOT\2SYSTEM\3ISTTY\4MAPPED\5MPSAFE\11TEXT\12EXECMAP\13WRMAP\14PAGES\15SWAP"
    "\17ONWORKLST\20DEADCHECK\31DIROP";

inline constexpr off_t VSIZENOTSET = -1;

/* `v_usecount` without the marks that it has beside the number. */
inline constexpr unsigned VUSECOUNT_MASK = 0x3fffffff;

struct vnode_klist {
    klist vk_klist;
    std::uint32_t vk_interest; /* all that any of the notes wants to know */
};

/* Lists of buffers, which vnodes have one of clean and one of dirty ones. */
using buflists = list<buf, &buf::b_vnlink>;

struct vnode {
    uvm_object v_uobj;
    off_t v_size;      /* as the file system says; VSIZENOTSET: not yet */
    off_t v_writesize; /* with what is being written */
    kcondvar v_cv;
    int v_iflag WRITES_GUARDED_BY(v_interlock);
    int v_uflag;
    volatile unsigned v_usecount;                   /* see vrefcnt() */
    int v_numoutput WRITES_GUARDED_BY(v_interlock); /* writes on their way */
    int v_writecount GUARDED_BY(v_interlock);       /* opens for writing */
    int v_holdcnt GUARDED_BY(v_interlock);
    buflists v_cleanblkhd GUARDED_BY(bufcache_lock);
    buflists v_dirtyblkhd GUARDED_BY(bufcache_lock);
    int v_vflag;
    kmutex *v_interlock; /* may be shared with another vnode */
    mount *v_mount;
    tailq_link<vnode> v_mntvnodes;
    vnodeop_t *v_op;
    union {
        mount *v_mountedhere; /* VDIR */
        void *v_socket;       /* VSOCK */
        specnode *v_specnode; /* VBLK, VCHR */
        void *v_fifoinfo;     /* VFIFO */
        uvm_ractx *v_ractx;   /* VREG: how it is read, for reading ahead */
    };
    vtype v_type;
    vtagtype v_tag;
    void *v_data; /* the file system's */
    vnode_klist *v_klist;
};

/* Flags of locks. */
enum : int {
    LK_NONE = 0,
    LK_SHARED = 0x1,
    LK_EXCLUSIVE = 0x2,
    LK_UPGRADE = 0x10,
    LK_DOWNGRADE = 0x20,
    LK_NOWAIT = 0x100, /* EBUSY instead */
    LK_RETRY = 0x200,  /* also when the vnode is dying */
    LK_CATCH = 0x400,  /* EINTR: a signal or a stop has ended the wait for a server's file */
};

/* Flags of VOP_ADVLOCK(). */
enum : int {
    F_WAIT = 0x10,
    F_FLOCK = 0x20, /* the whole file, for an open file */
    F_POSIX = 0x40, /* a part of it, for a process */
};

/* Flags of reads and writes; the file's advice stands in the two lowest bits. */
enum : int {
    IO_ADV_MASK = 0x3,
    IO_UNIT = 0x10, /* all or nothing */
    IO_APPEND = 0x20,
    IO_NODELOCKED = 0x80, /* the caller has the vnode locked */
    IO_NDELAY = 0x100,    /* do not wait for data */
    IO_DSYNC = 0x200,
    IO_SYNC = 0x240,
    IO_ALTSEMANTICS = 0x400,
    IO_DIRECT = 0x2000,
    IO_EXT = 0x1000,           /* extended attributes, too */
    IO_JOURNALLOCKED = 0x4000, /* inside a transaction of the journal */
    IO_NOLOG = 0x8000,         /* like FSYNC_NOLOG, with IO_SYNC or IO_DSYNC */
};

/* What VOP_ACCESS() is asked for. */
enum : int {
    VEXEC = 0x40, /* or search a directory */
    VWRITE = 0x80,
    VREAD = 0x100,
    VADMIN = 0x1000,  /* what only the owner may do */
    VAPPEND = 0x4000, /* only together with VWRITE */

    /* The finer rights of VOP_ACCESSX(). */
    VEXPLICIT_DENY = 0x8000, /* is it forbidden, rather than not allowed? */
    VREAD_NAMED_ATTRS = 0x10000,
    VWRITE_NAMED_ATTRS = 0x20000,
    VDELETE_CHILD = 0x40000,
    VREAD_ATTRIBUTES = 0x80000,
    VWRITE_ATTRIBUTES = 0x100000,
    VDELETE = 0x200000,
    VREAD_ACL = 0x400000,
    VWRITE_ACL = 0x800000,
    VWRITE_OWNER = 0x1000000,
    VSYNCHRONIZE = 0x2000000,
};

/* Flags of VOP_FSYNC(). */
enum : int {
    FSYNC_WAIT = 0x1,
    FSYNC_DATAONLY = 0x2,
    FSYNC_RECLAIM = 0x4,
    FSYNC_LAZY = 0x8,
    FSYNC_NOLOG = 0x10,   /* leave the journal and the disk's cache to the caller */
    FSYNC_NOPAGES = 0x20, /* vn_write_pages() has written them */
    FSYNC_CACHE = 0x100,
};

enum : int { REVOKEALL = 0x1 };
enum : int { VDEAD_NOWAIT = 0x1 };

/* One transfer between a file and memory, with the rights of `cred`. */
struct vn_transfer {
    uio_rw rw;
    vnode *vp;
    void *base;
    std::size_t length;
    off_t offset;
    uio_seg segment; /* whose memory */
    int flags;
    kauth_cred *cred;
};

/* Without the lock: the answer may be old by the time it is used. */
inline bool has_dirty_blocks(const vnode *vp) UNCHECKED_LOCKS
{
    return !vp->v_dirtyblkhd.empty();
}
inline bool has_blocks(const vnode *vp) UNCHECKED_LOCKS
{
    return has_dirty_blocks(vp) || !vp->v_cleanblkhd.empty();
}

extern "C" {
extern int desiredvnodes; /* that may be in memory */

/* References. vref() wants that the caller has one already. */
void vref(vnode *);
void vrele(vnode *);       /* the vnode is unlocked; may sleep */
void vrele_async(vnode *); /* does not */
void vput(vnode *);        /* unlocks and releases */
inline unsigned vrefcnt(const vnode *vp)
{
    return vp->v_usecount & VUSECOUNT_MASK;
}
void vhold(vnode *);
void vholdl(vnode *vp) REQUIRES(vp->v_interlock); /* like the other ones that end with l */
void holdrele(vnode *);
void holdrelel(vnode *vp) REQUIRES(vp->v_interlock);

/* The vnode of a file, by what its file system calls it: that one, or loaded. With a reference. */
int vcache_get(mount *, const void *key, std::size_t key_length, vnode **);
int vcache_new(mount *, vnode *directory, vattr *, kauth_cred *, void *extra, vnode **);
int vcache_tryvget(vnode *);                          /* EBUSY: it is not in a state to be used */
int vcache_vget(vnode *vp) RELEASES(vp->v_interlock); /* ENOENT: it is dead */
int vcache_rekey_enter(mount *, vnode *, const void *old_key, std::size_t, const void *new_key,
                       std::size_t);
void vcache_rekey_exit(mount *, vnode *, const void *old_key, std::size_t, const void *new_key,
                       std::size_t);
void vcache_make_anon(vnode *);

/* Take the file away from a vnode that others may still hold. */
bool vrecycle(vnode *);
void vgone(vnode *);
int vrevoke(vnode *); /* EBUSY: others wait for the server of the file */
int vdead_check(vnode *vp, int flags) LETS_GO(vp->v_interlock); /* 0, ENOENT, EBUSY */
bool vn_is_revoked(const vnode *);
void vshareilock(vnode *, vnode *from);
void vshareklist(vnode *, vnode *from);

/* 0, or ENOENT for a dead vnode unless LK_RETRY. */
int vn_lock(vnode *, int flags);

/* Opens what a path names. Locked and referenced; vn_close() takes an unlocked one. */
int vn_open(vnode *directory, pathbuf *, int nameflags, int openflags, int mode, vnode **,
            bool *domove, int *fd);
int vn_close(vnode *, int openflags, kauth_cred *);
int vn_open_found(vnode *, int openflags, bool created, kauth_cred *); /* with the vnode locked */
int vn_openchk(vnode *, kauth_cred *, int openflags);
int vn_empty(vnode *, kauth_cred *);
int vn_writechk(vnode *);
int vn_marktext(vnode *); /* the file is run as a program. ETXTBSY: it is open for writing */
void vn_markexec(vnode *);
int vn_stat(vnode *, struct stat *);

/* Without a place for what is left over, a short transfer is an error. */
int vn_rdwr(const vn_transfer &, std::size_t *rest, lwp *);

int vn_bdev_open(dev_t, vnode **, lwp *);
int vn_bdev_openpath(pathbuf *, vnode **, lwp *);
int bdevvp(dev_t, vnode **); /* a vnode for a device that no node names */
int cdevvp(dev_t, vnode **);
/* A driver gives up these minor numbers: revokes their vnodes, and waits for closes under way. */
void vdevgone(int major, int first, int last, vtype);
int vn_fifo_bypass(void *arguments);

int vn_knote_attach(vnode *, knote *); /* like klist_insert() */
void vn_knote_detach(vnode *, knote *);
void vn_knote_post(vnode *, std::uint32_t hint);

/* What a listing of open files says about it; without `expose`, hashes for addresses. */
void vn_describe(const vnode *, bool expose, kinfo_file *);

/* A disk's whole-disk partition, opened for reading and locked. Null: it cannot be. */
vnode *opendisk(device *);

/* Forget all buffers and pages, with V_SAVE only after writing them; or those from a block on. */
enum : int { V_SAVE = 0x1 };
int vinvalbuf(vnode *, int flags, kauth_cred *, lwp *, bool catch_signals, int timeout);
int vtruncbuf(vnode *, daddr_t from, bool catch_signals, int timeout);
/* With several tries, after which nothing is left. An error: of what there was, some is lost. */
int vflush_and_forget(vnode *);
/* All blocks, and the pages of a part of the file or of all of it. FSYNC_WAIT, FSYNC_NOPAGES. */
int vflushbuf(vnode *, int flags, off_t from = 0, off_t to = 0);
void vn_wait_for_blocks(vnode *); /* that are on their way to the disk */
/*
 * What stands now in a part of a local file, or in all of it, is on the disk then. The file is not
 * locked, so that others go on to use it: what they write meanwhile may be left. It need only be
 * held, and is taken for an unused one where its file system is to be unmounted. FSYNC_LAZY: nobody
 * is in a hurry.
 */
int vn_write_pages(vnode *, int flags, off_t from = 0, off_t to = 0);
/* The pages, and what describes the file: VOP_FSYNC() for those who have not locked it, and waits.
 */
int vn_fsync(vnode *, kauth_cred *, int flags, off_t from = 0, off_t to = 0);
/*
 * After VOP_FSYNC() with FSYNC_NOLOG or VOP_WRITE() with IO_NOLOG: what they wrote outlives a power
 * cut once this returns. Others have the file meanwhile. The flags are those of VOP_FSYNC().
 */
int vn_unlock_and_settle(vnode *, int flags);
void bgetvp(vnode *vp, buf *) REQUIRES(bufcache_lock, vp->v_interlock); /* it has the buffer */
void brelvp(buf *bp) REQUIRES(bufcache_lock, bp->b_objlock);
void reassignbuf(buf *bp, vnode *) REQUIRES(bufcache_lock, bp->b_objlock);
}
