/* At the very top of a program's stack: where its arguments and environment are. */
#pragma once

#include "abi/types.h"

struct ps_strings {
    vaddr_t ps_argvstr;
    std::int32_t ps_nargvstr;
    vaddr_t ps_envstr;
    std::int32_t ps_nenvstr;
};

static_assert(sizeof(ps_strings) == 16);
