/* The calls that wait for descriptors: select, poll, and both with a signal mask. */
#include "abi/errno.h"
#include "io/descriptor/call_buffer.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/scan.h"
#include "io/descriptor/select.h"
#include "io/descriptor/syscalls.h"
#include "kern/cpu/info.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <bit>

/* Another signal mask while the thread waits. */
class waiting_mask
{
public:
    // Without a mask nothing is installed and the destructor has nothing to undo. `set_` keeps
    // only whether there was one.
    explicit waiting_mask(const sigset_t *mask) : set_(mask)
    {
        if (mask)
            sigsuspendsetup(curlwp, mask);
    }
    ~waiting_mask()
    {
        if (set_)
            sigsuspendteardown(curlwp);
    }
    waiting_mask(const waiting_mask &) = delete;
    waiting_mask &operator=(const waiting_mask &) = delete;

private:
    bool set_;
};

/* What is asked: the sets of select, first those that go in, then the results; or poll's entries */
struct question {
    const char *call;
    std::uint32_t *sets;
    unsigned words; /* of a set */
    pollfd *entries;
    // For select the number of descriptors, which need not fill the last word; for poll the number
    // of entries.
    unsigned count;
    bool (*look)(void *) = nullptr; /* or what only the caller can tell; there is one entry then */
    void *argument = nullptr;
};

/*
 * While results are also written by notifications, each is counted by who comes first: those go to
 * `l_selret`.
 */
[[gnu::noinline]] static int merge_directly(std::uint32_t *output, std::uint32_t found)
{
    mutex_spin_guard guard(*curlwp->l_selcluster->sc_lock);
    // Counts only what no notification has reported yet. If 0b0001 is already there and 0b0011 was
    // found, this adds 1, as the other bit is in `l_selret`.
    const int count = std::popcount(found & ~*output);
    *output |= found;
    return count;
}

[[gnu::noinline]] static int merge_directly(pollfd *entry, int found)
{
    mutex_spin_guard guard(*curlwp->l_selcluster->sc_lock);
    // The entry counts here only if no notification filled it before. Either way the events are
    // combined.
    const bool first = entry->revents == 0;
    entry->revents |= found;
    return first;
}

/* The bits of a word whose descriptors are ready. */
static int look_at_word(lwp *l, unsigned first_fd, std::uint32_t wanted, int events,
                        std::uint32_t *found)
{
    // Each step clears the lowest bit that is set: 0b1010 becomes 0b1000, then 0. Descriptors that
    // nobody asked about cost nothing.
    for (; wanted != 0; wanted &= wanted - 1) {
        const unsigned bit = std::countr_zero(wanted);
        // The descriptor is held while its file is polled. One that is not open fails the whole
        // call, unlike in poll.
        const fd_guard fp(first_fd + bit);
        if (!fp)
            return EBADF;
        // Has to be set before fo_poll(), as selrecord() copies it into the object's record, from
        // where deliver_poll() gets it back.
        l->l_selrec = first_fd + bit;
        if (fp->f_ops->fo_poll(fp, events) == 0)
            continue;
        *found |= 1u << bit;
        if (!direct_select)
            l->l_selflag = SEL_RESET; /* nobody will wait for the rest */
    }
    return 0;
}

static int look_at_sets(lwp *l, const question &q, int *ready)
{
    const std::uint32_t *input = q.sets;
    std::uint32_t *output = q.sets + SEL_SETS * q.words;

    // Done on every round, as a previous one may have left results. It comes before any file is
    // polled, because from then on notifications can write here too.
    memset(output, 0, SEL_SETS * q.words * sizeof(*output));
    for (unsigned set = 0; set < SEL_SETS; set++) {
        for (unsigned word = 0; word < q.words; word++, input++, output++) {
            std::uint32_t wanted = *input, found = 0;
            if (wanted == 0)
                continue;
            // Only the last word can be partial. With 40 descriptors, word 1 has 40 < 64 and keeps
            // the low 40 % 32 = 8 bits. A multiple of 32 does not get here, so the mask is never
            // empty by mistake.
            if (q.count < (word + 1) * 32)
                wanted &= (1u << q.count % 32) - 1;
            if (int error = look_at_word(l, word * 32, wanted, sel_flag[set], &found))
                return error;
            if (found == 0)
                continue;
            if (direct_select) {
                *ready += merge_directly(output, found);
            } else {
                *output = found;
                *ready += std::popcount(found);
            }
        }
    }
    return 0;
}

