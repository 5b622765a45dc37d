/* What a debugger and a core file tell of a thread. */
#pragma once

#include "abi/signal.h"

struct ptrace_lwpstatus {
    lwpid_t pl_lwpid;
    sigset_t pl_sigpend; /* for this thread alone */
    sigset_t pl_sigmask;
    char pl_name[20];
    vaddr_t pl_private; /* its thread pointer */
};

static_assert(sizeof(ptrace_lwpstatus) == 60);
