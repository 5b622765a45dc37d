/* Sending signals. */
#pragma once

struct proc;

extern "C" {
void psignal(proc *, int signal); /* with proc_lock held */
}
