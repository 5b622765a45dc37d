/* Flags of open files, as programs see them, and the record of a lock on a part of a file. */
#pragma once

#include "abi/types.h"

enum : int {
    O_RDONLY = 0x0,
    O_WRONLY = 0x1,
    O_RDWR = 0x2,
    O_NONBLOCK = 0x4,
    O_APPEND = 0x8,
    O_CLOEXEC = 0x400000,
    O_NOSIGPIPE = 0x1000000,
};

/* Commands of fcntl(). */
enum : unsigned {
    F_SETFL = 4,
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
