/* Blocks and fragments: where a file gets them. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/print/message.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "ufs/ffs/group.h"
#include "ufs/ffs/snapshot.h"

// If this is not 0, wants_whole_block logs each change between the two ways to allocate.
constinit int ffs_log_changeopt = 0;

// At most one complaint in 600 seconds for each mount. The time of the last one is guarded by
// um_lock, which is taken here, so a caller must not hold it.
static bool may_complain(ufsmount *ump)
{
    static constexpr timeval interval = {600, 0};
    mutex_guard guard(ump->um_lock);
    return ratecheck(&ump->um_last_complaint, &interval);
}

// The result says whether the message was logged. no_space uses it to write to the user's terminal
// no more often than to the log.
bool ffs_fserr(ufsmount *ump, kauth_cred *cred, const char *message)
{
    const fs *fs = ump->um_fs;
    const proc *p = curproc();
    if (!may_complain(ump))
        return false;
    // These two are markers and not real credentials, so they must not be asked for a user id.
    if (cred == NOCRED || cred == FSCRED)
        log(LOG_ERR, "pid %d, command %s, on %s: %s\n", p->p_pid, p->p_comm, fs->fs_fsmnt, message);
    else
        log(LOG_ERR, "uid %d, pid %d, command %s, on %s: %s\n", kauth_cred_getuid(cred), p->p_pid,
            p->p_comm, fs->fs_fsmnt, message);
    return true;
}

void ffs_want_check(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    fs->fs_clean = 0;
    // A read-only volume is marked in memory only; fs_fmod would have the superblock written.
    if (!fs->fs_ronly)
        fs->fs_fmod = 1;
}

int ffs_damaged(ufsmount *ump, const char *format, ...)
{
    // Only the message is limited in number and, at 99 characters, in length. The volume is marked
    // for a check each time, and the constant EIO lets a caller return this call directly.
    if (ump->um_damages.allows()) {
        char text[100];
        FORWARD(vsnprintf, text, sizeof(text), format);
        printf("%s: damaged file system: %s\n", ump->um_fs->fs_fsmnt, text);
    }
    ffs_want_check(ump);
    return EIO;
}

// Counted in fragments, and negative once the reserve is in use. With 8 fragments to a block, 100
// free blocks, 20 single fragments, a data area of 10000 and a reserve of 5 percent, it is 800 +
// 20 - 500 = 320.
static std::int64_t free_space(const fs *fs, int reserve)
{
    return ffs_blkstofrags(fs, fs->fs_cstotal.cs_nbfree) + fs->fs_cstotal.cs_nffree -
           fs->fs_dsize * reserve / 100;
}

/*
 * What is left without the reserve. Without blocks for copies of what they show, snapshots let
 * nothing on the volume change, and then not even a removed file gives its space back: so their
 * reserve consists of whole blocks.
 */
std::int64_t ffs_free_for_users(const ufsmount *ump)
{
    const fs *fs = ump->um_fs;
    const std::int64_t free = free_space(fs, fs->fs_minfree);
    // In the example above the 20 single fragments do not count on a volume with snapshots, and
    // 300 are left.
    return ffs_has_snapshots(ump) ? free - fs->fs_cstotal.cs_nffree : free;
}

/* What one transaction may need: a piece of a long write, and what leads there. */
bool ffs_is_short_of_space(const ufsmount *ump)
{
    const fs *fs = ump->um_fs;
    const std::int64_t blocks = (MAXBSIZE >> fs->fs_bshift) + 8;
    const std::int64_t pending = ffs_dbtofrag(fs, fs->fs_pendingblocks);
    const std::int64_t for_users = ffs_free_for_users(ump);
    // Without pending space the answer is no, however little is free, because there is nothing to
    // gain. Otherwise either whole blocks are scarce, or the users' share is small and the pending
    // space would lift it above 0.
    return pending > 0 && (fs->fs_cstotal.cs_nbfree < blocks ||
                           (for_users < ffs_blkstofrags(fs, blocks) && for_users + pending > 0));
}

