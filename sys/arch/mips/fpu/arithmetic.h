/*
 * Floating-point arithmetic as the processor's unit does it, in integers: IEEE 754 singles and
 * doubles, correctly rounded, with this processor's own encoding of NaNs.
 *
 * A number is its bits: a single is a std::uint32_t, a double a std::uint64_t. Each operation
 * takes the rounding mode from the control and status word and adds its exceptions to it, as causes
 * and as flags. What it returns when an exception is trapped is what the destination gets then, if
 * it gets anything.
 */
#pragma once

#include <cstdint>

/* The control and status word, FCSR. */
enum : std::uint32_t {
    FCSR_RM = 0x3,
    FCSR_FLAG_SHIFT = 2,
    FCSR_ENABLE_SHIFT = 7,
    FCSR_CAUSE_SHIFT = 12,
    FCSR_CAUSES = 0x3f << FCSR_CAUSE_SHIFT,
    FCSR_CONDITION = 1u << 23,
};

/* The rounding modes. */
enum : std::uint32_t {
    TO_NEAREST = 0,
    TOWARD_ZERO = 1,
    UPWARD = 2,
    DOWNWARD = 3,
};

/* An exception's place among flags, enables and causes. */
enum fp_exception : std::uint32_t {
    FP_INEXACT = 1,
    FP_UNDERFLOW = 2,
    FP_OVERFLOW = 4,
    FP_DIVISION = 8,
    FP_INVALID = 16,
};

constexpr bool fp_enabled(std::uint32_t fcsr, std::uint32_t exceptions)
{
    return fcsr >> FCSR_ENABLE_SHIFT & exceptions;
}

/* Has the operation raised an exception that the program wants to hear of? */
constexpr bool fp_trapped(std::uint32_t fcsr)
{
    return fp_enabled(fcsr, fcsr >> FCSR_CAUSE_SHIFT & 31);
}

template <class Bits>
Bits fp_add(std::uint32_t &fcsr, Bits, Bits);
template <class Bits>
Bits fp_subtract(std::uint32_t &fcsr, Bits, Bits);
template <class Bits>
Bits fp_multiply(std::uint32_t &fcsr, Bits, Bits);
template <class Bits>
Bits fp_divide(std::uint32_t &fcsr, Bits, Bits);
template <class Bits>
Bits fp_square_root(std::uint32_t &fcsr, Bits);

/* These only look at the sign, and at whether it is a signalling NaN. */
template <class Bits>
Bits fp_copy(std::uint32_t &fcsr, Bits);
template <class Bits>
Bits fp_absolute(std::uint32_t &fcsr, Bits);
template <class Bits>
Bits fp_negate(std::uint32_t &fcsr, Bits);

/* Bits of the condition: unordered 1, equal 2, less 4; 8: NaNs are invalid. */
template <class Bits>
bool fp_compare(std::uint32_t &fcsr, Bits, Bits, unsigned condition);

std::uint64_t fp_to_double(std::uint32_t &fcsr, std::uint32_t);
std::uint32_t fp_to_single(std::uint32_t &fcsr, std::uint64_t);
template <class Bits>
Bits fp_from_word(std::uint32_t &fcsr, std::int32_t);
template <class Bits>
std::int32_t fp_to_word(std::uint32_t &fcsr, Bits, std::uint32_t rounding_mode);
