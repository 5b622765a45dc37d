/* A mapping of a process, as the nodes below vm.proc.map list them. */
#pragma once

#include "abi/types.h"

/* Describes one mapping in 1128 bytes: its range and attributes, then what is known of the vnode
   behind it, then a path. The assertions hold the offsets in place, since readers take the record
   as raw bytes. */
struct kinfo_vmentry {
    std::uint64_t kve_start;
    std::uint64_t kve_end;
    std::uint64_t kve_offset;
    std::uint32_t kve_type;
    std::uint32_t kve_flags;
    std::uint32_t kve_count; /* pages in memory, or entries of a submap */
    std::uint32_t kve_wired_count;
    std::uint32_t kve_advice;
    std::uint32_t kve_attributes;
    std::uint32_t kve_protection;
    std::uint32_t kve_max_protection;
    std::uint32_t kve_ref_count;
    std::uint32_t kve_inheritance;
    std::uint64_t kve_vn_fileid;
    std::uint64_t kve_vn_size;
    std::uint64_t kve_vn_fsid;
    std::uint64_t kve_vn_rdev;
    std::uint32_t kve_vn_type;
    std::uint32_t kve_vn_mode;
    char kve_path[512];
    char kve_unused[512];
};

/* Before `kve_vn_fileid` stand 3 * 8 + 10 * 4 = 64 bytes, before the path 4 * 8 + 2 * 4 = 40 more,
   and 104 + 512 + 512 = 1128. */
static_assert(sizeof(kinfo_vmentry) == 1128);
static_assert(offsetof(kinfo_vmentry, kve_vn_fileid) == 64);
static_assert(offsetof(kinfo_vmentry, kve_path) == 104);

/* The types are plain numbers, one to an entry; the flags are single bits that can be combined. */
enum : std::uint32_t {
    KVME_TYPE_OBJECT = 1, /* of another kind */
    KVME_TYPE_VNODE = 2,
    KVME_TYPE_KERN = 3,
    KVME_TYPE_DEVICE = 4,
    KVME_TYPE_ANON = 5,
    KVME_TYPE_SUBMAP = 6,
    KVME_TYPE_NONE = 255,

    KVME_FLAG_COW = 0x1,
    KVME_FLAG_NEEDS_COPY = 0x2,
    KVME_FLAG_PAGEABLE = 0x8,
    KVME_FLAG_GROWS_UP = 0x10,
    KVME_FLAG_GROWS_DOWN = 0x20,
};
