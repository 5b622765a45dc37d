/*
 * The driver of hubs, the root hub included. A hub's interrupt pipe tells which ports have
 * changed; the bus's event thread then explores it, and turns each change into a device that
 * goes, comes, or starts again.
 */
#include "abi/errno.h"
#include "abi/usb.h"
#include "dev/power/pmf.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/bus/event.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/configuration.h"
#include "dev/usb/device/enumerate.h"
#include "dev/usb/device/identity.h"
#include "dev/usb/device/request.h"
#include "dev/usb/usb.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <initializer_list>

static constexpr int USB_HUB_MAX_DEPTH = 5;
static constexpr unsigned USB_HUB_POWER_DOWN_TIME = 200;
static constexpr unsigned USB_EXTRA_POWER_UP_TIME = 20;
static constexpr unsigned USB_PORT_POWERUP_DELAY = 300;
static constexpr int USB_RESTART_MAX = 5;

enum : int {                       /* protocols of high-speed hubs */
             UDPROTO_HSHUBSTT = 1, /* one transaction translator for all ports */
             UDPROTO_HSHUBMTT = 2, /* one for each */
};

/* What the interrupt pipe tells: bit 0 for the hub itself, then one for each port. */
struct uhub_softc {
    device *sc_dev;
    usbd_device *sc_hub;
    int sc_proto;
    usbd_pipe *sc_ipipe;
    kmutex sc_lock;
    kcondvar sc_cv;
    std::uint8_t *sc_statusbuf;                              /* of the transfer */
    std::uint8_t *sc_statuspend POINTEE_GUARDED_BY(sc_lock); /* what has come since */
    std::uint8_t *sc_status;                                 /* what is being explored */
    int sc_statuslen;
    bool sc_explorepending GUARDED_BY(sc_lock); /* `sc_status` is not to be touched */
    bool sc_first_explore;
    bool sc_running;
    bool sc_rescan GUARDED_BY(sc_lock);
};

static bool is_root(const usbd_device *hub)
{
    return hub->ud_depth == 0;
}

static bool has_changed(const std::uint8_t *status, int port)
{
    return status[port / 8] >> port % 8 & 1;
}

/* Something has changed: move it to where it is explored, and ask for that. */
static bool take_pending(uhub_softc *sc) REQUIRES(sc->sc_lock)
{
    bool any = false;
    for (int i = 0; i < sc->sc_statuslen; i++)
        any |= sc->sc_statuspend[i] != 0;
    if (!any)
        return false;
    sc->sc_explorepending = true;
    memcpy(sc->sc_status, sc->sc_statuspend, sc->sc_statuslen);
    memset(sc->sc_statuspend, 0, sc->sc_statuslen);
    return true;
}

static void uhub_intr(usbd_xfer *xfer, void *argument, usbd_status status)
{
    auto *sc = static_cast<uhub_softc *>(argument);

    if (status == USBD_STALLED) {
        usbd_clear_endpoint_stall_async(sc->sc_ipipe);
        return;
    }
    if (status != USBD_NORMAL_COMPLETION)
        return;
    std::uint32_t length;
    usbd_get_xfer_status(xfer, nullptr, nullptr, &length, nullptr);

    mutex_enter(&sc->sc_lock);
    for (std::uint32_t i = 0; i < length; i++)
        sc->sc_statuspend[i] |= sc->sc_statusbuf[i];
    const bool wanted = !sc->sc_explorepending && take_pending(sc);
    mutex_exit(&sc->sc_lock);
    if (wanted)
        usb_needs_explore(sc->sc_hub);
}

/* Attaching. */

static usbd_status read_ss_hub_descriptor(usbd_device *dev, usb_hub_descriptor *result)
{
    usb_hub_ss_descriptor desc = {};
    const usb_device_request request = {UT_READ_CLASS_DEVICE, UR_GET_DESCRIPTOR, UDESC_SS_HUB << 8,
                                        0, sizeof(desc)};
    if (usbd_status err = usbd_do_request(dev, &request, &desc))
        return err;
    const int bytes = (min(int{desc.bNbrPorts}, 15) + 7) / 8;
    result->bDescLength = std::uint8_t(max(bytes, 1) + 8);
    result->bDescriptorType = desc.bDescriptorType;
    result->bNbrPorts = desc.bNbrPorts;
    result->wHubCharacteristics = desc.wHubCharacteristics;
    result->bPwrOn2PwrGood = desc.bPwrOn2PwrGood;
    result->bHubContrCurrent = desc.bHubContrCurrent;
    memcpy(result->DeviceRemovable, desc.DeviceRemovable, bytes);
    return USBD_NORMAL_COMPLETION;
}

