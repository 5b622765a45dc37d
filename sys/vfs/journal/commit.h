/* What the parts of the journal's writer tell each other. */
#pragma once

#include "vfs/journal/wapbl.h"

inline constexpr int MOST_DEALLOCATIONS = 8192; /* runs; from the half on there is a commit */

/* What the next commit writes to the log, as things stand; and what it may. */
std::size_t wapbl_transaction_len(const wapbl *wl) REQUIRES(wl->wl_mtx);
/* Of that, the list of files without a name. */
std::size_t wapbl_inodes_len(const wapbl *wl) REQUIRES(wl->wl_mtx);
/* The other half of the log has blocks that are not at home. */
inline std::size_t wapbl_capacity(const wapbl *wl)
{
    return std::size_t(wl->wl_log.jl_circ_size) / 2;
}

/* Unless there was one since `wl_commits` was read. EIO: the journal has failed. */
int wapbl_commit(wapbl *, unsigned commits);
void wapbl_fail(wapbl *, int error);
void wapbl_forget_old_commits(wapbl *wl) REQUIRES(wl->wl_mtx); /* whose blocks are at home */
void wapbl_call_sender(wapbl *wl) REQUIRES(wl->wl_mtx);        /* for all that the log has now */
void wapbl_homeward(work *, void *journal);                    /* what its thread does */
