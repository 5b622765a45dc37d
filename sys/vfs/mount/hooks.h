/* For those who have to do with file systems without being one: they are told of unmounts. */
#pragma once

#include "kern/base/user_ptr.h"
#include "lib/libkern/list.h"

struct mount;

struct vfs_hooks {
    list_link<vfs_hooks> vfs_hooks_list;
    void (*vh_unmount)(mount *); /* or null, as the next */
    /* Who may mount it over the network. */
    int (*vh_reexport)(mount *, user_ptr<const char> path, void *exports);
};

extern "C" {
void vfs_hooks_init();
int vfs_hooks_attach(vfs_hooks *);
int vfs_hooks_detach(vfs_hooks *); /* ESRCH */
void vfs_hooks_unmount(mount *);
/* EJUSTRETURN: nobody does that. */
int vfs_hooks_reexport(mount *, user_ptr<const char> path, void *exports);
}
