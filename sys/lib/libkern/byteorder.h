/*
 * Numbers as they stand on a disk or a wire. A record made of these types can be laid
 * over raw bytes at any address, and reading a member gives the number.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

constexpr std::uint16_t bswap16(std::uint16_t x)
{
    return __builtin_bswap16(x);
}
constexpr std::uint32_t bswap32(std::uint32_t x)
{
    return __builtin_bswap32(x);
}
constexpr std::uint64_t bswap64(std::uint64_t x)
{
    return __builtin_bswap64(x);
}

/*
 * Between the machine's byte order and another, either way: for numbers that move as whole words.
 */
template <std::endian Order, class Number>
constexpr Number reordered(Number x)
{
    if constexpr (Order == std::endian::native)
        return x;
    else if constexpr (sizeof(Number) == sizeof(std::uint64_t))
        return bswap64(x);
    else if constexpr (sizeof(Number) == sizeof(std::uint32_t))
        return bswap32(x);
    else
        return bswap16(x);
}

template <class Number, std::endian Order>
class stored_number
{
public:
    stored_number() = default;
    constexpr stored_number(Number value) { *this = value; }

    constexpr stored_number &operator=(Number value)
    {
        for (unsigned i = 0; i < sizeof(Number); i++)
            bytes_[i] = std::uint8_t(value >> shift(i));
        return *this;
    }

    constexpr operator Number() const
    {
        Number value = 0;
        for (unsigned i = 0; i < sizeof(Number); i++)
            value = Number(value | Number(bytes_[i]) << shift(i));
        return value;
    }

private:
    static constexpr unsigned shift(unsigned i)
    {
        return 8 * (Order == std::endian::big ? unsigned(sizeof(Number)) - 1 - i : i);
    }

    std::uint8_t bytes_[sizeof(Number)];
};

/* The same at its natural boundary, which costs a plain load or store. */
template <class Number, std::endian Order>
class stored_word
{
public:
    stored_word() = default;
    constexpr stored_word(Number value) : raw_(reordered<Order>(value)) {}
    constexpr operator Number() const { return reordered<Order>(raw_); }

private:
    Number raw_;
};

using be16 = stored_number<std::uint16_t, std::endian::big>;
using be32 = stored_number<std::uint32_t, std::endian::big>;
using be64 = stored_number<std::uint64_t, std::endian::big>;
using le16 = stored_number<std::uint16_t, std::endian::little>;
using le32 = stored_number<std::uint32_t, std::endian::little>;
using le64 = stored_number<std::uint64_t, std::endian::little>;

using aligned_be16 = stored_word<std::uint16_t, std::endian::big>;
using aligned_be32 = stored_word<std::uint32_t, std::endian::big>;

static_assert(std::is_trivial_v<be32> && sizeof(be32) == 4 && alignof(be32) == 1);
