/* Control blocks of threads, in pages that programs and the kernel share. */
#pragma once

#include "abi/types.h"

struct lwp;

extern "C" {
int lwp_ctl_alloc(vaddr_t *user); /* for the current thread. EBUSY, ENOMEM */
void lwp_ctl_free(lwp *);
void lwp_ctl_exit(); /* the last thread of the current process */
}
