/* Modules, as programs load, unload and list them. */
#pragma once

#include "abi/types.h"

enum modctl_command : int {
    MODCTL_LOAD = 0,
    MODCTL_UNLOAD = 1,
    MODCTL_EXISTS = 3,
    MODCTL_STAT = 4,
};

enum : int {
    MODCTL_LOAD_FORCE = 0x1,
    MODCTL_NO_PROP = 0x2,
};

struct modctl_load {
    std::uint32_t ml_filename;
    std::int32_t ml_flags;
    std::uint32_t ml_props; /* a property list as a text, or 0 */
    std::uint32_t ml_propslen;
};

/* The reply begins with their number; a block of the lists of required modules follows them. */
struct modstat {
    char ms_name[32];
    std::uint64_t ms_addr;
    std::int32_t ms_source;
    std::int32_t ms_class;
    std::uint32_t ms_size;
    std::int32_t ms_refcnt; /* -1: it is not loaded */
    std::uint32_t ms_flags;
    std::uint32_t ms_reqoffset; /* into the block; 0: it requires nothing */
};
static_assert(sizeof(modctl_load) == 16 && sizeof(modstat) == 64);
