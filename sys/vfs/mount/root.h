/* The root file system. */
#pragma once

#include "abi/types.h"

struct vnode;

extern "C" {
extern time_t rootfstime; /* when it was last written, as it says itself */
void setrootfstime(time_t);

extern vnode *rootvp; /* the disk that it is on */

void vfsinit(); /* the whole file layer, before there is any file system */
int vfs_mountroot();
void vfs_enter_root(); /* the only mount that there is becomes the root */
}
