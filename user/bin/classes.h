/* Characters that patterns name by what they are, such as [:digit:]. */
#pragma once

#include <string.h>

struct character_class {
    const char *name, *ranges; /* the first and the last character of each */
};

/* The one whose name stands there, or null. */
inline const character_class *find_class(const char *at)
{
    static constexpr character_class classes[] = {
        {"[:alnum:]", "09AZaz"},   {"[:alpha:]", "AZaz"},
        {"[:blank:]", "\t\t  "},   {"[:cntrl:]", "\1\37\177\177"},
        {"[:digit:]", "09"},       {"[:graph:]", "!~"},
        {"[:lower:]", "az"},       {"[:print:]", " ~"},
        {"[:punct:]", "!/:@[`{~"}, {"[:space:]", "\t\r  "},
        {"[:upper:]", "AZ"},       {"[:xdigit:]", "09AFaf"}};
    if (*at != '[') /* as most do not: the shell asks at each character that it compares */
        return nullptr;
    for (const character_class &each : classes)
        if (strncmp(at, each.name, strlen(each.name)) == 0)
            return &each;
    return nullptr;
}
