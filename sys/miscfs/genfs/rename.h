/*
 * Renaming in a file system with directories on a disk.
 *
 * What makes it hard is the same for all of them: two directories, and what the names stand for,
 * have to be locked without a deadlock, and a directory must not end up below itself. A file system
 * says how it looks names up and how it changes them. Renames in one mount come one at a time.
 */
#pragma once

#include "vfs/vnode/vnode_ops.h"

struct mount;

/* `de` is what the file system remembers between looking a name up and changing it. */
struct genfs_rename_ops {
    bool (*gro_directory_empty_p)(mount *, kauth_cred *, vnode *, vnode *directory);
    /* By the files' flags, and by their owners and modes. `tvp` may be null. */
    int (*gro_rename_check_possible)(mount *, vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp);
    int (*gro_rename_check_permitted)(mount *, kauth_cred *, vnode *fdvp, vnode *fvp, vnode *tdvp,
                                      vnode *tvp);
    int (*gro_remove_check_possible)(mount *, vnode *directory, vnode *);
    int (*gro_remove_check_permitted)(mount *, kauth_cred *, vnode *directory, vnode *);
    /* `nlink`: links that are left to the file that was replaced or removed. */
    int (*gro_rename)(mount *, kauth_cred *, vnode *fdvp, componentname *fcnp, void *fde,
                      vnode *fvp, vnode *tdvp, componentname *tcnp, void *tde, vnode *tvp,
                      int *nlink);
    int (*gro_remove)(mount *, kauth_cred *, vnode *directory, componentname *, void *de, vnode *,
                      int *nlink);
    /* In a locked directory; the vnode comes referenced and unlocked. */
    int (*gro_lookup)(mount *, vnode *directory, componentname *, void *de, vnode **);
    /*
     * What lies directly below `fdvp` on the way to `tdvp`, with a reference; null: it is not
     * above.
     */
    int (*gro_genealogy)(mount *, kauth_cred *, vnode *fdvp, vnode *tdvp, vnode **intermediate);
    int (*gro_lock_directory)(mount *, vnode *); /* ENOENT: it has been removed */
};

using genfs_rename_function = int(vnode *fdvp, componentname *fcnp, vnode *tdvp,
                                  componentname *tcnp, kauth_cred *, bool posix_strict);

extern "C" {
/* VOP_RENAME(), by a function to which both directories come unlocked and stay referenced. */
int genfs_insane_rename(vop_rename_args *, genfs_rename_function *);
int genfs_sane_rename(const genfs_rename_ops *, vnode *fdvp, componentname *fcnp, void *fde,
                      vnode *tdvp, componentname *tcnp, void *tde, kauth_cred *, bool posix_strict);

/* The checks above for file systems with owners, modes and flags. */
int genfs_ufslike_rename_check_possible(unsigned fdflags, unsigned fflags, unsigned tdflags,
                                        unsigned tflags, bool replaces, unsigned immutable,
                                        unsigned append);
int genfs_ufslike_rename_check_permitted(kauth_cred *, vnode *fdvp, mode_t fdmode, uid_t fduid,
                                         vnode *fvp, uid_t fuid, vnode *tdvp, mode_t tdmode,
                                         uid_t tduid, vnode *tvp, uid_t tuid);
int genfs_ufslike_remove_check_possible(unsigned directory_flags, unsigned flags,
                                        unsigned immutable, unsigned append);
int genfs_ufslike_remove_check_permitted(kauth_cred *, vnode *directory, mode_t directory_mode,
                                         uid_t directory_owner, vnode *, uid_t owner);

/* For after a rename: forget what the names in the directories stood for. `tvp` may be null. */
void genfs_rename_cache_purge(vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp);

/* Tells those who watch. */
void genfs_rename_knote(vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp, int nlink);
}
