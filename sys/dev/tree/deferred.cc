/*
 * Configuration that has to wait: for the parent, for interrupts, or for the root file system;
 * and start-up, which waits for all of it.
 */
#include "abi/errno.h"
#include "dev/root/root.h"
#include "dev/switch/conf.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/startup.h"
#include "dev/tree/twiddle.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"

struct deferred_config {
    tailq_link<deferred_config> dc_queue;
    device *dc_dev;
    void (*dc_func)(device *);
};
using deferred_queue = tailq<deferred_config, &deferred_config::dc_queue>;

struct finalize_hook {
    tailq_link<finalize_hook> f_list;
    int (*f_func)(device *);
    device *f_dev;
};

static constinit deferred_queue deferred_config_queue;
static constinit deferred_queue interrupt_config_queue;
static constinit deferred_queue mountroot_config_queue;
static constinit tailq<device, &device::dv_pending_list> config_pending;
static constinit tailq<finalize_hook, &finalize_hook::f_list> config_finalize_list;
static constinit bool config_finalize_done = false;
constinit bool root_is_mounted = false;

static constexpr int INTERRUPT_THREADS = 8;
static constexpr int MOUNTROOT_THREADS = 2;
static constinit lwp *mountroot_config_lwpids[MOUNTROOT_THREADS] = {};

static void config_hold(device *dev)
{
    KASSERTMSG(dev->dv_pending < INT32_MAX, "%s: excess config_pending_incr", device_xname(dev));
    if (dev->dv_pending++ == 0)
        config_pending.push_back(dev);
}

void config_pending_incr(device *dev)
{
    mutex_guard guard(config_misc_lock);
    config_hold(dev);
}

void config_pending_decr(device *dev)
{
    mutex_guard guard(config_misc_lock);
    KASSERTMSG(dev->dv_pending > 0, "%s: excess config_pending_decr", device_xname(dev));
    if (--dev->dv_pending == 0) {
        config_pending.remove(dev);
        cv_broadcast(&config_misc_cv);
    }
}

/* The device is held until its turn, but not for the root, which start-up waits for. */
static void defer_configuration(deferred_queue &queue, device *dev, void (*function)(device *),
                                const char *caller)
{
    auto *dc = kmem_new<deferred_config>();
    dc->dc_dev = dev;
    dc->dc_func = function;
    if (&queue != &mountroot_config_queue)
        config_pending_incr(dev);

    mutex_guard guard(config_misc_lock);
    for (const deferred_config &other : queue)
        if (other.dc_dev == dev)
            panic("%s: deferred twice", caller);
    queue.push_back(dc);
}

void config_defer(device *dev, void (*function)(device *))
{
    if (!dev->dv_parent)
        panic("config_defer: can't defer config of a root device");
    defer_configuration(deferred_config_queue, dev, function, "config_defer");
}

void config_interrupts(device *dev, void (*function)(device *))
{
    if (cold)
        defer_configuration(interrupt_config_queue, dev, function, "config_interrupts");
    else
        function(dev);
}

void config_mountroot(device *dev, void (*function)(device *))
{
    if (root_is_mounted)
        function(dev);
    else
        defer_configuration(mountroot_config_queue, dev, function, "config_mountroot");
}

static deferred_config *find_child_of(deferred_queue &queue, const device *parent)
{
    for (deferred_config &dc : queue)
        if (!parent || dc.dc_dev->dv_parent == parent)
            return &dc;
    return nullptr;
}

/* The first of the parent's children that waits here, with a hold; null: there is none. */
static deferred_config *take_child_of(deferred_queue &queue, const device *parent)
{
    mutex_guard guard(config_misc_lock);
    while (deferred_config *dc = find_child_of(queue, parent)) {
        /* Who detaches the device knows soon whether it stays. */
        if (dc->dc_dev->dv_detaching) {
            cv_wait(&config_misc_cv, &config_misc_lock);
            continue;
        }
        queue.remove(dc);
        if (&queue == &mountroot_config_queue)
            config_hold(dc->dc_dev);
        return dc;
    }
    return nullptr;
}

/* Nothing else is left of a device that goes: what waits for the parent or for interrupts holds. */
void config_forget_deferred(device *dev)
{
    mutex_guard guard(config_misc_lock);
    for (deferred_config &dc : mountroot_config_queue)
        if (dc.dc_dev == dev) {
            mountroot_config_queue.remove(&dc);
            kmem_delete(&dc);
            return;
        }
}