/* What an entry asks for; POLLNVAL: there is no such descriptor. */
static inline int look_at_file(lwp *l, pollfd *entry, file *fp)
{
    if (!fp)
        return POLLNVAL;
    // For poll the address of the entry is recorded, so that a notification can write its
    // `revents` directly.
    l->l_selrec = reinterpret_cast<std::uintptr_t>(entry);
    return fp->f_ops->fo_poll(fp, entry->events | POLLERR | POLLHUP);
}

static int look_at_shared(lwp *l, pollfd *entry)
{
    const fd_guard fp(entry->fd);
    return look_at_file(l, entry, fp);
}

// Returns the number of entries with something to report. A bad descriptor is no error here: its
// entry gets POLLNVAL and counts as ready.
static int look_at_entries(lwp *l, const question &q)
{
    const pollfd *end = q.entries + q.count;
    const fdtab *dt = l->l_fd->fd_dt;
    /* Nobody else can close anything meanwhile: there is no need to count each use. */
    const bool alone = l->l_fd->fd_refcnt == 1;
    int ready = 0;

    for (pollfd *entry = q.entries; entry != end; entry++) {
        const unsigned fd = entry->fd;
        int found;

        // Cleared before the file is polled, since a notification may write here as soon as the
        // name is left. Entries with a negative descriptor are passed over and keep this zero.
        entry->revents = 0;
        if (entry->fd < 0)
            continue;
        // The direct way needs a slot that exists. Numbers beyond the table and empty slots take
        // the other one, where the lookup fails and gives POLLNVAL.
        if (alone && fd < dt->dt_nfiles && dt->dt_ff[fd])
            found = look_at_file(l, entry, dt->dt_ff[fd]->ff_file);
        else
            found = look_at_shared(l, entry);
        if (found == 0)
            continue;
        if (direct_select) {
            ready += merge_directly(entry, found);
        } else {
            // Something is ready, so the thread will not sleep, and selrecord() can do nothing for
            // the remaining entries.
            l->l_selflag = SEL_RESET;
            entry->revents = found;
            ready++;
        }
    }
    return ready;
}

static int look_for_caller(lwp *l, const question &q)
{
    // The single entry serves only as a place for notifications to write to. What counts as ready
    // is up to the caller's function, which gives 0 or 1.
    q.entries->revents = 0;
    l->l_selrec = reinterpret_cast<std::uintptr_t>(q.entries);
    return q.look(q.argument);
}

static constinit const syncobj select_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_LIFO,
    .sobj_unsleep = sleepq_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};

enum class after_look { again, done, wait };

/* Has anything happened since the thread began to look? Only with the cluster locked it lasts. */
static after_look what_happened(const lwp *l, unsigned collisions)
{
    // Tested before SEL_EVENT: after a collision everything is looked at again, and the new round
    // drops results that were delivered directly.
    if (l->l_selcluster->sc_ncoll != collisions)
        return after_look::again;
    if (l->l_selflag == SEL_EVENT)
        return after_look::done;
    return l->l_selflag == SEL_RESET ? after_look::again : after_look::wait;
}

/* Sleep until something happens or nothing will. The error is that of the sleep. */
static after_look wait_for_events(lwp *l, const question &q, unsigned collisions, timespec *limit,
                                  timespec *start, int *error)
{
    selcluster *sc = l->l_selcluster;

    for (;;) {
        // Worked out anew on each round, so that a wakeup without a result does not prolong the
        // wait. Without a limit it is 0, and the sleep has no timeout.
        const int ticks = limit ? gettimeleft(limit, start) : 0;
        if (limit && ticks <= 0)
            return after_look::done;

        mutex_spin_enter(sc->sc_lock);
        // The lock is held from this test until the thread is on the queue. A notification thus
        // comes either before the test, which sees it, or after, when it finds a sleeper to wake.
        const after_look next = what_happened(l, collisions);
        if (next != after_look::wait) {
            mutex_spin_exit(sc->sc_lock);
            return next;
        }
        // Tells wake_named() that changing the state is not enough, and that the thread has to be
        // taken off the queue.
        l->l_selflag = SEL_BLOCKING;
        l->l_kpriority = true;
        // From here the cluster's lock is also the thread's, which is what wake_named() compares
        // before it wakes anybody.
        lwp_lock_with(curlwp, sc->sc_lock);
        sleepq_enqueue(&sc->sc_sleepq, sc, q.call, &select_syncobj, true);
        *error = stop_here(sleepq_block(ticks, true, &select_syncobj));
        if (*error)
            return after_look::done;
        /* It was woken in time, though the time may be up before it runs. */
        if (const after_look then = what_happened(l, collisions); then != after_look::wait)
            return then;
    }
}

