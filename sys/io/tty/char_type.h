/* What a character does to the column, and whether it is part of a word. */
#pragma once

#include <array>
#include <cstdint>

enum char_class : std::uint8_t {
    ORDINARY = 0,
    CONTROL = 1,
    BACKSPACE = 2,
    NEWLINE = 3,
    TAB = 4,
    VTAB = 5,
    RETURN = 6,
    CLASS_MASK = 0x3f,
    ALPHA = 0x40,
};

inline constexpr std::array<std::uint8_t, 256> char_type = [] {
    std::array<std::uint8_t, 256> types = {};
    for (int c = 0; c < 256; c++) {
        const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (letter || (c >= '0' && c <= '9') || c == '_' || c >= 128)
            types[c] = ALPHA;
        else if (c < ' ' || c == 0x7f)
            types[c] = CONTROL;
    }
    types['\b'] = BACKSPACE;
    types['\n'] = NEWLINE;
    types['\t'] = TAB;
    types['\f'] = VTAB;
    types['\r'] = RETURN;
    return types;
}();

/* All bytes but the first of a character that has several, in UTF-8. They share its column. */
constexpr bool continues_character(int c)
{
    return (c & 0xc0) == 0x80;
}

constexpr int class_of(int c)
{
    return char_type[c & 0xff] & CLASS_MASK;
}
