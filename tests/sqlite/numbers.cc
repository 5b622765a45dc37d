/* What the compiler calls for 64-bit numbers, those with a fraction among them. */

static constexpr double TWO_TO_32 = 4294967296.0;

extern "C" {

double __floatundidf(unsigned long long value)
{
    // Both halves fit a double exactly, so only the sum is rounded.
    return unsigned(value >> 32) * TWO_TO_32 + unsigned(value);
}

double __floatdidf(long long value)
{
    // Negated as unsigned, since the lowest value has no positive counterpart in `long long`.
    return value < 0 ? -__floatundidf(-static_cast<unsigned long long>(value))
                     : __floatundidf(value);
}

float __floatdisf(long long value)
{
    return float(__floatdidf(value));
}

unsigned long long __fixunsdfdi(double value)
{
    const auto high = unsigned(value / TWO_TO_32);
    // For 3 * 2^32 + 5, `high` is 3 and the rest 5.
    return static_cast<unsigned long long>(high) << 32 | unsigned(value - high * TWO_TO_32);
}

long long __fixdfdi(double value)
{
    return value < 0 ? -__fixunsdfdi(-value) : __fixunsdfdi(value);
}

int __clzdi2(unsigned long long value)
{
    // 0 gives 64, 1 gives 63.
    int zeros = 64;
    for (; value != 0; value >>= 1)
        zeros--;
    return zeros;
}
}
