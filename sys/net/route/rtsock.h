/*
 * Telling programs about routes, interfaces and their addresses: each change becomes a message to
 * all routing sockets, but for routes that go with their interface.
 *
 * The functions may be called at the soft network level and below, and never sleep. Where memory
 * is short, or too many messages wait, a message is lost.
 */
#pragma once

#include "kern/module/hook.h"
#include <cstddef>
#include <cstdint>

struct ifaddr;
struct ifnet;
struct rt_addrinfo;
struct rtentry;
struct sockaddr;

/*
 * Of modules, whose programs know older messages. They are called before, or after, the new ones.
 */
extern module_hook<int(int type, ifaddr *)> rtsock_newaddr_70_hook;
extern module_hook<int(ifnet *)> rtsock_oifmsg_50_hook;

extern "C" {
/* RTF_DONE is added to the flags. */
void rt_missmsg(int type, const rt_addrinfo *, int flags, int error);

void rt_ifmsg(ifnet *);
void rt_ifannouncemsg(ifnet *, int what); /* IFAN_ARRIVAL, IFAN_DEPARTURE */
/* What a wireless interface has to tell: `data` stands behind the message's header. */
void rt_ieee80211msg(ifnet *, int what, const void *data, std::size_t length);

/*
 * An address was added, deleted or changed: RTM_ADD, RTM_DELETE, RTM_CHANGE, or the same as
 * RTM_NEWADDR, RTM_DELADDR, RTM_CHGADDR. With its route; or with the address it was learned from.
 */
void rt_addrmsg(int command, ifaddr *);
void rt_addrmsg_rt(int command, ifaddr *, int error, const rtentry *);
void rt_addrmsg_src(int command, ifaddr *, const sockaddr *source);

/* A neighbour, as the route it used to be; `lladdr` has the interface's length, or is null. */
void rt_clonedmsg(int type, const sockaddr *source, const sockaddr *destination,
                  const std::uint8_t *lladdr, const ifnet *);
}
