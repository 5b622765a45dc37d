/* Pictures of ended programs. */
#pragma once

struct lwp;

/* Write the process's memory to a file; the name is chosen when none is given. */
using coredump_hook_t = int(lwp *, const char *name);

extern "C" {
extern coredump_hook_t *coredump_hook; /* null: there is nobody who can */
extern int kern_logsigexit;            /* tell the log of every process that ends so */
}
