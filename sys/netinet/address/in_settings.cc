/* The settings of the Internet protocols, net.inet, and how the host's addresses start. */
#include "netinet/address/in_impl.h"
#include "netinet/ip/in_proto.h"

void in_create_settings(int number, const char *name, std::span<const sysctl_item> settings)
{
    const sysctlnode *protocol = nullptr;

    sysctl_create_item({CTL_NET, AF_INET}, {.name = "inet", .type = CTLTYPE_NODE});
    sysctl_createv({.created = &protocol,
                    .path = {CTL_NET, AF_INET, number},
                    .name = name,
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    KASSERT(protocol != NULL);
    number = protocol->sysctl_num;
    for (const sysctl_item &item : settings)
        sysctl_create_item({CTL_NET, AF_INET, number, item.number}, item);
}

static constexpr sysctl_item address_settings[] = {
    in_setting(8, "subnetsarelocal", &subnetsarelocal),
    in_setting(14, "hostzerobroadcast", &hostzeroisbroadcast),
};

void in_init()
{
    in_multi_init();
    in_create_settings(IPPROTO_IP, "ip", address_settings);
    sysctl_create_item({CTL_NET, AF_INET, CTL_CREATE},
                       {.name = "multicast", .type = CTLTYPE_NODE, .handler = in_multicast_sysctl});
}
