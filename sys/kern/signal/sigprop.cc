/*
 * Gives the properties of each signal number as a constant table of SIGP_ flags. The signal code
 * indexes it directly: sigexit() asks it whether to dump core, and build_masks() derives the
 * global masks from it at the start. Nothing checks the index, so callers must pass a number below
 * NSIG.
 */
#include "kern/signal/signal.h"

static constexpr std::uint32_t kill = SIGP_KILL;
// Includes SIGP_KILL, so a test for signals that end a process finds these too.
static constexpr std::uint32_t core = SIGP_KILL | SIGP_CORE;
// Comes to 0x103: a fault belongs to the thread that ran into it, not to whichever thread is free
// to take it.
static constexpr std::uint32_t fault = core | SIGP_TOLWP;
static constexpr std::uint32_t tty_stop = SIGP_STOP | SIGP_TTYSTOP | SIGP_TOALL;

// The entries go by position alone, so a line added or lost in the middle shifts all signals after
// it. Slot 0 stands for no signal and has no properties. An entry left out at the end would become
// 0, and its signal would neither kill, stop nor be ignored.
constinit const std::uint32_t sigprop[NSIG] = {
    0,
    kill,                                   /* SIGHUP */
    kill,                                   /* SIGINT */
    core,                                   /* SIGQUIT */
    fault | SIGP_NORESET,                   /* SIGILL */
    fault | SIGP_NORESET,                   /* SIGTRAP */
    core,                                   /* SIGABRT */
    fault,                                  /* SIGEMT */
    fault,                                  /* SIGFPE */
    kill | SIGP_CANTMASK | SIGP_TOALL,      /* SIGKILL */
    fault,                                  /* SIGBUS */
    fault,                                  /* SIGSEGV */
    fault,                                  /* SIGSYS */
    kill,                                   /* SIGPIPE */
    kill,                                   /* SIGALRM */
    kill,                                   /* SIGTERM */
    SIGP_IGNORE,                            /* SIGURG */
    SIGP_STOP | SIGP_CANTMASK | SIGP_TOALL, /* SIGSTOP */
    tty_stop,                               /* SIGTSTP */
    SIGP_IGNORE | SIGP_CONT | SIGP_TOALL,   /* SIGCONT */
    SIGP_IGNORE,                            /* SIGCHLD */
    tty_stop,                               /* SIGTTIN */
    tty_stop,                               /* SIGTTOU */
    SIGP_IGNORE,                            /* SIGIO */
    kill,                                   /* SIGXCPU */
    kill,                                   /* SIGXFSZ */
    kill,                                   /* SIGVTALRM */
    kill,                                   /* SIGPROF */
    SIGP_IGNORE,                            /* SIGWINCH */
    SIGP_IGNORE,                            /* SIGINFO */
    kill,                                   /* SIGUSR1 */
    kill,                                   /* SIGUSR2 */
    SIGP_IGNORE | SIGP_NORESET,             /* SIGPWR */
    /* SIGRTMIN to SIGRTMAX */
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
    kill,
};
