/* Directories of NFS servers, for mount("nfs", ...). */
#pragma once

#include "abi/in.h"
#include "abi/nfs.h"

struct nfs_source {
    nfs_args args; /* may be changed before use. They point to the rest, and to the name */
    sockaddr_in server;
    std::uint8_t handle[NFS_MAX_HANDLE];
};

/* Ask a server for a directory: "10.0.0.2:/home". 0; or -1, and `errno`. */
extern "C" int find_nfs_source(const char *name, nfs_source *);
