/*
 * Bytes written as a text of hexadecimal digits, read by the compiler. Zeros follow a text that
 * is shorter than the record.
 */
#pragma once

#include <cstddef>
#include <cstdint>

template <std::size_t Size>
struct hex_bytes {
    std::uint8_t bytes[Size];

    template <std::size_t Length>
    consteval hex_bytes(const char (&text)[Length]) : bytes{}
    {
        static_assert(Length % 2 == 1 && Length / 2 <= Size);
        for (std::size_t i = 0; i < Length / 2; i++)
            bytes[i] = std::uint8_t(digit(text[2 * i]) << 4 | digit(text[2 * i + 1]));
    }

    constexpr operator const std::uint8_t *() const { return bytes; }

private:
    static consteval unsigned digit(char c)
    {
        if (c >= '0' && c <= '9')
            return c - '0';
        if (c >= 'a' && c <= 'f')
            return c - 'a' + 10;
        __builtin_unreachable(); /* compiling ends here */
    }
};

template <std::size_t Length>
hex_bytes(const char (&)[Length]) -> hex_bytes<Length / 2>;
