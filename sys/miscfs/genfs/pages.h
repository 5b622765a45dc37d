/* Pages of files that lie in blocks on a device: how they come into memory and go back. */
#pragma once

#include "uvm/page/page.h"
#include "vfs/vnode/vnode_ops.h"

enum uio_rw : int;
struct uio;

extern "C" {
int genfs_getpages(vop_getpages_args *);
int genfs_putpages(vop_putpages_args *);
int genfs_compat_getpages(vop_getpages_args *); /* by VOP_READ() */

/* The same; a busy page that is in the way is told. */
int genfs_do_putpages(vnode *, off_t start, off_t end, int flags, vm_page **busy);

/* Transfer a part of a file from or to kernel addresses. An asynchronous one ends in `done`. */
int genfs_do_io(vnode *, off_t, vaddr_t, std::size_t length, int flags, uio_rw,
                void (*done)(buf *));
/* Of the current thread, and of the file system. */
void genfs_count_transfer(vnode *, uio_rw, bool async);

/* As much of a request as can go straight to or from the program's memory. */
void genfs_directio(vnode *, uio *, int ioflag);
extern int genfs_maxdio; /* bytes of one such transfer */

void genfs_rel_pages(vm_page **, unsigned npages); /* of a read that failed */
}

/* Of a file's blocks and of its device's, as powers of two. */
struct block_shifts {
    int fs;
    int dev;
};
block_shifts genfs_block_shifts(const vnode *);
