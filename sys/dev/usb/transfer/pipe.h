/*
 * Pipes and transfers: how drivers talk to the endpoints of a device.
 *
 * A transfer is created once, for a pipe and a largest length, with a buffer that the host
 * controller reaches; then, as often as needed, it is set up and started. It is busy (the
 * driver's) or on its pipe's queue. The status of one on the queue is USBD_NOT_STARTED until the
 * controller has it, then USBD_IN_PROGRESS, and then whoever changes it first ends the transfer:
 * the controller, a time-out, or an abort. The others leave it alone.
 *
 * Most pipes are serialised: the controller has the first transfer of the queue only. Of an
 * isochronous one it has them all. They end in the order of the queue, one at a time.
 *
 * The bus's lock guards all of it. Callbacks run without it, in the bus's soft interrupt.
 */
#pragma once

#include "dev/usb/bus/task.h"
#include "dev/usb/status.h"
#include "dev/usb/transfer/dma.h"
#include "dev/usb/wire.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/time/timer/callout.h"

struct lwp;
struct usbd_bus;
struct usbd_device;
struct usbd_endpoint;
struct usbd_interface;
struct usbd_pipe;
struct usbd_pipe_methods;
struct usbd_xfer;

using usbd_callback = void (*)(usbd_xfer *, void *argument, usbd_status);

enum : unsigned {                        /* of transfers */
                  USBD_SYNC_XFER = 0x02, /* usbd_transfer() waits for the end */
                  USBD_SHORT_OK = 0x04,  /* fewer bytes are no error */
                  USBD_FORCE_SHORT_XFER =
                      0x08,              /* end with a short packet, an empty one if need be */
                  USBD_SYNC_INTR = 0x10, /* a signal ends the wait, and the transfer */
};
enum : unsigned {                        /* of pipes */
                  USBD_EXCLUSIVE = 0x01, /* nobody else may use the endpoint */
};
/* For both: the callback needs no big kernel lock. */
inline constexpr unsigned USBD_CB_MPSAFE = 0x80;

inline constexpr std::uint32_t USBD_NO_TIMEOUT = 0;
inline constexpr std::uint32_t USBD_DEFAULT_TIMEOUT = 5000; /* of requests */
inline constexpr int USBD_DEFAULT_INTERVAL = -1;            /* as the endpoint says */

enum : std::uint8_t { /* `ux_state`; what else a controller keeps there means: free */
                      XFER_BUSY = 0x55,
                      XFER_ONQU = 0x9e,
};
enum : std::uint8_t { URQ_REQUEST = 0x01 };

LOCK_KIND(usb_lock); /* `ub_lock` of whatever bus, which its controller's driver has as `sc_lock` */

/* A host controller's transfer begins with this. */
struct usbd_xfer {
    usbd_pipe *ux_pipe;
    void *ux_priv;
    void *ux_buffer; /* the driver's; null: it uses `ux_buf` */
    kcondvar ux_cv;  /* who waits for the end */
    std::uint32_t ux_length;
    std::uint32_t ux_actlen;
    std::uint16_t ux_flags;
    std::uint32_t ux_timeout; /* in milliseconds */
    usbd_status ux_status WRITES_GUARDED_BY(usb_lock);
    usbd_callback ux_callback;
    volatile bool ux_done WRITES_GUARDED_BY(usb_lock);
    std::uint8_t ux_state WRITES_GUARDED_BY(usb_lock);
    usb_device_request ux_request; /* if URQ_REQUEST is set */
    std::uint16_t *ux_frlengths;   /* isochronous: bytes of each frame */
    std::uint32_t ux_nframes;
    const usbd_pipe_methods *ux_methods;
    usbd_bus *ux_bus;
    usb_dma ux_dmabuf;
    void *ux_buf; /* the transfer's own memory */
    std::uint32_t ux_bufsize;
    std::uint8_t ux_rqflags;
    tailq_link<usbd_xfer> ux_next GUARDED_BY(usb_lock);
    usb_task ux_aborttask;
    callout ux_callout;
    bool ux_timeout_set GUARDED_BY(usb_lock);   /* the callout or the task may still act */
    bool ux_timeout_reset GUARDED_BY(usb_lock); /* it shall begin again instead */
};

