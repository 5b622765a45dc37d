/* Bringing an EHCI controller up, and the operations that the bus is given. */
#include "abi/errno.h"
#include "dev/usb/ehci/ehci.h"
#include "dev/usb/transfer/xfer_pool.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include <utility>

static constexpr bus_addr_t FOUR_GIB = bus_addr_t{1} << 32;

static usbd_xfer *ehci_allocx(usbd_bus *bus, unsigned)
{
    ehci_xfer *ex = usb_take_xfer(ehci_of(bus)->sc_xferpool);
    if (ex)
        ex->ex_isdone = true;
    return ex;
}

static void ehci_freex(usbd_bus *bus, usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    KASSERT(ex->ex_isdone || xfer->ux_status == USBD_NOT_STARTED);
    usb_give_back_xfer(ehci_of(bus)->sc_xferpool, ex);
}

static bool ehci_dying(usbd_bus *bus)
{
    return ehci_of(bus)->sc_dying;
}

static void ehci_get_lock(usbd_bus *bus, kmutex **lock)
{
    *lock = &ehci_of(bus)->sc_lock;
}

void ehci_enable_intrs(ehci_softc *sc, std::uint32_t sources)
{
    mutex_spin_guard guard(sc->sc_intr_lock);
    ehci_write(sc, EHCI_USBINTR, sc->sc_eintrs & sources);
}

/* Everything that a status register tells, at one look. */
static int handle_status(ehci_softc *sc) REQUIRES(sc->sc_intr_lock)
{
    const std::uint32_t intrs = ehci_read(sc, EHCI_USBSTS) & EHCI_STS_INTRS;
    std::uint32_t enabled = intrs & sc->sc_eintrs;
    if (!enabled)
        return 0;
    ehci_write(sc, EHCI_USBSTS, intrs);

    if (enabled & EHCI_STS_IAA)
        softint_schedule(sc->sc_doorbell_si);
    if (enabled & (EHCI_STS_INT | EHCI_STS_ERRINT))
        usb_schedsoftintr(&sc->sc_bus);
    if (enabled & EHCI_STS_HSE) {
        sc->sc_halted = true;
        printf("%s: unrecoverable error, controller halted\n", device_xname(sc->sc_dev));
        usb_schedsoftintr(&sc->sc_bus); /* ends what runs */
    }
    if (enabled & EHCI_STS_PCD)
        softint_schedule(sc->sc_pcd_si);

    enabled &= ~(EHCI_STS_IAA | EHCI_STS_INT | EHCI_STS_ERRINT | EHCI_STS_PCD);
    if (enabled) {
        sc->sc_eintrs &= ~enabled;
        ehci_write(sc, EHCI_USBINTR, sc->sc_eintrs);
        printf("%s: blocking intrs %#x\n", device_xname(sc->sc_dev), unsigned(enabled));
    }
    return 1;
}

/* While the bus is polled: whoever does that looks at the transfers themselves. */
static void ehci_acknowledge(ehci_softc *sc) REQUIRES(sc->sc_intr_lock)
{
    const std::uint32_t intrs = ehci_read(sc, EHCI_USBSTS) & EHCI_STS_INTRS;
    if (intrs)
        ehci_write(sc, EHCI_USBSTS, intrs);
    if (intrs & EHCI_STS_PCD)
        softint_schedule(sc->sc_pcd_si); /* for afterwards */
    if (intrs & EHCI_STS_HSE)
        sc->sc_halted = true;
}

int ehci_intr(void *softc)
{
    auto *sc = static_cast<ehci_softc *>(softc);
    if (!sc) {
        printf("ehci_intr1: sc == NULL\n");
        return 0;
    }
    mutex_spin_guard guard(sc->sc_intr_lock);
    if (sc->sc_dying || !device_has_power(sc->sc_dev))
        return 0;
    if (!sc->sc_bus.ub_usepolling)
        return handle_status(sc);
    ehci_acknowledge(sc);
    return 0;
}

static void ehci_poll(usbd_bus *bus) REQUIRES(usb_lock)
{
    ehci_softc *sc = ehci_of(bus);
    {
        mutex_spin_guard guard(sc->sc_intr_lock);
        ehci_acknowledge(sc);
    }
    ehci_softintr(bus);
}

constinit const usbd_bus_methods ehci_bus_methods = {
    .ubm_open = ehci_open,
    .ubm_softint = ehci_softintr,
    .ubm_dopoll = ehci_poll,
    .ubm_allocx = ehci_allocx,
    .ubm_freex = ehci_freex,
    .ubm_abortx = ehci_abortx,
    .ubm_dying = ehci_dying,
    .ubm_getlock = ehci_get_lock,
    .ubm_rhctrl = ehci_roothub_ctrl,
};

