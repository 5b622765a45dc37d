/* Tracing of processes: records of what they do, written to a file. */
#pragma once

#include "kern/sync/mutex.h"
#include <cstddef>
#include <cstdint>

struct iovec;
struct ksiginfo;
struct sigset_t;
struct proc;
struct syncobj;

/* Facilities: what of a process is recorded, in `p_traceflag`. */
enum : unsigned {
    KTR_SYSCALL = 0x2,
    KTR_SYSRET = 0x4,
    KTR_GENIO = 0x10,
    KTR_EMUL = 0x80,
    KTR_EMUL_PENDING = 0x10000000, /* its personality is to be told */
    KTR_INHERIT = 0x40000000,      /* children are traced too */
};

extern "C" {
extern int ktrace_on;      /* processes being traced */
extern kmutex ktrace_lock; /* who is traced, and into which file */

void ktradref(proc *); /* both with ktrace_lock held */
void ktrderef(proc *);

/* A system call begins; it returns, the results may be null. */
void ktr_syscall(int call, const std::int32_t *arguments, int count);
void ktr_sysret(int call, int error, const std::int32_t *result);

/* The current thread leaves the CPU to sleep, or is back. */
void ktr_csw(bool out, bool user, const syncobj *);

/* The current thread takes a signal; `handler`: 0 for the default. */
void ktr_psig(int sig, std::uint32_t handler, const sigset_t *mask, const ksiginfo *);

/* Does the current process record any of these? To be asked when ktrace_on is set. */
bool ktr_point(unsigned facilities);

/* Data that went to (0) or came from (1) the current process by a descriptor. */
void ktr_genio(int descriptor, int direction, const void *user, std::size_t length, int error);
void ktr_geniov(int descriptor, int direction, const iovec *, std::size_t length, int error);

/* A sysctl request: its name, and the data that went out (0) or came in (1). */
void ktr_mib(const int *name, unsigned namelen);
void ktr_mibio(int descriptor, int direction, const void *user, std::size_t length, int error);
}
