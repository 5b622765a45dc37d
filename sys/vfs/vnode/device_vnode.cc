/* Vnodes for devices that no node of a file system names, or whose driver goes away. */
#include "dev/switch/devsw.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"

// Only the type and the device number are set. The vnode goes to dead_rootmount, as no mounted
// file system has a node for it.
static int device_vnode(vtype type, dev_t dev, vnode **vpp)
{
    vattr va;
    vattr_null(&va);
    va.va_type = type;
    va.va_rdev = dev;
    return vcache_new(dead_rootmount, nullptr, &va, NOCRED, nullptr, vpp);
}

int bdevvp(dev_t dev, vnode **vpp)
{
    return device_vnode(VBLK, dev, vpp);
}

int cdevvp(dev_t dev, vnode **vpp)
{
    return device_vnode(VCHR, dev, vpp);
}

void vdevgone(int major, int first, int last, vtype type)
{
    for (int minor = first; minor <= last; minor++) {
        const dev_t dev = makedev(major, minor);
        if (type == VBLK)
            bdev_detached(dev);
        else if (type == VCHR)
            cdev_detached(dev);
        else
            panic("invalid specnode type: %d", type);
        vnode *vp;
        // Each lookup gives a reference, which vrele() returns. The loop ends only because a
        // revoked vnode is not found again.
        while (spec_node_lookup_by_dev(type, dev, 0, &vp) == 0) {
            vrevoke_surely(vp);
            vrele(vp);
        }
        // Comes after the revoking, for a close that was already under way in the driver.
        spec_node_wait_for_close(type, dev);
    }
}
