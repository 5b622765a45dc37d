/*
 * What the common ways of reading and writing pages know of a file. A file system's own record of a
 * file begins with this one, and its operations tell where the file ends and how blocks are had.
 *
 * `g_lock` keeps readers of pages out while blocks come and go. Lock order: a transaction of the
 * file system, one of the journal, `g_lock`, the lock of the pages, the vnode's interlock.
 */
#pragma once

#include "kern/sync/rwlock.h"
#include "vfs/vnode/vnode.h"

struct vm_page;

enum : int {
    GOP_SIZE_CACHED = 0x4, /* as far as pages may exist */
    GOP_SIZE_STORED = 0x8, /* as far as there is storage already, which comes after the size */

    GOP_MARK_ACCESSED = 1,
    GOP_MARK_MODIFIED = 2,
};

struct genfs_ops {
    /* Where the storage for a file of that size ends. */
    void (*gop_size)(vnode *, off_t size, off_t *end, int flags);
    int (*gop_alloc)(vnode *, off_t, off_t length, int flags, kauth_cred *);
    /* Where that may wait for other files, with no transaction of the journal; or null. */
    void (*gop_before_alloc)(vnode *);
    int (*gop_write)(vnode *, vm_page **, int npages, int flags); /* and unbusy them in the end */
    void (*gop_markupdate)(vnode *, int flags);                   /* or null */
    /* What may be written together with that page; `high` of 0: whatever follows. */
    void (*gop_putrange)(vnode *, off_t, off_t *low, off_t *high);
    /*
     * Whether a snapshot relies on what the disk has of a part of the file. Before anybody writes
     * there, it gets other storage, as a hole does. Or null.
     */
    bool (*gop_is_shown)(vnode *, off_t, off_t length);
};

struct genfs_node {
    const genfs_ops *g_op;
    krwlock g_lock GUARDS("the blocks of the file");
};

inline genfs_node *VTOG(vnode *vp)
{
    return static_cast<genfs_node *>(vp->v_data);
}

inline bool genfs_is_shown(vnode *vp, off_t from, std::size_t length)
{
    const genfs_ops *ops = VTOG(vp) ? VTOG(vp)->g_op : nullptr;
    return ops && ops->gop_is_shown && ops->gop_is_shown(vp, from, off_t(length));
}

extern "C" {
void genfs_node_init(vnode *, const genfs_ops *);
void genfs_node_destroy(vnode *);
void genfs_node_wrlock(vnode *vp) ACQUIRES(VTOG(vp)->g_lock);
void genfs_node_rdlock(vnode *vp) ACQUIRES_SHARED(VTOG(vp)->g_lock);
int genfs_node_rdtrylock(vnode *vp) TRY_ACQUIRES_SHARED(true, VTOG(vp)->g_lock);
void genfs_node_unlock(vnode *vp) RELEASES_ANY(VTOG(vp)->g_lock);
int genfs_node_wrlocked(vnode *);

/* For the table above. */
void genfs_size(vnode *, off_t size, off_t *end, int flags);
int genfs_gop_write(vnode *, vm_page **, int npages, int flags);
int genfs_gop_write_rwmap(vnode *, vm_page **, int npages, int flags);  /* which may change them */
int genfs_compat_gop_write(vnode *, vm_page **, int npages, int flags); /* by VOP_WRITE() */
void genfs_gop_putrange(vnode *, off_t, off_t *low, off_t *high);
}
