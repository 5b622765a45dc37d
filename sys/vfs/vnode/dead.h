/*
 * Where vnodes are that have lost their file system, and devices that no node names. Whatever is
 * done to a dead vnode fails without harm.
 */
#pragma once

#include "vfs/mount/mount.h"

extern "C" {
extern vfsops dead_vfsops;
extern vnodeop_t *dead_vnodeop_p;
extern const vnodeopv_desc dead_vnodeop_opv_desc;
}
