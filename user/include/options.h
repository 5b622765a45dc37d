/*
 * The options that stand before everything else: single letters behind a dash. What a tool does not
 * know it refuses, instead of taking it for a path.
 */
#pragma once

#include <err.h>
#include <string.h>

class options
{
public:
    /* Moves `words` on, so that words[1] is the first one that is no option. */
    options(char **&words, const char *letters, const char *usage) : usage_(usage)
    {
        for (; words[1] && words[1][0] == '-' && words[1][1] != '\0'; words++) {
            if (strcmp(words[1], "--") == 0) {
                words++;
                return;
            }
            for (const char *letter = words[1] + 1; *letter != '\0'; letter++) {
                const char *known = strchr(letters, *letter);
                need(known);
                given_ |= 1u << (known - letters);
            }
        }
    }

    /* By its place among the letters. */
    bool operator[](unsigned place) const { return given_ >> place & 1; }

    /* Otherwise the program was called wrongly. */
    void need(bool enough) const
    {
        if (!enough)
            errx(2, "usage: %s", usage_);
    }

private:
    const char *usage_;
    unsigned given_ = 0;
};

inline void refuse_words(char *const *words, const char *usage)
{
    if (words[1])
        errx(2, "usage: %s", usage);
}

inline int count_words(char *const *words)
{
    int count = 0;
    while (words[count])
        count++;
    return count;
}