/* A host controller's pipe begins with this. */
struct usbd_pipe {
    usbd_interface *up_iface; /* null: the default pipe */
    usbd_device *up_dev;
    usbd_endpoint *up_endpoint;
    bool up_running GUARDED_BY(usb_lock);  /* the controller has a transfer */
    bool up_aborting GUARDED_BY(usb_lock); /* no new ones */
    bool up_serialise;                     /* the controller gets one at a time */
    bool up_repeat;                        /* what has ended begins again */
    tailq<usbd_xfer, &usbd_xfer::ux_next> up_queue GUARDED_BY(usb_lock);
    usb_task up_async_task; /* clears a halt */
    usbd_xfer *up_intrxfer; /* the one that repeats */
    int up_interval;
    unsigned up_flags;
    usbd_xfer *up_callingxfer GUARDED_BY(usb_lock); /* its callback runs */
    kcondvar up_callingcv; /* that has changed, or the queue, or `up_sleepers` */
    unsigned up_sleepers GUARDED_BY(usb_lock); /* threads that wait for a transfer */
    lwp *up_abortlwp GUARDED_BY(usb_lock);
    const usbd_pipe_methods *up_methods;
};

/* What a controller does with the transfers of a pipe. Unless it says else, with the bus's lock. */
struct usbd_pipe_methods {
    int (*upm_init)(usbd_xfer *);  /* without the lock; may be null */
    void (*upm_fini)(usbd_xfer *); /* without the lock; may be null */
    /* Of a transfer on the queue. USBD_IN_PROGRESS; else it has ended, or never begun. */
    usbd_status (*upm_transfer)(usbd_xfer *);
    usbd_status (*upm_start)(usbd_xfer *);
    void (*upm_abort)(usbd_xfer *);
    void (*upm_close)(usbd_pipe *);
    void (*upm_cleartoggle)(usbd_pipe *); /* without the lock */
    void (*upm_done)(usbd_xfer *);        /* just before the callback */
};

