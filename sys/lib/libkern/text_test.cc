/*
 * Checks the kernel's small text routines, from flag words and patterns to hex dumps and bounded
 * copies. Tables of inputs and wanted results drive the larger tests, and is() judges a text and
 * its returned length in one go. Only the dump test keeps state outside its function, since its
 * output arrives through a callback.
 */
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/container/strlist.h"
#include "lib/libkern/humanize.h"
#include "lib/libkern/snprintb.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

/* Length and text together. */
static bool is(const char *text, int length, const char *wanted)
{
    // strlen() is never negative, so a routine that returned -1 cannot pass here.
    bool same = strcmp(text, wanted) == 0 && length == int(strlen(wanted));
    // KCHECK gets only a bool, so the two texts are printed here.
    if (!same)
        printf("\"%s\" (%d), wanted \"%s\"\n", text, length, wanted);
    return same;
}

KTEST(flag_words)
{
    // The first byte is the base, 16. Each name follows its bit number, counted from 1: \40 is bit
    // 32, the value 0x80000000.
    static constexpr char old_form[] = "\20\2TWO\1ONE\40TOP";
    // After \177 bits count from 0, so \47 is bit 39. f\4\4 is a field of 4 bits from bit 4,
    // F\10\3 one of 3 bits from bit 8; = and : entries match its values, * takes the rest. 0x521
    // has 2 and 5 in them, FAST and five; 0x370 has 7 and 3, which both fall to *.
    static constexpr char new_form[] = "\177\20b\0ZERO\0b\47HIGH\0"
                                       "f\4\4MODE\0=\1SLOW\0=\2FAST\0*?\0"
                                       "F\10\3\0:\5five\0*(%ju)\0z\1what\0\0";
    static constexpr struct {
        const char *description;
        std::uint64_t value;
        const char *text;
    } cases[] = {
        {old_form, 3, "0x3<TWO,ONE>"},
        {old_form, 0, "0"},
        {old_form, 4, "0x4"},
        {old_form, 0x80000001, "0x80000001<ONE,TOP>"},
        {"\10\4D", 010, "010<D>"},
        {"\12\4D", 8, "8<D>"},
        {new_form, 0x8000000521, "0x8000000521<ZERO,HIGH,MODE=0x2=FAST,five>"},
        {new_form, 0x370, "0x370<MODE=0x7?,(3)>"},
    };
    char text[64];

    for (const auto &c : cases)
        KCHECK(is(text, snprintb(text, sizeof(text), c.description, c.value), c.text));

    // The result is the length of the whole text, 12, although only seven characters and the NUL
    // fit.
    KCHECK_EQ(snprintb(text, 8, old_form, 3), 12);
    KCHECK(strcmp(text, "0x3<TWO") == 0);
    KCHECK_EQ(snprintb(text, sizeof(text), "\7\1ONE", 1), -1);
    KCHECK_EQ(text[0], '\0');

    // All of "0x3<TWO,ONE>" exceeds the line limit of 9, so the value is repeated for each name.
    // The literal's own NUL is the empty string that ends the list.
    static constexpr char lines[] = "0x3<TWO>\0"
                                    "0x3<ONE>\0";
    KCHECK_EQ(snprintb_m(text, sizeof(text), old_form, 3, 9), sizeof(lines) - 1);
    KCHECK(memcmp(text, lines, sizeof(lines)) == 0);
}

KTEST(sizes_with_units)
{
    // The room includes the NUL: "999 B" needs 6 bytes, so with 5 the number is scaled, and
    // rounding down leaves 0 kB. UINT64_MAX is just short of 16 EB and gives 15.
    static constexpr struct {
        std::size_t room;
        std::uint64_t number;
        int divisor;
        const char *text;
    } cases[] = {
        {8, 999, 1000, "999 B"},        {5, 999, 1000, "0 kB"},
        {8, 12345, 1000, "12 kB"},      {30, UINT64_MAX, 1024, "18446744073709551615 B"},
        {6, UINT64_MAX, 1024, "15 EB"}, {8, 0, 1024, "0 B"},
    };
    char text[32];

    for (const auto &c : cases)
        KCHECK(is(text, humanize_number(text, c.room, c.number, "B", c.divisor), c.text));
    KCHECK_EQ(humanize_number(text, 4, 1, "B", 1024), -1);

    KCHECK(is(text, format_bytes(text, 9, 512), "512"));
    KCHECK(is(text, format_bytes(text, 9, 1048576), "1024 KB"));
    // "131072 KB" would take ten bytes with its NUL, one more than the room.
    KCHECK(is(text, format_bytes(text, 9, 134217728), "128 MB"));
}

