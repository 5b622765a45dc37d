/* Vnodes and mounts in words: for reports, and for the debugger, which prints in its own way. */
#pragma once

#include "vfs/mount/mount.h"

using vfs_print_function = void(const char *format, ...);

extern "C" {
void vprint(const char *label, vnode *); /* the label may be null */
void vprint_common(vnode *, const char *prefix, vfs_print_function *);
void printlockedvnodes();

/* With `full`, also what belongs to them. No locks. */
void vfs_buf_print(buf *, int full, vfs_print_function *);
void vfs_vnode_print(vnode *, int full, vfs_print_function *);
void vfs_vnode_lock_print(void *lock, int full, vfs_print_function *);
void vfs_mount_print(mount *, int full, vfs_print_function *);
void vfs_mount_print_all(int full, vfs_print_function *);
}
