/* Where a process is in the tree of files: its current and its root directory. */
#pragma once

struct cwdinfo;
struct proc;

extern "C" {
cwdinfo *cwdinit(); /* a copy of the current process's */
void cwdshare(proc *child);
void cwdfree(cwdinfo *);
}
