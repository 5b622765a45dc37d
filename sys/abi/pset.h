/* Processor sets. Theirs are the numbers from 1. */
#pragma once

#include <cstdint>

using psetid_t = std::int32_t;
enum : psetid_t {
    PS_NONE = 0,   /* all CPUs that are in no set */
    PS_MYID = -1,  /* the caller's */
    PS_QUERY = -2, /* change nothing, only tell */
};
