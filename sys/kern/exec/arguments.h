/*
 * What a process was started with: its arguments, its environment, the auxiliary vector. All that
 * stands in the process's own memory, where it may have written anything since, at any moment.
 */
#pragma once

#include <cstddef>

struct proc;
struct ps_strings;

extern "C" {
/* Where they are, as the process says. */
int copyin_psstrings(proc *, ps_strings *);

/* The auxiliary vector, into a buffer that the caller gives back with kmem_free(). EIO: no vector.
 */
int proc_getauxv(proc *, void **buffer, std::size_t *length);
}
