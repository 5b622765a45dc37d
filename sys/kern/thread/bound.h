/* Keeps the current thread on its CPU for a scope, as holders of passive references must. */
#pragma once

#include "kern/base/assert.h"
#include "kern/thread/head.h"

class bound_guard
{
public:
    bound_guard() : before_(flags() & LP_BOUND) { flags() |= LP_BOUND; }
    ~bound_guard()
    {
        KASSERT_TEXT(flags() & LP_BOUND, "curlwp->l_pflag & LP_BOUND");
        flags() ^= before_ ^ LP_BOUND;
    }
    bound_guard(const bound_guard &) = delete;
    bound_guard &operator=(const bound_guard &) = delete;

private:
    static unsigned &flags() { return head_of(curlwp)->l_pflag; }

    unsigned before_;
};
