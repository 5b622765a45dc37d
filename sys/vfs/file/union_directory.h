/*
 * Listing a directory that lies over another one, the root of a union mount. At its end the open
 * file goes on to the directory below, for good.
 */
#pragma once

struct file;
struct lwp;
struct vnode;

/* The file has listed all of this directory. It goes on if there is one below. */
int vn_go_below(file *, vnode *, lwp *, bool *goes_on);

/* Let go of the directories that the file has been through. It is being closed. */
void vn_forget_passed(const file *);