KTEST(patterns)
{
    // Results: 2 the whole string matches, 1 only a beginning of it, 0 nothing, -1 a malformed
    // pattern. The end is that of the longest match: "*ab" in "abcabd" stops at 5, not at 2.
    static constexpr struct {
        const char *string, *pattern;
        int result;
        int end;
    } cases[] = {
        {"abc", "a*", 2, 3},          {"abc", "ab", 1, 2},     {"abc", "a[b-c]c", 2, 3},
        {"abc", "a[b", -1, 0},        {"abc", "?bd", 0, 0},    {"abc", "a[^b]c", 0, 0},
        {"abc", "*c", 2, 3},          {"abcabd", "*ab", 1, 5}, {"ab", "ab?", 0, 0},
        {"ab", "ab[^x]", 0, 0},       {"a-b", "a[-x]b", 2, 3}, {"a-b", "a[x-]b", 2, 3},
        {"com12", "com*[0-9]", 2, 5}, {"abc", "*[b", -1, 0},   {"", "*", 2, 0},
        {"a]", "a[b]]", 0, 0},        {"aXbXc", "a*X?", 2, 5}, {"abc", "*x*", 0, 0},
    };

    for (const auto &c : cases) {
        // Set beforehand, so that a failed match that leaves it alone counts as end 0.
        const char *end = c.string;
        int result = pmatch(c.string, c.pattern, &end);
        if (result != c.result)
            printf("\"%s\" and \"%s\"\n", c.string, c.pattern);
        KCHECK_EQ(result, c.result);
        KCHECK_EQ(end - c.string, c.end);
    }
}

KTEST(string_lists)
{
    static constexpr char list[] = "alpha\0be\0alpine";

    KCHECK_EQ(strlist_count(list, sizeof(list)), 3);
    KCHECK(strcmp(strlist_string(list, sizeof(list), 1), "be") == 0);
    KCHECK_EQ(strlist_string(list, sizeof(list), 3), nullptr);
    KCHECK_EQ(strlist_index(list, sizeof(list), "alpine"), 2);
    KCHECK_EQ(strlist_index(list, sizeof(list), "alp"), -1);
    // The result is a weight, not an index: of three strings, the one at index 1 gives 2 and the
    // one at index 2 gives 1. 0 is left for no match.
    KCHECK_EQ(strlist_match(list, sizeof(list), "be"), 2);
    KCHECK_EQ(strlist_match(list, sizeof(list), "gamma"), 0);
    KCHECK_EQ(strlist_pmatch(list, sizeof(list), "al*e"), 1);
    KCHECK_EQ(strlist_count(nullptr, 5), 0);

    // Appending starts from null and 0; the length counts every NUL and goes 6, 9, 16.
    char *grown = nullptr;
    std::size_t length = 0;
    KCHECK(strlist_append(&grown, &length, "alpha"));
    KCHECK(strlist_append(&grown, &length, "be"));
    KCHECK(strlist_append(&grown, &length, "alpine"));
    KCHECK(length == sizeof(list) && memcmp(grown, list, length) == 0);
}

KTEST(options)
{
    char value[4];

    // The key must be the whole word, so bb is passed over; the value is cut to three characters
    // and a NUL.
    KCHECK(optstr_get("  a=1 bb=2 b=22222  c=", "b", value, sizeof(value)));
    KCHECK(strcmp(value, "222") == 0);
    KCHECK(optstr_get("a=1 b=22", "b", value, 2) && strcmp(value, "2") == 0);
    KCHECK(optstr_get("a=1 c=", "c", value, sizeof(value)) && value[0] == '\0');
    KCHECK(!optstr_get("a=1 b=22", "c", value, sizeof(value)));
    KCHECK(!optstr_get("a b=22", "a", value, sizeof(value)));
}

