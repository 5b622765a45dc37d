/* Queues as files, and their calls. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/ioctl.h"
#include "abi/stat.h"
#include "io/event/scan.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/timeout.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <utility>

static kqueue *queue_of(const file *fp)
{
    return static_cast<kqueue *>(fp->f_data);
}

static int kqueue_poll(file *fp, int events)
{
    kqueue *kq = queue_of(fp);
    const mutex_spin_guard guard(kq->kq_lock);

    // A queue can only be ready for reading. If nothing of that kind is asked for, the answer is 0
    // and nobody is recorded.
    events &= POLLIN | POLLRDNORM;
    if (events == 0 || (kq->kq_count & KQ_COUNT) != 0)
        return events;
    // Recorded under the same `kq_lock` with which note_enqueue adds a note and notifies, so no
    // event can slip in between the look at the count and this.
    selrecord(curlwp, &kq->kq_sel);
    return 0;
}

static int kqueue_stat(file *fp, struct stat *st)
{
    *st = {
        .st_mode = S_IFIFO | 0600,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_size = queue_of(fp)->kq_count & KQ_COUNT,
        .st_blocks = 1,
        .st_blksize = sizeof(struct kevent),
    };
    return 0;
}

static void kqueue_restart(file *fp)
{
    kqueue *kq = queue_of(fp);
    const mutex_spin_guard guard(kq->kq_lock);

    if (kq->kq_sleepers.send_off())
        cv_broadcast(&kq->kq_cv);
}

// Ends the notes of this queue wherever they hang, on descriptors or in the hash table, and only
// then destroys the queue. It must run in a thread that uses the queue's own descriptor table,
// since the lock and lists of that table are used.
static int kqueue_close(file *fp)
{
    auto kq = static_cast<kqueue *>(std::exchange(fp->f_data, nullptr));
    filedesc *fdp = curlwp->l_fd;

    KASSERT(kq->kq_fdp == fdp);
    fp->f_type = {};
    mutex_enter(&fdp->fd_lock);
    mutex_spin_enter(&kq->kq_lock);
    // The flag shares a word with the number of queued notes, so it is set under `kq_lock` like
    // changes of the count. Readers of the count mask with KQ_COUNT.
    kq->kq_count |= KQ_CLOSING;
    mutex_spin_exit(&kq->kq_lock);

    // note_end_all lets go of `fd_lock` on its way and holds it again on return. The table and its
    // last index are therefore read afresh in each round, not kept in variables.
    for (int fd = 0; fd <= fdp->fd_lastkqfile; fd++)
        if (fdfile *ff = fdp->fd_dt->dt_ff[fd])
            note_end_all(&notes_on(ff), fdp, kq);
    // Notes that are not about descriptors are here. The table exists only once such a note was
    // entered; the mask is the last index, 63 for 64 lists, hence `<=`.
    if (fdp->fd_knhash)
        for (unsigned long i = 0; i <= fdp->fd_knhashmask; i++)
            note_end_all(&static_cast<note_list *>(fdp->fd_knhash)[i], fdp, kq);
    mutex_exit(&fdp->fd_lock);

    // note_end takes each note off the queue, so a count left here would mean a note that still
    // points to memory about to be freed.
    KASSERT((kq->kq_count & KQ_COUNT) == 0);
    mutex_destroy(&kq->kq_lock);
    cv_destroy(&kq->kq_cv);
    cv_destroy(&kq->kq_settled);
    seldestroy(&kq->kq_sel);
    kmem_delete(kq);
    return 0;
}

// The name is copied to a kernel buffer while the lock keeps the filter registered. The copy to
// the program comes later, in kqueue_ioctl, without the lock, as it may fault and sleep.
static int tell_name(const kfilter_mapping *mapping, char *name, std::size_t room)
{
    rw_read_guard guard(kqueue_filter_lock);
    const kfilter *filter = kfilter_byfilter(mapping->filter);

    if (!filter)
        return ENOENT;
    strlcpy(name, filter->name, room);
    return 0;
}

static int tell_number(kfilter_mapping *mapping, const char *name)
{
    rw_read_guard guard(kqueue_filter_lock);
    const kfilter *filter = kfilter_byname(name);

    if (!filter)
        return ENOENT;
    mapping->filter = filter->filter;
    return 0;
}

static int kqueue_ioctl(file *, unsigned long command, void *data)
{
    constexpr std::size_t LONGEST_NAME = 256;
    auto mapping = static_cast<kfilter_mapping *>(data);
    char name[LONGEST_NAME];

    switch (command) {
    case FIONBIO:
        return 0; /* calls say for themselves how long they wait */
    case KFILTER_BYNAME:
        // `mapping->name` is an address of the program, even though the mapping itself is in the
        // kernel already. A name that does not fit into 256 bytes with its final zero is an error,
        // not cut short.
        if (int error = copyinstr(user_ptr<const char>(mapping->name), name, sizeof(name), nullptr))
            return error;
        return tell_number(mapping, name);
    case KFILTER_BYFILTER:
        if (int error = tell_name(mapping, name, sizeof(name)))
            return error;
        // Here `len` is the room the program has for the name.
        return copyoutstr(name, user_ptr<char>(mapping->name), mapping->len, nullptr);
    default:
        return ENOTTY;
    }
}

