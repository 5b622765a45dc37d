/* What cp, mv and ln have in common: the last argument may be a folder that the others go into. */
#pragma once

#include "options.h"
#include <stdio.h>
#include <sys/stat.h>

inline int for_each_target(char **paths, bool (*deed)(const char *from, const char *to))
{
    struct stat status;
    const int count = count_words(paths);

    if (count < 3)
        errx(2, "needs two paths or more");
    const char *const last = paths[count - 1];
    const bool folder = stat(last, &status) == 0 && S_ISDIR(status.st_mode);
    if (count > 3 && !folder)
        errx(2, "%s: not a folder", last);

    bool all = true;
    for (int i = 1; i < count - 1; i++) {
        char inside[2048];
        const char *const slash = strrchr(paths[i], '/');
        snprintf(inside, sizeof(inside), "%s/%s", last, slash ? slash + 1 : paths[i]);
        const char *const to = folder ? inside : last;
        if (!deed(paths[i], to)) {
            warn("%s, %s", paths[i], to);
            all = false;
        }
    }
    return !all;
}
