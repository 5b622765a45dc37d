/* The arithmetic of the floating-point emulator against a library that nobody here wrote. */
#include "arch/mips/fpu/arithmetic.h"

#include <gtest/gtest.h>
#include <mpfr.h>

#include <array>
#include <bit>
#include <cmath>
#include <random>

namespace
{

// The order matters: the index is the number of the rounding mode that the emulator takes, in the
// low bits of the FCSR or as an argument.
constexpr std::array<mpfr_rnd_t, 4> modes = {MPFR_RNDN, MPFR_RNDZ, MPFR_RNDU, MPFR_RNDD};

template <class Bits>
struct ieee;
template <>
struct ieee<std::uint32_t> {
    using value = float;
    // Exponents as MPFR counts them, with the significand in [1/2, 1). The smallest subnormal,
    // 2^-149, is 1/2 * 2^-148, and finite numbers stay below 2^128.
    static constexpr int precision = 24, emin = -148, emax = 128;
    // On this processor a quiet NaN has the top bit of its fraction clear, so the default one has
    // the bits below it set instead.
    static constexpr std::uint32_t infinity = 0x7f800000, nan = 0x7fbfffff;
};
template <>
struct ieee<std::uint64_t> {
    using value = double;
    static constexpr int precision = 53, emin = -1073, emax = 1024;
    static constexpr std::uint64_t infinity = 0x7ff0000000000000, nan = 0x7ff7ffffffffffff;
};

/* What an operation gives: bits, and exceptions. */
template <class Bits>
struct answer {
    Bits bits;
    std::uint32_t exceptions;
    bool operator==(const answer &) const = default;
};

} // namespace

template <class Bits>
static std::ostream &operator<<(std::ostream &out, const answer<Bits> &a)
{
    return out << std::hex << std::uint64_t{a.bits} << " exceptions " << a.exceptions;
}

namespace
{

// Owns one MPFR number and converts to the pointer that the library's functions take. Copying is
// deleted because two owners would clear the same number twice.
class real
{
public:
    explicit real(int precision) { mpfr_init2(value_, precision); }
    // An int argument selects the constructor above and means a precision; an unsigned one of
    // either format means a bit pattern. The precision is that of the format, so the value is
    // taken over exactly.
    template <class Bits>
    explicit real(Bits bits) : real(ieee<Bits>::precision)
    {
        mpfr_set_d(value_, std::bit_cast<typename ieee<Bits>::value>(bits), MPFR_RNDN);
    }
    ~real() { mpfr_clear(value_); }
    real(const real &) = delete;
    real &operator=(const real &) = delete;
    operator mpfr_ptr() { return value_; }

private:
    mpfr_t value_;
};

} // namespace

/*
 * Into a format whose exponents are limited. The result was rounded to its precision, with
 * `ternary` saying which way.
 */
template <class Bits>
static answer<Bits> finish(mpfr_ptr result, int ternary, mpfr_rnd_t mode)
{
    using F = ieee<Bits>;
    std::uint32_t exceptions = 0;

    // The operands are not NaNs, so a NaN here comes from an invalid operation.
    if (mpfr_nan_p(result))
        return {F::nan, FP_INVALID};
    // Has to be read before the flags are cleared below.
    if (mpfr_divby0_p())
        exceptions |= FP_DIVISION;
    // Judged on the result as rounded with unlimited exponents, before subnormalizing can lift it
    // to the smallest normal number. For single precision the bound is -148 + 24 - 1 = -125, the
    // MPFR exponent of 2^-126. Zero and infinity have no exponent to ask for.
    const bool tiny = mpfr_regular_p(result) && mpfr_get_exp(result) < F::emin + F::precision - 1;
    // The exponent range is MPFR's own state, not the number's. It is put back below, so that the
    // next reference operation is again computed in the wide range.
    const mpfr_exp_t emin = mpfr_get_emin(), emax = mpfr_get_emax();
    mpfr_set_emin(F::emin);
    mpfr_set_emax(F::emax);
    mpfr_clear_flags();
    ternary = mpfr_check_range(result, ternary, mode);
    // Cuts a subnormal result to the bits it has left. The ternary value from the first rounding
    // is needed here, or a result rounded twice could end up on the wrong side.
    ternary = mpfr_subnormalize(result, ternary, mode);
    if (mpfr_overflow_p())
        exceptions |= FP_OVERFLOW;
    // An exact subnormal raises nothing: underflow without a trap needs a result both tiny and
    // inexact.
    if (ternary != 0)
        exceptions |= FP_INEXACT | (tiny ? FP_UNDERFLOW : 0u);
    const auto value = static_cast<typename F::value>(mpfr_get_d(result, MPFR_RNDN));
    mpfr_set_emin(emin);
    mpfr_set_emax(emax);
    return {std::bit_cast<Bits>(value), exceptions};
}

