/* Who wants to know of devices that come and go. */
#pragma once

#include "dev/tree/device.h"

/* Takes the event and its reference, or answers an error and leaves it. */
using devmon_insert = int (*)(const char *event, prop_dictionary *);

extern "C" {
extern devmon_insert devmon_insert_vec;
int no_devmon_insert(const char *, prop_dictionary *); /* nobody: ENODEV */
}
