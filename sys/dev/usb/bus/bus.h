/*
 * A USB bus, and what it asks of its host controller.
 *
 * The controller's driver keeps the record, fills in the part that is marked, and attaches a
 * `usb` device on it. `ub_lock`, the controller's own mutex, guards pipes, transfers and the
 * table of devices.
 *
 * Devices come and go under `ub_explore_lock`, and so whoever holds it may use a device that it
 * found in the table. It is taken before all others, and held while devices are configured.
 */
#pragma once

#include "dev/usb/transfer/pipe.h"

struct device;
struct usbd_port;

enum usb_revision : int {
    USBREV_UNKNOWN = 0,
    USBREV_PRE_1_0 = 1,
    USBREV_1_0 = 2,
    USBREV_1_1 = 3,
    USBREV_2_0 = 4,
    USBREV_3_0 = 5,
    USBREV_3_1 = 6,
};

inline constexpr unsigned USB_MAX_DEVICES = 128; /* addresses; nobody has 0 for long */
inline constexpr std::uint8_t USB_ROOTHUB_ADDRESS = 1;

struct usbd_bus_methods {
    usbd_status (*ubm_open)(usbd_pipe *); /* chooses its methods */
    void (*ubm_softint)(usbd_bus *);      /* completes what has ended; locked, or polled */
    void (*ubm_dopoll)(usbd_bus *);       /* looks once whether anything has */
    usbd_xfer *(*ubm_allocx)(usbd_bus *, unsigned frames);
    void (*ubm_freex)(usbd_bus *, usbd_xfer *);
    void (*ubm_abortx)(usbd_xfer *); /* locked; then the hardware does not touch it any more */
    bool (*ubm_dying)(usbd_bus *);   /* locked */
    void (*ubm_getlock)(usbd_bus *, kmutex **);
    /* Instead of usbd_new_device(); or null. */
    usbd_status (*ubm_newdev)(device *parent, usbd_bus *, int depth, usb_speed, int port,
                              usbd_port *);
    /*
     * A request to the root hub, for which `length` bytes of an answer are there already; -1: it
     * is unknown. The length of the final answer, or -1. May sleep.
     */
    int (*ubm_rhctrl)(usbd_bus *, const usb_device_request *, void *data, int length);
};

struct usbd_bus {
    void *ub_hcpriv;        /* the controller's */
    std::uint8_t ub_rhaddr; /* of the root hub */
    std::uint8_t ub_rhconf;

    /* Filled in by the controller. */
    usb_revision ub_revision;
    const usbd_bus_methods *ub_methods;
    std::size_t ub_pipesize;
    bool ub_usedma;
    unsigned ub_dmaflags; /* of transfer buffers; they are never coherent */
    bus_dma_tag *ub_dmatag;

    kmutex *ub_lock;
    kmutex ub_explore_lock GUARDS("the devices on the bus");
    usbd_device *ub_roothub;
    usbd_xfer *ub_rhxfer GUARDED_BY(usb_lock); /* the request that `ubm_rhctrl` works on */
    kcondvar ub_rhxfercv;
    usbd_xfer *ub_rhintrxfer GUARDED_BY(usb_lock); /* waits for a change of a root port */
    usbd_device *ub_devices[USB_MAX_DEVICES] WRITES_GUARDED_BY(usb_lock);
    kcondvar ub_needsexplore_cv;
    bool ub_needsexplore GUARDED_BY(usb_lock);
    bool ub_explorelater GUARDED_BY(usb_lock); /* the same, once others had the explore lock */
    /* Above 0: nothing may sleep, completions run where they are found, nobody else runs. */
    std::int8_t ub_usepolling;
    device *ub_usbctl;
    std::uint32_t ub_stats[4]; /* completed transfers, by type of endpoint */
    void *ub_soft;
};

inline kmutex *lock_of(const usbd_bus *bus) RETURNS_LOCK(usb_lock)
{
    return bus->ub_lock;
}

/* Gives up the bus's lock for a scope. While the bus is polled nobody has it. */
class bus_unlocked
{
public:
    explicit bus_unlocked(const usbd_bus *bus) : lock_(bus->ub_usepolling ? nullptr : lock_of(bus))
    {
        if (lock_)
            mutex_exit(lock_);
    }
    ~bus_unlocked()
    {
        if (lock_)
            mutex_enter(lock_);
    }
    bus_unlocked(const bus_unlocked &) = delete;
    bus_unlocked &operator=(const bus_unlocked &) = delete;

private:
    kmutex *lock_;
};

extern "C" {
int usbctlprint(void *aux, const char *parent); /* for attaching the bus */

/* From a controller's interrupt handler: something has ended. */
void usb_schedsoftintr(usbd_bus *);

void usb_needs_explore(usbd_device *);
void usb_needs_reattach(usbd_device *);   /* let other drivers try */
void usb_explore_port_later(usbd_port *); /* in the event thread, for a device that is silent */
bool usb_in_event_thread(device *);

void usbd_set_polling(usbd_device *, bool on);
void usbd_dopoll(usbd_interface *);

/* Sleeps, or is busy where nothing can sleep. */
void usb_delay_ms(usbd_bus *, unsigned ms);
void usb_delay_ms_locked(usbd_bus *, unsigned ms, kmutex *lock) LETS_GO(*lock);
void usbd_delay_ms(usbd_device *, unsigned ms);
void usbd_delay_ms_locked(usbd_device *, unsigned ms, kmutex *lock) LETS_GO(*lock);

/* Shall a driver say now what it may have to say often? Four times a second, at most. */
bool usbd_ratecheck(timeval *last);

/* For a driver whose device is gone: wait, up to a minute, until nobody uses it any more. */
void usb_detach_waitold(device *);
void usb_detach_wakeupold(device *);
}