bool ffs_may_use_reserve(kauth_cred *cred)
{
    return kauth_authorize_system(cred, KAUTH_SYSTEM_FS_RESERVEDSPACE) == 0;
}

/* The reserve is the superuser's, or that of the volume's snapshots. */
static bool may_allocate(const ufsmount *ump, kauth_cred *cred)
{
    // On a volume with snapshots even the superuser's own credential does not reach the reserve;
    // only FSCRED gets as far as the question of privilege.
    return ffs_free_for_users(ump) > 0 ||
           ((cred == FSCRED || !ffs_has_snapshots(ump)) && ffs_may_use_reserve(cred));
}

/* A whole free block, from a place in the group on. -1: none, or not there where it has to be. */
static std::int32_t find_block(const fs *fs, cylinder_group &group, std::int64_t preferred,
                               int flags)
{
    // Places in a group are counted in fragments from its start. The rotor is used if nothing is
    // preferred or the preferred address lies in another group.
    std::int32_t from = group->cg_rotor;
    if (preferred && ffs_dtog(fs, preferred) == std::uint32_t(group->cg_index)) {
        from = ffs_dtogd(fs, ffs_blknum(fs, preferred));
        if (group.all_are(from, fs->fs_frag, true))
            return from;
        // With BA_CONTIG a block elsewhere is of no use, so there is no search.
        if (flags & BA_CONTIG)
            return -1;
    }
    const std::int32_t at = group.find_run(from, fs->fs_frag);
    // Only a search moves the rotor, so that the next one starts where this one ended; a hit at
    // the preferred place leaves it alone.
    if (at >= 0)
        group->cg_rotor = at;
    return at;
}

/* The shortest run that is long enough, or else a new block. */
static std::int32_t find_fragments(const fs *fs, cylinder_group &group, std::int64_t preferred,
                                   int count)
{
    const std::int32_t from = preferred && ffs_dtog(fs, preferred) == std::uint32_t(group->cg_index)
                                  ? ffs_dtogd(fs, preferred)
                                  : std::int32_t{group->cg_frotor};
    // cg_frsum counts the free runs by length. For 3 fragments in blocks of 8, runs of 3 are tried
    // first, then 4 and so on up to 7, so that longer ones are kept. Only then is a whole block
    // broken up, of which 5 fragments stay free.
    for (int length = count; length < fs->fs_frag; length++)
        if (group->cg_frsum[length] > 0)
            return group.find_run(from, length);
    return group->cg_cs.cs_nbfree > 0 ? find_block(fs, group, preferred, 0) : -1;
}

static std::int64_t alloc_in_group(ufsmount *ump, std::uint32_t index, std::int64_t preferred,
                                   int size, int flags)
{
    const fs *fs = ump->um_fs;
    const csum &summary = fs->fs_csp[index];
    const bool whole = size == fs->fs_bsize;
    // The summary in memory spares reading a group that has nothing to offer. For whole blocks the
    // group's own count is looked at again below.
    if (summary.cs_nbfree == 0 && (whole || summary.cs_nffree == 0))
        return 0;
    cylinder_group group(ump, index);
    if (group.error())
        return -group.error();
    const int count = int(ffs_numfrags(fs, size));
    const std::int32_t at =
        whole ? group->cg_cs.cs_nbfree > 0 ? find_block(fs, group, preferred, flags) : -1
              : find_fragments(fs, group, preferred, count);
    if (at < 0)
        return 0;
    // The guard is declared after the group, so the lock is released before the group's destructor
    // runs. The other functions that change a group keep the same order.
    mutex_guard guard(ump->um_lock);
    group.change(at, count, false);
    return ffs_cgbase(fs, index) + at;
}

/* An address, 0 for none, or an error as a negative number. */
static std::int64_t alloc_anywhere(inode *ip, std::int64_t preferred, int size, int flags)
{
    const fs *fs = ip->fs();
    // An address outside the volume counts as no preference, and the search then starts in the
    // group of the inode.
    if (preferred <= 0 || preferred >= fs->fs_size)
        preferred = 0;
    return ffs_hashalloc(fs, preferred ? ffs_dtog(fs, preferred) : ip->group(), preferred,
                         flags & BA_CONTIG, [&](std::uint32_t group, std::int64_t place) {
                             return alloc_in_group(ip->i_ump, group, place, size, flags);
                         });
}

