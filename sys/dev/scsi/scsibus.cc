/*
 * Attaches a SCSI bus to an adapter's channel, finds its devices in a kernel thread, and offers a
 * control device for later scans and detaches. Attaching puts the channel in a global queue under
 * scsibus_qlock and starts the thread, which probes once its channel is at the head, so these
 * first probes run one at a time in queue order. Until its probe is over, a bus holds an adapter
 * reference and a pending-configuration count. Detaching waits for the thread, revokes the control
 * device, and removes the devices before it tears down the channel.
 */
#include "abi/errno.h"
#include "dev/power/pmf.h"
#include "dev/scsi/bus.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/sync/once.h"
#include "kern/thread/head.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/vnode/vnode.h"

static constexpr int SCSI_DELAY = 2; /* seconds, for devices to come to themselves */
static constexpr int MOST_OPENINGS = 256;
static constexpr unsigned SCSIBUSF_OPEN = 0x1;

/* Channels wait here for their turn. */
struct scsi_initq {
    scsipi_channel *sc_channel;
    tailq_link<scsi_initq> scsi_initq;
};

// An entry stays queued for the whole probe, not just while its channel waits.
static constinit tailq<scsi_initq, &scsi_initq::scsi_initq> scsi_initq_head;
static constinit kmutex scsibus_qlock = {};
static constinit kcondvar scsibus_qcv = {};
static constinit once_t scsibus_once = {};

static int scsibus_init()
{
    mutex_init(&scsibus_qlock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&scsibus_qcv, "scsinitq");
    return 0;
}

int scsiprint(void *argument, const char *parent)
{
    const auto *chan = static_cast<const scsipi_channel *>(argument);
    if (parent)
        aprint_normal("scsibus at %s", parent);
    if (chan->chan_adapter->adapt_nchannels != 1)
        aprint_normal(" channel %d", chan->chan_channel);
    return UNCONF;
}

static int scsibusmatch(device *, cfdata *cf, void *aux)
{
    // A locator of -1 takes any channel; a locator of 1 takes channel 1 only.
    const auto *chan = static_cast<const scsipi_channel *>(aux);
    return SCSIPI_BUSTYPE_TYPE(chan->chan_bustype->bustype_type) == SCSIPI_BUSTYPE_SCSI &&
           (cf->cf_loc[0] == chan->chan_channel || cf->cf_loc[0] == -1);
}

// Takes the channel out wherever it stands, since a failed attach may leave before its turn. The
// channel must be queued: the search ends only on finding it.
static void leave_queue(const scsipi_channel *chan)
{
    scsi_initq *entry;
    {
        mutex_guard guard(scsibus_qlock);
        entry = scsi_initq_head.first();
        while (entry->sc_channel != chan)
            entry = scsi_initq_head.next(entry);
        scsi_initq_head.remove(entry);
        // All waiters share one condition variable and only the one now at the head may go on, so
        // waking a single thread could pick the wrong one and stall the queue.
        cv_broadcast(&scsibus_qcv);
    }
    kmem_delete(entry);
}

/* Nobody waits for this bus any more. */
static void end_discovery(scsibus_softc *sc)
{
    // Gives back what scsibusattach took: queue entry, adapter reference, pending count. It must
    // run once per bus, from the thread or, if that never starts, from the failing attach.
    leave_queue(sc->sc_channel);
    scsipi_adapter_delref(sc->sc_channel->chan_adapter);
    config_pending_decr(sc->sc_dev);
}

static void scsibus_discover_thread(void *argument)
{
    auto *sc = static_cast<scsibus_softc *>(argument);
    scsipi_channel *chan = sc->sc_channel;

    // Settling comes before the wait for a turn, so the pauses of several buses overlap: three
    // attached together settle in about 2 seconds, not 6.
    if (!(chan->chan_flags & SCSIPI_CHAN_NOSETTLE)) {
        aprint_normal_dev(sc->sc_dev, "waiting %d seconds for devices to settle...\n", SCSI_DELAY);
        kpause("scsidly", false, SCSI_DELAY * hz, nullptr);
    }
    {
        mutex_guard guard(scsibus_qlock);
        while (scsi_initq_head.first()->sc_channel != chan)
            cv_wait(&scsibus_qcv, &scsibus_qlock);
    }
    // The queue lock is not held while probing; staying at the head is what keeps the other
    // threads waiting.
    scsi_probe_bus(sc, -1, -1);
    end_discovery(sc);
    chan->chan_dthread = nullptr; /* the bus may go from here on */
    kthread_exit(0);
}

