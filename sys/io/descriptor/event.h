/*
 * Kernel event queues: what an object offers to those who watch it.
 *
 * An object keeps a list of notes, and posts each change of its state with
 * knote_post(), which asks every note's filter whether that is an event. The object's own lock
 * guards the list and is held while it posts; the filter is told so by NOTE_SUBMIT in the hint.
 */
#pragma once

#include "abi/event.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct file;
struct kfilter;
struct knote;
struct kqueue;
struct proc;

enum : int {
    FILTEROP_ISFD = 0x1,   /* `ident` is a descriptor */
    FILTEROP_MPSAFE = 0x2, /* needs no kernel lock */
};

enum event_touch : long {
    EVENT_REGISTER = 1, /* a change to an existing note */
    EVENT_PROCESS = 2,  /* the event is being told */
};

struct filterops {
    int f_flags;
    int (*f_attach)(knote *); /* null for those whose descriptor attaches them */
    void (*f_detach)(knote *);
    int (*f_event)(knote *, long hint);                    /* whether there is an event to tell */
    int (*f_touch)(knote *, struct kevent *, event_touch); /* or null */
};

/* In the hint: the object's lock is held by who posts. */
inline constexpr long NOTE_SUBMIT = 0x1000000;

/* A filter's guard of the lock of its object, which the poster of a change holds already. */
class SCOPED_GUARD filter_guard
{
public:
    filter_guard(kmutex &lock, long hint) ACQUIRES(lock)
        : lock_(hint & NOTE_SUBMIT ? nullptr : &lock)
    {
        if (lock_)
            mutex_enter(lock_);
    }
    ~filter_guard() RELEASES()
    {
        if (lock_)
            mutex_exit(lock_);
    }
    filter_guard(const filter_guard &) = delete;
    filter_guard &operator=(const filter_guard &) = delete;

private:
    kmutex *lock_;
};

kmutex *lock_of(const knote *); /* that of its queue */

struct knote {
    list_link<knote> kn_link;    /* of the descriptor, or of the table for other idents */
    list_link<knote> kn_selnext; /* of the object */
    tailq_link<knote> kn_tqe;    /* of the queue's events */
    kqueue *kn_kq;
    struct kevent kn_kevent;
    std::uint32_t kn_status GUARDED_BY(lock_of(this));
    std::uint32_t kn_sfflags; /* as registered, like the next */
    std::int64_t kn_sdata;
    union {
        file *kn_fp;
        proc *kn_proc;
        void *kn_obj;
    };
    const filterops *kn_fop;
    kfilter *kn_kfilter;
    void *kn_hook; /* the filter's own, like the next */
    int kn_hookid;
    uid_t kn_user;
};

using klist = list<knote, &knote::kn_selnext>;

extern "C" {
void kqueue_init();

void klist_init(klist *);
void klist_fini(klist *); /* the object goes; its notes stay in their queues */
/* ENOMEM: so many notes of the same user are there already. */
int klist_insert(klist *, knote *, unsigned most = 500);
bool klist_remove(klist *, knote *); /* whether it is empty now */
void knote_post(klist *, long hint) asm("knote");
void knote_set_eof(knote *, std::uint32_t flags);
void knote_clear_eof(knote *);

/* The process runs another program. */
void knote_proc_exec(proc *);

extern const filterops seltrue_filtops; /* always ready */
extern const filterops fs_filtops;      /* mounts come and go */
int kfilter_register(const char *name, const filterops *, int *filter);
int kfilter_unregister(const char *name);
}
