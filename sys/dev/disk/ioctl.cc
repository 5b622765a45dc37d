/* Requests that all disks answer alike. */
#include "abi/ioctl.h"
#include "abi/errno.h"
#include "dev/disk/disk.h"
#include "dev/disk/wedge.h"
#include "io/descriptor/open_flags.h"
#include "io/descriptor/prop_copy.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"

// Lower bound for the block size that get_partition reports: 512-byte sectors give 2048, 4096-byte
// sectors give 4096.
static constexpr std::uint32_t SMALLEST_BLOCK = 2048;

static int get_info(disk *dk, unsigned long command, void *data)
{
    prop_dictionary *info;
    {
        mutex_guard guard(dk->dk_openlock);
        info = dk->dk_info;
        if (!info)
            return ENOTSUP;
        // The reference taken under the lock keeps the dictionary alive through the copyout, which
        // runs after the lock is gone.
        prop_object_retain(info);
    }
    int error = prop_dictionary_copyout_ioctl(static_cast<prop_xml_ref *>(data), command, info);
    prop_object_release(info);
    return error;
}

static int get_partition(const disk *dk, dev_t dev, disk_partinfo *info)
{
    const disk_geom &dg = dk->dk_geom;
    *info = {};
    info->pi_secsize = dg.dg_secsize;
    info->pi_bsize = max(dg.dg_secsize, std::uint32_t{SMALLEST_BLOCK});
    // The raw partition is answered from the geometry, so it works without a label; its offset
    // stays zero.
    if (DISKPART(dev) == RAW_PART) {
        info->pi_size = std::uint64_t(dg.dg_secperunit);
        return 0;
    }
    if (!dk->dk_label)
        return EBUSY;
    const partition &p = dk->dk_label->d_partitions[DISKPART(dev)];
    info->pi_offset = p.p_offset;
    info->pi_size = p.p_size;
    info->pi_fstype = p.p_fstype;
    info->pi_frag = p.p_frag;
    info->pi_cpg = p.p_cpg;
    info->pi_fsize = p.p_fsize;
    // The file system's own block size replaces the one made from the sectors: 8 fragments of 2048
    // bytes give 16384. If either factor is zero, the earlier value stays.
    if (p.p_fstype == FS_FFS && p.p_frag != 0 && p.p_fsize != 0)
        info->pi_bsize = p.p_frag * p.p_fsize;
    return 0;
}

static dkwedge_info *wedge_of(disk *dk, void *data)
{
    auto *wedge = static_cast<dkwedge_info *>(data);
    // The parent is overwritten with this disk's name, so the one that the program filled in does
    // not count.
    strlcpy(wedge->parent, dk->dk_name, sizeof(wedge->parent));
    return wedge;
}

static bool changes_wedges(unsigned long command)
{
    return command == DIO_ADDWEDGE || command == DIO_DELWEDGE || command == DIO_MAKEWEDGES ||
           command == DIO_DELIDLEWEDGES;
}

// The first switch needs no device number, so a caller with NODEV can still use it. EPASSTHROUGH
// means that the command is not answered here; dk_ioctl then tries its own.
int disk_ioctl(disk *dk, dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const disk_geom &dg = dk->dk_geom;
    switch (command) {
    case FIONBIO:
    case FIOASYNC:
        return 0; /* as for files */
    case DIO_GETDISKINFO:
        return get_info(dk, command, data);
    // Widened before multiplying: 8388608 sectors of 512 bytes make 4294967296, which no longer
    // fits in 32 bits.
    case DIO_GETMEDIASIZE:
        *static_cast<std::uint64_t *>(data) = std::uint64_t(dg.dg_secperunit) * dg.dg_secsize;
        return 0;
    case DIO_GETSECTORSIZE:
        *static_cast<std::uint32_t *>(data) = dg.dg_secsize;
        return 0;
    default:
        break;
    }
    if (dev == NODEV)
        return EPASSTHROUGH;
    // check_state does not ask for FWRITE on DIO_MAKEWEDGES and DIO_DELIDLEWEDGES, so for them the
    // refusal comes from here.
    if (changes_wedges(command) && !(flags & FWRITE))
        return EBADF;

    switch (command) {
    case DIO_GETPARTINFO:
        return get_partition(dk, dev, static_cast<disk_partinfo *>(data));
    case DIO_GETLABEL:
        if (!dk->dk_label)
            return EBUSY;
        *static_cast<disklabel *>(data) = *dk->dk_label;
        return 0;
    case DIO_LISTWEDGES:
        return dkwedge_list(dk, static_cast<dkwedge_listbuf *>(data), l);
    case DIO_ADDWEDGE:
        return dkwedge_add(wedge_of(dk, data));
    case DIO_DELWEDGE:
        return dkwedge_del(wedge_of(dk, data));
    case DIO_MAKEWEDGES:
        dkwedge_discover(dk);
        return 0;
    case DIO_DELIDLEWEDGES:
        dkwedge_delidle(dk);
        return 0;
    default:
        return EPASSTHROUGH;
    }
}
