/*
 * Compares 64-bit division, remainders and bit counts with slow reference loops or fixed answers.
 * The operands are volatile, so that the compiler cannot work out the results beforehand. The
 * randomized cases add up disagreements and check the sum once at the end.
 */
#include "kern/test/ktest.h"
#include <bit>

/* Bit by bit, as on paper. */
static std::uint64_t slow_division(std::uint64_t dividend, std::uint64_t divisor,
                                   std::uint64_t &rest)
{
    std::uint64_t quotient = 0;
    rest = 0;
    for (int bit = 63; bit >= 0; bit--) {
        // With a divisor above 2^63 the shift can push a bit out of the rest. The true value then
        // exceeds the divisor, and subtracting modulo 2^64 still gives the right rest.
        bool carry = rest >> 63;
        rest = rest << 1 | (dividend >> bit & 1);
        if (carry || rest >= divisor) {
            rest -= divisor;
            quotient |= std::uint64_t(1) << bit;
        }
    }
    return quotient;
}

/* Any length, and often all ones or all zeros at an end, where estimates go wrong. */
static std::uint64_t awkward_number()
{
    std::uint64_t x = std::uint64_t(ktest_random()) << 32 | ktest_random();
    std::uint32_t shape = ktest_random();
    // Separate bits of the shape choose the length, whether ones or zeros go in at the low end,
    // and how many.
    x >>= shape % 64;
    if (shape & 0x100)
        x |= ~std::uint64_t(0) >> (shape >> 16) % 64;
    if (shape & 0x200)
        x &= ~std::uint64_t(0) << (shape >> 22) % 64;
    return x;
}

KTEST(division_agrees_with_shift_and_subtract)
{
    unsigned wrong = 0;
    for (int round = 0; round < 20000; round++) {
        volatile std::uint64_t dividend = awkward_number();
        volatile std::uint64_t divisor = awkward_number();
        if (divisor == 0)
            continue;
        std::uint64_t rest;
        std::uint64_t quotient = slow_division(dividend, divisor, rest);
        wrong += dividend / divisor != quotient || dividend % divisor != rest;
    }
    KCHECK_EQ(wrong, 0);
}

KTEST(signed_division_rounds_towards_zero)
{
    // INT64_MIN has no positive counterpart, so its magnitude 2^63 fits only an unsigned number.
    static constexpr struct {
        std::int64_t dividend, divisor, quotient, rest;
    } cases[] = {
        {7000000000, 2000000000, 3, 1000000000},   {-7000000000, 2000000000, -3, -1000000000},
        {7000000000, -2000000000, -3, 1000000000}, {-7000000000, -2000000000, 3, -1000000000},
        {INT64_MIN, 3, -3074457345618258602, -2},  {INT64_MIN, INT64_MIN, 1, 0},
    };
    for (auto &c : cases) {
        volatile std::int64_t dividend = c.dividend;
        volatile std::int64_t divisor = c.divisor;
        KCHECK_EQ(dividend / divisor, c.quotient);
        KCHECK_EQ(dividend % divisor, c.rest);
    }
}

KTEST(population_count)
{
    unsigned wrong = 0;
    for (int round = 0; round < 100; round++) {
        volatile std::uint64_t x = awkward_number();
        int bits = 0;
        for (int i = 0; i < 64; i++)
            bits += int(x >> i & 1);
        wrong += std::popcount(std::uint64_t(x)) != bits;
        // Counting the halves apart exercises the 32-bit count too.
        wrong += std::popcount(std::uint32_t(x)) + std::popcount(std::uint32_t(x >> 32)) != bits;
    }
    KCHECK_EQ(wrong, 0);
}

KTEST(lowest_bit)
{
    volatile std::uint64_t x = 0;
    KCHECK_EQ(__builtin_ffsll(x), 0);
    for (int bit = 0; bit < 64; bit++) {
        // From bit 32 on the low half is zero, so the answer has to come from the high half.
        x = ~std::uint64_t(0) << bit;
        KCHECK_EQ(__builtin_ctzll(x), bit);
        KCHECK_EQ(__builtin_ffsll(x), bit + 1);
    }
}
