/*
 * Sequence numbers, and the time stamps of segments: numbers of 32 bits that begin again at 0. Of
 * two that are less than 2^31 apart it is known which one comes first.
 */
#pragma once

#include <cstdint>

struct tcp_seq {
    std::uint32_t number;

    tcp_seq() = default;
    constexpr explicit tcp_seq(std::uint32_t n) : number(n) {}

    tcp_seq &operator+=(std::uint32_t n)
    {
        number += n;
        return *this;
    }

    friend constexpr tcp_seq operator+(tcp_seq a, std::uint32_t n) { return tcp_seq(a.number + n); }
    friend constexpr tcp_seq operator-(tcp_seq a, std::uint32_t n) { return tcp_seq(a.number - n); }
    /* How far is it from `b` to `a`? */
    friend constexpr std::int32_t operator-(tcp_seq a, tcp_seq b)
    {
        return std::int32_t(a.number - b.number);
    }
    friend constexpr bool operator==(tcp_seq a, tcp_seq b) { return a.number == b.number; }
    friend constexpr bool operator<(tcp_seq a, tcp_seq b) { return a - b < 0; }
    friend constexpr bool operator>(tcp_seq a, tcp_seq b) { return a - b > 0; }
    friend constexpr bool operator<=(tcp_seq a, tcp_seq b) { return a - b <= 0; }
    friend constexpr bool operator>=(tcp_seq a, tcp_seq b) { return a - b >= 0; }
};
