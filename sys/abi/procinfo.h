/*
 * What kern.proc2 tells of a process. Who may not see kernel addresses gets other numbers in their
 * place, which are always the same for the same address.
 */
#pragma once

#include "abi/types.h"

/* The first number behind kern.proc2; the second is what it is compared with. */
enum : int {
    KERN_PROC_ALL = 0,
    KERN_PROC_PID = 1,
    KERN_PROC_PGRP = 2,
    KERN_PROC_SESSION = 3,
    KERN_PROC_TTY = 4,
    KERN_PROC_UID = 5,
    KERN_PROC_RUID = 6,
    KERN_PROC_GID = 7,
    KERN_PROC_RGID = 8,

    KERN_PROC_TTY_NONE = -1,    /* in place of a terminal's number: without a terminal */
    KERN_PROC_TTY_REVOKED = -2, /* its terminal was taken from it */
};

/* `kp_eflag`. */
enum : int {
    EPROC_CTTY = 0x1,
    EPROC_SLEADER = 0x2,
};

/* `kp_flag` has the kernel's flags of the process, as far as programs know them, and this one. */
inline constexpr int KP_INMEM = 0x4;

struct kproc2 {
    std::uint64_t kp_reserved0[2];
    std::uint64_t kp_paddr;
    std::uint64_t kp_addr;
    std::uint64_t kp_fd;
    std::uint64_t kp_cwdi;
    std::uint64_t kp_stats;
    std::uint64_t kp_limit;
    std::uint64_t kp_vmspace;
    std::uint64_t kp_sigacts;
    std::uint64_t kp_sess;
    std::uint64_t kp_tsess;
    std::uint64_t kp_ru;
    std::int32_t kp_eflag;
    std::int32_t kp_exitsig;
    std::int32_t kp_flag;
    std::int32_t kp_pid;
    std::int32_t kp_ppid;
    std::int32_t kp_sid;
    std::int32_t kp_pgid;
    std::int32_t kp_tpgid;
    std::uint32_t kp_uid;
    std::uint32_t kp_ruid;
    std::uint32_t kp_gid;
    std::uint32_t kp_rgid;
    std::uint32_t kp_groups[16];
    std::int16_t kp_ngroups;
    std::int16_t kp_jobc;
    std::uint32_t kp_tdev;
    std::uint32_t kp_estcpu;
    std::uint32_t kp_rtime_sec;
    std::uint32_t kp_rtime_usec;
    std::int32_t kp_cpticks;
    std::uint32_t kp_pctcpu;
    std::uint32_t kp_swtime;
    std::uint32_t kp_slptime;
    std::int32_t kp_schedflags;
    std::uint64_t kp_uticks;
    std::uint64_t kp_sticks;
    std::uint64_t kp_iticks;
    std::uint64_t kp_tracep;
    std::int32_t kp_traceflag;
    std::int32_t kp_reserved2;
    sigset_t kp_siglist;
    sigset_t kp_sigmask;
    sigset_t kp_sigignore;
    sigset_t kp_sigcatch;
    std::int8_t kp_stat;
    std::uint8_t kp_priority;
    std::uint8_t kp_usrpri;
    std::uint8_t kp_nice;
    std::uint16_t kp_xstat;
    std::uint16_t kp_acflag;
    char kp_comm[24];
    char kp_wmesg[8];
    std::uint64_t kp_wchan;
    char kp_login[24];
    std::int32_t kp_vm_rssize; /* these four in pages */
    std::int32_t kp_vm_tsize;
    std::int32_t kp_vm_dsize;
    std::int32_t kp_vm_ssize;
    std::int64_t kp_uvalid; /* the times and counts that follow are there */
    std::uint32_t kp_ustart_sec;
    std::uint32_t kp_ustart_usec;
    std::uint32_t kp_uutime_sec;
    std::uint32_t kp_uutime_usec;
    std::uint32_t kp_ustime_sec;
    std::uint32_t kp_ustime_usec;
    std::uint64_t kp_uru[12]; /* the counts of `rusage`, from ru_maxrss to ru_nsignals */
    std::uint64_t kp_uru_nvcsw;
    std::uint64_t kp_uru_nivcsw;
    std::uint32_t kp_uctime_sec;
    std::uint32_t kp_uctime_usec;
    std::uint64_t kp_cpuid;
    std::uint64_t kp_realflag;
    std::uint64_t kp_nlwps;
    std::uint64_t kp_nrlwps;
    std::uint64_t kp_realstat;
    std::uint32_t kp_svuid;
    std::uint32_t kp_svgid;
    char kp_ename[16];
    std::int64_t kp_vm_vsize; /* these two in pages as well */
    std::int64_t kp_vm_msize;
};

static_assert(sizeof(kproc2) == 680);
static_assert(offsetof(kproc2, kp_uid) == 0x88 && offsetof(kproc2, kp_siglist) == 0x128 &&
              offsetof(kproc2, kp_comm) == 0x170 && offsetof(kproc2, kp_uvalid) == 0x1c0 &&
              offsetof(kproc2, kp_cpuid) == 0x258);
