/* For those who have to do with file systems without being one: they are told of unmounts. */
#pragma once

#include "lib/libkern/list.h"

struct mount;

struct vfs_hooks {
    list_link<vfs_hooks> vfs_hooks_list;
    void (*vh_unmount)(mount *); /* or null, as the next */
    int (*vh_reexport)(mount *, const char *path,
                       void *exports); /* who may mount it over the network */
};

extern "C" {
void vfs_hooks_init();
int vfs_hooks_attach(vfs_hooks *);
int vfs_hooks_detach(vfs_hooks *); /* ESRCH */
void vfs_hooks_unmount(mount *);
int vfs_hooks_reexport(mount *, const char *path,
                       void *exports); /* EJUSTRETURN: nobody does that */
}
