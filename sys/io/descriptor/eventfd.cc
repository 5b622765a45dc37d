/*
 * Event counters: a number that writers add to and readers take, all of it or, in semaphore
 * mode, one at a time. Readers wait while it is 0, writers while the sum would not fit.
 */
#include "abi/eventfd.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/stat.h"
#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "io/descriptor/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/time/clock/timecounter.h"
#include "uvm/uio.h"
#include <utility>

// Puts a 64-bit counter behind a file. Reads end in eventfd_take() and writes in eventfd_add(),
// and each of them sleeps on its own condition variable until the counter allows the step. Whoever
// changes the counter wakes the other side twice: sleeping threads by a broadcast, pollers and
// notes by selnotify(). All this happens under efd_lock, so that no change falls between a test
// and the wait or record that follows it. do_eventfd() builds the object completely before its
// descriptor can be used, and eventfd_fop_close() takes it apart.
static constexpr std::uint64_t EVENTFD_MAXVAL = ~std::uint64_t{0} - 1;

struct eventfd {
    kmutex efd_lock;
    kcondvar efd_read_wait;
    kcondvar efd_write_wait;
    selinfo efd_read_sel GUARDED_BY(efd_lock);
    selinfo efd_write_sel GUARDED_BY(efd_lock);
    std::uint64_t efd_val GUARDED_BY(efd_lock);
    // Readers and writers together, whichever of the two condition variables they sleep on.
    file_sleepers efd_sleepers GUARDED_BY(efd_lock);
    // This and the birth time are set before the file is published and do not change after, so
    // they need no lock.
    bool efd_is_semaphore;
    timespec efd_btime;
    timespec efd_mtime GUARDED_BY(efd_lock);
    timespec efd_atime GUARDED_BY(efd_lock);
};

static eventfd *counter_of(const file *fp)
{
    return static_cast<eventfd *>(fp->f_data);
}

// The lock is let go during the sleep, so the counter may be anything afterwards: callers test
// again in a loop.
static int eventfd_wait(eventfd *efd, const file *fp, kcondvar *cv) LETS_GO(efd->efd_lock)
{
    if (fp->f_flag & FNONBLOCK)
        return EAGAIN;
    return efd->efd_sleepers.sleep(cv, &efd->efd_lock);
}

static int eventfd_take(eventfd *efd, const file *fp, std::uint64_t *value)
{
    const mutex_guard guard(efd->efd_lock);

    // Several readers may wake for one write, and the first may leave 0 for the rest.
    while (efd->efd_val == 0)
        if (int error = eventfd_wait(efd, fp, &efd->efd_read_wait))
            return error;
    *value = efd->efd_is_semaphore ? 1 : efd->efd_val;
    // A counter of 5 gives 5 and becomes 0; in semaphore mode it gives 1 and becomes 4.
    efd->efd_val -= *value;
    getnanotime(&efd->efd_atime);
    cv_broadcast(&efd->efd_write_wait);
    // NOTE_SUBMIT tells eventfd_filt() that efd_lock is held; without it the filter would enter
    // the lock that its own thread has.
    selnotify(&efd->efd_write_sel, POLLOUT, NOTE_SUBMIT);
    return 0;
}

static int eventfd_add(eventfd *efd, const file *fp, std::uint64_t value)
{
    const mutex_guard guard(efd->efd_lock);

    // The counter never exceeds the maximum, so this difference cannot wrap as the sum could. With
    // a counter of 2^64 - 3 there is room for 1: adding 1 goes through, adding 2 waits. Adding 0
    // never waits.
    while (EVENTFD_MAXVAL - efd->efd_val < value)
        if (int error = eventfd_wait(efd, fp, &efd->efd_write_wait))
            return error;
    efd->efd_val += value;
    getnanotime(&efd->efd_mtime);
    cv_broadcast(&efd->efd_read_wait);
    selnotify(&efd->efd_read_sel, POLLIN | POLLRDNORM, NOTE_SUBMIT);
    return 0;
}

