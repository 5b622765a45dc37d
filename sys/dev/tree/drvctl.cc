/* The tree of devices as programs see it: hw.devices, and the device "drvctl". */
#include "dev/tree/drvctl.h"
#include "abi/drvctl.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "dev/tree/deviter.h"
#include "io/descriptor/prop_copy.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"

namespace
{

/* Where records go. All are counted; those that find no room are left out. */
struct listing {
    lwp *l; /* null: to the kernel's own memory */
    user_ptr<char> to;
    // In records, not bytes; 0 makes a listing that just counts.
    std::size_t room;
    std::size_t count;
};

} // namespace

static device_info describe_device(device *dev)
{
    // Zeroed, because the whole record is copied out, the tails of the names included. Without a
    // parent, dev_parent stays empty.
    device_info info = {};
    strlcpy(info.dev_name, device_xname(dev), sizeof(info.dev_name));
    if (device *parent = device_parent(dev))
        strlcpy(info.dev_parent, device_xname(parent), sizeof(info.dev_parent));
    strlcpy(info.dev_driver, device_cfdriver(dev)->cd_name, sizeof(info.dev_driver));
    info.dev_unit = device_unit(dev);
    info.dev_state = device_is_active(dev)    ? DEVICE_ACTIVE
                     : device_is_enabled(dev) ? DEVICE_SUSPENDED
                                              : DEVICE_DEACTIVATED;
    return info;
}

/* The devices that hang on the one with this name; on none, for ""; all, for a null pointer. */
static int list_devices(listing *list, const char *parent)
{
    // A null or empty name needs no device to match; any other must turn up in the walk, or the
    // answer is ENXIO. A device that exists but has no children thus gives 0 and a count of 0.
    bool known = !parent || !*parent;
    for (device *dev : all_devices()) {
        const device_info info = describe_device(dev);
        if (parent) {
            known |= strcmp(info.dev_name, parent) == 0;
            if (strcmp(info.dev_parent, parent) != 0)
                continue;
        }
        if (list->count < list->room) {
            user_ptr<char> to = list->to + list->count * sizeof(info);
            if (int error = sysctl_copyout(list->l, &info, to, sizeof(info)))
                return error;
        }
        // Counts on past the room, so that the caller learns how large a buffer would do.
        list->count++;
    }
    return known ? 0 : ENXIO;
}

static int sysctl_hw_devices(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    // A null oldp gives room 0 and asks for the size alone. A buffer of two and a half records has
    // room for 2; with five devices, 2 are copied and *oldlenp then tells the size of 5.
    listing list = {r->l, r->oldp, r->oldp ? *r->oldlenp / sizeof(device_info) : 0, 0};
    const tree_unlocked open;
    const int error = list_devices(&list, nullptr);
    *r->oldlenp = list.count * sizeof(device_info);
    return error;
}

void sysctl_hw_devices_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {{
        .number = CTL_CREATE,
        .name = "devices",
        .type = CTLTYPE_STRUCT,
        .handler = sysctl_hw_devices,
    }};
    sysctl_create_items(CTL_HW, items);
}

static bool is_complete(const char (&name)[DEVICE_NAMESIZE])
{
    // strnlen() gives the full size when it finds no terminator. Such a name is refused, because
    // strcmp() would read on beyond the array.
    return strnlen(name, sizeof(name)) < sizeof(name);
}

static int get_children(device_children *request, lwp *l)
{
    if (!is_complete(request->dc_name))
        return EINVAL;
    listing list = {l, user_ptr<char>(request->dc_buffer), request->dc_room, 0};
    const int error = list_devices(&list, request->dc_name);
    // Set on failure too. A count above dc_room tells the program that records were left out.
    request->dc_count = list.count;
    return error;
}

static int get_properties(device_plist *request, unsigned long command)
{
    if (!is_complete(request->dp_name))
        return EINVAL;
    // Opened before the search: device_find_by_xname() ends its own walk on return, and a detach
    // right after that could free the record.
    all_devices walk; /* until it ends, the device is not freed */
    device *dev = device_find_by_xname(request->dp_name);
    if (!dev)
        return ENXIO;
    return prop_dictionary_copyout_ioctl(&request->dp_properties, command, device_properties(dev));
}

static int drvctlioctl(dev_t, unsigned long command, void *data, int, lwp *l)
{
    switch (command) {
    case DRVCTL_CHILDREN:
        return get_children(static_cast<device_children *>(data), l);
    case DRVCTL_PROPERTIES:
        return get_properties(static_cast<device_plist *>(data), command);
    default:
        return ENOTTY;
    }
}

constinit const cdevsw drvctl_cdevsw = {
    .d_open = null_entry,
    .d_close = null_entry,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = drvctlioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
