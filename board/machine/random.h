/* Numbers that look random and are the same everywhere: all that is left to chance has a seed. */
#pragma once

#include <cstdint>

namespace board
{

inline constexpr std::uint64_t scatter_step = 0x9e3779b97f4a7c15;

/* Spread seeds and moments evenly over all numbers. */
constexpr std::uint64_t scatter(std::uint64_t x)
{
    x += scatter_step;
    x = (x ^ x >> 30) * 0xbf58476d1ce4e5b9;
    x = (x ^ x >> 27) * 0x94d049bb133111eb;
    return x ^ x >> 31;
}

class dice
{
public:
    explicit dice(std::uint64_t seed) : state_(seed) {}
    unsigned below(unsigned limit)
    {
        const std::uint64_t number = scatter(state_);
        state_ += scatter_step;
        return number % limit;
    }

private:
    std::uint64_t state_;
};

} // namespace board
