/* Descriptor tables: each thread holds its process's; who drops the last hold closes all. */
#pragma once

struct lwp;

extern "C" {
void fd_hold(lwp *);
void fd_free(); /* the current thread's hold */
}
