/* Read, write and ioctl calls, and what other calls share with them. */
#pragma once

#include "kern/base/user_ptr.h"

struct file;
struct iovec;
struct lwp;

struct sys_read_args {
    std::int32_t fd;
    user_ptr<void> buf;
    std::uint32_t nbyte;
};

struct sys_write_args {
    std::int32_t fd;
    user_ptr<const void> buf;
    std::uint32_t nbyte;
};

struct sys_readv_args {
    std::int32_t fd;
    user_ptr<const iovec> iovp;
    std::int32_t iovcnt;
};
using sys_writev_args = sys_readv_args;

struct sys_ioctl_args {
    std::int32_t fd;
    std::uint32_t com;
    user_ptr<void> data;
};

extern "C" {
int sys_read(lwp *, const sys_read_args *, register_t *);
int sys_write(lwp *, const sys_write_args *, register_t *);
int sys_readv(lwp *, const sys_readv_args *, register_t *);
int sys_writev(lwp *, const sys_writev_args *, register_t *);
int sys_ioctl(lwp *, const sys_ioctl_args *, register_t *);

/* Of a descriptor that was looked up and is open for it. The lookup ends here. */
int dofileread(int fd, file *, user_ptr<void>, std::size_t, off_t *offset, int flags, register_t *);
int dofilewrite(int fd, file *, user_ptr<const void>, std::size_t, off_t *offset, int flags,
                register_t *);

/* At the file's own offset when none is given; ESPIPE when it has none. */
int do_filereadv(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);
int do_filewritev(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);
}
