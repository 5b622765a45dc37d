/*
 * Matches a string against a shell pattern by walking both together. At a star with more pattern
 * behind it, pmatch() hands over to match_rest(), which calls pmatch() again for the remaining
 * pattern at each later position. `*end` is written only for the results 1 and 2.
 */
#include "lib/libkern/text.h"

/*
 * Whether c is in the class that starts behind the bracket; `*pattern` moves behind the
 * closing one. -1 when there is none.
 */
static int in_class(unsigned char c, const char **pattern)
{
    auto *p = reinterpret_cast<const unsigned char *>(*pattern);
    bool negated = *p == '^';
    bool found = false;

    if (negated)
        p++;
    while (*p != ']') {
        if (*p == '\0')
            return -1;
        unsigned char low = *p++, high = low;
        // A minus makes a range only between two characters: in [a-] it stands for itself.
        if (*p == '-' && p[1] != ']' && p[1] != '\0') {
            high = p[1];
            p += 2;
        }
        found |= c >= low && c <= high;
    }
    *pattern = reinterpret_cast<const char *>(p + 1);
    /* The string's end is no character, not even of a negated class. */
    return c != '\0' && found != negated;
}

static int match_rest(const char *string, const char *pattern, const char **end)
{
    const char *partial = nullptr;

    for (;; string++) {
        const char *here = nullptr;
        int result = pmatch(string, pattern, &here);
        if (result == 2 && end)
            *end = here;
        // A full match ends the search, a partial one does not: for "abab" and "*ab" the first try
        // gives 1, the third 2.
        if (result == 2 || result == -1)
            return result;
        if (result == 1)
            partial = here;
        if (*string == '\0')
            break;
    }
    if (partial && end)
        *end = partial;
    return partial != nullptr;
}

int pmatch(const char *string, const char *pattern, const char **end)
{
    for (; *pattern != '\0'; string++) {
        char wanted = *pattern++;
        int matches;

        if (wanted == '*' && *pattern != '\0')
            return match_rest(string, pattern, end);
        if (wanted == '*') {
            // A star at the end takes all that is left, so the result is 2.
            while (*string != '\0')
                string++;
            break;
        }
        if (wanted == '[')
            matches = in_class(*string, &pattern);
        else
            matches = *string != '\0' && (wanted == '?' || wanted == *string);
        if (matches <= 0)
            return matches;
    }
    if (end)
        *end = string;
    return *string == '\0' ? 2 : 1;
}
