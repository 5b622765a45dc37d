/* Flags of open files, as programs see them, and the record of a lock on a part of a file. */
#pragma once

#include "abi/types.h"

enum : int {
    O_RDONLY = 0x0,
    O_WRONLY = 0x1,
    O_RDWR = 0x2,
    O_ACCMODE = 0x3,
    O_NONBLOCK = 0x4,
    O_APPEND = 0x8,
    O_SHLOCK = 0x10, /* with a lock on the whole file, shared or */
    O_EXLOCK = 0x20, /* exclusive */
    O_ASYNC = 0x40,
    O_SYNC = 0x80,
    O_NOFOLLOW = 0x100, /* a symbolic link is an error */
    O_CREAT = 0x200,
    O_TRUNC = 0x400,
    O_EXCL = 0x800,
    O_NOCTTY = 0x8000,
    O_DSYNC = 0x10000,
    O_RSYNC = 0x20000,
    O_ALT_IO = 0x40000,
    O_DIRECT = 0x80000,
    O_DIRECTORY = 0x200000, /* or an error, as the next but one */
    O_CLOEXEC = 0x400000,
    O_SEARCH = 0x800000,
    O_NOSIGPIPE = 0x1000000,
    O_REGULAR = 0x2000000,
    O_EXEC = 0x4000000,
};

/* In place of a descriptor: where the process is. */
inline constexpr int AT_FDCWD = -100;

/* Flags of the calls that take a directory. */
enum : int {
    AT_EACCESS = 0x100, /* by the effective ids */
    AT_SYMLINK_NOFOLLOW = 0x200,
    AT_SYMLINK_FOLLOW = 0x400,
    AT_REMOVEDIR = 0x800,
};

/* What access() asks for; nothing: is it there? */
enum : int {
    F_OK = 0,
    X_OK = 1,
    W_OK = 2,
    R_OK = 4,
};

/* Commands of fcntl(). */
enum : unsigned {
    F_DUPFD = 0,
    F_GETFD = 1,
    F_SETFD = 2,
    F_GETFL = 3,
    F_SETFL = 4,
    F_GETOWN = 5,
    F_SETOWN = 6,
    F_GETLK = 7,
    F_SETLK = 8,
    F_SETLKW = 9,
    F_CLOSEM = 10, /* this descriptor and all above it */
    F_MAXFD = 11,
    F_DUPFD_CLOEXEC = 12,
    F_GETNOSIGPIPE = 13,
    F_SETNOSIGPIPE = 14,
    F_GETPATH = 15,

    /* The commands of file systems say how large their argument is, and which way it goes. */
    FSC_CONTROL = 0x80000000,
    FSC_VOID = 0x40000000,
    FSC_OUT = 0x20000000,
    FSC_IN = 0x10000000,
};

constexpr unsigned FSCPARM_LEN(unsigned command)
{
    return command >> 16 & 0xfff;
}

inline constexpr int FD_CLOEXEC = 1;

/* What flock() is asked for. */
enum : int {
    LOCK_SH = 1,
    LOCK_EX = 2,
    LOCK_NB = 4, /* do not wait */
    LOCK_UN = 8,
};

/* How a part of a file will be used. */
enum : int {
    POSIX_FADV_NORMAL = 0,
    POSIX_FADV_RANDOM = 1,
    POSIX_FADV_SEQUENTIAL = 2,
    POSIX_FADV_WILLNEED = 3,
    POSIX_FADV_DONTNEED = 4,
    POSIX_FADV_NOREUSE = 5,
};

/* `l_type`; also what is asked of a file's lock operation. */
enum : std::int16_t {
    F_RDLCK = 1,
    F_UNLCK = 2,
    F_WRLCK = 3,
};

enum : int {
    SEEK_SET = 0,
    SEEK_CUR = 1,
    SEEK_END = 2,
};

struct flock {
    off_t l_start;
    off_t l_len; /* 0: to the end, wherever that will be */
    pid_t l_pid;
    std::int16_t l_type;
    std::int16_t l_whence;
};

static_assert(sizeof(flock) == 24);
