/*
 * Timers as descriptors: a read tells how often the timer has run out since the last one, and
 * waits until it has. The lock of all interval timers guards everything here.
 */
#include "abi/timerfd.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/stat.h"
#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "io/descriptor/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/itimer.h"
#include "kern/time/timer/timeout.h"
#include "lib/libkern/member.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include <climits>
#include <utility>

// Made by `do_timerfd_create`, reached through the file's `f_data`, and freed when the file is
// closed. The itimer lies inside, so that its callbacks can find the whole.
struct timerfd {
    itimer tfd_itimer; /* `it_overruns`: what the next read tells */
    kcondvar tfd_read_wait;
    selinfo tfd_read_sel GUARDED_BY(itimer_mutex);
    file_sleepers tfd_sleepers GUARDED_BY(itimer_mutex);
    // Changes only in `set_timer`, and only for CLOCK_REALTIME.
    bool tfd_cancel_on_set;
    bool tfd_cancelled GUARDED_BY(itimer_mutex); /* until it is set again */
    timespec tfd_btime;
    timespec tfd_mtime GUARDED_BY(itimer_mutex);
    timespec tfd_atime GUARDED_BY(itimer_mutex);

    // A cancelled timer counts as ready, for its reader must wake to be told ECANCELED.
    bool ready() const REQUIRES(itimer_mutex)
    {
        return tfd_itimer.it_overruns != 0 || tfd_cancelled;
    }
};

static timerfd *timer_of(const file *fp)
{
    return static_cast<timerfd *>(fp->f_data);
}

static timerfd *timer_of(itimer *it)
{
    // The callbacks get just the itimer; as it is a member, its address leads back to the record
    // around it.
    return record_of<timerfd, &timerfd::tfd_itimer>(it);
}

// Reaches readers that sleep as well as those who poll or have a note in a queue. Whoever calls
// this has changed the state first, under the same lock, so that all of them find it when they
// look.
static void timerfd_wake(timerfd *tfd) REQUIRES(itimer_mutex)
{
    if (!tfd->tfd_sleepers.empty())
        cv_broadcast(&tfd->tfd_read_wait);
    selnotify(&tfd->tfd_read_sel, POLLIN | POLLRDNORM, NOTE_SUBMIT);
}

static void timerfd_fire(itimer *it) REQUIRES(itimer_mutex)
{
    // Tells whether an earlier expiry is still unread, so it has to be worked out before the count
    // goes up: false for the first after a read, true for the second.
    it->it_unheeded = it->it_overruns > 0;
    // The count stays at INT_MAX rather than overflow.
    if (it->it_overruns < INT_MAX)
        it->it_overruns++;
    timerfd_wake(timer_of(it));
}

static void timerfd_realtime_changed(itimer *it) REQUIRES(itimer_mutex)
{
    timerfd *tfd = timer_of(it);

    // Without the wish to be cancelled, the timer goes on through a change of the clock, and
    // nobody is woken.
    if (!tfd->tfd_cancel_on_set)
        return;
    tfd->tfd_cancelled = true;
    timerfd_wake(tfd);
}

static constexpr itimer_ops timerfd_itimer_realtime_ops = {
    .ito_fire = timerfd_fire,
    .ito_realtime_changed = timerfd_realtime_changed,
};

// Has no `ito_realtime_changed`, since setting the time of day does not move this clock.
static constexpr itimer_ops timerfd_itimer_monotonic_ops = {
    .ito_fire = timerfd_fire,
};

static int timerfd_wait(timerfd *tfd, const file *fp) LETS_GO(itimer_mutex)
{
    if (fp->f_flag & FNONBLOCK)
        return EAGAIN;
    // No ticks are given, so this sleeps without a limit. 0 means only that somebody woke it, and
    // `timerfd_take` looks again.
    return tfd->tfd_sleepers.sleep(&tfd->tfd_read_wait, &itimer_mutex);
}

