/*
 * Data of files that is lost, and who has still to hear of it.
 *
 * Most data goes to a disk or a server when nobody waits for it. What is refused there for good is
 * lost, and all who have the file open for writing are told, each once: by the next write, fsync or
 * close. For that a vnode counts its losses, and an open file remembers of how many it has heard
 * (`f_heard`), as a mapping does, which hears by msync. What nobody has heard of is told to those
 * who open the file before somebody does, or to who unmounts the file system.
 */
#pragma once

#include "io/descriptor/file.h"
#include "vfs/vnode/vnode_impl.h"

extern "C" {
/* Some of its data will never be where it belongs. */
void vn_note_loss(vnode *vp, int error) REQUIRES(vp->v_interlock);

int vn_hear_of_loss(file *);
/* For who has no open file. 0: somebody has heard of all. */
int vn_take_loss(vnode *);
}

/* It has just been opened. */
inline void vn_begin_to_hear(file *fp)
{
    fp->f_heard = VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data))->vi_losses_told;
}

/* The result of a call: what is lost, if the file has not heard of it, or else the call's error. */
inline int vn_hear(file *fp, int error)
{
    if (fp->f_heard == VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data))->vi_losses)
        return error;
    return vn_hear_of_loss(fp);
}
