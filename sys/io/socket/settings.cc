/*
 * Lets an administrator read and change the limits and default options of sockets through sysctl.
 * socket_sysctl_setup() registers the items; an integer item has a handler that passes its current
 * value to change_int(), which hands a new one to the matching take function. A value that is
 * refused leaves the setting as it was. The boolean has no handler and is bound directly to its
 * variable.
 */
#include "io/socket/settings.h"
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/socket/loan.h"
#include "io/socket/socket.h"
#include "kern/sysctl/sysctl.h"

constinit bool sofixedbuf = true;

/* Read the value, or have a new one checked and taken. */
template <auto take>
static int change_int(const sysctl_request *r, const sysctlnode *node, int value)
{
    int error;
    // `value` is a copy, so the setting itself changes only in `take`, after its check.
    return sysctl_new_int(r, node, &value, &error) ? take(value) : error;
}

static int take_somaxkva(int value)
{
    if (value < 16 * 1024 * 1024)
        return EINVAL;
    soloan_set_maximum(value);
    return 0;
}

static int take_sbmax(int value)
{
    return value < 0 ? EINVAL : sb_max_set(value);
}

static int take_sooptions(int value)
{
    // One bit outside this mask refuses the whole value, not just that bit.
    if (value & ~(SO_SWITCHES | SO_LINGER))
        return EINVAL;
    sooptions = value;
    return 0;
}

static int sysctl_kern_somaxkva(const sysctl_request *r, const sysctlnode *node)
{
    return change_int<take_somaxkva>(r, node, somaxkva);
}

static int sysctl_kern_sbmax(const sysctl_request *r, const sysctlnode *node)
{
    return change_int<take_sbmax>(r, node, sb_max);
}

static int sysctl_kern_sooptions(const sysctl_request *r, const sysctlnode *node)
{
    return change_int<take_sooptions>(r, node, sooptions);
}

void socket_sysctl_setup()
{
    static constexpr std::uint32_t RW = CTLFLAG_READWRITE;
    static const sysctl_item items[] = {
        {73, "somaxkva", CTLTYPE_INT, RW, 0, nullptr, 0, sysctl_kern_somaxkva},
        {85, "sofixedbuf", CTLTYPE_BOOL, RW, 0, &sofixedbuf},
        {58, "sbmax", CTLTYPE_INT, RW, 0, nullptr, 0, sysctl_kern_sbmax},
        {CTL_CREATE, "sooptions", CTLTYPE_INT, RW, 0, nullptr, 0, sysctl_kern_sooptions},
    };
    sysctl_create_items(CTL_KERN, items);

    /* Where accept filters have their settings. */
    static constexpr int ACCF = 4096;
    // The parent comes first, as the path of "accf" leads through it.
    sysctl_createv({.path = {CTL_NET, AF_INET},
                    .name = "inet",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.path = {CTL_NET, AF_INET, ACCF},
                    .name = "accf",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
}
