/*
 * Runs a test in the folder of an NFS server, which is at the far end of the first wire. The same
 * folder is at `/other` as well, as another machine would see it.
 */
#pragma once

#include "check.h"
#include "settings.h"
#include "wire.h"
#include <sys/mount.h>
#include <sys/nfs.h>
#include <sys/stat.h>

/* The folder at a path, for a scope. */
class served_folder
{
public:
    explicit served_folder(const char *path, int socket_type = SOCK_STREAM) : path_(path)
    {
        nfs_source source;
        mkdir(path, 0755);
        CHECK(find_nfs_source("10.0.0.2:/run/root", &source) == 0);
        source.args.sotype = socket_type;
        CHECK(mount("nfs", path, 0, &source.args, sizeof(source.args)) == 0);
    }
    ~served_folder()
    {
        /* Files that were removed while they were open go by and by. */
        while (unmount(path_, 0) != 0 && errno == EBUSY)
            poll(nullptr, 0, 100);
    }
    served_folder(const served_folder &) = delete;
    served_folder &operator=(const served_folder &) = delete;

private:
    const char *path_;
};

inline int run_on_server(int (*test)())
{
    both_wires wires;
    set_longest_wait(0); /* the server is another machine's, and may be busy */
    served_folder here("/mnt"), there("/other", SOCK_DGRAM);
    CHECK(chdir("/mnt") == 0);
    const int status = test();
    CHECK(chdir("/") == 0);
    return status || failed_checks;
}
