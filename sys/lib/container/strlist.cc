/*
 * Walks and extends strings that lie one behind the other in one block. strlist_next() does the
 * stepping; counting, indexing and searching call it from offset 0 on, so each of them costs a
 * walk, and a score costs two when the string is found. Appending builds a new block and frees the
 * old one.
 */
#include "lib/container/strlist.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

const char *strlist_next(const char *list, std::size_t length, std::size_t *offset)
{
    if (!list || *offset >= length)
        return nullptr;
    const char *string = list + *offset;
    *offset += strlen(string) + 1;
    return string;
}

std::size_t strlist_count(const char *list, std::size_t length)
{
    std::size_t count = 0, offset = 0;
    while (strlist_next(list, length, &offset))
        count++;
    return count;
}

const char *strlist_string(const char *list, std::size_t length, std::size_t index)
{
    std::size_t offset = 0;
    const char *string;
    // The string is tested first, so an index past the end gives null. For index 0 the loop stops
    // at the first string, for index 2 at the third.
    while ((string = strlist_next(list, length, &offset)) && index-- > 0)
        ;
    return string;
}

template <class Fits>
static int first_index(const char *list, std::size_t length, Fits fits)
{
    std::size_t offset = 0;
    for (int i = 0; const char *string = strlist_next(list, length, &offset); i++)
        if (fits(string))
            return i;
    return -1;
}

int strlist_index(const char *list, std::size_t length, const char *wanted)
{
    return first_index(list, length,
                       [wanted](const char *string) { return strcmp(string, wanted) == 0; });
}

static int score(const char *list, std::size_t length, int index)
{
    // In a list of three, the first string scores 3 and the last one 1, which leaves 0 for none.
    return index < 0 ? 0 : static_cast<int>(strlist_count(list, length)) - index;
}

int strlist_match(const char *list, std::size_t length, const char *string)
{
    return score(list, length, strlist_index(list, length, string));
}

int strlist_pmatch(const char *list, std::size_t length, const char *pattern)
{
    return score(list, length, first_index(list, length, [pattern](const char *string) {
                     return pmatch(string, pattern, nullptr) == 2;
                 }));
}

bool strlist_append(char **list, std::size_t *length, const char *string)
{
    std::size_t old = *list ? *length : 0;
    std::size_t added = strlen(string) + 1;
    auto *longer = kmem_alloc_array<char>(old + added);
    if (!longer)
        return false;

    if (old > 0)
        memcpy(longer, *list, old);
    // The old block is freed only after this copy, so `string` may lie in the list itself.
    memcpy(longer + old, string, added);
    if (old > 0)
        kmem_free_array(*list, old);
    *list = longer;
    *length = old + added;
    return true;
}
