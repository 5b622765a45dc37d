/*
 * Reads numbers from text for three types with one template. It skips blanks, takes a sign and a
 * prefix, then gathers the digits in an unsigned 64-bit magnitude, and applies the sign last.
 */
#include "lib/libkern/string.h"
#include <limits>

static int digit_value(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    c |= 0x20;
    // What is no digit gets a value above any base, so one comparison with the base ends the
    // number, also at the NUL.
    return c >= 'a' && c <= 'z' ? c - 'a' + 10 : std::numeric_limits<int>::max();
}

static bool is_space(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r');
}

template <class Number>
static Number parse_number(const char *text, char **end, int base)
{
    using limits = std::numeric_limits<Number>;
    const char *at = text;

    if (end)
        *end = const_cast<char *>(text);
    while (is_space(*at))
        at++;
    bool negative = *at == '-';
    if (*at == '-' || *at == '+')
        at++;
    // The prefix counts only with a hexadecimal digit behind it; otherwise "0x" is the number 0
    // and `*end` points at the x.
    if ((base == 0 || base == 16) && at[0] == '0' && (at[1] | 0x20) == 'x' &&
        digit_value(at[2]) < 16) {
        at += 2;
        base = 16;
    } else if (base == 0) {
        base = *at == '0' ? 8 : 10;
    }
    if (base < 2 || base > 36 || digit_value(*at) >= base)
        return 0;

    unsigned long long magnitude = 0;
    unsigned long long most = limits::max();
    // For long long, -9223372036854775808 is allowed but +9223372036854775808 is not.
    if (limits::is_signed && negative)
        most++;
    for (int digit; (digit = digit_value(*at)) < base; at++) {
        if (__builtin_mul_overflow(magnitude, unsigned(base), &magnitude) ||
            __builtin_add_overflow(magnitude, unsigned(digit), &magnitude) || magnitude > most)
            return limits::is_signed && negative ? limits::min() : limits::max();
    }
    if (end)
        *end = const_cast<char *>(at);
    // Negated while unsigned, which cannot overflow; for an unsigned type "-12" wraps around.
    return Number(negative ? -magnitude : magnitude);
}

unsigned long strtoul(const char *text, char **end, int base)
{
    return parse_number<unsigned long>(text, end, base);
}

long long strtoll(const char *text, char **end, int base)
{
    return parse_number<long long>(text, end, base);
}

unsigned long long strtoull(const char *text, char **end, int base)
{
    return parse_number<unsigned long long>(text, end, base);
}
