/*
 * The driver of OHCI, the host controller of USB 1.1.
 *
 * A bus attachment fills in the marked part of the state, installs ohci_intr() and calls
 * ohci_init(). Each endpoint has a descriptor with a queue: control and bulk ones stand in lists
 * of their own, interrupt ones hang on a tree whose leaves are the frames, and behind its root
 * stand the isochronous ones.
 *
 * `sc_lock` is the bus's lock and guards the lists and the pools. `sc_intr_lock` is the interrupt
 * handler's, with `sc_eintrs`; it is taken last.
 */
#pragma once

#include "dev/tree/autoconf.h"
#include "dev/usb/bus/bus.h"
#include "dev/usb/ohci/descriptor.h"
#include "dev/usb/ohci/registers.h"
#include "dev/usb/transfer/descriptor_pool.h"
#include "kern/alloc/pool.h"

struct pmf_qual;

inline constexpr unsigned OHCI_NO_INTRS = 32; /* leaves of the tree: frames that differ */
inline constexpr unsigned OHCI_NO_EDS = 2 * OHCI_NO_INTRS - 1;
inline constexpr unsigned OHCI_HASH_SIZE = 128;

struct ohci_xfer : usbd_xfer {
    tailq_link<ohci_xfer> ox_next; /* in progress */
    /* In the order of the transfer; of a control transfer, the last one is the status stage's. */
    ohci_soft_td **ox_stds;
    std::size_t ox_nstd;
    ohci_soft_td *ox_last;      /* of those in use */
    const ohci_soft_td *ox_end; /* with which the controller stopped; null: it goes on */
};

struct ohci_pipe : usbd_pipe {
    ohci_soft_ed *sed;
    ohci_soft_td *tail; /* ends the queue, and begins the next transfer */
    ohci_soft_ed *head; /* behind which `sed` hangs */
    usb_dma reqdma;     /* the setup packet */
    bool begin_anew;    /* the next transfer begins with DATA0 */
    unsigned nslots;    /* frames of 32 in which an interrupt endpoint is asked */
    unsigned pos;       /* the node of the tree that an interrupt endpoint hangs on */
    /* Isochronous: the frame behind the last transfer's, and how many the controller has. */
    std::uint16_t next_frame;
    unsigned inuse;
};

struct ohci_softc {
    /* Filled in by the attachment, with the DMA tag of `sc_bus`. */
    device *sc_dev;
    const bus_space_tag *sc_iot;
    bus_space_handle sc_ioh;
    bus_size_t sc_size;

    usbd_bus sc_bus;
    kmutex sc_lock;
    kmutex sc_intr_lock;
    void *sc_rhsc_si;
    callout sc_tmo_rhsc;

    usb_dma sc_hccadma;
    ohci_hcca *sc_hcca;
    ohci_soft_ed *sc_eds[OHCI_NO_EDS];
    unsigned sc_bws[OHCI_NO_INTRS] GUARDED_BY(usb_lock); /* interrupt endpoints below each leaf */
    ohci_soft_ed *sc_isoc_head, *sc_ctrl_head, *sc_bulk_head;
    std::uint32_t sc_eintrs GUARDED_BY(sc_intr_lock);

    ohci_soft_td *sc_hash_tds[OHCI_HASH_SIZE] GUARDED_BY(usb_lock);
    tailq<ohci_xfer, &ohci_xfer::ox_next> sc_running GUARDED_BY(usb_lock);
    usb_descriptor_pool<ohci_soft_ed, 48> sc_freeeds;
    usb_descriptor_pool<ohci_soft_td, 64> sc_freetds;
    pool_cache_of<ohci_xfer> *sc_xferpool;

    unsigned sc_noport;
    std::uint32_t sc_control; /* while it is suspended */
    unsigned sc_overrun_cnt;
    timeval sc_overrun_ntc; /* when the last ones were reported */
    device *sc_child;
    /* By an error: no transfer ends any more. */
    bool sc_halted WRITES_GUARDED_BY(sc_intr_lock);
    bool sc_dying;
};

inline ohci_softc *ohci_of(const usbd_bus *bus)
{
    return static_cast<ohci_softc *>(bus->ub_hcpriv);
}

