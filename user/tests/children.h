/* Other processes that take part in a test. */
#pragma once

#include "check.h"
#include <sys/wait.h>
#include <unistd.h>

/* Their checks count for expect_success(). */
template <class Deed>
static pid_t in_child(Deed deed)
{
    const pid_t pid = fork();
    if (pid == 0) {
        deed();
        _exit(failed_checks != 0);
    }
    return pid;
}

static inline void expect_success(pid_t pid)
{
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
}
