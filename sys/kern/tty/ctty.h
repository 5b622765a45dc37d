/*
 * Makes the character device switch ctty_cdevsw available to its users.
 */
#pragma once

#include "kern/device/devsw.h"

extern const cdevsw ctty_cdevsw;
