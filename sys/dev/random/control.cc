/* The pool as those see it who look after it, or wait for it. */
#include "dev/random/random.h"

#include "abi/errno.h"
#include "abi/rndio.h"
#include "io/descriptor/select.h"
#include "kern/auth/kauth.h"
#include "kern/entropy/pool_impl.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <utility>

/* Who waits for entropy. */
static constinit selinfo readers GUARDED_BY(entropy_global.lock) = {};

// Such waits may sleep, but a signal ends them with an error.
static constexpr int PATIENTLY = ENTROPY_EXTRACT_WAIT | ENTROPY_EXTRACT_INTR;

// Adds in 64 bits and stops at the largest 32-bit value: 4294967290 and 10 give 4294967295, where
// a 32-bit sum would wrap round to 4.
static std::uint32_t sum(std::uint64_t a, std::uint64_t b)
{
    return std::uint32_t(min(a + b, std::uint64_t{UINT32_MAX}));
}

/* The source cannot go while the list is locked. */
static void describe_rndsource(const rndsource *source, rnd_user_source_est *out)
{
    rndsource_cpu_stats all = {};
    // Each CPU keeps counts of its own; they are added up in a local record and joined with the
    // source's own counts below.
    percpu_foreach(
        source->state,
        [](void *copy, void *argument, cpu_info *) {
            const auto *one = static_cast<const rndsource_cpu_stats *>(copy);
            auto *total = static_cast<rndsource_cpu_stats *>(argument);
            total->st_bits = sum(total->st_bits, one->st_bits);
            total->st_time_samples = sum(total->st_time_samples, one->st_time_samples);
            total->st_value_samples = sum(total->st_value_samples, one->st_value_samples);
        },
        &all);
    *out = {};
    // Copies the whole field and not just up to the terminator, so the source's name must be at
    // least as long as the one in the record.
    memcpy(out->source.name, source->name, sizeof(out->source.name));
    out->source.total = sum(source->cold_bits, all.st_bits);
    out->source.type = source->type;
    out->source.flags = source->flags;
    out->time_samples = sum(source->time_samples, all.st_time_samples);
    out->value_samples = sum(source->value_samples, all.st_value_samples);
    out->value_total = out->source.total;
}

// The shorter record is part of the longer one, so that is filled and the rest dropped. Having the
// same name for both lets the templates below serve either kind.
static void describe_rndsource(const rndsource *source, rnd_user_source *out)
{
    rnd_user_source_est more;
    describe_rndsource(source, &more);
    *out = more.source;
}

template <class Record>
static int list_sources(rnd_stats<Record> *stats)
{
    entropy_state &e = entropy_global;
    if (stats->count == 0)
        return 0;
    // The count comes from the caller and bounds the writes into a fixed array.
    if (stats->count > std::size(stats->source))
        return EINVAL;
    mutex_guard guard(entropy_global.lock);
    if (int error = rnd_lock_sources(PATIENTLY))
        return error;
    rndsource *source = e.source_list.first();
    // A start beyond the end leaves no source, and the answer is then a count of 0 without an
    // error.
    for (std::uint32_t i = 0; i < stats->start && source; i++)
        source = e.source_list.next(source);
    std::uint32_t count = 0;
    // With five sources, a start of 3 and a count of 4, this describes the last two and hands back
    // a count of 2.
    for (; source && count < stats->count; source = e.source_list.next(source)) {
        // The entropy lock is given up while a source is described; the lock on the list keeps the
        // source and its neighbours in place. It is taken again before the list is followed
        // further.
        mutex_exit(&entropy_global.lock);
        describe_rndsource(source, &stats->source[count++]);
        mutex_enter(&entropy_global.lock);
    }
    stats->count = count;
    rnd_unlock_sources();
    return 0;
}

// Compares at most 16 characters, so a name that fills the field needs no terminator.
static bool has_name(const rndsource *source, const char (&name)[16])
{
    return strncmp(source->name, name, sizeof(name)) == 0;
}

