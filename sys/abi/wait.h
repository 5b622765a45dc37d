/* Waiting for children: who, what for, and what is told. */
#pragma once

#include "abi/types.h"

enum : int {
    P_ALL = 0,
    P_PID = 1,
    P_LWPID = 2,
    P_PGID = 4,
    P_SID = 5,
    P_UID = 7, /* effective */
    P_GID = 8,
};

enum : int {
    WNOHANG = 0x1,
    WSTOPPED = 0x2,
    WUNTRACED = WSTOPPED,
    WALTSIG = 0x4, /* only those that end with another signal than SIGCHLD */
    WALLSIG = 0x8, /* these too */
    WCONTINUED = 0x10,
    WEXITED = 0x20,
    WTRAPPED = 0x40,
    WNOWAIT = 0x10000, /* the child can be waited for again */
    WNOZOMBIE = 0x20000,
};

/* The status word. */
inline constexpr int W_CORE = 0x80;
inline constexpr int W_CONTINUED = 0xffff;

constexpr int W_EXITCODE(int code, int signal)
{
    return code << 8 | signal;
}
constexpr int W_STOPCODE(int signal)
{
    return signal << 8 | 0x7f;
}
