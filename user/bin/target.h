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

/* Whether there is no complaint. */
inline bool is_done(const char *from, const char *to, const char *complaint)
{
    if (complaint)
        warnx("%s, %s: %s", from, to, complaint);
    return !complaint;
}

/* `deed` gives null, or what went wrong; `look` tells whether the last one is a folder. */
template <class Deed>
int for_each_target(const options &given, char **paths, Deed deed, decltype(&stat) look = stat)
{
    struct stat status;
    const int count = count_words(paths);

    given.need(count >= 3);
    const char *const last = paths[count - 1];
    const bool folder = look(last, &status) == 0 && S_ISDIR(status.st_mode);
    if (count > 3 && !folder)
        errx(1, "%s: not a folder", last);

    bool all = true;
    for (int i = 1; i < count - 1; i++) {
        char inside[2048];
        const last_name name(paths[i]);
        snprintf(inside, sizeof(inside), "%s/%.*s", last, name.length, name.at);
        const char *const to = folder && !name.is("..") ? inside : last;
        /* What went there just now is not replaced. */
        const bool again = i > 1 && lstat(to, &status) == 0 && has_name(paths + 1, paths + i, name);
        if (!is_done(paths[i], to, again ? "two of the same name" : deed(paths[i], to))) {
            static char none[] = "";
            all = false;
            paths[i] = none;
        }
    }
    return !all;
}
