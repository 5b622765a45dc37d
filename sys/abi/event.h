/* Kernel event queues, as programs see them. */
#pragma once

#include "abi/types.h"

struct kevent {
    std::uint32_t ident; /* a descriptor, a process or a number of the program's own */
    std::uint32_t filter;
    std::uint32_t flags;
    std::uint32_t fflags; /* what they and `data` mean is up to the filter */
    std::int64_t data;
    std::uint32_t udata; /* comes back as it was given */
    std::uint32_t padding;
};
static_assert(sizeof(kevent) == 32);

enum : std::uint32_t {
    EVFILT_READ = 0,
    EVFILT_WRITE = 1,
    EVFILT_AIO = 2,
    EVFILT_VNODE = 3,
    EVFILT_PROC = 4,
    EVFILT_SIGNAL = 5,
    EVFILT_TIMER = 6,
    EVFILT_FS = 7,
    EVFILT_USER = 8,
    EVFILT_EMPTY = 9,
    EVFILT_SYSCOUNT = 10, /* registered ones follow */
};

/* `flags` */
enum : std::uint32_t {
    EV_ADD = 0x1,
    EV_DELETE = 0x2,
    EV_ENABLE = 0x4,
    EV_DISABLE = 0x8,
    EV_ONESHOT = 0x10,
    EV_CLEAR = 0x20,    /* reset the state when the event was told */
    EV_RECEIPT = 0x40,  /* answer each change, also when it went well */
    EV_DISPATCH = 0x80, /* disable when the event was told */
    EV_SYSFLAGS = 0xf000,
    EV_ERROR = 0x4000, /* `data` is an error number */
    EV_EOF = 0x8000,
};

/* `fflags` of vnodes */
enum : std::uint32_t {
    NOTE_DELETE = 0x1,
    NOTE_WRITE = 0x2,
    NOTE_EXTEND = 0x4,
    NOTE_ATTRIB = 0x8,
    NOTE_LINK = 0x10,
    NOTE_RENAME = 0x20,
    NOTE_REVOKE = 0x40,
    NOTE_OPEN = 0x80,
    NOTE_CLOSE = 0x100,
    NOTE_CLOSE_WRITE = 0x200,
    NOTE_READ = 0x400,
};
