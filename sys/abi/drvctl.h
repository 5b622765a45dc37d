/*
 * The tree of devices: the node "hw.devices" lists all of them, and the device "drvctl" answers for
 * one at a time.
 */
#pragma once

#include "abi/plistref.h"
#include <cstddef>

inline constexpr std::size_t DEVICE_NAMESIZE = 16; /* with the NUL */

enum device_state : std::uint32_t {
    DEVICE_ACTIVE = 1,
    DEVICE_SUSPENDED = 2,
    DEVICE_DEACTIVATED = 3, /* its driver does not use it any more */
};

/* In a list, a device stands behind the one that it hangs on. */
struct device_info {
    char dev_name[DEVICE_NAMESIZE];   /* driver and unit: "com0" */
    char dev_parent[DEVICE_NAMESIZE]; /* empty: it hangs on none */
    char dev_driver[DEVICE_NAMESIZE];
    std::int32_t dev_unit;
    device_state dev_state;
};
static_assert(sizeof(device_info) == 56);

struct device_children {
    char dc_name[DEVICE_NAMESIZE]; /* of the parent; empty: devices that hang on none */
    std::uint32_t dc_buffer;       /* where an array of device_info goes */
    std::uint32_t dc_room;         /* records that fit there */
    std::uint32_t dc_count;        /* children that there are, with room or without */
};
static_assert(sizeof(device_children) == 28);

struct device_plist {
    char dp_name[DEVICE_NAMESIZE];
    prop_xml_ref dp_properties; /* a dictionary */
};
static_assert(sizeof(device_plist) == 24);

/* ENXIO: there is no such device. */
enum : std::uint32_t {
    DRVCTL_CHILDREN = 0xc01c7600,   /* device_children */
    DRVCTL_PROPERTIES = 0xc0187601, /* device_plist */
};
