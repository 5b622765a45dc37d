/* Running programs. */
#pragma once

struct proc;

/* The file of its program is a process's for as long as it has a record. */
void text_file_fork(proc *parent, proc *child, int flags);
void text_file_free(proc *);
