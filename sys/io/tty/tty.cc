/* The life of a terminal's record, and what drivers set in it. */
#include "io/tty/tty.h"
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "dev/switch/number.h"
#include "io/tty/impl.h"
#include "io/tty/ldisc.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include <climits>
#include <initializer_list>
#include <utility>

// Makes and frees terminal records, keeps the list of attached ones, and provides what others rely
// on while using one: references, sleeps that notice a close, watermarks and queue sizes. A record
// is used alone between tty_alloc() and tty_attach(), and again in tty_free(); in between,
// tty_lock guards its state. Sleepers give that lock up, so they compare `t_gen` afterwards to
// learn whether the terminal was closed under them.
constinit tailq<tty, &tty::t_link> ttylist;
constinit int tty_count = 0;
constinit int tty_qsize = 1024;

/* Output goes on after a delay. */
static void ttrstrt(void *argument)
{
    auto tp = static_cast<tty *>(argument);

    if (!tp)
        panic("ttrstrt");
    mutex_spin_guard guard(tty_lock);
    tp->t_state &= ~TS_TIMEOUT;
    ttstart(tp);
}

static void allocate_queues(tty *tp, int size)
{
    clalloc(&tp->t_rawq, size, 1);
    clalloc(&tp->t_canq, size, 1);
    clalloc(&tp->t_outq, size, 0);
}

tty *tty_alloc() HAS_IT_ALONE
{
    auto *tp = kmem_new<tty>();

    callout_init(&tp->t_restart, 0);
    callout_setfunc(&tp->t_restart, ttrstrt, tp);
    tp->t_qsize = tty_qsize;
    allocate_queues(tp, tp->t_qsize);
    cv_init(&tp->t_rawcv, "ttyraw");
    cv_init(&tp->t_rawcvf, "ttyrawf");
    cv_init(&tp->t_cancv, "ttycan");
    cv_init(&tp->t_cancvf, "ttycanf");
    cv_init(&tp->t_outcv, "ttyout");
    cv_init(&tp->t_outcvf, "ttyoutf");
    tp->t_ldisc = ttyldisc_default();
    tp->t_dev = NODEV;
    selinit(&tp->t_rsel);
    selinit(&tp->t_wsel);
    return tp;
}

void tty_attach(tty *tp)
{
    mutex_spin_guard guard(tty_lock);
    ttylist.push_back(tp);
    tty_count++;
}

void tty_detach(tty *tp)
{
    mutex_spin_guard guard(tty_lock);
    if (--tty_count < 0)
        panic("tty_detach: tty_count < 0");
    ttylist.remove(tp);
}

static void forget_signals(tty *tp)
{
    // ttysigintr() gives up tty_lock while it delivers a signal but keeps proc_lock throughout.
    // Taking proc_lock here therefore waits until it has finished with this terminal.
    mutex_guard guard(proc_lock);
    mutex_spin_guard tty_guard(tty_lock);

    for (sigset_t &set : tp->t_sigs)
        set = {};
    // The terminal is on the signal queue only while its count is not zero, so it may be removed
    // only then.
    if (tp->t_sigcount != 0)
        ttysig_dequeue(tp);
}

void tty_free(tty *tp) HAS_IT_ALONE
{
    // The signal queue and the callout both lead back to this record, so they are cut off before
    // anything is torn down. callout_halt() waits for a running ttrstrt(), which takes tty_lock;
    // the caller must not hold that lock.
    forget_signals(tp);
    callout_halt(&tp->t_restart, nullptr);
    callout_destroy(&tp->t_restart);
    ttyldisc_release(tp->t_ldisc);
    clfree(&tp->t_rawq);
    clfree(&tp->t_canq);
    clfree(&tp->t_outq);
    tty_uncharge(tp->t_charge);
    for (kcondvar *cv :
         {&tp->t_rawcv, &tp->t_rawcvf, &tp->t_cancv, &tp->t_cancvf, &tp->t_outcv, &tp->t_outcvf})
        cv_destroy(cv);
    seldestroy(&tp->t_rsel);
    seldestroy(&tp->t_wsel);
    kmem_delete(tp);
}

void ttylock(tty *)
{
    mutex_spin_enter(&tty_lock);
}

