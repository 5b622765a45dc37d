/* Bringing an OHCI controller up, its interrupts, and the operations that the bus is given. */
#include "abi/errno.h"
#include "dev/usb/ohci/ohci.h"
#include "dev/usb/transfer/xfer_pool.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/machdep.h"
#include <utility>

// Takes a controller from the firmware to a running state, serves its interrupts, and puts it to
// sleep or takes it down again. ohci_init() makes locks and pools, builds the descriptor lists and
// only then starts the hardware; a failure on the way ends in release_controller(), which
// ohci_detach() uses too. ohci_intr() acknowledges what is pending, hands the work to soft
// interrupts and switches the served sources off, in the hardware and in sc_eintrs, until
// ohci_enable_intrs() is called for them. An unrecoverable error sets sc_halted, after which
// neither the handler nor ohci_enable_intrs() touches the registers.
static constexpr std::uint32_t REVISION_1_0 = 0x10;

static usbd_xfer *ohci_allocx(usbd_bus *bus, unsigned)
{
    return usb_take_xfer(ohci_of(bus)->sc_xferpool);
}

static void ohci_freex(usbd_bus *bus, usbd_xfer *xfer)
{
    // ohci_allocx() takes transfers from this pool, whose objects are of type ohci_xfer, so the
    // cast only restores what the bus does not know.
    usb_give_back_xfer(ohci_of(bus)->sc_xferpool, static_cast<ohci_xfer *>(xfer));
}

static bool ohci_dying(usbd_bus *bus)
{
    return ohci_of(bus)->sc_dying;
}

static void ohci_get_lock(usbd_bus *bus, kmutex **lock)
{
    *lock = &ohci_of(bus)->sc_lock;
}

/* Interrupts. Each source stays silent until whoever serves it has done so. */

void ohci_enable_intrs(ohci_softc *sc, std::uint32_t sources)
{
    mutex_spin_guard guard(sc->sc_intr_lock);
    // halt_locked() sets the flag under the same lock, so a late caller cannot switch a source on
    // again after stop_ohci() has silenced them all.
    if (sc->sc_halted)
        return;
    // The handler ignores sources that are missing here, so this copy and the hardware's mask must
    // gain the same bits. Zeros written to the enable register leave the other sources as they
    // are.
    sc->sc_eintrs |= sources;
    ohci_write(sc, OHCI_INTERRUPT_ENABLE, sources);
}

/* Whoever polls the bus looks at the transfers himself. */
static void ask_for_softintr(ohci_softc *sc)
{
    if (!sc->sc_bus.ub_usepolling)
        usb_schedsoftintr(&sc->sc_bus);
}

// Takes no lock and frees nothing, which lets ohci_shutdown() use it alone. The control register
// is written whole, so the bits that enable the lists go off together with the bus entering reset.
static void stop_ohci(ohci_softc *sc)
{
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, OHCI_ALL_INTRS | OHCI_MIE);
    ohci_write(sc, OHCI_CONTROL, OHCI_HCFS_RESET);
}

static void halt_locked(ohci_softc *sc, const char *why) REQUIRES(sc->sc_intr_lock)
{
    sc->sc_halted = true;
    stop_ohci(sc);
    printf("%s: %s, controller halted\n", device_xname(sc->sc_dev), why);
    ask_for_softintr(sc); /* ends what runs */
}

// For callers that do not hold sc_intr_lock. handle_status() has it already and must call
// halt_locked() instead, as a spin mutex cannot be taken twice.
void ohci_halt(ohci_softc *sc, const char *why)
{
    mutex_spin_guard guard(sc->sc_intr_lock);
    halt_locked(sc, why);
}

