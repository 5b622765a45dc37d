/*
 * Flag words as readable text: snprintb(..., "\20\2TWO\1ONE", 3) gives 0x3<TWO,ONE>.
 *
 * The description starts with the number's base: 8, 10 or 16. In the old form then come
 * the bits, each as its number, from 1 on, and its name. The new form has \177 before the
 * base and consists of directives, with positions counted from 0:
 *
 *     b POSITION NAME \0          a bit
 *     f POSITION WIDTH NAME \0    a field, as NAME=value
 *     F POSITION WIDTH TEXT \0    a field of which only the lines below print something
 *     = VALUE NAME \0             the field's value has a name: =NAME
 *     : VALUE NAME \0             the same without the equals sign
 *     * FORMAT \0                 the field's value when no name fitted
 */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/* The length of the whole text, cut like snprintf's; -1: not a description. */
int snprintb(char *buffer, std::size_t size, const char *description, std::uint64_t value);

/*
 * The same on several lines of at most `line_length` characters where the names allow it;
 * 0: one line. Each line repeats the number and ends in a NUL; one more NUL ends the text.
 */
int snprintb_m(char *buffer, std::size_t size, const char *description, std::uint64_t value,
               std::size_t line_length);
}

/* In the compiler's words, a value without a name is a number, with its type before it. */
template <auto Value>
consteval bool is_named()
{
    const char *value = __PRETTY_FUNCTION__;
    while (*value != '=')
        value++;
    return value[2] != '(';
}

/* Whether a description in the old form has a name for each single bit of an enum of flags. */
template <class Flags, unsigned Bit = 0>
consteval bool describes_all(const char *description)
{
    if constexpr (Bit < 32) {
        const char *number = description + 1;
        while (*number != '\0' && *number != char(Bit + 1))
            number++;
        return (*number != '\0' || !is_named<Flags(1u << Bit)>()) &&
               describes_all<Flags, Bit + 1>(description);
    }
    return true;
}