static void count_blocks(inode *ip, int size)
{
    // Counted in device blocks and not in those of the file system, so callers pass bytes, and for
    // a piece that grows only the difference.
    ip->i_din.blocks += ffs_btodb(size);
    ip->i_state |= IN_CHANGED | IN_GROWTH_LATE;
}

static int no_space(ufsmount *ump, kauth_cred *cred)
{
    if (ffs_fserr(ump, cred, "file system full"))
        uprintf("\n%s: write failed, file system is full\n", ump->um_fs->fs_fsmnt);
    return ENOSPC;
}

int ffs_alloc(inode *ip, std::int64_t preferred, int size, int flags, kauth_cred *cred,
              std::int64_t *address)
{
    const fs *fs = ip->fs();
    KASSERT_TEXT(cred != NOCRED, "missing credential");
    KASSERT(size > 0 && size <= fs->fs_bsize && ffs_fragoff(fs, size) == 0);
    *address = 0;
    std::int64_t found = 0;
    // A whole block cannot be put together from single fragments, so without a free one the search
    // is skipped. Smaller pieces may still fit into a broken block.
    if ((size < fs->fs_bsize || fs->fs_cstotal.cs_nbfree > 0) && may_allocate(ip->i_ump, cred))
        found = alloc_anywhere(ip, preferred, size, flags);
    if (found < 0)
        return int(-found);
    if (found > 0) {
        *address = found;
        count_blocks(ip, size);
        return 0;
    }
    // A request for one particular place can fail while much is free, so it gets the error without
    // the message about a full volume.
    return flags & BA_CONTIG ? ENOSPC : no_space(ip->i_ump, cred);
}

/* The fragments behind the old ones, if they are free and in the same block. */
static bool extend_in_place(inode *ip, std::int64_t address, int old_size, int size)
{
    ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    const int had = int(ffs_numfrags(fs, old_size)), wanted = int(ffs_numfrags(fs, size));
    const std::uint32_t index = ffs_dtog(fs, address);
    // A piece may not cross the end of its block. If it starts at fragment 2 of 8 and has 3, it
    // can grow to 5 by taking fragments 5 and 6; for 7 it would need a ninth, and has to move.
    if (ffs_fragnum(fs, address) + wanted > fs->fs_frag ||
        fs->fs_csp[index].cs_nffree < wanted - had)
        return false;
    cylinder_group group(ump, index);
    const std::int32_t from = ffs_dtogd(fs, address) + had;
    // A group with an error counts as one without room, and the caller goes on to look for a new
    // place.
    if (group.error() || !group.all_are(from, wanted - had, true))
        return false;
    mutex_guard guard(ump->um_lock);
    group.change(from, wanted - had, false);
    return true;
}

/*
 * A file that grows step by step would move its end with each step. While there is much space, it
 * therefore gets a whole block at once, and what it does not need yet is free again.
 */
static bool wants_whole_block(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    mutex_guard guard(ump->um_lock);
    const bool by_time = fs->fs_optim == FS_OPTTIME;
    const std::int64_t fragments = fs->fs_cstotal.cs_nffree;
    // The two limits lie apart, so that the choice does not swing back and forth. With a data area
    // of 10000 fragments and a reserve of 5 percent, saving space begins at 300 free fragments and
    // ends at 250. With a reserve below 5 percent it does not end here at all.
    const bool change =
        by_time ? fragments >= fs->fs_dsize * (fs->fs_minfree - 2) / 100
                : fs->fs_minfree >= 5 && fragments <= fs->fs_dsize * fs->fs_minfree / 200;
    if (change) {
        fs->fs_optim = by_time ? FS_OPTSPACE : FS_OPTTIME;
        if (ffs_log_changeopt)
            log(LOG_NOTICE, "%s: optimization changed from %s\n", fs->fs_fsmnt,
                by_time ? "TIME to SPACE" : "SPACE to TIME");
    }
    // This is the choice from before the change, so a new one takes effect with the next call.
    return by_time;
}

