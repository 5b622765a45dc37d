/*
 * What stands behind the handles of devices: the part of the kernel that knows the platform's
 * description. It answers by name for the methods that it offers; an implementation may build
 * on another one, which is asked for what it does not know itself.
 */
#pragma once

#include "dev/tree/device.h"

enum : std::uint32_t {
    DEVHANDLE_TYPE_INVALID = 0,
    DEVHANDLE_TYPE_PRIVATE = 0x50525654,
};

using device_call_t = int (*)(device *, devhandle, void *argument);

struct devhandle_impl {
    std::uint32_t type;
    const devhandle_impl *super;
    /* May point the handle at somebody else. */
    device_call_t (*lookup_device_call)(devhandle, const char *name, devhandle *);
};

struct device_enumerate_children_args {
    bool (*callback)(device *, devhandle, void *);
    void *callback_arg;
};

extern "C" {
std::uint32_t devhandle_type(devhandle);
int devhandle_compare(devhandle, devhandle);
void devhandle_impl_inherit(devhandle_impl *, const devhandle_impl *super);
device_call_t devhandle_lookup_device_call(devhandle, const char *name, devhandle *);

int device_call_generic(device *, const char *name, void *argument); /* ENOTSUP: nobody has it */
int device_enumerate_children(device *, bool (*)(device *, devhandle, void *), void *argument);
}
