/*
 * Does the arithmetic of singles and doubles with integers, in templates over the word that holds
 * the number. Normal operands are taken apart by unpack_normal, worked on with 62 binary places
 * and put together again by round. All others go through the functions for special cases, which
 * settle NaNs, infinities and zeros and lead denormal numbers back to the common path. The status
 * word goes along everywhere: the rounding mode and the enabled exceptions are read from it, and
 * exceptions are added to it. Nothing here clears the cause bits of an earlier operation.
 */
#include "arch/mips/fpu/arithmetic.h"

#include <bit>
#include <utility>

namespace
{

// All that differs between the two formats, derived from the width of the word.
template <class Bits>
struct format {
    static constexpr bool is_double = sizeof(Bits) == 8;
    // Counts the leading one, which is not stored: 24 for a single with its 23 fraction bits.
    static constexpr int precision = is_double ? 53 : 24;
    static constexpr int bias = is_double ? 1023 : 127;
    static constexpr int last_exponent = 2 * bias + 1; /* as encoded: infinities and NaNs */
    // How far the exponent is moved when an overflow or underflow is to trap.
    static constexpr int trap_scale = is_double ? 1536 : 192;

    static constexpr Bits sign = Bits{1} << (sizeof(Bits) * 8 - 1);
    // The lowest bit of the exponent field; adding it doubles a normal number.
    static constexpr Bits one_exponent = Bits{1} << (precision - 1);
    // For a single 0x00800000 * 255 = 0x7f800000. One less, 0x7f7fffff, is the largest finite
    // number.
    static constexpr Bits infinity = one_exponent * last_exponent;
    static constexpr Bits largest = infinity - 1;
    static constexpr Bits signalling = one_exponent >> 1; /* of a NaN: set when it is */
    // Quiet, as the signalling bit is clear: 0x7fbfffff for a single.
    static constexpr Bits nan = infinity | (signalling - 1);
};

/*
 * A number taken apart: fraction / 2^62 * 2^exponent, with bit 62 set. The bits below the format's
 * precision leave room to round, and the last one also stands for whatever was lost below it.
 */
struct number {
    // 1.5 is 0x6000000000000000 with exponent 0. Bit 63 is free for the carry of a sum.
    std::uint64_t fraction;
    int exponent;
    bool negative;
};

constexpr std::uint64_t leading = std::uint64_t{1} << 62;

} // namespace

// 39 for a single and 10 for a double.
template <class Bits>
static constexpr int spare_bits = 63 - format<Bits>::precision;

// Each exception is noted twice, as a cause and as a flag.
static void fpu_raise(std::uint32_t &fcsr, std::uint32_t exceptions)
{
    fcsr |= exceptions << FCSR_CAUSE_SHIFT | exceptions << FCSR_FLAG_SHIFT;
}

template <class Bits>
[[gnu::noinline]] static Bits invalid(std::uint32_t &fcsr)
{
    fpu_raise(fcsr, FP_INVALID);
    return format<Bits>::nan;
}

template <class Bits>
static constexpr bool is_nan(Bits a)
{
    // Without the sign, infinity is the largest pattern that is not a NaN.
    return (a & ~format<Bits>::sign) > format<Bits>::infinity;
}

template <class Bits>
static constexpr bool is_signalling(Bits a)
{
    return is_nan(a) && (a & format<Bits>::signalling);
}

template <class Bits>
static constexpr bool is_infinite(Bits a)
{
    return (a & ~format<Bits>::sign) == format<Bits>::infinity;
}

template <class Bits>
static constexpr bool is_zero(Bits a)
{
    return (a & ~format<Bits>::sign) == 0;
}

/* Neither zero nor denormal, neither infinite nor a NaN. */
template <class Bits>
static constexpr bool is_normal(Bits a)
{
    using F = format<Bits>;
    /* The high word alone tells. */
    constexpr int shift = F::is_double ? 32 : 0;
    // The shift drops the sign.
    const auto high = std::uint32_t(a >> shift) << 1;
    constexpr auto one = std::uint32_t(F::one_exponent >> shift) << 1;
    // One comparison for both ends. For a single, the bound is 0xff000000 - 0x01000000; an
    // exponent field of 0 wraps round to 0xff000000 or more and fails as infinities and NaNs do.
    return high - one < std::uint32_t(F::infinity >> shift << 1) - one;
}

