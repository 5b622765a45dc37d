/*
 * Finds one address in a message of the routing socket. A header, whose size depends on the
 * message's type, is followed by the addresses that its bit mask names, in the order of the bits.
 */
#include <net/route.h>

/* Where the addresses begin, and which there are. */
static const char *find_addresses(const rt_msghdr *message, int *present)
{
    auto *start = reinterpret_cast<const char *>(message);

    switch (message->rtm_type) {
    case RTM_IFINFO:
        *present = reinterpret_cast<const if_msghdr *>(message)->ifm_addrs;
        return start + sizeof(if_msghdr);
    case RTM_NEWADDR:
    case RTM_DELADDR:
    case RTM_CHGADDR:
        *present = reinterpret_cast<const ifa_msghdr *>(message)->ifam_addrs;
        return start + sizeof(ifa_msghdr);
    case RTM_IFANNOUNCE:
    case RTM_IEEE80211:
        *present = 0;
        return start;
    default:
        *present = message->rtm_addrs;
        return start + sizeof(rt_msghdr);
    }
}

const sockaddr *route_address(const rt_msghdr *message, int index)
{
    int present;
    const char *at = find_addresses(message, &present);

    if (!(present & 1 << index))
        return nullptr;
    // Absent addresses take no room: with bits 0 and 2 set, index 2 steps over one address, by its
    // rounded length.
    for (int i = 0; i < index; i++) {
        if (present & 1 << i)
            at += RT_ROUNDUP(std::uint8_t(*at));
    }
    return reinterpret_cast<const sockaddr *>(at);
}
