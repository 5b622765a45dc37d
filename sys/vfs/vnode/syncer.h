/*
 * Writing back what has been in memory long enough. Vnodes with changes stand in a wheel of
 * slots, one for each second to come; mounts remember the slot of their own turn.
 */
#pragma once

#include "vfs/vnode/vnode.h"

extern "C" {
[[noreturn]] void sched_sync(void *);        /* its thread */
[[noreturn]] void sched_sync_served(void *); /* and another one for the files of servers */

extern std::int64_t syncdelay; /* in seconds: files that were written once, whole file systems */
extern std::int64_t filedelay;
extern std::int64_t dirdelay;
extern std::int64_t metadelay; /* blocks of a mounted device, and file systems with a journal */

void vn_syncer_add_to_worklist(vnode *, int delay); /* with the interlock, as the next one */
void vn_syncer_remove_from_worklist(vnode *);
void vfs_syncer_add_to_worklist(mount *); /* with `mnt_updating`, as the next one */
void vfs_syncer_remove_from_worklist(mount *);
}
