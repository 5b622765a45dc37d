#pragma once

#include "kern/base/annotations.h"
#include "kern/sysctl/sysctl.h"

struct eproc;
struct kinfo_lwp;
struct kproc2;
struct lwp;
struct proc_image;
struct proc;

extern "C" {
/*
 * Into a record of zeroes. `ending`: it has no
 * threads and no memory that could be looked at. `expose`: kernel addresses as they are.
 */
void fill_kproc2(proc *p, kproc2 *to, bool ending, bool expose) REQUIRES(proc_lock, p->p_lock);
void fill_eproc(proc *p, eproc *, bool ending, bool expose) REQUIRES(proc_lock, p->p_lock);
void fill_proc_image(const proc *p, proc_image *to, bool expose) REQUIRES(p->p_lock, proc_lock);

/* The same for a thread, with all its addresses: they are for the caller to hide. */
void fill_lwp(lwp *l, kinfo_lwp *) REQUIRES(l);

int sysctl_doeproc(const sysctl_request *,
                   const sysctlnode *); /* serves kern.proc and kern.proc2 */
int sysctl_kern_lwp(const sysctl_request *, const sysctlnode *);
}

bool has_controlling_terminal(const proc *);
int session_flags(const proc *); /* `kp_eflag`; the process is in a session */

/* A kernel address for a record: as it is, or a number that tells nothing. */
template <class Word>
void describe_address(Word *to, const void *pointer, bool expose)
{
    const Word value = reinterpret_cast<std::uintptr_t>(pointer);
    if (expose)
        *to = value;
    else
        hash_value(to, sizeof(*to), &value, sizeof(value));
}
