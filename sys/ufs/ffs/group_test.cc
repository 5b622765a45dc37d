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
KTEST(a_group_whose_header_was_lost_gives_nothing_away)
{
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
    ufsmount ump = {.um_fs = volume};
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &ump.um_devvp, curlwp) == 0);
    spec_node_setmountedfs(ump.um_devvp, dead_rootmount);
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
        VOP_FSYNC(ump.um_devvp, curlwp->l_cred, FSYNC_WAIT, 0, 0);
        VOP_UNLOCK(ump.um_devvp);
        KCHECK_EQ(cylinder_group(&ump, 0).error(), failures == 4 ? EIO : 0);
    }
    spec_node_setmountedfs(ump.um_devvp, nullptr);
    KCHECK_EQ(vn_close(ump.um_devvp, FREAD | FWRITE, curlwp->l_cred), 0);
    kmem_delete(volume);
    remove_memory_disk(md);
}

/* A stick may claim so many groups that their summary does not fit into memory. */
KTEST(too_many_groups_are_refused)
{
    auto *volume = kmem_new<fs>();
    for (const int groups : {1 << 18, (1 << 18) + 1}) {
        *volume = {};
        volume->fs_magic = FS_UFS2_MAGIC;
        volume->fs_bsize = 4096;
        volume->fs_fsize = 512;
        volume->fs_frag = 8;
        volume->fs_bmask = -4096;
        volume->fs_fmask = -512;
        volume->fs_bshift = 12;
        volume->fs_fshift = 9;
        volume->fs_fragshift = 3;
        volume->fs_inopb = volume->fs_ipg = 16;
        volume->fs_nindir = 512;
        volume->fs_sbsize = sizeof(fs);
        volume->fs_size = std::int64_t{groups} * 64;
        volume->fs_fpg = 64;
        volume->fs_cblkno = 8;
        volume->fs_iblkno = 16;
        volume->fs_csaddr = 24;
        volume->fs_ncg = groups;
        volume->fs_cssize = groups * int(sizeof(csum));
        volume->fs_cgsize = sizeof(cg);
        volume->fs_maxbpg = 1;
        volume->fs_qbmask = 4095;
        volume->fs_qfmask = 511;
        KCHECK_EQ(ffs_superblock_validate(volume), groups == 1 << 18);
    }
    kmem_delete(volume);
}