namespace
{

template <class Bits>
class operands
{
public:
    /* Anything; or what lies near the borders, or near the other operand. */
    Bits next(Bits other = 0)
    {
        // The lowest bit of the exponent field, which is also the smallest normal number; one less
        // is the mask of the fraction. Adding it to a normal number doubles it.
        constexpr Bits hidden = Bits{1} << (ieee<Bits>::precision - 1);
        static constexpr Bits special[] = {0,
                                           1,
                                           2,
                                           hidden - 1,
                                           hidden,
                                           hidden + 1,
                                           ieee<Bits>::infinity - 1,
                                           ieee<Bits>::infinity,
                                           ieee<Bits>::infinity / 2 + hidden / 2, /* 1 */
                                           ieee<Bits>::infinity / 2 + hidden};
        const Bits any = Bits(random_()) ^ Bits(random_()) << 16;
        const Bits sign = any & ~(~Bits{0} >> 1);
        Bits result = any;

        // The numbers 6 and 7 have no case, so a quarter of the draws keep the arbitrary bits.
        switch (random_() % 8) {
        case 0:
            result = special[random_() % std::size(special)] | sign;
            break;
        case 1: /* few bits */
            result = any & ~(hidden - 1);
            result |= hidden >> random_() % ieee<Bits>::precision;
            break;
        case 2:
        case 3: /* about as large */
            // Takes the other exponent, moved by -30 to +29, with a fresh fraction and sign, so
            // that the significands often overlap in a sum.
            result = (other & (ieee<Bits>::infinity)) + hidden * (random_() % 60) - 30 * hidden;
            result ^= any & ((hidden - 1) | sign);
            break;
        case 4: /* small */
            result = any >> random_() % (sizeof(Bits) * 8);
            break;
        case 5: /* the other one, or nearly */
            // Equal or opposite up to one unit in the last place, which brings cancellation and
            // equality. From 0 this can wrap to all ones, which the return below repairs.
            result = (other ^ sign) + random_() % 3 - 1;
            break;
        }
        // A NaN pattern loses its exponent and becomes zero or subnormal: 0x7fc00000 turns into
        // 0x00400000. NaNs have tests of their own, since the library does not model their bits.
        return (result & ~sign_bit) > ieee<Bits>::infinity ? result & ~ieee<Bits>::infinity
                                                           : result;
    }

private:
    static constexpr Bits sign_bit = ~(~Bits{0} >> 1);
    std::mt19937_64 random_{20};
};

template <class Bits>
class arithmetic : public testing::Test
{
protected:
    static constexpr int tries = 30000;

    /* Carry out the operation in every mode, and compare both results. */
    template <class Operation, class Reference>
    void compare(const char *name, Bits a, Bits b, const Operation &operation,
                 const Reference &reference)
    {
        for (std::uint32_t mode = 0; mode < modes.size(); mode++) {
            // No trap is enabled and no flag is set, so what appears there later comes from this
            // operation.
            std::uint32_t fcsr = mode;
            const auto bits = operation(fcsr, a, b);
            using Result = std::remove_const_t<decltype(bits)>;
            const answer<Result> got = {bits, fcsr >> FCSR_CAUSE_SHIFT};
            // Outside the causes, the mode must be unchanged and the sticky flags must repeat the
            // causes.
            EXPECT_EQ(fcsr & ~FCSR_CAUSES, mode | got.exceptions << FCSR_FLAG_SHIFT);

            // The result has the precision of the destination, which in a conversion differs from
            // that of the operands.
            real result(ieee<Result>::precision), x(a), y(b);
            // A division by zero from an earlier pass would otherwise be counted again in
            // finish().
            mpfr_clear_flags();
            const int ternary = reference(result, x, y, modes[mode]);
            const answer<Result> wanted = finish<Result>(result, ternary, modes[mode]);
            ASSERT_EQ(got, wanted) << name << " " << std::hex << std::uint64_t{a} << " "
                                   << std::uint64_t{b} << " mode " << mode;
        }
    }
};

} // namespace

using formats = testing::Types<std::uint32_t, std::uint64_t>;
TYPED_TEST_SUITE(arithmetic, formats);

