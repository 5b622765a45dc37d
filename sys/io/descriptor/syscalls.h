/* The calls that use descriptors, and what other calls share with them. */
#pragma once

#include "abi/poll.h"
#include "kern/base/user_ptr.h"

struct file;
struct flock;
struct iovec;
struct lwp;
struct stat;

/* Members of type `user_ptr` are addresses in the program: what they point to goes through copyin
   and copyout. */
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

/* `iovp` leads to an array of `iovcnt` entries. The count is signed, so a negative one can arrive
   here. The write call has the same layout and uses this type. */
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

/* Closing uses this type as well, so a member added for one call appears in the other. */
struct sys_dup_args {
    std::int32_t fd;
};
using sys_close_args = sys_dup_args;

struct sys_dup2_args {
    std::int32_t from;
    std::int32_t to;
};

struct sys_dup3_args {
    std::int32_t from;
    std::int32_t to;
    std::int32_t flags;
};

struct sys_pipe2_args {
    user_ptr<int> fildes;
    std::int32_t flags;
};

/* What `arg` means depends on `cmd`; F_CLOSEM, for one, is called with null there. */
struct sys_fcntl_args {
    std::int32_t fd;
    std::uint32_t cmd;
    user_ptr<void> arg; /* or a number */
};

struct sys___fstat50_args {
    std::int32_t fd;
    /* Written only when the file has told its status without an error. */
    user_ptr<struct stat> sb;
};

struct sys_fpathconf_args {
    std::int32_t fd;
    /* One of the PC_ names; pipes and sockets know PC_PIPE_BUF alone. */
    std::int32_t name;
};

struct sys_flock_args {
    std::int32_t fd;
    std::int32_t how;
};

struct sys___posix_fadvise50_args {
    std::int32_t fd;
    /* Keeps `offset` at byte 8, also where a 64-bit number may be aligned to 4. */
    std::int32_t pad;
    off_t offset;
    off_t len;
    std::int32_t advice;
};

struct sys_eventfd_args {
    std::uint32_t val;
    std::int32_t flags;
};

struct sys_timerfd_create_args {
    /* CLOCK_REALTIME or CLOCK_MONOTONIC; others give EINVAL. */
    clockid_t clock_id;
    std::int32_t flags;
};

struct sys_timerfd_settime_args {
    std::int32_t fd;
    std::int32_t flags;
    user_ptr<const itimerspec> new_value;
    /* May be null, when the program does not want the former setting. */
    user_ptr<itimerspec> old_value;
};

struct sys_timerfd_gettime_args {
    std::int32_t fd;
    user_ptr<itimerspec> curr_value;
};

/* The sets are bits, the lowest one of each word first. */
struct sys___select50_args {
    /* The highest descriptor to look at, plus one. With words of 32 bits, descriptor 35 is bit 3
       of the second word in each set. */
    std::int32_t nd;
    user_ptr<std::uint32_t> in;
    user_ptr<std::uint32_t> ou;
    user_ptr<std::uint32_t> ex;
    user_ptr<const timeval> tv;
};

/* Differs from the select above in the finer time limit and in the signal mask, which holds for
   the wait. */
struct sys___pselect50_args {
    std::int32_t nd;
    user_ptr<std::uint32_t> in;
    user_ptr<std::uint32_t> ou;
    user_ptr<std::uint32_t> ex;
    user_ptr<const timespec> ts;
    user_ptr<const sigset_t> mask;
};

struct sys_poll_args {
    user_ptr<pollfd> fds;
    std::uint32_t nfds;
    std::int32_t timeout; /* in milliseconds, or INFTIM */
};

/* As poll, but with a limit in nanoseconds and a signal mask for the time of the wait. */
struct sys___pollts50_args {
    user_ptr<pollfd> fds;
    std::uint32_t nfds;
    user_ptr<const timespec> ts;
    user_ptr<const sigset_t> mask;
};

