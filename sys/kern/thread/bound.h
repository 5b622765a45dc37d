/* Keeps the current thread on its CPU for a scope, as holders of passive references must. */
#pragma once

#include "kern/thread/lwp.h"

class bound_guard
{
public:
    bound_guard() : before_(curlwp->l_pflag & LP_BOUND) { curlwp->l_pflag |= LP_BOUND; }
    ~bound_guard()
    {
        KASSERT(curlwp->l_pflag & LP_BOUND);
        curlwp->l_pflag ^= before_ ^ LP_BOUND;
    }
    bound_guard(const bound_guard &) = delete;
    bound_guard &operator=(const bound_guard &) = delete;

private:
    unsigned before_;
};
