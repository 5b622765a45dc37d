/*
 * Keeps the signals that wait for a thread or a process: a set of numbers, and beside it a queue
 * of records that tell more about them. sigput() adds to both and sigget() takes from both; a
 * number can be pending without a record, but not a record without its number. A record comes from
 * ksiginfo_alloc(), belongs to the queue once sigput() has marked it, and is freed only when that
 * mark is gone. Two counts in each sigpend, and one over all of them, limit how many records wait.
 */
#include "kern/signal/pending.h"
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/sigset.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/words.h"
#include "machine/atomic.h"

constinit pool_cache_of<ksiginfo> *ksiginfo_cache = nullptr;

/*
 * What others can pin in the kernel's memory, and what the process itself: that only until there
 * are many in all, for a user may have hundreds of processes.
 */
static constexpr int QUEUE_LIMIT = 32, OWN_LIMIT = 1024;
// From here on in all, a process is held to QUEUE_LIMIT for its own too: 512 queues of 32 records
// are enough.
static constexpr unsigned MANY = 16384;
static constinit volatile unsigned queued_in_all = 0;

/* The record of a thread or process holds the bare words, which need no constructor. */
static ksiginfo_queue &siginfo_queue_of(sigpend *sp)
{
    static_assert(sizeof(ksiginfo_queue) == 2 * sizeof(void *));
    return *reinterpret_cast<ksiginfo_queue *>(&sp->sp_info_first);
}

ksiginfo *ksiginfo_alloc(const proc *p, const ksiginfo *from)
{
    ksiginfo *ksi = pool_cache_get(ksiginfo_cache, PR_NOWAIT);
    if (!ksi) {
        static constinit message_limit limit = {};
        if (limit.allows())
            printf("Out of memory allocating ksiginfo for pid %d\n", p->p_pid);
        return nullptr;
    }
    copy_words<sizeof(*ksi) / 4>(ksi, from);
    ksi->ksi_flags = (from->ksi_flags & ~KSI_QUEUED) | KSI_FROMPOOL;
    return ksi;
}

void ksiginfo_free(ksiginfo *ksi)
{
    // Leaves null, queued records and those on a caller's stack alone, so it can follow sigput()
    // whatever came of that.
    if (ksi && (ksi->ksi_flags & (KSI_QUEUED | KSI_FROMPOOL)) == KSI_FROMPOOL)
        pool_cache_put(ksiginfo_cache, ksi);
}

void ksiginfo_queue_drain(ksiginfo_queue *queue)
{
    while (ksiginfo *ksi = queue->pop_front()) {
        // The mark stays on the records of a dead queue until now, and ksiginfo_free() would not
        // free them with it.
        ksi->ksi_flags &= ~KSI_QUEUED;
        ksiginfo_free(ksi);
    }
}

/* The end of what the process has asked for: it was promised a signal for each. */
static bool is_promised(const ksiginfo &ksi)
{
    const int code = ksi.ksi_info._code;
    return code == SI_TIMER || code == SI_ASYNCIO || code == SI_MESGQ;
}

static std::uint16_t &count_like(sigpend *sp, const ksiginfo &ksi)
{
    // The code decides which count it is, so a record has to be uncounted before its code changes.
    return is_promised(ksi) ? sp->sp_own : sp->sp_sent;
}

/*
 * The records of one signal stand together, oldest first, so that nobody goes over the thousand
 * that may wait.
 */
static ksiginfo *first_of(sigpend *sp, int sig)
{
    ksiginfo *ksi = siginfo_queue_of(sp).first();

    // One step for each signal number that waits, however many records it has: ksi_last leads to
    // the end of the group.
    while (ksi && ksi->ksi_info._signo != sig)
        ksi = ksiginfo_queue::next(ksi->ksi_last);
    return ksi;
}

/* The first of its signal. */
static void take_off(sigpend *sp, ksiginfo *ksi)
{
    // The next record becomes the first and must know the last.
    if (ksi != ksi->ksi_last)
        ksiginfo_queue::next(ksi)->ksi_last = ksi->ksi_last;
    siginfo_queue_of(sp).remove(ksi);
    count_like(sp, *ksi)--;
    sp->sp_timers &= ~ksi->ksi_timer;
    sp->sp_full = false;
    atomic_dec_uint(&queued_in_all);
}