// Returns 1 if a source that is switched on was pending, else 0, so that others on a shared
// interrupt line get their turn.
static int handle_status(ohci_softc *sc) REQUIRES(sc->sc_intr_lock)
{
    static constexpr timeval overruns_interval = {.tv_sec = 5};

    // Status bits are cleared by writing ones. Writing back just what was read leaves a source
    // that comes up in between pending for the next interrupt.
    std::uint32_t intrs = ohci_read(sc, OHCI_INTERRUPT_STATUS);
    /* The done queue is acknowledged by who takes it. */
    ohci_write(sc, OHCI_INTERRUPT_STATUS, intrs & ~(OHCI_MIE | OHCI_WDH));
    // The status register also shows sources that are switched off; those do not count as an
    // interrupt of ours.
    intrs &= sc->sc_eintrs;
    if (!intrs)
        return 0;

    // Every overrun is counted but a message appears at most once in five seconds. The exchange
    // sets the count back, so each message tells the number since the one before.
    if (intrs & OHCI_SO) {
        sc->sc_overrun_cnt++;
        if (ratecheck(&sc->sc_overrun_ntc, &overruns_interval))
            printf("%s: %u scheduling overruns\n", device_xname(sc->sc_dev),
                   std::exchange(sc->sc_overrun_cnt, 0));
    }
    if (intrs & OHCI_WDH)
        ask_for_softintr(sc);
    if (intrs & OHCI_RD)
        printf("%s: resume detect\n", device_xname(sc->sc_dev));
    if (intrs & OHCI_RHSC)
        softint_schedule(sc->sc_rhsc_si);
    if (intrs & OHCI_UE) {
        // stop_ohci() has then silenced every source, so the masking below is not needed.
        halt_locked(sc, "unrecoverable error");
        return 1;
    }
    // Overruns are dealt with on the spot and stay switched on. If SO and WDH are pending
    // together, only WDH is masked here.
    intrs &= ~OHCI_SO;
    sc->sc_eintrs &= ~intrs;
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, intrs);
    return 1;
}

int ohci_intr(void *softc)
{
    auto *sc = static_cast<ohci_softc *>(softc);
    mutex_spin_guard guard(sc->sc_intr_lock);
    // Registers of a device without power cannot be read sensibly, so this test has to come before
    // handle_status().
    if (sc->sc_dying || sc->sc_halted || !device_has_power(sc->sc_dev))
        return 0;
    return handle_status(sc);
}

// While the bus is polled ask_for_softintr() schedules nothing, so the soft half is called
// directly, whether or not the first half found something.
static void ohci_poll(usbd_bus *bus) REQUIRES(usb_lock)
{
    ohci_intr(ohci_of(bus));
    ohci_softintr(bus);
}

constinit const usbd_bus_methods ohci_bus_methods = {
    .ubm_open = ohci_open,
    .ubm_softint = ohci_softintr,
    .ubm_dopoll = ohci_poll,
    .ubm_allocx = ohci_allocx,
    .ubm_freex = ohci_freex,
    .ubm_abortx = ohci_abortx,
    .ubm_dying = ohci_dying,
    .ubm_getlock = ohci_get_lock,
    .ubm_rhctrl = ohci_roothub_ctrl,
};

/* Bringing it up. */

/* A place holder heads a list, or is a node of the tree. */
static ohci_soft_ed *create_place_holder(ohci_softc *sc)
{
    ohci_soft_ed *sed = ohci_alloc_sed(sc);
    // The controller passes over an ED with this flag but still follows its link, so a place
    // holder needs no TDs.
    if (sed)
        sed->ed.ed_flags = OHCI_ED_SKIP;
    return sed;
}

/* Consecutive frames begin at leaves that are far apart, and share as few nodes as possible. */
static constexpr unsigned reverse_bits(unsigned frame)
{
    unsigned reversed = 0;
    // Five rounds, one for each bit of a number below 32. For frame 3 the result grows through 1,
    // 3, 6 and 12 to 24.
    for (unsigned bit = 1; bit < OHCI_NO_INTRS; bit <<= 1, frame >>= 1)
        reversed = reversed << 1 | (frame & 1);
    return reversed;
}
static_assert(reverse_bits(1) == 16 && reverse_bits(3) == 24);

