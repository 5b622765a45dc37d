/* `st_flags` of a file. Volumes have them, too. */
#pragma once

#include <cstdint>

/* The upper half is the system's. */
enum : std::uint32_t {
    UF_NODUMP = 0x1,
    UF_IMMUTABLE = 0x2,
    UF_APPEND = 0x4,
    UF_OPAQUE = 0x8,
    SF_ARCHIVED = 0x10000,
    SF_IMMUTABLE = 0x20000,
    SF_APPEND = 0x40000,
    SF_SNAPSHOT = 0x200000,
    SF_LOG = 0x400000,       /* of a file system's journal */
    SF_SNAPINVAL = 0x800000, /* the file was to become a snapshot, and is none */
    UF_SETTABLE = 0xffff,
    SF_SETTABLE = 0xffff0000,
};