template <class Bits>
static number unpack_normal(Bits a)
{
    using F = format<Bits>;
    // The mask also removes the sign, which is still above the exponent.
    const auto exponent = int(a >> (F::precision - 1)) & F::last_exponent;
    // 3.0 is 0x40400000: the field 128 gives exponent 1, and the stored half is added to the
    // leading bit for 1.5.
    return {leading | std::uint64_t(a & (F::one_exponent - 1)) << spare_bits<Bits>,
            exponent - F::bias, (a & F::sign) != 0};
}

/* Also denormal ones. */
template <class Bits>
static number unpack(Bits a)
{
    using F = format<Bits>;

    if (is_normal(a))
        return unpack_normal(a);
    // A denormal number has no hidden one and counts with the exponent of field 1. Its highest bit
    // is brought up to bit 62: the smallest single, 1, is shifted by 23 and gets the exponent
    // -149. Zero has no such bit, so callers must have dealt with it.
    const std::uint64_t fraction = std::uint64_t(a & (F::one_exponent - 1)) << spare_bits<Bits>;
    const int shift = std::countl_zero(fraction) - 1;
    return {fraction << shift, 1 - F::bias - shift, (a & F::sign) != 0};
}

/* What is shifted out leaves a trace in the last bit. */
static std::uint64_t shift_right(std::uint64_t fraction, int count)
{
    // A shift by the whole width is undefined in C++; only the trace would be left anyway.
    if (count >= 64)
        return fraction != 0;
    const std::uint64_t shifted = fraction >> count;
    // Shifting back shows whether something was lost: 5 shifted by 1 is 2, and becomes 3.
    return shifted | (shifted << count != fraction);
}

/* Rounding: what to add to a fraction before the spare bits are cut off. */
template <class Bits>
static std::uint64_t round_up(std::uint32_t mode, bool negative, std::uint64_t fraction)
{
    constexpr std::uint64_t all = (std::uint64_t{1} << spare_bits<Bits>)-1;

    // Just under half a unit, plus one if the last bit that is kept is odd. More than half thus
    // carries, and exactly half does so only towards an even result.
    if (mode == TO_NEAREST) [[likely]]
        return (all >> 1) + (fraction >> spare_bits<Bits> & 1);
    // Away from zero if the sign agrees with the direction. With ones in all spare bits, anything
    // that is set there carries.
    return mode != TOWARD_ZERO && negative == (mode == DOWNWARD) ? all : 0;
}

// The exponent goes in one lower, since bit 62 adds the missing one. 1.0 as a single is 126 *
// 0x00800000 + 0x00800000 = 0x3f800000. With an encoded exponent of 1 and bit 62 clear, the field
// becomes 0, which makes a denormal number.
template <class Bits>
static Bits pack(bool negative, int encoded_exponent, std::uint64_t fraction)
{
    using F = format<Bits>;
    /* Bit 62 lands on the exponent and counts there, as does a carry from rounding. */
    return (negative ? F::sign : 0) + F::one_exponent * Bits(encoded_exponent - 1) +
           Bits(fraction >> spare_bits<Bits>);
}

// For a rounded number whose exponent is above the largest.
template <class Bits>
static Bits overflow(std::uint32_t &fcsr, const number &rounded)
{
    using F = format<Bits>;
    const std::uint32_t mode = fcsr & FCSR_RM;

    // The trap gets the number with a smaller exponent instead of an infinity: 2^200 as a single
    // is delivered as 2^8.
    if (fp_enabled(fcsr, FP_OVERFLOW)) {
        fpu_raise(fcsr, FP_OVERFLOW);
        return pack<Bits>(rounded.negative, rounded.exponent + F::bias - F::trap_scale,
                          rounded.fraction);
    }
    fpu_raise(fcsr, FP_OVERFLOW | FP_INEXACT);
    // Infinity if rounding leads away from zero, else the largest finite number. 2^128 rounded
    // toward zero gives 0x7f7fffff.
    const bool away =
        mode == TO_NEAREST || (mode != TOWARD_ZERO && rounded.negative == (mode == DOWNWARD));
    return (away ? F::infinity : F::largest) | (rounded.negative ? F::sign : 0);
}