extern "C" {
/* Pipes. A controller's pipe record is made and freed here. */
usbd_status usbd_open_pipe(usbd_interface *, std::uint8_t address, unsigned flags, usbd_pipe **);
usbd_status usbd_open_pipe_ival(usbd_interface *, std::uint8_t address, unsigned flags,
                                usbd_pipe **, int interval);
usbd_status usbd_setup_pipe(usbd_device *, usbd_interface *, usbd_endpoint *, int interval,
                            usbd_pipe **);
usbd_status usbd_setup_pipe_flags(usbd_device *, usbd_interface *, usbd_endpoint *, int interval,
                                  usbd_pipe **, unsigned flags);
void usbd_close_pipe(usbd_pipe *);
void usbd_kill_pipe(usbd_pipe *);
void usbd_abort_pipe(usbd_pipe *); /* ends every transfer; the pipe stays usable */
/* The system has panicked, and nobody ends what was being done to the pipe. */
void usbd_take_over_pipe(usbd_pipe *);
void usbd_abort_default_pipe(usbd_device *);
void usbd_suspend_pipe(usbd_pipe *); /* the same, and refuses new ones */
void usbd_resume_pipe(usbd_pipe *);
usbd_status usbd_clear_endpoint_stall(usbd_pipe *);
void usbd_clear_endpoint_stall_async(usbd_pipe *);
void usbd_clear_endpoint_toggle(usbd_pipe *);

/* Who uses an interface and its endpoints. */
usbd_status usbd_iface_lock(usbd_interface *); /* to reconfigure it; USBD_IN_USE */
void usbd_iface_unlock(usbd_interface *);
void usbd_iface_exlock(usbd_interface *); /* nobody can be using it */
bool usbd_iface_locked(usbd_interface *);
usbd_status usbd_iface_piperef(usbd_interface *);
void usbd_iface_pipeunref(usbd_interface *);
usbd_status usbd_endpoint_acquire(usbd_device *, usbd_endpoint *, unsigned flags);
void usbd_endpoint_release(usbd_device *, usbd_endpoint *);

/* Transfers. Creating one gives an error number; the rest are USB's. */
int usbd_create_xfer(usbd_pipe *, std::size_t length, unsigned flags, unsigned frames,
                     usbd_xfer **);
void usbd_destroy_xfer(usbd_xfer *);
void usbd_setup_xfer(usbd_xfer *, void *argument, void *buffer, std::uint32_t length,
                     unsigned flags, std::uint32_t timeout, usbd_callback);
void usbd_setup_isoc_xfer(usbd_xfer *, void *argument, std::uint16_t *lengths, unsigned frames,
                          unsigned flags, usbd_callback);
void usbd_get_xfer_status(usbd_xfer *, void **argument, void **buffer, std::uint32_t *length,
                          usbd_status *); /* each may be null */
usbd_status usbd_transfer(usbd_xfer *);
usbd_status usbd_sync_transfer(usbd_xfer *);
usbd_status usbd_sync_transfer_sig(usbd_xfer *);

/* For host controllers, with the bus's lock or while the bus is polled. */
void usb_transfer_complete(usbd_xfer *) REQUIRES(usb_lock);
/* False: somebody else is ending it, or one before it, and then the soft interrupt comes again. */
bool usbd_xfer_trycomplete(usbd_xfer *) REQUIRES(usb_lock);
void usbd_xfer_abort(usbd_xfer *) LETS_GO(usb_lock);
void usbd_xfer_schedule_timeout(usbd_xfer *) REQUIRES(usb_lock);

/* Shared by the files of this room. */
void usbd_xfer_cancel_timeout_async(usbd_xfer *) REQUIRES(usb_lock);
void usbd_xfer_forget_timeout(usbd_xfer *); /* and wait until nothing of it runs */
void usbd_xfer_timeout(void *xfer);
void usbd_xfer_timeout_task(void *xfer);

/* The debugger's commands "show usbxfer" and "show usbxferlist"; they ignore the last two. */
void db_show_usbxfer(std::uint32_t address, bool have_address, std::uint32_t count,
                     const char *modifier);
void db_show_usbxferlist(std::uint32_t address, bool have_address, std::uint32_t count,
                         const char *modifier);
}

/* A request to the device on its default pipe, and its data. */
struct usbd_request_setup {
    usb_device_request request;
    void *buffer = nullptr;
    std::uint32_t length = 0;
    unsigned flags = 0;
    std::uint32_t timeout = USBD_DEFAULT_TIMEOUT;
    usbd_callback callback = nullptr;
    void *argument = nullptr;
};
extern "C" void usbd_setup_default_xfer(usbd_xfer *, usbd_device *, const usbd_request_setup &);

/* The other form of opening: a transfer that begins again each time it has ended. */
struct usbd_repeated_transfer {
    std::uint8_t address;
    void *buffer;
    std::uint32_t length;
    unsigned flags;
    usbd_callback callback;
    void *argument;
    int interval = USBD_DEFAULT_INTERVAL;
};
extern "C" usbd_status usbd_open_pipe_intr(usbd_interface *, const usbd_repeated_transfer &,
                                           usbd_pipe **);

inline void *usbd_get_buffer(usbd_xfer *xfer)
{
    return xfer->ux_buf;
}
inline usbd_device *usbd_pipe2device_handle(usbd_pipe *pipe)
{
    return pipe->up_dev;
}
bool usbd_xfer_isread(const usbd_xfer *);
