/* Requests about quotas, and the records that they exchange. */
#pragma once

#include "abi/types.h"

/* Requests carry an operation number and five words of arguments; a key picks one quota, and a
   value holds its limits, usage and times. */
enum : std::int32_t {
    QUOTACTL_STAT = 0,
    QUOTACTL_IDTYPESTAT = 1,
    QUOTACTL_OBJTYPESTAT = 2,
    QUOTACTL_GET = 3,
    QUOTACTL_PUT = 4,
    QUOTACTL_DEL = 5,
    QUOTACTL_CURSOROPEN = 6,
    QUOTACTL_CURSORCLOSE = 7,
    QUOTACTL_CURSORSKIPIDTYPE = 8,
    QUOTACTL_CURSORGET = 9,
    QUOTACTL_CURSORATEND = 10,
    QUOTACTL_CURSORREWIND = 11,
    QUOTACTL_QUOTAON = 12,
    QUOTACTL_QUOTAOFF = 13,
};

/* The arguments are numbers and addresses, as the operation wants them. */
struct quotactl_args {
    std::int32_t qc_op;
    /* There are five 32-bit words whatever the operation, so a 64-bit argument takes two of them;
       4 + 5 * 4 gives the 24 bytes asserted below. */
    std::uint32_t word[5];
};

struct quotastat {
    std::uint8_t bytes[44];
};
struct quotaidtypestat {
    std::uint8_t bytes[32];
};
struct quotaobjtypestat {
    std::uint8_t bytes[36];
};

struct quotakey {
    std::int32_t qk_idtype;
    std::uint32_t qk_id;
    std::int32_t qk_objtype;
};

struct quotaval {
    std::uint64_t qv_hardlimit;
    std::uint64_t qv_softlimit;
    std::uint64_t qv_usage;
    time_t qv_expiretime;
    time_t qv_grace;
};

struct quotakcursor {
    std::uint32_t qkc_u[16];
};

/* Three 64-bit counts and two times make 40 bytes only if time_t takes 8. */
static_assert(sizeof(quotactl_args) == 24 && sizeof(quotakey) == 12 && sizeof(quotaval) == 40 &&
              sizeof(quotakcursor) == 64);
