/* What debuggers, listings and core files read of a process. */
#pragma once

struct lwp;
struct proc;
struct ps_strings;
struct ptrace_lwpstatus;

extern "C" {
/* Where its arguments and environment are, as its own memory says. */
int copyin_psstrings(proc *, ps_strings *);

void process_read_lwpstatus(lwp *, ptrace_lwpstatus *);
}
