#include "vfs/vnode/losses.h"

#include "kern/process/proc.h"
#include "kern/thread/lwp.h"

static vnode_impl *vnode_of(const file *fp)
{
    return VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data));
}

void vn_note_loss(vnode *vp, int error)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    vip->vi_loss = error;
    vip->vi_losses++;
    vip->vi_due = nullptr; /* so that each write asks */
}

/* What the system closes for a process that ends, nobody hears the result of. */
static bool is_heard_by_somebody()
{
    const proc *p = curproc();
    return p != &proc0 && p->p_stat != SDYING;
}

/* Whoever only reads takes nothing away from others. */
int vn_hear_of_loss(file *fp)
{
    vnode_impl *vip = vnode_of(fp);
    mutex_guard guard(*vip->v_interlock);
    fp->f_heard = vip->vi_losses;
    if (fp->f_flag & FWRITE && is_heard_by_somebody())
        vip->vi_losses_told = vip->vi_losses;
    return vip->vi_loss;
}

int vn_take_loss(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    mutex_guard guard(*vip->v_interlock);
    if (vip->vi_losses_told == vip->vi_losses)
        return 0;
    vip->vi_losses_told = vip->vi_losses;
    return vip->vi_loss;
}