template <class Record>
static int find_source(rnd_stats_by_name<Record> *stats)
{
    entropy_state &e = entropy_global;
    mutex_guard guard(entropy_global.lock);
    if (int error = rnd_lock_sources(PATIENTLY))
        return error;
    rndsource *source = e.source_list.first();
    // The first source of that name is the one found.
    while (source && !has_name(source, stats->name))
        source = e.source_list.next(source);
    if (source) {
        mutex_exit(&entropy_global.lock);
        describe_rndsource(source, &stats->source);
        mutex_enter(&entropy_global.lock);
    }
    rnd_unlock_sources();
    // The list is unlocked by now, so the pointer is only compared with null and not followed.
    return source ? 0 : ENOENT;
}

static int set_flags(rnd_user_ctl *ctl)
{
    constexpr std::uint32_t off = RND_FLAG_ESTIMATE_OFF | RND_FLAG_COLLECT_OFF;
    entropy_state &e = entropy_global;
    bool reset = false, request = false;
    // Only the two switches can be changed from outside; other bits in the mask are dropped.
    ctl->mask &= off;
    {
        mutex_guard guard(entropy_global.lock);
        for (rndsource &source : e.source_list) {
            // A type other than 0xff selects by type and the name is ignored. With 0xff the name
            // decides, and an empty name selects every source.
            if (ctl->type != 0xff ? source.type != ctl->type
                                  : ctl->name[0] != '\0' && !has_name(&source, ctl->name))
                continue;
            const std::uint32_t before = source.flags & off;
            // Masked bits take the caller's value and the others stay. With both in the mask and
            // only RND_FLAG_ESTIMATE_OFF in the flags, estimation goes off and collection comes
            // back on.
            source.flags = (source.flags & ~ctl->mask) | (ctl->flags & ctl->mask);
            const std::uint32_t after = source.flags & off;
            // Forgetting is due only when a source goes from no switch set to at least one. Any
            // change at all, also back to normal, asks for new entropy.
            reset |= before == 0 && after != 0;
            request |= before != after;
        }
    }
    /* What was counted came from sources that are not believed any more. */
    if (reset)
        entropy_forget();
    if (!request)
        return 0;
    mutex_guard guard(entropy_global.lock);
    // The flags are already changed here, so an interrupted wait returns an error without undoing
    // them.
    return entropy_request(ENTROPY_BATCH, PATIENTLY);
}

static int add_data(const rnd_user_add *add, bool credited)
{
    entropy_state &e = entropy_global;
    // With collection switched off the data is dropped, and the caller still hears success.
    if (!entropy_collection)
        return 0;
    if (add->len > sizeof(add->data))
        return EINVAL;
    std::uint32_t bits = 0;
    // Data that claims nothing, or is empty, does not use up the one claim.
    if (credited && add->entropy > 0 && add->len > 0) {
        /* One seed a boot is believed: the same one again would be worth nothing. */
        mutex_guard guard(entropy_global.lock);
        if (!e.seed_claimed) {
            // No more than eight bits a byte are believed, and no more than ENTROPY_BATCH bytes:
            // 16 bytes that claim 1000 bits count for 128, provided the batch is no smaller than
            // 16.
            bits = min(add->entropy, min(add->len, std::uint32_t{ENTROPY_BATCH}) * 8);
            e.seed_claimed = true;
        }
    }
    // The data goes in even when it counts for no bits.
    rnd_add_data(&seed_rndsource, add->data, add->len, bits);
    entropy_consolidate();
    return 0;
}