TYPED_TEST(arithmetic, rounds_like_the_library)
{
    operands<TypeParam> source;

    // A failed assertion leaves compare() but not this loop, hence the second condition.
    for (int i = 0; i < this->tries && !this->HasFatalFailure(); i++) {
        const TypeParam a = source.next(), b = source.next(a);
        this->compare("add", a, b, fp_add<TypeParam>, mpfr_add);
        this->compare("subtract", a, b, fp_subtract<TypeParam>, mpfr_sub);
        this->compare("multiply", a, b, fp_multiply<TypeParam>, mpfr_mul);
        this->compare("divide", a, b, fp_divide<TypeParam>, mpfr_div);
        this->compare(
            "square root", a, b,
            [](std::uint32_t &fcsr, TypeParam x, TypeParam) { return fp_square_root(fcsr, x); },
            [](mpfr_ptr r, mpfr_ptr x, mpfr_ptr, mpfr_rnd_t mode) {
                return mpfr_sqrt(r, x, mode);
            });
        this->compare(
            "to the other format", a, b,
            [](std::uint32_t &fcsr, TypeParam x, TypeParam) {
                // The branches return different types; discarding one lets the lambda have a
                // single return type.
                if constexpr (sizeof(TypeParam) == 8)
                    return fp_to_single(fcsr, x);
                else
                    return fp_to_double(fcsr, x);
            },
            [](mpfr_ptr r, mpfr_ptr x, mpfr_ptr, mpfr_rnd_t mode) { return mpfr_set(r, x, mode); });
        this->compare(
            "from a word", a, b,
            [](std::uint32_t &fcsr, TypeParam x, TypeParam) {
                return fp_from_word<TypeParam>(fcsr, std::int32_t(x));
            },
            [a](mpfr_ptr r, mpfr_ptr, mpfr_ptr, mpfr_rnd_t mode) {
                // The integer is made of the low 32 bits of the pattern, so it needs `a` itself
                // and not the number x stands for.
                return mpfr_set_si(r, std::int32_t(a), mode);
            });
    }
}

TYPED_TEST(arithmetic, integers_are_those_of_the_library)
{
    operands<TypeParam> source;
    std::mt19937 random(7);

    for (int i = 0; i < this->tries; i++) {
        std::uint32_t unused = 0;
        /* Around what a word can hold, and around half an integer. */
        TypeParam a = source.next(fp_from_word<TypeParam>(unused, std::int32_t(random())));
        // Every third value is a multiple of 1/4 below 250 in magnitude. Among them are ties: 10 /
        // 4 = 2.5 goes to 2 in the nearest mode and to 3 upward.
        if (i % 3 == 0)
            a = fp_divide(unused, fp_from_word<TypeParam>(unused, std::int32_t(random()) % 1000),
                          fp_from_word<TypeParam>(unused, 4));
        for (std::uint32_t mode = 0; mode < modes.size(); mode++) {
            std::uint32_t fcsr = 0;
            const std::int32_t got = fp_to_word(fcsr, a, mode);
            real x(a), integer(64);
            mpfr_rint(integer, x, modes[mode]);
            // The range is checked after rounding: 2147483647.25 fits when rounded toward zero,
            // but not when rounded up.
            const bool fits = mpfr_fits_sint_p(integer, MPFR_RNDZ);
            const std::int32_t wanted = fits              ? mpfr_get_si(integer, MPFR_RNDZ)
                                        : mpfr_signbit(x) ? INT32_MIN
                                                          : INT32_MAX;
            ASSERT_EQ(got, wanted) << std::hex << std::uint64_t{a} << " mode " << mode;
            ASSERT_EQ(fcsr >> FCSR_CAUSE_SHIFT, !fits ? FP_OVERFLOW | FP_INVALID
                                                : mpfr_cmp(integer, x) != 0 ? FP_INEXACT
                                                                            : 0u);
        }
    }
}

TYPED_TEST(arithmetic, comparisons)
{
    operands<TypeParam> source;

    for (int i = 0; i < this->tries; i++) {
        const TypeParam a = source.next(), b = source.next(a);
        real x(a), y(b);
        const int order = mpfr_cmp(x, y);
        // Bit 4 asks for less and bit 2 for equal, so 6 means less or equal. Bits 1 and 8 concern
        // NaNs and must change nothing here.
        for (unsigned condition = 0; condition < 16; condition++) {
            std::uint32_t fcsr = 0;
            ASSERT_EQ(fp_compare(fcsr, a, b, condition),
                      (order < 0 && condition & 4) || (order == 0 && condition & 2))
                << std::hex << std::uint64_t{a} << " " << std::uint64_t{b};
            ASSERT_EQ(fcsr, 0u);
        }
    }
}

