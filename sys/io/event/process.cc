/*
 * Watching processes: what becomes of them, and the signals that they get. The notes hang on the
 * process's `p_klist`, under its `p_lock`. A note whose process is gone has KN_DETACHED set.
 */
#include "abi/errno.h"
#include "abi/wait.h"
#include "io/event/queue.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/life/watcher.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"

// The process declares its list head with another type, so it is reinterpreted here. The assertion
// stops the build if the two sizes drift apart.
static klist &notes_of(proc *p)
{
    static_assert(sizeof(klist) == sizeof(p->p_klist));
    return reinterpret_cast<klist &>(p->p_klist);
}

static bool may_watch(proc *p)
{
    return kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_KEVENT_FILTER, p) == 0;
}

static int filt_procattach(knote *kn)
{
    // Held from the lookup until the note is on the list, so that the process found cannot go in
    // between.
    const mutex_guard tree_guard(proc_lock);
    proc *p = proc_find(kn->kn_kevent.ident);

    if (!p)
        return ESRCH;
    const mutex_guard guard(*p->p_lock);
    if (!may_watch(p))
        return EACCES;
    kn->kn_proc = p;
    // Forced, whatever the program asked for: a scan then zeroes `fflags` once they are told.
    // Otherwise filt_proc() would find the same events pending again and again.
    kn->kn_kevent.flags |= EV_CLEAR;
    // Nobody can ask for NOTE_CHILD; it appears only in the report that make_child_notes() builds.
    kn->kn_sfflags &= ~NOTE_CHILD;
    return klist_insert(&notes_of(p), kn);
}

/*
 * A process that exits marks the notes under both locks, so one that is not marked has its process.
 * The locks are taken in the wrong order: only try.
 */
static void filt_procdetach(knote *kn)
{
    mutex_spin_enter(lock_of(kn));
    while (!(kn->kn_status & KN_DETACHED)) {
        kmutex *process_lock = kn->kn_proc->p_lock;
        if (mutex_tryenter(process_lock)) {
            kn->kn_status |= KN_DETACHED;
            klist::remove(kn);
            mutex_exit(process_lock);
            break;
        }
        // The holder of the process's lock may be waiting for this one, as in knote_proc_exit(),
        // so it is released during the pause. The mark is read again afterwards, because that exit
        // may have removed the note itself.
        mutex_spin_exit(lock_of(kn));
        kpause("knproc", false, 1, nullptr);
        mutex_spin_enter(lock_of(kn));
    }
    mutex_spin_exit(lock_of(kn));
}

static int filt_proc(knote *kn, long hint)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);

    KASSERT((hint & (NOTE_EXEC | NOTE_EXIT | NOTE_FORK)) == 0);
    // tell_note() and knote_proc_exit() have gathered here what happened and was asked for; zero
    // means that it has been told already.
    return kn->kn_kevent.fflags != 0;
}

constinit const filterops proc_filtops = {
    .f_flags = FILTEROP_MPSAFE,
    .f_attach = filt_procattach,
    .f_detach = filt_procdetach,
    .f_event = filt_proc,
};

/*
 * A signal passes all notes of its process, and nobody else runs meanwhile. Once there are many
 * about signals in all, a process may have few.
 */
static constexpr unsigned MANY = 1024, FEW = 100;
static constinit volatile unsigned notes_about_signals = 0;

static bool has_many(proc *p) REQUIRES(p->p_lock)
{
    unsigned count = 0;

    for (const knote &kn : notes_of(p))
        count += kn.kn_fop == &sig_filtops;
    // The new note is not on the list yet: with 99 there it may still come, with 100 it may not.
    return count >= FEW;
}

/* Signals are counted before anybody decides what becomes of them. */
static int filt_sigattach(knote *kn)
{
    proc *p = curlwp->l_proc;
    const mutex_guard guard(*p->p_lock);

    kn->kn_proc = p;
    kn->kn_kevent.flags |= EV_CLEAR;
    // The list is walked only when the total has reached MANY; below that, this check limits
    // nobody.
    if (notes_about_signals >= MANY && has_many(p))
        return ENOMEM;
    const int error = klist_insert(&notes_of(p), kn);
    if (error == 0)
        atomic_inc_uint(&notes_about_signals);
    return error;
}

