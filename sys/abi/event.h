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

/* `fflags` of descriptors: `data` is how much makes an event */
enum : std::uint32_t {
    NOTE_LOWAT = 0x1,
};

/* `fflags` of timers: the unit of `data` */
enum : std::uint32_t {
    NOTE_MSECONDS = 0,
    NOTE_SECONDS = 1,
    NOTE_USECONDS = 2,
    NOTE_NSECONDS = 3,
    NOTE_TIMER_UNITMASK = 3,
    NOTE_ABSTIME = 0x10, /* a time of day */
};

/* `fflags` of a program's own events: what to do with its flags, which are the low 24 bits */
enum : std::uint32_t {
    NOTE_FFNOP = 0,
    NOTE_FFAND = 0x40000000,
    NOTE_FFOR = 0x80000000,
    NOTE_FFCOPY = 0xc0000000,
    NOTE_FFCTRLMASK = 0xc0000000,
    NOTE_FFLAGSMASK = 0x00ffffff,
    NOTE_TRIGGER = 0x01000000, /* here it is */
};

/* `fflags` of processes */
enum : std::uint32_t {
    NOTE_EXIT = 0x80000000, /* `data` is the status that wait() tells */
    NOTE_FORK = 0x40000000,
    NOTE_EXEC = 0x20000000,
    NOTE_TRACK = 0x1,    /* watch its children, too */
    NOTE_TRACKERR = 0x2, /* one could not be watched */
    NOTE_CHILD = 0x4,    /* here is one; `data` is its parent */
};

/* The names and numbers of filters, by ioctl() */
struct kfilter_mapping {
    std::uint32_t name; /* where it stands, or goes to */
    std::uint32_t len;  /* room for it */
    std::uint32_t filter;
};
enum : std::uint32_t {
    KFILTER_BYFILTER = 0xc00c6b00,
    KFILTER_BYNAME = 0xc00c6b01,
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
