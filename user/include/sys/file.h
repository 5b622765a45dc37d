/*
 * Declares advisory locks on whole files, taken and released through a descriptor.
 */
#pragma once

#include "abi/fcntl.h"

extern "C" int flock(int fd, int how);