/* Read again when it has many ports: it is longer then, but never longer than the record. */
static usbd_status read_hub_descriptor(usbd_device *dev, usb_hub_descriptor *result)
{
    *result = {};
    if (is_super_speed(dev->ud_speed) && !is_root(dev))
        return read_ss_hub_descriptor(dev, result);

    usb_device_request request = {UT_READ_CLASS_DEVICE, UR_GET_DESCRIPTOR, UDESC_HUB << 8, 0,
                                  USB_HUB_DESCRIPTOR_SIZE};
    if (usbd_status err = usbd_do_request(dev, &request, result))
        return err;
    const int ports = result->bNbrPorts;
    if (ports < 8)
        return USBD_NORMAL_COMPLETION;
    request.wLength =
        std::uint16_t(min(USB_HUB_DESCRIPTOR_SIZE + (ports + 1) / 8, sizeof(usb_hub_descriptor)));
    const usbd_status err =
        usbd_do_request_flags(dev, &request, result, USBD_SHORT_OK, nullptr, USBD_DEFAULT_TIMEOUT);
    result->bNbrPorts = std::uint8_t(ports); /* whatever it says now */
    return err;
}

static void print_ports(const usbd_device *dev, const usb_hub_descriptor &desc, device *self)
{
    const int ports = desc.bNbrPorts;
    int removable = 0;
    for (int port = 1; port <= ports; port++)
        removable += !desc.is_fixed(port);
    aprint_verbose_dev(self, "%d port%s with %d removable, %s powered\n", ports,
                       ports != 1 ? "s" : "", removable, dev->ud_selfpowered ? "self" : "bus");
}

static std::size_t hub_size(int ports)
{
    return sizeof(usbd_hub) + ports * sizeof(usbd_port);
}

/* As many as the protocol asks for. Null: none. */
static usbd_tt *create_translators(const uhub_softc *sc, usbd_hub *hub, int *count)
{
    *count = sc->sc_proto == UDPROTO_HSHUBMTT   ? int{hub->uh_hubdesc.bNbrPorts}
             : sc->sc_proto == UDPROTO_HSHUBSTT ? 1
                                                : 0;
    if (sc->sc_hub->ud_speed != USB_SPEED_HIGH)
        *count = 0;
    if (*count == 0)
        return nullptr;
    usbd_tt *tts = kmem_zalloc_array<usbd_tt>(*count);
    for (int i = 0; i < *count; i++)
        tts[i].utt_hub = hub;
    return tts;
}

static void free_translators(const uhub_softc *sc, usbd_hub *hub)
{
    if (usbd_tt *tts = hub->uh_ports[0].up_tt)
        kmem_free_array(tts, sc->sc_proto == UDPROTO_HSHUBMTT ? int{hub->uh_hubdesc.bNbrPorts} : 1);
}

static void init_ports(const uhub_softc *sc, usbd_hub *hub)
{
    int translators;
    usbd_tt *tts = create_translators(sc, hub, &translators);
    for (int p = 0; p < hub->uh_hubdesc.bNbrPorts; p++)
        hub->uh_ports[p] = {
            .up_power = sc->sc_hub->ud_selfpowered ? USB_MAX_POWER : USB_MIN_POWER,
            .up_portno = std::uint8_t(p + 1),
            .up_parent = sc->sc_hub,
            .up_tt = translators > 1 ? &tts[p] : tts,
        };
}

static void power_ports(uhub_softc *sc, const usbd_hub *hub)
{
    usbd_device *dev = sc->sc_hub;
    for (int port = 1; port <= hub->uh_hubdesc.bNbrPorts; port++)
        if (usbd_status err = usbd_set_port_feature(dev, port, UHF_PORT_POWER))
            aprint_error_dev(sc->sc_dev, "port %d power on failed, %s\n", port, usbd_errstr(err));
    if (!is_root(dev))
        usbd_delay_ms(dev, 2 * hub->uh_hubdesc.bPwrOn2PwrGood + USB_EXTRA_POWER_UP_TIME);
}

