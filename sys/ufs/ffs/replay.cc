/* A volume whose journal was in use when the system stopped. */
#include "vfs/journal/replay.h"
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/time/timer/ratecheck.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "vfs/journal/journal.h"

int ffs_wapbl_replay_start(mount *mp, const fs *fs, vnode *devvp)
{
    journal_place place;
    int error = ffs_find_log(mp, fs, devvp, &place);
    if (error == 0)
        error = wapbl_replay_start(&mp->mnt_wapbl_replay, &place);
    if (error == 0)
        mp->mnt_wapbl_op = &wapbl_journal_ops;
    return error;
}

int ffs_wapbl_replay_write(mount *mp, vnode *devvp)
{
    if (!wapbl_replay_isopen1(mp->mnt_wapbl_replay))
        return 0; /* an earlier attempt to mount it for writing has got that far */
    printf("%s: replaying log to disk\n", mp->mnt_stat.f_mntonname);
    const int error = wapbl_replay_write(mp->mnt_wapbl_replay, devvp);
    if (error == 0)
        wapbl_replay_stop(mp->mnt_wapbl_replay);
    return error;
}

/* A file that had lost its last name, but was still open. */
static int drop_unnamed(mount *mp, const replay_inode &unnamed)
{
    vnode *vp;
    const int error = mp->mnt_op->vfs_vget(mp, unnamed.wr_inumber, LK_EXCLUSIVE, &vp);
    if (error == 0) {
        const bool has_name = VTOI(vp)->i_din.nlink > 0;
        vput(vp); /* with its last reference it goes */
        return has_name ? EEXIST : 0;
    }
    if (error != ENOENT)
        return error;
    /* Not even a mode had reached the disk. */
    journal_transaction transaction(mp);
    return transaction.error() ? transaction.error()
                               : ffs_vfree(VFSTOUFS(mp), unnamed.wr_inumber, unnamed.wr_imode);
}

/* The journal would wait for ever for it to go. A check of the volume finds what is wrong. */
static void leave_unnamed(mount *mp, ino_t number, message_limit *messages)
{
    if (messages->allows())
        printf("%s: %s: unable to cleanup inode %llu\n", "ffs_wapbl_replay_finish",
               mp->mnt_stat.f_mntonname, number);
    ffs_want_check(VFSTOUFS(mp));
    const journal_transaction transaction(mp);
    if (mp->mnt_wapbl)
        mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, number);
}

void ffs_wapbl_replay_finish(mount *mp)
{
    wapbl_replay *wr = mp->mnt_wapbl_replay;
    if (!wr)
        return;
    message_limit messages = {};
    if (!(mp->mnt_flag & MNT_RDONLY) && mp->mnt_data)
        for (int i = 0; i < wr->wr_inodescnt; i++) {
            if (drop_unnamed(mp, wr->wr_inodes[i]))
                leave_unnamed(mp, wr->wr_inodes[i].wr_inumber, &messages);
            preempt_point();
        }
    if (wapbl_replay_isopen1(wr))
        wapbl_replay_stop(wr);
    wapbl_replay_free(wr);
    mp->mnt_wapbl_replay = nullptr;
}