/* Too small for a normal number, even when it is rounded. */
template <class Bits>
static Bits underflow(std::uint32_t &fcsr, const number &exact, const number &rounded)
{
    using F = format<Bits>;

    // If it traps, even an exact result is an underflow, delivered with the exponent raised.
    if (fp_enabled(fcsr, FP_UNDERFLOW)) {
        fpu_raise(fcsr, FP_UNDERFLOW);
        return pack<Bits>(rounded.negative, rounded.exponent + F::bias + F::trap_scale,
                          rounded.fraction);
    }
    // Starts again from the exact number: rounding what has been rounded already could give
    // another result.
    std::uint64_t fraction = shift_right(exact.fraction, 1 - F::bias - exact.exponent);
    // The shift leaves only the spare bits. If they are all zero, the denormal number is exact and
    // nothing is raised.
    if (fraction << (64 - spare_bits<Bits>)) {
        fpu_raise(fcsr, FP_UNDERFLOW | FP_INEXACT);
        fraction += round_up<Bits>(fcsr & FCSR_RM, exact.negative, fraction);
    }
    // A carry into bit 62 correctly makes the smallest normal number.
    return pack<Bits>(exact.negative, 1, fraction);
}

/* Near the end of the range, or beyond it. */
template <class Bits>
[[gnu::noinline]] static Bits round_extreme(std::uint32_t &fcsr, const number &exact)
{
    using F = format<Bits>;
    // Rounded first as if the exponent had no limits, so that both ends are judged by the rounded
    // number.
    number rounded = exact;

    rounded.fraction += round_up<Bits>(fcsr & FCSR_RM, exact.negative, exact.fraction);
    // The carry has made it 2; half of that with the next exponent is the same.
    if (rounded.fraction >> 63) {
        rounded.fraction >>= 1;
        rounded.exponent++;
    }
    if (rounded.exponent > F::bias)
        return overflow<Bits>(fcsr, rounded);
    if (rounded.exponent < 1 - F::bias)
        return underflow<Bits>(fcsr, exact, rounded);
    // Asks the exact fraction, as the spare bits of the rounded one have been added to.
    if (exact.fraction << (64 - spare_bits<Bits>))
        fpu_raise(fcsr, FP_INEXACT);
    return pack<Bits>(exact.negative, rounded.exponent + F::bias, rounded.fraction);
}

/* The end of every operation: into the format, rounded. */
template <class Bits>
static Bits round(std::uint32_t &fcsr, const number &exact)
{
    using F = format<Bits>;
    // The comparison below handles both ends: for a single, encoded exponents 1 to 253 stay here,
    // while 0 and less wrap round to large numbers.
    std::uint64_t fraction = exact.fraction;

    /* The largest exponent is not among these, for it may become an overflow. */
    if (unsigned(exact.exponent + F::bias - 1) >= unsigned(F::last_exponent - 2)) [[unlikely]]
        return round_extreme<Bits>(fcsr, exact);
    // Nonzero only if a spare bit is set, which means that the result is not exact.
    if (fraction << (64 - spare_bits<Bits>)) {
        fpu_raise(fcsr, FP_INEXACT);
        fraction += round_up<Bits>(fcsr & FCSR_RM, exact.negative, fraction);
    }
    return pack<Bits>(exact.negative, exact.exponent + F::bias, fraction);
}

/*
 * NaNs among the operands. The first one is the result, quietly, with the sign that the operation
 * would give any other number; a signalling one is invalid.
 */
