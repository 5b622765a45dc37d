/* What a signal's receiver is told about it. */
#pragma once

#include "abi/types.h"

union sigval {
    std::int32_t sival_int;
    vaddr_t sival_ptr;
};

/* `_code` of SIGIO */
enum : int {
    POLL_IN = 1,
    POLL_OUT = 2,
    POLL_PRI = 5,
    POLL_HUP = 6,
};

/* The part that has a meaning; the rest of the record is room to grow. */
struct siginfo_data {
    std::int32_t _signo;
    std::int32_t _code;
    std::int32_t _errno;
    std::int32_t _pad;
    union alignas(8) {
        struct {
            pid_t _pid;
            uid_t _uid;
            sigval _value;
        } _rt; /* sent by a process */
        struct {
            pid_t _pid;
            uid_t _uid;
            std::int32_t _status;
            std::int32_t _utime; /* in seconds */
            std::int32_t _stime;
        } _child;
        struct {
            vaddr_t _addr;
            std::int32_t _trap;
            std::int32_t _trap2;
            std::int32_t _trap3;
        } _fault;
        struct {
            std::int32_t _band;
            std::int32_t _fd;
        } _poll;
        struct {
            std::int32_t _sysnum;
            std::int32_t _retval[2];
            std::int32_t _error;
            std::uint64_t _args[8];
        } _syscall;
        struct {
            std::int32_t _pe_report_event;
            std::int32_t _pe_other_pid; /* or a thread */
        } _ptrace_state;
    } _reason;
};

union siginfo_t {
    std::uint8_t si_pad[128];
    siginfo_data _info;
};

static_assert(offsetof(siginfo_data, _reason) == 16 && sizeof(siginfo_data) == 96);
static_assert(sizeof(siginfo_t) == 128);

/* `_code`. */
enum : std::int32_t {
    SI_USER = 0,
    SI_QUEUE = -1,
    SI_TIMER = -2,
    SI_ASYNCIO = -3, /* a request of asynchronous I/O is done */
    SI_MESGQ = -4,   /* a message came into an empty queue */
    SI_LWP = -5,     /* for one thread, by another one of its process */
    SI_NOINFO = 32767,

    ILL_ILLOPC = 1,

    FPE_INTDIV = 1,
    FPE_INTOVF = 2,
    FPE_FLTDIV = 3,
    FPE_FLTOVF = 4,
    FPE_FLTUND = 5,
    FPE_FLTRES = 6,
    FPE_FLTINV = 7,

    SEGV_MAPERR = 1, /* nothing is there */
    SEGV_ACCERR = 2, /* the mapping does not allow the access */

    BUS_ADRALN = 1,
    BUS_ADRERR = 2,
    BUS_OBJERR = 3,

    TRAP_BRKPT = 1,
    TRAP_TRACE = 2,

    CLD_EXITED = 1,
    CLD_KILLED = 2,
    CLD_DUMPED = 3,
    CLD_TRAPPED = 4,
    CLD_STOPPED = 5,
    CLD_CONTINUED = 6,

    /* What a SIGTRAP tells a debugger. */
    TRAP_EXEC = 3,
    TRAP_CHLD = 4,
    TRAP_LWP = 5,
    TRAP_SCE = 7, /* a system call begins, ... */
    TRAP_SCX = 8, /* ... or ends */
};

/* `_pe_report_event`. */
enum : std::int32_t {
    PTRACE_FORK = 0x1,
    PTRACE_VFORK = 0x2,
    PTRACE_VFORK_DONE = 0x4,
    PTRACE_LWP_CREATE = 0x8,
    PTRACE_LWP_EXIT = 0x10,
    PTRACE_POSIX_SPAWN = 0x20,
};