// Events are fetched with kevent calls, so reading and writing fail. F_SETFL succeeds without
// doing anything, like FIONBIO above.
static constexpr fileops kqueueops = {
    .fo_name = "kqueue",
    .fo_read = [](file *, off_t *, uio *, kauth_cred *, int) { return ENXIO; },
    .fo_write = [](file *, off_t *, uio *, kauth_cred *, int) { return ENXIO; },
    .fo_ioctl = kqueue_ioctl,
    .fo_fcntl = [](file *, unsigned command, void *) { return command == F_SETFL ? 0 : ENOTTY; },
    .fo_poll = kqueue_poll,
    .fo_stat = kqueue_stat,
    .fo_close = kqueue_close,
    .fo_kqfilter = kqueue_kqfilter,
    .fo_restart = kqueue_restart,
};

int kqueue1(lwp *l, int flags, register_t *result)
{
    new_file fp;

    if (int error = fp.allocate())
        return error;
    auto kq = kmem_new<kqueue>();
    // A spin lock at IPL_SCHED, since events may be posted from interrupts; nothing that sleeps
    // may be done while holding it, except waiting on the queue's condition variables, which
    // release it.
    mutex_init(&kq->kq_lock, MUTEX_DEFAULT, IPL_SCHED);
    cv_init(&kq->kq_cv, "kqueue");
    cv_init(&kq->kq_settled, "kqueue");
    selinit(&kq->kq_sel);
    // Ties the queue to this table for good: kqueue_close asserts that it is closed from the same
    // one.
    kq->kq_fdp = l->l_fd;

    // The file is filled in completely before publish() gives it a number, by which other threads
    // can reach it.
    fp->f_flag = FREAD | FWRITE | (flags & (FNONBLOCK | FNOSIGPIPE));
    fp->f_type = DTYPE_KQUEUE;
    fp->f_ops = &kqueueops;
    fp->f_data = kq;
    fp.set_exclose(flags & O_CLOEXEC);
    *result = fp.publish();
    return 0;
}

int sys_kqueue(lwp *l, const void *, register_t *result)
{
    return kqueue1(l, 0, result);
}

int sys_kqueue1(lwp *l, const sys_kqueue1_args *uap, register_t *result)
{
    return kqueue1(l, uap->flags, result);
}

/*
 * Changes that fail, and those that ask for an answer, are told as events. Without room for that
 * the call ends there; `stop` says so, also after a success.
 */
static int make_change(kqueue *kq, struct kevent *kev, event_sink *sink, bool *stop)
{
    // Read now, because `flags` is overwritten below for the answer.
    const bool answer = kev->flags & EV_RECEIPT;
    const int error = kqueue_register(kq, kev);

    if (error == 0 && !answer)
        return 0;
    // An error that cannot be told as an event becomes the result of the call. A success that
    // wanted an answer gives 0 here, and `stop` alone ends the call.
    if (sink->room == 0) {
        *stop = true;
        return error;
    }
    // An answer to EV_RECEIPT looks like a failure with `data` 0; otherwise `data` is the error
    // number.
    kev->flags = EV_ERROR;
    kev->data = error;
    return sink->put(kev, 1);
}

