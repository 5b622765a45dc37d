/* Open files that are vnodes. */
#pragma once

#include "io/descriptor/file.h"
#include "vfs/vnode/vnode.h"

extern "C" {
extern const fileops vnops;

int vn_readdir(file *, char *buffer, uio_seg, unsigned count, int *done, lwp *, off_t **cookies,
               int *ncookies);

/* Moves an open union directory on to the one below; or null. EJUSTRETURN: it did not. */
extern int (*vn_union_readdir_hook)(vnode **, file *, lwp *);

/* Like those for vnodes, and who has the file open hears what is lost of it. */
int vn_fsync_file(file *, int flags, off_t from = 0, off_t to = 0);
int vn_close_file(file *);

/* EFBIG, and SIGXFSZ, when a write would go beyond the process's limit. */
int enforce_rlimit_fsize(vnode *, uio *, int ioflag);

/* One extended attribute, for the kernel itself. */
int vn_extattr_get(vnode *, int ioflag, int attrnamespace, const char *name, std::size_t *length,
                   char *buffer, lwp *);
int vn_extattr_set(vnode *, int ioflag, int attrnamespace, const char *name, std::size_t length,
                   const char *buffer, lwp *);
int vn_extattr_rm(vnode *, int ioflag, int attrnamespace, const char *name, lwp *);
}

/*
 * Move the offset of a file that nobody else has open, without the vnode. False: that does not do.
 */
bool vn_seek_own(file *, off_t delta, int whence, off_t *offset);

int vn_mmap(file *, off_t *offset, std::size_t, int prot, int *flags, int *advice, uvm_object **,
            int *maxprot);
