/*
 * A file system in the memory of the process that mounted it: a volume like any other, whose disk
 * is a region of that process's address space. The process stays in its mount call and serves the
 * volume's device until the volume is unmounted. Its own requests, from whichever thread, are
 * carried out at once; all others wait in a queue.
 */
#pragma once

#include "kern/base/user_ptr.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"

struct bufq;
struct lwp;
struct modinfo;
struct mount;
struct proc;
struct vnode;
struct vnodeopv_desc;

extern kmutex mfs_lock; /* comes before a process's `p_lock` */

/* A signal to the server unmounts the volume, if nobody uses it. */
enum class mfs_attempt { none, running, failed };

/* Hangs from the device's vnode. */
struct mfs_node {
    user_ptr<char> mfs_base; /* of the image */
    std::uint32_t mfs_size;
    proc *mfs_server;
    lwp *mfs_mounter;                     /* the thread that is going to serve */
    kcondvar mfs_wakeup;                  /* whenever one of those below has changed */
    int mfs_refs GUARDED_BY(mfs_lock);    /* the vnode, the server, an attempt to unmount */
    bool mfs_served GUARDED_BY(mfs_lock); /* the server has begun */
    bool mfs_stop GUARDED_BY(mfs_lock);   /* the server may leave */
    int mfs_pending GUARDED_BY(mfs_lock); /* requests in the queue and in hand */
    bufq *mfs_buflist GUARDED_BY(mfs_lock);
    mfs_attempt mfs_unmounting GUARDED_BY(mfs_lock);
};

extern const modinfo mfs_modinfo;
extern const vnodeopv_desc *const mfs_vnodeopv_descs[];

/* Makes a new device's vnode one whose disk is the current process's memory. */
void mfs_attach(vnode *, user_ptr<char> base, std::uint32_t size);
void mfs_release(mfs_node *) EXCLUDES(mfs_lock);

/* Carries out what waits in the queue. */
void mfs_serve_queue(mfs_node *) LETS_GO(mfs_lock);

int mfs_start(mount *, int flags); /* returns when the volume is unmounted */
