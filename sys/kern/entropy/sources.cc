/*
 * Sources of samples. How much entropy a value has, its source must say; a time counts as a sample
 * when it is not what the times before it foretell.
 */
#include "kern/entropy/pool_impl.h"

#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/sync/percpu.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "libc/hash/sha1.h"
#include "machine/cpu_counter.h"
#include "machine/ipl.h"

// Takes what drivers report and enters it into the pool, with the time as a second sample where
// the source's flags ask for it. Reports on a source meet in add_sample, which applies the flags
// and credits the source for what the pool took. Attached sources hang in the list of
// entropy_global. entropy_request walks it to ask callbacks for more, holding sourcelock but not
// the mutex during a callback, and a detach waits until that walk is over. rnd_seed feeds in a
// stored record through a source of its own.
constinit rndsource seed_rndsource = {};

/* A record that outlasts a restart, with the digest of all that stands before. */
struct rndsave_t {
    std::uint32_t entropy; /* in bits */
    std::uint8_t data[512];
    std::uint8_t digest[20];
};
// 4 + 512 + 20 bytes, without padding. rnd_seed refuses any other length, so a change here makes
// it refuse records stored in the old layout.
static_assert(sizeof(rndsave_t) == 536);

// Stops at the top instead of wrapping: 0xfffffff0 plus 0x20 gives 0xffffffff.
static void count_up(std::uint32_t &count, std::uint32_t by)
{
    if (__builtin_add_overflow(count, by, &count))
        count = ~std::uint32_t{0};
}

static std::uint64_t distance(std::uint64_t a, std::uint64_t b)
{
    return a > b ? a - b : b - a;
}

/* Does this time differ from the last, by something new, which changes in turn? */
static bool tells_something(time_estimator &before, std::uint32_t now)
{
    const std::uint64_t delta =
        before.last <= now ? now - before.last : ~std::uint64_t{0} - before.last + now;
    const std::uint64_t delta2 = distance(before.last_delta, delta);
    const std::uint64_t delta3 = distance(before.last_delta2, delta2);
    // The state moves on whatever the answer. From zeros, the times 100, 200, 310, 430 give true,
    // false, true, false: 200 repeats the step of 100, and 430 repeats the change of 10 between
    // steps.
    before = {now, delta, delta2};
    return delta != 0 && delta2 != 0 && delta3 != 0;
}

static bool enter_samples(const void *data, std::size_t length, std::uint32_t bits, bool count,
                          bool intr)
{
    // Only the interrupt path can fail; its answer decides whether the source gets credit.
    if (intr)
        return entropy_enter_intr(data, length, bits, count);
    entropy_enter(data, length, bits, count);
    return true;
}

/* In the source's own count, which is kept for each CPU once there are such counts. */
static void credit_source(rndsource *source, std::uint32_t bits, bool time)
{
    if (!source->state) {
        spl_guard spl(IPL_HIGH);
        count_up(source->cold_bits, bits);
        (time ? source->time_samples : source->value_samples)++;
        return;
    }
    auto *counts = static_cast<rndsource_cpu_stats *>(percpu_getref(source->state));
    count_up(counts->st_bits, bits);
    count_up(time ? counts->st_time_samples : counts->st_value_samples, 1);
    percpu_putref(source->state);
}

static bool counts_as_sample(rndsource *source, std::uint32_t now)
{
    // Comparing the masked flags with one value asks two things at once: COUNT_TIME is set and
    // ESTIMATE_OFF is not. Without per-CPU counts there is no estimator to ask.
    if ((source->flags & (RND_FLAG_COUNT_TIME | RND_FLAG_ESTIMATE_OFF)) != RND_FLAG_COUNT_TIME ||
        cold || !source->state)
        return false;
    auto *counts = static_cast<rndsource_cpu_stats *>(percpu_getref(source->state));
    const bool result = tells_something(counts->st_delta, now);
    percpu_putref(source->state);
    return result;
}

static void add_sample(rndsource *source, const void *data, std::uint32_t length,
                       std::uint32_t bits, bool intr)
{
    const std::uint32_t flags = source->flags;
    // Bits are rounded up to bytes: 33 bits need 5, so a 4-byte sample that claims them fails.
    KASSERTMSG((bits + 7) / 8 <= length, "%s: impossible entropy rate: %u bits in %u-byte string",
               source->name, bits, length);
    if (!entropy_collection || flags & RND_FLAG_COLLECT_OFF)
        return;
    // The sample still goes into the pool, but claims nothing.
    if (flags & RND_FLAG_ESTIMATE_OFF)
        bits = 0;
    if (flags & RND_FLAG_TAKE_VALUE && enter_samples(data, length, bits, false, intr))
        credit_source(source, bits, false);
    if (flags & RND_FLAG_TAKE_TIME) {
        const std::uint32_t now = cpu_counter32();
        // A time never claims bits. It can only count towards the number of samples, if the
        // estimator finds it new.
        if (enter_samples(&now, sizeof(now), 0, counts_as_sample(source, now), intr))
            credit_source(source, 0, true);
    }
}

