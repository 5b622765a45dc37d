/*
 * Makes a pseudo-terminal pair with the multiplexer device and copies out both descriptors.
 */
#pragma once

#include <errno.h>
#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

inline int openpty(int *master, int *slave, char *name, const termios *modes, const winsize *size)
{
    static ptmget pair;
    const int multiplexer = open("/dev/ptm", O_RDWR);
    /* Covers a failed open too: with descriptor -1 this gives -1. */
    const int error = ioctl(multiplexer, TIOCPTMGET, &pair);

    close(multiplexer);
    if (error == -1 || name || modes || size)
        return -1;
    *master = pair.cfd;
    *slave = pair.sfd;
    return 0;
}