/* The interrupt endpoint that tells of changes; null with a message. */
static const usb_endpoint_descriptor *find_endpoint(uhub_softc *sc, usbd_interface **iface)
{
    device *self = sc->sc_dev;
    if (usbd_device2interface_handle(sc->sc_hub, 0, iface)) {
        aprint_error_dev(self, "no interface handle\n");
        return nullptr;
    }
    if (sc->sc_proto == UDPROTO_HSHUBMTT && usbd_set_interface(*iface, 1))
        aprint_error_dev(self, "can't enable multiple TTs\n");

    const usb_endpoint_descriptor *endpoint = usbd_interface2endpoint_descriptor(*iface, 0);
    if (!endpoint) {
        aprint_error_dev(self, "no endpoint descriptor\n");
        return nullptr;
    }
    if ((endpoint->bmAttributes & UE_XFERTYPE) != UE_INTERRUPT) {
        aprint_error_dev(self, "bad interrupt endpoint\n");
        return nullptr;
    }
    return endpoint;
}

static void create_status(uhub_softc *sc, int ports) HAS_IT_ALONE
{
    sc->sc_statuslen = (ports + 8) / 8;
    sc->sc_statusbuf = kmem_zalloc_array<std::uint8_t>(sc->sc_statuslen);
    sc->sc_statuspend = kmem_zalloc_array<std::uint8_t>(sc->sc_statuslen);
    sc->sc_status = kmem_zalloc_array<std::uint8_t>(sc->sc_statuslen);
    mutex_init(&sc->sc_lock, MUTEX_DEFAULT, IPL_SOFTNET);
    cv_init(&sc->sc_cv, "uhubex");
    /* The first time, every port is looked at. */
    memset(sc->sc_status, 0xff, sc->sc_statuslen);
    sc->sc_explorepending = true;
}

static void free_status(uhub_softc *sc)
{
    for (std::uint8_t **array : {&sc->sc_statusbuf, &sc->sc_statuspend, &sc->sc_status}) {
        kmem_free_array(*array, sc->sc_statuslen);
        *array = nullptr;
    }
    cv_destroy(&sc->sc_cv);
    mutex_destroy(&sc->sc_lock);
}

static bool open_interrupt_pipe(uhub_softc *sc, int ports)
{
    usbd_interface *iface;
    const usb_endpoint_descriptor *endpoint = find_endpoint(sc, &iface);
    if (!endpoint)
        return false;

    create_status(sc, ports);
    if (usbd_open_pipe_intr(iface,
                            {.address = endpoint->bEndpointAddress,
                             .buffer = sc->sc_statusbuf,
                             .length = std::uint32_t(sc->sc_statuslen),
                             .flags = USBD_SHORT_OK | USBD_CB_MPSAFE,
                             .callback = uhub_intr,
                             .argument = sc},
                            &sc->sc_ipipe)) {
        aprint_error_dev(sc->sc_dev, "cannot open interrupt pipe\n");
        free_status(sc);
        return false;
    }
    return true;
}

static bool set_depth(uhub_softc *sc)
{
    usbd_device *dev = sc->sc_hub;
    if (!is_super_speed(dev->ud_speed) || is_root(dev))
        return true;
    const unsigned depth = dev->ud_depth - 1;
    aprint_debug_dev(sc->sc_dev, "setting hub depth %u\n", depth);
    usb_device_request request = {UT_WRITE_CLASS_DEVICE, UR_SET_HUB_DEPTH, 0, 0, 0};
    request.wValue = std::uint16_t(depth);
    if (!usbd_do_request(dev, &request, nullptr))
        return true;
    aprint_error_dev(sc->sc_dev, "can't set depth\n");
    return false;
}

static usbd_status uhub_explore(usbd_device *);

/* False: the hub is left alone. */
static bool start_hub(uhub_softc *sc)
{
    usbd_device *dev = sc->sc_hub;
    device *self = sc->sc_dev;

    if (usbd_set_config_index(dev, 0, true))
        return false;
    if (dev->ud_depth > USB_HUB_MAX_DEPTH) {
        aprint_error_dev(self, "hub depth (%d) exceeded, hub ignored\n", USB_HUB_MAX_DEPTH);
        return false;
    }
    usb_hub_descriptor desc;
    if (read_hub_descriptor(dev, &desc))
        return false;
    print_ports(dev, desc, self);
    const int ports = desc.bNbrPorts;
    if (ports == 0) {
        aprint_debug_dev(self, "no ports, hub ignored\n");
        return false;
    }

    auto *hub = kmem_new_sized<usbd_hub>(hub_size(ports));
    hub->uh_explore = uhub_explore;
    hub->uh_hubsoftc = sc;
    hub->uh_hubdesc = desc;
    if (!set_depth(sc) || !open_interrupt_pipe(sc, ports)) {
        kmem_free(hub, hub_size(ports));
        return false;
    }
    if (!is_root(dev))
        usbd_delay_ms(dev, USB_HUB_POWER_DOWN_TIME);
    usbd_add_drv_event(USBEV_DRIVER_ATTACH, dev, self);
    init_ports(sc, hub);
    power_ports(sc, hub);
    dev->ud_hub = hub;
    return true;
}