static void describe_pool(rnd_user_pool_stats *stats)
{
    mutex_guard guard(entropy_global.lock);
    // The pool keeps what is still missing, so what it has is the full amount less that.
    const std::uint32_t bits = MINENTROPYBITS - entropy_global.bitsneeded;
    const std::uint32_t samples = MINSAMPLES - entropy_global.samplesneeded;
    *stats = {};
    stats->poolsize = sizeof(entpool::s) / sizeof(std::uint32_t);
    stats->threshold = ENTROPY_BATCH;
    stats->maxentropy = MINENTROPYBITS;
    stats->curentropy = bits;
    // Samples beyond the believed bits: 200 samples and 64 bits give 136. Taking the smaller of
    // the two first keeps the unsigned difference from wrapping when there are more bits than
    // samples.
    stats->generated = samples - min(samples, bits);
}

static int authorize_entropy(kauth_device_action action)
{
    return kauth_authorize_device(curlwp->l_cred, action);
}

static int answer_query(unsigned long command, void *data)
{
    switch (command) {
    case RNDIOC_ENTCOUNT: {
        mutex_guard guard(entropy_global.lock);
        *static_cast<std::uint32_t *>(data) = MINENTROPYBITS - entropy_global.bitsneeded;
        return 0;
    }
    case RNDIOC_POOLSTATS:
        describe_pool(static_cast<rnd_user_pool_stats *>(data));
        return 0;
    case RNDIOC_SRCSTATS:
        return list_sources(static_cast<rnd_stats<rnd_user_source> *>(data));
    case RNDIOC_ESTSTATS:
        return list_sources(static_cast<rnd_stats<rnd_user_source_est> *>(data));
    case RNDIOC_SRCBYNAME:
        return find_source(static_cast<rnd_stats_by_name<rnd_user_source> *>(data));
    // This is RNDIOC_ESTBYNAME: entropy_ioctl() lets only the six queries through. A new query
    // needs a case of its own, or it would be taken for this one.
    default:
        return find_source(static_cast<rnd_stats_by_name<rnd_user_source_est> *>(data));
    }
}

constinit decltype(rnd_ioctl_50_hook) rnd_ioctl_50_hook = {};

// Asking, controlling and adding each need a permission of their own, checked before the data is
// looked at. Commands not known here go on to the hook.
int entropy_ioctl(unsigned long command, void *data)
{
    switch (command) {
    case RNDIOC_ENTCOUNT:
    case RNDIOC_POOLSTATS:
    case RNDIOC_SRCSTATS:
    case RNDIOC_ESTSTATS:
    case RNDIOC_SRCBYNAME:
    case RNDIOC_ESTBYNAME:
        if (int error = authorize_entropy(KAUTH_DEVICE_ENTROPY_QUERY))
            return error;
        return answer_query(command, data);
    case RNDIOC_SETFLAGS:
        if (int error = authorize_entropy(KAUTH_DEVICE_ENTROPY_CONTROL))
            return error;
        return set_flags(static_cast<rnd_user_ctl *>(data));
    case RNDIOC_ADDDATA:
        if (int error = authorize_entropy(KAUTH_DEVICE_ENTROPY_ADD))
            return error;
        // Lacking this second permission is no error: the data is still added, but counts for
        // nothing.
        return add_data(static_cast<const rnd_user_add *>(data),
                        authorize_entropy(KAUTH_DEVICE_ENTROPY_ADD_CREDIT) == 0);
    default:
        return rnd_ioctl_50_hook.call(ENOTTY, command, data);
    }
}

/* If not, the pool's thread sees to it. */
static bool can_be_read() REQUIRES(entropy_global.lock)
{
    if (!pool_is_empty())
        return true;
    // Only the first to find the pool empty wakes the thread; later ones see the mark already set.
    if (!std::exchange(entropy_global.polled, true))
        cv_broadcast(&entropy_global.notify_cv);
    return false;
}

