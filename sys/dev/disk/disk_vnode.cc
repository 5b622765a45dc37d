/*
 * Opens a disk by its device, and finds the size and description of whatever an open vnode stands
 * for. The two queries first ask as if it were a wedge, and take the answer for a partition when
 * that fails, so callers need not know which of them they have.
 */
#include "dev/disk/disk_vnode.h"
#include "abi/errno.h"
#include "dev/disk/disk.h"
#include "dev/switch/devsw.h"
#include "dev/tree/device.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"
#include <bit>

static constexpr unsigned LARGEST_SECTOR = 65536;

// The vnode comes back open and still locked, for the caller to unlock and close. Null means that
// there is no block driver or that the open failed.
vnode *opendisk(device *dev)
{
    const char *name = device_xname(dev);
    const int major = devsw_name2blk(name, nullptr, 0);
    if (major < 0)
        return nullptr;
    // A wedge has one minor number for each unit; other disks have one for each partition, of
    // which the raw one is taken.
    const dev_t number = device_is_a(dev, "dk")
                             ? makedev(unsigned(major), unsigned(device_unit(dev)))
                             : MAKEDISKDEV(unsigned(major), device_unit(dev), RAW_PART);
    vnode *vp;
    if (bdevvp(number, &vp) != 0)
        panic("%s: can't alloc vnode for %s", "opendisk", name);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_OPEN(vp, FREAD | FSILENT, NOCRED);
    if (error == 0)
        return vp;
    if (error != ENXIO && error != EBUSY && error != ENODEV)
        printf("%s: can't open dev %s (%d)\n", "opendisk", name, error);
    vput(vp);
    return nullptr;
}

static const char *driver_of(const vnode *vp)
{
    return devsw_blk2name(int(major(spec_node_dev(vp))));
}

int getdisksize(vnode *vp, std::uint64_t *sectors, unsigned *sector_size)
{
    dkwedge_info wedge;
    disk_partinfo part;
    const disk *parent = nullptr;

    // A wedge does not tell its sector size, so it comes from the parent, found by name: a shift
    // of 3 gives 4096.
    if (VOP_IOCTL(vp, DIO_GETWEDGEINFO, &wedge, FREAD, NOCRED) == 0)
        parent = disk_find(wedge.parent);
    if (parent) {
        *sector_size = 512u << parent->dk_blkshift;
        *sectors = wedge.size;
    } else {
        if (int error = VOP_IOCTL(vp, DIO_GETPARTINFO, &part, FREAD, NOCRED))
            return error;
        *sector_size = part.pi_secsize;
        *sectors = part.pi_size;
    }
    // Zero is no power of two, so it is refused here as well. The results have been stored even
    // when EINVAL is returned.
    if (std::has_single_bit(*sector_size) && *sector_size <= LARGEST_SECTOR && *sectors != 0)
        return 0;
    printf("%s: %s returns invalid disksize values (secsize = %u, numsec = %llu)\n", "getdisksize",
           driver_of(vp), *sector_size, static_cast<unsigned long long>(*sectors));
    return EINVAL;
}

int getdiskinfo(vnode *vp, dkwedge_info *info)
{
    disk_partinfo part;
    const dev_t dev = spec_node_dev(vp);

    if (VOP_IOCTL(vp, DIO_GETWEDGEINFO, info, FREAD, NOCRED) == 0)
        return 0;
    if (int error = VOP_IOCTL(vp, DIO_GETPARTINFO, &part, FREAD, NOCRED))
        return error;
    *info = {};
    // Minor number 20 is unit 1, partition 4: the driver's name is followed by "1e", and by "1"
    // alone for the parent.
    snprintf(info->devname, sizeof(info->devname), "%s%d%c", driver_of(vp), DISKUNIT(dev),
             'a' + DISKPART(dev));
    snprintf(info->parent, sizeof(info->parent), "%s%d", driver_of(vp), DISKUNIT(dev));
    info->offset = std::int64_t(part.pi_offset);
    info->size = part.pi_size;
    strlcpy(info->ptype, getfstypename(part.pi_fstype), sizeof(info->ptype));
    return 0;
}
