/*
 * Each process with a text vnode holds its own reference, from fork until release.
 */
#include "kern/exec/exec.h"
#include "kern/process/proc.h"
#include "vfs/vnode/vnode.h"

void text_file_fork(proc *, proc *child, int)
{
    if (child->p_textvp)
        vref(child->p_textvp);
}

void text_file_free(proc *p)
{
    if (p->p_textvp)
        vrele(p->p_textvp);
}