bool ehci_wait_status(ehci_softc *sc, std::uint32_t bits, std::uint32_t wanted)
{
    for (int ms = 0; ms < 100; ms++) {
        if ((ehci_read(sc, EHCI_USBSTS) & bits) == wanted)
            return true;
        usb_delay_ms(&sc->sc_bus, 1);
    }
    return false;
}

bool ehci_has_halted(ehci_softc *sc)
{
    return ehci_read(sc, EHCI_USBSTS) & EHCI_STS_HCH;
}

static void report_companions(ehci_softc *sc, unsigned said) HAS_IT_ALONE
{
    device *self = sc->sc_dev;
    const char *name = device_xname(self);

    if (said != sc->sc_ncomp) {
        aprint_verbose("%s: wrong number of companions (%d != %d)\n", name, int(said),
                       int(sc->sc_ncomp));
        aprint_error("%s: ohci or uhci probably not configured\n", name);
        if (said < sc->sc_ncomp)
            sc->sc_ncomp = said;
    }
    if (sc->sc_ncomp == 0)
        return;
    KASSERT(!(sc->sc_flags & EHCIF_ETTF));
    aprint_normal_dev(self, "%d companion controller%s, %d port%s%s", int(sc->sc_ncomp),
                      sc->sc_ncomp != 1 ? "s" : "", int(sc->sc_npcomp),
                      sc->sc_npcomp != 1 ? "s" : "", sc->sc_ncomp != 1 ? " each" : "");
    if (sc->sc_comps[0]) {
        aprint_normal(":");
        for (unsigned i = 0; i < sc->sc_ncomp; i++)
            aprint_normal(" %s", device_xname(sc->sc_comps[i]));
    }
    aprint_normal("\n");
    mutex_init(&sc->sc_complock, MUTEX_DEFAULT, IPL_VM);
    callout_init(&sc->sc_compcallout, CALLOUT_MPSAFE);
    cv_init(&sc->sc_compcv, "ehciccv");
    sc->sc_comp_state = CO_EARLY;
}

static void read_capabilities(ehci_softc *sc)
{
    const unsigned version = bus_space_read_2(sc->sc_iot, sc->sc_ioh, EHCI_HCIVERSION);
    aprint_verbose("%s: EHCI version %x.%x\n", device_xname(sc->sc_dev), version >> 8,
                   version & 0xff);

    const std::uint32_t structure = bus_space_read_4(sc->sc_iot, sc->sc_ioh, EHCI_HCSPARAMS);
    sc->sc_npcomp = EHCI_HCS_N_PCC(structure);
    report_companions(sc, EHCI_HCS_N_CC(structure));
    sc->sc_hasppc = structure & EHCI_HCS_PPC;
    sc->sc_hasindicators = structure & EHCI_HCS_P_INDICATOR;
    sc->sc_noport = EHCI_HCS_N_PORTS(structure);

    const std::uint32_t capability = bus_space_read_4(sc->sc_iot, sc->sc_ioh, EHCI_HCCPARAMS);
    if (capability & EHCI_HCC_64BIT)
        ehci_write(sc, EHCI_CTRLDSSEGMENT, 0);
    sc->sc_istthreshold =
        capability & EHCI_HCC_IST_FULLFRAME ? 0 : std::uint8_t(capability >> 4 & 7);
}

static void setup_bus(ehci_softc *sc)
{
    usbd_bus &bus = sc->sc_bus;
    bus.ub_hcpriv = sc;
    bus.ub_revision = USBREV_2_0;
    bus.ub_methods = &ehci_bus_methods;
    bus.ub_pipesize = sizeof(ehci_pipe);
    bus.ub_usedma = true;
    bus.ub_dmaflags = USBMALLOC_SEGMENTED;

    sc->sc_dmatag = bus.ub_dmatag;
    if (bus_dmatag_subregion(bus.ub_dmatag, 0, FOUR_GIB - 1, &sc->sc_dmatag, BUS_DMA_WAITOK) == 0)
        aprint_debug_dev(sc->sc_dev, "Using DMA subregion for control data structures\n");
}

void ehci_halt(ehci_softc *sc)
{
    ehci_write(sc, EHCI_USBINTR, 0);
    ehci_write(sc, EHCI_USBCMD, 0);
    ehci_wait_status(sc, EHCI_STS_HCH, EHCI_STS_HCH); /* only then it may be reset */
    ehci_write(sc, EHCI_USBCMD, EHCI_CMD_HCRESET);
}

