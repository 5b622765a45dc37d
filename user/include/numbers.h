/* Numbers that people write. */
#pragma once

#include <string.h>

/*
 * Whether the whole text is a number between these two: digits, behind a minus if need be. With
 * base 0 its prefix tells, as in C.
 */
inline bool read_number(const char *text, long long least, long long most, long long *number,
                        int base = 10)
{
    const char first = text[*text == '-'];
    char *end;

    if (first < '0' || first > '9')
        return false;
    *number = strtoll(text, &end, base);
    return *end == '\0' && *number >= least && *number <= most;
}
