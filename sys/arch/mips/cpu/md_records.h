/*
 * The processor's part of the records that the core keeps for each CPU, thread and
 * process, and the layout of saved registers.
 *
 * The exception, interrupt and switch code reaches these by constant offsets, which
 * `genassym.cc` takes from the declarations below.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/evcnt.h"

struct device;
struct kmutex;
struct lwp;
struct pmap_segtab;

/* Registers of an interrupted or trapped context; also what debuggers and core files show. */
struct trapframe {
    std::uint32_t tf_regs[38]; /* r0 to r31, then Status, LO, HI, BadVAddr, Cause, PC */
    std::uint32_t tf_ppl;
    std::uint32_t tf_spare;
};

enum trapframe_register {
    TF_ZERO = 0, /* needs no place: it has the number of the system call */
    TF_AT = 1,
    TF_V0 = 2,
    TF_V1 = 3,
    TF_A0 = 4,
    TF_A1 = 5,
    TF_A2 = 6,
    TF_A3 = 7,
    TF_T0 = 8,
    TF_S0 = 16,
    TF_T8 = 24,
    TF_T9 = 25,
    TF_K0 = 26,
    TF_K1 = 27,
    TF_GP = 28,
    TF_SP = 29,
    TF_S8 = 30,
    TF_RA = 31,
    TF_SR = 32,
    TF_LO = 33,
    TF_HI = 34,
    TF_BADVADDR = 35,
    TF_CAUSE = 36,
    TF_PC = 37,
};

static_assert(sizeof(trapframe) == 40 * 4);

/*
 * A uarea is one page: the PCB at its start, the user's trap frame at its end, below that
 * the call frame of the first kernel routine, and between them the kernel stack.
 */
inline constexpr vsize_t USPACE = 8192;
inline constexpr vsize_t CALLFRAME_SIZE = 6 * 4;

inline trapframe *uarea_trapframe(void *uarea)
{
    return reinterpret_cast<trapframe *>(static_cast<char *>(uarea) + USPACE) - 1;
}

/* What an exception in kernel mode pushes: a call frame, then a trap frame. */
inline constexpr vsize_t KERNFRAME_CALL = 8 * 4;
inline constexpr vsize_t KERNFRAME_SIZE = KERNFRAME_CALL + sizeof(trapframe);

/* Callee-saved state of a thread that is not running. */
struct label_t {
    std::uint32_t val[14];
};

enum label_word {
    L_S0 = 0,
    L_T8 = 8, /* written by savectx only */
    L_SPARE = 9,
    L_SP = 10,
    L_S8 = 11,
    L_RA = 12,
    L_SR = 13,
};

/* Added to `pcb_onfault`: the access must not wait for a page. */
inline constexpr std::uintptr_t ONFAULT_NOW = 1;

struct pcb {
    label_t pcb_context;
    void *pcb_onfault; /* where a fault inside a user-memory access resumes; null: nowhere */
    std::uint32_t pcb_spare;
    std::uint32_t pcb_fpregs[33]; /* f0 to f31, then the control and status word */
    std::uint32_t pcb_dspregs[7]; /* accumulators 1 to 3 as LO, HI; then the control word */
};

inline pcb *uarea_pcb(void *uarea)
{
    return static_cast<pcb *>(uarea);
}

/* A hardware watchpoint. */
struct cpu_watchpoint {
    vaddr_t cw_addr;
    std::uint32_t cw_mask;
    std::uint32_t cw_asid;
    std::uint32_t cw_mode;
};

struct cpu_md {
    device *ci_dev;
    std::uint32_t ci_cctr_freq;         /* of the Count register, in Hz */
    std::uint32_t ci_cpu_freq;          /* in Hz */
    std::uint32_t ci_cycles_per_hz;     /* Count steps a clock tick */
    std::uint32_t ci_divisor_delay;     /* Count steps a microsecond */
    lwp *ci_curlwp;                     /* equals the current-thread register with interrupts on */
    volatile unsigned ci_want_resched;  /* looked at on every return to user mode */
    int ci_mtx_count;                   /* minus the spin mutexes held */
    int ci_mtx_oldspl;                  /* level to return to when the last one is released */
    const kmutex *ci_mtx_first;         /* the one taken first, for reports */
    int ci_idepth;                      /* nesting of hardware interrupts */
    int ci_cpl;                         /* current interrupt priority level */
    std::uint32_t ci_next_cp0_clk_intr; /* when the next clock interrupt is due */
    evcnt ci_ev_count_compare;
    evcnt ci_ev_count_compare_missed;
    lwp *ci_softlwps[4];       /* by soft-interrupt level */
    std::uint32_t ci_softints; /* pending soft-interrupt levels, a bit each */
    evcnt ci_ev_fpu_loads;
    evcnt ci_ev_fpu_saves;
    evcnt ci_ev_dsp_loads;
    evcnt ci_ev_dsp_saves;
    evcnt ci_ev_tlbmisses;
    std::uint32_t ci_pmap_asid_cur;
    pmap_segtab *ci_pmap_user_segtab; /* roots that the TLB refill walks; never null */
    pmap_segtab *ci_pmap_kern_segtab;
    vaddr_t ci_pmap_srcbase; /* windows for pages out of the direct map's reach, or 0 */
    vaddr_t ci_pmap_dstbase;
    std::uint32_t ci_cpuwatch_count;
    cpu_watchpoint ci_cpuwatch_tab[8];
};

struct lwp_md {
    trapframe *md_utf;  /* the user's registers, at the top of the uarea */
    vaddr_t md_ss_addr; /* where a single-step breakpoint is planted; 0: nowhere */
    std::uint32_t md_ss_instr;
    int md_astpending;        /* pass through ast() before returning to user mode */
    std::uint32_t md_upte[8]; /* the uarea's page-table entry when it is not directly mapped */
};

struct proc_md {
    /* Makes a system call: an error number, ERESTART or EJUSTRETURN; 0 when it is done. */
    int (*md_syscall)(lwp *, std::uint32_t status, std::uint32_t cause, vaddr_t pc);
    int md_abi;
};
