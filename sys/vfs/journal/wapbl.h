/*
 * The journal of a mounted file system: a change of its metadata reaches the disk whole or not at
 * all.
 *
 * Blocks that transactions change stay in memory, locked. A commit writes all of them to the log at
 * once, while nobody is inside a transaction, and from then on their changes are safe. So there is
 * no hurry to write them to their homes as well: many change again soon, and the next commit has
 * them, too. When half of the log is full, a thread sends all home, few at a time, and what the log
 * has of them is not needed any more.
 *
 * If the disk refuses any of these writes, the journal has failed: no transaction begins any more,
 * and nothing on the volume changes. The next mount goes on from the last commit.
 *
 * `wl_rwlock` is held for reading by every transaction, and for writing by a commit. It comes after
 * the locks of vnodes, and before buffers are made busy. `wl_mtx` comes after `bufcache_lock`.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rounds.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/workqueue.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/log.h"
#include "vfs/journal/place.h"
#include "vfs/mount/mount.h"

struct modinfo;

extern const modinfo wapbl_modinfo;

/* Space of the volume that is given up, and free for others from the next commit on. */
struct wapbl_dealloc {
    tailq_link<wapbl_dealloc> wd_link;
    daddr_t wd_blkno;
    long wd_len; /* in bytes */
};

/* A commit. The log needs it, and all after it, while it has the newest contents of a block. */
struct wapbl_entry {
    tailq_link<wapbl_entry> we_link;
    wapbl *we_wapbl;
    unsigned we_commit; /* its number */
    int we_bufcount;    /* such blocks */
    int we_outdated;    /* such blocks that have changed: the next commit makes that true */
    std::size_t we_reclaimable_bytes; /* what it takes of the log */
};

/* A file that is in use without a name. */
struct wapbl_ino {
    list_link<wapbl_ino> wi_hash;
    std::uint32_t wi_ino;
    std::uint32_t wi_mode;
};
using wapbl_inodes = list<wapbl_ino, &wapbl_ino::wi_hash>;

/* What a file system does with its journal. */
struct wapbl_user {
    /*
     * A commit begins, and nobody is in a transaction: the last changes, such as what follows from
     * the space that was given up. An error ends the journal.
     */
    int (*flush)(mount *, const wapbl_dealloc *first);
    /* Before the next transaction begins, what others gave up should be free. */
    bool (*is_short)(mount *);
    std::size_t each;   /* bytes that a transaction adds to a commit at most; */
    std::size_t shared; /* that all of them and flush() change together, besides */
};

struct wapbl {
    mount *wl_mount;
    wapbl_user wl_user;
    journal_log wl_log;

    rounds wl_rounds; /* of commits */
    krwlock wl_rwlock;
    /* As the log's header on the disk has them. */
    off_t wl_head GUARDED_BY(wl_rwlock);
    off_t wl_tail GUARDED_BY(wl_rwlock);

    kmutex wl_mtx;
    /* A transaction has ended, a block is at home, or the journal has failed. */
    kcondvar wl_changed;
    int wl_error WRITES_GUARDED_BY(wl_mtx);
    unsigned wl_lock_count GUARDED_BY(wl_mtx);     /* transactions */
    unsigned wl_commits WRITES_GUARDED_BY(wl_mtx); /* until now */
    bool wl_is_flushing GUARDED_BY(wl_mtx); /* the next one has begun to empty the disk's cache */
    /* The tick in which the last one ended that had kept several from their transactions. */
    unsigned wl_kept_others WRITES_GUARDED_BY(wl_mtx);

    std::size_t wl_bufbytes_max;                /* most bytes that locked blocks may take */
    std::size_t wl_bufbytes GUARDED_BY(wl_mtx); /* bytes of blocks that have changed */
    std::size_t wl_bcount GUARDED_BY(wl_mtx);   /* bytes of these that go to the log */
    int wl_bufcount WRITES_GUARDED_BY(wl_mtx);
    tailq<buf, &buf::b_journal_link> wl_bufs GUARDED_BY(wl_mtx);
    std::size_t wl_loggedbytes GUARDED_BY(wl_mtx); /* the others are as the log has them */
    tailq<buf, &buf::b_journal_link> wl_logged GUARDED_BY(wl_mtx);

    int wl_dealloccnt GUARDED_BY(wl_mtx);
    tailq<wapbl_dealloc, &wapbl_dealloc::wd_link> wl_dealloclist GUARDED_BY(wl_mtx);

    int wl_inohashcnt WRITES_GUARDED_BY(wl_mtx);
    wapbl_inodes *wl_inohash POINTEE_GUARDED_BY(wl_mtx);
    unsigned long wl_inohashmask;

    tailq<wapbl_entry, &wapbl_entry::we_link> wl_entries GUARDED_BY(wl_mtx); /* the oldest first */
    int wl_homing GUARDED_BY(wl_mtx); /* blocks on their way home */
    workqueue *wl_sender;             /* the thread that sends them */
    work wl_sending;
    bool wl_sender_called GUARDED_BY(wl_mtx); /* and has not begun */
    /* The last commit whose blocks are to go home. */
    unsigned wl_home_until GUARDED_BY(wl_mtx);
    /* What the commits take of the log, and those before them, from its tail. */
    std::size_t wl_needed_bytes GUARDED_BY(wl_mtx);
    std::size_t wl_reclaimable_bytes GUARDED_BY(wl_mtx);
    /* The newest list of files without a name, at the log's end. */
    std::size_t wl_reserved_bytes GUARDED_BY(wl_mtx);
};

extern "C" {
/* The bytes of `each` and `shared` for which there is room in this log, or in memory alone. */
std::size_t wapbl_most_changes(const journal_place *);
/* The log may have the list of files without a name from a replay, which goes on to count. */
int wapbl_start(wapbl **, mount *, const journal_place *, const wapbl_replay *, const wapbl_user *);
int wapbl_stop(wapbl *, bool force);
void wapbl_discard(wapbl *);

int wapbl_begin(wapbl *wl, const char *file, int line) TRY_ACQUIRES_SHARED(false, wl->wl_rwlock);
void wapbl_end(wapbl *wl) RELEASES_SHARED(wl->wl_rwlock);
void wapbl_add_buf(wapbl *, buf *);
void wapbl_remove_buf(wapbl *, buf *);
void wapbl_resize_buf(wapbl *, buf *, long old_size, long old_count);
bool wapbl_register_deallocation(wapbl *, daddr_t, long length);
bool wapbl_has_room_for_inode(const wapbl *, bool privileged);
void wapbl_register_inode(wapbl *, ino_t, mode_t);
void wapbl_unregister_inode(wapbl *, ino_t);

int wapbl_flush(wapbl *, bool wait);
int wapbl_settle(wapbl *);
void wapbl_biodone(buf *);

/* With `full`, also what the next commit has. No locks. */
void wapbl_print(wapbl *, int full, void (*print)(const char *format, ...));
void wapbl_dump(wapbl *); /* all of it, on the console; for the debugger's `call` */
}