void rnd_add_data(rndsource *source, const void *data, std::uint32_t length, std::uint32_t bits)
{
    if (source)
        return add_sample(source, data, length, bits, cpu_intr_p());
    entropy_enter(data, length, bits, false);
    std::uint32_t now = cpu_counter32();
    entropy_enter(&now, sizeof(now), 0, false);
    explicit_memset(&now, 0, sizeof(now));
}

void rnd_add_data_sync(rndsource *source, const void *data, std::uint32_t length,
                       std::uint32_t bits)
{
    rnd_add_data(source, data, length, bits);
}

void rnd_add_data_intr(rndsource *source, const void *data, std::uint32_t length,
                       std::uint32_t bits)
{
    // Takes the interrupt path wherever the caller is. The source must not be null here, unlike in
    // rnd_add_data, because add_sample reads its flags at once.
    add_sample(source, data, length, bits, true);
}

void rnd_add_uint32(rndsource *source, std::uint32_t value)
{
    rnd_add_data_intr(source, &value, sizeof(value), 0);
}

void _rnd_add_uint32(rndsource *source, std::uint32_t value)
{
    rnd_add_uint32(source, value);
}

void _rnd_add_uint64(rndsource *source, std::uint64_t value)
{
    rnd_add_data_intr(source, &value, sizeof(value), 0);
}

void rndsource_setcb(rndsource *source, void (*get)(std::size_t, void *), void *argument)
{
    source->get = get;
    source->get_arg = argument;
}

void rnd_count_samples(rndsource *source)
{
    // From here on credit_source leaves the cold counters as they are, so a source's total is
    // their sum with those of the CPUs.
    source->state = percpu_alloc(sizeof(rndsource_cpu_stats));
}

void rnd_attach_source(rndsource *source, const char *name, std::uint32_t type, std::uint32_t flags)
{
    entropy_state &e = entropy_global;
    std::uint32_t times[4] = {cpu_counter32()};
    KASSERT_TEXT(name[0] != '\0', "rndsource must have nonempty name");
    if (type == RND_TYPE_NETWORK)
        flags |= RND_FLAG_COLLECT_OFF; /* its events come from outside, from whoever wants */
    KASSERT(!(flags & RND_FLAG_HASCB) || source->get);
    memset(source->name, 0, sizeof(source->name));
    strlcpy(source->name, name, sizeof(source->name));
    source->time_samples = source->value_samples = 0;
    source->cold_bits = 0;
    source->type = type;
    source->flags = flags;
    source->state = nullptr;
    // All fields are set before the source enters the list, since a request may find it there and
    // call it as soon as the lock is free.
    if (e.initialized)
        rnd_count_samples(source);

    times[1] = cpu_counter32();
    if (cold) {
        mutex_is_held(entropy_global.lock); /* as good as: there is nobody else */
        e.source_list.push_front(source);
    } else {
        mutex_guard guard(entropy_global.lock);
        e.source_list.push_front(source);
    }
    times[2] = cpu_counter32();
    if (flags & RND_FLAG_HASCB)
        source->get(ENTROPY_BATCH, source->get_arg);
    times[3] = cpu_counter32();
    // How long the steps of attaching took is one sample of 16 bytes, which claims no bits but
    // counts.
    entropy_enter(times, sizeof(times), 0, true);
    explicit_memset(times, 0, sizeof(times));
}

void rnd_detach_source(rndsource *source)
{
    entropy_state &e = entropy_global;
    if (cold && !e.initialized) {
        mutex_is_held(entropy_global.lock); /* as good as: there is nobody else */
        e.source_list.remove(source);
        return;
    }
    {
        mutex_guard guard(entropy_global.lock);
        // entropy_request lets go of the mutex during a callback and afterwards follows the link
        // of that source. Removing it meanwhile would break the walk. The loop looks again after
        // each wakeup, as another request may have taken sourcelock first.
        while (e.sourcelock)
            cv_wait(&e.sourcelock_cv, &entropy_global.lock);
        e.source_list.remove(source);
    }
    percpu_free(source->state, sizeof(rndsource_cpu_stats));
}

