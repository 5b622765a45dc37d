/*
 * A device that autoconfiguration found: one record for each, from the moment its driver begins
 * to attach until it has detached and nobody refers to it any more.
 *
 * Drivers know devices by these functions alone; what a driver keeps for an instance is its
 * private area, which comes zeroed with the device. None of the accessors takes a lock.
 */
#pragma once

#include "abi/types.h"

struct cfattach;
struct cfdata;
struct cfdriver;
struct device;
struct device_lock;
struct devhandle_impl;
struct prop_dictionary;

enum devclass : std::uint32_t {
    DV_DULL = 0, /* nothing that anybody asks for by kind */
    DV_DISK = 2,
    DV_IFNET = 3,
    DV_TTY = 5,
    DV_VIRTUAL = 9,
};

/* What a description of the platform says the device is, and a way to call its methods. */
struct devhandle {
    const devhandle_impl *impl;
    union {
        int integer;
        void *pointer;
        std::uintptr_t uintptr;
    };
};

extern "C" {
const char *device_xname(device *); /* driver and unit: "com0" */
int device_unit(device *);
devclass device_class(device *);
device *device_parent(device *);           /* null for the root and pseudo-devices */
void *device_private(device *);            /* null for a null device */
void device_set_private(device *, void *); /* once, for attachments without a private size */
prop_dictionary *device_properties(device *);
int device_locator(device *, unsigned);
cfdata *device_cfdata(device *);
cfdriver *device_cfdriver(device *);
cfattach *device_cfattach(device *);
device_lock *device_getlock(device *);

bool device_is_a(device *, const char *driver); /* false for a null device */
bool device_attached_to_iattr(device *, const char *attribute);
bool device_is_active(device *);  /* enabled, and not suspended on any level */
bool device_is_enabled(device *); /* its driver still wants to use it */
bool device_has_power(device *);

/* Null: there is none. The private area is valid for as long as the caller knows why. */
device *device_lookup(cfdriver *, int unit);
void *device_lookup_private(cfdriver *, int unit);
device *device_find_by_driver_unit(const char *driver, int unit);
device *device_find_by_xname(const char *name);

/* With a reference, after waiting for the end of an attach or detach. Sleeps. */
device *device_lookup_acquire(cfdriver *, int unit);
void device_release(device *);

devhandle device_handle(device *);
void device_set_handle(device *, devhandle);
bool devhandle_is_valid(devhandle);
devhandle devhandle_invalid();
}