static int timerfd_take(timerfd *tfd, const file *fp, std::uint64_t *count)
{
    // Held from the look at the timer to the taking of the count, apart from the sleep, so that
    // two readers cannot both take the same expiries.
    const mutex_spin_guard guard(itimer_mutex);

    while (!tfd->ready())
        if (int error = timerfd_wait(tfd, fp))
            return error;
    // Comes before the count is taken: each read fails this way, and the count stays, until
    // `set_timer` clears the mark.
    if (tfd->tfd_cancelled)
        return ECANCELED;
    *count = std::exchange(tfd->tfd_itimer.it_overruns, 0);
    getnanotime(&tfd->tfd_atime);
    return 0;
}

static int timerfd_fop_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    std::uint64_t count;

    // Looked at before anything is taken. A buffer of 4 bytes gives EINVAL, and the count is still
    // there for the next read.
    if (uio->uio_resid < sizeof(count))
        return EINVAL;
    if (int error = timerfd_take(timer_of(fp), fp, &count))
        return error;
    // The lock is released by now, as it must be: copying to the program may fault, and a thread
    // may not sleep with a spin mutex.
    return uiomove(&count, sizeof(count), uio);
}

static int timerfd_fop_poll(file *fp, int events)
{
    timerfd *tfd = timer_of(fp);
    const int input = events & (POLLIN | POLLRDNORM);
    const mutex_spin_guard guard(itimer_mutex);

    if (input && !tfd->ready()) {
        // The look and the record are made under the lock that `timerfd_fire` needs, so no expiry
        // can slip in between and wake nobody.
        selrecord(curlwp, &tfd->tfd_read_sel);
        return events & POLLOUT;
    }
    // Reached when the timer is ready, or when no input was asked for; then `events` has no input
    // bit to give back.
    return events & (POLLIN | POLLRDNORM | POLLOUT);
}

static int set_count(timerfd *tfd, std::uint64_t count)
{
    // The same bound at which `timerfd_fire` stops counting.
    if (count > INT_MAX)
        return EINVAL;
    const mutex_spin_guard guard(itimer_mutex);
    tfd->tfd_itimer.it_overruns = count;
    // A count of 0 gives readers nothing to take, so they are left asleep.
    if (count > 0)
        timerfd_wake(tfd);
    return 0;
}

static int timerfd_fop_ioctl(file *fp, unsigned long command, void *data)
{
    timerfd *tfd = timer_of(fp);

    switch (command) {
    case FIONBIO:
        // Nothing to do here, as `timerfd_wait` looks at the file's flag itself in each read.
        return 0;
    case FIONREAD: {
        // A read gives one number of 8 bytes, so the answer is 8 or 0, however many expiries are
        // counted.
        const mutex_spin_guard guard(itimer_mutex);
        *static_cast<int *>(data) = tfd->ready() ? sizeof(std::uint64_t) : 0;
        return 0;
    }
    case TFD_IOC_SET_TICKS:
        return set_count(tfd, *static_cast<std::uint64_t *>(data));
    }
    return EPASSTHROUGH;
}

static int timerfd_fop_stat(file *fp, struct stat *st)
{
    const timerfd *tfd = timer_of(fp);
    // Keeps the times and the count consistent. The size told is the count of expiries, not bytes,
    // and the last setting serves as time of both modification and change.
    const mutex_spin_guard guard(itimer_mutex);

    *st = {
        .st_mode = S_IFIFO | 0600,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_atim = tfd->tfd_atime,
        .st_mtim = tfd->tfd_mtime,
        .st_ctim = tfd->tfd_mtime,
        .st_birthtim = tfd->tfd_btime,
        .st_size = tfd->tfd_itimer.it_overruns,
        .st_blocks = 1,
        .st_blksize = sizeof(std::uint64_t),
    };
    return 0;
}

