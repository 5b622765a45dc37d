/* Vnodes: files, directories and devices as the kernel holds them. */
#pragma once

#include "abi/fcntl.h"
#include "kern/descriptor/open_flags.h"

struct device;
struct kauth_cred;
struct kinfo_file;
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

enum : int { REVOKEALL = 0x1 };

extern "C" {
int vn_lock(vnode *, int flags);
void vput(vnode *); /* unlocks and releases */
int VOP_IOCTL(vnode *, unsigned long command, void *data, int flags, kauth_cred *);
int VOP_CLOSE(vnode *, int flags, kauth_cred *);
void VOP_UNLOCK(vnode *);
int VOP_REVOKE(vnode *, int flags); /* nobody who has it open can use it any more */
int VOP_ADVLOCK(vnode *, void *owner, int operation, flock *, int flags);

bool vn_is_revoked(const vnode *);
/* What a listing of open files says about it; without `expose`, hashes for addresses. */
void vn_describe(const vnode *, bool expose, kinfo_file *);

/* A disk's whole-disk partition, opened for reading and locked. Null: it cannot be. */
vnode *opendisk(device *);
}
