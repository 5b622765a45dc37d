/* Locks and queues of programs that live in memory and need the kernel only to wait. */
#pragma once

struct lwp;

extern "C" void futex_release_all_lwp(lwp *); /* the robust locks of a thread that goes away */
