/*
 * Gathers unpredictable samples and turns them into seeds. Once the system is no longer cold,
 * samples go into a pool of their CPU, which also counts pending bits and samples;
 * entropy_account_cpu() moves these counts to the global state and, when they suffice, asks a
 * housekeeping thread to draw from the CPU pools into the global one. entropy_notify() then moves
 * the epoch on, so that generators reseed, and wakes those who wait in entropy_extract(). Code
 * that needs both the global lock and a CPU's pool takes the lock first. While cold, samples go
 * straight to the global pool without a lock.
 */
#include "kern/entropy/pool_impl.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/sync/percpu.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/cpu_counter.h"
#include "machine/ipl.h"

constinit entropy_state entropy_global = {};
constinit bool entropy_collection = true;
// When true, each successful extraction raises what is needed again, and new epochs come at most
// once a minute.
constinit bool entropy_depletion = false;
constinit decltype(entropy_tell_readers) entropy_tell_readers = nullptr;

namespace
{

struct entropy_counters {
    evcnt softint, intrdrop, intrtrunc;
};

/* Storage of CPUs may move: what must not be copied stands elsewhere. */
struct entropy_cpu {
    entropy_counters *ec_counters;
    entpool *ec_entpool;
    std::uint32_t ec_bitspending;
    std::uint32_t ec_samplespending;
    // Set while the pool is being changed. Only code on the same CPU looks at it, so a plain flag
    // will do.
    volatile bool ec_locked;
};

/* This CPU's pool, out of reach for others: an interrupt that wants it drops its sample. */
class cpu_pool
{
public:
    cpu_pool();
    ~cpu_pool();
    cpu_pool(const cpu_pool &) = delete;
    cpu_pool &operator=(const cpu_pool &) = delete;

    entropy_cpu *operator->() const { return ec_; }

private:
    entropy_cpu *ec_;
    int saved_;
};

} // namespace

static constinit percpu *entropy_percpu = nullptr;
static constinit void *entropy_sih = nullptr;

static constinit evcnt notify_evcnt = {}, deplete_evcnt = {}, extract_fail_evcnt = {},
                       consolidate_evcnt = {}, partial_evcnt = {}, immediate_evcnt = {},
                       discretionary_evcnt = {};

// IPL_SOFTSERIAL holds off soft interrupts; hardware interrupts still come in and find ec_locked
// set. The reference is taken first, as the level must be raised on the CPU whose pool this is.
// Two of these must not be nested.
cpu_pool::cpu_pool()
    : ec_(static_cast<entropy_cpu *>(percpu_getref(entropy_percpu))), saved_(splsoftserial())
{
    KASSERT(!ec_->ec_locked);
    ec_->ec_locked = true;
}

cpu_pool::~cpu_pool()
{
    ec_->ec_locked = false;
    splx(saved_);
    percpu_putref(entropy_percpu);
}

std::uint32_t entropy_epoch()
{
    return entropy_global.epoch;
}

bool entropy_ready()
{
    return entropy_global.bitsneeded == 0;
}

static void announce_entropy()
{
    static constinit bool said_ready = false, said_best_effort = false;
    if (entropy_global.bitsneeded == 0 && !said_ready) {
        printf("entropy: ready\n");
        said_ready = true;
    } else if (entropy_global.samplesneeded == 0 && !said_best_effort && !said_ready) {
        printf("entropy: best effort\n");
        said_best_effort = true;
    }
}

// The caller holds the global lock or, while cold, is alone.
void entropy_notify()
{
    static constinit timeval last = {};
    static constexpr timeval interval = {60, 0};
    entropy_state &e = entropy_global;
    announce_entropy();
    // The epoch is set neither to 0, which generators take for "no seed yet", nor to NO_EPOCH:
    // from NO_EPOCH - 1, and from NO_EPOCH itself, the next is 1.
    if (!entropy_depletion || ratecheck(&last, &interval))
        e.epoch = e.epoch >= NO_EPOCH - 1 ? 1 : e.epoch + 1;
    e.polled = false;
    if (!cold) {
        cv_broadcast(&e.notify_cv);
        if (entropy_tell_readers)
            entropy_tell_readers();
    }
    notify_evcnt.ev_count++;
}

