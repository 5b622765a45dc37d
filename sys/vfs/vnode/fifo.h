/* FIFOs, as the file layer sees them: pipes that have a name in a file system. */
#pragma once

#include "vfs/vnode/vnode.h"

extern "C" {
extern vnodeop_t *fifo_vnodeop_p;
extern const vnodeopv_desc fifo_vnodeop_opv_desc;

/* The file is taken away from its vnode: whoever sleeps in the pipe leaves. */
void fifo_revoke(vnode *);
}
