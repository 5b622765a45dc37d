/* Swap space, and crash dumps to it. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/driver.h"
#include "kern/base/system.h"
#include "lib/libkern/minmax.h"
#include "uvm/pager/pager.h"
#include <climits>

constinit bool dk_dumping = false; /* stays set after a failure: a dump is not tried twice */

static int size_of_swap(const disk *dk, int part)
{
    const partition &p = dk->dk_label->d_partitions[part];
    if (p.p_fstype != FS_SWAP)
        return -1;
    return int(min(disk_blocks(dk, p.p_size), std::int64_t{INT_MAX}));
}

int dk_size(dk_softc *sc, dev_t dev)
{
    const disk *dk = &sc->sc_dkdev;
    const int part = DISKPART(dev);

    if (!(sc->sc_flags & DKF_READY))
        return -1;
    /* To open it takes commands that a thread waits for, which it cannot after a panic. */
    if (panicstr || (dk->dk_openmask & 1u << part))
        return size_of_swap(dk, part);
    if (dk->dk_driver->d_open(dev, 0, S_IFBLK, curlwp) != 0)
        return -1;
    const int size = size_of_swap(dk, part);
    return dk->dk_driver->d_close(dev, 0, S_IFBLK, curlwp) == 0 ? size : -1;
}

/* Where on the disk the dump begins, if it may go there. */
static int find_place(const dk_softc *sc, int part, daddr_t *sector, std::int64_t count)
{
    const disk *dk = &sc->sc_dkdev;
    const partition &p = dk->dk_label->d_partitions[part];
    std::int64_t sectors = p.p_size;
    daddr_t offset = p.p_offset;

    if (part == RAW_PART) {
        /* For a wedge, which knows its own limits. */
        if (p.p_fstype != FS_UNUSED || dk->dk_nwedges == 0)
            return ENXIO;
        sectors = dk->dk_geom.dg_secperunit;
        offset = 0;
    } else if (p.p_fstype != FS_SWAP) {
        return ENXIO;
    }
    if (*sector < 0 || *sector + count > sectors)
        return EINVAL;
    *sector += offset;
    return 0;
}

int dk_dump(dk_softc *sc, dev_t dev, daddr_t block, void *address, std::size_t size, int flags)
{
    const disk *dk = &sc->sc_dkdev;
    const dkdriver *driver = dk->dk_driver;

    if ((sc->sc_flags & (DKF_READY | DKF_DUMPREADY)) != (DKF_READY | DKF_DUMPREADY))
        return ENXIO;
    if (dk_dumping)
        return EFAULT;
    if (!(flags & DKDUMP_NESTED))
        dk_dumping = true;
    if (!driver->d_dumpblocks)
        return ENXIO;

    int most = MAXPHYS;
    if (driver->d_iosize)
        driver->d_iosize(sc->sc_dev, &most);
    const std::uint32_t secsize = dk->dk_geom.dg_secsize; /* the label's may be another */
    if (secsize == 0 || size % secsize != 0)
        return EFAULT;
    int left = int(size / secsize);
    daddr_t sector = block * DEV_BSIZE / secsize;
    if (int error = find_place(sc, DISKPART(dev), &sector, left))
        return error;

    const int chunk = int((unsigned(most) + secsize - 1) / secsize);
    if (left == 0)
        if (int error = driver->d_dumpblocks(sc->sc_dev, nullptr, sector, 0))
            return error;
    for (auto *from = static_cast<char *>(address); left > 0;) {
        const int count = min(left, chunk);
        if (int error = driver->d_dumpblocks(sc->sc_dev, from, sector, count))
            return error;
        from += unsigned(count) * secsize;
        sector += count;
        left -= count;
    }
    if (!(flags & DKDUMP_NESTED))
        dk_dumping = false;
    return 0;
}
