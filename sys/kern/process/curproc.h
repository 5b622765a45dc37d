/* The process of the current thread. */
#pragma once

#include "kern/thread/lwp.h"

inline proc *curproc()
{
    return curlwp->l_proc;
}