template <class Bits>
static Bits choose_nan(std::uint32_t &fcsr, Bits a, Bits b, Bits inverted_a, Bits inverted_b)
{
    if (is_signalling(a) || is_signalling(b))
        return invalid<Bits>(fcsr);
    // The masks hold the sign bit or nothing. A subtraction flips the second operand; a product or
    // quotient flips each one by the sign of the other.
    return is_nan(a) ? a ^ inverted_a : b ^ inverted_b;
}

template <class Bits>
static Bits add(std::uint32_t &fcsr, number x, number y)
{
    // The larger magnitude goes first: the difference cannot become negative, and its sign is that
    // of x.
    if (x.exponent < y.exponent || (x.exponent == y.exponent && x.fraction < y.fraction))
        std::swap(x, y);
    if (const int distance = x.exponent - y.exponent)
        y.fraction = shift_right(y.fraction, distance);
    if (x.negative == y.negative) {
        x.fraction += y.fraction;
        if (x.fraction >> 63) {
            // The bit that drops out is kept as a trace.
            x.fraction = x.fraction >> 1 | (x.fraction & 1);
            x.exponent++;
        }
        return round<Bits>(fcsr, x);
    }
    x.fraction -= y.fraction;
    // Numbers that cancel exactly give +0, or -0 when rounding downward.
    if (x.fraction == 0)
        return (fcsr & FCSR_RM) == DOWNWARD ? format<Bits>::sign : 0;
    // Brings the leading bit back to 62. Long shifts come only from exponents at most 1 apart,
    // where nothing was lost; otherwise it is one place at most, and the trace stays within the
    // spare bits.
    const int shift = std::countl_zero(x.fraction) - 1;
    x.fraction <<= shift;
    x.exponent -= shift;
    return round<Bits>(fcsr, x);
}

/* `inverted` is the sign bit for a subtraction. */
template <class Bits>
[[gnu::noinline]] static Bits add_special(std::uint32_t &fcsr, Bits a, Bits b, Bits inverted)
{
    using F = format<Bits>;

    if (is_nan(a) || is_nan(b))
        return choose_nan<Bits>(fcsr, a, b, 0, inverted);
    // From here on a subtraction is an addition. NaNs had to be chosen before, as they came.
    b ^= inverted;
    // Infinities of opposite signs have no sum.
    if (is_infinite(a))
        return is_infinite(b) && a != b ? invalid<Bits>(fcsr) : a;
    if (is_infinite(b) || (is_zero(a) && !is_zero(b)))
        return b;
    if (!is_zero(b))
        return add<Bits>(fcsr, unpack(a), unpack(b));
    // b is zero here. Another number stays as it is, and so do two zeros of the same sign; zeros
    // of opposite signs follow the rounding mode below.
    if (!is_zero(a) || a == b)
        return a;
    return (fcsr & FCSR_RM) == DOWNWARD ? F::sign : 0;
}

/* The upper half of a product; the lower one leaves its trace. */
static std::uint64_t multiply_high(std::uint64_t a, std::uint64_t b)
{
    // Four products of 32 bits. The carries are added to a product before the next step, and the
    // largest sum, (2^32 - 1)^2 + 2^32 - 1, still fits.
    const auto a1 = std::uint32_t(a >> 32), a0 = std::uint32_t(a);
    const auto b1 = std::uint32_t(b >> 32), b0 = std::uint32_t(b);
    const std::uint64_t low = std::uint64_t{a0} * b0;
    const std::uint64_t cross = std::uint64_t{a1} * b0 + (low >> 32);
    const std::uint64_t other = std::uint64_t{a0} * b1 + std::uint32_t(cross);
    const std::uint64_t high = std::uint64_t{a1} * b1 + (cross >> 32) + (other >> 32);
    return high | ((std::uint32_t(other) | std::uint32_t(low)) != 0);
}

