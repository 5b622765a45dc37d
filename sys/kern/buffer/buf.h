/*
 * A buffer: one transfer between a device and memory, or a cached block of a file system.
 *
 * `b_cflags` and the lists are guarded by the buffer cache's lock; `b_oflags` and the
 * completion by `b_objlock`, which is the vnode's interlock while the buffer belongs to one.
 * The rest belongs to whoever holds it busy.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct proc;
struct vnode;

struct buf {
    void *b_qlink[3]; /* the driver's queue */
    void (*b_iodone)(buf *);
    int b_error;
    int b_resid; /* bytes not transferred */
    unsigned b_flags;
    int b_iopri;
    int b_bufsize; /* bytes of memory */
    int b_bcount;  /* valid ones */
    dev_t b_dev;
    void *b_data;
    daddr_t b_blkno;    /* in the partition, in units of 512 bytes */
    daddr_t b_rawblkno; /* on the disk */
    proc *b_uproc;
    void *b_saveaddr;
    void *b_fsprivate;
    std::int64_t b_dcookie;
    kcondvar b_busycv;
    list_link<buf> b_hashlink;
    list_link<buf> b_vnlink;
    tailq_link<buf> b_freelink;
    tailq_link<buf> b_journal_link;
    daddr_t b_lblkno; /* in the file */
    int b_freelistindex;
    unsigned b_cflags;
    vnode *b_vp;
    kcondvar b_done;
    unsigned b_oflags;
    kmutex *b_objlock;
};

/* The three words share no bit. */
enum : unsigned {
    B_ASYNC = 0x4,
    B_COWDONE = 0x400,
    B_LOCKED = 0x4000,
    B_PHYS = 0x40000,
    B_RAW = 0x80000,
    B_READ = 0x100000, /* else it is a write */
    B_MEDIA_FUA = 0x8000000,
    B_MEDIA_DPO = 0x10000000,

    BC_AGE = 0x1,
    BC_BUSY = 0x10,
    BC_INVAL = 0x2000,
    BC_NOCACHE = 0x8000,
    BC_WANTED = 0x800000,
    BC_VFLUSH = 0x4000000,

    BO_DELWRI = 0x80, /* changed, and not written yet */
    BO_DONE = 0x200,
};

extern "C" {
int buf_setvalimit(vsize_t); /* kernel addresses for buffers. EINVAL: too few */
unsigned long buf_memcalc(); /* bytes that all buffers together may take */
void putiobuf(buf *);
void vwakeup(buf *); /* one write to the buffer's vnode less is on its way */
}
