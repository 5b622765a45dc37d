/* Virtual hosts that several machines stand for, one at a time. */
#pragma once

struct ifnet;

extern "C" {
void carp_carpdev_state(ifnet *); /* their interface went up or down */
void carp_ifdetach(ifnet *);      /* or away */
}