template <class Bits>
static Bits multiply(std::uint32_t &fcsr, const number &x, const number &y)
{
    number z = {0, x.exponent + y.exponent, x.negative != y.negative};

    /* A single has nothing in the lower half. */
    if constexpr (format<Bits>::is_double)
        z.fraction = multiply_high(x.fraction << 1, y.fraction << 1);
    else
        z.fraction =
            std::uint64_t{std::uint32_t(x.fraction >> 31)} * std::uint32_t(y.fraction >> 31);
    // The product of two numbers from 1 to below 2 is below 4. 1.5 * 1.5 = 2.25 sets bit 63 and
    // becomes 1.125 with the next exponent.
    if (z.fraction >> 63) {
        z.fraction = z.fraction >> 1 | (z.fraction & 1);
        z.exponent++;
    }
    return round<Bits>(fcsr, z);
}

/* The result of multiplying or dividing has the sign bit in which the operands differ. */
template <class Bits>
[[gnu::noinline]] static Bits multiply_special(std::uint32_t &fcsr, Bits a, Bits b)
{
    using F = format<Bits>;
    const Bits sign = (a ^ b) & F::sign;

    // Each NaN is given the sign of the other operand on top of its own.
    if (is_nan(a) || is_nan(b))
        return choose_nan<Bits>(fcsr, a, b, b & F::sign, a & F::sign);
    // Infinity times zero is invalid; with anything else it stays infinite.
    if (is_infinite(a) || is_infinite(b))
        return is_zero(a) || is_zero(b) ? invalid<Bits>(fcsr) : sign | F::infinity;
    if (is_zero(a) || is_zero(b))
        return sign;
    return multiply<Bits>(fcsr, unpack(a), unpack(b));
}

/*
 * Long division, several bits at a time. The remainder stays below the divisor, so that it has
 * room for the next digit, and is in the end only of interest as to whether there is one.
 */
static std::uint64_t quotient(std::uint32_t dividend, std::uint32_t divisor) /* of 24 bits */
{
    // The caller sees to it that the dividend is at least the divisor and less than twice as much,
    // so the first digit is 1.
    std::uint32_t rest = dividend - divisor, result = 1;

    for (int digit = 0; digit < 3; digit++) {
        // The rest is below 2^24, so 8 more bits just fit.
        rest <<= 8;
        result = result << 8 | rest / divisor;
        rest %= divisor;
    }
    // 1 and three digits make 25 bits; the shift puts the first at bit 62.
    return std::uint64_t{result} << (62 - 24) | (rest != 0);
}

static std::uint64_t quotient(std::uint64_t dividend, std::uint64_t divisor) /* of 53 bits */
{
    // The upper part of the divisor, rounded up, so that a guess made with it does not exceed the
    // digit.
    const auto above = std::uint32_t(divisor >> 32) + 1;
    std::uint64_t rest = dividend - divisor, result = 1;

    for (int digit = 0; digit < 5; digit++) {
        // Below 2^53 before the shift, so it fits in 64 bits.
        rest <<= 11;
        /* Never too large, and too small by little. */
        std::uint32_t guess = std::uint32_t(rest >> 32) / above;
        rest -= guess * divisor;
        // Makes up for a guess that was too small.
        while (rest >= divisor) {
            rest -= divisor;
            guess++;
        }
        result = result << 11 | guess;
    }
    // 1 and five digits of 11 bits put the leading one at bit 55, which moves to 62.
    return result << (62 - 55) | (rest != 0);
}

template <class Bits>
static Bits fpu_divide(std::uint32_t &fcsr, const number &x, const number &y)
{
    number z = {0, x.exponent - y.exponent, x.negative != y.negative};
    // Nothing is lost, for an unpacked operand has no spare bits set.
    auto dividend = Bits(x.fraction >> spare_bits<Bits>);
    const auto divisor = Bits(y.fraction >> spare_bits<Bits>);

    // The quotient must be at least 1. 1 / 1.5 is worked out as 2 / 1.5 with the exponent one
    // lower.
    if (dividend < divisor) {
        dividend <<= 1;
        z.exponent--;
    }
    z.fraction = quotient(dividend, divisor);
    return round<Bits>(fcsr, z);
}

