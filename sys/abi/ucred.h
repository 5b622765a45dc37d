/* Credentials as they stand inside records that programs get. */
#pragma once

#include "abi/types.h"

/* Fixes the layout of credential records that programs see. The first two are both 80 bytes with
   ids, count and groups at the same offsets, but the count at offset 12 is 16 bits wide in one and
   32 in the other. */
inline constexpr unsigned NGROUPS = 16;

struct uucred {
    std::uint16_t cr_unused;
    std::uint16_t cr_padding;
    uid_t cr_uid;
    gid_t cr_gid;
    std::int16_t cr_ngroups;
    std::uint16_t cr_padding2;
    gid_t cr_groups[NGROUPS];
};

struct ucred {
    std::uint32_t cr_ref;
    uid_t cr_uid;
    gid_t cr_gid;
    std::uint32_t cr_ngroups;
    gid_t cr_groups[NGROUPS];
};

struct pcred {
    vaddr_t pc_ucred; /* never a kernel address: 0 */
    uid_t p_ruid;
    uid_t p_svuid;
    gid_t p_rgid;
    gid_t p_svgid;
    std::uint32_t p_refcnt;
};

static_assert(sizeof(uucred) == 80 && sizeof(ucred) == 80 && sizeof(pcred) == 24);
