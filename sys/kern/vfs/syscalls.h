/* System calls for files by name. */
#pragma once

#include "kern/base/user_ptr.h"

struct file;
struct lwp;
struct pathbuf;
struct vnode;

struct sys_open_args {
    user_ptr<const char> path;
    std::int32_t flags;
    std::int32_t mode;
};

struct sys_openat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    std::int32_t oflags;
    std::int32_t mode;
};

struct sys___getcwd_args {
    user_ptr<char> bufp;
    std::uint32_t length;
};

extern "C" {
int sys_open(lwp *, const sys_open_args *, register_t *);
int sys_openat(lwp *, const sys_openat_args *, register_t *);
int sys_sync(lwp *, const void *, register_t *);
int sys___getcwd(lwp *, const sys___getcwd_args *, register_t *);

/* Open a file as a new descriptor of the current process. The directory may be null. */
int do_open(lwp *, vnode *directory, pathbuf *, int flags, int mode, int *fd);
int fd_open(const char *path, int flags, int mode, int *fd);
/* Put an opened and locked vnode into a new file; on an error, everything is given back. */
int open_setfp(lwp *, file *, vnode *, int fd, int flags);
}