/* While there is one thread and nothing else. Samples are not counted: nothing varies yet. */
static void entropy_enter_early(const void *data, std::size_t length,
                                std::uint32_t bits) HAS_IT_ALONE
{
    entropy_state &e = entropy_global;
    spl_guard spl(IPL_HIGH);
    entpool_enter(&e.pool, data, length);
    // Worked out before bitsneeded changes. With 20 bits still needed, an entry of 30 completes
    // the pool and notifies; with 100 needed it only lowers that to 70. Once nothing is needed,
    // only an entry worth MINENTROPYBITS by itself gives a new epoch.
    const bool full = (e.bitsneeded > 0 && e.bitsneeded <= bits) || bits >= MINENTROPYBITS;
    e.bitsneeded = e.bitsneeded - min(std::uint32_t{e.bitsneeded}, bits);
    if (full) {
        entropy_notify();
        immediate_evcnt.ev_count++;
    }
}

/* What a CPU has gathered gets into the pool that all take from. */
static void take_over_samples(const entropy_cpu *ec) REQUIRES(entropy_global.lock)
{
    std::uint8_t batch[ENTROPY_BATCH];
    entpool_extract(ec->ec_entpool, batch, sizeof(batch));
    entpool_enter(&entropy_global.pool, batch, sizeof(batch));
    explicit_memset(batch, 0, sizeof(batch));
}

/* The counts move on from a CPU; and when it alone has enough, so does what is in its pool. */
static void entropy_account_cpu()
{
    entropy_state &e = entropy_global;
    const std::uint32_t uptime = std::uint32_t(time_uptime);
    // Checked before the lock is taken: with nothing needed, one consolidation a minute is enough.
    // The unsigned difference stays right when the uptime wraps.
    if (e.bitsneeded == 0 && !entropy_depletion && uptime - e.last_consolidation <= 60)
        return;
    mutex_guard guard(entropy_global.lock);
    bool full = false;
    {
        cpu_pool ec;
        if (ec->ec_bitspending == 0 && ec->ec_samplespending == 0)
            return;
        if (e.bitsneeded > 0 && e.bitsneeded <= ec->ec_bitspending) {
            take_over_samples(ec.operator->());
            ec->ec_bitspending = ec->ec_samplespending = 0;
            full = true;
        } else {
            // Only counts move here; the samples stay in the CPU's pool until a consolidation.
            // With room for 50 bits in the global count and 80 pending, 50 move and 30 stay.
            const std::uint32_t bits = min(ec->ec_bitspending, MINENTROPYBITS - e.bitspending);
            const std::uint32_t samples = min(ec->ec_samplespending, MINSAMPLES - e.samplespending);
            e.bitspending += bits;
            ec->ec_bitspending -= bits;
            e.samplespending += samples;
            ec->ec_samplespending -= samples;
        }
    }
    if (full) {
        e.bitsneeded = 0;
        e.samplesneeded = 0;
        entropy_notify();
        immediate_evcnt.ev_count++;
        return;
    }
    // Either count suffices to go on. With no bits needed the first comparison is false, so a
    // discretionary consolidation passes as well.
    if (e.bitspending < e.bitsneeded && e.samplespending < e.samplesneeded) {
        partial_evcnt.ev_count++;
        return;
    }
    e.consolidate = true;
    // Before the first epoch the thread is woken at once; later it finds the flag when its wait, a
    // minute at most, runs out.
    if (e.epoch == NO_EPOCH)
        cv_broadcast(&e.notify_cv);
    if (e.bitsneeded == 0)
        discretionary_evcnt.ev_count++;
}

static void add_pending(entropy_cpu &ec, std::uint32_t bits, bool count)
{
    // Stops at the limit, so the subtraction cannot underflow: with room for 10 bits, an entry of
    // 32 adds 10.
    ec.ec_bitspending += min(MINENTROPYBITS - ec.ec_bitspending, bits);
    if (count && ec.ec_samplespending < MINSAMPLES)
        ec.ec_samplespending++;
}

