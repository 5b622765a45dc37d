/*
 * Resource limits. Processes share a record until one of them changes a limit; then it gets a
 * record of its own, which may be changed in place. The old one is kept until then: the limits
 * are read without a lock.
 */
#pragma once

#include "abi/resource.h"
#include "kern/sync/mutex.h"
#include <cstddef>

struct lwp;
struct proc;

struct plimit {
    rlimit pl_rlimit[RLIM_NLIMITS] WRITES_GUARDED_BY(pl_lock);
    char *pl_corename GUARDED_BY(pl_lock); /* template of the names of core files */
    std::size_t pl_cnlen GUARDED_BY(pl_lock);
    volatile unsigned pl_refcnt;
    bool pl_writeable;
    kmutex pl_lock;
    plimit *pl_sv_limit; /* the shared record that this one replaced */
};

/* What a request changes of a limit; the other half stays what it is. */
enum class limit_half { both, soft, hard };

inline constexpr std::uint64_t maxdmap = 0x20000000;
inline constexpr vsize_t maxsmap = 0x2000000; /* exec leaves room for it */

extern "C" {
extern unsigned maxfiles;      /* of all processes */
extern char defcorename[1024]; /* a template, like `pl_corename` */
extern plimit limit0;

/* Of one process: the others, such as the console's shell, need some, too. */
inline unsigned most_open_files()
{
    return maxfiles - maxfiles / 8;
}

void resource_init();

plimit *lim_copy(plimit *);
void lim_addref(plimit *);
void lim_free(plimit *);
void lim_privatise(proc *); /* takes p_lock; may sleep */

/* The name is the record's from then on, and was allocated with that size. */
void lim_setcorename(proc *, char *name, std::size_t length);

/* May lower the limits that are asked for, or raise them to whole pages. EINVAL, EPERM. */
int dosetrlimit(lwp *, proc *, int which, rlimit *, limit_half = limit_half::both);
}

void limits_init();
