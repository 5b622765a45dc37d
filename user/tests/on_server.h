/* Runs a test in the folder of an NFS server, which is at the far end of the first wire. */
#pragma once

#include "check.h"
#include "wire.h"
#include <sys/mount.h>
#include <sys/nfs.h>
#include <sys/stat.h>

inline int run_on_server(int (*test)(), int socket_type = SOCK_STREAM)
{
    both_wires wires;
    nfs_source source;
    mkdir("/mnt", 0755);
    if (find_nfs_source("10.0.0.2:/run/root", &source) != 0) {
        print("no server: ", errno);
        return 1;
    }
    source.args.sotype = socket_type;
    if (mount("nfs", "/mnt", 0, &source.args, sizeof(source.args)) != 0) {
        print("no mount: ", errno);
        return 1;
    }
    CHECK(chdir("/mnt") == 0);
    const int status = test();
    CHECK(chdir("/") == 0);
    while (unmount("/mnt", 0) != 0 && errno == EBUSY)
        poll(nullptr, 0, 100); /* hidden names of removed files go by and by */
    return status || failed_checks;
}