void entropy_enter(const void *data, std::size_t length, std::uint32_t bits, bool count)
{
    KASSERT_TEXT(!cpu_intr_p(), "use entropy_enter_intr from interrupt context");
    KASSERT((bits + 7) / 8 <= length);
    if (cold)
        return entropy_enter_early(data, length, bits);
    bool enough;
    {
        cpu_pool ec;
        entpool_enter(ec->ec_entpool, data, length);
        add_pending(*ec.operator->(), bits, count);
        // Any bits are worth reporting; samples without bits stay off the global lock until
        // MINSAMPLES have come together.
        enough = ec->ec_bitspending > 0 || ec->ec_samplespending == MINSAMPLES;
    }
    // The pool is given back first, since entropy_account_cpu() takes it again after the global
    // lock. Should the thread have moved to another CPU, that one's counts are looked at.
    if (enough)
        entropy_account_cpu();
}

/* False: the sample was not used, or not all of it. */
bool entropy_enter_intr(const void *data, std::size_t length, std::uint32_t bits, bool count)
{
    KASSERT((bits + 7) / 8 <= length);
    if (cold || !entropy_percpu) {
        entropy_enter_early(data, length, bits);
        return true;
    }
    spl_guard spl(IPL_SOFTSERIAL);
    auto *ec = static_cast<entropy_cpu *>(percpu_getref(entropy_percpu));
    bool used = false;
    // Whoever holds the pool was interrupted on this very CPU; waiting would never end, so the
    // sample is dropped and counted.
    if (ec->ec_locked) {
        ec->ec_counters->intrdrop.ev_count++;
    } else {
        ec->ec_locked = true;
        // An interrupt only lays the sample down and leaves the stirring to the soft interrupt.
        // When not all of it fits, that is scheduled to make room, and the bits of this sample are
        // not counted.
        used = entpool_enter_nostir(ec->ec_entpool, data, length);
        if (!used) {
            softint_schedule(entropy_sih);
            ec->ec_counters->intrtrunc.ev_count++;
        } else {
            add_pending(*ec, bits, count);
            if ((entropy_global.bitsneeded > 0 || entropy_depletion) && (bits > 0 || count))
                softint_schedule(entropy_sih);
        }
        ec->ec_locked = false;
    }
    percpu_putref(entropy_percpu);
    return used;
}

/* What interrupts have left on the surface is mixed in. */
static void entropy_softintr(void *)
{
    bool enough;
    {
        cpu_pool ec;
        ec->ec_counters->softint.ev_count++;
        entpool_stir(ec->ec_entpool);
        enough = ec->ec_bitspending > 0 || ec->ec_samplespending == MINSAMPLES;
    }
    if (enough)
        entropy_account_cpu();
}

/* On each CPU: a part of its pool, and how long all this took, into a pool that gathers them. */
static void entropy_consolidate_xc(void *gathering, void *)
{
    auto *pool = static_cast<entpool *>(gathering);
    std::uint8_t batch[ENTROPY_BATCH];
    // One entry for the CPU's index and six for the counter, exactly filled below; the waits for
    // the CPU's pool and for the lock can make them vary.
    std::uint32_t times[7];
    unsigned i = 0;
    times[i++] = curcpu()->ci_data.cpu_index;
    times[i++] = cpu_counter32();
    {
        cpu_pool ec;
        times[i++] = cpu_counter32();
        entpool_extract(ec->ec_entpool, batch, sizeof(batch));
        ec->ec_bitspending = ec->ec_samplespending = 0;
        times[i++] = cpu_counter32();
    }
    times[i++] = cpu_counter32();
    // Taken only after the CPU's pool is given back, which keeps the lock order. It also guards
    // the gathering pool, as several CPUs may run this at the same time.
    mutex_guard guard(entropy_global.lock);
    times[i++] = cpu_counter32();
    entpool_enter(pool, batch, sizeof(batch));
    explicit_memset(batch, 0, sizeof(batch));
    times[i++] = cpu_counter32();
    entpool_enter(pool, times, sizeof(times));
}

