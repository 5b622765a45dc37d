/*
 * Declares opening and controlling descriptors; what the variable arguments hold depends on flags
 * or command.
 */
#pragma once

#include "abi/fcntl.h"

extern "C" {
int fcntl(int fd, int command, ...);
int open(const char *path, int flags, ...);
int openat(int fd, const char *path, int flags, ...);
}
