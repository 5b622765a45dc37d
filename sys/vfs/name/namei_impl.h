/* The steps of a lookup, and what they share while it lasts. */
#pragma once

#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_lock.h"
#include <utility>

struct namei_state {
    nameidata *ndp;
    componentname *cnp;
    bool docache; /* the last component may go into the name cache */
    bool rdonly;
    bool attempt_retry; /* what failed could be there below the true root */
    bool root_referenced;
    std::size_t slashes; /* after the component */
    bool for_nfsd;
    bool never_follow;
};

/* The directory that is being searched, with a reference; locked only inside a step. */
struct search_directory {
    vnode *vp;
    int lock = LK_NONE;

    void unlock()
    {
        if (std::exchange(lock, LK_NONE) != LK_NONE)
            VOP_UNLOCK(vp);
    }
    /* The search goes on in another one, or in none. */
    void replace(vnode *other)
    {
        unlock();
        if (vnode *old = std::exchange(vp, other))
            vrele(old);
    }
    void lock_as(int how)
    {
        vn_lock(vp, how | LK_RETRY);
        lock = how;
    }
    int lock_unless_killed(int how)
    {
        if (int error = vn_lock_unless_killed(vp, how))
            return error;
        lock = how;
        return 0;
    }
};

int lookup_parsepath(namei_state &, vnode *directory);

/* One component. Success without a vnode: the name may be made, and the directory is locked. */
int lookup_once(namei_state &, search_directory &, vnode **found);

/* From a directory to the root of what is mounted on it. */
int lookup_crossmount(namei_state &, search_directory &, vnode **found);

/* Put a symbolic link's text in front of the rest of the path. */
int namei_follow(namei_state &, search_directory &, vnode *link);
