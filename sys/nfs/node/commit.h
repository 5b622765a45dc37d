/*
 * What becomes of unstable writes: the server may lose such bytes until a COMMIT covers them. Each
 * file has a range that must still be committed, and one that was. The first may hold bytes that
 * need no COMMIT, because one more does no harm. The second holds nothing but bytes that a COMMIT
 * covered, because these are never sent again: where two pieces of them leave a gap, only the
 * longer one is remembered.
 */
#pragma once

#include "nfs/node/nfsnode.h"
#include "uvm/page/page.h"

/* Of pages: sent in an unstable write, and to be committed or sent once more. */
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

/* All that had to be committed was. */
void nfs_merge_commit_ranges(vnode *vp) REQUIRES(VTONFS(vp)->n_commitlock);

/* The server restarted: whatever it had not committed is to be written again. */
void nfs_clearcommit(mount *);
}