static int sel_do_scan(const question &q, timespec *limit, const sigset_t *mask, register_t *result)
{
    lwp *l = curlwp;
    // Chosen once for the whole call. The thread may move to another CPU, but its records and its
    // place in the queue belong to this cluster's lock.
    selcluster *sc = curcpu()->ci_data.cpu_selcluster;
    // A limit of zero never sleeps, so the thread leaves no names, and the clock is not started.
    const bool only_look = limit && is_zero(*limit);
    timespec start;

    if (limit && !only_look && inittimeleft(limit, &start) == -1)
        return EINVAL;
    // Installed only after the limit was accepted, and undone by the destructor on every way out.
    const waiting_mask installed(mask);
    l->l_selcluster = sc;
    // deliver_poll() tells select from poll by this pointer being null. It points to the results,
    // behind the three sets that were asked.
    l->l_selbits = q.sets ? q.sets + SEL_SETS * q.words : nullptr;
    l->l_selni = q.words * sizeof(std::uint32_t);

    int error, ready;
    for (after_look next = after_look::again; next == after_look::again;) {
        error = ready = 0;
        l->l_selret = 0;
        l->l_selflag = only_look ? SEL_RESET : SEL_SCANNING;
        // Taken before the first file is looked at, with a barrier between. A collision during the
        // scan then makes the numbers differ, and the thread looks again instead of sleeping.
        const unsigned collisions = sc->sc_ncoll;
        membar_sync();

        if (q.look)
            ready = look_for_caller(l, q);
        else if (q.sets)
            error = look_at_sets(l, q, &ready);
        else
            ready = look_at_entries(l, q);
        next = error || ready > 0 || only_look
                   ? after_look::done
                   : wait_for_events(l, q, collisions, limit, &start, &error);
        // Comes after every round, also a failed one: the records refer to the caller's buffer,
        // and a new round leaves the names again. Once they are off, no notification can change
        // the results or `l_selret`, which are read below.
        selclear();
    }

    // Adds what notifications counted to what the scan counted: 2 found by looking and 1 delivered
    // make 3.
    if (l->l_selflag == SEL_EVENT) {
        KASSERT(l->l_selret != 0);
        ready += l->l_selret;
    }
    *result = ready;
    // An interrupted wait is reported and not started over. Running out of time is a success, with
    // nothing ready.
    return error == ERESTART ? EINTR : error == EWOULDBLOCK ? 0 : error;
}

int sel_wait_until(const char *what, bool (*look)(void *), void *argument)
{
    // Asks for every event, so that no notification is taken for uninteresting. The count of ready
    // entries is dropped.
    pollfd any = {.events = ~0};
    register_t ready;

    return sel_do_scan(
        {.call = what, .entries = &any, .count = 1, .look = look, .argument = argument}, nullptr,
        nullptr, &ready);
}

int selcommon(register_t *result, int nd, user_ptr<std::uint32_t> in, user_ptr<std::uint32_t> ou,
              user_ptr<std::uint32_t> ex, timespec *limit, const sigset_t *mask)
{
    constexpr unsigned FEW = 192 / sizeof(std::uint32_t); /* sets of 256 descriptors */
    const user_ptr<std::uint32_t> sets[SEL_SETS] = {in, ou, ex};

    if (nd < 0)
        return EINVAL;
    /* There are no others: those above the limit were opened before somebody lowered it. */
    const unsigned count = min(unsigned(nd), max(maxfiles, curlwp->l_fd->fd_dt->dt_nfiles));
    // Rounded up to whole words: 40 descriptors take 2 words or 8 bytes a set, and room for 12
    // words is made for questions and results together.
    const unsigned words = (count + 31) / 32, size = words * sizeof(std::uint32_t);
    call_buffer<std::uint32_t, FEW> buffer;
    if (int error = buffer.make_room(2 * SEL_SETS * words))
        return error;
    // A set that is not given is looked at as an empty one, so the scan needs no special case.
    for (unsigned i = 0; i < SEL_SETS; i++) {
        std::uint32_t *set = buffer.first + i * words;
        if (!sets[i])
            memset(set, 0, size);
        else if (int error = copyin(sets[i], set, size))
            return error;
    }

    const question q = {.call = "select", .sets = buffer.first, .words = words, .count = count};
    int error = sel_do_scan(q, limit, mask, result);
    // The results begin behind the three input sets. After an error, an interruption included, the
    // caller's sets stay as they were.
    for (unsigned i = 0; i < SEL_SETS && error == 0; i++)
        if (sets[i])
            error = copyout(buffer.first + (SEL_SETS + i) * words, sets[i], size);
    return error;
}

