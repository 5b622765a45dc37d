/* Asking for the link-level addresses of IPv4 neighbours, and telling one's own. */
#pragma once

#include <cstdint>

struct ifaddr;
struct ifnet;

/* Tell everybody that an address is at this link-level address. */
extern "C" void arpannounce(ifnet *, ifaddr *, const std::uint8_t *lladdr);
