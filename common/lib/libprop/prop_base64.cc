#include "libprop/prop_base64.h"

#include "lib/libkern/string.h"
#include "libprop/prop_internalize.h"
#include <cstdint>

static constexpr char alphabet[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

void base64_encode(char *text, const void *bytes, std::size_t size)
{
    auto *from = static_cast<const std::uint8_t *>(bytes);
    for (; size > 0; from += 3, text += 4) {
        std::size_t taken = size < 3 ? size : 3;
        unsigned group = from[0] << 16 | (taken > 1 ? from[1] << 8 : 0) | (taken > 2 ? from[2] : 0);
        text[0] = alphabet[group >> 18];
        text[1] = alphabet[group >> 12 & 63];
        text[2] = taken > 1 ? alphabet[group >> 6 & 63] : '=';
        text[3] = taken > 2 ? alphabet[group & 63] : '=';
        size -= taken;
    }
}

/* 64 for what is no digit. */
static unsigned digit_value(char c)
{
    return c >= 'A' && c <= 'Z'   ? c - 'A'
           : c >= 'a' && c <= 'z' ? c - 'a' + 26
           : c >= '0' && c <= '9' ? c - '0' + 52
           : c == '+'             ? 62
           : c == '/'             ? 63
                                  : 64;
}

const char *base64_decode(const char *text, void *bytes, std::size_t *size)
{
    auto *to = static_cast<std::uint8_t *>(bytes);
    std::size_t count = 0;
    unsigned group = 0, digits = 0, padding = 0; /* of the group of four that is being read */

    for (; *text != '<'; text++) {
        if (prop_is_space(*text))
            continue;
        if (*text == '=') {
            if (digits < 2 || digits + ++padding > 4)
                return nullptr;
            continue;
        }
        unsigned value = digit_value(*text);
        if (value == 64 || padding > 0)
            return nullptr;
        group = group << 6 | value;
        if (++digits < 4)
            continue;
        if (to) {
            to[count] = group >> 16;
            to[count + 1] = group >> 8;
            to[count + 2] = group;
        }
        count += 3;
        digits = 0;
    }

    if (digits > 0) {
        if (digits + padding != 4)
            return nullptr;
        group <<= 6 * padding;
        if (to)
            to[count] = group >> 16;
        if (to && digits == 3)
            to[count + 1] = group >> 8;
        count += digits - 1;
    }
    *size = count;
    return text;
}