static int uhub_match(device *, cfdata *, void *aux)
{
    const auto *uaa = static_cast<const usb_devattach_args *>(aux);
    return uaa->uaa_class == UDCLASS_HUB ? 10 : 0;
}

static void uhub_attach(device *parent, device *self, void *aux)
{
    const auto *uaa = static_cast<const usb_devattach_args *>(aux);
    auto *sc = static_cast<uhub_softc *>(device_private(self));
    usbd_device *dev = uaa->uaa_device;
    KASSERT(usb_in_event_thread(parent));

    config_pending_incr(self);
    sc->sc_dev = self;
    sc->sc_hub = dev;
    sc->sc_proto = uaa->uaa_proto;

    char *info = usbd_devinfo_alloc(dev, true);
    aprint_naive("\n");
    aprint_normal(": %s\n", info);
    usbd_devinfo_free(info);
    if (!is_root(dev) && (sc->sc_proto == UDPROTO_HSHUBSTT || sc->sc_proto == UDPROTO_HSHUBMTT)) {
        const bool single = sc->sc_proto == UDPROTO_HSHUBSTT;
        aprint_normal_dev(self, "%s transaction translator%s\n", single ? "single" : "multiple",
                          single ? "" : "s");
    }
    if (!start_hub(sc)) {
        config_pending_decr(self);
        return config_attach_failed(self);
    }
    sc->sc_first_explore = true;
    sc->sc_running = true;
    if (!pmf_device_register(self, nullptr, nullptr))
        aprint_error_dev(self, "couldn't establish power handler\n");
}

/* Exploring. */

/* The device's speed, from a port that has just been reset; never above the hub's own. */
static usb_speed speed_of(const uhub_softc *sc, int port, unsigned status)
{
    const usb_speed hub = sc->sc_hub->ud_speed;
    usb_speed speed = hub;
    if (status & UPS_PORT_POWER) {
        speed = status & UPS_HIGH_SPEED  ? USB_SPEED_HIGH
                : status & UPS_LOW_SPEED ? USB_SPEED_LOW
                                         : USB_SPEED_FULL;
    } else if (!is_super_speed(hub) || !(status & UPS_PORT_POWER_SS)) {
        if (status & UPS_HIGH_SPEED)
            speed = USB_SPEED_HIGH;
        device_printf(sc->sc_dev, "strange, connected port %d has no power\n", port);
    }
    return min(speed, hub);
}

/* Something is there, and was not before. */
static void attach_device(uhub_softc *sc, int port, usbd_port *up)
{
    usbd_device *dev = sc->sc_hub;
    device *self = sc->sc_dev;

    usbd_delay_ms(dev, USB_PORT_POWERUP_DELAY);
    if (usbd_reset_port(dev, port, &up->up_status)) {
        device_printf(self, "port %d reset failed\n", port);
        return;
    }
    const unsigned status = up->up_status.wPortStatus;
    if (!(status & UPS_CURRENT_CONNECT_STATUS)) {
        aprint_debug_dev(self, "port %d, device disappeared after reset\n", port);
        return;
    }
    if (!(status & UPS_PORT_ENABLED)) {
        printf("%s: port %d, device not enabled\n", device_xname(self), port);
        return;
    }
    if (up->up_status.wPortChange & UPS_C_BH_PORT_RESET)
        usbd_clear_port_feature(dev, port, UHF_C_BH_PORT_RESET);

    if (usbd_status err = usbd_new_device(self, dev->ud_bus, dev->ud_depth + 1,
                                          speed_of(sc, port, status), port, up)) {
        if (err != USBD_IN_PROGRESS)
            device_printf(self, "device problem, disabling port %d\n", port);
        usbd_clear_port_feature(dev, port, UHF_PORT_ENABLE);
        if (err == USBD_IN_PROGRESS)
            usb_explore_port_later(up);
        return;
    }
    up->up_restartcnt = 0;
}

