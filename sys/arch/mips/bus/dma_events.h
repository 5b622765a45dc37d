/* What happened to maps, for kern.evcnt. */
#pragma once

#include "kern/base/evcnt.h"

/* The bounces in sync are split by direction, the others by whether a bounce buffer was involved. */
struct bus_dma_events {
    evcnt creates, bounced_creates;
    evcnt loads, bounced_loads;
    evcnt read_bounces, write_bounces;
    evcnt unloads, bounced_unloads;
    evcnt destroys, bounced_destroys;
};
extern bus_dma_events dma_events;

void bus_dma_attach_events();