int sigput(sigpend *sp, proc *p, int sig, ksiginfo *ksi)
{
    // Set before the limits are tried: even with EAGAIN the signal is pending, only without its
    // record.
    sigaddset(&sp->sp_set, sig);
    if (!ksi || (ksi->ksi_flags & KSI_EMPTY))
        return 0;
    KASSERT((ksi->ksi_flags & KSI_FROMPOOL) != 0);
    KASSERT((ksi->ksi_flags & KSI_QUEUED) == 0);

    ksiginfo *first = first_of(sp, sig);
    // Below SIGRTMIN a signal has one record at most, which takes over the newer contents. SI_USER
    // after SI_ASYNCIO moves it from sp_own to sp_sent, hence the counting on both sides. The new
    // record stays the caller's.
    if (first && sig < SIGRTMIN) {
        count_like(sp, *first)--;
        first->ksi_info = ksi->ksi_info;
        first->ksi_file = ksi->ksi_file;
        first->ksi_tick = ksi->ksi_tick;
        count_like(sp, *first)++;
        if ((ksi->ksi_flags & KSI_SHOWN) == 0)
            first->ksi_flags &= ~KSI_SHOWN;
        return 0;
    }
    const bool promised = is_promised(*ksi);
    // With 40 of its own waiting, a process may add another while fewer than 16384 wait in all,
    // and none from then on.
    if (count_like(sp, *ksi) >= (promised && queued_in_all < MANY ? OWN_LIMIT : QUEUE_LIMIT)) {
        sp->sp_full |= promised;
        static constexpr timeval interval = {10, 0};
        static constinit timeval last_complaint = {};
        if (ratecheck(&last_complaint, &interval))
            printf("%s(%d): Signal queue is full signal=%d\n", p->p_comm, p->p_pid, sig);
        return EAGAIN;
    }
    ksi->ksi_flags |= KSI_QUEUED;
    if (first) {
        siginfo_queue_of(sp).insert_after(first->ksi_last, ksi);
        first->ksi_last = ksi;
    } else {
        siginfo_queue_of(sp).push_back(ksi);
        ksi->ksi_last = ksi;
    }
    count_like(sp, *ksi)++;
    sp->sp_timers |= ksi->ksi_timer;
    atomic_inc_uint(&queued_in_all);
    return 0;
}

ksiginfo *sigpeek(sigpend *sp, int sig)
{
    return first_of(sp, sig);
}

/* Take the first record of the signal, if there is one; true: there are more. */
static bool take_info(sigpend *sp, ksiginfo *info, int sig)
{
    ksiginfo *first = first_of(sp, sig);

    if (!first) {
        if (info)
            ksi_without_info(info, sig);
        return false;
    }
    const bool more = first != first->ksi_last;
    take_off(sp, first);
    first->ksi_flags &= ~KSI_QUEUED;
    if (info) {
        copy_words<sizeof(*info) / 4>(info, first);
        // The caller's copy is not from the pool and must never be put there.
        info->ksi_flags &= ~KSI_FROMPOOL;
    }
    ksiginfo_free(first);
    return more;
}

int sigget(sigpend *sp, ksiginfo *info, int sig, const sigset_t *mask)
{
    if (sig == 0) {
        sigset_t wanted = sp->sp_set;
        if (mask)
            sigandset(mask, &wanted);
        if ((sig = firstsig(&wanted)) == 0)
            return 0;
    }
    KASSERT(sigismember(&sp->sp_set, sig));
    // Three records of one signal take three calls, and the bit goes with the last.
    if (!take_info(sp, info, sig))
        sigdelset(&sp->sp_set, sig);
    return sig;
}

void sigclear(sigpend *sp, const sigset_t *mask, ksiginfo_queue *dead)
{
    if (mask)
        sigminusset(mask, &sp->sp_set);
    else
        sigemptyset(&sp->sp_set);
    for (ksiginfo *ksi = siginfo_queue_of(sp).first(), *next; ksi; ksi = next) {
        if (mask && !sigismember(mask, ksi->ksi_info._signo)) {
            next = ksiginfo_queue::next(ksi->ksi_last);
            continue;
        }
        // Read before push_back(), which uses the same link for the dead queue.
        next = ksiginfo_queue::next(ksi);
        take_off(sp, ksi);
        dead->push_back(ksi);
    }
}

void sigclearall(proc *p, const sigset_t *mask, ksiginfo_queue *dead)
{
    KASSERT(mutex_owned(p->p_lock));
    sigclear(&p->p_sigpend, mask, dead);
    for (lwp &l : p->p_lwps)
        sigclear(&l.l_sigpend, mask, dead);
}

void sigpend_discard(sigpend *sp)
{
    ksiginfo_queue dead;

    sigclear(sp, nullptr, &dead);
    ksiginfo_queue_drain(&dead);
}

int sigispending(lwp *l, int sig)
{
    const proc *p = l->l_proc;
    std::uint32_t pending[2];

    membar_consumer(); /* whoever set the thread's flag has set the signal before */
    if (!has_signals(l))
        return 0;
    const sigset_t blocked = blocked_now(l);
    for (int i = 0; i < 2; i++)
        pending[i] = (l->l_sigpend.sp_set.bits[i] | p->p_sigpend.sp_set.bits[i]) &
                     ~(p->p_sigctx.ps_sigignore.bits[i] | blocked.bits[i]);
    if (sig == 0)
        return firstsig(pending[0], pending[1]);
    // Signal 34 is bit 1 of word 1: 33 / 32 and 33 % 32 are both 1.
    return pending[(sig - 1) / 32] >> (sig - 1) % 32 & 1 ? sig : 0;
}

// True when it would not be taken: the process ignores it or the thread blocks it.
bool sigismasked(lwp *l, int sig)
{
    const sigset_t blocked = blocked_now(l);
    return sigismember(&l->l_proc->p_sigctx.ps_sigignore, sig) || sigismember(&blocked, sig);
}
