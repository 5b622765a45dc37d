/* The settings of the Internet protocols, net.inet, and how the host's addresses start. */
#include "netinet/address/in_impl.h"
#include "netinet/ip/in_proto.h"

// Creates the sysctl groups for the Internet protocols, the parent before the child whose path
// leads through it; in_init uses this for its own switches and then adds the multicast list.
void in_create_settings(int number, const char *name, std::span<const sysctl_item> settings)
{
    sysctl_create_group({.path = {CTL_NET, AF_INET}, .name = "inet"});
    sysctl_create_group({.path = {CTL_NET, AF_INET, number}, .name = name}, settings);
}

static constexpr sysctl_item address_settings[] = {
    sysctl_switch(8, "subnetsarelocal", &subnetsarelocal),
    sysctl_switch(14, "hostzerobroadcast", &hostzeroisbroadcast),
};

void in_init()
{
    in_multi_init();
    in_create_settings(IPPROTO_IP, "ip", address_settings);
    // Comes after the groups, since it hangs below net.inet.
    sysctl_create_item({CTL_NET, AF_INET, CTL_CREATE},
                       {.name = "multicast", .type = CTLTYPE_NODE, .handler = in_multicast_sysctl});
}
