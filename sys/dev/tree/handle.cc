/* Handles: what a description of the platform says a device is, and the methods it offers. */
#include "dev/tree/handle.h"
#include "abi/errno.h"
#include "dev/tree/device_impl.h"

devhandle device_handle(device *dev)
{
    return dev->dv_handle;
}

void device_set_handle(device *dev, devhandle handle)
{
    dev->dv_handle = handle;
}

devhandle devhandle_invalid()
{
    return {};
}

std::uint32_t devhandle_type(devhandle handle)
{
    return handle.impl ? handle.impl->type : DEVHANDLE_TYPE_INVALID;
}

bool devhandle_is_valid(devhandle handle)
{
    return devhandle_type(handle) != DEVHANDLE_TYPE_INVALID;
}

int devhandle_compare(devhandle a, devhandle b)
{
    if (!devhandle_is_valid(a))
        return -1;
    if (!devhandle_is_valid(b))
        return 1;
    // Compares instead of subtracting, since a difference of unsigned values can wrap or lose bits
    // in an int.
    auto order = [](auto x, auto y) { return x < y ? -1 : x > y; };
    if (int types = order(a.impl->type, b.impl->type))
        return types;
    // Private implementations share one type, so the address of the implementation tells them
    // apart before the integers are compared.
    if (a.impl->type == DEVHANDLE_TYPE_PRIVATE)
        if (int owners = order(std::uintptr_t(a.impl), std::uintptr_t(b.impl)))
            return owners;
    return order(a.integer, b.integer);
}

// The copy overwrites the whole of `impl`, so a caller sets its own lookup function afterwards.
void devhandle_impl_inherit(devhandle_impl *impl, const devhandle_impl *super)
{
    *impl = *super;
    // The copy brought along the super of `super`; the chain must lead to `super` itself.
    impl->super = super;
}

// Asks the handle's own implementation first and then each super, always with the original handle.
// The first answer wins, so an implementation can override what it builds on.
device_call_t devhandle_lookup_device_call(devhandle handle, const char *name, devhandle *callee)
{
    *callee = handle;
    for (const devhandle_impl *impl = handle.impl; impl; impl = impl->super)
        if (impl->lookup_device_call)
            if (device_call_t call = impl->lookup_device_call(handle, name, callee))
                return call;
    return nullptr;
}

int device_call_generic(device *dev, const char *name, void *argument)
{
    devhandle handle;
    device_call_t call = devhandle_lookup_device_call(dev->dv_handle, name, &handle);
    // The method gets the handle that the lookup left in `handle`, which may differ from the
    // device's own.
    return call ? call(dev, handle, argument) : ENOTSUP;
}

int device_enumerate_children(device *dev, bool (*callback)(device *, devhandle, void *),
                              void *argument)
{
    device_enumerate_children_args args = {callback, argument};
    return device_call_generic(dev, "device-enumerate-children", &args);
}