extern "C" {
/* The return value is an error number, or 0; what the program gets as its result goes through the
   `register_t`. */
int sys_read(lwp *, const sys_read_args *, register_t *);
int sys_write(lwp *, const sys_write_args *, register_t *);
int sys_readv(lwp *, const sys_readv_args *, register_t *);
int sys_writev(lwp *, const sys_writev_args *, register_t *);
int sys_ioctl(lwp *, const sys_ioctl_args *, register_t *);

/* At a place of its own, or null for the file's: ESPIPE when it has none. */
int read_at(const sys_read_args *, off_t *offset, register_t *moved);
int write_at(const sys_write_args *, off_t *offset, register_t *moved);

/* At the file's own offset when none is given; ESPIPE when it has none. */
int do_filereadv(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);
int do_filewritev(int fd, const iovec *, int iovcnt, off_t *offset, int flags, register_t *);

/* How many are ready goes to the result. A null time limit: for ever; a null mask: as it is. */
int selcommon(register_t *, int nd, user_ptr<std::uint32_t> in, user_ptr<std::uint32_t> ou,
              user_ptr<std::uint32_t> ex, timespec *limit, const sigset_t *mask);
/* The array stays in the program's memory, while the limit and the mask have to be in the kernel's
   already. */
int pollcommon(register_t *, user_ptr<pollfd>, unsigned nfds, timespec *limit,
               const sigset_t *mask);

int sys_dup(lwp *, const sys_dup_args *, register_t *);
int sys_dup2(lwp *, const sys_dup2_args *, register_t *);
int sys_dup3(lwp *, const sys_dup3_args *, register_t *);
int dodup(lwp *, int from, int to, int flags, register_t *);
int sys_close(lwp *, const sys_close_args *, register_t *);
int sys_fcntl(lwp *, const sys_fcntl_args *, register_t *);
int sys___fstat50(lwp *, const sys___fstat50_args *, register_t *);
/* Fills a struct in the kernel, so that kernel code can use it without a program's address. */
int do_sys_fstat(int fd, struct stat *);
int sys_fpathconf(lwp *, const sys_fpathconf_args *, register_t *);
int sys_flock(lwp *, const sys_flock_args *, register_t *);
int do_fcntl_lock(int fd, unsigned command, flock *); /* F_GETLK changes it */
int sys___posix_fadvise50(lwp *, const sys___posix_fadvise50_args *, register_t *);
/* Returns its error as such, whereas the system call above stores it as the result and returns 0. */
int do_posix_fadvise(int fd, off_t offset, off_t length, int advice);
int sys_pipe(lwp *, const void *, register_t *); /* both descriptors are results */
int sys_pipe2(lwp *, const sys_pipe2_args *, register_t *);
int sys_eventfd(lwp *, const sys_eventfd_args *, register_t *);
int do_eventfd(lwp *, unsigned value, int flags, register_t *);

int sys_timerfd_create(lwp *, const sys_timerfd_create_args *, register_t *);
int sys_timerfd_settime(lwp *, const sys_timerfd_settime_args *, register_t *);
int sys_timerfd_gettime(lwp *, const sys_timerfd_gettime_args *, register_t *);
/* The new descriptor goes to the result, and only on success. */
int do_timerfd_create(lwp *, clockid_t, int flags, register_t *);
/* Both values are the kernel's. Nothing is put in the `register_t`, which may be null. */
int do_timerfd_settime(lwp *, int fd, int flags, const itimerspec *value, itimerspec *old,
                       register_t *); /* `old` may be null */
int do_timerfd_gettime(lwp *, int fd, itimerspec *);

int sys___select50(lwp *, const sys___select50_args *, register_t *);
int sys___pselect50(lwp *, const sys___pselect50_args *, register_t *);
int sys_poll(lwp *, const sys_poll_args *, register_t *);
int sys___pollts50(lwp *, const sys___pollts50_args *, register_t *);
}