static void scsibusattach(device *, device *self, void *aux)
{
    auto *sc = static_cast<scsibus_softc *>(device_private(self));
    auto *chan = static_cast<scsipi_channel *>(aux);
    scsipi_adapter *adapt = chan->chan_adapter;

    if (!pmf_device_register(self, nullptr, nullptr))
        aprint_error_dev(self, "couldn't establish power handler\n");
    sc->sc_dev = self;
    sc->sc_channel = chan;
    mutex_init(&sc->sc_search_lock, MUTEX_DEFAULT, IPL_NONE);
    chan->chan_name = device_xname(self);
    aprint_naive(": SCSI bus\n");
    aprint_normal(": %d target%s, %d lun%s per target\n", chan->chan_ntargets,
                  chan->chan_ntargets == 1 ? "" : "s", chan->chan_nluns,
                  chan->chan_nluns == 1 ? "" : "s");

    // A reference, so the cap is written back to whichever limit applies, the channel's own or the
    // adapter's: 1000 becomes 256, 64 stays.
    int &most =
        chan->chan_flags & SCSIPI_CHAN_OPENINGS ? chan->chan_max_periph : adapt->adapt_max_periph;
    most = min(most, int{MOST_OPENINGS});
    // Counts the adapter's attached channels: the first creates the mutex, and the last to detach
    // destroys it.
    if (atomic_inc_uint_nv(&adapt->adapt_running) == 1)
        mutex_init(chan_mtx(chan), MUTEX_DEFAULT, IPL_VM);
    cv_init(&chan->chan_cv_thr, "scshut");
    cv_init(&chan->chan_cv_comp, "sccomp");
    cv_init(&chan->chan_cv_xs, "xscmd");
    if (scsipi_adapter_addref(adapt) != 0)
        return config_attach_failed(self);

    RUN_ONCE(&scsibus_once, scsibus_init);
    chan->chan_init_cb = nullptr;
    chan->chan_init_cb_arg = nullptr;
    auto *entry = kmem_new<scsi_initq>();
    entry->sc_channel = chan;
    {
        mutex_guard guard(scsibus_qlock);
        // Queued before the thread exists, because the thread relies on finding its entry there.
        scsi_initq_head.push_back(entry);
    }
    config_pending_incr(self);

    if (scsipi_channel_init(chan) != 0) {
        aprint_error_dev(self, "failed to init channel\n");
        // Without this the entry would stay queued and block the buses behind it for good.
        end_discovery(sc);
        return config_attach_failed(self);
    }
    if (kthread_create(
            {.function = scsibus_discover_thread, .argument = sc, .flags = KTHREAD_MPSAFE},
            &chan->chan_dthread, "%s-d", chan->chan_name) != 0) {
        aprint_error_dev(self, "unable to create discovery thread for channel %d\n",
                         chan->chan_channel);
        end_discovery(sc);
        config_attach_failed(self);
    }
}

static int scsibusdetach(device *self, int flags)
{
    auto *sc = static_cast<scsibus_softc *>(device_private(self));
    scsipi_channel *chan = sc->sc_channel;

    // The thread uses the softc and the channel until it clears this pointer, which is read anew
    // through volatile about once a second.
    while (*const_cast<lwp *volatile *>(&chan->chan_dthread))
        kpause("scsibusdet", false, hz, nullptr);
    /* Who has the control device open uses the adapter, and may look for more disks. */
    const int unit = device_unit(self);
    // Set before the vnodes are revoked, so that scsibusopen turns new opens away; cleared again
    // if the devices cannot be detached, as the bus then stays.
    sc->sc_dying = true;
    vdevgone(cdevsw_lookup_major(&scsibus_cdevsw), unit, unit, VCHR);
    if (int error = scsipi_target_detach(chan, -1, -1, flags)) {
        sc->sc_dying = false;
        return error;
    }
    pmf_device_deregister(self);
    // The channel is shut down while its condition variables and mutex still exist.
    scsipi_channel_shutdown(chan);
    mutex_destroy(&sc->sc_search_lock);
    cv_destroy(&chan->chan_cv_xs);
    cv_destroy(&chan->chan_cv_comp);
    cv_destroy(&chan->chan_cv_thr);
    if (atomic_dec_uint_nv(&chan->chan_adapter->adapt_running) == 0)
        mutex_destroy(chan_mtx(chan));
    return 0;
}

