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

/* Commands of fcntl(). */
enum : unsigned {
    F_SETFL = 4,
    F_GETLK = 7,
    F_SETLK = 8,
    F_SETLKW = 9,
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
