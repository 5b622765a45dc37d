/*
 * Declares extended attributes, which are found by a namespace and a name within it. The suffix
 * tells how the file is given: by descriptor, by path, or by a path whose final symbolic link is
 * not followed.
 */
#pragma once

#include "abi/extattr.h"

extern "C" {
int extattrctl(const char *path, int command, const char *file, int space, const char *name);
int extattr_set_fd(int fd, int space, const char *name, const void *, std::size_t);
int extattr_set_file(const char *path, int space, const char *name, const void *, std::size_t);
/* With a null buffer the result is the size of the value. */
int extattr_get_file(const char *path, int space, const char *name, void *, std::size_t);
int extattr_list_file(const char *path, int space, void *, std::size_t);
int extattr_delete_file(const char *path, int space, const char *name);
int extattr_set_link(const char *path, int space, const char *name, const void *, std::size_t);
int extattr_get_link(const char *path, int space, const char *name, void *, std::size_t);
int extattr_list_link(const char *path, int space, void *, std::size_t);
int extattr_delete_link(const char *path, int space, const char *name);
}