static void reconnect_device(uhub_softc *sc, int port, usbd_port *up)
{
    usbd_device *dev = sc->sc_hub;

    if (up->up_dev) {
        usb_disconnect_port(up, sc->sc_dev, DETACH_FORCE);
        usbd_clear_port_feature(dev, port, UHF_C_PORT_CONNECTION);
    }
    /* That took a while, and what has come or gone since left no change to be seen. */
    if (usbd_get_port_status(dev, port, &up->up_status))
        return;
    if (up->up_status.wPortStatus & UPS_CURRENT_CONNECT_STATUS)
        attach_device(sc, port, up);
    else if (up->up_status.wPortChange & UPS_C_CONNECT_STATUS)
        usbd_clear_port_feature(dev, port, UHF_C_PORT_CONNECTION);
}

/* The port has switched itself off. Whether to start it again. */
static bool restarts_after_error(uhub_softc *sc, int port, usbd_port *up)
{
    if (up->up_restartcnt == 0) {
        up->up_restartcnt = 1;
        return true;
    }
    device_printf(sc->sc_dev, "port error, restarting port %d\n", port);
    if (up->up_restartcnt < USB_RESTART_MAX) {
        up->up_restartcnt++;
        return true;
    }
    device_printf(sc->sc_dev, "port error, giving up port %d\n", port);
    return false;
}

/* Acknowledges what has changed. Whether the port's device is to be taken for a new one. */
static bool handle_changes(uhub_softc *sc, int port, usbd_port *up, bool reattach)
{
    usbd_device *dev = sc->sc_hub;
    const unsigned status = up->up_status.wPortStatus, change = up->up_status.wPortChange;
    const bool connected = status & UPS_CURRENT_CONNECT_STATUS;
    bool renew = reattach || (change & UPS_C_CONNECT_STATUS);

    if (change & UPS_C_CONNECT_STATUS)
        up->up_silences = 0;
    if (change & UPS_C_PORT_ENABLED) {
        usbd_clear_port_feature(dev, port, UHF_C_PORT_ENABLE);
        if (change & UPS_C_CONNECT_STATUS) {
            /* The port is off because nothing was there. */
        } else if (status & UPS_PORT_ENABLED) {
            device_printf(sc->sc_dev, "illegal enable change, port %d\n", port);
        } else if (restarts_after_error(sc, port, up)) {
            return true;
        }
    }
    if (change & UPS_C_PORT_RESET) {
        renew |= connected;
        usbd_clear_port_feature(dev, port, UHF_C_PORT_RESET);
    }
    if (change & UPS_C_BH_PORT_RESET) {
        renew |= connected;
        usbd_clear_port_feature(dev, port, UHF_C_BH_PORT_RESET);
    }
    if (change & UPS_C_PORT_LINK_STATE)
        usbd_clear_port_feature(dev, port, UHF_C_PORT_LINK_STATE);
    if (change & UPS_C_PORT_CONFIG_ERROR)
        usbd_clear_port_feature(dev, port, UHF_C_PORT_CONFIG_ERROR);
    if (renew)
        usbd_clear_port_feature(dev, port, UHF_C_PORT_CONNECTION);
    return renew;
}

static void explore_port(uhub_softc *sc, int port)
{
    usbd_device *dev = sc->sc_hub;
    usbd_port *up = &dev->ud_hub->uh_ports[port - 1];
    bool reattach;
    {
        mutex_guard guard(*lock_of(dev->ud_bus));
        reattach = up->up_reattach;
        up->up_reattach = false;
    }
    if (reattach || has_changed(sc->sc_status, port)) {
        if (usbd_get_port_status(dev, port, &up->up_status))
            return;
        if ((reattach || up->up_status.wPortChange != 0) && handle_changes(sc, port, up, reattach))
            reconnect_device(sc, port, up);
    }
    if (up->up_dev && up->up_dev->ud_hub)
        up->up_dev->ud_hub->uh_explore(up->up_dev);
}

static void acknowledge_hub_changes(usbd_device *dev)
{
    usb_hub_status status;
    if (usbd_get_hub_status(dev, &status))
        return;
    if (status.wHubChange & UHS_LOCAL_POWER)
        usbd_clear_hub_feature(dev, UHF_C_HUB_LOCAL_POWER);
    if (status.wHubChange & UHS_OVER_CURRENT)
        usbd_clear_hub_feature(dev, UHF_C_HUB_OVER_CURRENT);
}

