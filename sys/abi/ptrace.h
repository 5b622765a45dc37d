/*
 * Debuggers. A process becomes another one's debugger by PT_ATTACH, or by being the parent of one
 * that asks for it with PT_TRACE_ME. The traced process then stops at each signal, and at the
 * events that its debugger wants to know of. The debugger hears of that by waiting for it like for
 * a child, and looks into it and lets it go on with further requests.
 */
#pragma once

#include "abi/siginfo.h"

enum : int {
    PT_TRACE_ME = 0,
    PT_READ_TEXT = 1, /* a word at the address is the result; text and data are the same */
    PT_READ_DATA = 2,
    PT_WRITE_TEXT = 4, /* the data at the address */
    PT_WRITE_DATA = 5,
    PT_CONTINUE = 7, /* PT_HERE or where; with which signal, or minus the only thread to do so */
    PT_KILL = 8,
    PT_ATTACH = 9,
    PT_DETACH = 10,    /* like PT_CONTINUE, but for a single thread */
    PT_IO = 11,        /* ptrace_io */
    PT_DUMP_CORE = 12, /* a name and its length, or nothing */
    PT_LWP_INFO = 13,  /* ptrace_lwpinfo: of the thread that follows the one in it */
    PT_CONTINUE_TO_CALL =
        14,             /* like PT_CONTINUE; stops where the next system call begins or ends */
    PT_SKIP_CALL = 15,  /* the call that begins is not made: its debugger answers it */
    PT_SET_EVENTS = 16, /* a word of PTRACE_FORK and the like */
    PT_GET_EVENTS = 17,
    PT_GET_STATE = 18,   /* ptrace_state: the event that the process stopped for */
    PT_SET_SIGINFO = 19, /* ptrace_siginfo: what the process is told of its next signal */
    PT_GET_SIGINFO = 20,
    PT_RESUME = 21, /* a thread that was suspended goes on with the others */
    PT_SUSPEND = 22,
    PT_STOP = 23,
    PT_LWP_STATUS = 24,      /* ptrace_lwpstatus, of the thread in it */
    PT_LWP_NEXT_STATUS = 25, /* and of the one that follows */
    PT_SET_PASS = 26,        /* a set of signals that do not stop the process */
    PT_GET_PASS = 27,
    PT_GET_REGS = 33, /* of the thread that the data names */
    PT_SET_REGS = 34,
    PT_GET_FPREGS = 35,
    PT_SET_FPREGS = 36,
};

/* The address for those that continue: where the process has stopped. */
inline constexpr vaddr_t PT_HERE = 1;

enum : std::int32_t {
    PIOD_READ_DATA = 1,
    PIOD_WRITE_DATA = 2,
    PIOD_READ_TEXT = 3,
    PIOD_WRITE_TEXT = 4,
    PIOD_READ_AUXV = 5, /* the address counts from the start of the auxiliary vector */
};

struct ptrace_io {
    std::int32_t piod_op;
    vaddr_t piod_offs; /* in the traced process */
    vaddr_t piod_addr; /* in the debugger */
    std::uint32_t piod_len;
};

struct ptrace_lwpinfo {
    lwpid_t pl_lwpid; /* 0: none follows */
    std::int32_t pl_event;
};

/* `pl_event`. */
enum : std::int32_t {
    PL_EVENT_NONE = 0,
    PL_EVENT_SIGNAL = 1,
    PL_EVENT_SUSPENDED = 2,
};

struct ptrace_siginfo {
    siginfo_t psi_siginfo;
    lwpid_t psi_lwpid; /* 0: it is for the whole process */
    std::int32_t psi_pad;
};

struct ptrace_state {
    std::int32_t pe_report_event;
    std::int32_t pe_other; /* a process or a thread */
};

static_assert(sizeof(ptrace_io) == 16 && sizeof(ptrace_siginfo) == 136);
