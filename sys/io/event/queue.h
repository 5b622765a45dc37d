/*
 * Event queues from the inside.
 *
 * A note belongs to one queue. It hangs on the object that it watches, and on the descriptor
 * table of the queue: on the descriptor that is watched, or in the table's hash of other things.
 * A registration creates it. The object, or the registration itself, makes it active, which puts
 * it on the queue; a scan tells the program, and then puts it back, resets it, disables it or
 * ends it.
 *
 * Locks, in order: the registry's, the table's `fd_lock`, a note's `ki_foplock`, the object's
 * lock, `kq_lock`. An object that posts a change holds its own lock and takes `kq_lock` only.
 *
 * Exactly one thread ends a note: the one that has set KN_WILLDETACH under `fd_lock`. Whoever
 * goes on with a note after releasing all of these locks puts it in flux first, and it does not
 * end before that is over.
 */
#pragma once

#include "io/descriptor/filedesc.h"
#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "kern/sync/rwlock.h"

struct kqueue {
    tailq<knote, &knote::kn_tqe> kq_head GUARDED_BY(kq_lock);
    kmutex kq_lock;
    filedesc *kq_fdp;
    selinfo kq_sel;      /* who polls it, and the queues that watch it */
    kcondvar kq_cv;      /* an event has come, which wakes one thread */
    kcondvar kq_settled; /* a note has settled, or a scan has ended */
    unsigned kq_count WRITES_GUARDED_BY(kq_lock);
    file_sleepers kq_sleepers GUARDED_BY(kq_lock); /* who waits for events */
    bool kq_told GUARDED_BY(kq_lock);              /* threads know of all that is queued, */
    bool kq_stays GUARDED_BY(kq_lock);             /* and have left it there for a tick */
    unsigned kq_depth;                             /* levels of queues below, that it watches */
};

/* `kq_count`: how many notes are queued, and */
enum : unsigned {
    KQ_COUNT = 0x3fffffff,
    KQ_CLOSING = 0x40000000,
};
inline constexpr unsigned KQ_MAXCOUNT = KQ_COUNT;

/* `kn_status`, under `kq_lock`. */
enum : std::uint32_t {
    KN_ACTIVE = 0x1, /* there is an event */
    KN_QUEUED = 0x2,
    KN_DISABLED = 0x4,
    KN_DETACHED = 0x8, /* its process is gone */
    KN_MARKER = 0x10,  /* the end of a scan, no note */
    KN_BUSY = 0x20,    /* off the queue, being told */
    KN_WILLDETACH = 0x40,
};
inline constexpr char KN_BITS[] =
    "\20\1ACTIVE\2QUEUED\3DISABLED\4DETACHED\5MARKER\6BUSY\7WILLDETACH";

inline kmutex *lock_of(const knote *kn) RETURNS_LOCK(kn->kn_kq->kq_lock)
{
    return &kn->kn_kq->kq_lock;
}

struct note_record : knote {
    unsigned ki_influx WRITES_GUARDED_BY(lock_of(this));
    const lwp *ki_ender GUARDED_BY(lock_of(this)); /* who has set KN_WILLDETACH */
    /* One call at a time, but for changes that are posted. */
    kmutex ki_foplock GUARDS("the filter");
};

inline note_record *record_of(knote *kn)
{
    return static_cast<note_record *>(kn);
}

struct kfilter {
    const char *name;
    std::uint32_t filter;
    volatile unsigned refcnt; /* notes */
    const filterops *filtops;
};

/* Does it watch a descriptor? Objects may have put other operations into the note. */
inline bool is_on_descriptor(const knote *kn)
{
    return kn->kn_kfilter->filtops->f_flags & FILTEROP_ISFD;
}

/* The heads of a table's lists of notes have no type there. */
using note_list = list<knote, &knote::kn_link>;
static_assert(sizeof(note_list) == sizeof(fdfile::ff_knlist));

inline note_list &notes_on(fdfile *ff)
{
    return reinterpret_cast<note_list &>(ff->ff_knlist);
}

/* The bucket of the notes about a number that is no descriptor. */
inline note_list &notes_about(filedesc *fdp, std::uint32_t ident) REQUIRES(fdp->fd_lock)
{
    return static_cast<note_list *>(fdp->fd_knhash)[(ident >> 8 ^ ident) & fdp->fd_knhashmask];
}
void note_enter_hash(knote *, filedesc *fdp)
    REQUIRES(fdp->fd_lock); /* which is made for the first one */

/* ENOMEM: the program has its share of notes. */
int note_check_share(const filedesc *fdp) REQUIRES(fdp->fd_lock);

note_record *note_alloc(unsigned flags);
void note_free(note_record *);

void note_activate(knote *kn) REQUIRES(lock_of(kn));
void note_enqueue(knote *kn) REQUIRES(lock_of(kn));
void note_dequeue(knote *kn) REQUIRES(lock_of(kn));
void note_will_end(knote *kn) REQUIRES(lock_of(kn)); /* by the current thread */

/* With `fd_lock` held, which comes back released. The object is left unless it never was joined. */
void note_end(knote *, filedesc *fdp, bool leave_object) RELEASES(fdp->fd_lock);

/* The same for any note. False: another thread ends it. */
bool note_delete(knote *, filedesc *fdp) RELEASES(fdp->fd_lock);

/* All notes of a list that belong to the queue; null: to any. */
void note_end_all(note_list *, filedesc *fdp, const kqueue *) LETS_GO(fdp->fd_lock);

/* The filter, with the big lock if it needs that. */
int filter_attach(knote *);
void filter_detach(knote *);
int filter_event(knote *, long hint);

int kqueue_register(kqueue *, struct kevent *);
int kqueue_kqfilter(file *, knote *kn) REQUIRES(kn->kn_kq->kq_fdp->fd_lock);

/* The registry. */
extern krwlock kqueue_filter_lock;
kfilter *kfilter_byname(const char *) REQUIRES_SHARED(kqueue_filter_lock);
kfilter *kfilter_byfilter(std::uint32_t) REQUIRES_SHARED(kqueue_filter_lock);

extern const filterops file_filtops, nop_filtops, nop_fd_filtops, timer_filtops, user_filtops,
    proc_filtops, sig_filtops;

/* Start watching processes. */
void watch_processes();

/* The debugger's view; `full` changes nothing. */
extern "C" void kqueue_printit(kqueue *, bool full, void (*print)(const char *, ...));
