/* What the sources about Ethernet frames have in common. */
#pragma once

#include "abi/in.h"
#include "kern/sysctl/sysctl.h"
#include "net/ethernet/ether.h"

inline constexpr std::uint16_t VLAN_ID_MASK = 0xfff; /* of a tag */

extern kmutex bigpktpps_lock; /* how often oversize frames are reported */

void ether_map_ip_multicast(in_addr group, std::uint8_t *address);

extern "C" sysctl_handler ether_multicast_sysctl;
