/*
 * Creates disks in memory, cuts wedges out of them, and checks what the wedge driver answers and
 * which bytes land where. A test fills in a dkwedge_info with wedge() and hands it to
 * dkwedge_add(), which writes the name of the new device into it. number_of() turns that name into
 * a device number, from which open_wedge() and transfer() work. Data goes either through a vnode
 * or straight to the driver's strategy routine, and is then compared with the disk's own bytes.
 * Each test removes its disk at the end, as the tests share the driver's unit numbers.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/disk_vnode.h"
#include "dev/dkwedge/dkwedge.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"

static constexpr int SECTORS = 1000;

// Fields not named here start as zero, so devname is empty until dkwedge_add() fills it in. Offset
// and size count sectors of the disk, whatever their size, not bytes.
static dkwedge_info wedge(const memory_disk *md, const char *name, std::int64_t offset,
                          std::uint64_t size, const char *type = "ffs")
{
    dkwedge_info info = {.offset = offset, .size = size};
    strlcpy(info.wname, name, sizeof(info.wname));
    strlcpy(info.parent, md->dk.sc_xname, sizeof(info.parent));
    strlcpy(info.ptype, type, sizeof(info.ptype));
    return info;
}

static dev_t number_of(const dkwedge_info &info)
{
    // Skips the letters "dk" and takes the digits: "dk17" gives minor 17 of major 168. A name not
    // yet filled in would parse as 0 and so mean dk0.
    return makedev(168, unsigned(strtoul(info.devname + 2, nullptr, 10)));
}

// Works on a copy, so the device name that the driver writes is lost; a test that needs it calls
// dkwedge_add() itself.
static int add(dkwedge_info info)
{
    return dkwedge_add(&info);
}

static int count_wedges(const memory_disk *md)
{
    return int(md->dk.sc_dkdev.dk_nwedges);
}

KTEST(no_sector_belongs_to_two_wedges)
{
    // The rows run in order on one disk, each meeting what the earlier ones left. Wedge a holds
    // sectors 0 to 99, so b at 50 collides, while b at 100 just touches it. Two rows try the
    // arithmetic: 300 plus the largest 64-bit number wraps round, and 2^62 + 2^62 is 2^63, more
    // than a signed offset holds. A name already in use is accepted only at its old offset, with
    // the same size or a larger one that finds room.
    static constexpr struct {
        const char *name;
        std::int64_t offset;
        std::uint64_t size;
        int error;
    } cases[] = {
        {"a", 0, 100, 0},
        {"b", 50, 100, EINVAL},
        {"b", 100, 100, 0},
        {"c", 0, 300, EINVAL},
        {"c", -1, 10, EINVAL},
        {"c", 300, 0, EINVAL},
        {"c", 300, ~std::uint64_t{0}, EINVAL},
        {"c", std::int64_t{1} << 62, std::uint64_t{1} << 62, EINVAL},
        {"a", 100, 100, EINVAL},
        {"b", 300, 10, EEXIST}, /* the name is taken */
        {"a", 0, 100, 0},       /* the same once more */
        {"a", 0, 99, EINVAL},
        {"a", 0, 101, EINVAL}, /* it would grow into b */
        {"b", 100, 150, 0},
    };
    memory_disk *md = create_memory_disk(SECTORS, 512);
    for (const auto &c : cases)
        KCHECK_EQ(add(wedge(md, c.name, c.offset, c.size)), c.error);
    // Four of the fourteen rows succeed, but one of them repeats a and one enlarges b, so two
    // wedges remain.
    KCHECK_EQ(count_wedges(md), 2);
    KCHECK(dkwedge_find_partition(md->dk.sc_dev, 0, 100));
    KCHECK(dkwedge_find_partition(md->dk.sc_dev, 100, 150));
    KCHECK(!dkwedge_find_by_wname("c"));
    remove_memory_disk(md);
    KCHECK(!dkwedge_find_by_wname("a"));
}