static int eventfd_fop_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    std::uint64_t value;

    // Refused before anything is taken, so a short buffer costs the counter nothing.
    if (uio->uio_resid < sizeof(value))
        return EINVAL;
    if (int error = eventfd_take(counter_of(fp), fp, &value))
        return error;
    return uiomove(&value, sizeof(value), uio);
}

static int eventfd_fop_write(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    std::uint64_t value;

    if (uio->uio_resid < sizeof(value))
        return EINVAL;
    // Copied before efd_lock is taken, so a fault on the program's memory does not hold up others.
    if (int error = uiomove(&value, sizeof(value), uio))
        return error;
    // The one value above the maximum, 2^64 - 1, could not fit even with a counter of 0, and its
    // writer would wait for ever.
    const int error = value > EVENTFD_MAXVAL ? EINVAL : eventfd_add(counter_of(fp), fp, value);
    if (error)
        uio->uio_resid += sizeof(value); /* nothing was written */
    return error;
}

static int eventfd_fop_poll(file *fp, int events)
{
    eventfd *efd = counter_of(fp);
    const int input = events & (POLLIN | POLLRDNORM), output = events & POLLOUT;
    const mutex_guard guard(efd->efd_lock);
    int ready = 0;

    // A side is recorded only if it was asked for and is not ready. With a counter of 0, a poll
    // for both directions returns POLLOUT and still records the reader's side.
    if (efd->efd_val != 0)
        ready |= input;
    else if (input)
        selrecord(curlwp, &efd->efd_read_sel);
    // Ready means that adding 1 would not wait; a larger value still may.
    if (efd->efd_val < EVENTFD_MAXVAL)
        ready |= output;
    else if (output)
        selrecord(curlwp, &efd->efd_write_sel);
    return ready;
}

static int eventfd_ioctl(file *fp, unsigned long command, void *data)
{
    eventfd *efd = counter_of(fp);

    switch (command) {
    // Nothing to pass on: eventfd_wait() looks at FNONBLOCK in the file's own flags each time.
    case FIONBIO:
        return 0;
    // The bytes that a read would give, 8 or none, and not the value of the counter.
    case FIONREAD: {
        const mutex_guard guard(efd->efd_lock);
        *static_cast<int *>(data) = efd->efd_val != 0 ? sizeof(efd->efd_val) : 0;
        return 0;
    }
    case FIONWRITE:
        *static_cast<int *>(data) = 0;
        return 0;
    }
    return EPASSTHROUGH;
}

static int eventfd_fop_stat(file *fp, struct stat *st)
{
    eventfd *efd = counter_of(fp);
    const mutex_guard guard(efd->efd_lock);

    *st = {
        .st_mode = S_IFIFO | 0600,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_atim = efd->efd_atime,
        .st_mtim = efd->efd_mtime,
        .st_ctim = efd->efd_btime,
        .st_birthtim = efd->efd_btime,
        .st_size = off_t(efd->efd_val),
        .st_blocks = 1,
        .st_blksize = sizeof(efd->efd_val),
    };
    return 0;
}

// Nobody else has the file any more, so no lock is taken. No thread may still sleep on the
// condition variables when they are destroyed.
static int eventfd_fop_close(file *fp) HAS_IT_ALONE
{
    auto efd = static_cast<eventfd *>(std::exchange(fp->f_data, nullptr));

    KASSERT_TEXT(efd->efd_sleepers.empty(), "efd->efd_nwaiters == 0");
    cv_destroy(&efd->efd_read_wait);
    cv_destroy(&efd->efd_write_wait);
    seldestroy(&efd->efd_read_sel);
    seldestroy(&efd->efd_write_sel);
    mutex_destroy(&efd->efd_lock);
    kmem_delete(efd);
    return 0;
}