static int timerfd_fop_close(file *fp) HAS_IT_ALONE
{
    auto tfd = static_cast<timerfd *>(std::exchange(fp->f_data, nullptr));

    // Who sleeps in a read uses the file, so nobody can be left here once it is closed for good.
    KASSERT_TEXT(tfd->tfd_sleepers.empty(), "tfd->tfd_nwaiters == 0");
    itimer_lock();
    itimer_poison(&tfd->tfd_itimer);
    itimer_fini(&tfd->tfd_itimer); /* releases the lock */
    // These go after the itimer, since `timerfd_fire` could still wake somebody through them until
    // then; the memory goes last.
    cv_destroy(&tfd->tfd_read_wait);
    seldestroy(&tfd->tfd_read_sel);
    kmem_delete(tfd);
    return 0;
}

static void timerfd_fop_restart(file *fp)
{
    timerfd *tfd = timer_of(fp);
    const mutex_spin_guard guard(itimer_mutex);

    // `send_off` raises its count before the wakeup. By that the sleepers tell this from an
    // expiry, and return ERESTART instead of waiting on.
    if (!tfd->tfd_sleepers.send_off())
        return;
    cv_broadcast(&tfd->tfd_read_wait);
}

/*
 * A timer that runs out tells all who watch it, and nobody else runs meanwhile. Once there are many
 * of them in all, a user may have few at each timer.
 */
static constexpr unsigned MANY = 4096, FEW = 16;
// Counts the notes at all timers together; it rises in `timerfd_fop_kqfilter` and falls on detach.
static constinit unsigned watchers GUARDED_BY(itimer_mutex) = 0;

static void timerfd_filt_read_detach(knote *kn)
{
    timerfd *tfd = timer_of(kn->kn_fp);
    const mutex_spin_guard guard(itimer_mutex);

    KASSERT(kn->kn_hook == tfd);
    selremove_knote(&tfd->tfd_read_sel, kn);
    watchers--;
}

static int timerfd_filt_read(knote *kn, long hint)
{
    auto tfd = static_cast<const timerfd *>(kn->kn_hook);
    const filter_guard guard(itimer_mutex, hint);

    // With 3 unread expiries the event carries 3; with none it is not ready. The count is left for
    // a read to take.
    kn->kn_kevent.data = tfd->tfd_itimer.it_overruns;
    return kn->kn_kevent.data != 0;
}

static constexpr filterops timerfd_read_filterops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = timerfd_filt_read_detach,
    .f_event = timerfd_filt_read,
};

static int timerfd_fop_kqfilter(file *fp, knote *kn)
{
    timerfd *tfd = timer_of(fp);

    if (kn->kn_kevent.filter != EVFILT_READ)
        return EINVAL;
    const mutex_spin_guard guard(itimer_mutex);
    // Detach and event find their way by these two, so they are set before the note goes into the
    // list.
    kn->kn_fop = &timerfd_read_filterops;
    kn->kn_hook = tfd;
    klist *notes = &tfd->tfd_read_sel.sel_klist;
    // With 4095 watchers the next note goes in without a limit; from 4096 on FEW is passed along,
    // and the insertion may fail.
    const int error = watchers < MANY ? klist_insert(notes, kn) : klist_insert(notes, kn, FEW);
    // A refused note must not count, as it will not be taken off again by detach.
    watchers += error == 0;
    return error;
}

static constexpr fileops timerfd_fileops = {
    .fo_name = "timerfd",
    .fo_read = timerfd_fop_read,
    .fo_write = fbadop_write,
    .fo_ioctl = timerfd_fop_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = timerfd_fop_poll,
    .fo_stat = timerfd_fop_stat,
    .fo_close = timerfd_fop_close,
    .fo_kqfilter = timerfd_fop_kqfilter,
    .fo_restart = timerfd_fop_restart,
};

