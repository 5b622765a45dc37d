/* The choice of the root device from where the loader found the kernel. */
#include "abi/disk.h"
#include "dev/disk/wedge.h"
#include "dev/root/root.h"
#include "kern/base/assert.h"
#include "kern/start/start.h"
#include "vfs/vnode/vnode.h"

constinit device *booted_device = nullptr;
constinit int booted_partition = 0;
constinit daddr_t booted_startblk = 0;
constinit std::uint64_t booted_nblks = 0;

static int read_label(vnode *vp, disklabel *label)
{
    VOP_UNLOCK(vp);
    int error = VOP_IOCTL(vp, DIO_GETLABEL, label, FREAD, nullptr);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    VOP_CLOSE(vp, FREAD, nullptr);
    vput(vp);
    return error;
}

/* From the disk's own label. False without one. */
static bool find_partition(daddr_t *start, std::uint64_t *size)
{
    vnode *vp = opendisk(booted_device);
    if (!vp)
        return false;
    disklabel label;
    if (read_label(vp, &label) != 0)
        return false;
    KASSERT(booted_partition >= 0 && booted_partition < MAXPARTITIONS);
    const partition &p = label.d_partitions[booted_partition];
    *start = p.p_offset;
    *size = p.p_size;
    return true;
}

/* When a wedge covers the partition that the kernel came from, the wedge is the boot device. */
static void rootconf_handle_wedges()
{
    daddr_t start = booted_startblk;
    std::uint64_t size = booted_nblks;
    if (size == 0 && !find_partition(&start, &size))
        return;

    if (device *wedge = dkwedge_find_partition(booted_device, start, size)) {
        booted_device = wedge;
        booted_partition = 0;
    }
}

void rootconf()
{
    if (booted_device)
        rootconf_handle_wedges();
    setroot(booted_device, booted_partition);
}
