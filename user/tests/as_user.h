/* Questions that the superuser and an ordinary user get different answers to. */
#pragma once

#include "check.h"
#include <errno.h>
#include <sys/wait.h>
#include <unistd.h>

/* What somebody gets for a call: an error number, or 0. */
inline int error_as(uid_t uid, int (*ask)())
{
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(setuid(uid) != 0 ? 255 : ask() < 0 ? errno : 0);
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status));
    return WEXITSTATUS(status);
}

inline void expect_error(uid_t uid, const char *what, int (*ask)(), int expected)
{
    const int error = error_as(uid, ask);
    if (error == expected)
        return;
    print("user ", uid, ", ", what, ": error ", error, ", not ", expected);
    failed_checks++;
}