inline ohci_pipe *ohci_pipe_of(const usbd_xfer *xfer)
{
    return static_cast<ohci_pipe *>(xfer->ux_pipe);
}
inline kmutex *lock_of(ohci_softc *sc) RETURNS_LOCK(usb_lock)
{
    return &sc->sc_lock;
}

/* Or the bus is polled, and nobody else runs. */
inline bool ohci_is_locked(const ohci_softc *sc)
{
    return sc->sc_bus.ub_usepolling || mutex_owned(&sc->sc_lock);
}

inline void ohci_barrier(const ohci_softc *sc)
{
    bus_space_barrier(sc->sc_iot, sc->sc_ioh, 0, sc->sc_size,
                      BUS_SPACE_BARRIER_READ | BUS_SPACE_BARRIER_WRITE);
}
inline std::uint32_t ohci_read(const ohci_softc *sc, unsigned reg)
{
    ohci_barrier(sc);
    return bus_space_read_4(sc->sc_iot, sc->sc_ioh, reg);
}
inline void ohci_write(ohci_softc *sc, unsigned reg, std::uint32_t value)
{
    ohci_barrier(sc);
    bus_space_write_4(sc->sc_iot, sc->sc_ioh, reg, value);
}

extern "C" {
/* For attachments. */
int ohci_init(ohci_softc *); /* EOPNOTSUPP, EIO, ENOMEM */
int ohci_intr(void *softc);
int ohci_activate(device *, devact);
void ohci_childdet(device *, device *child);
int ohci_detach(ohci_softc *, int flags);
bool ohci_suspend(device *, const pmf_qual *);
bool ohci_resume(device *, const pmf_qual *);
bool ohci_shutdown(device *, int flags);
}

/* Between the files of the driver. */
extern const usbd_pipe_methods ohci_device_ctrl_methods, ohci_device_data_methods,
    ohci_device_isoc_methods;

void ohci_enable_intrs(ohci_softc *, std::uint32_t);
void ohci_halt(ohci_softc *, const char *why);

/* Wait until the controller has seen every change; it halts if it does not. */
void ohci_wait_for_frames(ohci_softc *) LETS_GO(usb_lock);

/* Descriptors, zeroed but for what the driver knows of them; null: no memory. */
ohci_soft_ed *ohci_alloc_sed(ohci_softc *);
ohci_soft_td *ohci_alloc_std(ohci_softc *);
void ohci_free_sed(ohci_softc *, ohci_soft_ed *) REQUIRES(usb_lock);
void ohci_free_std(ohci_softc *, ohci_soft_td *) REQUIRES(usb_lock);
void ohci_hash_add_td(ohci_softc *, ohci_soft_td *) REQUIRES(usb_lock);
void ohci_hash_rem_td(ohci_softc *, ohci_soft_td *) REQUIRES(usb_lock);
ohci_soft_td *ohci_hash_find_td(const ohci_softc *, std::uint32_t physaddr) REQUIRES(usb_lock);

/* Transfers of every kind. */
int ohci_alloc_stds(ohci_xfer *, std::size_t count); /* ENOMEM */
void ohci_link_td(ohci_soft_td *, ohci_soft_td *next);
/* All but moving the queue's end. */
void ohci_begin(ohci_softc *, ohci_xfer *, ohci_soft_td *last) REQUIRES(usb_lock);
void ohci_device_fini(usbd_xfer *);
void ohci_device_done(usbd_xfer *);
usbd_status ohci_isoc_collect(ohci_xfer *); /* how it went, from the TDs */

void ohci_add_ed(ohci_soft_ed *, ohci_soft_ed *head);

usbd_status ohci_open(usbd_pipe *);
int ohci_roothub_ctrl(usbd_bus *, const usb_device_request *, void *, int length);
void ohci_rhsc_softint(void *softc);
void ohci_rhsc_enable(void *softc);
void ohci_softintr(usbd_bus *) REQUIRES(usb_lock);
void ohci_abortx(usbd_xfer *) LETS_GO(usb_lock);
void ohci_close(usbd_pipe *) LETS_GO(usb_lock);
void ohci_clear_toggle(usbd_pipe *);
