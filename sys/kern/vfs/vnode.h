/* Vnodes: files, directories and devices as the kernel holds them. */
#pragma once

#include "abi/fcntl.h"
#include "kern/descriptor/open_flags.h"

enum uio_rw : int;
enum uio_seg : int;
struct device;
struct kauth_cred;
struct kinfo_file;
struct lwp;
struct vnode;

enum : int {
    LK_EXCLUSIVE = 0x2,
    LK_RETRY = 0x200, /* also when the vnode is dying */
};

/* Flags of VOP_ADVLOCK(). */
enum : int {
    F_WAIT = 0x10,
    F_FLOCK = 0x20, /* the whole file, for an open file */
    F_POSIX = 0x40, /* a part of it, for a process */
};

/* Flags of reads and writes. */
enum : int {
    IO_UNIT = 0x10,       /* all or nothing */
    IO_NODELOCKED = 0x80, /* the caller has the vnode locked */
    IO_NDELAY = 0x100,    /* do not wait for data */
};
enum : int { REVOKEALL = 0x1 };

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

extern "C" {
void vref(vnode *); /* one more reference; the caller has one */
void vrele(vnode *);
int vn_lock(vnode *, int flags);
void vput(vnode *); /* unlocks and releases */
int VOP_IOCTL(vnode *, unsigned long command, void *data, int flags, kauth_cred *);
int VOP_CLOSE(vnode *, int flags, kauth_cred *);
void VOP_UNLOCK(vnode *);
int VOP_REVOKE(vnode *, int flags); /* nobody who has it open can use it any more */
int VOP_ADVLOCK(vnode *, void *owner, int operation, flock *, int flags);

/* Without a place for what is left over, a short transfer is an error. */
int vn_rdwr(const vn_transfer &, std::size_t *rest, lwp *);

int vn_marktext(vnode *); /* it is run as a program. ETXTBSY: somebody writes to it */
bool vn_is_revoked(const vnode *);
/* What a listing of open files says about it; without `expose`, hashes for addresses. */
void vn_describe(const vnode *, bool expose, kinfo_file *);

/* A disk's whole-disk partition, opened for reading and locked. Null: it cannot be. */
vnode *opendisk(device *);
}
