/*
 * Declares restarting or halting the machine, with a string for the boot.
 */
#pragma once

#include "abi/reboot.h"

extern "C" int reboot(int howto, const char *boot_string);