static void entropy_do_consolidate()
{
    static constinit timeval last_warning = {};
    static constexpr timeval interval = {60, 0};
    entropy_state &e = entropy_global;
    entpool pool = {};
    std::uint8_t batch[ENTROPY_BATCH];
    // `pool` is on this stack, so all CPUs must be done with it before the function goes on. The
    // lock is not held yet, as each of them takes it.
    xc_wait(xc_broadcast(0, entropy_consolidate_xc, &pool, nullptr));

    mutex_guard guard(entropy_global.lock);
    consolidate_evcnt.ev_count++;
    e.last_consolidation = std::uint32_t(time_uptime);
    entpool_extract(&pool, batch, sizeof(batch));
    entpool_enter(&e.pool, batch, sizeof(batch));
    explicit_memset(batch, 0, sizeof(batch));
    explicit_memset(&pool, 0, sizeof(pool));

    // Pending bits pay for needed ones: 100 needed and 130 pending leave 0 and 30.
    const std::uint32_t bits = min(std::uint32_t{e.bitsneeded}, e.bitspending);
    e.bitsneeded = e.bitsneeded - bits;
    e.bitspending -= bits;
    if (e.bitsneeded > 0 && bits > 0 && boothowto & HOWTO_DEBUG &&
        ratecheck(&last_warning, &interval))
        printf("WARNING: consolidating less than full entropy\n");
    const std::uint32_t samples = min(std::uint32_t{e.samplesneeded}, e.samplespending);
    e.samplesneeded = e.samplesneeded - samples;
    e.samplespending -= samples;
    entropy_notify();
}

static bool much_is_pending()
{
    struct sums {
        std::uint32_t bits, samples;
    } sum = {};
    // The counts are read without the global lock, which will do to decide when to consolidate.
    // The sums stop at their limits, so equality is enough below.
    percpu_foreach(
        entropy_percpu,
        [](void *copy, void *argument, cpu_info *) {
            const auto *ec = static_cast<const entropy_cpu *>(copy);
            auto *total = static_cast<sums *>(argument);
            total->bits = min(total->bits + ec->ec_bitspending, MINENTROPYBITS);
            total->samples = min(total->samples + ec->ec_samplespending, MINSAMPLES);
        },
        &sum);
    return sum.bits == MINENTROPYBITS || sum.samples == MINSAMPLES;
}

[[noreturn]] static void entropy_thread(void *)
{
    entropy_state &e = entropy_global;
    for (;;) {
        bool wanted = much_is_pending();
        if (!wanted) {
            mutex_guard guard(entropy_global.lock);
            // Looked at under the lock, so a request made just before is not slept over. With
            // e.polled set the wait is one second instead of a minute.
            if (!e.consolidate)
                cv_timedwait(&e.notify_cv, &entropy_global.lock, e.polled ? hz : 60 * hz);
            if (e.polled && pool_is_empty()) /* each second, as those do who read */
                entropy_request(ENTROPY_BATCH, ENTROPY_EXTRACT_WAIT);
            wanted = e.consolidate;
            // Cleared before the work starts: a request that comes during it brings another round.
            e.consolidate = false;
        }
        if (wanted) {
            entropy_do_consolidate();
            kpause("entropy", false, hz, nullptr);
        }
    }
}

void entropy_consolidate()
{
    entropy_state &e = entropy_global;
    mutex_guard guard(entropy_global.lock);
    const std::uint64_t before = consolidate_evcnt.ev_count;
    e.consolidate = true;
    cv_broadcast(&e.notify_cv);
    // Any consolidation counted after this point will do, even one already under way. A signal
    // ends the wait too, and the caller is not told which it was.
    while (consolidate_evcnt.ev_count == before)
        if (cv_wait_sig(&e.notify_cv, &entropy_global.lock))
            break;
}