int pollcommon(register_t *result, user_ptr<pollfd> fds, unsigned nfds, timespec *limit,
               const sigset_t *mask)
{
    // An entry has 8 bytes, so up to 32 of them count as few.
    constexpr unsigned FEW = 256 / sizeof(pollfd);

    /* The same descriptor may be asked about more than once. */
    if (nfds > curproc()->p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_max + 1000)
        return EINVAL;
    call_buffer<pollfd, FEW> buffer;
    if (int error = buffer.fetch(fds, nfds))
        return error;
    const question q = {.call = "poll", .entries = buffer.first, .count = nfds};
    if (int error = sel_do_scan(q, limit, mask, result))
        return error;
    // Copies whole entries back, though only `revents` has changed. After an error nothing is
    // written.
    return copyout(buffer.first, fds, nfds * sizeof(pollfd));
}

/* What pselect and pollts are given beside their descriptors. */
struct wait_arguments {
    timespec time;
    sigset_t signals;
    // Both pointers stay null if the caller gave nothing. Otherwise they point into this object,
    // which therefore has to outlive the wait and must not be copied.
    timespec *limit = nullptr;
    const sigset_t *mask = nullptr;

    int get(user_ptr<const timespec> ts, user_ptr<const sigset_t> set)
    {
        if (ts) {
            limit = &time;
            if (int error = copyin(ts, &time))
                return error;
        }
        if (!set)
            return 0;
        mask = &signals;
        return copyin(set, &signals);
    }
};

int sys___select50(lwp *, const sys___select50_args *uap, register_t *result)
{
    timeval tv;
    timespec limit;

    if (uap->tv) {
        if (int error = copyin(uap->tv, &tv))
            return error;
        // As an unsigned number a negative value is huge, so one comparison covers both ends: -1
        // becomes 4294967295.
        if (std::uint32_t(tv.tv_usec) >= 1000000)
            return EINVAL;
        // From microseconds to nanoseconds: 250000 becomes 250000000, which still fits in 32 bits,
        // as would 999999.
        limit = {tv.tv_sec, tv.tv_usec * 1000};
    }
    return selcommon(result, uap->nd, uap->in, uap->ou, uap->ex, uap->tv ? &limit : nullptr,
                     nullptr);
}

int sys___pselect50(lwp *, const sys___pselect50_args *uap, register_t *result)
{
    wait_arguments wait;

    if (int error = wait.get(uap->ts, uap->mask))
        return error;
    return selcommon(result, uap->nd, uap->in, uap->ou, uap->ex, wait.limit, wait.mask);
}

int sys_poll(lwp *, const sys_poll_args *uap, register_t *result)
{
    // No limit at all, unlike a timeout of 0, which only looks.
    if (uap->timeout == INFTIM)
        return pollcommon(result, uap->fds, uap->nfds, nullptr, nullptr);
    // From milliseconds: 1500 gives 1 second and 500 * 1000000 nanoseconds.
    timespec limit = {uap->timeout / 1000, uap->timeout % 1000 * 1000000};
    return pollcommon(result, uap->fds, uap->nfds, &limit, nullptr);
}

int sys___pollts50(lwp *, const sys___pollts50_args *uap, register_t *result)
{
    wait_arguments wait;

    if (int error = wait.get(uap->ts, uap->mask))
        return error;
    return pollcommon(result, uap->fds, uap->nfds, wait.limit, wait.mask);
}
