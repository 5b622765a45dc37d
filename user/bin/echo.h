/* What echo does, as a program and in the shell. */
#pragma once

#include "../lib/format.h"
#include <string.h>

/* In one piece: several may write to a file at once. */
inline void echo(char **words, const volatile bool &stopped)
{
    const bool line = !words[1] || strcmp(words[1], "-n") != 0;
    written_text text(1);

    for (words += line ? 1 : 2; *words; words++) {
        for (const char *at = *words; *at && !stopped; at++)
            text.add(*at);
        if (words[1])
            text.add(' ');
    }
    if (line)
        text.add('\n');
}
