/* The settings of a mount: as a program gives them, and as the server can live with them. */
#pragma once

#include "nfs/nfsmount.h"

/*
 * For a new mount, and for one that changes. Where that takes another socket, the next call has it.
 */
void nfs_decode_args(nfsmnt *, const nfs_args &);

/* Those of the mount. The buffer for the server's address stays as it is. */
void nfs_describe_args(const nfsmnt *, nfs_args *);
