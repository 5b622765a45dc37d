/* For tests that plug devices: events of what came and went are kept until somebody reads them. */
#pragma once

#include "dev/usb/bus/event.h"
#include "kern/alloc/kmem.h"

/* Returns how many there were. */
inline int read_usb_events()
{
    auto *event = kmem_new<usb_event>();
    int count = 0;
    while (usb_wait_event(event, true) == 0)
        count++;
    kmem_delete(event);
    return count;
}
