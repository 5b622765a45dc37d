/* Does the same to every path that the program was given. */
#pragma once

#include "options.h"

template <class Deed>
int do_to_each(const options &given, char **paths, Deed deed)
{
    bool all = true;

    given.need(paths[1]);
    while (*++paths)
        if (deed(*paths) != 0) {
            warn("%s", *paths);
            all = false;
        }
    return !all;
}