KTEST(there_can_be_many_wedges)
{
    memory_disk *md = create_memory_disk(SECTORS, 512);
    dkwedge_info info, list[40];
    // Units are given out from 0 upwards, so no other wedge may exist when this starts.
    for (int i = 0; i < 35; i++) {
        char name[] = {'w', char('A' + i), '\0'};
        info = wedge(md, name, i, 1);
        KCHECK_EQ(dkwedge_add(&info), 0);
        KCHECK_EQ(minor(number_of(info)), unsigned(i));
    }
    // The buffer has room for three records and 100 bytes more. Only whole records are copied,
    // while nwedges still tells the full number.
    dkwedge_listbuf request = {as_user_ptr(&list[0]).address(), sizeof(list[0]) * 3 + 100, 0, 0};
    KCHECK_EQ(dkwedge_list(&md->dk.sc_dkdev, &request, curlwp), 0);
    KCHECK_EQ(request.ncopied, 3);
    KCHECK_EQ(request.nwedges, 35);
    // The newest wedge comes first: the offsets listed are 34, 33 and 32.
    KCHECK_EQ(list[2].offset, 32);

    // The record still describes the last wedge added; the device name alone selects the one to
    // delete.
    strlcpy(info.devname, "dk17", sizeof(info.devname));
    KCHECK_EQ(dkwedge_del(&info), 0);
    KCHECK_EQ(dkwedge_del(&info), ESRCH);
    info = wedge(md, "again", 500, 1);
    KCHECK_EQ(dkwedge_add(&info), 0);
    // The freed unit is used again before a new one, 35, is begun.
    KCHECK(strcmp(info.devname, "dk17") == 0);
    remove_memory_disk(md);
}

static vnode *open_wedge(const dkwedge_info &info)
{
    vnode *vp = nullptr;
    // Opens for reading and writing, so callers close with FREAD | FWRITE. The pointer starts as
    // null to let a caller notice a failed open.
    KCHECK_EQ(vn_bdev_open(number_of(info), &vp, curlwp), 0);
    return vp;
}

/* Who writes to the whole disk goes past the file systems on its parts. */
KTEST(what_is_mounted_from_a_wedge_is_on_its_disk)
{
    memory_disk *md = create_memory_disk(SECTORS, 512);
    dkwedge_info a = wedge(md, "a", 0, 100), b = wedge(md, "b", 100, 100);
    KREQUIRE(dkwedge_add(&a) == 0 && dkwedge_add(&b) == 0);
    vnode *mounted = open_wedge(a);
    // Answers 0 or EBUSY for a device number. bdevvp() gives a reference to the vnode, which
    // vrele() has to drop again.
    const auto find_mounts = [](dev_t dev) {
        vnode *vp;
        KCHECK_EQ(bdevvp(dev, &vp), 0);
        const int error = rawdev_mounted(vp);
        vrele(vp);
        return error;
    };

    KCHECK_EQ(find_mounts(md->number(RAW_PART)), 0);
    // Nothing is really mounted: the open node is only marked. The mark must then show on the
    // whole disk and on a, but not on its neighbour b.
    spec_node_setmountedfs(mounted, dead_rootmount);
    KCHECK_EQ(find_mounts(md->number(RAW_PART)), EBUSY);
    KCHECK_EQ(find_mounts(number_of(a)), EBUSY);
    KCHECK_EQ(find_mounts(number_of(b)), 0);
    spec_node_setmountedfs(mounted, nullptr);
    vn_close(mounted, FREAD | FWRITE, curlwp->l_cred);
    remove_memory_disk(md);
}

KTEST(a_change_that_a_wedge_does_not_take_is_kept)
{
    constexpr int block = 4096;
    memory_disk *md = create_memory_disk(SECTORS, 512);
    dkwedge_info a = wedge(md, "a", 10, 100);
    buf *bp;
    KREQUIRE(dkwedge_add(&a) == 0);
    vnode *vp = open_wedge(a);
    KREQUIRE(bread(vp, 0, block, B_MODIFY, &bp) == 0);
    memset(bp->b_data, 7, block);
    // The write is delayed, so the error appears only when VOP_FSYNC() sends the buffer out.
    bdwrite(bp);
    // Sector 0 of the wedge is sector 10 of the disk, so the first sector of the block fails.
    md->bad_sector = 10;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_FSYNC(vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), EIO);
    md->bad_sector = -1;
    KCHECK_EQ(VOP_FSYNC(vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), 0);
    VOP_UNLOCK(vp);
    // A second sync that had merely forgotten the buffer would also return 0; the byte on the disk
    // proves that the data was kept and written.
    KCHECK_EQ(md->bytes[10 * 512], 7);
    vn_close(vp, FREAD | FWRITE, curlwp->l_cred);
    remove_memory_disk(md);
}

