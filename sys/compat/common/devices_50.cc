/* Entropy sources, and devices for swap, as up to release 5.0. */
#include "compat/common/hooks.h"
#include "compat/common/records.h"
#include "dev/random/random.h"
#include "lib/libkern/string.h"
#include "uvm/swap/hooks.h"
#include "uvm/swap/syscalls.h"

enum : std::uint32_t {
    ORNDIOC_SRCBYNAME = 0xc03c5267,
    ORNDIOC_SRCSTATS = 0xc1c05266,
};

static int find_source(rnd_stats_by_name<rnd_user_source50> *old)
{
    rnd_stats_by_name<rnd_user_source> now = {};

    // The last byte stays zero from the initialiser, so the name ends even if the program filled
    // all of its own.
    memcpy(now.name, old->name, sizeof(now.name) - 1);
    const int error = entropy_ioctl(RNDIOC_SRCBYNAME, &now);
    // On failure the program's record stays as it was.
    if (error == 0)
        old->source = to_old<rnd_user_source50>(now.source);
    return error;
}

static int list_sources(rnd_stats<rnd_user_source50> *old)
{
    const std::uint32_t asked = old->count;
    rnd_stats<rnd_user_source> now = {.start = old->start, .count = asked};

    // Checked before the call, since the loop below writes as many records as were asked for, not
    // as many as came back. Those that the call did not fill are converted from the zeroed
    // request.
    if (asked > std::size(old->source))
        return EINVAL;
    if (int error = entropy_ioctl(RNDIOC_SRCSTATS, &now))
        return error;
    for (std::uint32_t i = 0; i < asked; i++)
        old->source[i] = to_old<rnd_user_source50>(now.source[i]);
    old->count = now.count;
    return 0;
}

int compat_50_rnd_ioctl(unsigned long command, void *data)
{
    switch (command) {
    case ORNDIOC_SRCBYNAME:
        return find_source(static_cast<rnd_stats_by_name<rnd_user_source50> *>(data));
    case ORNDIOC_SRCSTATS:
        return list_sources(static_cast<rnd_stats<rnd_user_source50> *>(data));
    default:
        return ENOTTY;
    }
}

int compat_uvm_swap_stats50(const sys_swapctl_args *uap, register_t *count)
{
    // uvm_swap_stats() gets both the conversion and the size of an old record, because the
    // program's array is laid out in old records.
    const auto convert = [](void *to, const swapent *from) {
        write_old_record(old_record<swapent50>::rules, from, to);
    };
    return uvm_swap_stats(uap->arg.as<char>(), uap->misc, convert, sizeof(swapent50), count);
}