static void filt_sigdetach(knote *kn)
{
    // Does nothing to the list if the process has exited and removed the note. The total still
    // falls here, once for each note, as knote_proc_exit() leaves it alone.
    filt_procdetach(kn);
    atomic_dec_uint(&notes_about_signals);
}

static int filt_signal(knote *kn, long)
{
    return kn->kn_kevent.data != 0;
}

constinit const filterops sig_filtops = {
    .f_flags = FILTEROP_MPSAFE,
    .f_attach = filt_sigattach,
    .f_detach = filt_sigdetach,
    .f_event = filt_signal,
};

static void process_signalled(proc *p, int sig) REQUIRES(p->p_lock)
{
    KASSERT(mutex_owned(p->p_lock));
    // Each delivery adds one to `data`, so three signals of a kind before the next scan make one
    // event with `data` 3.
    for (knote &kn : notes_of(p)) {
        if (kn.kn_fop != &sig_filtops || kn.kn_kevent.ident != unsigned(sig))
            continue;
        const mutex_spin_guard guard(kn.kn_kq->kq_lock);
        kn.kn_kevent.data++;
        note_activate(&kn);
    }
}

/* Something happened that the note may have asked for. */
static void tell_note(knote *kn, std::uint32_t what) REQUIRES(lock_of(kn))
{
    // A note that asked only for NOTE_EXIT gains nothing from a fork, and is not activated unless
    // something else is still untold.
    kn->kn_kevent.fflags |= kn->kn_sfflags & what;
    if (kn->kn_kevent.fflags != 0)
        note_activate(kn);
}

void knote_proc_exec(proc *p)
{
    const mutex_guard guard(*p->p_lock);

    for (knote &kn : notes_of(p)) {
        if (kn.kn_fop != &proc_filtops)
            continue;
        const mutex_spin_guard queue_guard(kn.kn_kq->kq_lock);
        tell_note(&kn, NOTE_EXEC);
    }
}

/* A note like the parent's about the child, and one that only tells that there is a child. */
static void make_child_notes(const knote *parents, pid_t parent, proc *child, knote *own,
                             knote *report) HAS_IT_ALONE
{
    // Both start as copies of the parent's note, but with the child's number and without events
    // that were pending for the parent.
    for (knote *kn : {own, report}) {
        kn->kn_kq = parents->kn_kq;
        kn->kn_proc = child;
        kn->kn_fop = parents->kn_fop;
        kn->kn_user = parents->kn_user;
        kn->kn_kfilter = parents->kn_kfilter;
        kn->kn_kevent = parents->kn_kevent;
        kn->kn_kevent.ident = child->p_pid;
        kn->kn_kevent.flags |= EV_ADD | EV_ENABLE | EV_CLEAR;
        kn->kn_kevent.fflags = 0;
        kn->kn_kevent.data = 0;
    }
    own->kn_sfflags = parents->kn_sfflags;
    own->kn_sdata = parent;
    // The report never hangs on the child. Marked like this, it makes filt_procdetach() return at
    // once when it ends.
    report->kn_status = KN_DETACHED;
    // A scan tells a oneshot note without asking its filter, and then ends it.
    report->kn_kevent.flags |= EV_ONESHOT;
    report->kn_kevent.fflags = NOTE_CHILD;
    report->kn_kevent.data = parent;
}

/* False: there is nothing to hang the notes on any more. */
static int hang_up(kqueue *kq, proc *child, knote *own, knote *report, bool *used)
{
    filedesc *fdp = kq->kq_fdp;
    const mutex_guard guard(fdp->fd_lock);

    // Returns 0 with `*used` still false: the caller frees both notes, and the parent's note gets
    // no NOTE_TRACKERR.
    if (kq->kq_count & KQ_CLOSING)
        return 0;
    if (int error = note_check_share(fdp))
        return error;
    {
        const mutex_guard child_guard(*child->p_lock);
        if (!may_watch(child))
            return EACCES;
        // The last step that can fail. From here on the child's list leads to `own`, so the caller
        // must not free it.
        if (int error = klist_insert(&notes_of(child), own))
            return error;
    }
    *used = true;
    note_enter_hash(report, fdp);
    note_enter_hash(own, fdp);
    // One for each of the two notes; a filter with references cannot be unregistered.
    atomic_add_int(&own->kn_kfilter->refcnt, 2);
    const mutex_spin_guard queue_guard(kq->kq_lock);
    note_activate(report);
    return 0;
}

