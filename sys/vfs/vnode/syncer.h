/*
 * Writing back what has been in memory long enough. Vnodes with changes stand in a wheel of
 * slots, one for each second to come; mounts remember when their own turn comes.
 */
#pragma once

#include "kern/sched/priorities.h"
#include "vfs/vnode/vnode.h"

inline constexpr int SYNCER_PRIORITY = PRI_XCALL - 3 * schedppq;

extern "C" {
[[noreturn]] void sched_sync(void *); /* its thread */

/* This mount has a thread of its own, which may wait for a server or a disk: all but the root. */
int vfs_syncer_start(mount *);
void vfs_syncer_wake(const mount *); /* vnodes of such a mount are to go; soon, not at once */
void vfs_syncer_hurry();             /* all such mounts take their turns at once */
void vfs_syncer_end(mount *);        /* with its last reference, if there is such a thread */

extern std::int64_t syncdelay; /* in seconds: files that were written once, whole file systems */
extern std::int64_t filedelay;
extern std::int64_t dirdelay;
extern std::int64_t metadelay; /* blocks of a mounted device, and file systems with a journal */

/* What has changed in the files of a local mount. It need only be referenced: it is not kept busy.
 */
void vfs_write_files(mount *);

void vn_syncer_add_to_worklist(vnode *vp, std::int64_t delay) REQUIRES(vp->v_interlock);
void vn_syncer_postpone(vnode *vp); /* somebody else writes all that it has now */
void vn_syncer_remove_from_worklist(vnode *vp) REQUIRES(vp->v_interlock);
void vfs_syncer_add_to_worklist(mount *mp) REQUIRES(mp->mnt_updating);
void vfs_syncer_remove_from_worklist(mount *mp) REQUIRES(mp->mnt_updating);
}
