/*
 * Tests the string routines with fixed examples, chosen at the edges: texts that just fail to fit,
 * bytes above 0x7f, searches for the terminator, and numbers at and one beyond the limits of their
 * types. The first test carries its buffer from one check to the next, so the order of its lines
 * matters.
 */
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(bounded_copies_terminate_and_tell_the_full_length)
{
    char buffer[8];

    // No zeros beforehand: a terminator found later was written by the routine.
    memset(buffer, '?', sizeof buffer);
    KCHECK_EQ(strlcpy(buffer, "abcdefgh", sizeof buffer), 8);
    KCHECK_EQ(strcmp(buffer, "abcdefg"), 0);
    KCHECK_EQ(strlcpy(buffer, "abc", 0), 3);
    KCHECK_EQ(strcmp(buffer, "abcdefg"), 0);

    KCHECK_EQ(strlcpy(buffer, "abc", sizeof buffer), 3);
    KCHECK_EQ(strlcat(buffer, "defgh", sizeof buffer), 8);
    KCHECK_EQ(strcmp(buffer, "abcdefg"), 0);
    // The search for the end stops at 3, and "xyz" adds 3: hence 6.
    KCHECK_EQ(strlcat(buffer, "xyz", 3), 6); /* already longer than its buffer: untouched */
    KCHECK_EQ(strcmp(buffer, "abcdefg"), 0);

    memset(buffer, '?', sizeof buffer);
    strncpy(buffer, "ab", 4);
    // Two letters, two zeros up to the size of 4, and the rest as it was. strcmp would stop at the
    // first zero.
    KCHECK_EQ(memcmp(buffer, "ab\0\0????", 8), 0);
}

KTEST(comparisons)
{
    KCHECK(strcmp("a", "b") < 0 && strcmp("b", "a") > 0 && strcmp("ab", "a") > 0);
    // As a signed char 0xff would be -1 and come before 'a'.
    KCHECK(strcmp("\xff", "a") > 0);
    KCHECK_EQ(strncmp("abc", "abd", 2), 0);
    KCHECK(strncmp("abc", "abd", 3) < 0);
    // The common zero ends the comparison before the third bytes, which differ.
    KCHECK_EQ(strncmp("a\0b", "a\0c", 3), 0);
    KCHECK_EQ(strcasecmp("Wd0A", "wD0a"), 0);
    KCHECK(strcasecmp("a[", "aA") < 0); /* '[' lies between 'A' and 'a' */
    KCHECK_EQ(strncasecmp("abX", "ABy", 2), 0);
}

KTEST(searches)
{
    const char *text = "a/bc/d";

    KCHECK_EQ(strchr(text, '/'), text + 1);
    KCHECK_EQ(strrchr(text, '/'), text + 4);
    KCHECK_EQ(strchr(text, '\0'), text + 6);
    KCHECK_EQ(strrchr(text, '\0'), text + 6);
    KCHECK_EQ(strchr(text, 'x'), nullptr);
    KCHECK_EQ(strstr(text, "c/d"), text + 3);
    KCHECK_EQ(strstr(text, "c/e"), nullptr);
    KCHECK_EQ(strstr(text, ""), text);
    KCHECK_EQ(strpbrk(text, "dc"), text + 3);
    KCHECK_EQ(strspn(text, "/a"), 2);
    KCHECK_EQ(strcspn(text, "cd"), 3);
    // The c has index 3, so only a length of 4 reaches it.
    KCHECK_EQ(memchr(text, 'c', 3), nullptr);
    KCHECK_EQ(memchr(text, 'c', 4), text + 3);
}

KTEST(numbers_from_text)
{
    static constexpr struct {
        const char *text;
        int base;
        std::uint64_t value;
        // How far `end` moves. 0 stands for no number as well as for one that does not fit; the
        // value tells which.
        int used;
    } cases[] = {
        {"123", 10, 123, 3},
        {" \t-12x", 10, std::uint64_t(-12), 5},
        {"0x1Fg", 0, 0x1f, 4},
        {"0X1f", 16, 0x1f, 4},
        {"0x", 0, 0, 1}, /* the number 0, then an x */
        {"0755", 0, 0755, 4},
        {"089", 0, 0, 1},
        {"zZ", 36, 35 * 36 + 35, 2},
        {"12", 2, 1, 1},
        {"", 10, 0, 0},
        {"  -", 10, 0, 0},
        {"7", 1, 0, 0},
        {"18446744073709551615", 10, UINT64_MAX, 20},
        {"18446744073709551616", 10, UINT64_MAX, 0},
        {"99999999999999999999999", 10, UINT64_MAX, 0},
    };
    for (auto &c : cases) {
        char *end;
        KCHECK_EQ(strtoull(c.text, &end, c.base), c.value);
        KCHECK_EQ(end - c.text, c.used);
    }

    char *end;
    const char *text = "-9223372036854775808";
    KCHECK_EQ(strtoll(text, &end, 10), INT64_MIN);
    // All 20 characters are used: the negative side reaches one further than the positive. The
    // next text is one beyond that, so the value stays and `end` goes back to the start.
    KCHECK_EQ(end, text + 20);
    text = "-9223372036854775809";
    KCHECK_EQ(strtoll(text, &end, 10), INT64_MIN);
    KCHECK_EQ(end, text);
    KCHECK_EQ(strtoll("9223372036854775808", nullptr, 10), INT64_MAX);
    text = "4294967296";
    // 2 to the 32nd is one too many, as unsigned long has 32 bits here.
    KCHECK_EQ(strtoul(text, &end, 0), UINT32_MAX);
    KCHECK_EQ(end, text);
}
