/* Bytes written as a text of hexadecimal digits, read by the compiler. */
#pragma once

#include <cstddef>
#include <cstdint>

template <std::size_t Size>
struct hex_bytes {
    std::uint8_t bytes[Size];

    consteval hex_bytes(const char (&text)[2 * Size + 1]) : bytes{}
    {
        for (std::size_t i = 0; i < Size; i++)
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
        __builtin_unreachable(); /* the compiler says so */
    }
};

template <std::size_t Length>
hex_bytes(const char (&)[Length]) -> hex_bytes<Length / 2>;
