/* The settings of the Internet protocols, net.inet, and how the host's addresses start. */
#include "netinet/ip/in_impl.h"
#include "netinet/ip/in_proto.h"

// Parents come before children, since each path runs through the node made before it. Every call
// asks for `inet`, so no caller has to rely on another having done it.
void in_create_settings(int number, const char *name, std::span<const sysctl_item> settings)
{
    sysctl_createv({.path = {CTL_NET, AF_INET},
                    .name = "inet",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.path = {CTL_NET, AF_INET, number},
                    .name = name,
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    // An item brings its own number only; the path in front of it comes from the arguments. An
    // empty list leaves the protocol's node without settings.
    for (const sysctl_item &item : settings)
        sysctl_createv({.path = {CTL_NET, AF_INET, number, item.number},
                        .name = item.name,
                        .type = item.type,
                        .flags = CTLFLAG_PERMANENT | item.flags,
                        .value = item.value,
                        .data = item.data,
                        .size = item.size,
                        .handler = item.handler});
}

// Neither has a handler: `data` points at the variable itself, which is what a program reads and
// writes.
static constexpr sysctl_item address_settings[] = {
    {.number = 8,
     .name = "subnetsarelocal",
     .type = CTLTYPE_INT,
     .flags = CTLFLAG_READWRITE,
     .data = &subnetsarelocal},
    {.number = 14,
     .name = "hostzerobroadcast",
     .type = CTLTYPE_INT,
     .flags = CTLFLAG_READWRITE,
     .data = &hostzeroisbroadcast},
};

void in_init()
{
    in_multi_init();
    in_create_settings(IPPROTO_IP, "ip", address_settings);
    // This node is answered by a handler instead of data, and CTL_CREATE leaves the choice of its
    // number to sysctl.
    sysctl_createv({.path = {CTL_NET, AF_INET, CTL_CREATE},
                    .name = "multicast",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT,
                    .handler = in_multicast_sysctl});
}