// Kept out of line so that the array of changes is off the stack again when kevent1 goes on to
// sleep in kqueue_scan.
[[gnu::noinline]] static int make_changes(kqueue *kq, user_ptr<const struct kevent> list,
                                          std::size_t count, event_sink *sink, bool *stop)
{
    struct kevent changes[KQ_NEVENTS];

    for (std::size_t done = 0; done < count;) {
        // If KQ_NEVENTS were 8, 20 changes would be fetched as 8, 8 and 4. The comparison is made
        // in size_t, so a huge count is cut down before it becomes an int.
        const int some = count - done < KQ_NEVENTS ? int(count - done) : KQ_NEVENTS;
        if (int error =
                sink->ops->keo_fetch_changes(sink->ops->keo_private, list, changes, done, some))
            return error;
        for (int i = 0; i < some; i++) {
            const int error = make_change(kq, &changes[i], sink, stop);
            // Changes made before this one stay made.
            if (error || *stop)
                return error;
        }
        // The list may be long, so a killed thread gets out between two batches.
        if (killed_at_preempt_point())
            return EINTR;
        done += some;
    }
    return 0;
}

int kevent1(register_t *result, int fd, user_ptr<const struct kevent> changes, std::size_t nchanges,
            user_ptr<struct kevent> events, std::size_t nevents, user_ptr<const timespec> timeout,
            const kevent_ops *ops)
{
    // Lives outside the function below, so events already told stay counted when that runs again
    // after a stop.
    event_sink sink = {.ops = ops, .list = events, .room = nevents};
    timespec limit, start;
    bool waits = false; /* all that comes before is done, and not done again */

    const int error = try_between_stops([&] {
        // Looked up anew in each round, so the file is not held during a stop. Another thread may
        // have closed the descriptor by then, which gives EBADF.
        const fd_guard fp(fd);
        bool stop = false;

        if (!fp || fp->f_type != DTYPE_KQUEUE)
            return EBADF;
        // Fetched before the changes, so a bad address fails before anything is changed.
        if (timeout && !waits)
            if (int error = ops->keo_fetch_timeout(timeout, &limit, sizeof(limit)))
                return error;
        if (nchanges > 0 && !waits)
            if (int error = make_changes(queue_of(fp), changes, nchanges, &sink, &stop))
                return error;
        // Errors and answers are told at once instead of waiting for events. With `nevents` 0 the
        // call only makes changes and never sleeps.
        if (stop || sink.used > 0 || sink.room == 0)
            return 0;
        // Sets `start` once. A later round goes on with the same `limit` and `start` instead of
        // beginning the wait anew.
        if (timeout && !waits && inittimeleft(&limit, &start) == -1)
            return EINVAL;
        waits = true;
        return kqueue_scan(queue_of(fp), &sink, timeout ? &limit : nullptr, &start);
    });
    *result = sink.used;
    // Starting the whole call again would make the changes a second time, so the program gets
    // EINTR instead.
    return error == ERESTART ? EINTR : error;
}

int kevent_fetch_changes(void *, user_ptr<const struct kevent> list, struct kevent *to,
                         std::size_t index, int count)
{
    // `index` and `count` are in events, not bytes; pointer arithmetic on `list` does the scaling.
    return copyin(list + index, to, count * sizeof(*to));
}

int kevent_put_events(void *, const struct kevent *from, user_ptr<struct kevent> list,
                      std::size_t index, int count)
{
    return copyout(from, list + index, count * sizeof(*from));
}

// Everything that touches the caller's memory goes through these, so kevent1 can serve callers
// with other layouts or, as in the tests, with kernel memory.
static constexpr kevent_ops kevent_native_ops = {
    .keo_fetch_timeout = copyin,
    .keo_fetch_changes = kevent_fetch_changes,
    .keo_put_events = kevent_put_events,
};

int sys___kevent50(lwp *, const sys___kevent50_args *uap, register_t *result)
{
    return kevent1(result, uap->fd, uap->changelist, uap->nchanges, uap->eventlist, uap->nevents,
                   uap->timeout, &kevent_native_ops);
}

/* Users may watch their own processes, but none that has changed its identity. */
static int kqueue_listener_cb(kauth_cred *cred, std::uint64_t, void *, void *arg0, void *, void *,
                              void *)
{
    auto p = static_cast<const proc *>(arg0);

    // Deferring does not forbid: it leaves the decision to the other listeners.
    if (kauth_cred_getuid(p->p_cred) != kauth_cred_getuid(cred) || (p->p_flag & PK_SUGID))
        return KAUTH_RESULT_DEFER;
    return KAUTH_RESULT_ALLOW;
}

void kqueue_init()
{
    rw_init(&kqueue_filter_lock);
    watch_processes();
    kauth_listen_for("org.quarix.kauth.process", kqueue_listener_cb,
                     kauth_numbers({KAUTH_PROCESS_KEVENT_FILTER}));
}
