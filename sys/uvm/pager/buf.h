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
#include "kern/thread/workqueue.h"
#include "lib/libkern/list.h"
#include "libc/gen/rb_tree.h"
#include <utility>

struct proc;
struct uio;
struct vnode;

inline constexpr int DEV_BSIZE = 512; /* what block numbers count */

extern "C" kmutex bufcache_lock; /* before `b_objlock` */

struct buf {
    union { /* the driver's queue, of whatever kind */
        tailq_link<buf> b_actq;
        rb_node b_node;
        work b_work;
    };
    void (*b_iodone)(buf *);
    int b_error;
    int b_failures; /* of writes of the same delayed change */
    int b_resid;    /* bytes not transferred */
    unsigned b_flags;
    int b_iopri;
    int b_bufsize; /* bytes of memory */
    int b_bcount;  /* valid ones */
    dev_t b_dev;
    void *b_data;
    daddr_t b_blkno;    /* in the partition, in units of DEV_BSIZE */
    daddr_t b_rawblkno; /* on the disk */
    proc *b_uproc;
    void *b_saveaddr;
    void *b_fsprivate;
    std::int64_t b_dcookie;
    kcondvar b_busycv;
    list_link<buf> b_hashlink GUARDED_BY(bufcache_lock);
    list_link<buf> b_vnlink GUARDED_BY(bufcache_lock);
    tailq_link<buf> b_freelink GUARDED_BY(bufcache_lock);
    tailq_link<buf> b_journal_link;
    daddr_t b_lblkno; /* in the file */
    int b_freelistindex GUARDED_BY(bufcache_lock);
    unsigned b_cflags WRITES_GUARDED_BY(bufcache_lock);
    vnode *b_vp;
    kcondvar b_done;
    unsigned b_oflags WRITES_GUARDED_BY(b_objlock);
    kmutex *b_objlock;
};

/* In `b_vnlink`: the buffer is on neither list of its vnode. */
inline buf *const NOLIST = reinterpret_cast<buf *>(0x87654321);

/* The three words share no bit. */
enum : unsigned {
    B_ASYNC = 0x4,
    B_COWDONE = 0x400,
    B_SOUND = 0x800, /* its file system has checked what is in it */
    B_LOCKED = 0x4000,
    B_PHYS = 0x40000,
    B_RAW = 0x80000,
    B_READ = 0x100000, /* else it is a write */
    B_MEDIA_FUA = 0x8000000,
    B_MEDIA_DPO = 0x10000000,

    BC_AGE = 0x1,
    BC_USED = 0x2, /* since it came to its place on the queue */
    BC_BUSY = 0x10,
    BC_REFUSED = 0x20, /* by the disk, since somebody began to write all of the vnode's */
    BC_INVAL = 0x2000,
    BC_NOCACHE = 0x8000,
    BC_WANTED = 0x800000,
    BC_VFLUSH = 0x4000000,

    BO_DELWRI = 0x80, /* changed, and not written yet */
    BO_OWED = 0x100,  /* such changes are on their way */
    BO_DONE = 0x200,
};
inline constexpr char BUFFER_BITS[] =
    "\20\1AGE\2USED\3ASYNC\4BAD\5BUSY\6REFUSED\10DELWRI\11OWED\12DONE\13COWDONE\14SOUND\15GATHERED"
    "\16INVAL\17LOCKED\20NOCACHE"
    "\23PHYS\24RAW\25READ\32DEVPRIVATE\33VFLUSH\34MEDIA_FUA\35MEDIA_DPO";

enum : int {
    BPRIO_NONCRITICAL = 0,
    BPRIO_TIMELIMITED = 1,  /* unless somebody says otherwise */
    BPRIO_TIMECRITICAL = 2, /* a thread waits for it */
};

/* bread() */
enum : int {
    B_MODIFY = 0x1,      /* the block is going to be changed */
    B_KEEPS_SOUND = 0x2, /* by those who know what makes it sound: else B_SOUND goes */
};

