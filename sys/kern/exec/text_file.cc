/* The file of its program is a process's for as long as it has a record. */
#include "kern/exec/exec.h"
#include "kern/process/belongings.h"
#include "kern/process/proc.h"
#include "kern/vfs/vnode.h"

static void text_file_fork(proc *, proc *child, int)
{
    if (child->p_textvp)
        vref(child->p_textvp);
}

static void text_file_free(proc *p)
{
    if (p->p_textvp)
        vrele(p->p_textvp);
}

constinit const belonging text_file = {.fork = text_file_fork, .free = text_file_free};
