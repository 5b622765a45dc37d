/*
 * Who has a file open for writing, and has still to hear that some of it is lost.
 *
 * Most data goes to the server when nobody waits for it. What the server refuses then, all who
 * write to the file are told once: at the next write, fsync or close. A process is known by its
 * number and its start. Those that were given the open file by another one share `n_error`.
 *
 * The list changes with the vnode's lock and its interlock, what stands in it with the interlock.
 */
#pragma once

#include "nfs/node/nfsnode.h"

extern "C" {
/* The current process opens the file for writing; and what it is told when it closes it. */
void nfs_begin_writing(nfsnode *);
int nfs_end_writing(nfsnode *);
void nfs_forget_writers(nfsnode *); /* the node goes, whoever has it open */

void nfs_note_write_error(nfsnode *, int error);
int nfs_take_write_error(nfsnode *); /* for the current process. 0: it has heard all */
}