int rnd_lock_sources(int flags)
{
    entropy_state &e = entropy_global;
    // Without WAIT a busy lock gives EWOULDBLOCK, even if INTR is set. A thread that has
    // sourcelock must not come back with WAIT: it would wait for itself.
    while (e.sourcelock) {
        if (!(flags & ENTROPY_EXTRACT_WAIT))
            return EWOULDBLOCK;
        KASSERT(mutex_owned(&entropy_global.lock)); /* a cold system does not wait */
        if (!(flags & ENTROPY_EXTRACT_INTR))
            cv_wait(&e.sourcelock_cv, &entropy_global.lock);
        else if (int error = cv_wait_sig(&e.sourcelock_cv, &entropy_global.lock))
            return error;
    }
    e.sourcelock = curlwp;
    return 0;
}

void rnd_unlock_sources()
{
    entropy_state &e = entropy_global;
    KASSERTMSG(e.sourcelock == curlwp, "lwp %p releasing lock held by %p",
               static_cast<void *>(curlwp), static_cast<void *>(e.sourcelock));
    e.sourcelock = nullptr;
    // A single wakeup could go to a detaching thread, which wakes nobody in turn, and a waiting
    // request would sleep on.
    if (!cold)
        cv_broadcast(&e.sourcelock_cv); /* who removes a source does not take it */
}

/* The sources are asked without the lock, which nobody has while the system is cold. */
int entropy_request(std::size_t bytes, int flags) UNCHECKED_LOCKS
{
    entropy_state &e = entropy_global;
    if (int error = rnd_lock_sources(flags))
        return error;
    e.requests.ev_count++;
    for (rndsource *source = e.source_list.first(); source; source = e.source_list.next(source)) {
        if ((source->flags & (RND_FLAG_HASCB | RND_FLAG_COLLECT_OFF)) != RND_FLAG_HASCB)
            continue;
        if (!cold)
            mutex_exit(&entropy_global.lock);
        // Each source is asked for at most 32 bytes, however many are wanted. Sources attached
        // meanwhile go to the front, so this walk does not reach them.
        source->get(min(bytes, ENTROPY_BATCH), source->get_arg);
        if (!cold)
            mutex_enter(&entropy_global.lock);
    }
    rnd_unlock_sources();
    return 0;
}

void attach_seed_rndsource()
{
    if (entropy_global.seed_attached)
        return;
    rnd_attach_source(&seed_rndsource, "seed", RND_TYPE_UNKNOWN, RND_FLAG_TAKE_VALUE);
    entropy_global.seed_attached = true;
}

void rnd_seed(void *seed, std::size_t length) HAS_IT_ALONE
{
    if (length != sizeof(rndsave_t)) {
        printf("entropy: invalid seed length: %zu, expected sizeof(rndsave_t) = %zu\n", length,
               sizeof(rndsave_t));
        return;
    }
    KASSERT(cold);
    auto *save = static_cast<rndsave_t *>(seed);
    sha1_context context;
    std::uint8_t digest[20];
    SHA1Init(&context);
    SHA1Update(&context, reinterpret_cast<const std::uint8_t *>(save), offsetof(rndsave_t, digest));
    SHA1Final(digest, &context);
    std::uint32_t bits = save->entropy;
    // A record with a wrong digest is still mixed in below, but for 0 bits.
    if (!consttime_memequal(digest, save->digest, sizeof(digest))) {
        printf("entropy: invalid seed checksum\n");
        bits = 0;
    }
    explicit_memset(&context, 0, sizeof(context));
    explicit_memset(digest, 0, sizeof(digest));
    /* Another machine may have written it. */
    constexpr std::uint32_t most = 8 * sizeof(save->data);
    // 256 bits written in the other byte order read as 65536, which is above 4096, and swapping
    // gives 256 again. No nonzero count up to 4096 stays in range when swapped, so the range alone
    // tells the order. What is still too large counts as 0, which also keeps the assertion in
    // add_sample true.
    if (bits > most)
        bits = __builtin_bswap32(bits);
    if (bits > most)
        bits = 0;

    attach_seed_rndsource();
    if (entropy_global.seed_claimed) {
        printf("entropy: double-seeded by bootloader\n");
        bits = 0;
    } else {
        printf("entropy: entering seed from bootloader with %u bits of entropy\n", bits);
    }
    // A record worth 0 bits does not use up the one claim, so a later good one can still count.
    entropy_global.seed_claimed |= bits > 0;
    rnd_add_data(&seed_rndsource, save->data, sizeof(save->data), bits);
    explicit_memset(save, 0, sizeof(*save));
}