// Returns the bytes moved, or the error as a negative number. `block` counts 512-byte units, so a
// 4096-byte sector is 8 of them, and a direction of 0 writes. The buffer belongs to no vnode and
// goes straight to the driver, past the block cache.
static int transfer(const dkwedge_info &info, unsigned direction, daddr_t block, void *data,
                    int length)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_dev = number_of(info);
    bp->b_cflags |= BC_BUSY;
    bp->b_flags = direction;
    bp->b_blkno = block;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = length;
    dk_bdevsw.d_strategy(bp);
    const int error = biowait(bp);
    const int done = error != 0 ? -error : bp->b_bcount - bp->b_resid;
    putiobuf(bp);
    return done;
}

/* What is written to a wedge is at its place on the disk, and nowhere else. */
KTEST(wedges_are_disks)
{
    static std::uint8_t data[8 * 4096];
    memory_disk *md = create_memory_disk(SECTORS, 4096);
    disk *parent = &md->dk.sc_dkdev;
    dkwedge_info a = wedge(md, "a", 10, 5), b = wedge(md, "b", 15, 20, "swap"), found;
    KCHECK_EQ(dkwedge_add(&a), 0);
    KCHECK_EQ(dkwedge_add(&b), 0);
    KCHECK_EQ(bdev_close(number_of(a), FREAD, S_IFBLK, curlwp), 0); /* of who did not get in */

    vnode *first = open_wedge(a), *second = open_wedge(b);
    KREQUIRE(first && second);
    KCHECK_EQ(parent->dk_rawopens, 2);
    memset(data, 0x5a, sizeof(data));
    // Wedge a has five sectors. Eight are asked for from sector 3, and the two that remain are
    // written. A start exactly at the end moves nothing, and one beyond it is an error.
    KCHECK_EQ(transfer(a, 0, 3 * 8, data, sizeof(data)), 2 * 4096);
    KCHECK_EQ(transfer(a, 0, 5 * 8, data, sizeof(data)), 0);
    KCHECK_EQ(transfer(a, 0, 6 * 8, data, sizeof(data)), -EINVAL);
    // Sectors 3 and 4 of the wedge are 13 and 14 of the disk. Sector 15 is the first of b and must
    // not change.
    for (int sector = 0; sector < SECTORS; sector++)
        KCHECK_EQ(md->bytes[sector * 4096] == 0x5a, sector == 13 || sector == 14);
    // This is sector 5 of b, which starts at 15.
    md->bad_sector = 20;
    KCHECK_EQ(transfer(b, B_READ, 5 * 8, data, 4096), -EIO);

    /* One that goes beyond the end of its disk has no more of it than there is. */
    dkwedge_info c = wedge(md, "c", SECTORS - 1, 5);
    KCHECK_EQ(dkwedge_add(&c), 0);
    vnode *third = open_wedge(c);
    // The wedge claims five sectors from 999 on, but the disk ends after one of them. Block 8 is
    // the wedge's second sector and already lies beyond the disk.
    KCHECK_EQ(transfer(c, B_READ, 0, data, sizeof(data)), 4096);
    KCHECK_EQ(transfer(c, B_READ, 8, data, sizeof(data)), 0);
    KCHECK_EQ(vn_close(third, FREAD | FWRITE, curlwp->l_cred), 0);
    dkwedge_softc *sc = dkwedge_lookup(number_of(c));
    sc->sc_state = DKW_STATE_LARVAL; /* as long as it is being made */
    KCHECK_EQ(dkwedge_del(&c), ENXIO);
    sc->sc_state = DKW_STATE_RUNNING;
    const prop_dictionary *read = sc->sc_dk.dk_info; /* by somebody, while the wedge grows */
    c.size++;
    KCHECK_EQ(dkwedge_add(&c), 0);
    // Growing must not replace the dictionary, as a reader may still hold the old pointer.
    KCHECK(sc->sc_dk.dk_info == read);
    KCHECK_EQ(dkwedge_del(&c), 0);

    std::uint64_t sectors;
    unsigned size;
    KCHECK_EQ(getdisksize(second, &sectors, &size), 0);
    KCHECK_EQ(sectors, 20);
    KCHECK_EQ(size, 4096);
    KCHECK_EQ(getdiskinfo(parent->dk_rawvp, &found), 0);
    KCHECK(strcmp(found.devname, "tdisk0c") == 0);
    // The size comes in 512-byte blocks, 160 here, and only for a wedge of type "swap"; a is "ffs"
    // and gives -1.
    KCHECK_EQ(bdev_size(number_of(b)), 20 * 8);
    KCHECK_EQ(bdev_size(number_of(a)), -1);
    KCHECK(dkwedge_is_swap(dkwedge_find_by_wname("b")));

    /* Partitions and wedges exclude each other; an open wedge stays, unless its disk goes. */
    KCHECK_EQ(bdev_open(md->number(0), 1, S_IFBLK, curlwp), EBUSY);
    KCHECK_EQ(dkwedge_del(&a), EBUSY);
    KCHECK_EQ(vn_close(first, FREAD | FWRITE, curlwp->l_cred), 0);
    KCHECK_EQ(parent->dk_rawopens, 1);
    // Removes the wedges that nobody has open: a goes, as its vnode was just closed, and b stays.
    dkwedge_delidle(parent);
    KCHECK_EQ(count_wedges(md), 1);
    // Takes open wedges too, and with the last one the parent's raw vnode is closed.
    dkwedge_delall(parent);
    KCHECK_EQ(count_wedges(md), 0);
    KCHECK_EQ(parent->dk_rawopens, 0);
    KCHECK(!parent->dk_rawvp);
    // The vnode has outlived its wedge, and closing it must still work.
    vn_close(second, FREAD | FWRITE, curlwp->l_cred);
    KCHECK_EQ(parent->dk_openmask, 0);
    remove_memory_disk(md);
}