void entropy_forget()
{
    // The CPUs come first: an old count could otherwise move to the global state after that was
    // reset. What is in the pools stays, with the time mixed in; only the credit for it is lost.
    xc_wait(xc_broadcast(
        0,
        [](void *, void *) {
            const std::uint32_t now = cpu_counter32();
            cpu_pool ec;
            ec->ec_bitspending = ec->ec_samplespending = 0;
            entpool_enter(ec->ec_entpool, &now, sizeof(now));
        },
        nullptr, nullptr));
    entropy_state &e = entropy_global;
    mutex_guard guard(entropy_global.lock);
    e.bitspending = e.samplespending = 0;
    e.bitsneeded = MINENTROPYBITS;
    e.samplesneeded = MINSAMPLES;
    e.consolidate = false;
}

/* Until the pool will do. */
static int wait_for_entropy(std::size_t length, int flags) LETS_GO(entropy_global.lock)
{
    entropy_state &e = entropy_global;
    static constinit message_limit waiters = {};
    bool told = false;
    while (pool_is_empty()) {
        // May bring in entropy by itself, hence the second look at the pool before any wait.
        if (int error = entropy_request(length, flags))
            return error;
        if (!pool_is_empty())
            break;
        if (!(flags & ENTROPY_EXTRACT_WAIT))
            return EWOULDBLOCK;
        if (!told && waiters.allows())
            printf("entropy: pid %d (%s) waiting for entropy(7)\n", curproc()->p_pid,
                   curproc()->p_comm);
        told = true;
        KASSERT(mutex_owned(&entropy_global.lock)); /* a cold system does not wait */
        if (!(flags & ENTROPY_EXTRACT_INTR)) {
            // One second at most, then the sources are asked again. In the other branch
            // EWOULDBLOCK is that timeout and the loop goes on; any other error ends the call.
            cv_timedwait(&e.notify_cv, &entropy_global.lock, hz);
        } else if (int error = cv_timedwait_sig(&e.notify_cv, &entropy_global.lock, hz);
                   error && error != EWOULDBLOCK) {
            return error;
        }
    }
    return 0;
}

static int extract_entropy(void *buffer, std::size_t length, int flags) LETS_GO(entropy_global.lock)
{
    static constinit timeval last_warning = {};
    static constexpr timeval interval = {60, 0};
    entropy_state &e = entropy_global;
    int error = 0;
    // Enough samples but not enough bits: the output is given without waiting, and the request for
    // more may fail.
    if (e.bitsneeded > 0 && e.samplesneeded == 0)
        entropy_request(ENTROPY_BATCH, flags);
    else
        error = wait_for_entropy(length, flags);
    if (error) {
        // Without ENTROPY_EXTRACT_NOFILL the buffer is filled even so, and the caller gets the
        // error along with the output.
        if (flags & ENTROPY_EXTRACT_NOFILL)
            return error;
        extract_fail_evcnt.ev_count++;
    }
    if (pool_is_empty()) {
        /* Whoever sees the output could try all that went in: what there was counts no more. */
        if (e.epoch == NO_EPOCH && ratecheck(&last_warning, &interval))
            printf("WARNING: system needs entropy for security; see entropy(7)\n");
        e.bitsneeded = MINENTROPYBITS;
        e.samplesneeded = MINSAMPLES;
        /* But it makes a difference: the first output would be the same at each start. */
        if (!cold) {
            cpu_pool ec;
            take_over_samples(ec.operator->());
        }
    }
    entpool_extract(&e.pool, buffer, length);
    if (entropy_depletion && error == 0) {
        // 16 bytes cost 128 bits, and a long request no more than one batch does. Both needs go up
        // by the cost, as far as their limits.
        const std::uint32_t cost = std::uint32_t(min(length, ENTROPY_BATCH)) * 8;
        e.bitsneeded = e.bitsneeded + min(MINENTROPYBITS - e.bitsneeded, cost);
        e.samplesneeded = e.samplesneeded + min(MINSAMPLES - e.samplesneeded, cost);
        deplete_evcnt.ev_count++;
    }
    return error;
}

