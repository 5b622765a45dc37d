/*
 * Processes for tests. They run functions of the kernel, which end with end_process().
 *
 * Process 0 and what it forks do not wait for their children, and process 1 is asleep while
 * tests run. So a test that forks runs in a process of its own, which collects what is left
 * over, too.
 */
#pragma once

#include "abi/errno.h"
#include "abi/signal.h"
#include "abi/wait.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/fork.h"
#include "kern/process/proc.h"
#include "kern/signal/ksiginfo.h"
#include "kern/signal/syscalls.h"
#include "kern/test/ktest.h"
#include "kern/thread/head.h"

inline pid_t start_process(void (*body)(void *), void *argument = nullptr, int flags = 0,
                           int exit_signal = SIGCHLD)
{
    register_t result[2] = {};

    int error = fork1(curlwp,
                      {.flags = flags,
                       .exit_signal = exit_signal,
                       .entry = {.function = body, .argument = argument}},
                      result);
    KCHECK_EQ(error, 0);
    return result[0];
}

[[noreturn]] inline void end_process(int code, int signal = 0)
{
    mutex_enter(curproc()->p_lock);
    exit1(curlwp, code, signal);
}

struct waited {
    int error;
    int pid;
    int status;
};

inline waited wait_for(int idtype, int id, int options = WEXITED)
{
    waited result;

    result.error =
        do_sys_waitid(idtype, id, &result.pid, &result.status, options, nullptr, nullptr);
    return result;
}

/* As a program does it. */
inline void send_signal(pid_t pid, int signal)
{
    ksiginfo ksi = {};

    ksi.ksi_info._signo = signal;
    ksi.ksi_info._code = SI_USER;
    ksi.ksi_info._reason._rt = {curproc()->p_pid, 0, {}};
    KCHECK_EQ(kill1(curlwp, pid, &ksi), 0);
}

/* Run the function in a process of its own, until it ends. */
inline void run_process(void (*body)())
{
    static constinit proc *init = nullptr;

    proc0.p_flag &= ~PK_NOCLDWAIT;
    const pid_t pid = start_process(
        [](void *function) {
            init = initproc;
            initproc = curproc();
            reinterpret_cast<void (*)()>(function)();
            initproc = init;
            end_process(0);
        },
        reinterpret_cast<void *>(body));
    const waited end = wait_for(P_PID, pid);
    KCHECK_EQ(end.pid, pid);
    KCHECK_EQ(end.status, 0);
    proc0.p_flag |= PK_NOCLDWAIT;
}
