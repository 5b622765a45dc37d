/*
 * Blocks that a file has just got still hold what another one had there, until its own data are
 * written. On a volume with a journal that happens before the commit that gives them to the file:
 * or a crash would show the old data.
 */
#include "ufs/ffs/ffs.h"
#include "vfs/file/pages.h"
#include <utility>

/* Disks take as long for a short transfer as for the rest of one that is so much longer. */
static constexpr std::uint64_t EACH = 32 * 1024;

static void put_on(inode *ip, std::uint64_t bytes) REQUIRES(ip->i_ump->um_fresh_lock)
{
    ufsmount *ump = ip->i_ump;
    if (!std::exchange(ip->i_is_fresh, true)) {
        ump->um_fresh.push_back(ip);
        bytes += EACH;
    }
    ump->um_fresh_bytes += bytes;
    ip->i_fresh_bytes += bytes;
}

void ffs_add_fresh(inode *ip, std::uint64_t bytes)
{
    mutex_guard guard(ip->i_ump->um_fresh_lock);
    put_on(ip, bytes);
}

static void take_off(inode *ip) REQUIRES(ip->i_ump->um_fresh_lock)
{
    ip->i_ump->um_fresh_bytes -= std::exchange(ip->i_fresh_bytes, 0);
    ip->i_ump->um_fresh.remove(ip);
    ip->i_is_fresh = false;
}

/*
 * The oldest first, until no more than so many bytes are left; 0: nothing, and nobody writes any.
 * A file of which the disk refuses something is still fresh.
 */
static int write_down_to(ufsmount *ump, std::uint64_t most)
{
    int error = 0;
    mutex_enter(&ump->um_fresh_lock);
    while (error == 0) {
        if (ump->um_fresh_current) {
            cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
            continue;
        }
        inode *ip = ump->um_fresh.first();
        if (!ip || (most > 0 && ump->um_fresh_bytes <= most))
            break;
        take_off(ip);
        ump->um_fresh_current = ip;
        mutex_exit(&ump->um_fresh_lock);
        error = ffs_write_pages(ITOV(ip), 0, 0, PGO_SYNCIO | PGO_EVERYPAGE);
        mutex_enter(&ump->um_fresh_lock);
        if (error)
            put_on(ip, 0);
        ump->um_fresh_current = nullptr;
        cv_broadcast(&ump->um_fresh_done);
    }
    mutex_exit(&ump->um_fresh_lock);
    return error;
}

int ffs_write_fresh(ufsmount *ump)
{
    return write_down_to(ump, 0) == 0 ? 0 : write_down_to(ump, 0);
}

void ffs_limit_fresh(ufsmount *ump)
{
    constexpr std::uint64_t most = 512 * 1024;
    if (read_unlocked(ump->um_fresh_bytes) > most)
        write_down_to(ump, most);
}

void ffs_forget_fresh(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    mutex_guard guard(ump->um_fresh_lock);
    while (ump->um_fresh_current == ip)
        cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
    if (ip->i_is_fresh)
        take_off(ip);
}
