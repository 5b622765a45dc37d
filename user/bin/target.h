/* What cp, mv and ln have in common: the last argument may be a folder that the others go into. */
#pragma once

#include "options.h"
#include "paths.h"
#include "streams.h"
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>

/* Whether one of these has the name. */
inline bool has_name(char *const *paths, char *const *end, const last_name &name)
{
    for (; paths != end; paths++) {
        const last_name other(*paths);
        if (other.length == name.length && strncmp(other.at, name.at, name.length) == 0)
            return true;
    }
    return false;
}

/* `deed` gives null, or what went wrong. */
inline int for_each_target(const options &given, char **paths,
                           const char *(*deed)(const char *from, const char *to))
{
    struct stat status;
    const int count = count_words(paths);

    given.need(count >= 3);
    const char *const last = paths[count - 1];
    const bool folder = stat(last, &status) == 0 && S_ISDIR(status.st_mode);
    if (count > 3 && !folder)
        errx(2, "%s: not a folder", last);

    bool all = true;
    for (int i = 1; i < count - 1; i++) {
        char inside[2048];
        const last_name name(paths[i]);
        snprintf(inside, sizeof(inside), "%s/%.*s", last, name.length, name.at);
        const char *const to = folder ? inside : last;
        /* What went there just now is not replaced. */
        const bool again = i > 1 && lstat(to, &status) == 0 && has_name(paths + 1, paths + i, name);
        if (const char *complaint = again ? "two of the same name" : deed(paths[i], to)) {
            static char none[] = "";
            warnx("%s, %s: %s", paths[i], to, complaint);
            all = false;
            paths[i] = none;
        }
    }
    return !all;
}
