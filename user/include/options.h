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
        char **kept = words + 1;
        for (char **word = kept; *word; word++) {
            if (strcmp(*word, "--") == 0) {
                while (*++word)
                    *kept++ = *word;
                break;
            }
            if (word[0][0] != '-' || word[0][1] == '\0') {
                *kept++ = *word;
                continue;
            }
            for (const char *letter = *word + 1; *letter != '\0'; letter++) {
                const char *known = strchr(letters, *letter);
                const char *const value = strchr(letters, ':');
                if (value && *letter >= '0' && *letter <= '9') {
                    value_ = letter;
                    break;
                }
                if (!known || known == value)
                    errx(misused, "%s: unknown option; usage: %s", *word, usage);
                given_[unsigned(*letter)] = true;
                if (known + 1 == value) {
                    value_ = letter[1] != '\0' || !word[1] ? letter + 1 : *++word;
                    break;
                }
            }
        }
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