static usbd_status uhub_explore(usbd_device *dev)
{
    usbd_hub *hub = dev->ud_hub;
    uhub_softc *sc = hub->uh_hubsoftc;
    const int ports = hub->uh_hubdesc.bNbrPorts;
    KASSERT(usb_in_event_thread(sc->sc_dev));

    if (!sc->sc_running)
        return USBD_NOT_STARTED;
    if (dev->ud_depth > USB_HUB_MAX_DEPTH)
        return USBD_TOO_DEEP;

    mutex_enter(&sc->sc_lock);
    const bool rescan = sc->sc_rescan;
    sc->sc_rescan = false;
    sc->sc_explorepending = true; /* what changes from now on waits */
    mutex_exit(&sc->sc_lock);
    if (rescan)
        for (int port = 1; port <= ports; port++)
            if (usbd_device *child = hub->uh_ports[port - 1].up_dev)
                usbd_reattach_device(sc->sc_dev, child, port, nullptr);

    if (has_changed(sc->sc_status, 0))
        acknowledge_hub_changes(dev);
    for (int port = 1; port <= ports; port++)
        explore_port(sc, port);

    mutex_enter(&sc->sc_lock);
    sc->sc_explorepending = false;
    memset(sc->sc_status, 0, sc->sc_statuslen);
    const bool again = take_pending(sc);
    mutex_exit(&sc->sc_lock);
    if (again)
        usb_needs_explore(dev);

    if (sc->sc_first_explore) {
        sc->sc_first_explore = false;
        config_pending_decr(sc->sc_dev);
    }
    return USBD_NORMAL_COMPLETION;
}

/* Detaching. */

static int disconnect_ports(uhub_softc *sc, int flags)
{
    usbd_hub *hub = sc->sc_hub->ud_hub;
    for (int p = 0; p < hub->uh_hubdesc.bNbrPorts; p++)
        if (hub->uh_ports[p].up_dev)
            if (int error = usb_disconnect_port(&hub->uh_ports[p], sc->sc_dev, flags))
                return error;
    return 0;
}

static int stop_hub(uhub_softc *sc, int flags)
{
    usbd_device *dev = sc->sc_hub;
    usbd_hub *hub = dev->ud_hub;

    if (int error = disconnect_ports(sc, flags))
        return error;
    pmf_device_deregister(sc->sc_dev);
    usbd_kill_pipe(sc->sc_ipipe);
    usbd_add_drv_event(USBEV_DRIVER_DETACH, dev, sc->sc_dev);

    free_translators(sc, hub);
    dev->ud_hub = nullptr;
    kmem_free(hub, hub_size(hub->uh_hubdesc.bNbrPorts));
    free_status(sc);
    return 0;
}

static int uhub_detach(device *self, int flags)
{
    auto *sc = static_cast<uhub_softc *>(device_private(self));
    if (!sc->sc_hub || !sc->sc_hub->ud_hub)
        return 0;

    /*
     * Usually the bus takes its hub away. Somebody else must not wait for the event thread, which
     * may be about to detach this very hub.
     */
    kmutex *lock = &sc->sc_hub->ud_bus->ub_explore_lock;
    if (mutex_owned(lock))
        return stop_hub(sc, flags);
    if (!mutex_tryenter(lock))
        return EBUSY;
    const int error = stop_hub(sc, flags);
    mutex_exit(lock);
    return error;
}

static int uhub_rescan(device *self, const char *, const int *)
{
    auto *sc = static_cast<uhub_softc *>(device_private(self));
    if (!sc->sc_running)
        return 0;
    {
        mutex_guard guard(sc->sc_lock);
        sc->sc_rescan = true;
    }
    usb_needs_explore(sc->sc_hub);
    return 0;
}

static void uhub_childdet(device *self, device *child)
{
    auto *sc = static_cast<uhub_softc *>(device_private(self));
    usbd_hub *hub = sc->sc_hub->ud_hub;
    if (!hub)
        panic("hub not fully initialised, but child deleted?");
    for (int p = 0; p < hub->uh_hubdesc.bNbrPorts; p++)
        if (usbd_device *dev = hub->uh_ports[p].up_dev)
            usbd_forget_driver(dev, child);
}

static constexpr cfattach attachment(const char *name)
{
    return {
        .ca_name = name,
        .ca_devsize = sizeof(uhub_softc),
        .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
        .ca_match = uhub_match,
        .ca_attach = uhub_attach,
        .ca_detach = uhub_detach,
        .ca_rescan = uhub_rescan,
        .ca_childdetached = uhub_childdet,
    };
}
constinit cfattach uhub_ca = attachment("uhub");
constinit cfattach uroothub_ca = attachment("uroothub");
