/*
 * What kern.proc2, kern.proc, kern.proc_args and kern.lwp tell of processes and threads. Who may
 * not see kernel addresses gets other numbers in their place, which are always the same for the
 * same address.
 */
#pragma once

#include "abi/ucred.h"

/* Their numbers below `kern`. */
enum : int {
    KERN_PROC = 14,
    KERN_PROC2 = 47,
    KERN_PROC_ARGS = 48,
    KERN_LWP = 64,
};

/* The first number behind kern.proc2 and kern.proc; the second is what it is compared with. */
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

/*
 * The record of kern.proc, which older programs read: the kernel's own record of the process, in
 * the form that it once had, and what else belongs to it.
 */
struct proc_image {
    std::uint32_t p_list[2];
    std::uint32_t p_lock;
    std::uint32_t p_waitcv[2];
    std::uint32_t p_lwpcv[2];
    std::uint32_t p_cred;
    std::uint32_t p_fd;
    std::uint32_t p_cwdi;
    std::uint32_t p_stats;
    std::uint32_t p_limit;
    std::uint32_t p_vmspace;
    std::uint32_t p_sigacts;
    std::uint32_t p_aio;
    std::uint32_t p_mqueue_cnt;
    std::uint32_t p_specdataref[4]; /* 0 */
    std::int32_t p_exitsig;
    std::uint32_t p_flag;
    std::uint32_t p_sflag;
    std::uint32_t p_slflag;
    std::uint32_t p_lflag;
    std::uint32_t p_stflag;
    std::uint8_t p_stat;
    std::uint8_t p_trace_enabled;
    std::int32_t p_pid;
    std::uint32_t p_pglist[2];
    std::uint32_t p_pptr;
    std::uint32_t p_sibling[2];
    std::uint32_t p_children;
    std::uint32_t p_lwps;
    std::uint32_t p_raslist;
    std::int32_t p_nlwps;
    std::int32_t p_nzlwps;
    std::int32_t p_nrlwps;
    std::int32_t p_nlwpwait;
    std::int32_t p_ndlwps;
    std::uint32_t p_nstopchild;
    std::uint32_t p_waited;
    std::uint32_t p_zomblwp;
    std::uint32_t p_vforklwp;
    std::uint32_t p_sched_info;
    std::uint32_t p_estcpu; /* 0: each thread has one */
    std::uint32_t p_estcpu_inherited;
    std::uint32_t p_forktime;
    std::uint32_t p_pctcpu;
    std::uint32_t p_opptr;
    std::uint32_t p_timers;
    std::uint64_t p_rtime_sec;
    std::uint64_t p_rtime_frac;
    std::uint64_t p_uticks;
    std::uint64_t p_sticks;
    std::uint64_t p_iticks;
    std::uint64_t p_xutime;
    std::uint64_t p_xstime;
    std::int32_t p_traceflag;
    std::uint32_t p_tracep;
    std::uint32_t p_textvp;
    std::uint32_t p_emul;
    std::uint32_t p_emuldata;
    std::uint32_t p_execsw;
    std::uint32_t p_klist;
    std::uint32_t p_sigwaiters;
    std::uint32_t p_sigpend_queue[2];
    sigset_t p_sigpend_set;
    std::uint32_t p_lwpctl;
    std::int32_t p_ppid;
    std::int32_t p_oppid;
    std::uint32_t p_path;
    std::uint32_t p_siginfo[23]; /* 0: it is for the process's debugger */
    sigset_t p_sigpass;
    sigset_t p_sigignore;
    sigset_t p_sigcatch;
    std::uint32_t p_sigctx_spare[5];
    std::uint8_t p_nice;
    char p_comm[17];
    std::uint32_t p_pgrp;
    std::uint32_t p_psstrp;
    std::uint32_t p_pax;
    std::int32_t p_xexit;
    std::uint16_t p_xsig;
    std::uint16_t p_acflag;
    std::uint32_t p_md[2];
    std::uint32_t p_stackbase;
    std::uint32_t p_unused;
    std::uint32_t p_locks[54]; /* 0 */
};