KTEST(device_texts)
{
    static constexpr struct {
        const char *from;
        int length, flags;
        std::size_t room;
        int result;
        const char *text;
    } cases[] = {
        {"\1\\A", 3, VISX_OCTAL, 16, 0, "\\001\\\\A"},
        {"\1\\A", 3, 0, 16, 0, "\1\\\\A"},
        {" \0 QX 1\xff  ", 10, VISX_TRIM, 16, 0, "QX 1"},
        {" \0 ", 3, VISX_TRIM, 16, 0, ""},
        {"abc", 3, 0, 4, 0, "abc"},
        {"abc", 3, 0, 3, -1, "ab"},
        {"a\1", 2, VISX_OCTAL, 4, -1, "a"},
    };

    for (const auto &c : cases) {
        // Sixteen asterisks and a NUL: the byte just past the room shows whether the routine wrote
        // too far.
        char text[17] = "****************";
        KCHECK_EQ(strnvisx(text, c.room, c.from, c.length, c.flags), c.result);
        KCHECK(strcmp(text, c.text) == 0);
        KCHECK_EQ(text[c.room], c.room < 16 ? '*' : '\0');
    }
    KCHECK_EQ(strnvisx(nullptr, 0, "a", 1, 0), -1);
}

/* A terminal obeys the control characters above 0x7f as well, whichever way they are written. */
KTEST(texts_that_steer_no_terminal)
{
    // \302\200 to \302\237 encode the controls 0x80 to 0x9f, and each pair becomes one question
    // mark. The same bytes inside a valid longer character stay. In malformed input each such byte
    // is replaced by itself.
    static constexpr struct {
        const char *text, *shown;
    } cases[] = {
        {"", ""},
        {"a b~", "a b~"},
        {"a\n\33[2J\177\t", "a??[2J??"},
        {"\302\205\302\233b\302\237\302\240", "??b?\302\240"},
        {"\303\233 \342\202\254 \360\237\230\200", "\303\233 \342\202\254 \360\237\230\200"},
        {"\233b\351\237", "?b\351?"},                 /* no UTF-8 */
        {"\303\233\233 \342\202", "\303\233? \342?"}, /* too much of it, and too little */
        {"\300\233 \340\200\233", "\300? \340??"},    /* an escape, written too long */
        {"\340\202\233 \360\200\202\233", "\340?? \360???"},
        {"\370\210\200\200\233", "\370????"},
    };
    char text[32];

    for (const auto &c : cases) {
        strlcpy(text, c.text, sizeof(text));
        // Works in place, hence the copy; the text can get shorter.
        silence_controls(text);
        KCHECK(is(text, int(strlen(text)), c.shown));
    }
}

static constinit char dump[256] = {};

static void print_to_dump(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    // hexdump() may print in pieces, so each call appends at the NUL. The buffer has to be empty
    // when the test begins.
    std::size_t length = strlen(dump);
    vsnprintf(dump + length, sizeof(dump) - length, format, args);
    va_end(args);
}

KTEST(memory_dump)
{
    // 19 bytes make one full row and a row of three, whose padding keeps the bar in its column.
    hexdump(print_to_dump, nullptr, "0123456789abcdef\n~\x7f", 19);
    KCHECK(strcmp(dump, "30 31 32 33 34 35 36 37  38 39 61 62 63 64 65 66 | 0123456789abcdef\n"
                        "0a 7e 7f                                         | .~.\n") == 0);
}

KTEST(copies_of_strings)
{
    char to[4] = {};
    std::size_t copied;

    KCHECK_EQ(copystr("abc", to, 4, &copied), 0);
    KCHECK_EQ(copied, 4);
    KCHECK_EQ(copystr("xyz", to, 3, &copied), ENAMETOOLONG);
    KCHECK_EQ(copied, 3);
    // The second copy stopped without writing a NUL; the one that ends this string is left from
    // the first copy.
    KCHECK(strcmp(to, "xyz") == 0);
    KCHECK(strcmp(intoa(0xc0a80afe), "192.168.10.254") == 0);
}