template <class Bits>
[[gnu::noinline]] static Bits divide_special(std::uint32_t &fcsr, Bits a, Bits b)
{
    using F = format<Bits>;
    const Bits sign = (a ^ b) & F::sign;

    if (is_nan(a) || is_nan(b))
        return choose_nan<Bits>(fcsr, a, b, b & F::sign, a & F::sign);
    if (is_infinite(a))
        return is_infinite(b) ? invalid<Bits>(fcsr) : sign | F::infinity;
    // Only finite dividends get here; infinity by zero is infinity and raises nothing.
    if (is_zero(b)) {
        if (is_zero(a))
            return invalid<Bits>(fcsr);
        fpu_raise(fcsr, FP_DIVISION);
        return sign | F::infinity;
    }
    // Nothing but a zero with its sign is left for these.
    if (is_infinite(b) || is_zero(a))
        return sign;
    return fpu_divide<Bits>(fcsr, unpack(a), unpack(b));
}

/*
 * With s the root found so far and b the next bit, s + b is not too large when (s + b)^2 is not:
 * when the rest, value - s^2, is at least b * (2 * s + b). The rest is kept divided by b.
 */
template <class Bits>
static number root(const number &x)
{
    constexpr int point = format<Bits>::precision + 1; /* binary places */
    // The exponent must be even to be halved. An odd one gives a factor of 2 to the fraction: 8 is
    // 2 * 2^2, and its root is that of 2 times 2^1.
    const bool odd = x.exponent & 1;
    auto rest = Bits(x.fraction >> (62 - point - odd));
    Bits found = 0;

    // Ends before bit 0. This gives one bit more than the precision, and the rest tells whether
    // anything follows, which is enough to round.
    for (Bits bit = Bits{1} << point; bit > 1; bit >>= 1) {
        const Bits needed = 2 * found + bit;
        if (rest >= needed) {
            rest -= needed;
            found += bit;
        }
        // Keeps the rest divided by the next bit, which is half as large.
        rest <<= 1;
    }
    return {std::uint64_t{found} << (62 - point) | (rest != 0), (x.exponent - odd) / 2, false};
}

template <class Bits>
Bits fp_add(std::uint32_t &fcsr, Bits a, Bits b)
{
    if (!is_normal(a) || !is_normal(b)) [[unlikely]]
        return add_special<Bits>(fcsr, a, b, 0);
    return add<Bits>(fcsr, unpack_normal(a), unpack_normal(b));
}

template <class Bits>
Bits fp_subtract(std::uint32_t &fcsr, Bits a, Bits b)
{
    constexpr Bits sign = format<Bits>::sign;

    if (!is_normal(a) || !is_normal(b)) [[unlikely]]
        return add_special<Bits>(fcsr, a, b, sign);
    // Turning the sign leaves a normal number normal, so this takes the short way in fp_add.
    return fp_add<Bits>(fcsr, a, b ^ sign);
}

template <class Bits>
Bits fp_multiply(std::uint32_t &fcsr, Bits a, Bits b)
{
    if (!is_normal(a) || !is_normal(b)) [[unlikely]]
        return multiply_special(fcsr, a, b);
    return multiply<Bits>(fcsr, unpack_normal(a), unpack_normal(b));
}

template <class Bits>
Bits fp_divide(std::uint32_t &fcsr, Bits a, Bits b)
{
    if (!is_normal(a) || !is_normal(b)) [[unlikely]]
        return divide_special(fcsr, a, b);
    return fpu_divide<Bits>(fcsr, unpack_normal(a), unpack_normal(b));
}

template <class Bits>
Bits fp_square_root(std::uint32_t &fcsr, Bits a)
{
    using F = format<Bits>;

    if (is_signalling(a))
        return invalid<Bits>(fcsr);
    // A quiet NaN with its sign bit set is replaced by the standard one.
    if (is_nan(a))
        return a & F::sign ? F::nan : a;
    // Before the test of the sign, because the root of -0 is -0.
    if (is_zero(a) || a == F::infinity)
        return a;
    if (a & F::sign)
        return invalid<Bits>(fcsr);
    return round<Bits>(fcsr, root<Bits>(unpack(a)));
}

template <class Bits>
Bits fp_copy(std::uint32_t &fcsr, Bits a)
{
    // Only a signalling NaN is changed by copying: it becomes a quiet one.
    return is_signalling(a) ? invalid<Bits>(fcsr) : a;
}

