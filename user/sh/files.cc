/* Patterns of file names. */
#include "../bin/classes.h"
#include "../bin/folder.h"
#include "shell.h"
#include <sys/stat.h>

/* [a-z], [!a-z]: past it, or null when it is not one. */
static const char *match_set(const char *set, char c, bool *matches)
{
    const bool inverted = *set == '!' || *set == '^';
    bool found = false;

    if (inverted)
        set++;
    for (bool first = true; *set != ']' || first; first = false) {
        if (const character_class *const known = find_class(set)) {
            for (const char *range = known->ranges; *range != '\0'; range += 2)
                found = found || (c >= range[0] && c <= range[1]);
            set += strlen(known->name);
            continue;
        }
        if (*set == '\\')
            set++;
        const unsigned char from = *set;
        if (from == '\0')
            return nullptr;
        unsigned char to = from;
        set++;
        if (set[0] == '-' && set[1] != ']' && set[1] != '\0') {
            set += set[1] == '\\' ? 2 : 1;
            to = *set++;
        }
        const unsigned char wanted = c;
        found = found || (wanted >= from && wanted <= to);
    }
    *matches = found != inverted;
    return set + 1;
}

/* Past the pattern's next sign; null: it does not stand for this character. */
static const char *match_one(const char *pattern, char c)
{
    bool in_set;
    const char *behind = *pattern == '[' ? match_set(pattern + 1, c, &in_set) : nullptr;

    if (behind)
        return in_set ? behind : nullptr;
    if (*pattern == '?')
        return pattern + 1;
    if (*pattern == '\\')
        pattern++;
    return *pattern == c ? pattern + 1 : nullptr;
}

bool matches(const char *pattern, const char *name)
{
    /* Behind the last star, and where what it does not stand for began. */
    const char *star = nullptr, *rest = nullptr;

    while (*name) {
        if (*pattern == '*') {
            star = ++pattern;
            rest = name;
        } else if (const char *behind = match_one(pattern, *name)) {
            pattern = behind;
            name++;
        } else if (star) {
            pattern = star;
            name = ++rest;
        } else {
            return false;
        }
    }
    while (*pattern == '*')
        pattern++;
    return !*pattern;
}

static bool has_signs(const char *pattern)
{
    for (; *pattern; pattern++) {
        if (*pattern == '\\')
            pattern++;
        else if (*pattern == '*' || *pattern == '?' || (*pattern == '[' && strchr(pattern, ']')))
            return true;
    }
    return false;
}

/* Name by name: `path` is what was found so far. */
static void find_below(growing<char> path, const char *pattern, growing<char *> &found)
{
    while (*pattern == '/')
        path.add(*pattern++);

    growing<char> name;
    while (*pattern && *pattern != '/')
        name.add(*pattern++);
    const char *wanted = name.terminated();

    auto add = [&](const char *entry, bool escaped) {
        growing<char> longer;
        for (char c : path)
            longer.add(c);
        for (; *entry; entry++) {
            if (escaped && *entry == '\\')
                entry++;
            longer.add(*entry);
        }
        struct stat status;
        if (*pattern)
            return find_below(longer, pattern, found);
        if (lstat(longer.terminated(), &status) == 0)
            found.add(longer.terminated());
    };
    if (!has_signs(wanted))
        return add(wanted, true);

    const folder names(path.count() != 0 ? path.terminated() : ".");
    for (const char *entry : names)
        if ((entry[0] != '.' || wanted[0] == '.') && matches(wanted, entry))
            add(entry, false);
}

bool find_files(const char *pattern, growing<char *> &fields)
{
    growing<char *> found;

    if (has_signs(pattern))
        find_below({}, pattern, found);
    if (found.count() == 0)
        return false;
    sort_names(found.begin(), unsigned(found.count()));
    for (char *name : found)
        fields.add(name);
    return true;
}