void ttyunlock(tty *)
{
    mutex_spin_exit(&tty_lock);
}

bool ttylocked(tty *)
{
    return mutex_owned(&tty_lock);
}

void tty_acquire(tty *tp)
{
    // This is the count before the increment. A wrap from UINT_MAX to 0 yields UINT_MAX here and
    // fails the assertion.
    const unsigned refcnt = atomic_inc_uint_nv(&tp->t_refcnt) - 1;
    KASSERT(refcnt < UINT_MAX);
}

void tty_release(tty *tp)
{
    // While others hold references, say 3 going to 2, an atomic swap is enough; if it fails, the
    // loop retries with the count it found. Only a count of 1 goes on to the lock, so that the
    // closer cannot miss the wakeup between its check and its sleep.
    for (unsigned count = tp->t_refcnt; count > 1;) {
        const unsigned found = atomic_cas_uint(&tp->t_refcnt, count, count - 1);
        if (found == count)
            return;
        count = found;
    }
    /* Who closes the terminal looks at the count under the lock. */
    mutex_spin_guard guard(tty_lock);
    if (atomic_dec_uint_nv(&tp->t_refcnt) == 0)
        cv_broadcast(&ttyref_cv);
}

void ttycancel(tty *tp)
{
    mutex_spin_guard guard(tty_lock);
    // Sleepers woken here return as from an ordinary wakeup, since after_sleep() does not look at
    // this flag; their next ttysleep() gives ERESTART at once.
    tp->t_state |= TS_CANCEL;
    cv_broadcast(&tp->t_outcv);
    cv_broadcast(&tp->t_rawcv);
}

/* What came of a sleep in a terminal that may have been closed meanwhile. */
static int after_sleep(const tty *tp, std::int16_t generation, int error)
{
    if (error != 0)
        return error;
    return tp->t_gen == generation ? 0 : ERESTART;
}

/* It is closed, which waits for all who are still in there; but not if somebody just opens it. */
static bool is_to_be_left(const tty *tp) REQUIRES(tty_lock)
{
    return (tp->t_state & TS_CANCEL) || (!(tp->t_state & TS_ISOPEN) && tp->t_wopen == 0);
}

int ttysleep(tty *tp, kcondvar *cv, bool interruptible, int ticks)
{
    KASSERT(mutex_owned(&tty_lock));
    if (is_to_be_left(tp))
        return ERESTART;

    // Taken before the lock is let go. The flags alone would not show a close that was followed by
    // a new open.
    const std::int16_t generation = tp->t_gen;
    int error;
    if (!cv)
        error = kpause("ttypause", interruptible, ticks, &tty_lock);
    else if (interruptible)
        error = cv_timedwait_sig(cv, &tty_lock, ticks);
    else
        error = cv_timedwait(cv, &tty_lock, ticks);
    return after_sleep(tp, generation, error);
}

int ttypause(tty *tp, int ticks)
{
    KASSERT(mutex_owned(&tty_lock));
    if (is_to_be_left(tp))
        return ERESTART;
    const std::int16_t generation = tp->t_gen;
    const int error = kpause("ttypause", true, ticks, &tty_lock);
    // For a pause, running out of time is the expected end and not an error; ttysleep() passes
    // EWOULDBLOCK on.
    return after_sleep(tp, generation, error == EWOULDBLOCK ? 0 : error);
}

void ttychars(tty *tp)
{
    static constexpr std::uint8_t ttydefchars[NCCS] = {
        0x04, 0xff, 0xff, 0x7f, 0x17, 0x15, 0x12, 0xff, 0x03, 0x1c,
        0x1a, 0x19, 0x11, 0x13, 0x16, 0x0f, 1,    0,    0x14, 0xff,
    };
    memcpy(tp->t_termios.c_cc, ttydefchars, sizeof(ttydefchars));
}

std::uint8_t tty_getctrlchar(tty *tp, unsigned which)
{
    KASSERT(which < NCCS);
    return tp->t_termios.c_cc[which];
}

void tty_setctrlchar(tty *tp, unsigned which, std::uint8_t value)
{
    KASSERT(which < NCCS);
    tp->t_termios.c_cc[which] = value;
}

