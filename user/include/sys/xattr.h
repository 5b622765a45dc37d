/*
 * Declares extended attributes under single names; lsetxattr() sets them on a symbolic link
 * itself, where setxattr() follows it.
 */
#pragma once

#include "abi/types.h"

extern "C" {
int setxattr(const char *path, const char *name, const void *, std::size_t, int flags);
int lsetxattr(const char *path, const char *name, const void *, std::size_t, int flags);
int getxattr(const char *path, const char *name, void *, std::size_t);
int listxattr(const char *path, char *, std::size_t);
int removexattr(const char *path, const char *name);
}
