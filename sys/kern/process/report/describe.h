#pragma once

struct kproc2;
struct proc;
struct sysctl_request;
struct sysctlnode;

/*
 * Into a record of zeroes, with proc_lock and the process's p_lock held. `ending`: it has no
 * threads and no memory that could be looked at. `expose`: kernel addresses as they are.
 */
extern "C" void fill_kproc2(proc *, kproc2 *, bool ending, bool expose);

bool has_controlling_terminal(const proc *);

int sysctl_doeproc(const sysctl_request *, const sysctlnode *); /* serves kern.proc2 */
