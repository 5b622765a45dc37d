/*
 * The table of system calls, and modules that bring calls of their own.
 *
 * Every number has an entry; behind those without a call stands sys_nosys(), and behind
 * those that wait for a module sys_nomodule(). A handler is one word, stored without a lock,
 * so a thread that enters the kernel meanwhile finds the old one or the new one.
 */
#pragma once

#include "abi/syscall.h"
#include "abi/types.h"
#include "kern/sync/kernconfig.h"
#include <array>

struct emul;
struct lwp;
struct proc;

/* 0 or an error number. The results were cleared before the call. */
using sy_call_t = int(lwp *, const void *arguments, register_t *results);

struct sysent {
    std::uint16_t sy_narg;    /* words of arguments, padding included */
    std::uint16_t sy_argsize; /* bytes of arguments, padding included */
    std::uint32_t sy_flags;
    sy_call_t *sy_call;
    std::uint32_t sy_entry; /* probes; 0 */
    std::uint32_t sy_return;
};

static_assert(sizeof(sysent) == 20 && offsetof(sysent, sy_call) == 8);

inline constexpr unsigned SYS_MAXARGS = 10; /* words */

/* `sy_flags`. */
enum : std::uint32_t {
    SYCALL_INDIRECT = 0x2,      /* hands on to the call that its first argument names */
    SYCALL_NARGS64 = 0x1000,    /* times the number of 64-bit arguments */
    SYCALL_RET_64 = 0x10000,    /* the result has 64 bits */
    SYCALL_ARG0_64 = 0x20000,   /* shifted by an argument's place: it has 64 bits */
    SYCALL_ARG_PTR = 0x4000000, /* there are addresses among the arguments */
};

/* One call of a module's package. A null handler ends the package. */
struct syscall_patch {
    std::uint16_t sp_code;
    std::uint16_t sp_flags;
    sy_call_t *sp_call;
};

extern "C" {
extern std::array<struct sysent, SYS_NSYSENT> sysent;
extern const std::array<std::uint32_t, SYS_NSYSENT / 32> sysent_nomodbits; /* slots of modules */

/* A call that this system does not have: the process gets SIGSYS as well. */
sy_call_t sys_nosys;
sy_call_t sys_nomodule;

/*
 * Add the calls of a module to a table (null: the native one), or take them away again; all
 * or none. EINVAL: no such number. EBUSY: a slot is taken,
 * or a thread is in one of the calls.
 */
int syscall_establish(const emul *, const syscall_patch *) REQUIRES(kernconfig);
int syscall_disestablish(const emul *, const syscall_patch *) REQUIRES(kernconfig);

/* What a process's `p_trace_enabled` has to say. */
bool trace_is_enabled(const proc *);

/*
 * Before and after a handler, for a process with `p_trace_enabled`. When the first does not
 * return 0, the debugger has answered the call: the handler is left out.
 */
int trace_enter(int code, const struct sysent *, const void *arguments);
void trace_exit(int code, const struct sysent *, const void *arguments, const register_t *results,
                int error);

void sys_syscall_biglockcheck(proc *, int code); /* a call must not keep the big kernel lock */
}