/* Who reads and writes a wedge by its node is told where it ends, however large its sectors are. */
KTEST(nodes_of_wedges_know_them)
{
    static std::uint8_t data[3 * 4096];
    for (const unsigned secsize : {512u, 4096u}) {
        memory_disk *md = create_memory_disk(SECTORS, secsize);
        dkwedge_info a = wedge(md, "a", 10, 5);
        KREQUIRE(dkwedge_add(&a) == 0);
        vnode *vp = open_wedge(a);
        std::size_t rest;
        // Returns the bytes moved, or the error as a negative number; vn_rdwr() leaves in `rest`
        // what was not moved.
        const auto move = [&](uio_rw rw, off_t offset, std::size_t length) {
            const int error = vn_rdwr({.rw = rw,
                                       .vp = vp,
                                       .base = data,
                                       .length = length,
                                       .offset = offset,
                                       .segment = UIO_SYSSPACE,
                                       .cred = curlwp->l_cred},
                                      &rest, curlwp);
            return error ? -error : int(length - rest);
        };
        const int end = int(5 * secsize);

        memset(data, 0x5a, sizeof(data));
        // Neither start nor length is a multiple of a sector. Of 300 bytes the 100 before the end
        // are written; a write that starts at the end gets ENOSPC instead of a short count.
        KCHECK_EQ(move(UIO_WRITE, end - 100, 300), 100);
        KCHECK_EQ(move(UIO_WRITE, end, 4096), -ENOSPC);
        KCHECK_EQ(move(UIO_READ, end - 200, 300), 200);
        // The read began 100 bytes before the written part, so zeros of the fresh disk come first.
        KCHECK(data[99] == 0 && data[100] == 0x5a);

        /* It grows while it is open. */
        a.size = 7;
        KCHECK_EQ(dkwedge_add(&a), 0);
        KCHECK_EQ(move(UIO_READ, end, 300), 300);
        // The reads have put zeros into the buffer.
        memset(data, 0x5a, sizeof(data));
        KCHECK_EQ(move(UIO_WRITE, end + int(2 * secsize) - 100, 300), 100);
        KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
        // Looked at after the close, when the written data has to be on the disk. The wedge first
        // ended at sector 10 + 5 and then at 10 + 7; the byte after each end is still 0.
        KCHECK_EQ(md->bytes[15 * secsize - 1], 0x5a);
        KCHECK_EQ(md->bytes[15 * secsize], 0);
        KCHECK_EQ(md->bytes[17 * secsize - 1], 0x5a);
        KCHECK_EQ(md->bytes[17 * secsize], 0);
        remove_memory_disk(md);
    }
}