/* Whatever runs may defer more, or take back what waits: begin anew each time. */
static void process_deferred(deferred_queue &queue, const device *parent)
{
    while (deferred_config *dc = take_child_of(queue, parent)) {
        dc->dc_func(dc->dc_dev);
        config_pending_decr(dc->dc_dev);
        kmem_delete(dc);
    }
}

void config_process_deferred_children(device *parent)
{
    process_deferred(deferred_config_queue, parent);
}

void config_deferred(device *parent)
{
    process_deferred(deferred_config_queue, parent);
    process_deferred(interrupt_config_queue, parent);
    process_deferred(mountroot_config_queue, parent);
}

static void interrupt_thread(void *)
{
    while (deferred_config *dc = take_child_of(interrupt_config_queue, nullptr)) {
        dc->dc_func(dc->dc_dev);
        if (!(dc->dc_dev->dv_flags & DVF_POWER_HANDLERS))
            aprint_debug_dev(dc->dc_dev, "WARNING: power management not supported\n");
        config_pending_decr(dc->dc_dev);
        kmem_delete(dc);
    }
    kthread_exit(0);
}

void config_create_interruptthreads()
{
    for (int i = 0; i < INTERRUPT_THREADS; i++)
        kthread_create({.function = interrupt_thread}, nullptr, "configintr");
}

static void mountroot_thread(void *)
{
    process_deferred(mountroot_config_queue, nullptr);
    kthread_exit(0);
}

void config_create_mountrootthreads()
{
    root_is_mounted = true;
    for (lwp *&thread : mountroot_config_lwpids)
        if (kthread_create({.function = mountroot_thread, .flags = KTHREAD_MUSTJOIN}, &thread,
                           "configroot"))
            thread = nullptr;
}

void config_finalize_mountroot()
{
    for (int i = 0; i < MOUNTROOT_THREADS; i++)
        if (lwp *thread = mountroot_config_lwpids[i])
            if (int error = kthread_join(thread))
                printf("%s: thread %x joined with error %d\n", __func__, unsigned(i), error);
}

int config_finalize_register(device *dev, int (*function)(device *))
{
    if (config_finalize_done) {
        while (function(dev) != 0)
            continue;
        return 0;
    }
    auto *hook = kmem_new<finalize_hook>();
    hook->f_func = function;
    hook->f_dev = dev;

    mutex_guard guard(config_misc_lock);
    for (const finalize_hook &other : config_finalize_list)
        if (other.f_func == function && other.f_dev == dev) {
            kmem_delete(hook);
            return EEXIST;
        }
    config_finalize_list.push_back(hook);
    return 0;
}

/* Every second, but only once a minute for those who do not want to know so much. */
static void list_pending(unsigned *since)
{
    auto print = aprint_debug;
    if (getticks() - *since >= 60u * hz) {
        print = aprint_normal;
        *since = getticks();
    }
    print("waiting for devices:");
    for (device &dev : config_pending)
        print(" %s", device_xname(&dev));
    print("\n");
}

static void wait_for_devices()
{
    unsigned since = getticks();
    const unsigned start = since;
    mutex_guard guard(config_misc_lock);
    while (!config_pending.empty()) {
        if (getticks() - start >= unsigned(hz))
            list_pending(&since);
        cv_timedwait(&config_misc_cv, &config_misc_lock, hz);
    }
}

/* Until none of them has attached anything that may help another. */
static void run_finalizers()
{
    int progress;
    do {
        progress = 0;
        for (finalize_hook &hook : config_finalize_list)
            progress |= hook.f_func(hook.f_dev);
    } while (progress);

    config_finalize_done = true;
    while (finalize_hook *hook = config_finalize_list.pop_front())
        kmem_delete(hook);
}

void config_finalize()
{
    wait_for_devices();
    for (const pdevinit_entry *pdev = pdevinit; pdev->pdev_attach; pdev++)
        pdev->pdev_attach(pdev->pdev_count);
    run_finalizers();

    const int errors = aprint_get_error_count();
    config_twiddle_end();
    if (errors)
        printf("WARNING: %d error%s while detecting hardware; check system log.\n", errors,
               errors == 1 ? "" : "s");
}
