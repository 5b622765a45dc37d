/*
 * Decodes UTF-8 and overwrites control characters in place. A malformed sequence counts as its
 * first byte alone, so decoding always moves on.
 */
#include "lib/libkern/text.h"
#include <bit>
#include <climits>

unsigned decode_character(const char *text, int room, int *length)
{
    static constexpr unsigned least[] = {0x80, 0x800, 0x10000}; /* that needs so many bytes */
    const auto first = std::uint8_t(*text);
    // 0xe2 starts with three one bits, so two bytes follow; ASCII gives -1 and a stray
    // continuation byte 0.
    const int more = std::countl_one(first) - 1;

    *length = 1;
    if (more < 1 || more > 3 || more >= room)
        return first;
    unsigned c = first & 0x3f >> more;
    for (int i = 1; i <= more; i++) {
        // The closing NUL fails this too, so a cut sequence is not read past its end.
        if ((text[i] & 0xc0) != 0x80)
            return first;
        c = c << 6 | (text[i] & 0x3f);
    }
    if (c < least[more - 1])
        return first;
    *length = more + 1;
    return c;
}

void silence_controls(char *text)
{
    char *to = text;

    while (*text) {
        int length;
        const unsigned c = decode_character(text, INT_MAX, &length);
        if (is_control(c)) {
            *to++ = '?';
            text += length;
        } else {
            while (length-- > 0)
                *to++ = *text++;
        }
    }
    *to = '\0';
}
