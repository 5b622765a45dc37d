/* Numbers among the kernel's settings. */
#pragma once

#include "check.h"
#include <errno.h>
#include <sys/sysctl.h>

/* The error number, or 0. */
inline int change_setting(const char *name, int value)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting(name, path, &node);
    return sysctl(path, length, nullptr, nullptr, &value, sizeof(value)) == 0 ? 0 : errno;
}

inline int setting(const char *name)
{
    int path[CTL_MAXNAME], value = -1;
    std::size_t size = sizeof(value);
    sysctlnode node;
    const int length = find_setting(name, path, &node);
    CHECK(sysctl(path, length, &value, &size, nullptr, 0) == 0);
    return value;
}
