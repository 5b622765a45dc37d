/* Paths as people write them, with slashes at the end. */
#pragma once

#include <string.h>

/* Of the path without the slashes at its end; the root has none. */
struct last_name {
    const char *at;
    int length;

    explicit last_name(const char *path)
    {
        const char *end = path + strlen(path);
        while (end > path && end[-1] == '/')
            end--;
        for (at = end; at > path && at[-1] != '/';)
            at--;
        length = int(end - at);
    }

    bool is(const char *text) const
    {
        return int(strlen(text)) == length && strncmp(at, text, length) == 0;
    }
};
