/*
 * Listing a directory that lies over another one, the root of a union mount. At its end the list
 * goes on with the directory below, while the open file still stands for its own. Whoever goes back
 * to the start of the list gets all of it again.
 */
#pragma once

#include "abi/types.h"

struct file;
struct lwp;
struct vnode;

/* The directory that the file's list has got to, with a reference. */
vnode *vn_listed_directory(file *);

/*
 * Where the list goes on in that directory, and where it does after some more of it. False: another
 * thread has got it to the one below.
 */
bool vn_get_list_place(file *, const vnode *, off_t *);
void vn_set_list_place(file *, const vnode *, off_t);

/* The file has listed all of this directory. It goes on if there is one below. */
int vn_go_below(file *, vnode *, lwp *, bool *goes_on);

/* The file is being closed. */
void vn_forget_list(const file *);
