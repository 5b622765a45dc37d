/*
 * Walks over all devices, while others come and go. A walk sees the devices that were there
 * when it began and have not been deleted since; none of them is freed before it ends.
 *
 *     for (device *dev : all_devices(DEVITER_F_ROOT_FIRST))
 *         aprint_debug(" %s", device_xname(dev));
 */
#pragma once

#include "dev/tree/device.h"
#include "lib/libkern/list.h"

enum : int {
    DEVITER_F_RW = 0x1,       /* may detach devices; begins with the newest */
    DEVITER_F_SHUTDOWN = 0x2, /* the same, and for good */
    DEVITER_F_LEAVES_FIRST = 0x4,
    DEVITER_F_ROOT_FIRST = 0x8,
};

struct deviter {
    device *di_prev; /* the next one to look at */
    int di_flags;
    int di_curdepth;
    int di_maxdepth;
    std::uint64_t di_gen;
    tailq_link<deviter> di_list;
};

extern "C" {
void deviter_init(deviter *, int flags);
device *deviter_first(deviter *, int flags);
device *deviter_next(deviter *); /* null: the end */
void deviter_release(deviter *);

/* The walk of a system that goes down: active devices only, leaves first. */
struct shutdown_state {
    bool initialized;
    deviter di;
};
device *shutdown_first(shutdown_state *);
device *shutdown_next(shutdown_state *);
}

class all_devices
{
public:
    explicit all_devices(int flags = 0) { deviter_init(&walk_, flags); }
    ~all_devices() { deviter_release(&walk_); }
    all_devices(const all_devices &) = delete;
    all_devices &operator=(const all_devices &) = delete;

    struct iterator {
        deviter *walk;
        device *at;
        device *operator*() const { return at; }
        iterator &operator++()
        {
            at = deviter_next(walk);
            return *this;
        }
        bool operator!=(const iterator &other) const { return at != other.at; }
    };
    iterator begin() { return {&walk_, deviter_next(&walk_)}; }
    iterator end() { return {&walk_, nullptr}; }

private:
    deviter walk_;
};