int entropy_poll(int events)
{
    // Writing is always possible, so it is reported whatever state the pool is in.
    int ready = events & (POLLOUT | POLLWRNORM);
    const int reads = events & (POLLIN | POLLRDNORM);
    if (reads == 0)
        return ready;
    // A quick answer without the lock, given only when reading does not deplete the pool.
    // Otherwise the question is decided under the lock.
    if (!pool_is_empty() && !entropy_depletion)
        return ready | reads;
    mutex_guard guard(entropy_global.lock);
    if (can_be_read())
        return ready | reads;
    // Still under the lock under which the pool was found empty, so nothing guarded by it can
    // change between the look and the entry.
    selrecord(curlwp, &readers);
    return ready;
}

static int filt_entropy_read(knote *kn, long hint)
{
    const filter_guard guard(entropy_global.lock, hint);
    const bool ready = can_be_read();
    // With depletion a reader is promised one batch; without it there is no real limit, so the
    // largest value stands for that.
    if (ready)
        kn->kn_kevent.data = entropy_depletion ? std::int64_t{ENTROPY_BATCH} : INT32_MAX;
    return ready;
}

static constinit const filterops entropy_read_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach =
        [](knote *kn) {
            mutex_guard guard(entropy_global.lock);
            selremove_knote(&readers, kn);
        },
    .f_event = filt_entropy_read,
};

int entropy_kqfilter(knote *kn)
{
    switch (kn->kn_kevent.filter) {
    case EVFILT_READ: {
        kn->kn_fop = &entropy_read_filtops;
        mutex_guard guard(entropy_global.lock);
        return selrecord_knote(&readers, kn);
    }
    case EVFILT_WRITE:
        // Writers are always ready, so nothing is entered in the list of readers.
        kn->kn_fop = &seltrue_filtops;
        return 0;
    default:
        return EINVAL;
    }
}

/* Nodes that do something when they are set. */
template <void (*Act)()>
static int act_when_set(const sysctl_request *r, const sysctlnode *node)
{
    // Reading such a node gives 0, as nothing is stored.
    int value = 0;
    if (int error = sysctl_lookup_in(r, node, value))
        return error;
    // Writing 0 does nothing, and neither does merely reading the node.
    if (r->newp && value != 0)
        Act();
    return 0;
}

static void gather_entropy()
{
    mutex_guard guard(entropy_global.lock);
    // The result is dropped, since an action returns nothing: whoever sets the node is not told of
    // an interrupted wait.
    entropy_request(ENTROPY_BATCH, PATIENTLY);
}

static sysctl_item action(const char *name, sysctl_handler *handler)
{
    return sysctl_setting(CTL_CREATE, name, nullptr, handler);
}

static sysctl_item entropy_switch(const char *name, bool *value)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_BOOL,
            .flags = CTLFLAG_READWRITE,
            .data = value};
}

// The cast only takes off volatile, which the data pointer of a node does not carry. Without
// CTLFLAG_READWRITE the number can be looked at but not set.
static sysctl_item private_number(const char *name, volatile std::uint32_t *number)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_PRIVATE,
            .data = const_cast<std::uint32_t *>(number)};
}

static void create_settings()
{
    entropy_state &e = entropy_global;
    // The nodes point straight at the live variables, so a read shows the present value and
    // setting a switch takes effect without a handler.
    const sysctl_item items[] = {
        entropy_switch("collection", &entropy_collection),
        entropy_switch("depletion", &entropy_depletion),
        action("consolidate", act_when_set<entropy_consolidate>),
        action("gather", act_when_set<gather_entropy>),
        private_number("needed", &e.bitsneeded),
        private_number("pending", &e.bitspending),
        private_number("samplesneeded", &e.samplesneeded),
        private_number("samplespending", &e.samplespending),
        private_number("epoch", &e.epoch),
    };
    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "entropy"}, items);
}

void entropy_control_init()
{
    // Comes before the callback is set, because that uses the list as soon as somebody calls it.
    selinit(&readers);
    entropy_tell_readers = [] { selnotify(&readers, POLLIN | POLLRDNORM, NOTE_SUBMIT); };
    create_settings();
}
