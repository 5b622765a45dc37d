/*
 * Lets programs set handlers, change masks and wait for signals. Two calls are declared under
 * names of their own, and inline wrappers with the usual signatures supply the extra arguments or
 * protect the caller's data. A set holds signal n as bit n - 1, spread over four words.
 */
#pragma once

#include "abi/siginfo.h"
#include "abi/signal.h"

#define SIG_DFL (reinterpret_cast<void (*)(int)>(0))
#define SIG_IGN (reinterpret_cast<void (*)(int)>(1))

/* These are macros, so the short names reach through the nested unions wherever they appear after
   this header. */
#define si_code  _info._code
#define si_pid   _info._reason._child._pid
#define si_addr  _info._reason._fault._addr
#define si_value _info._reason._rt._value

extern "C" {
int kill(int pid, int signal);
int sigprocmask(int how, const sigset_t *, sigset_t *old);
int sigpending(sigset_t *);
int sigsuspend(const sigset_t *mask);
int sigaltstack(const stack_t *, stack_t *old);

/* The call itself also takes where a handler returns to, and what it finds there. */
int set_action(int signal, const struct sigaction *, struct sigaction *old, void (*back)(),
               int version) asm("sigaction");
/* The call itself leaves in the limit what is left of it. */
int take_signal(const sigset_t *, siginfo_t *, timespec *limit) asm("sigtimedwait");
/* A handler returns to this code; sigaction() passes its address along with the action. */
void return_from_handler();
}

inline int sigaction(int signal, const struct sigaction *action, struct sigaction *old)
{
    return set_action(signal, action, old, return_from_handler, 2);
}

inline int sigtimedwait(const sigset_t *set, siginfo_t *info, const timespec *limit)
{
    /* The call writes the time left into its limit, so it gets a copy and the caller's const value
       stays. */
    timespec left = limit ? *limit : timespec{};
    return take_signal(set, info, limit ? &left : nullptr);
}

inline void signal(int signal, void (*handler)(int))
{
    /* The mask is empty, and SA_RESTART lets interrupted calls that can be restarted go on after
       the handler. */
    struct sigaction action = {{handler}, {}, SA_RESTART};
    sigaction(signal, &action, nullptr);
}

inline void sigemptyset(sigset_t *set)
{
    *set = {};
}

inline void sigfillset(sigset_t *set)
{
    *set = {{~0u, ~0u, ~0u, ~0u}};
}

inline void sigaddset(sigset_t *set, int signal)
{
    /* Signals count from 1: signal 33 gives word 1, bit 0. Zero or anything above 128 lies outside
       the set. */
    set->bits[(signal - 1) / 32] |= 1u << (signal - 1) % 32;
}

inline int sigismember(const sigset_t *set, int signal)
{
    return set->bits[(signal - 1) / 32] >> (signal - 1) % 32 & 1;
}
