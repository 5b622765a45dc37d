/* Network interfaces stop while their device sleeps, and go on when it wakes up. */
#pragma once

struct device;
struct ifnet;

extern "C" void pmf_class_network_register(device *, ifnet *);
