/*
 * Advisory locks on parts of files. Nobody is kept from reading or writing by them: they bind only
 * those who ask for them.
 *
 * A process owns the locks of fcntl(), an open file those of flock(). The file system keeps a list
 * head for each file and hands it over with the operation's arguments and the file's size.
 */
#pragma once

#include "vfs/vnode/vnode_ops.h"

struct lockf;

extern "C" {
void lf_init();
int lf_advlock(vop_advlock_args *, lockf **head, off_t size);
}