// On failure whatever was made so far stays in place; release_lists() finds it by the pointers
// that are not null.
static int create_lists(ohci_softc *sc)
{
    // The controller needs this area on a 256-byte boundary, which is also its size, so the size
    // is passed as the alignment too.
    if (int error = usb_allocmem(sc->sc_bus.ub_dmatag, sizeof(ohci_hcca), sizeof(ohci_hcca),
                                 USBMALLOC_COHERENT | USBMALLOC_ZEROED, &sc->sc_hccadma))
        return error;
    sc->sc_hcca = static_cast<ohci_hcca *>(sc->sc_hccadma.address());

    sc->sc_ctrl_head = create_place_holder(sc);
    sc->sc_bulk_head = create_place_holder(sc);
    sc->sc_isoc_head = create_place_holder(sc);
    if (!sc->sc_ctrl_head || !sc->sc_bulk_head || !sc->sc_isoc_head)
        return ENOMEM;
    /* Node 0 is the root and every frame comes by it; one of depth d sees every 2^d-th frame. */
    for (unsigned i = 0; i < OHCI_NO_EDS; i++) {
        ohci_soft_ed *sed = sc->sc_eds[i] = create_place_holder(sc);
        if (!sed)
            return ENOMEM;
        // Parents have lower numbers and therefore exist already. From leaf 31 the way is 15, 7,
        // 3, 1, 0 and then the isochronous list.
        sed->next = i > 0 ? sc->sc_eds[(i - 1) / 2] : sc->sc_isoc_head;
        sed->ed.ed_nexted = sed->next->physaddr;
    }
    // The leaves are nodes 31 to 62. Slot 0 gets node 31 and slot 1 gets node 47, whose ways meet
    // only at the root.
    for (unsigned frame = 0; frame < OHCI_NO_INTRS; frame++)
        sc->sc_hcca->hcca_interrupt_table[reverse_bits(frame)] =
            sc->sc_eds[OHCI_NO_INTRS - 1 + frame]->physaddr;
    return 0;
}

static void take_over_from_firmware(ohci_softc *sc)
{
    // This bit routes the interrupts to the firmware, and means that it still owns the controller.
    if (!(ohci_read(sc, OHCI_CONTROL) & OHCI_IR))
        return usb_delay_ms(&sc->sc_bus, 100);
    // Asks for ownership. The firmware agrees by clearing the routing bit, for which it gets about
    // 100 ms.
    ohci_write(sc, OHCI_COMMAND_STATUS, OHCI_OCR);
    for (int ms = 0; ms < 100 && (ohci_read(sc, OHCI_CONTROL) & OHCI_IR); ms++)
        usb_delay_ms(&sc->sc_bus, 1);
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, OHCI_MIE);
    // This is no failure: reset_controller() follows in either case, and its first write leaves
    // the routing bit out.
    if (ohci_read(sc, OHCI_CONTROL) & OHCI_IR)
        aprint_error_dev(sc->sc_dev, "SMM does not respond, resetting\n");
}

static int reset_controller(ohci_softc *sc, std::uint32_t rwc)
{
    ohci_write(sc, OHCI_CONTROL, OHCI_HCFS_RESET | rwc);
    usb_delay_ms(&sc->sc_bus, 100);
    // The controller clears this bit itself when its reset is complete; it is looked at ten times,
    // 10 microseconds apart.
    ohci_write(sc, OHCI_COMMAND_STATUS, OHCI_HCR);
    for (int i = 0; i < 10; i++) {
        delay(10);
        if (!(ohci_read(sc, OHCI_COMMAND_STATUS) & OHCI_HCR))
            return 0;
    }
    aprint_error_dev(sc->sc_dev, "reset timeout\n");
    return EIO;
}

/* A frame has about 12000 bit times, of which packets may use 6/7 less some; see the standard. */
static void set_frame_interval(ohci_softc *sc, std::uint32_t interval)
{
    // The top bit has to change with each new interval, since that is how the controller marks the
    // frame from which the value counts.
    const std::uint32_t toggle = ~ohci_read(sc, OHCI_FM_INTERVAL) & 0x80000000;
    // An interval of 11999 gives (71994 - 1260) / 7 = 10104 bit times.
    const std::uint32_t largest_packet = (6 * interval - 1260) / 7;
    ohci_write(sc, OHCI_FM_INTERVAL, toggle | largest_packet << 16 | interval);
    // The frame counter runs down, so periodic lists take precedence once a tenth of the frame is
    // over: 11999 gives 10799.
    ohci_write(sc, OHCI_PERIODIC_START, 9 * interval / 10);
}

// Needs create_lists() to have succeeded. The interrupt and isochronous EDs have no register of
// their own, as the controller finds them through the table in the HCCA.
static void point_to_lists(ohci_softc *sc)
{
    ohci_write(sc, OHCI_HCCA, std::uint32_t(usb_dmaaddr(&sc->sc_hccadma, 0)));
    ohci_write(sc, OHCI_CONTROL_HEAD_ED, sc->sc_ctrl_head->physaddr);
    ohci_write(sc, OHCI_BULK_HEAD_ED, sc->sc_bulk_head->physaddr);
}

