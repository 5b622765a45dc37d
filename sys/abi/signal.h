/* Signal numbers and the records of signal calls. */
#pragma once

#include "abi/types.h"

enum : int {
    SIGHUP = 1,
    SIGINT = 2,
    SIGQUIT = 3,
    SIGILL = 4,
    SIGTRAP = 5,
    SIGABRT = 6,
    SIGEMT = 7,
    SIGFPE = 8,
    SIGKILL = 9,
    SIGBUS = 10,
    SIGSEGV = 11,
    SIGSYS = 12,
    SIGPIPE = 13,
    SIGALRM = 14,
    SIGTERM = 15,
    SIGURG = 16,
    SIGSTOP = 17,
    SIGTSTP = 18,
    SIGCONT = 19,
    SIGCHLD = 20,
    SIGTTIN = 21,
    SIGTTOU = 22,
    SIGIO = 23,
    SIGXCPU = 24,
    SIGXFSZ = 25,
    SIGVTALRM = 26,
    SIGPROF = 27,
    SIGWINCH = 28,
    SIGINFO = 29,
    SIGUSR1 = 30,
    SIGUSR2 = 31,
    SIGPWR = 32,
    SIGRTMIN = 33,
    SIGRTMAX = 63,
    NSIG = 64,
};

struct stack_t {
    vaddr_t ss_sp;
    std::uint32_t ss_size;
    std::int32_t ss_flags;
};

static_assert(sizeof(stack_t) == 12);

/* `ss_flags`. */
enum : int {
    SS_ONSTACK = 0x1, /* the thread is running on it */
    SS_DISABLE = 0x4,
};

union siginfo_t;

/* What a process does with a signal. */
struct sigaction {
    union {
        void (*sa_handler)(int signal);
        void (*sa_sigaction)(int signal, siginfo_t *, void *context);
    };
    sigset_t sa_mask; /* blocked while the handler runs */
    std::int32_t sa_flags;
};

static_assert(sizeof(struct sigaction) == 24);

enum : int {
    SA_ONSTACK = 0x1, /* handled on the stack of sigaltstack() */
    SA_RESTART = 0x2, /* an interrupted call starts again */
    SA_RESETHAND = 0x4,
    SA_NOCLDSTOP = 0x8,  /* no SIGCHLD for children that stop */
    SA_NODEFER = 0x10,   /* the handler may be interrupted by its own signal */
    SA_NOCLDWAIT = 0x20, /* children leave nothing to wait for */
    SA_SIGINFO = 0x40,
    SA_NOKERNINFO = 0x80, /* of SIGINFO: the terminal prints no status line */
};

/* How sigprocmask() changes what is blocked. */
enum : int {
    SIG_BLOCK = 1,
    SIG_UNBLOCK = 2,
    SIG_SETMASK = 3,
};
