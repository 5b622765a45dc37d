/*
 * Waits for children and takes their status apart; the other waits end in wait4().
 */
#pragma once

#include "abi/resource.h"
#include "abi/wait.h"

constexpr bool WIFCONTINUED(int status)
{
    return status == W_CONTINUED;
}
constexpr bool WIFSTOPPED(int status)
{
    /* A low byte of 0x7f marks a stop, with the signal above it: 0x137f is a stop by signal 19. */
    return (status & 0xff) == 0x7f && !WIFCONTINUED(status);
}
constexpr int WSTOPSIG(int status)
{
    return status >> 8 & 0xff;
}
constexpr bool WIFEXITED(int status)
{
    /* No signal in the low seven bits means a normal end: 0x0300 is exit status 3. */
    return (status & 0x7f) == 0;
}
constexpr int WEXITSTATUS(int status)
{
    return status >> 8 & 0xff;
}
constexpr int WTERMSIG(int status)
{
    /* Leaves out bit 0x80, the mark of a core dump. */
    return status & 0x7f;
}
constexpr bool WIFSIGNALED(int status)
{
    return !WIFEXITED(status) && WTERMSIG(status) != 0x7f;
}

extern "C" pid_t wait4(pid_t, int *status, int options, rusage *) asm("__wait450");

inline pid_t waitpid(pid_t pid, int *status, int options)
{
    return wait4(pid, status, options, nullptr);
}

inline pid_t wait(int *status)
{
    return waitpid(-1, status, 0);
}