static void power_ports(ohci_softc *sc, std::uint32_t description)
{
    // Overcurrent protection is off while the ports get their power; the description from before
    // the reset brings it back 5 ms later.
    ohci_write(sc, OHCI_RH_DESCRIPTOR_A, description | OHCI_NOCP);
    ohci_write(sc, OHCI_RH_STATUS, OHCI_LPSC);
    usb_delay_ms(&sc->sc_bus, 5);
    ohci_write(sc, OHCI_RH_DESCRIPTOR_A, description);
    // The low byte is the number of ports. It may read as 0 at first, and stays 0 here if ten
    // looks find nothing else.
    for (int i = 0; i < 10 && sc->sc_noport == 0; i++) {
        usb_delay_ms(&sc->sc_bus, 5);
        sc->sc_noport = ohci_read(sc, OHCI_RH_DESCRIPTOR_A) & 0xff;
    }
}

static int start_controller(ohci_softc *sc)
{
    /* What the reset would lose. */
    const std::uint32_t rwc = ohci_read(sc, OHCI_CONTROL) & OHCI_RWC;
    const std::uint32_t interval = ohci_read(sc, OHCI_FM_INTERVAL) & 0x3fff;
    const std::uint32_t description = ohci_read(sc, OHCI_RH_DESCRIPTOR_A);

    take_over_from_firmware(sc);
    if (int error = reset_controller(sc, rwc))
        return error;
    point_to_lists(sc);
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, OHCI_ALL_INTRS);
    // The reset leaves the controller suspended, and the standard allows only 2 ms until it must
    // be operational, so no delay belongs between the two.
    ohci_write(sc, OHCI_CONTROL, rwc | OHCI_ALL_LISTS | OHCI_HCFS_OPERATIONAL);
    set_frame_interval(sc, interval);
    power_ports(sc, description);
    // Comes last because the handler may run from here on.
    ohci_enable_intrs(sc, OHCI_NORMAL_INTRS | OHCI_MIE);
    return 0;
}

static void release_lists(ohci_softc *sc)
{
    {
        mutex_guard guard(*lock_of(sc));
        // The exchange leaves null behind, and entries that create_lists() never reached must be
        // null already.
        for (ohci_soft_ed *&sed : sc->sc_eds)
            if (ohci_soft_ed *node = std::exchange(sed, nullptr))
                ohci_free_sed(sc, node);
        for (ohci_soft_ed **head : {&sc->sc_ctrl_head, &sc->sc_bulk_head, &sc->sc_isoc_head})
            if (ohci_soft_ed *sed = std::exchange(*head, nullptr))
                ohci_free_sed(sc, sed);
    }
    // The pools may go only when every descriptor is back in them.
    sc->sc_freeeds.release();
    sc->sc_freetds.release();
    if (std::exchange(sc->sc_hcca, nullptr))
        usb_freemem(&sc->sc_hccadma);
}

/* Gives back what ohci_init() took. */
static void release_controller(ohci_softc *sc)
{
    // The controller must stop reading and writing memory before its lists are freed.
    stop_ohci(sc);
    release_lists(sc);
    softint_disestablish(sc->sc_rhsc_si);
    // Waits for a callout that is just running, which callout_destroy() must not meet.
    callout_halt(&sc->sc_tmo_rhsc, nullptr);
    callout_destroy(&sc->sc_tmo_rhsc);
    pool_cache_destroy(sc->sc_xferpool);
    mutex_destroy(&sc->sc_lock);
    mutex_destroy(&sc->sc_intr_lock);
}

