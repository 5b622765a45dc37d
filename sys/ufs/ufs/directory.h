/*
 * The entries of directories.
 *
 * ufs_lookup() leaves in the directory's inode where a name is, or where there is room for it, and
 * the change that follows works there. Entries come from a disk: none is used before it was found
 * to be whole. What is damaged is reported, and the rest of its chunk left alone.
 */
#pragma once

#include "kern/signal/in_sleep.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/dir.h"
#include "ufs/ufs/inode.h"

struct componentname;

int ufs_lookup(vop_lookup_args *);
int ufs_readdir(vop_readdir_args *);

/* The usual entry: whole, and used. Where none fits in, none is read: the block may end there. */
inline bool ufs_is_whole(const direct *entry, unsigned at)
{
    const unsigned left = UFS_DIRBLKSIZ - at % UFS_DIRBLKSIZ;
    if (left < ufs_dirsiz(1))
        return false;
    const unsigned length = entry->reclen, namlen = entry->namlen;
    return length % 4 == 0 && length <= left && namlen != 0 && length >= ufs_dirsiz(namlen) &&
           entry->name[namlen] == '\0';
}

/* Its message, or null when an entry is whole; `at` is its place in its block. */
const char *ufs_dirbadentry(const direct *, int at);
int ufs_dirbad(inode *, off_t, const char *message); /* EIO */

/* The directory's block at an offset, and the entry there. */
int ufs_blkatoff(vnode *, off_t, direct **, buf **, int flags);

/* Changes, inside a transaction of the journal. The last two also take a link from a file. */
void ufs_makedirentry(const inode *, const componentname *, direct *);
int ufs_direnter(vnode *directory, const ufs_lookup_results &, direct *, const componentname *);
int ufs_dirremove(vnode *directory, const ufs_lookup_results &, inode *loser,
                  std::uint32_t name_flags);
/* The same with the entry's block, which goes with it; to hide a name is to make it a whiteout. */
int ufs_remove_entry(inode *directory, buf *, const ufs_lookup_results &, inode *loser, bool hide);

/*
 * A lookup for removing a file that is in the name cache leaves the directory alone: its entry is
 * first looked for when it goes. Who needs its place before that asks for it here.
 */
int ufs_remove_name(vnode *directory, componentname *, inode *loser);
int ufs_find_place(vnode *directory, componentname *);
int ufs_dirrewrite(inode *directory, off_t, inode *loser, std::uint32_t number, std::uint8_t type,
                   std::uint32_t state);
int ufs_expect_empty(inode *, ino_t parent); /* but for "." and "..". ENOTEMPTY */

/* Removed: it has lost its entries, but somebody still has it open. */
inline bool ufs_rmdired_p(const vnode *vp)
{
    return VTOI(vp)->i_din.size == 0;
}

/*
 * Calls `visit(entry, offset)` for each entry until it answers false. On a damaged volume there may
 * be no end of them: who has been killed gets EINTR.
 */
template <class Visit>
int ufs_each_entry(inode *dp, off_t from, Visit visit)
{
    vnode *dvp = ITOV(dp);
    const off_t end = off_t(dp->i_din.size);
    const int block = dp->fs()->fs_bsize;
    for (off_t offset = from; offset < end;) {
        direct *entry;
        buf_guard bp;
        if (offset != from && is_killed(curlwp))
            return EINTR;
        if (int error = ufs_blkatoff(dvp, offset, &entry, bp.out(), 0))
            return error;
        const off_t block_end = min((offset & -off_t{block}) + block, end);
        while (offset < block_end) {
            if (const char *message = ufs_dirbadentry(entry, int(offset % UFS_DIRBLKSIZ)))
                return ufs_dirbad(dp, offset, message);
            if (!visit(*entry, offset))
                return 0;
            const int length = entry->reclen;
            offset += length;
            entry = reinterpret_cast<direct *>(reinterpret_cast<char *>(entry) + length);
        }
    }
    return 0;
}

/*
 * With a journal, ENOSPC if the last name of a file would go that is in use: there is a limit to
 * files without a name.
 */
int ufs_check_unnamed(const vnode *, const componentname *);
inline int ufs_may_lose_name(const vnode *vp, const componentname *cnp)
{
    if (vp->v_mount->mnt_wapbl && vrefcnt(vp) > 1)
        if (int error = ufs_check_unnamed(vp, cnp))
            return error;
    return ffs_check_copies(VTOI(vp));
}
/* A file gets or loses names. The record is written before an entry can name it. */
int ufs_change_links(inode *, int by, int update_flags);
