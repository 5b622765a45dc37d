/*
 * Turns the usual terminal functions into ioctl() commands on the descriptor, whose result they
 * give back.
 */
#pragma once

#include "abi/types.h"
#include <sys/ioctl.h>

enum : int { TCSANOW = 0, TCSADRAIN = 1, TCSAFLUSH = 2 };
enum : int { TCIFLUSH = 1, TCOFLUSH = 2, TCIOFLUSH = 3 };
enum : int { TCOOFF = 1, TCOON = 2 };

inline int tcgetattr(int fd, termios *t)
{
    return ioctl(fd, TIOCGETA, t);
}

inline int tcsetattr(int fd, int when, const termios *t)
{
    /* The three commands for setting modes have consecutive numbers in the order of TCSANOW,
       TCSADRAIN and TCSAFLUSH, so when picks one by addition. */
    return ioctl(fd, TIOCSETA + when, t);
}

inline int tcdrain(int fd)
{
    return ioctl(fd, TIOCDRAIN, 0);
}

inline int tcflush(int fd, int which)
{
    return ioctl(fd, TIOCFLUSH, &which);
}

inline int tcflow(int fd, int what)
{
    /* Anything but TCOOFF starts the output again. */
    return ioctl(fd, what == TCOOFF ? TIOCSTOP : TIOCSTART, 0);
}

inline pid_t tcgetpgrp(int fd)
{
    int group;
    /* The group arrives through the pointer; the call's own result tells only success. */
    return ioctl(fd, TIOCGPGRP, &group) == 0 ? group : -1;
}

inline pid_t tcgetsid(int fd)
{
    int session;
    return ioctl(fd, TIOCGSID, &session) == 0 ? session : -1;
}

inline int tcsetpgrp(int fd, pid_t group)
{
    return ioctl(fd, TIOCSPGRP, &group);
}