int ohci_init(ohci_softc *sc) HAS_IT_ALONE
{
    const std::uint32_t revision = ohci_read(sc, OHCI_REVISION);
    // A revision of 0x110 prints as 1.0 with legacy support; the comparison below looks at the low
    // byte alone.
    aprint_normal_dev(sc->sc_dev, "OHCI version %u.%u%s\n", unsigned(revision >> 4 & 0xf),
                      unsigned(revision & 0xf), revision & 0x100 ? ", legacy support" : "");
    usbd_bus &bus = sc->sc_bus;
    if ((revision & 0xff) != REVISION_1_0) {
        aprint_error_dev(sc->sc_dev, "unsupported OHCI revision\n");
        bus.ub_revision = USBREV_UNKNOWN;
        // No lock or pool exists yet, so release_controller() must not be called for this error.
        return EOPNOTSUPP;
    }
    bus.ub_hcpriv = sc;
    bus.ub_revision = USBREV_1_0;
    bus.ub_methods = &ohci_bus_methods;
    // ohci_open() casts the bus's pipes to ohci_pipe, so they have to be allocated with this size.
    bus.ub_pipesize = sizeof(ohci_pipe);
    bus.ub_usedma = true;
    bus.ub_dmaflags = USBMALLOC_SEGMENTED;

    mutex_init(&sc->sc_lock, MUTEX_DEFAULT, IPL_SOFTNET);
    // The interrupt level makes this a spin mutex, which the handler can take; sc_lock above is
    // one that a thread may sleep on.
    mutex_init(&sc->sc_intr_lock, MUTEX_DEFAULT, IPL_VM);
    sc->sc_xferpool = pool_cache_init<ohci_xfer>({.name = "ohcixfer"});
    sc->sc_rhsc_si = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, ohci_rhsc_softint, sc);
    callout_init(&sc->sc_tmo_rhsc, CALLOUT_MPSAFE);
    sc->sc_running.init();

    int error = create_lists(sc);
    if (!error)
        error = start_controller(sc);
    if (error)
        release_controller(sc);
    return error;
}

/* Power. */

static ohci_softc *softc_of(device *dev)
{
    return static_cast<ohci_softc *>(device_private(dev));
}

int ohci_activate(device *self, devact action)
{
    if (action != DVACT_DEACTIVATE)
        return EOPNOTSUPP;
    // Nothing is stopped here. The handler, ohci_open() and ohci_wait_for_frames() look at the
    // flag and give up.
    softc_of(self)->sc_dying = true;
    return 0;
}

void ohci_childdet(device *self, [[maybe_unused]] device *child)
{
    ohci_softc *sc = softc_of(self);
    KASSERT(sc->sc_child == child);
    sc->sc_child = nullptr;
}

int ohci_detach(ohci_softc *sc, int flags)
{
    // The child goes first because its transfers use what release_controller() destroys. If it
    // refuses, the controller keeps running untouched.
    if (sc->sc_child)
        if (int error = config_detach(sc->sc_child, flags))
            return error;
    release_controller(sc);
    return 0;
}

bool ohci_shutdown(device *dev, int)
{
    stop_ohci(softc_of(dev));
    return true;
}

bool ohci_suspend(device *dev, const pmf_qual *)
{
    ohci_softc *sc = softc_of(dev);
    const std::uint32_t control = ohci_read(sc, OHCI_CONTROL);
    // Kept without the functional state, so that ohci_resume() can add first the resuming and then
    // the operational one.
    sc->sc_control = control & ~OHCI_HCFS_MASK;
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, OHCI_MIE); /* nobody would acknowledge them */
    /* The lists rest from the next frame on, and begin anew: their endpoints may go meanwhile. */
    ohci_write(sc, OHCI_CONTROL, control & ~OHCI_ALL_LISTS);
    // Longer than a frame, so the one in which the lists were switched off is over before the
    // current EDs are cleared.
    usb_delay_ms(&sc->sc_bus, 2);
    ohci_write(sc, OHCI_CONTROL_CURRENT_ED, 0);
    ohci_write(sc, OHCI_BULK_CURRENT_ED, 0);
    // The lists stay off in the register only; sc_control still has their bits, and ohci_resume()
    // brings them back with it.
    ohci_write(sc, OHCI_CONTROL, (sc->sc_control & ~OHCI_ALL_LISTS) | OHCI_HCFS_SUSPEND);
    usb_delay_ms(&sc->sc_bus, 50);
    return true;
}

bool ohci_resume(device *dev, const pmf_qual *)
{
    ohci_softc *sc = softc_of(dev);
    // After an error the controller stays stopped, and the system's resume still counts as done.
    if (sc->sc_halted)
        return true;
    /* The registers may have lost everything. */
    point_to_lists(sc);
    /* Nobody takes a source away while there are no interrupts. */
    ohci_enable_intrs(sc, read_unlocked(sc->sc_eintrs) | OHCI_MIE);
    // The bus must see resume signalling for at least 20 ms before frames start again; this wait
    // is far longer.
    ohci_write(sc, OHCI_CONTROL, sc->sc_control | OHCI_HCFS_RESUME);
    usb_delay_ms(&sc->sc_bus, 250);
    ohci_write(sc, OHCI_CONTROL, sc->sc_control | OHCI_HCFS_OPERATIONAL);
    usb_delay_ms(&sc->sc_bus, 50);
    return true;
}