int entropy_extract(void *buffer, std::size_t length, int flags)
{
    KASSERT(!cpu_intr_p());
    KASSERT(!cold || !(flags & ENTROPY_EXTRACT_WAIT));
    if (cold) {
        // While cold, interrupts enter samples straight into the global pool, so they are held off
        // here in place of the lock.
        spl_guard spl(IPL_HIGH);
        mutex_is_held(entropy_global.lock); /* as good as: there is nobody else */
        return extract_entropy(buffer, length, flags);
    }
    mutex_guard guard(entropy_global.lock);
    return extract_entropy(buffer, length, flags);
}

static void entropy_init_cpu(void *copy, void *, cpu_info *ci)
{
    auto *ec = static_cast<entropy_cpu *>(copy);
    const char *name = ci->ci_data.cpu_name[0] ? ci->ci_data.cpu_name : "cpu0";
    ec->ec_counters = kmem_new<entropy_counters>();
    ec->ec_entpool = kmem_new<entpool>();
    auto attach = [name](evcnt &counter, const char *what) {
        evcnt_attach_dynamic(&counter, EVCNT_TYPE_MISC, nullptr, name, what);
    };
    attach(ec->ec_counters->softint, "entropy softint");
    attach(ec->ec_counters->intrdrop, "entropy intrdrop");
    attach(ec->ec_counters->intrtrunc, "entropy intrtrunc");
}

static void count_events()
{
    static constexpr struct {
        evcnt *counter;
        const char *name;
    } events[] = {
        {&notify_evcnt, "notify"},
        {&deplete_evcnt, "deplete"},
        {&entropy_global.requests, "request"},
        {&extract_fail_evcnt, "extract fail"},
        {&consolidate_evcnt, "consolidate"},
        {&partial_evcnt, "partial"},
        {&immediate_evcnt, "immediate"},
        {&discretionary_evcnt, "discretionary"},
    };
    for (const auto &[counter, name] : events)
        evcnt_attach_dynamic_nozero(counter, EVCNT_TYPE_MISC, nullptr, "entropy", name);
}

void rnd_init() HAS_IT_ALONE
{
    entropy_state &e = entropy_global;
    std::uint32_t times[2] = {cpu_counter32()};
    KASSERT(cold);
    if (entpool_selftest())
        panic("entropy pool crypto self-test failed");
    count_events();
    mutex_init(&entropy_global.lock, MUTEX_DEFAULT, IPL_SOFTSERIAL);
    cv_init(&e.notify_cv, "entropy");
    cv_init(&e.sourcelock_cv, "entsrclock");
    attach_seed_rndsource();
    if (!e.seed_claimed)
        aprint_debug("entropy: no seed from bootloader\n");
    for (rndsource &source : e.source_list)
        rnd_count_samples(&source);
    entropy_percpu = percpu_create(sizeof(entropy_cpu), entropy_init_cpu, nullptr, nullptr);
    e.initialized = true;
    times[1] = cpu_counter32();
    // Entered with 0 bits: the time that the setup took may vary, but it earns no credit.
    entropy_enter(times, sizeof(times), 0, false);
    explicit_memset(times, 0, sizeof(times));
}

void rnd_init_softint() HAS_IT_ALONE
{
    KASSERT(cold);
    // Must exist before the system stops being cold: from then on entropy_enter_intr() uses the
    // CPU pools and schedules it.
    entropy_sih = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, entropy_softintr, nullptr);
    if (!entropy_sih)
        panic("unable to establish entropy softint");
    if (int error =
            kthread_create({.function = entropy_thread, .flags = KTHREAD_MPSAFE | KTHREAD_TS},
                           nullptr, "entbutler"))
        panic("unable to create entropy housekeeping thread: %d", error);
    [[maybe_unused]] const int error = entropy_request(ENTROPY_BATCH, ENTROPY_EXTRACT_WAIT);
    KASSERT(error == 0);
}
