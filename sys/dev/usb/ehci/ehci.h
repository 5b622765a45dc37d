/*
 * The driver of EHCI, the host controller of USB 2.0.
 *
 * A bus attachment fills in the marked part of the state, installs ehci_intr() and calls
 * ehci_init(). Each endpoint has a queue head: control and bulk ones stand in a ring that the
 * controller goes round, interrupt ones hang on a tree whose leaves are the frames of a list.
 * Isochronous ones have none: their descriptors hang on the frames themselves, before the tree.
 *
 * `sc_lock` is the bus's lock and guards the schedules, the lists and the pools. `sc_rhlock`
 * serialises requests to the root hub, suspend and resume; it is taken first, and held while they
 * sleep. `sc_intr_lock` is the interrupt handler's.
 */
#pragma once

#include "dev/tree/autoconf.h"
#include "dev/usb/bus/bus.h"
#include "dev/usb/ehci/descriptor.h"
#include "dev/usb/ehci/registers.h"
#include "dev/usb/transfer/descriptor_pool.h"
#include "kern/alloc/pool.h"

struct pmf_qual;

inline constexpr unsigned EHCI_INTRQHS = 255; /* nodes of the tree */
inline constexpr unsigned EHCI_MAX_POLLRATE = 128;
inline constexpr unsigned EHCI_FRAMES = 2048; /* until their number begins again */
inline constexpr unsigned EHCI_MAX_PORTS = 16;
inline constexpr unsigned EHCI_COMPANION_MAX = 8;

enum : unsigned {
    EHCIF_INTR_RECHECK = 0x1, /* look for lost interrupts once a second */
    EHCIF_ETTF = 0x2,         /* root ports speak to slow devices themselves */
};

enum ehci_xfer_type : std::uint8_t {
    EX_CTRL = 1,
    EX_BULK = 2,
    EX_INTR = 3,
    EX_ISOC = 4,
    EX_FS_ISOC = 5, /* full speed */
};

struct ehci_xfer : usbd_xfer {
    tailq_link<ehci_xfer> ex_next; /* in progress */
    ehci_xfer_type ex_type;
    ehci_soft_qtd **ex_sqtds; /* those for data */
    std::size_t ex_nsqtd;
    ehci_soft_qtd *ex_first;    /* of those in use; of a control transfer, the setup stage's */
    ehci_soft_qtd *ex_last;     /* the last one; of a control transfer, the status stage's */
    ehci_soft_itd *ex_itdstart; /* isochronous: the first one */
    ehci_soft_itd *ex_itdend;   /* isochronous: the last one in use */
    bool ex_isdone;             /* the controller has nothing to do with it */
};

struct ehci_pipe : usbd_pipe {
    bool nexttoggle;
    ehci_soft_qh *sqh;
    usb_dma reqdma; /* the setup packet */
    /* Isochronous: the frame behind the last transfer's, and how many the controller has. */
    unsigned next_frame;
    unsigned cur_xfers;
};

enum ehci_companion_state : int {
    CO_EARLY = 0,
    CO_SCHED = 1, /* a device was handed over, and start-up waits for it */
    CO_DONE = 2,
};

struct ehci_softc {
    /* Filled in by the attachment, with the DMA tag of `sc_bus`. */
    device *sc_dev;
    const bus_space_tag *sc_iot;
    bus_space_handle sc_ioh;
    bus_size_t sc_size;
    unsigned sc_flags;
    unsigned sc_ncomp; /* companion controllers, for slow devices */
    device *sc_comps[EHCI_COMPANION_MAX];
    void (*sc_vendor_init)(ehci_softc *); /* after each reset; may be null */
    /* May be null. */
    std::uint32_t (*sc_vendor_port_status)(ehci_softc *, std::uint32_t portsc, std::uint32_t);

    usbd_bus sc_bus;
    kmutex sc_rhlock;
    kmutex sc_lock;
    kmutex sc_intr_lock;
    kcondvar sc_doorbell;
    lwp *sc_doorbelllwp GUARDED_BY(usb_lock); /* who has rung */
    void *sc_doorbell_si;
    void *sc_pcd_si;
    bus_dma_tag *sc_dmatag; /* of descriptors */
    unsigned sc_offs;
    std::uint32_t sc_cmd GUARDED_BY(sc_rhlock); /* while it is suspended */
    unsigned sc_npcomp;                         /* ports of each companion */

    callout sc_compcallout;
    kmutex sc_complock;
    kcondvar sc_compcv;
    ehci_companion_state sc_comp_state GUARDED_BY(sc_complock);

    usb_dma sc_fldma;
    shared_le32 *sc_flist;
    unsigned sc_flsize;
    ehci_soft_itd **sc_softitds POINTEE_GUARDED_BY(usb_lock); /* on each frame, before the tree */
    unsigned sc_rand GUARDED_BY(usb_lock); /* spreads interrupt endpoints over the tree */
    ehci_soft_qh *sc_islots[EHCI_INTRQHS];
    ehci_soft_qh *sc_async_head;
    ehci_soft_qtd *sc_rest; /* never active: a short packet leads here */

    tailq<ehci_xfer, &ehci_xfer::ex_next> sc_intrhead GUARDED_BY(usb_lock); /* in progress */
    usb_descriptor_pool<ehci_soft_qh, EHCI_SQH_SIZE> sc_freeqhs;
    usb_descriptor_pool<ehci_soft_qtd, EHCI_SQTD_SIZE> sc_freeqtds;
    usb_descriptor_pool<ehci_soft_itd, EHCI_SITD_SIZE> sc_freeitds;
    pool_cache_of<ehci_xfer> *sc_xferpool;

