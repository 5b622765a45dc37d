#include "dev/tree/compatible.h"
#include "lib/container/strlist.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

using entry = device_compatible_entry;

static int strarray_match(const char **names, int count, const char *wanted)
{
    for (int i = 0; i < count; i++)
        if (strcmp(names[i], wanted) == 0)
            return count - i;
    return 0;
}

static int strarray_pmatch(const char **names, int count, const char *pattern)
{
    constexpr int WHOLE_STRING = 2;
    for (int i = 0; i < count; i++)
        if (pmatch(names[i], pattern, nullptr) == WHOLE_STRING)
            return count - i;
    return 0;
}

/* The first entry that any name fits, and how well. */
template <class Score>
static const entry *find_compatible(const entry *table, int *score, Score score_of)
{
    for (; table && table->compat; table++)
        if ((*score = score_of(table->compat)) != 0)
            return table;
    *score = 0;
    return nullptr;
}

static const entry *find_in_array(const char **names, int count, const entry *table, int *score,
                                  int (*match)(const char **, int, const char *))
{
    *score = 0;
    if (!names || count == 0)
        return nullptr;
    return find_compatible(table, score, [=](const char *s) { return match(names, count, s); });
}

static const entry *find_in_strlist(const char *names, std::size_t size, const entry *table,
                                    int *score,
                                    int (*match)(const char *, std::size_t, const char *))
{
    *score = 0;
    if (!names || size == 0)
        return nullptr;
    return find_compatible(table, score, [=](const char *s) { return match(names, size, s); });
}

int device_compatible_match(const char **names, int count, const entry *table)
{
    int score;
    find_in_array(names, count, table, &score, strarray_match);
    return score;
}

int device_compatible_pmatch(const char **names, int count, const entry *table)
{
    int score;
    find_in_array(names, count, table, &score, strarray_pmatch);
    return score;
}

const entry *device_compatible_lookup(const char **names, int count, const entry *table)
{
    int score;
    return find_in_array(names, count, table, &score, strarray_match);
}

const entry *device_compatible_plookup(const char **names, int count, const entry *table)
{
    int score;
    return find_in_array(names, count, table, &score, strarray_pmatch);
}

int device_compatible_match_strlist(const char *names, std::size_t size, const entry *table)
{
    int score;
    find_in_strlist(names, size, table, &score, strlist_match);
    return score;
}

int device_compatible_pmatch_strlist(const char *names, std::size_t size, const entry *table)
{
    int score;
    find_in_strlist(names, size, table, &score, strlist_pmatch);
    return score;
}

const entry *device_compatible_lookup_strlist(const char *names, std::size_t size,
                                              const entry *table)
{
    int score;
    return find_in_strlist(names, size, table, &score, strlist_match);
}

const entry *device_compatible_plookup_strlist(const char *names, std::size_t size,
                                               const entry *table)
{
    int score;
    return find_in_strlist(names, size, table, &score, strlist_pmatch);
}

const entry *device_compatible_lookup_id(std::uintptr_t id, std::uintptr_t sentinel,
                                         const entry *table)
{
    for (; table->id != sentinel; table++)
        if (table->id == id)
            return table;
    return nullptr;
}

int device_compatible_match_id(std::uintptr_t id, std::uintptr_t sentinel, const entry *table)
{
    return device_compatible_lookup_id(id, sentinel, table) != nullptr;
}
