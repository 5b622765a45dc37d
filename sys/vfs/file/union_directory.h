/*
 * Listing a directory that lies over another one, the root of a union mount. At its end the open
 * file goes on to the directory below, for good.
 */
#pragma once

struct file;
struct vnode;

/*
 * With a reference to `below`, which goes along. Nothing changes if another thread has been faster,
 * and the file is not at `from` any more.
 */
void vn_go_below(file *, vnode *from, vnode *below);

/* Let go of the directories that the file has been through. It is being closed. */
void vn_forget_passed(const file *);
