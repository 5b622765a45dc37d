/* The smaller and the larger of two numbers of one type; the nearest in a range. */
#pragma once

template <class T>
constexpr T min(T a, T b)
{
    return b < a ? b : a;
}

template <class T>
constexpr T max(T a, T b)
{
    return a < b ? b : a;
}

template <class T>
constexpr T clamp(T value, T least, T most)
{
    return min(max(value, least), most);
}
