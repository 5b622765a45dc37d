/*
 * Advisory locks on parts of files. Nobody is kept from reading or writing by them: they bind only
 * those who ask for them.
 *
 * A process owns the locks of fcntl(), an open file those of flock(). Each file's are a list; the
 * vnodes of a device have one together.
 */
#pragma once

#include "vfs/vnode/vnode_ops.h"

struct lockf;
struct proc;

extern "C" {
void lf_init();
int lf_advlock(vop_advlock_args *, lockf **head, off_t size);

int vn_advlock(vop_advlock_args *); /* with the list and the size of the vnode itself */

/* The file is taken away from the vnode: the locks go, and who waits by way of it fails. */
void lf_purge(lockf **head, const vnode *);

/* Other processes may still have the descriptors, by which locks are given back otherwise. */
void lf_process_exit(proc *);
}
