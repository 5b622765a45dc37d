/* The board has an exact clock on the carrier line, and runs too fast itself. */
#include "abi/fcntl.h"
#include "abi/timepps.h"
#include "abi/timex.h"
#include "dev/ic/com.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/ticks.h"

static constexpr dev_t line = makedev(26, 0);

static pps_info_t next_pulse()
{
    static constinit std::uint32_t last = 0;
    pps_info_t info = {};

    for (int i = 0; i < 20; i++) {
        KCHECK_EQ(com_cdevsw.d_ioctl(line, PPS_IOC_FETCH, &info, FREAD, curlwp), 0);
        if (info.assert_sequence != last)
            break;
        kpause("pulse", false, hz / 10, nullptr);
    }
    KCHECK(info.assert_sequence != last);
    last = info.assert_sequence;
    return info;
}

/* How far the clock is ahead of the second that begins with the pulse, or behind it. */
static int error_of_pulse()
{
    const int ns = next_pulse().assert_timestamp.tv_nsec;
    return ns < 500'000'000 ? ns : ns - 1'000'000'000;
}

KTEST(pulses_lock_the_clock)
{
    pps_params_t params = {.mode = PPS_CAPTUREASSERT};
    timex clock = {.modes = MOD_STATUS | MOD_NANO | MOD_TIMECONST, .status = STA_PLL};

    KREQUIRE(com_cdevsw.d_open(line, int{FREAD} | O_NONBLOCK, 0, curlwp) == 0);
    KCHECK_EQ(com_cdevsw.d_ioctl(line, PPS_IOC_SETPARAMS, &params, FWRITE, curlwp), 0);
    ntp_adjtime1(&clock);
    int late = 0; /* a pulse waits when another interrupt is being served */
    for (int i = 0; i < 2200; i++) {
        const int error = error_of_pulse();
        if (i % 250 == 0)
            printf("the clock is off by %d ns\n", error);
        if (i > 2000) {
            KCHECK(error > -5000 && error < 50000);
            late += error >= 5000;
        }
        if (i % 4 == 0) {
            clock = {.modes = MOD_OFFSET, .offset = -error};
            ntp_adjtime1(&clock);
        }
    }
    KCHECK(late < 5);
    KCHECK_EQ((clock.freq - 32768) / 65536, -150);
    clock = {.modes = MOD_STATUS | MOD_MICRO | MOD_FREQUENCY, .status = STA_UNSYNC};
    ntp_adjtime1(&clock);
    com_cdevsw.d_close(line, FREAD, 0, curlwp);
}
