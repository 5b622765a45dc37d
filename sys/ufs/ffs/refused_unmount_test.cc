/* The disk refuses one write after another while a volume with a journal is to end. */
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "vfs/journal/io.h"

static constinit vfsops usual = {};
static constinit int refused = 0;

/* For the script of the board, which then has the disk refuse that write. */
static void fail_write(int number)
{
    kpause("idle", false, hz, nullptr);
    printf("the disk refuses write %d\n", number);
    kpause("script", false, hz / 10, nullptr);
}

/* After a crash, the next mount would replay a log that is kept, or else ask for a check. */
static void expect_truth(const mount *mp)
{
    const ufsmount *ump = VFSTOUFS(mp);
    auto *found = static_cast<fs *>(kmem_alloc(SBLOCKSIZE, KM_SLEEP));
    const daddr_t place = ffs_btodb(ump->um_fs->fs_sblockloc);
    KCHECK_EQ(wapbl_read(found, SBLOCKSIZE, ump->um_devvp, place), 0);
    KCHECK(mp->mnt_wapbl ? found->fs_flags & FS_DOWAPBL
                         : !(found->fs_flags & FS_DOWAPBL) && found->fs_clean != FS_ISCLEAN);
    kmem_free(found, SBLOCKSIZE);
}

/* Although nothing else has changed, and without an end that says so. */
static void expect_damage_on_disk(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    const std::uint8_t clean = ump->um_fs->fs_clean;
    KCHECK_EQ(VFS_SYNC(mp, MNT_WAIT, FSCRED), 0);
    ffs_damaged(ump, "test");
    KCHECK_EQ(VFS_SYNC(mp, MNT_WAIT, FSCRED), 0);
    buf *bp; /* the journal may not have written it home */
    KCHECK_EQ(bread(ump->um_devvp, ffs_btodb(ump->um_fs->fs_sblockloc), SBLOCKSIZE, 0, &bp), 0);
    KCHECK_EQ(reinterpret_cast<const fs *>(bp->b_data)->fs_clean, 0);
    brelse(bp, 0);
    ump->um_fs->fs_clean = clean;
    ump->um_fs->fs_fmod = 1;
}

static int unmount_with_refusals(mount *mp, int flags)
{
    expect_damage_on_disk(mp);
    for (int write = 1;; write++) {
        fail_write(write);
        if (usual.vfs_unmount(mp, flags) == 0)
            return 0;
        refused++;
        KCHECK(wait_until([mp] { return VFS_SYNC(mp, MNT_WAIT, FSCRED) == 0; }));
        expect_truth(mp);
    }
}

KTEST(a_volume_that_could_not_be_unmounted_is_not_called_clean)
{
    usual = ffs_vfsops;
    run_process([] {
        /* The second time it has a journal. */
        for (const char *round : {"0", "1"}) {
            const char *const arguments[] = {"flags_on_disk", round, "two words", nullptr};
            KCHECK_EQ(run_program(find_program(arguments[0]), arguments, arguments + 3), 0);
            ffs_vfsops.vfs_unmount = unmount_with_refusals;
        }
    });
    ffs_vfsops.vfs_unmount = usual.vfs_unmount;
    KCHECK(refused > 2);
}