    unsigned sc_noport;
    bool sc_hasppc;
    bool sc_hasindicators;
    std::uint8_t sc_istthreshold;
    bool sc_isreset[EHCI_MAX_PORTS + 1];
    std::uint32_t sc_eintrs GUARDED_BY(sc_intr_lock);
    callout sc_tmo_intrlist;
    device *sc_child;
    /* By an error: no transfer ends any more. */
    bool sc_halted WRITES_GUARDED_BY(sc_intr_lock);
    bool sc_dying;
};

inline ehci_softc *ehci_of(const usbd_bus *bus)
{
    return static_cast<ehci_softc *>(bus->ub_hcpriv);
}

inline ehci_pipe *ehci_pipe_of(const usbd_xfer *xfer)
{
    return static_cast<ehci_pipe *>(xfer->ux_pipe);
}
inline kmutex *lock_of(ehci_softc *sc) RETURNS_LOCK(usb_lock)
{
    return &sc->sc_lock;
}

/* Or the bus is polled, and nobody else runs. */
inline bool ehci_is_locked(const ehci_softc *sc)
{
    return sc->sc_bus.ub_usepolling || mutex_owned(&sc->sc_lock);
}

inline std::uint32_t ehci_read(const ehci_softc *sc, unsigned reg)
{
    return bus_space_read_4(sc->sc_iot, sc->sc_ioh, sc->sc_offs + reg);
}
inline void ehci_write(ehci_softc *sc, unsigned reg, std::uint32_t value)
{
    bus_space_write_4(sc->sc_iot, sc->sc_ioh, sc->sc_offs + reg, value);
}

extern "C" {
/* For attachments. */
int ehci_init(ehci_softc *); /* EIO, ENOMEM */
int ehci_intr(void *softc);
int ehci_detach(ehci_softc *, int flags);
int ehci_activate(device *, devact);
void ehci_childdet(device *, device *child);
bool ehci_suspend(device *, const pmf_qual *);
bool ehci_resume(device *, const pmf_qual *);
bool ehci_shutdown(device *, int flags);
}

/* Between the files of the driver. */
extern const usbd_bus_methods ehci_bus_methods;
extern const usbd_pipe_methods ehci_device_ctrl_methods, ehci_device_data_methods,
    ehci_device_isoc_methods;

bool ehci_wait_status(ehci_softc *, std::uint32_t bits, std::uint32_t wanted); /* up to 100 ms */
bool ehci_has_halted(ehci_softc *);
void ehci_enable_intrs(ehci_softc *, std::uint32_t sources); /* but those that went wrong */
void ehci_halt(ehci_softc *); /* and forget all: it touches no memory any more */

/* Halts the controller and gives back what ehci_init() took, as far as that got. */
void ehci_release(ehci_softc *);

/*
 * Wait, with `sc_lock`, until the controller knows nothing of a queue head that was unlinked: from
 * the ring, or from the tree.
 */
void ehci_sync_hc(ehci_softc *sc) LETS_GO(usb_lock);
void ehci_wait_for_frames(ehci_softc *) LETS_GO(usb_lock);
unsigned ehci_frames_since(const ehci_softc *, unsigned frame); /* modulo EHCI_FRAMES */
void ehci_doorbell(void *softc);

/* Descriptors, zeroed but for what the driver knows of them; null: no memory. */
ehci_soft_qh *ehci_alloc_sqh(ehci_softc *);
ehci_soft_qtd *ehci_alloc_sqtd(ehci_softc *);
void ehci_free_sqh(ehci_softc *, ehci_soft_qh *) REQUIRES(usb_lock);
void ehci_free_sqtd(ehci_softc *, ehci_soft_qtd *) REQUIRES(usb_lock);

/* Of a slow device: the port and the hub with its translator, as bits 22:16 and from 23 on. */
std::uint32_t ehci_translator_of(const ehci_softc *, const usbd_device *);

void ehci_add_qh(ehci_soft_qh *, ehci_soft_qh *after);
void ehci_remove_qh(ehci_softc *sc, ehci_soft_qh *, ehci_soft_qh *head) /* and wait */
    LETS_GO(usb_lock);
ehci_soft_qh *ehci_head_of(ehci_softc *, const ehci_pipe *); /* what it hangs on */

usbd_status ehci_open(usbd_pipe *);
int ehci_roothub_ctrl(usbd_bus *, const usb_device_request *, void *, int length);
void ehci_pcd(void *softc);
void ehci_hand_over_done(void *softc);
void ehci_softintr(usbd_bus *) REQUIRES(usb_lock);
void ehci_abortx(usbd_xfer *) LETS_GO(usb_lock);
void ehci_intrlist_timeout(void *softc);

/* Isochronous transfers. */
usbd_status ehci_isoc_open(usbd_pipe *);
bool ehci_isoc_has_ended(const ehci_xfer *);
/* Tell what came, and give back the frames. */
void ehci_isoc_collect(ehci_softc *, ehci_xfer *) REQUIRES(usb_lock);
void ehci_isoc_remove(ehci_softc *, ehci_xfer *) REQUIRES(usb_lock); /* from the frames */
void ehci_device_done(usbd_xfer *);

void ehci_device_ctrl_close(usbd_pipe *) LETS_GO(usb_lock);
void ehci_device_data_close(usbd_pipe *) LETS_GO(usb_lock);
void ehci_device_clear_toggle(usbd_pipe *);
