/* Paths as people write them, with slashes at the end. */
#pragma once

#include <stdio.h>
#include <string.h>
#include <sys/stat.h>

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

/* With a slash behind its name, a link stands for its folder, which nobody means to take away. */
inline bool is_link_with_slash(const char *path)
{
    const last_name name(path);
    const int length = int(name.at - path) + name.length;
    char link[2048];
    struct stat status;

    snprintf(link, sizeof(link), "%.*s", length, path);
    return path[length] == '/' && lstat(link, &status) == 0 && S_ISLNK(status.st_mode);
}
