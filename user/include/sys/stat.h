#pragma once

#include "abi/stat.h"

#define S_ISFIFO(mode) (((mode)&S_IFMT) == S_IFIFO)

extern "C" int fstat(int fd, struct stat *);
