/*
 * Looks up numbers in a packed table and spells the name out of a pool of words. find_name walks
 * the entries and returns the stretch of word offsets that belongs to the key; spell_name joins
 * those words with blanks in the caller's buffer. If the key is not in the table, the numbers are
 * printed with the caller's format and null is returned.
 */
#include "dev/tree/names.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

using numbers = std::span<const std::uint32_t>;

/* The words of the name that stands for these numbers. */
static bool find_name(numbers table, numbers key, numbers *name)
{
    for (std::size_t at = 0; at + key.size() < table.size();) {
        const bool found = memcmp(&table[at], key.data(), key.size_bytes()) == 0;
        const std::size_t first = at + key.size();
        // The search for the closing 0 starts behind the key, so a key number may be 0, but a word
        // offset may not.
        for (at = first; at < table.size() && table[at] != 0;)
            at++;
        if (found) {
            *name = table.subspan(first, at - first);
            return true;
        }
        at++;
    }
    return false;
}

static const char *spell_name(char *buffer, std::size_t size, std::span<const char> words,
                              numbers name)
{
    KASSERT(size > 2);
    buffer[0] = '\0';
    for (std::uint32_t word : name) {
        KASSERT(word < words.size());
        // The limit of `size - 2` keeps a place for the blank. With a size of 9, "Road Runner"
        // becomes "Road R".
        strlcat(buffer, &words[word], size - 2);
        strlcat(buffer, " ", size);
    }
    if (name.empty())
        return nullptr;
    // At least one blank has been added by now, so there is a last character to drop.
    buffer[strlen(buffer) - 1] = '\0';
    return buffer;
}

const char *dev_findvendor(char *buffer, std::size_t size, std::span<const char> words,
                           numbers vendors, std::uint32_t vendor, const char *format)
{
    numbers name;
    if (find_name(vendors, {&vendor, 1}, &name))
        return spell_name(buffer, size, words, name);
    snprintf(buffer, size, format, vendor);
    return nullptr;
}

const char *dev_findproduct(char *buffer, std::size_t size, std::span<const char> words,
                            numbers products, std::uint32_t vendor, std::uint32_t product,
                            const char *format)
{
    const std::uint32_t key[] = {vendor, product};
    numbers name;
    if (find_name(products, key, &name))
        return spell_name(buffer, size, words, name);
    snprintf(buffer, size, format, vendor, product);
    return nullptr;
}