static int reset_controller(ehci_softc *sc)
{
    ehci_halt(sc);
    for (int ms = 0; ms < 100; ms++) {
        usb_delay_ms(&sc->sc_bus, 1);
        if (!(ehci_read(sc, EHCI_USBCMD) & EHCI_CMD_HCRESET)) {
            if (sc->sc_vendor_init)
                sc->sc_vendor_init(sc);
            return 0;
        }
    }
    aprint_error_dev(sc->sc_dev, "reset timeout\n");
    return EIO;
}

static int create_frame_list(ehci_softc *sc)
{
    const std::uint32_t code = (ehci_read(sc, EHCI_USBCMD) & EHCI_CMD_FLS) >> 2;
    if (code == 3)
        return EIO;
    sc->sc_flsize = 1024u >> code;

    const std::size_t size = sc->sc_flsize * sizeof(shared_le32);
    if (int error =
            usb_allocmem(sc->sc_dmatag, size, EHCI_PAGE_SIZE, USBMALLOC_COHERENT, &sc->sc_fldma)) {
        aprint_error_dev(sc->sc_dev, "failed to allocate frame list\n");
        return error;
    }
    sc->sc_flist = static_cast<shared_le32 *>(sc->sc_fldma.address());
    for (unsigned frame = 0; frame < sc->sc_flsize; frame++)
        sc->sc_flist[frame] = EHCI_LINK_TERMINATE;

    sc->sc_softitds = kmem_zalloc_array<ehci_soft_itd *>(sc->sc_flsize);

    const bus_addr_t address = usb_dmaaddr(&sc->sc_fldma, 0);
    if (address >= FOUR_GIB) {
        aprint_error_dev(sc->sc_dev, "DMA memory segment error (%08x)\n", unsigned(address >> 32));
        return EIO;
    }
    ehci_write(sc, EHCI_PERIODICLISTBASE, std::uint32_t(address));
    return 0;
}

/* Stands in a schedule without ever having work. */
static ehci_soft_qh *create_place_holder(ehci_softc *sc, std::uint32_t endpoint, std::uint32_t hub)
{
    ehci_soft_qh *sqh = ehci_alloc_sqh(sc);
    if (!sqh)
        return nullptr;
    sqh->qh.qh_endp = endpoint;
    sqh->qh.qh_endphub = hub;
    sqh->qh.qh_curqtd = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_next = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_altnext = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_status = EHCI_QTD_HALTED;
    return sqh;
}

/*
 * The interrupt tree. Node 0 is the root and every frame comes by it; a node of depth d sees every
 * 2^d-th frame. Consecutive frames begin at leaves that are far apart, so that they share as
 * few nodes as possible.
 */
static constexpr unsigned leaf_of_frame(unsigned frame)
{
    unsigned reversed = 0;
    for (unsigned bit = 1; bit < EHCI_MAX_POLLRATE; bit <<= 1, frame >>= 1)
        reversed = reversed << 1 | (frame & 1);
    return EHCI_MAX_POLLRATE - 1 + reversed;
}
static_assert(leaf_of_frame(0) == 127 && leaf_of_frame(1) == 191 && leaf_of_frame(2) == 159);

static int create_schedules(ehci_softc *sc)
{
    for (unsigned i = 0; i < EHCI_INTRQHS; i++) {
        ehci_soft_qh *sqh = create_place_holder(sc, EHCI_QH_SPEED_HIGH, EHCI_QH_MULT_1);
        if (!sqh)
            return ENOMEM;
        sc->sc_islots[i] = sqh;
        sqh->islot = int(i);
        if (i == 0) {
            sqh->qh.qh_link = EHCI_LINK_TERMINATE;
        } else {
            sqh->next = sc->sc_islots[(i + 1) / 2 - 1];
            sqh->qh.qh_link = sqh->next->physaddr | EHCI_LINK_QH;
        }
    }
    for (unsigned frame = 0; frame < sc->sc_flsize; frame++)
        sc->sc_flist[frame] =
            sc->sc_islots[leaf_of_frame(frame % EHCI_MAX_POLLRATE)]->physaddr | EHCI_LINK_QH;
    usb_syncmem(&sc->sc_fldma, 0, sc->sc_flsize * sizeof(shared_le32),
                BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD);

    sc->sc_rest = ehci_alloc_sqtd(sc);
    if (!sc->sc_rest)
        return ENOMEM;
    sc->sc_rest->qtd.qtd_next = EHCI_LINK_TERMINATE;
    sc->sc_rest->qtd.qtd_altnext = EHCI_LINK_TERMINATE;

    ehci_soft_qh *head = create_place_holder(sc, EHCI_QH_SPEED_HIGH | EHCI_QH_HRECL, 0);
    if (!head)
        return ENOMEM;
    head->qh.qh_link = head->physaddr | EHCI_LINK_QH;
    sc->sc_async_head = head;
    ehci_write(sc, EHCI_ASYNCLISTADDR, head->physaddr | EHCI_LINK_QH);
    return 0;
}