// Makes the last piece of a file longer, where it lies or at a new address. The old fragments are
// not released here and no data is copied: if the address differs from the old one, both are left
// to the caller.
int ffs_realloccg(inode *ip, std::int64_t old_address, std::int64_t preferred, int old_size,
                  int size, int flags, kauth_cred *cred, std::int64_t *address)
{
    ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    KASSERT_TEXT(cred != NOCRED, "missing credential");
    if (!may_allocate(ump, cred))
        return no_space(ump, cred);
    if (extend_in_place(ip, old_address, old_size, size)) {
        *address = old_address;
        count_blocks(ip, size - old_size);
        return 0;
    }
    const int request = wants_whole_block(ump) ? int{fs->fs_bsize} : size;
    std::int64_t found = alloc_anywhere(ip, preferred, request, flags);
    // If no whole block was found, the size that is really needed gets a second chance. If one was
    // found at 800 for 3 fragments of 8, the 5 from 803 on are given back at once.
    if (found <= 0 && request > size)
        found = alloc_anywhere(ip, preferred, size, flags);
    else if (request > size)
        ffs_blkfree_cg(ump, found + ffs_numfrags(fs, size), request - size);
    if (found <= 0)
        return found < 0 ? int(-found) : no_space(ump, cred);
    *address = found;
    count_blocks(ip, size - old_size);
    return 0;
}

/* A file that has filled its share of a group goes on in one that is emptier than most. */
static std::int64_t next_section(const fs *fs, std::uint32_t group)
{
    // The search goes once around all groups, beginning with the given one. With 10, 50, 20 and 40
    // free blocks the average is 30, so from group 2 it arrives at group 3. One block is added to
    // the start of the group, so that even in group 0 the address is not 0, which would mean no
    // preference.
    const std::int64_t average = fs->fs_cstotal.cs_nbfree / std::int64_t{fs->fs_ncg};
    for (std::uint32_t i = 0; i < fs->fs_ncg; i++) {
        const std::uint32_t at = (group + i) % fs->fs_ncg;
        if (fs->fs_csp[at].cs_nbfree >= average)
            return ffs_cgbase(fs, at) + fs->fs_frag;
    }
    return 0;
}

std::int64_t ffs_blkpref(inode *ip, daddr_t lbn, int index, std::int64_t previous, int flags)
{
    const fs *fs = ip->fs();
    if (flags & BA_CONTIG)
        return ip->i_first_data_blk + ffs_blkstofrags(fs, lbn);
    // A block goes right behind the one before it, until the index is a multiple of fs_maxbpg.
    // This includes index 0, so the first entry of a table is placed by the rules below.
    if (previous > 0 && previous < fs->fs_size && index % fs->fs_maxbpg != 0)
        return previous + fs->fs_frag;
    // The direct blocks and those of the first indirect block stay in the group of the inode.
    if (lbn < UFS_NDADDR + fs->fs_nindir)
        return ffs_cgbase(fs, ip->group()) + fs->fs_frag;
    // Without a previous block the position in the file spreads the sections: with fs_maxbpg at
    // 2048, block 5000 starts the search 2 groups after that of the inode.
    return next_section(fs, previous ? ffs_dtog(fs, previous) + 1
                                     : ip->group() + std::uint32_t(lbn / fs->fs_maxbpg));
}

// Takes exactly the given fragments and does not look for others. If one of them is in use, the
// answer is EBUSY and nothing has changed. No inode is involved, so the blocks are not counted for
// any file here.
int ffs_blkalloc(ufsmount *ump, std::int64_t address, int size)
{
    const fs *fs = ump->um_fs;
    cylinder_group group(ump, ffs_dtog(fs, address));
    if (group.error())
        return group.error();
    const std::int32_t at = ffs_dtogd(fs, address);
    const int count = int(ffs_numfrags(fs, size));
    if (!group.all_are(at, count, true))
        return EBUSY;
    mutex_guard guard(ump->um_lock);
    group.change(at, count, false);
    return 0;
}
