/* Switches below kern.pmf.debug: what power management tells of itself. */
#pragma once

#include "kern/base/printf.h"

extern "C" {
extern int pmf_debug_event, pmf_debug_suspend, pmf_debug_suspensor, pmf_debug_idle,
    pmf_debug_transition;
}

/* The topic is pasted into the name of a switch: pmf_debug(idle, ...) tests pmf_debug_idle. The
   other arguments are evaluated only while that switch is on, so nothing the caller depends on may
   happen in them. */
#define pmf_debug(topic, ...)                                                                      \
    do {                                                                                           \
        if (pmf_debug_##topic)                                                                     \
            printf(__VA_ARGS__);                                                                   \
    } while (0)