struct eproc {
    std::uint32_t e_paddr;
    std::uint32_t e_sess;
    pcred e_pcred;
    ucred e_ucred;
    std::uint32_t e_vm_other[35];
    std::uint32_t e_vm_size; /* in bytes; the other sizes are in pages */
    std::uint32_t e_vm_other2[6];
    std::uint32_t e_vm_rssize;
    std::uint32_t e_vm_other3;
    std::uint32_t e_vm_tsize;
    std::uint32_t e_vm_dsize;
    std::uint32_t e_vm_ssize;
    std::uint32_t e_vm_other4[7];
    std::int32_t e_ppid;
    std::int32_t e_pgid;
    std::int16_t e_jobc;
    std::uint32_t e_tdev;
    std::int32_t e_tpgid;
    std::uint32_t e_tsess;
    char e_wmesg[8];
    std::uint32_t e_reserved[3];
    std::int32_t e_flag;
    char e_login[16];
    std::int32_t e_sid;
    std::uint32_t e_spare[3];
};

struct kproc {
    proc_image kp_proc;
    eproc kp_eproc;
    std::uint32_t kp_spare[26];
};

static_assert(sizeof(proc_image) == 768 && sizeof(eproc) == 408 && sizeof(kproc) == 1280);
static_assert(offsetof(proc_image, p_pid) == 0x6c && offsetof(proc_image, p_nlwps) == 0x90 &&
              offsetof(proc_image, p_rtime_sec) == 0xd0 &&
              offsetof(proc_image, p_sigpend_set) == 0x130 &&
              offsetof(proc_image, p_sigignore) == 0x1bc && offsetof(proc_image, p_nice) == 0x1f0 &&
              offsetof(proc_image, p_pgrp) == 0x204 && offsetof(proc_image, p_stackbase) == 0x220);
static_assert(offsetof(eproc, e_vm_size) == 0xfc && offsetof(eproc, e_vm_rssize) == 0x118 &&
              offsetof(eproc, e_vm_tsize) == 0x120 && offsetof(eproc, e_ppid) == 0x148 &&
              offsetof(eproc, e_wmesg) == 0x160 && offsetof(eproc, e_flag) == 0x174);

/* The second number behind kern.proc_args; the first is the process's. */
enum : int {
    KERN_PROC_ARGV = 1,
    KERN_PROC_NARGV = 2,
    KERN_PROC_ENV = 3,
    KERN_PROC_NENV = 4,
    KERN_PROC_PATHNAME = 5,
    KERN_PROC_CWD = 6,
};

/*
 * A thread, as kern.lwp lists those of one process, or of all (-1). The further numbers behind it
 * are the size of a record and how many there is room for.
 */
struct kinfo_lwp {
    std::uint64_t l_runq[2]; /* 0 */
    std::uint64_t l_laddr;
    std::uint64_t l_addr;
    std::int32_t l_lid;
    std::int32_t l_flag;
    std::uint32_t l_swtime;
    std::uint32_t l_slptime;
    std::int32_t l_schedflags;
    std::int32_t l_holdcnt; /* 0 */
    std::uint8_t l_priority;
    std::uint8_t l_usrpri;
    std::int8_t l_stat;
    std::uint8_t l_pad1;
    std::int32_t l_pad2;
    char l_wmesg[8];
    std::uint64_t l_wchan;
    std::uint64_t l_cpuid;
    std::uint32_t l_rtime_sec;
    std::uint32_t l_rtime_usec;
    std::uint32_t l_cpticks;
    std::uint32_t l_pctcpu;
    std::int32_t l_pid;
    char l_name[20];
};

static_assert(sizeof(kinfo_lwp) == 128 && offsetof(kinfo_lwp, l_wmesg) == 64 &&
              offsetof(kinfo_lwp, l_pid) == 104);
