/* Numbers among the kernel's settings, and what it says. */
#pragma once

#include "check.h"
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <sys/sysctl.h>

/* The error number, or 0. */
inline int change_setting(const char *name, int value)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting(name, path, &node);
    return sysctl(path, length, nullptr, nullptr, &value, sizeof(value)) == 0 ? 0 : errno;
}

inline void set(const char *name, int value)
{
    CHECK(change_setting(name, value) == 0);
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

/* How old a change becomes before the system writes it. */
inline void set_file_delay(std::int64_t seconds)
{
    /* The second one is for a file that changes while the system writes it. */
    for (const char *name : {"vfs.sync.filedelay", "vfs.sync.delay"}) {
        int path[CTL_MAXNAME];
        sysctlnode node;
        const int length = find_setting(name, path, &node);
        CHECK(sysctl(path, length, nullptr, nullptr, &seconds, sizeof(seconds)) == 0);
    }
}

/*
 * In milliseconds, before the test image complains of a wait; 0: devices or servers may hang. The
 * other images do not look.
 */
inline void set_longest_wait(int limit)
{
    change_setting("debug.longest_wait", limit);
}

/* How often a text stands in the kernel's latest messages. */
inline int times_logged(const char *text)
{
    const std::size_t length = strlen(text);
    std::size_t size = 0;
    auto *messages = static_cast<char *>(read_setting("kern.msgbuf", &size));
    CHECK(messages);
    int times = 0;
    for (std::size_t at = 0; at + length <= size; at++)
        times += memcmp(messages + at, text, length) == 0;
    free(messages);
    return times;
}
