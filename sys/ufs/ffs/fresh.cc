/*
 * Blocks that a file has just got still hold what another one had there, until its own data are
 * written. On a volume with a journal that happens before the commit that gives them to the file:
 * or a crash would show the old data.
 */
#include "ufs/ffs/ffs.h"
#include "vfs/file/pages.h"

void ffs_add_fresh(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    mutex_guard guard(ump->um_fresh_lock);
    if (ip->i_fresh.prev)
        return;
    ump->um_fresh.push_front(ip);
}

static void take_off(inode *ip) REQUIRES(ip->i_ump->um_fresh_lock)
{
    list<inode, &inode::i_fresh>::remove(ip);
    ip->i_fresh = {};
}

void ffs_write_fresh(ufsmount *ump)
{
    mutex_enter(&ump->um_fresh_lock);
    while (inode *ip = ump->um_fresh.first()) {
        take_off(ip);
        ump->um_fresh_current = ip;
        mutex_exit(&ump->um_fresh_lock);
        ffs_write_pages(ITOV(ip), 0, 0, PGO_SYNCIO | PGO_EVERYPAGE);
        mutex_enter(&ump->um_fresh_lock);
        ump->um_fresh_current = nullptr;
        cv_broadcast(&ump->um_fresh_done);
    }
    mutex_exit(&ump->um_fresh_lock);
}

void ffs_forget_fresh(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    mutex_guard guard(ump->um_fresh_lock);
    if (ip->i_fresh.prev)
        take_off(ip);
    while (ump->um_fresh_current == ip)
        cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
}
