/* A number up to a multiple of the unit, which is a power of two. The number's type is kept. */
#pragma once

#include <type_traits>

template <class T>
constexpr T round_up(T value, std::type_identity_t<T> unit)
{
    return (value + unit - 1) & ~(unit - 1);
}
