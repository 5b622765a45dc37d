/* What the machine tells programs of itself: the nodes below "machdep". */
#include "dev/tree/sysctl.h"
#include "kern/sysctl/functions.h"

void sysctl_machdep_setup(sysctllog **)
{
    // Programs may ask by number, so 1, 3 and 4 are fixed, while CTL_CREATE lets the system pick a
    // number and the node is found by name. Immediate nodes carry their value in themselves and
    // need no handler.
    static constexpr sysctl_item items[] = {
        {.number = 1,
         .name = "console_device",
         .type = CTLTYPE_STRUCT,
         .size = sizeof(dev_t),
         .handler = sysctl_consdev},
        {.number = 3, .name = "root_device", .type = CTLTYPE_STRING, .handler = sysctl_root_device},
        {.number = 4, .name = "llsc", .type = CTLTYPE_INT, .flags = CTLFLAG_IMMEDIATE, .value = 1},
        {.number = CTL_CREATE,
         .name = "fpu_present",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = 0},
    };
    sysctl_create_items(CTL_MACHDEP, items);
}
