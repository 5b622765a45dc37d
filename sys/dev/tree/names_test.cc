/*
 * Checks lookup and spelling against small tables whose keys and word offsets use the same
 * numbers, so that an offset taken for a key would show.
 */
#include "dev/tree/names.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(packed_names_are_spelled_out)
{
    // Acme begins at 1, Road at 6 and Runner at 11.
    static constexpr char words[] = "\0Acme\0Road\0Runner";
    // The pair 6, 11 stands here just as the words of the first entry, so looking it up must fail.
    static constexpr std::uint32_t products[] = {1, 6, 6, 11, 0, 6, 1, 0, 6, 6, 1, 0};
    static constexpr struct {
        std::uint32_t vendor, product;
        std::size_t size;
        const char *text;
        bool found;
    } cases[] = {
        {1, 6, 20, "Road Runner", true},
        {1, 6, 9, "Road R", true}, /* there is always room for another space */
        {6, 1, 20, "", false},     /* known, but not by name */
        {6, 6, 20, "Acme", true},
        {6, 11, 20, "6 and 11", false},
    };
    char text[20];
    for (const auto &c : cases) {
        const char *name =
            dev_findproduct(text, c.size, words, products, c.vendor, c.product, "%u and %u");
        KCHECK_EQ(name, c.found ? text : nullptr);
        KCHECK_EQ(strcmp(text, c.text), 0);
    }

    // The first 1 is a word offset of vendor 6; vendor 1 has the second entry.
    static constexpr std::uint32_t vendors[] = {6, 1, 0, 1, 6, 0};
    KCHECK(dev_findvendor(text, sizeof(text), words, vendors, 1, "%u") == text);
    KCHECK_EQ(strcmp(text, "Road"), 0);
    KCHECK(dev_findvendor(text, sizeof(text), words, vendors, 2, "vendor %u") == nullptr);
    KCHECK_EQ(strcmp(text, "vendor 2"), 0);
}
