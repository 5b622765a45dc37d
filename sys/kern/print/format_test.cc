/*
 * Pins down what the formatter makes of formats and arguments, right and wrong. The tests of
 * numbers, layout and text go through expect(), which formats into a buffer of 64 bytes with
 * vsnprintf() and compares both the text and the returned length. The others call snprintf() with
 * buffers that are too small or absent, and format_uptime() with times that need rounding.
 */
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

/* No format attribute: some of these formats are wrong on purpose. */
static void expect(const char *wanted, const char *format, ...)
{
    char text[64];
    va_list args;
    va_start(args, format);
    int length = vsnprintf(text, sizeof(text), format, args);
    va_end(args);
    if (strcmp(text, wanted) != 0)
        printf("\"%s\" gives \"%s\", wanted \"%s\"\n", format, text, wanted);
    KCHECK(strcmp(text, wanted) == 0);
    KCHECK_EQ(length, strlen(wanted));
}

KTEST(numbers)
{
    expect("-2147483648 2147483647", "%d %i", INT32_MIN, INT32_MAX);
    expect("4294967295 ffffffff 37777777777", "%u %x %o", -1, -1, -1);
    expect("-9223372036854775808", "%lld", INT64_MIN);
    expect("18446744073709551615", "%qu", UINT64_MAX);
    expect("01777777777777777777777", "%#jo", UINT64_MAX);
    expect("4294967296", "%jd", std::int64_t{1} << 32);
    expect("10000000000000000000", "%ju", std::uint64_t{10000000000000000000u});
    // A second h changes nothing, so 300 is not cut to 8 bits; 0x1ffff keeps its low 16 bits,
    // which are -1 when signed.
    expect("300 -1 65535", "%hhd %hd %hu", 300, 0x1ffff, -1);
    expect("5 6 7 8 9", "%ld %zu %td %D %U", 5L, std::size_t{6}, 7, 8, 9);
    expect("0x10 0x0", "%p %p", reinterpret_cast<void *>(16), nullptr);
    expect("DEADBEEF 0XAB", "%X %#X", 0xdeadbeef, 0xab);
}

KTEST(layout)
{
    expect("   07|", "%5.2d|", 7);
    expect("7    |", "%-5d|", 7);
    expect("-0007", "%05d", -7);
    expect("+7  7 -7", "%+d % d %+d", 7, 7, -7);
    expect("0 010 0xff", "%#x %#o %#x", 0, 8, 255);
    expect("0x00ff", "%#06x", 255);
    expect("|    |", "|%4.0d|", 0);
    expect("00012   |", "%-8.5d|", 12);
    expect("   3|3   |", "%*d|%*d|", 4, 3, -4, 3);
    expect("00003|3", "%.*d|%.*d", 5, 3, -5, 3);
}

KTEST(text)
{
    const char unterminated[3] = {'a', 'b', 'c'};

    expect("(null)", "%s", nullptr);
    expect("ab|abc|  abc|abc  |", "%.3s|%.3s|%5s|%-5s|", "ab", unterminated, "abc", "abc");
    expect("x  y|", "%c%3c|", 'x', 'y');
    expect("100% y", "%d%% %y", 100);
    expect("end", "end%");
    // The q counts as a size, so the format ends before any letter has come.
    expect("end", "end%q");

    /* Takes its argument and writes nothing. */
    int untouched = 77;
    expect("a5", "a%n%d", &untouched, 5);
    KCHECK_EQ(untouched, 77);
}

KTEST(full_buffer)
{
    char text[6] = "-----";

    KCHECK_EQ(snprintf(text, 4, "%d", 12345), 5);
    // Six bytes are compared: the digits, the terminator, the untouched '-' and the array's own
    // last 0.
    KCHECK(memcmp(text, "123\0-", 6) == 0);
    KCHECK_EQ(snprintf(text, 6, "%d", 12345), 5);
    KCHECK(strcmp(text, "12345") == 0);
    KCHECK_EQ(snprintf(nullptr, 0, "%s", "abc"), 3);
    KCHECK_EQ(snprintf(text, 0, "%s", "abc"), 3);
    // Size 0 allows not even a terminator, so the 1 of 12345 is still there.
    KCHECK_EQ(text[0], '1');
}

KTEST(time_before_a_line)
{
    // Rounding carries into the seconds: .99999996 at 7 digits gives 13.0000000, while .99999994
    // stays at 12.9999999. Without digits the point remains.
    static constexpr struct {
        timespec uptime;
        int digits;
        const char *text;
    } cases[] = {
        {{12, 500000000}, 7, "[  12.5000000] "},  {{12, 999999960}, 7, "[  13.0000000] "},
        {{12, 999999940}, 7, "[  12.9999999] "},  {{0, 5}, 8, "[   0.00000001] "},
        {{0, 123456789}, 9, "[   0.123456789] "}, {{12345, 600000000}, 0, "[ 12346.] "},
    };
    for (const auto &c : cases) {
        char text[64];
        format_uptime(text, sizeof(text), c.uptime, c.digits);
        KCHECK(strcmp(text, c.text) == 0);
    }
}
