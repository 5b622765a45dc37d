/* Process accounting: a record for each process that has ended, one behind the other in a file. */
#pragma once

#include "abi/types.h"

/* A number with an exponent of 8 in the three highest bits. */
using comp_t = std::uint16_t;

struct acct_record {
    char ac_comm[16];
    comp_t ac_utime; /* these three in 1/64 seconds */
    comp_t ac_stime;
    comp_t ac_etime; /* from its start to its end */
    std::uint16_t ac_zero;
    std::int64_t ac_btime; /* when it started */
    uid_t ac_uid;
    gid_t ac_gid;
    std::uint16_t ac_mem; /* KiB at its end, 65535 at most */
    comp_t ac_io;         /* blocks times 64 */
    std::uint32_t ac_zero2;
    dev_t ac_tty; /* all ones: none */
    std::uint8_t ac_flag;
    std::uint8_t ac_zero3[7];
};

static_assert(sizeof(acct_record) == 64 && offsetof(acct_record, ac_btime) == 24 &&
              offsetof(acct_record, ac_tty) == 48);

/* `ac_flag`, and the kernel's `p_acflag`. */
enum : std::uint8_t {
    AFORK = 0x1,  /* has not run a program of its own */
    ACORE = 0x8,  /* left a core file */
    AXSIG = 0x10, /* ended by a signal */
};
