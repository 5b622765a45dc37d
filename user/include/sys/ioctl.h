#pragma once

#include "abi/ioctl.h"

extern "C" int ioctl(int fd, unsigned long command, ...);
