/*
 * Declares device control; the command decides what the last argument must be.
 */
#pragma once

#include "abi/ttycom.h"

extern "C" int ioctl(int fd, unsigned long command, ...);
