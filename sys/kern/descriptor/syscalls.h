/* Read, write and ioctl calls, and what other calls share with them. */
#pragma once

#include "abi/uio.h"

struct file;
struct lwp;

struct sys_read_args {
    std::int32_t fd;
    vaddr_t buf;
    std::uint32_t nbyte;
};
using sys_write_args = sys_read_args;

struct sys_readv_args {
    std::int32_t fd;
    vaddr_t iovp;
    std::int32_t iovcnt;
};
using sys_writev_args = sys_readv_args;

struct sys_ioctl_args {
    std::int32_t fd;
    std::uint32_t com;
    vaddr_t data;
};

extern "C" {
int sys_read(lwp *, const sys_read_args *, register_t *);
int sys_write(lwp *, const sys_write_args *, register_t *);
int sys_readv(lwp *, const sys_readv_args *, register_t *);
int sys_writev(lwp *, const sys_writev_args *, register_t *);
int sys_ioctl(lwp *, const sys_ioctl_args *, register_t *);

/* Of a descriptor that was looked up and is open for it. The lookup ends here. */
int dofileread(int fd, file *, void *buffer, std::size_t, off_t *offset, int flags, register_t *);
int dofilewrite(int fd, file *, const void *buffer, std::size_t, off_t *offset, int flags,
                register_t *);

/* At the file's own offset when none is given; ESPIPE when it has none. */
int do_filereadv(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);
int do_filewritev(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);
}
