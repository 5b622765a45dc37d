/*
 * Where the core tells what processes do, for those who have it recorded. While `ktrace_on` is 0
 * nobody does, and there need not be a tracer.
 */
#pragma once

#include "abi/ktrace.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/mutex.h"
#include <cstddef>
#include <cstdint>

struct ksiginfo;
struct proc;
struct syncobj;

struct tracer {
    /* The file of a process has one more user, or one less; with ktrace_lock held. */
    void (*hold)(proc *);
    void (*release)(proc *);

    /* Does the current process record any of these (abi/ktrace.h)? */
    bool (*point)(unsigned facilities);

    /* A system call begins; it returns, the results may be null. */
    void (*syscall)(int call, const std::int32_t *arguments, int count);
    void (*sysret)(int call, int error, const std::int32_t *result);

    /* The current thread leaves the CPU to sleep, or is back. */
    void (*csw)(bool out, bool user, const syncobj *);

    /* The current thread takes a signal; `handler`: 0 for the default. */
    void (*psig)(int sig, std::uint32_t handler, const sigset_t *mask, const ksiginfo *);

    /* A sysctl request: its name, and the data that went out (0) or came in (1). */
    void (*mib)(const int *name, unsigned namelen);
    void (*mibio)(int descriptor, int direction, user_ptr<const void>, std::size_t length,
                  int error);
};

extern "C" {
extern int ktrace_on;      /* processes being traced */
extern kmutex ktrace_lock; /* who is traced, and into which file */
}

extern const tracer *ktracer;
