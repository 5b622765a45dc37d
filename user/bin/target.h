/* What cp, mv and ln have in common: the last argument may be a folder that the others go into. */
#pragma once

#include "options.h"
#include "paths.h"
#include "streams.h"
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>

inline int compare_names(const void *left, const void *right)
{
    const last_name a(*static_cast<char *const *>(left)), b(*static_cast<char *const *>(right));
    const int order = strncmp(a.at, b.at, a.length < b.length ? a.length : b.length);
    return order != 0 ? order : a.length - b.length;
}

/* Two that would become one: the first would be lost. */
inline void refuse_equal_names(char **paths, int count)
{
    auto **sorted = static_cast<char **>(malloc(count * sizeof(char *)));
    if (!sorted)
        err(1, "the list of paths");
    memcpy(sorted, paths, count * sizeof(char *));
    qsort(sorted, count, sizeof(char *), compare_names);
    for (int i = 1; i < count; i++)
        if (compare_names(&sorted[i - 1], &sorted[i]) == 0)
            errx(2, "%s and %s have the same name", sorted[i - 1], sorted[i]);
    free(sorted);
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
    refuse_equal_names(paths + 1, count - 2);

    bool all = true;
    for (int i = 1; i < count - 1; i++) {
        char inside[2048];
        const last_name name(paths[i]);
        snprintf(inside, sizeof(inside), "%s/%.*s", last, name.length, name.at);
        const char *const to = folder ? inside : last;
        if (const char *complaint = deed(paths[i], to)) {
            warnx("%s, %s: %s", paths[i], to, complaint);
            all = false;
        }
    }
    return !all;
}