static void eventfd_fop_restart(file *fp)
{
    eventfd *efd = counter_of(fp);
    const mutex_guard guard(efd->efd_lock);

    if (!efd->efd_sleepers.send_off())
        return;
    // The sleepers are not kept apart by side, so both sides are woken.
    cv_broadcast(&efd->efd_read_wait);
    cv_broadcast(&efd->efd_write_wait);
}

static selinfo *watched_side(eventfd *efd, const knote *kn)
{
    // eventfd_fop_kqfilter() admits two filters only, so what is not EVFILT_READ is EVFILT_WRITE.
    return kn->kn_kevent.filter == EVFILT_READ ? &efd->efd_read_sel : &efd->efd_write_sel;
}

static void eventfd_filt_detach(knote *kn)
{
    eventfd *efd = counter_of(kn->kn_fp);
    const mutex_guard guard(efd->efd_lock);

    KASSERT(kn->kn_hook == efd);
    selremove_knote(watched_side(efd, kn), kn);
}

// Runs with efd_lock held when a change is posted and without it otherwise; the hint tells which.
// The data is the counter for both filters, so a writer's note does not show the room left.
static int eventfd_filt(knote *kn, long hint)
{
    auto efd = static_cast<eventfd *>(kn->kn_hook);
    const filter_guard guard(efd->efd_lock, hint);
    const std::uint64_t value = efd->efd_val;

    kn->kn_kevent.data = value;
    return kn->kn_kevent.filter == EVFILT_READ ? value != 0 : value < EVENTFD_MAXVAL;
}

static constexpr filterops eventfd_filterops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = eventfd_filt_detach,
    .f_event = eventfd_filt,
};

static int eventfd_fop_kqfilter(file *fp, knote *kn)
{
    eventfd *efd = counter_of(fp);

    if (kn->kn_kevent.filter != EVFILT_READ && kn->kn_kevent.filter != EVFILT_WRITE)
        return EINVAL;
    const mutex_guard guard(efd->efd_lock);
    // The note must be complete before it is on the list, since the next change calls its filter
    // through these fields.
    kn->kn_fop = &eventfd_filterops;
    kn->kn_hook = efd;
    return selrecord_knote(watched_side(efd, kn), kn);
}

static constexpr fileops eventfd_fileops = {
    .fo_name = "eventfd",
    .fo_read = eventfd_fop_read,
    .fo_write = eventfd_fop_write,
    .fo_ioctl = eventfd_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = eventfd_fop_poll,
    .fo_stat = eventfd_fop_stat,
    .fo_close = eventfd_fop_close,
    .fo_kqfilter = eventfd_fop_kqfilter,
    .fo_restart = eventfd_fop_restart,
};

int do_eventfd(lwp *, unsigned value, int flags, register_t *result) HAS_IT_ALONE
{
    new_file fp;

    if (flags & ~(EFD_SEMAPHORE | EFD_NONBLOCK | EFD_CLOEXEC))
        return EINVAL;
    // First, because it can fail: once the counter exists there is no error return, so nothing has
    // to free it.
    if (int error = fp.allocate())
        return error;

    auto efd = kmem_new<eventfd>();
    mutex_init(&efd->efd_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&efd->efd_read_wait, "efdread");
    cv_init(&efd->efd_write_wait, "efdwrite");
    selinit(&efd->efd_read_sel);
    selinit(&efd->efd_write_sel);
    // An unsigned int is far below the maximum, so the counter starts within its range.
    efd->efd_val = value;
    efd->efd_is_semaphore = flags & EFD_SEMAPHORE;
    getnanotime(&efd->efd_btime);

    fp->f_flag = FREAD | FWRITE | (flags & EFD_NONBLOCK ? int{FNONBLOCK} : 0);
    fp->f_type = DTYPE_EVENTFD;
    fp->f_ops = &eventfd_fileops;
    fp->f_data = efd;
    fp.set_exclose(flags & EFD_CLOEXEC);
    *result = fp.publish();
    return 0;
}

int sys_eventfd(lwp *l, const sys_eventfd_args *uap, register_t *result)
{
    return do_eventfd(l, uap->val, uap->flags, result);
}
