/*
 * The options that stand before everything else: single letters behind a dash. What a tool does not
 * know it refuses, instead of taking it for a path; and so it does with options that stand behind
 * the first path, where other systems take them, too: `rm * -i` must not remove all.
 */
#pragma once

#include <err.h>
#include <string.h>

/*
 * The status of a program that was asked for what it does not know, but others of its name may. The
 * shell does not go on then: what follows may rely on it.
 */
inline constexpr int NOT_UNDERSTOOD = 125;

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
                if (!known)
                    refuse();
                given_ |= 1u << (known - letters);
            }
        }
        for (char **later = words; *later && *++later;)
            if (later[0][0] == '-' && later[0][1] != '\0')
                refuse();
    }

    /* By its place among the letters. */
    bool operator[](unsigned place) const { return given_ >> place & 1; }

    /* Otherwise the program was called wrongly. */
    void need(bool enough) const
    {
        if (!enough)
            errx(2, "usage: %s", usage_);
    }

    [[noreturn]] void refuse() const { errx(NOT_UNDERSTOOD, "usage: %s", usage_); }

private:
    const char *usage_;
    unsigned given_ = 0;
};

inline void refuse_words(char *const *words, const char *usage)
{
    if (words[1])
        errx(NOT_UNDERSTOOD, "usage: %s", usage);
}

inline int count_words(char *const *words)
{
    int count = 0;
    while (words[count])
        count++;
    return count;
}