int do_timerfd_create(lwp *, clockid_t clock, int flags, register_t *result)
{
    new_file fp;

    if (flags & ~(TFD_NONBLOCK | TFD_CLOEXEC))
        return EINVAL;
    if (clock != CLOCK_REALTIME && clock != CLOCK_MONOTONIC)
        return EINVAL;
    // Comes before the timer is made: from there on nothing can fail, and so no path has to undo
    // it.
    if (int error = fp.allocate())
        return error;

    auto tfd = kmem_new<timerfd>();
    cv_init(&tfd->tfd_read_wait, "tfdread");
    selinit(&tfd->tfd_read_sel);
    getnanotime(&tfd->tfd_btime);
    {
        const mutex_spin_guard guard(itimer_mutex);
        itimer_init(&tfd->tfd_itimer,
                    clock == CLOCK_REALTIME ? &timerfd_itimer_realtime_ops
                                            : &timerfd_itimer_monotonic_ops,
                    clock, nullptr);
    }

    // The file is filled in before `publish`, since other threads can use the descriptor from then
    // on.
    fp->f_flag = FREAD | (flags & TFD_NONBLOCK ? int{FNONBLOCK} : 0);
    fp->f_type = DTYPE_TIMERFD;
    fp->f_ops = &timerfd_fileops;
    fp->f_data = tfd;
    fp.set_exclose(flags & TFD_CLOEXEC);
    *result = fp.publish();
    return 0;
}

static int set_timer(timerfd *tfd, int flags, const itimerspec *value, itimerspec *old)
{
    itimer *it = &tfd->tfd_itimer;
    const mutex_spin_guard guard(itimer_mutex);
    int error;

    do { /* the lock may have been released, but the descriptor keeps the timer */
        // Read anew in each round, so that it is the setting which is really replaced and not one
        // from before the lock was released.
        if (old)
            itimer_gettime(it, old);
        error = itimer_settime(it, value, flags & TFD_TIMER_ABSTIME ? TIMER_ABSTIME : 0);
    } while (error == ERESTART);
    if (error)
        return error;

    // Expiries of the former setting are forgotten, but only after the new one has been accepted;
    // an error leaves them.
    it->it_overruns = 0;
    if (it->it_clockid == CLOCK_REALTIME) {
        tfd->tfd_cancelled = false;
        tfd->tfd_cancel_on_set = flags & TFD_TIMER_CANCEL_ON_SET;
    }
    getnanotime(&tfd->tfd_mtime);
    return 0;
}

int do_timerfd_settime(lwp *, int fd, int flags, const itimerspec *wanted, itimerspec *old,
                       register_t *)
{
    itimerspec value = *wanted; /* only to check it: short periods are counted as they are */

    if (flags & ~(TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET))
        return EINVAL;
    if (itimespecfix(&value.it_value) || itimespecfix(&value.it_interval))
        return EINVAL;
    const fd_guard fp(fd);
    if (!fp)
        return EBADF;
    // Only with these operations does `f_data` point to a timerfd, so this must come before
    // `timer_of`.
    if (fp->f_ops != &timerfd_fileops)
        return EINVAL;
    return set_timer(timer_of(fp), flags, wanted, old);
}

int do_timerfd_gettime(lwp *, int fd, itimerspec *value)
{
    const fd_guard fp(fd);
    if (!fp)
        return EBADF;
    if (fp->f_ops != &timerfd_fileops)
        return EINVAL;
    const mutex_spin_guard guard(itimer_mutex);
    itimer_gettime(&timer_of(fp)->tfd_itimer, value);
    return 0;
}

int sys_timerfd_create(lwp *l, const sys_timerfd_create_args *uap, register_t *result)
{
    return do_timerfd_create(l, uap->clock_id, uap->flags, result);
}

int sys_timerfd_settime(lwp *l, const sys_timerfd_settime_args *uap, register_t *result)
{
    itimerspec value, old = {};

    if (int error = copyin(uap->new_value, &value))
        return error;
    if (int error = do_timerfd_settime(l, uap->fd, uap->flags, &value, &old, result))
        return error;
    // The former setting is fetched in any case, and copied out only if the program gave a place
    // for it.
    return uap->old_value ? copyout(old, uap->old_value) : 0;
}

int sys_timerfd_gettime(lwp *l, const sys_timerfd_gettime_args *uap, register_t *)
{
    itimerspec value = {};

    if (int error = do_timerfd_gettime(l, uap->fd, &value))
        return error;
    return copyout(value, uap->curr_value);
}
