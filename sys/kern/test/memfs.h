/*
 * A small file system in memory, which carries the tests. It has files, directories, links and
 * device nodes with owners and modes, and forgets everything when it is unmounted.
 */
#pragma once

#include "vfs/mount/mount.h"

extern "C" {
extern vfsops memfs_vfsops;
}

/* Mounts one as the root, with the test programs in /bin. */
void mount_test_root();

/* A file that has no name, with these contents, which it does not copy. Referenced, unlocked. */
vnode *memfs_file(const void *contents, std::size_t size);

/* Nodes that there are in all: what tests leave behind. */
unsigned memfs_node_count();
