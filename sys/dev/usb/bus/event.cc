/*
 * Queues USB events for programs to read. The usbd_add functions and usb_add_event() each fill in
 * an entry, and enqueue_event() stamps it, appends it and tells whoever is interested: a sleeping
 * reader, those who poll, and by way of a soft interrupt the process that wants SIGIO.
 * usb_wait_event() takes the oldest entry out, while polling and the knote filter only look at the
 * count. usb_event_init() has to run before the first event.
 */
#include "dev/usb/bus/event.h"
#include "abi/errno.h"
#include "dev/tree/device.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/identity.h"
#include "io/descriptor/select.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/signal/signal.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"

namespace
{

constexpr int MAXEVENTS = 100;

// Allocated by whoever adds the event, and freed by usb_get_next_event() when it leaves the queue.
struct queued_event {
    usb_event ue;
    simpleq_link<queued_event> next;
};

} // namespace

static constinit kmutex usb_event_lock = {};
static constinit simpleq<queued_event, &queued_event::next> usb_events GUARDED_BY(usb_event_lock);
static constinit int usb_nevents GUARDED_BY(usb_event_lock) = 0;
static constinit kcondvar usb_event_cv = {};
static constinit selinfo usb_selevent GUARDED_BY(usb_event_lock) = {};

/* A number, not a pointer: the process may end before the device is closed. */
static constinit pid_t usb_async_proc GUARDED_BY(proc_lock) = 0;
static constinit void *usb_async_sih = nullptr;

// Finds the process by its number under `proc_lock`; if it has ended since, nobody gets the
// signal.
static void usb_async_intr(void *)
{
    mutex_guard guard(proc_lock);
    if (proc *p = usb_async_proc ? proc_find(usb_async_proc) : nullptr)
        psignal(p, SIGIO);
}

void usb_event_init()
{
    selinit(&usb_selevent);
    cv_init(&usb_event_cv, "usbrea");
    usb_async_sih = softint_establish(SOFTINT_BIO | SOFTINT_MPSAFE, usb_async_intr, nullptr);
}

/* Moves the oldest one to `ue`, if that is not null. */
static bool usb_get_next_event(usb_event *ue) REQUIRES(usb_event_lock)
{
    if (usb_nevents <= 0)
        return false;
    queued_event *event = usb_events.pop_front();
    // Setting the count to 0 makes it agree with the empty list again, so that readers go to
    // sleep.
    if (!event) {
        printf("usb: usb_nevents got out of sync! %d\n", usb_nevents);
        usb_nevents = 0;
        return false;
    }
    if (ue)
        *ue = event->ue;
    kmem_delete(event);
    usb_nevents--;
    return true;
}

static void enqueue_event(int type, queued_event *event)
{
    // The time is taken before the lock, so two events added at once may be queued in the other
    // order. Microseconds become nanoseconds: 250000 turn into 250000000.
    timeval now;
    microtime(&now);
    event->ue.ue_type = type;
    event->ue.ue_time = {now.tv_sec, now.tv_usec * 1000, 0};

    mutex_guard guard(usb_event_lock);
    // The new event is counted before it is in the list. With 99 waiting the count reaches 100,
    // the oldest is dropped, and 99 remain with the new one.
    if (++usb_nevents >= MAXEVENTS)
        usb_get_next_event(nullptr);
    usb_events.push_back(event);
    cv_signal(&usb_event_cv);
    // The lock is held here, and the hint lets the filter know that it must not take it again.
    selnotify(&usb_selevent, 0, NOTE_SUBMIT);
    // The signal itself needs `proc_lock`, which is left to the soft interrupt.
    if (read_unlocked(usb_async_proc) != 0) { /* the interrupt looks again */
        kpreempt_guard no_preemption;
        softint_schedule(usb_async_sih);
    }
}

void usb_add_event(int type, const usb_event &what)
{
    auto *event = kmem_new<queued_event>();
    event->ue = what;
    enqueue_event(type, event);
}

void usbd_add_bus_event(int type, device *bus)
{
    auto *event = kmem_new<queued_event>();
    event->ue.ue_bus = device_unit(bus);
    enqueue_event(type, event);
}

void usbd_add_dev_event(int type, usbd_device *dev)
{
    auto *event = kmem_new<queued_event>();
    usbd_fill_deviceinfo(dev, &event->ue.ue_device, false);
    enqueue_event(type, event);
}

void usbd_add_drv_event(int type, usbd_device *dev, device *driver)
{
    auto *event = kmem_new<queued_event>();
    event->ue.ue_driver.ue_cookie = dev->ud_cookie;
    strncpy(event->ue.ue_driver.ue_devname, device_xname(driver),
            sizeof(event->ue.ue_driver.ue_devname));
    enqueue_event(type, event);
}

int usb_wait_event(usb_event *ue, bool nonblocking)
{
    mutex_guard guard(usb_event_lock);
    // Another reader may have taken the event before this one got the lock back, so it looks again
    // after each sleep.
    while (!usb_get_next_event(ue)) {
        if (nonblocking)
            return EWOULDBLOCK;
        if (int error = cv_wait_sig(&usb_event_cv, &usb_event_lock))
            return error;
    }
    return 0;
}

int usb_poll_events(int events, lwp *l)
{
    const int asked = events & (POLLIN | POLLRDNORM);
    if (!asked)
        return 0;
    // Looking and registering happen under one hold of the lock, so no event can slip in between
    // unnoticed.
    mutex_guard guard(usb_event_lock);
    if (usb_nevents > 0)
        return asked;
    selrecord(l, &usb_selevent);
    return 0;
}

static void filt_usbrdetach(knote *kn)
{
    mutex_guard guard(usb_event_lock);
    selremove_knote(&usb_selevent, kn);
}

static int filt_usbread(knote *kn, long hint)
{
    const filter_guard guard(usb_event_lock, hint);
    if (usb_nevents == 0)
        return 0;
    // The size of one event, however many are waiting.
    kn->kn_kevent.data = sizeof(usb_event);
    return 1;
}

static constinit const filterops usbread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_usbrdetach,
    .f_event = filt_usbread,
};

int usb_watch_events(knote *kn)
{
    if (kn->kn_kevent.filter != EVFILT_READ)
        return EINVAL;
    kn->kn_fop = &usbread_filtops;
    mutex_guard guard(usb_event_lock);
    return selrecord_knote(&usb_selevent, kn);
}

// There is one such process for the whole system; a later call replaces the earlier.
void usb_set_async(pid_t pid)
{
    mutex_guard guard(proc_lock);
    usb_async_proc = pid;
}
