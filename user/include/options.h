/*
 * The options of a tool: single letters behind a dash, before or behind its other words. What comes
 * behind `--` is no option.
 */
#pragma once

#include <err.h>
#include <string.h>

class options
{
public:
    /*
     * Leaves the other words, from words[1] on. A letter with a colon behind it has a value, for
     * which a number may stand alone: -n 5, -n5, -5. `misused` is the status after a wrong call.
     */
    options(char **words, const char *letters, const char *usage, int misused = 1)
        : usage_(usage), misused_(misused)
    {
        char **kept = words + 1, **word = kept;
        for (; *word && strcmp(*word, "--") != 0; word++)
            if (word[0][0] == '-' && word[0][1] != '\0')
                read_letters(word, letters);
            else
                *kept++ = *word;
        while (*word && *++word)
            *kept++ = *word;
        *kept = nullptr;
    }

    bool operator[](char letter) const { return given_[unsigned(letter)]; }
    const char *value() const { return value_; } /* null: none was given */

    void need(bool enough) const
    {
        if (!enough)
            errx(misused_, "usage: %s", usage_);
    }

private:
    void read_letters(char **&word, const char *letters)
    {
        const char *const colon = strchr(letters, ':');

        for (const char *letter = *word + 1; *letter != '\0'; letter++) {
            if (!colon || *letter < '0' || *letter > '9') {
                const char *const known = strchr(letters, *letter);
                if (!known || known == colon)
                    errx(misused_, "%s: unknown option; usage: %s", *word, usage_);
                given_[unsigned(*letter)] = true;
                if (known + 1 != colon)
                    continue;
                letter++;
            }
            value_ = *letter != '\0' || !word[1] ? letter : *++word;
            return;
        }
    }

    const char *const usage_, *value_ = nullptr;
    const int misused_;
    bool given_[128] = {};
};

inline int count_words(char *const *words)
{
    int count = 0;
    while (words[count])
        count++;
    return count;
}
