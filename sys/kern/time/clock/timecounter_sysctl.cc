/* kern.timecounter: which counters there are, and which one is in use. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timecounter_list.h"
#include "lib/libkern/string.h"

static constexpr std::size_t MAX_TCNAMELEN = 64;
// Holds the leading blank and the final NUL too. The size estimate counts this much for each
// counter, and a text that does not fit ends the list.
static constexpr std::size_t CHOICE_SIZE = 112; /* one counter with its properties */

// Serves reads and writes through a copy of the name in use. A read, or a write of the name
// already in use, returns before any authorization; another name is authorized and then looked up
// in the list.
static int sysctl_timecounter_hardware(const sysctl_request *r, const sysctlnode *node)
{
    char name[MAX_TCNAMELEN];
    strlcpy(name, timecounter_used->tc_name, sizeof(name));

    int error = sysctl_lookup_in(r, node, name);
    if (error || !r->newp || strncmp(name, timecounter_used->tc_name, sizeof(name)) == 0)
        return error;
    // A request without an lwp, such as the one the test builds, has no credentials to check and
    // goes straight on.
    if (r->l)
        error = kauth_authorize_system(cred_of(r->l), KAUTH_SYSTEM_TIME,
                                       KAUTH_REQ_SYSTEM_TIME_TIMECOUNTERS, name);
    if (error)
        return error;

    // Held across search and selection, so that the counter found is still registered when
    // tc_select() takes it. Quality plays no part: a counter gone bad can be chosen by name.
    mutex_spin_guard guard(timecounter_lock);
    for (timecounter *tc = timecounters; tc; tc = tc->tc_next) {
        if (strcmp(name, tc->tc_name) == 0) {
            tc_select(tc);
            return 0;
        }
    }
    return EINVAL;
}

/* "name(q=100, f=100000000 Hz)", all of them, with blanks between. */
static int sysctl_timecounter_choice(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    if (r->namelen != 0)
        return EINVAL;

    mutex_spin_enter(&timecounter_lock);
    // Without a buffer only the size is asked for. The answer is an estimate from above: three
    // counters give 3 * 112 = 336.
    if (!r->oldp) {
        std::size_t needed = 0;
        for (const timecounter *tc = timecounters; tc; tc = tc->tc_next)
            needed += CHOICE_SIZE;
        mutex_spin_exit(&timecounter_lock);
        *r->oldlenp = needed;
        return 0;
    }

    int error = 0;
    std::size_t used = 0;
    unsigned mods = timecounter_mods;
    const timecounter *tc = timecounters;
    while (tc && !error) {
        char text[CHOICE_SIZE];
        const std::size_t length =
            snprintf(text, sizeof(text), "%s%s(q=%d, f=%lld Hz)", used > 0 ? " " : "", tc->tc_name,
                     tc->tc_quality, (long long)tc->tc_frequency);
        // A counter is listed whole or not at all, and a short buffer is no error. `used` leaves
        // out the NUL but the check includes it, so the subtraction cannot wrap.
        if (length >= sizeof(text) || *r->oldlenp - used < length + 1)
            break;

        // Copying out can fault and sleep, which a spin mutex forbids. Meanwhile `tc` may leave
        // the list, so it is not followed before `mods` has been compared.
        mutex_spin_exit(&timecounter_lock);
        error = sysctl_copyout(r->l, text, r->oldp + used, length + 1);
        mutex_spin_enter(&timecounter_lock);

        if (mods == timecounter_mods) {
            // Without the NUL, so that the next text overwrites it and the result stays one
            // string.
            used += length;
            tc = tc->tc_next;
        } else { /* the list is not the same any more */
            mods = timecounter_mods;
            used = 0;
            tc = timecounters;
        }
    }
    mutex_spin_exit(&timecounter_lock);
    *r->oldlenp = used;
    return error;
}

void sysctl_timecounter_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "choice",
         .type = CTLTYPE_STRING,
         .handler = sysctl_timecounter_choice},
        {.number = CTL_CREATE,
         .name = "hardware",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .size = MAX_TCNAMELEN,
         .handler = sysctl_timecounter_hardware},
        sysctl_switch(CTL_CREATE, "timestepwarnings", &timestepwarnings),
    };

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "timecounter"}, items);
}
