/*
 * What becomes of unstable writes: the server may lose such bytes until a COMMIT covers them.
 *
 * A page that was sent in one stays dirty, and is marked. As long as it has the mark, its bytes are
 * those that the server got, and instead of being written once more it can be committed. Whoever
 * wants to change it has to ask for that, because it is read-only as well, and takes the mark away.
 *
 * Each file has a range that must still be committed, and one that was. The first may hold bytes
 * that need no COMMIT, because one more does no harm. The second holds nothing but bytes that a
 * COMMIT covered, because these are never sent again: where two pieces of them leave a gap, only
 * the longer one is remembered.
 *
 * When the server restarts, all of this is void. Each file finds that out by itself, before it is
 * used the next time: `nm_restarts` has changed then.
 */
#pragma once

#include "nfs/node/nfsnode.h"
#include "uvm/page/page.h"

/* The mark. A page that has it and is not busy is dirty and read-only, too. */
inline constexpr unsigned PG_NEEDS_COMMIT = PG_PAGER1;

extern "C" {
/* Does it hold all of the bytes? */
bool nfs_in_committed_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);
bool nfs_in_tobecommitted_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);

void nfs_add_committed_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);
/* After an unstable write: what was committed there before does not count any more. */
void nfs_add_tobecommitted_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);
void nfs_del_committed_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);
void nfs_del_tobecommitted_range(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);

/* The server could not commit it, and may have lost it: its pages have to be sent once more. */
void nfs_forget_sent(vnode *vp, off_t, off_t length) REQUIRES(VTONFS(vp)->n_commitlock);

/* All that had to be committed was. */
void nfs_merge_commit_ranges(vnode *vp) REQUIRES(VTONFS(vp)->n_commitlock);

/* For genfs_ops: pages that only have to be committed do not go together with others. */
void nfs_gop_putrange(vnode *, off_t, off_t *low, off_t *high);

/* The server restarted: whatever it had not committed is to be written again. */
void nfs_clearcommit(mount *);
/*
 * Has it done so since the file was written? Then forget the ranges, and what its pages are marked
 * with. With `nm_verflock`.
 */
void nfs_check_restarts(vnode *vp) EXCLUDES(VTONFS(vp)->n_commitlock);
}
