/*
 * Listing a directory that lies over another one, the root of a union mount. At its end the list
 * goes on in the directory below, while the open file still stands for its own. Whoever goes back
 * to the start gets all of it again.
 */
#pragma once

#include "abi/types.h"
#include <limits>

struct file;
struct lwp;
struct vnode;

/* The file's offset when nothing below has been listed: 0 is the start of the whole list. */
inline constexpr off_t VN_START_BELOW = std::numeric_limits<off_t>::min();

/* Where the list of a union mount's root is. With the file's lock. */
vnode *vn_listed_directory(file *);

/* The file has listed all of this directory. It goes on if there is one below. */
int vn_go_below(file *, vnode *, lwp *, bool *goes_on);

/* Let go of the directories that the list has been through. The file is being closed. */
void vn_forget_passed(const file *);