template <class Bits>
Bits fp_absolute(std::uint32_t &fcsr, Bits a)
{
    // The sign of a quiet NaN is cleared, too.
    return fp_copy(fcsr, a) & ~format<Bits>::sign;
}

template <class Bits>
Bits fp_negate(std::uint32_t &fcsr, Bits a)
{
    // Zeros and quiet NaNs change their sign like any number; the result of an invalid operation
    // does not.
    return is_signalling(a) ? invalid<Bits>(fcsr) : a ^ format<Bits>::sign;
}

// The bits of the condition say what makes it true: 4 for less, 2 for equal, 1 for unordered. 8
// makes a NaN an invalid operand.
template <class Bits>
bool fp_compare(std::uint32_t &fcsr, Bits a, Bits b, unsigned condition)
{
    constexpr Bits sign = format<Bits>::sign;

    if (is_nan(a) || is_nan(b)) {
        if (condition & 8)
            fpu_raise(fcsr, FP_INVALID);
        return condition & 1;
    }
    // Together, +0 and -0 have no more than the sign bit, and they are equal.
    if (a == b || is_zero(Bits(a | b)))
        return condition & 2;
    // With different signs the negative one is less. With the same sign the patterns compare as
    // integers, the other way round when both are negative: -2 is 0xc0000000, above 0xbf800000 for
    // -1.
    const bool less = (a ^ b) & sign ? (a & sign) != 0 : (a < b) != ((a & sign) != 0);
    return less && (condition & 4);
}

std::uint64_t fp_to_double(std::uint32_t &fcsr, std::uint32_t a)
{
    using F = format<std::uint64_t>;
    constexpr int wider = F::precision - format<std::uint32_t>::precision;
    const std::uint64_t sign = std::uint64_t(a >> 31) << 63;

    // Exact, so only the exponent is moved, by 1023 - 127 = 896: 1.0 goes from 0x3f800000 to
    // 0x3ff0000000000000.
    if (is_normal(a)) [[likely]]
        return sign | ((std::uint64_t(a & 0x7fffffff) << wider) +
                       (F::one_exponent * (F::bias - format<std::uint32_t>::bias)));
    if (is_signalling(a))
        return invalid<std::uint64_t>(fcsr);
    // The fraction keeps its place below the exponent, so a quiet NaN stays quiet.
    if (is_nan(a) || is_infinite(a))
        return sign | F::infinity | std::uint64_t(a & 0x7fffffff) << wider;
    // A denormal single is a normal number as a double.
    return is_zero(a) ? sign : round<std::uint64_t>(fcsr, unpack(a));
}

std::uint32_t fp_to_single(std::uint32_t &fcsr, std::uint64_t a)
{
    using F = format<std::uint32_t>;
    constexpr int narrower = format<std::uint64_t>::precision - F::precision;
    const std::uint32_t sign = std::uint32_t(a >> 32) & F::sign;

    if (is_normal(a)) [[likely]]
        return round<std::uint32_t>(fcsr, unpack_normal(a));
    if (is_signalling(a))
        return invalid<std::uint32_t>(fcsr);
    if (is_nan(a)) {
        /* Without its last bits, it must not become an infinity. */
        const auto fraction = std::uint32_t(a >> narrower) & (F::one_exponent - 1);
        // Fraction bits that were all in the part cut off leave 0, which would read as an
        // infinity.
        return fraction ? sign | F::infinity | fraction : F::nan;
    }
    if (is_infinite(a))
        return sign | F::infinity;
    return is_zero(a) ? sign : round<std::uint32_t>(fcsr, unpack(a));
}

template <class Bits>
Bits fp_from_word(std::uint32_t &fcsr, std::int32_t word)
{
    // Negated without a sign, so that INT32_MIN gives 0x80000000 and does not overflow.
    const auto magnitude = word < 0 ? -std::uint32_t(word) : std::uint32_t(word);

    if (word == 0)
        return 0;
    // The highest bit goes to 31 and then to 62. 5 is shifted by 29 and becomes 1.25 with exponent
    // 2.
    const int shift = std::countl_zero(magnitude);
    return round<Bits>(fcsr, {std::uint64_t(magnitude << shift) << 31, 31 - shift, word < 0});
}

