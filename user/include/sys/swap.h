/*
 * Declares the one call for swap space; the command gives argument and misc their meaning.
 */
#pragma once

#include "abi/swap.h"

extern "C" {
int swapctl(int command, const void *argument, int misc);
}