static int follow_child(const knote *parents, pid_t parent, proc *child)
{
    // Without memory this fails instead of waiting, and the parent's note then shows
    // NOTE_TRACKERR.
    note_record *own = note_alloc(KM_NOSLEEP), *report = note_alloc(KM_NOSLEEP);
    int error = ENOMEM;
    bool used = false;

    if (own && report) {
        make_child_notes(parents, parent, child, own, report);
        error = hang_up(parents->kn_kq, child, own, report, &used);
    }
    if (!used)
        for (note_record *record : {own, report})
            if (record)
                note_free(record);
    return error;
}

static int knote_proc_fork_track(proc *parent, proc *child, knote *kn, kqueue *kq)
    LETS_GO(parent->p_lock) LETS_GO(kq->kq_lock)
{
    note_record *record = record_of(kn);

    if (kn->kn_status & KN_WILLDETACH)
        return 0;
    // hang_up() needs `fd_lock`, which comes before both locks held here, so they must be
    // released. Being in flux keeps the note from ending meanwhile, and so keeps its place in the
    // parent's list for the walk to go on from.
    record->ki_influx++;
    mutex_spin_exit(&kq->kq_lock);
    mutex_exit(parent->p_lock);
    const int error = follow_child(kn, parent->p_pid, child);
    mutex_enter(parent->p_lock);
    mutex_spin_enter(&kq->kq_lock);
    if (--record->ki_influx == 0)
        cv_broadcast(&kq->kq_settled);
    return error;
}

static void knote_proc_fork(proc *parent, proc *child)
{
    const mutex_guard guard(*parent->p_lock);

    /* The next one is known only afterwards: others may have gone. */
    for (knote *kn = notes_of(parent).first(); kn; kn = klist::next(kn)) {
        if (kn->kn_fop != &proc_filtops)
            continue;
        kqueue *kq = kn->kn_kq;
        const mutex_spin_guard queue_guard(kq->kq_lock);
        // Set before tell_note(), which activates the note for any flag: a failure is told even to
        // a note that did not ask for NOTE_FORK.
        if ((kn->kn_sfflags & NOTE_TRACK) && knote_proc_fork_track(parent, child, kn, kq))
            kn->kn_kevent.fflags |= NOTE_TRACKERR;
        tell_note(kn, NOTE_FORK);
    }
}

static void knote_proc_exit(proc *p) REQUIRES(p->p_lock)
{
    // The form that wait() reports: an exit code of 3 without a signal gives 3 << 8, or 768.
    const int status =
        W_EXITCODE(p->p_xexit, p->p_xsig) | (p->p_sflag & PS_COREDUMP ? int{W_CORE} : 0);

    KASSERT(mutex_owned(p->p_lock));
    // Starts from the head each time, since every round removes the note it looks at; the list
    // ends up empty.
    while (knote *kn = notes_of(p).first()) {
        const mutex_spin_guard guard(kn->kn_kq->kq_lock);
        KASSERT(kn->kn_proc == p);
        kn->kn_status |= KN_DETACHED;
        klist::remove(kn);
        if (kn->kn_fop != &proc_filtops)
            continue; /* there will be no more signals */
        kn->kn_kevent.data = status;
        // Oneshot lets the scan tell the exit without asking filt_proc(). So it is told even if
        // NOTE_EXIT was not asked for and `fflags` is 0, and the note ends after that.
        kn->kn_kevent.flags |= EV_EOF | EV_ONESHOT;
        kn->kn_kevent.fflags |= kn->kn_sfflags & NOTE_EXIT;
        note_activate(kn);
    }
}

void watch_processes()
{
    // The hooks differ in locking: `forked` takes the parent's `p_lock` itself, while the other
    // two expect the caller to hold the process's lock.
    static constexpr process_watcher watcher = {
        .forked = knote_proc_fork,
        .exited = knote_proc_exit,
        .signalled = process_signalled,
    };
    proc_watcher = &watcher;
}