/* Out of range is an overflow, and invalid if that is nothing that the program wants to know. */
[[gnu::noinline]] static std::int32_t no_word(std::uint32_t &fcsr, bool negative)
{
    fpu_raise(fcsr, FP_OVERFLOW);
    // Overflow stands alone if it traps. Otherwise inexact joins it if that one is enabled, else
    // invalid.
    if (!fp_enabled(fcsr, FP_OVERFLOW))
        fpu_raise(fcsr, fp_enabled(fcsr, FP_INEXACT) ? FP_INEXACT : FP_INVALID);
    return negative ? INT32_MIN : INT32_MAX;
}

template <class Bits>
std::int32_t fp_to_word(std::uint32_t &fcsr, Bits a, std::uint32_t mode)
{
    using F = format<Bits>;
    const bool negative = a & F::sign;

    if (is_nan(a)) {
        fpu_raise(fcsr, FP_INVALID);
        return negative ? INT32_MIN : INT32_MAX;
    }
    if (is_zero(a))
        return 0;
    if (is_infinite(a))
        return no_word(fcsr, negative);

    /* The integer, and what follows the point at the top of a word of its own. */
    const number x = unpack(a);
    // Exponent 31 may still be INT32_MIN and is left to the test of the magnitude.
    if (x.exponent > 31)
        return no_word(fcsr, negative);
    // Below a half these stay: no integer, and a rest that is less than half but not zero.
    std::uint32_t magnitude = 0;
    std::uint64_t rest = 1;
    if (x.exponent >= -1) {
        magnitude = x.exponent < 0 ? 0 : std::uint32_t(x.fraction >> (62 - x.exponent));
        // The bit for a half comes to 63 and the integer falls out at the top. 2.5 leaves 2 and
        // exactly a half, which rounds to the even 2; 3.5 becomes 4.
        rest = x.fraction << (x.exponent + 2);
    }
    if (rest) {
        constexpr std::uint64_t half = std::uint64_t{1} << 63;
        const bool up = mode == TO_NEAREST ? rest > half || (rest == half && (magnitude & 1))
                                           : mode != TOWARD_ZERO && negative == (mode == DOWNWARD);
        // Rounding up 0xffffffff wraps to 0, which would pass for a small number.
        if (up && ++magnitude == 0)
            return no_word(fcsr, negative);
    }
    // The negative side reaches one further, to 2^31.
    if (magnitude > std::uint32_t(INT32_MAX) + negative)
        return no_word(fcsr, negative);
    // Raised only once the result is known to fit.
    if (rest)
        fpu_raise(fcsr, FP_INEXACT);
    return negative ? std::int32_t(-magnitude) : std::int32_t(magnitude);
}

// The templates are defined here and not in a header, so both formats have to be instantiated by
// name for other files to link with them.
#define INSTANTIATE(Bits)                                                                          \
    template Bits fp_add(std::uint32_t &, Bits, Bits);                                             \
    template Bits fp_subtract(std::uint32_t &, Bits, Bits);                                        \
    template Bits fp_multiply(std::uint32_t &, Bits, Bits);                                        \
    template Bits fp_divide(std::uint32_t &, Bits, Bits);                                          \
    template Bits fp_square_root(std::uint32_t &, Bits);                                           \
    template Bits fp_copy(std::uint32_t &, Bits);                                                  \
    template Bits fp_absolute(std::uint32_t &, Bits);                                              \
    template Bits fp_negate(std::uint32_t &, Bits);                                                \
    template bool fp_compare(std::uint32_t &, Bits, Bits, unsigned);                               \
    template Bits fp_from_word(std::uint32_t &, std::int32_t);                                     \
    template std::int32_t fp_to_word(std::uint32_t &, Bits, std::uint32_t);
INSTANTIATE(std::uint32_t)
INSTANTIATE(std::uint64_t)
