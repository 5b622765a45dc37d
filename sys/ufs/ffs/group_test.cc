/*
 * Builds small volumes by hand and checks which of them are turned down. The first test puts one
 * group's header straight into the bytes of a memory disk, reads it through cylinder_group, and
 * then lets writes of it fail until the group counts as lost. The other two need no disk:
 * describe_volume() fills in a superblock whose numbers agree, the test varies one property, and
 * ffs_superblock_validate() has to tell good from bad right at the limit.
 */
#include "abi/errno.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/thread/lwp.h"
#include "ufs/ffs/group.h"
#include "ufs/ufs/inode.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"

static constexpr int FRAGMENT = 4096;

/* Where the disk has an older header, others have taken what is free there. */
KTEST(a_group_whose_header_is_lost_or_damaged_gives_nothing_away)
{
    // The disk has 16 fragments but the volume only 12, so fragment 12 can be read and only a look
    // at fs_size can refuse it.
    memory_disk *md = create_memory_disk(16 * FRAGMENT / DEV_BSIZE, DEV_BSIZE);
    auto *header = reinterpret_cast<cg *>(md->bytes + FRAGMENT);
    header->cg_magic = CG_MAGIC;
    header->cg_iusedoff = offsetof(cg, cg_maps);
    header->cg_freeoff = offsetof(cg, cg_maps) + 8;
    cg_inosused(header)[0] = 7;

    auto *volume = kmem_new<fs>();
    volume->fs_magic = FS_UFS2_MAGIC;
    volume->fs_cblkno = 1;
    volume->fs_fsize = volume->fs_cgsize = FRAGMENT;
    volume->fs_fpg = volume->fs_ipg = 16;
    volume->fs_ncg = volume->fs_inopb = volume->fs_frag = 1;
    volume->fs_size = 12;
    ufsmount ump = {.um_fs = volume};
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &ump.um_devvp, curlwp) == 0);
    spec_node_setmountedfs(ump.um_devvp, dead_rootmount);
    /* Nor does one that offers what lies behind the volume. */
    for (int free : {12, 11}) {
        // Bit 12 is the first fragment behind the volume, bit 11 the last one inside; both are in
        // the map's second byte.
        cg_blksfree(header)[1] = 1 << free % 8;
        KCHECK_EQ(cylinder_group(&ump, 0).error(), free == 12 ? EIO : 0);
        // The next round changes the header in the disk's bytes, which a buffer kept from this
        // round would hide.
        binvalbuf(ump.um_devvp, ffs_fragtodb(volume, ffs_cgtod(volume, 0)));
    }
    // Three failed writes must leave the header usable, a fourth loses it for good. So 4 comes
    // last: after it, the KREQUIRE below could not hold.
    for (int failures : {3, 4}) {
        {
            cylinder_group group(&ump, 0);
            KREQUIRE(group.error() == 0);
            group.set_changed();
        }
        md->bad_sector = FRAGMENT / DEV_BSIZE;
        vn_lock(ump.um_devvp, LK_EXCLUSIVE | LK_RETRY);
        for (int i = 0; i < failures; i++)
            VOP_FSYNC(ump.um_devvp, curlwp->l_cred, 0, 0, 0);
        md->bad_sector = -1;
        // The disk works again here, so an EIO afterwards can only come from the failures before.
        VOP_FSYNC(ump.um_devvp, curlwp->l_cred, FSYNC_WAIT, 0, 0);
        VOP_UNLOCK(ump.um_devvp);
        KCHECK_EQ(cylinder_group(&ump, 0).error(), failures == 4 ? EIO : 0);
    }
    spec_node_setmountedfs(ump.um_devvp, nullptr);
    KCHECK_EQ(vn_close(ump.um_devvp, FREAD | FWRITE, curlwp->l_cred), EIO); /* a group is lost */
    kmem_delete(volume);
    remove_memory_disk(md);
}

/* Of groups with 64 fragments, of which the first 24 are for its records. */
static void describe_volume(fs *volume, bool first, std::int64_t size)
{
    *volume = {};
    volume->fs_magic = first ? FS_UFS1_MAGIC : FS_UFS2_MAGIC;
    volume->fs_old_flags = FS_FLAGS_UPDATED;
    volume->fs_bsize = 4096;
    volume->fs_fsize = 512;
    volume->fs_frag = 8;
    volume->fs_bmask = -4096;
    volume->fs_fmask = -512;
    volume->fs_bshift = 12;
    volume->fs_fshift = 9;
    volume->fs_fragshift = 3;
    volume->fs_inopb = volume->fs_ipg = first ? 32 : 16;
    volume->fs_nindir = first ? 1024 : 512;
    volume->fs_sbsize = sizeof(fs);
    volume->fs_size = size;
    volume->fs_fpg = 64;
    volume->fs_cblkno = 8;
    volume->fs_iblkno = 16;
    volume->fs_csaddr = 24;
    // Rounded up, so a last group that is cut short counts too: 215 fragments are four groups, the
    // last with 23.
    volume->fs_ncg = int((size + 63) / 64);
    volume->fs_cssize = volume->fs_ncg * int(sizeof(csum));
    volume->fs_cgsize = sizeof(cg);
    volume->fs_maxbpg = 1;
    volume->fs_qbmask = 4095;
    volume->fs_qfmask = 511;
}

/* A stick may claim so many groups that their summary does not fit into memory. */
KTEST(too_many_groups_are_refused)
{
    auto *volume = kmem_new<fs>();
    for (const int groups : {1 << 18, (1 << 18) + 1}) {
        describe_volume(volume, false, std::int64_t{groups} * 64);
        KCHECK_EQ(ffs_superblock_validate(volume), groups == 1 << 18);
    }
    kmem_delete(volume);
}

/* Else the kernel writes behind the volume, or over what another group has. */
KTEST(groups_without_room_for_their_records_are_refused)
{
    static constexpr int TOO_MANY = 64 + 1;
    // In the first version, group g has its records moved by offset * (g & ~mask). For group 3,
    // offset 8 and mask 0 give 24, plus 24 for the records: 48. With 16 and ~2 it is 32 + 24 = 56,
    // with 16 and 0 it is 72, more than the 64 of a group. Negative offsets would reach into the
    // group before.
    static constexpr struct {
        bool first;
        int offset, mask;
        int needed; /* fragments in the last one of four groups */
    } cases[] = {
        {false, 0, 0, 24},
        {false, 1 << 30, 0, 24}, /* which mean nothing there */
        {true, 0, 0, 24},
        {true, 1 << 30, -1, 24},
        {true, 8, 0, 48},
        {true, 16, ~2, 56},
        {true, 16, 0, TOO_MANY},
        {true, -8, 0, TOO_MANY},
        {true, INT32_MIN, ~1, TOO_MANY},
    };

    auto *volume = kmem_new<fs>();
    for (const auto &c : cases) {
        for (const int last : {c.needed - 1, c.needed}) {
            // 65 fragments would make a fifth group; for these cases it is enough that even a full
            // last group is refused.
            if (last == TOO_MANY)
                continue;
            describe_volume(volume, c.first, 3 * 64 + last);
            volume->fs_old_cgoffset = c.offset;
            volume->fs_old_cgmask = c.mask;
            KCHECK_EQ(ffs_superblock_validate(volume), last == c.needed);
        }
    }
    kmem_delete(volume);
}
