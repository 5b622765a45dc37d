/*
 * The personality of a program: its system calls and what is special to it when processes and
 * threads begin and end. Hooks may be null.
 */
#pragma once

#include "abi/types.h"

struct exec_image;
struct ksiginfo;
struct lwp;
struct proc;
struct sysctlnode;
struct sysent;
struct trapframe;
struct uvm_object;

struct emul {
    const char *e_name;
    const char *e_path; /* a root of its own for lookups, or null */
    int e_flags;
    const int *e_errno;
    int e_nosys;
    int e_nsysent;
    struct sysent *e_sysent;
    const std::uint32_t *e_nomodbits;
    const char *const *e_syscallnames;
    void *e_sc_autoload;
    void (*e_sendsig)(const ksiginfo *, const sigset_t *mask);
    void (*e_trapsignal)(lwp *, ksiginfo *);
    char *e_sigcode;
    char *e_esigcode;
    uvm_object **e_sigobject;
    void (*e_setregs)(lwp *, exec_image *, vaddr_t stack);
    void (*e_proc_exec)(proc *, exec_image *);
    void (*e_proc_fork)(proc *child, lwp *parent, int flags);
    void (*e_proc_exit)(proc *);
    void (*e_lwp_fork)(lwp *parent, lwp *child);
    void (*e_lwp_exit)(lwp *);
    void (*e_syscall_intern)(proc *);
    sysctlnode *e_sysctlovly;
    vaddr_t (*e_vm_default_addr)(proc *, vaddr_t base, vsize_t, int topdown);
    int (*e_usertrap)(lwp *, vaddr_t, trapframe *);
    std::size_t e_ucsize;
    void (*e_startlwp)(void *);
    void *e_dtrace_syscall;
    void (*e_ktrpsig)(int sig, int handler, const sigset_t *mask, const ksiginfo *);
};

extern "C" const emul emul_quarix;