static int start_controller(ehci_softc *sc)
{
    const std::uint32_t list_size = ehci_read(sc, EHCI_USBCMD) & EHCI_CMD_FLS;
    ehci_write(sc, EHCI_USBCMD,
               list_size | EHCI_CMD_ITC_2 | EHCI_CMD_ASE | EHCI_CMD_PSE | EHCI_CMD_RS);
    ehci_write(sc, EHCI_CONFIGFLAG, 1);
    usb_delay_ms(&sc->sc_bus, 1);
    if (!ehci_wait_status(sc, EHCI_STS_HCH, 0)) {
        aprint_error("%s: run timeout\n", device_xname(sc->sc_dev));
        return EIO;
    }
    ehci_enable_intrs(sc, EHCI_STS_INTRS);
    return 0;
}

static void free_schedules(ehci_softc *sc)
{
    {
        mutex_guard guard(*lock_of(sc));
        for (ehci_soft_qh *&sqh : sc->sc_islots)
            if (ehci_soft_qh *node = std::exchange(sqh, nullptr))
                ehci_free_sqh(sc, node);
        if (ehci_soft_qh *head = std::exchange(sc->sc_async_head, nullptr))
            ehci_free_sqh(sc, head);
        if (ehci_soft_qtd *rest = std::exchange(sc->sc_rest, nullptr))
            ehci_free_sqtd(sc, rest);
    }
    sc->sc_freeqhs.release();
    sc->sc_freeqtds.release();
    sc->sc_freeitds.release();
    if (std::exchange(sc->sc_flist, nullptr)) {
        usb_freemem(&sc->sc_fldma);
        kmem_free_array(sc->sc_softitds, sc->sc_flsize);
    }
}

void ehci_release(ehci_softc *sc)
{
    ehci_halt(sc);
    free_schedules(sc);
    softint_disestablish(sc->sc_doorbell_si);
    softint_disestablish(sc->sc_pcd_si);
    callout_halt(&sc->sc_tmo_intrlist, nullptr);
    callout_destroy(&sc->sc_tmo_intrlist);
    if (sc->sc_ncomp > 0) {
        callout_halt(&sc->sc_compcallout, nullptr);
        callout_destroy(&sc->sc_compcallout);
        cv_destroy(&sc->sc_compcv);
        mutex_destroy(&sc->sc_complock);
    }
    pool_cache_destroy(sc->sc_xferpool);
    cv_destroy(&sc->sc_doorbell);
    mutex_destroy(&sc->sc_rhlock);
    mutex_destroy(&sc->sc_lock);
    mutex_destroy(&sc->sc_intr_lock);
}

int ehci_init(ehci_softc *sc) HAS_IT_ALONE
{
    mutex_init(&sc->sc_rhlock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&sc->sc_lock, MUTEX_DEFAULT, IPL_SOFTNET);
    mutex_init(&sc->sc_intr_lock, MUTEX_DEFAULT, IPL_VM);
    cv_init(&sc->sc_doorbell, "ehcidb");
    sc->sc_xferpool = pool_cache_init<ehci_xfer>({.name = "ehcixfer"});
    sc->sc_doorbell_si = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, ehci_doorbell, sc);
    sc->sc_pcd_si = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, ehci_pcd, sc);
    callout_init(&sc->sc_tmo_intrlist, CALLOUT_MPSAFE);
    callout_setfunc(&sc->sc_tmo_intrlist, ehci_intrlist_timeout, sc);
    sc->sc_intrhead.init();
    sc->sc_eintrs = EHCI_NORMAL_INTRS;
    sc->sc_rand = 96;

    sc->sc_offs = bus_space_read_1(sc->sc_iot, sc->sc_ioh, EHCI_CAPLENGTH);
    read_capabilities(sc);
    setup_bus(sc);

    int error = reset_controller(sc);
    if (!error)
        error = create_frame_list(sc);
    if (!error)
        error = create_schedules(sc);
    if (!error)
        error = start_controller(sc);
    if (error)
        ehci_release(sc);
    return error;
}