extern "C" {
void bufinit();
void bufinit2(); /* once there are soft interrupts */

extern kmutex buffer_lock; /* the `b_objlock` of buffers without a vnode */

/*
 * Blocks of a vnode. A buffer comes busy, so that it is the caller's alone, and goes back with
 * one of the writes or with brelse(). On an error there is none.
 */
int bread(vnode *, daddr_t block, int size, int flags, buf **);
int breadn(vnode *, daddr_t block, int size, const daddr_t *ahead, const int *ahead_sizes,
           int count, int flags, buf **);
/*
 * To be overwritten, so that it is not B_SOUND any more. Null: the wait for it was ended (with
 * PCATCH), or took too long.
 */
buf *getblk(vnode *, daddr_t block, int size, int slpflag, int slptimeo);
buf *geteblk(int size); /* memory without a block */
int bwrite(buf *);      /* and wait, unless B_ASYNC */
void bawrite(buf *);
void bdwrite(buf *); /* later */
void brelse(buf *, unsigned set);
void brelsel(buf *, unsigned set) REQUIRES(bufcache_lock);
int allocbuf(buf *, int size, int preserve);
buf *incore(vnode *, daddr_t block) REQUIRES(bufcache_lock);
void binvalbuf(vnode *, daddr_t block);
/* 0, EPASSTHROUGH: it slept, look again; or the sleep's error. */
int bbusy(buf *, bool interruptible, int timeout, kmutex *interlock) LETS_GO(bufcache_lock);
void bremfree(buf *) REQUIRES(bufcache_lock);
int buf_drain(int bytes) LETS_GO(bufcache_lock); /* how many have gone */
int vn_bwrite(void *arguments);

/* Transfers. Whoever carries one out ends it with biodone(), also from an interrupt. */
void biodone(buf *);
extern void (*biodone_vfs)(buf *); /* the same, for those below the buffer cache */
int biowait(buf *);
/* Make a buffer ready for its next transfer: B_READ, or 0 to write. */
void buf_reuse(buf *, unsigned direction);
buf *getiobuf(vnode *, bool wait); /* a buffer that is never cached */
void putiobuf(buf *);
void buf_init(buf *);
void buf_destroy(buf *);

/* One transfer as several: each piece accounts for itself to the master. */
void nestiobuf_setup(buf *master, buf *piece, int offset, std::size_t size);
void nestiobuf_iodone(buf *piece);
void nestiobuf_done(buf *master, int done, int error);

/* A read or write of a raw device, straight from and to the caller's memory. */
int physio(void (*strategy)(buf *), buf *, dev_t, int flags, void (*minphys)(buf *), uio *);
void minphys(buf *);

unsigned buf_nbuf(); /* for which the hash table was made */
/* `pct` percent of memory, at most `va_pct` percent of `vasz` unless that is 0; in bytes. */
vsize_t calc_cache_size(vsize_t vasz, int pct, int va_pct);
int buf_setvalimit(vsize_t); /* kernel addresses for buffers. EINVAL: too few */
unsigned long buf_memcalc(); /* bytes that all buffers together may take */
/* One write to the buffer's vnode less is on its way. */
void vwakeup(buf *bp) REQUIRES(bp->b_objlock);
}

/* For who has made the buffer, which nobody else knows. */
inline void buf_set_flags(buf *bp, unsigned cflags) HAS_IT_ALONE
{
    bp->b_cflags = cflags;
    bp->b_oflags = 0;
}

/*
 * A busy buffer for a scope. At its end the buffer goes back as it is, unless keep() has handed it
 * on:
 *
 *     buf_guard block;
 *     if (int error = bread(vp, lbn, size, B_MODIFY, block.out()))
 *         return error;
 *     ...
 *     return bwrite(block.keep());
 */
class buf_guard
{
public:
    explicit buf_guard(buf *bp = nullptr) : buf_(bp) {}
    ~buf_guard() { release(); }
    buf_guard(const buf_guard &) = delete;
    buf_guard &operator=(const buf_guard &) = delete;

    operator buf *() const { return buf_; }
    buf *operator->() const { return buf_; }
    char *bytes(int offset = 0) const { return static_cast<char *>(buf_->b_data) + offset; }

    /* For who returns another one. */
    buf **out()
    {
        release();
        return &buf_;
    }
    buf *keep() { return std::exchange(buf_, nullptr); }
    void release(unsigned set = 0)
    {
        if (buf_)
            brelse(keep(), set);
    }

private:
    buf *buf_;
};
