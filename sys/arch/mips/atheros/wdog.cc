/* The chip's watchdog: it counts bus clocks, and resets the chip when nobody reloads it. */
#include "arch/mips/atheros/wdog.h"
#include "abi/errno.h"
#include "arch/mips/atheros/platform.h"
#include "dev/sysmon/wdog.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"

static constexpr std::uint32_t DEFAULT_PERIOD = 5; /* seconds */

// Times are kept twice: in seconds, as sysmon speaks of them, and in bus clocks, as the timer
// takes them.
struct wdog_softc {
    sysmon_wdog sc_smw;
    std::uint32_t sc_period;
    std::uint32_t sc_maxperiod; /* that the timer can hold */
    std::uint32_t sc_reload;
    std::uint32_t sc_clock;
};

// Sends the reload that attach or the last successful wdog_setmode() left behind.
static int wdog_tickle(sysmon_wdog *smw)
{
    platformsw->apsw_wdog_reload(static_cast<wdog_softc *>(smw->smw_cookie)->sc_reload);
    return 0;
}

static int wdog_setmode(sysmon_wdog *smw)
{
    auto *sc = static_cast<wdog_softc *>(smw->smw_cookie);
    if ((smw->smw_mode & WDOG_MODE_MASK) == WDOG_MODE_DISARMED) {
        platformsw->apsw_wdog_reload(0);
        return 0;
    }
    // The default means the period last accepted, at first 5 seconds. It is written back, so that
    // sysmon sees the number in force.
    if (smw->smw_period == WDOG_PERIOD_DEFAULT)
        smw->smw_period = sc->sc_period;
    /* A reload of 0 would be taken for disarming. */
    if (smw->smw_period == 0 || smw->smw_period > sc->sc_maxperiod)
        return EOPNOTSUPP;
    // Stored only after the check, so a refused period leaves the former one and its reload in
    // use.
    sc->sc_period = smw->smw_period;
    sc->sc_reload = sc->sc_period * sc->sc_clock;
    return wdog_tickle(smw);
}

static int wdog_match(device *, cfdata *, void *)
{
    return 1;
}

static void wdog_attach(device *, device *self, void *)
{
    auto *sc = static_cast<wdog_softc *>(device_private(self));
    sc->sc_clock = atheros_get_bus_freq();
    sc->sc_period = DEFAULT_PERIOD;
    sc->sc_reload = DEFAULT_PERIOD * sc->sc_clock;
    // The longest period whose product with the clock fits 32 bits: at 100 MHz that is 42 seconds,
    // as 43 would overflow sc_reload.
    sc->sc_maxperiod = UINT32_MAX / sc->sc_clock;
    aprint_normal(": %d second period\n", int(DEFAULT_PERIOD));

    sc->sc_smw.smw_name = device_xname(self);
    sc->sc_smw.smw_cookie = sc;
    sc->sc_smw.smw_setmode = wdog_setmode;
    sc->sc_smw.smw_tickle = wdog_tickle;
    sc->sc_smw.smw_period = DEFAULT_PERIOD;
    // Comes after the cookie and both functions are set, since sysmon may call them from here on.
    if (sysmon_wdog_register(&sc->sc_smw) != 0) {
        aprint_error_dev(self, "unable to register with sysmon\n");
        config_attach_failed(self);
    }
}

constinit cfattach wdog_ca = {
    .ca_name = "wdog",
    .ca_devsize = sizeof(wdog_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = wdog_match,
    .ca_attach = wdog_attach,
};