static int scsibusrescan(device *self, const char *interface, const int *locators)
{
    KASSERT(interface && strcmp(interface, "scsibus") == 0);
    KASSERT(locators);
    return scsi_probe_bus(static_cast<scsibus_softc *>(device_private(self)),
                          locators[SCSIBUSCF_TARGET], locators[SCSIBUSCF_LUN]);
}

// The periph leaves the channel under the mutex and is freed after it: once removed, a lookup can
// no longer find it.
static void scsidevdetached(device *self, device *child)
{
    scsipi_channel *chan = static_cast<scsibus_softc *>(device_private(self))->sc_channel;
    const int target = device_locator(child, SCSIBUSCF_TARGET);
    const int lun = device_locator(child, SCSIBUSCF_LUN);
    scsipi_periph *periph;
    {
        mutex_guard guard(*chan_mtx(chan));
        periph = scsipi_lookup_periph_locked(chan, target, lun);
        KASSERT(periph != nullptr && periph->periph_dev == child);
        scsipi_remove_periph(chan, periph);
    }
    scsipi_free_periph(periph);
}

constinit cfattach scsibus_ca = {
    .ca_name = "scsibus",
    .ca_devsize = sizeof(scsibus_softc),
    .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
    .ca_match = scsibusmatch,
    .ca_attach = scsibusattach,
    .ca_detach = scsibusdetach,
    .ca_rescan = scsibusrescan,
    .ca_childdetached = scsidevdetached,
};

/* The control device. */

namespace
{

enum : unsigned {
    SCBUSIOSCAN = 0x80085500,
    SCBUSIORESET = 0x20005501,
    SCBUSIODETACH = 0x80085502,
};

struct scbusio_place {
    std::int32_t target; /* -1: all */
    std::int32_t lun;
};

} // namespace

// Null if there is no such unit. Only scsibusopen checks for that; close and ioctl rely on an open
// that succeeded.
static scsibus_softc *bus_of(dev_t dev)
{
    return static_cast<scsibus_softc *>(device_lookup_private(&scsibus_cd, int(minor(dev))));
}

static int scsibusopen(dev_t dev, int, int, lwp *)
{
    scsibus_softc *sc = bus_of(dev);
    if (!sc || sc->sc_dying)
        return ENXIO;
    if (sc->sc_flags & SCSIBUSF_OPEN)
        return EBUSY;
    if (int error = scsipi_adapter_addref(sc->sc_channel->chan_adapter))
        return error;
    // Set last, so a failed open leaves the device free for the next one.
    sc->sc_flags |= SCSIBUSF_OPEN;
    return 0;
}

static int scsibusclose(dev_t dev, int, int, lwp *)
{
    scsibus_softc *sc = bus_of(dev);
    scsipi_adapter_delref(sc->sc_channel->chan_adapter);
    sc->sc_flags &= ~SCSIBUSF_OPEN;
    return 0;
}

static int scsibusioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    scsibus_softc *sc = bus_of(dev);
    scsipi_channel *chan = sc->sc_channel;
    const auto *place = static_cast<const scbusio_place *>(data);

    // A reset is checked for write access here too, then goes to the adapter through the default
    // case.
    if ((command == SCBUSIOSCAN || command == SCBUSIODETACH || command == SCBUSIORESET) &&
        !(flags & FWRITE))
        return EBADF;
    switch (command) {
    case SCBUSIOSCAN:
        return scsi_probe_bus(sc, place->target, place->lun);
    case SCBUSIODETACH: {
        mutex_guard guard(sc->sc_search_lock);
        return scsipi_target_detach(chan, place->target, place->lun, 0);
    }
    default:
        return scsipi_adapter_ioctl(chan, command, data, flags, proc_of(l));
    }
}

constinit const cdevsw scsibus_cdevsw = {
    .d_open = scsibusopen,
    .d_close = scsibusclose,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = scsibusioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
