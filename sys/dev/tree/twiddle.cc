/*
 * Turns a little sign of life on the console during a silent boot. While the system is cold,
 * config_twiddle() moves it; later the callout does, which schedules itself again.
 * config_twiddle_setup() must run before config_twiddle_init().
 */
#include "dev/tree/twiddle.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/startup.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"

static constinit callout config_twiddle_ch = {};
static constinit bool config_do_twiddle = false;

void config_twiddle_setup()
{
    callout_init(&config_twiddle_ch, CALLOUT_MPSAFE);
}

void config_twiddle_init()
{
    // Verbose wins over silent if both are set.
    config_do_twiddle = (boothowto & (HOWTO_SILENT | HOWTO_VERBOSE)) == HOWTO_SILENT;
    callout_setfunc(&config_twiddle_ch, config_twiddle_fn, nullptr);
}

void config_twiddle()
{
    if (config_do_twiddle && cold)
        twiddle();
}

bool config_twiddles()
{
    return config_do_twiddle && cold;
}

void config_twiddle_fn(void *)
{
    mutex_guard guard(config_misc_lock);
    // Looked at under the lock, so a callout that is still due after config_twiddle_end() prints
    // nothing and does not come back.
    if (config_do_twiddle) {
        twiddle();
        callout_schedule(&config_twiddle_ch, mstohz(100));
    }
}

void config_twiddle_end()
{
    if ((boothowto & (HOWTO_QUIET | HOWTO_SILENT)) == 0 || (boothowto & HOWTO_VERBOSE))
        return;
    mutex_guard guard(config_misc_lock);
    if (config_do_twiddle) {
        config_do_twiddle = false;
        printf_nolog(" done.\n");
    }
}
