/*
 * Declares the one call for kernel modules; the command decides what argument points to.
 */
#pragma once

#include "abi/module.h"

extern "C" {
int modctl(int command, const void *argument);
}
