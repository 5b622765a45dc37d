/* Vnodes: files, directories and devices as the kernel holds them. */
#pragma once

struct device;
struct kauth_cred;
struct vnode;

enum : int {
    LK_EXCLUSIVE = 0x2,
    LK_RETRY = 0x200, /* also when the vnode is dying */
};

enum : int {
    FREAD = 0x1,
    FWRITE = 0x2,
};

extern "C" {
int vn_lock(vnode *, int flags);
void vput(vnode *); /* unlocks and releases */
int VOP_IOCTL(vnode *, unsigned long command, void *data, int flags, kauth_cred *);
int VOP_CLOSE(vnode *, int flags, kauth_cred *);
void VOP_UNLOCK(vnode *);

/* A disk's whole-disk partition, opened for reading and locked. Null: it cannot be. */
vnode *opendisk(device *);
}
