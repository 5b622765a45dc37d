/*
 * What grep looks for. In a pattern, ^ and $ stand for the ends of a line, . for any character,
 * [...] for one of these, and * for any number of what is before it.
 */
#pragma once

#include <err.h>
#include <stdlib.h>
#include <string.h>

inline constexpr int NO_PATTERN = 2; /* the status of a program that is given none */

/* One of some characters, or any number of them. */
struct pattern_part {
    bool has[256];
    bool repeated;

    /* These functions give what is behind what they have read. */
    const char *read_range(const char *at)
    {
        const bool range = at[1] == '-' && at[2] != ']' && at[2] != '\0';
        const unsigned char from = at[0], to = at[range ? 2 : 0];
        for (unsigned c = from; c <= to; c++)
            has[c] = true;
        return at + (range ? 3 : 1);
    }

    const char *read_class(const char *at)
    {
        static constexpr const char *classes[][2] = {
            {"[:alnum:]", "0-9A-Za-z"}, {"[:alpha:]", "A-Za-z"}, {"[:blank:]", "\t "},
            {"[:digit:]", "0-9"},       {"[:lower:]", "a-z"},    {"[:space:]", "\t-\r "},
            {"[:upper:]", "A-Z"}};
        for (const auto &[name, ranges] : classes)
            if (strncmp(at, name, strlen(name)) == 0) {
                for (const char *range = ranges; *range != '\0';)
                    range = read_range(range);
                return at + strlen(name);
            }
        errx(NO_PATTERN, "%s: no such characters are known", at);
    }

    const char *read_set(const char *at)
    {
        const bool inverted = *at == '^';
        at += inverted;
        do {
            if (*at == '\0')
                errx(NO_PATTERN, "a [ has no ]");
            at = at[0] == '[' && at[1] == ':' ? read_class(at) : read_range(at);
        } while (*at != ']');
        for (bool &character : has)
            character = character != inverted;
        return at + 1;
    }

    const char *read(const char *at)
    {
        if (*at == '[')
            return read_set(at + 1);
        if (*at == '.')
            memset(has, true, sizeof(has));
        /* Letters and other signs have meanings elsewhere. */
        if (*at == '\\' && (*++at == '\0' || !strchr("$*-./[\\]^", *at)))
            errx(NO_PATTERN, "\\%s: not known in a pattern", at);
        has[static_cast<unsigned char>(*at)] = true;
        return at + 1;
    }
};

class pattern
{
public:
    /* `plain`: all of it is text. */
    pattern(const char *text, bool plain, bool any_case)
        : parts_(static_cast<pattern_part *>(malloc((strlen(text) + 1) * sizeof(pattern_part)))),
          end_(parts_), from_start_(!plain && *text == '^')
    {
        if (!parts_)
            err(NO_PATTERN, "%s", text);
        for (text += from_start_; *text != '\0' && (plain || strcmp(text, "$") != 0); end_++) {
            *end_ = {};
            if (plain)
                end_->has[static_cast<unsigned char>(*text++)] = true;
            else
                text = end_->read(text);
            for (int c = 'A'; any_case && c <= 'Z'; c++)
                end_->has[c] = end_->has[c - 'A' + 'a'] = end_->has[c] || end_->has[c - 'A' + 'a'];
            for (; !plain && *text == '*'; text++)
                end_->repeated = true;
        }
        to_end_ = *text != '\0';
        for (int c = 0; c < 256 && end_ != parts_ && !parts_->repeated; c++)
            if (parts_->has[c])
                start_ = start_ == NONE ? c : MANY;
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
    bool matches(const pattern_part *part, const char *at, const char *end) const
    {
        for (; part != end_; part++, at++) {
            for (; part->repeated; at++) {
                if (matches(part + 1, at, end))
                    return true;
                if (at == end || !part->has[static_cast<unsigned char>(*at)])
                    return false;
            }
            if (at == end || !part->has[static_cast<unsigned char>(*at)])
                return false;
        }
        return !to_end_ || at == end;
    }

    enum { NONE = -1, MANY = -2 };

    pattern_part *parts_, *end_;
    bool from_start_, to_end_;
    int start_ = NONE;
};