/* What no library has: this processor's NaNs, and what is left to a trap handler. */
TEST(fp_special, not_a_number)
{
    constexpr std::uint32_t quiet = 0x7fa00001, other = 0xff812345, signalling = 0x7fc00001;
    constexpr std::uint32_t one = 0x3f800000, nan = 0x7fbfffff, sign = 0x80000000;
    // Shared by the calls down to the check for zero: the flags are sticky, so an exception in one
    // of them would still show there.
    std::uint32_t fcsr = 0;

    // With two quiet NaNs the first operand wins; a single one passes through, its sign treated as
    // that of a number would be.
    EXPECT_EQ(fp_add(fcsr, quiet, other), quiet);
    EXPECT_EQ(fp_add(fcsr, one, other), other);
    EXPECT_EQ(fp_subtract(fcsr, one, other), other ^ sign);
    EXPECT_EQ(fp_multiply(fcsr, one | sign, quiet), quiet | sign);
    EXPECT_EQ(fp_divide(fcsr, other, one), other);
    EXPECT_EQ(fp_square_root(fcsr, quiet), quiet);
    EXPECT_EQ(fp_square_root(fcsr, quiet | sign), nan);
    EXPECT_EQ(fp_to_double(fcsr, nan), 0x7ff7ffffe0000000);
    // The only fraction bit set is lost in narrowing, which would leave the pattern of infinity,
    // so the default NaN is given.
    EXPECT_EQ(fp_to_single(fcsr, 0x7ff0000000000001), nan);
    EXPECT_EQ(fp_to_single(fcsr, 0xfff4000000000000), 0xffa00000);
    EXPECT_TRUE(fp_compare(fcsr, quiet, one, 1));
    EXPECT_FALSE(fp_compare(fcsr, one, signalling, 6));
    EXPECT_EQ(fcsr, 0u);

    for (auto operation : {fp_add<std::uint32_t>, fp_subtract<std::uint32_t>,
                           fp_multiply<std::uint32_t>, fp_divide<std::uint32_t>}) {
        fcsr = 0;
        EXPECT_EQ(operation(fcsr, quiet, signalling), nan);
        // Invalid operation, once as a cause and once as a sticky flag.
        EXPECT_EQ(fcsr, 0x10040u);
    }
    for (auto operation :
         {fp_copy<std::uint32_t>, fp_negate<std::uint32_t>, fp_absolute<std::uint32_t>}) {
        fcsr = 0;
        EXPECT_EQ(operation(fcsr, signalling), nan);
        EXPECT_EQ(fcsr, 0x10040u);
    }
    fcsr = 0;
    EXPECT_EQ(fp_to_word(fcsr, quiet, 0), INT32_MAX);
    EXPECT_EQ(fp_to_word(fcsr, other, 0), INT32_MIN);
    // 9 is 8 + 1: true if unordered, and invalid even for a quiet NaN.
    EXPECT_TRUE(fp_compare(fcsr, quiet, one, 9));
    EXPECT_EQ(fcsr, 0x10040u);
}

TEST(fp_special, results_for_a_trap)
{
    constexpr std::uint64_t huge = 0x7fe0000000000000, tiny = 0x0010000000000000;
    std::uint32_t fcsr = FP_OVERFLOW << FCSR_ENABLE_SHIFT;

    /* Moved into the range: the handler can put them right. */
    EXPECT_EQ(fp_multiply(fcsr, huge, huge), std::bit_cast<std::uint64_t>(std::ldexp(1., 510)));
    EXPECT_EQ(fcsr >> FCSR_CAUSE_SHIFT, FP_OVERFLOW);
    fcsr = FP_UNDERFLOW << FCSR_ENABLE_SHIFT;
    // 2^-1022 squared is 2^-2044, raised by 1536 to 2^-508. The product is exact, yet underflow is
    // reported, because with its trap enabled being tiny is enough.
    EXPECT_EQ(fp_multiply(fcsr, tiny, tiny), std::bit_cast<std::uint64_t>(std::ldexp(1., -508)));
    EXPECT_EQ(fcsr >> FCSR_CAUSE_SHIFT, FP_UNDERFLOW);
    EXPECT_TRUE(fp_trapped(fcsr));
}
