/* Pictures of ended programs. */
#pragma once

struct lwp;

/* Write the process's memory to a file; the name is chosen when none is given. */
using coredump_hook_t = int(lwp *, const char *name);

extern "C" {
extern coredump_hook_t *coredump_hook; /* null: there is nobody who can */
extern int kern_logsigexit;            /* tell the log of every process that ends so */

/*
 * Of a process that has changed its identity, or that its user may only run: whether there is a
 * file at all, and how it looks.
 */
extern int security_setidcore_dump;
extern char security_setidcore_path[1024]; /* a template */
extern int security_setidcore_owner, security_setidcore_group, security_setidcore_mode;
}
