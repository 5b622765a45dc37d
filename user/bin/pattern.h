/*
 * What grep looks for. In a pattern, ^ and $ stand for the ends of a line, . for any character,
 * [...] for one of these, and * for any number of what is before it.
 */
#pragma once

#include "classes.h"
#include <err.h>
#include <stdlib.h>
#include <string.h>

class pattern
{
public:
    /* `plain`: all of it is text. What is no pattern ends the program. */
    pattern(const char *text, bool plain, bool any_case)
        : any_case_(any_case), from_start_(!plain && *text == '^'),
          parts_(static_cast<part *>(malloc((strlen(text) + 1) * sizeof(part)))), end_(parts_)
    {
        if (!parts_)
            err(FAILED, "%s", text);
        for (text += from_start_; *text != '\0' && (plain || strcmp(text, "$") != 0); end_++) {
            *end_ = {};
            text = plain ? add(text, text) : read_part(text);
            for (; !plain && *text == '*'; text++)
                end_->repeated = true;
        }
        to_end_ = *text != '\0';
        for (int c = 0; c < 256 && end_ != parts_ && !parts_->repeated; c++)
            if (parts_->has[c])
                start_ = start_ == NONE ? c : SEVERAL;
    }

    bool is_in(const char *at, const char *end) const
    {
        if (from_start_)
            return matches(parts_, at, end);
        do {
            /* Most lines do not even have the character that it begins with. */
            if (start_ >= 0 && !(at = static_cast<const char *>(memchr(at, start_, end - at))))
                return false;
            if (matches(parts_, at, end))
                return true;
        } while (at++ != end);
        return false;
    }

private:
    enum { FAILED = 2 }; /* the program's status */
    enum { NONE = -1, SEVERAL = -2 };

    /* One of some characters, or any number of them. */
    struct part {
        bool has[256];
        bool repeated;
    };

    /* To the last part, from one character of the pattern to another. Gives what is behind them. */
    const char *add(const char *first, const char *last)
    {
        const unsigned to = static_cast<unsigned char>(*last);
        for (unsigned c = static_cast<unsigned char>(*first); c <= to; c++) {
            const unsigned small = c | 0x20;
            end_->has[c] = true;
            if (any_case_ && small >= 'a' && small <= 'z')
                end_->has[small] = end_->has[small - 'a' + 'A'] = true;
        }
        return last + 1;
    }

    const char *read_range(const char *at)
    {
        return add(at, at[1] == '-' && at[2] != ']' && at[2] != '\0' ? at + 2 : at);
    }

    const char *read_class(const char *at)
    {
        const character_class *const known = find_class(at);
        if (!known)
            errx(FAILED, "%s: no such characters are known", at);
        for (const char *range = known->ranges; *range != '\0'; range += 2)
            add(range, range + 1);
        return at + strlen(known->name);
    }

    const char *read_set(const char *at)
    {
        const bool inverted = *at == '^';
        at += inverted;
        do {
            if (*at == '\0')
                errx(FAILED, "a [ has no ]");
            at = at[0] == '[' && at[1] == ':' ? read_class(at) : read_range(at);
        } while (*at != ']');
        for (bool &character : end_->has)
            character = character != inverted;
        return at + 1;
    }

    const char *read_part(const char *at)
    {
        if (*at == '[')
            return read_set(at + 1);
        if (*at == '.')
            memset(end_->has, true, sizeof(end_->has));
        /* Letters and other signs have meanings elsewhere. */
        if (*at == '\\' && (*++at == '\0' || !strchr("$*-./[\\]^", *at)))
            errx(FAILED, "\\%s: not known in a pattern", at);
        return add(at, at);
    }

    bool matches(const part *next, const char *at, const char *end) const
    {
        for (; next != end_; next++, at++) {
            for (; next->repeated && !matches(next + 1, at, end); at++)
                if (at == end || !next->has[static_cast<unsigned char>(*at)])
                    return false;
            if (next->repeated)
                return true;
            if (at == end || !next->has[static_cast<unsigned char>(*at)])
                return false;
        }
        return !to_end_ || at == end;
    }

    const bool any_case_, from_start_;
    bool to_end_;
    int start_ = NONE; /* the character that it begins with */
    part *parts_, *end_;
};