static constexpr int round_up_64(int number)
{
    return (number + 63) & ~63;
}

void ttsetwater(tty *tp)
{
    const int size = tp->t_qsize, speed = tp->t_termios.c_ospeed;

    // With a queue of 1024, 9600 baud gives min(480, 256) = 256 for the low mark and 256 + 960 =
    // 1216 for the high one. At 300 baud the lower bounds decide: 32 and 128.
    const int low = max(min(speed / 20, size / 4), size / 32);
    tp->t_lowat = low;
    tp->t_hiwat =
        round_up_64(max(min(low + speed / 10, round_up_64(size * 2)), round_up_64(size / 8)));
}

int ttspeedtab(int speed, const speedtab *table)
{
    for (; table->sp_speed != -1; table++)
        if (table->sp_speed == speed)
            return table->sp_code;
    return -1;
}

int tty_unit(dev_t dev)
{
    return int(minor(dev));
}

int tty_get_qsize(int *size, int wanted)
{
    if (wanted <= 0)
        return EINVAL;
    // Rounds down to a power of two: 3000 becomes 2048, and 1023 becomes 512, which is refused.
    // The check above also keeps zero from __builtin_clz(), whose result is undefined for it.
    const int power = 1 << (31 - __builtin_clz(wanted));
    if (power < 1024 || power > 65536)
        return EINVAL;
    *size = power;
    return 0;
}

bool tty_charge(queue_charge *charge, int bytes)
{
    constexpr unsigned MOST_OF_USER = 4 << 20; /* some 20 terminals with the longest queues */
    // The user is recorded in the charge, because whoever gives the memory back later may be
    // acting for somebody else.
    uidinfo *user = uid_acting(curlwp->l_cred);

    if (!uid_take(user, &uidinfo::ui_ttysize, bytes, MOST_OF_USER))
        return false;
    *charge = {user, bytes};
    return true;
}

void tty_uncharge(const queue_charge &charge)
{
    if (charge.user)
        uid_give(charge.user, &uidinfo::ui_ttysize, charge.bytes);
}

int tty_set_qsize(tty *tp, int size)
{
    queue_charge charge = {};
    clist raw = {}, canonical = {}, out = {};
    int error = 0;

    if (size > tty_qsize && !tty_charge(&charge, 3 * size))
        return ENOMEM;
    // Allocated before the spin lock is taken, so that only the exchange happens under it. If one
    // allocation fails, the cleanup below handles those that succeeded and the empty ones alike.
    if (!clalloc_now(&raw, size, 1) || !clalloc_now(&canonical, size, 1) ||
        !clalloc_now(&out, size, 0)) {
        error = ENOMEM;
    } else {
        mutex_spin_guard guard(tty_lock);
        // Only waiting output refuses the change; input still in the old queues goes away with
        // them.
        if (tp->t_outq.c_count != 0) {
            error = EBUSY;
        } else {
            std::swap(tp->t_rawq, raw);
            std::swap(tp->t_canq, canonical);
            std::swap(tp->t_outq, out);
            // After the swaps the locals hold the old queues and the old charge. The same cleanup
            // thus releases the old ones on success and the new ones on failure.
            std::swap(tp->t_charge, charge);
            tp->t_qsize = size;
            ttsetwater(tp);
        }
    }
    clfree(&raw);
    clfree(&canonical);
    clfree(&out);
    tty_uncharge(charge);
    return error;
}

int tty_try_xonxoff(tty *tp, unsigned char c)
{
    mutex_spin_guard guard(tty_lock);

    if (!(tp->t_termios.c_iflag & IXON))
        return EAGAIN;
    // Returning 0 means that the character was used up here, EAGAIN that it is ordinary input.
    // Stop is tested first, so it wins if both characters are the same, and the driver is not told
    // again when output is already stopped.
    if (is_cc(tp, VSTOP, c)) {
        if (!(tp->t_state & TS_TTSTOP)) {
            tp->t_state |= TS_TTSTOP;
            cdev_stop(tp, 0);
        }
        return 0;
    }
    if (is_cc(tp, VSTART, c)) {
        tp->t_state &= ~TS_TTSTOP;
        ttstart(tp);
        return 0;
    }
    return EAGAIN;
}
