/*
 * 64-bit division, shifts by a variable and bit counting for a processor that divides 32 bits
 * by 32. The compiler calls these by name; the tool chain's own versions use the register that
 * holds the current thread.
 */
#include <bit>
#include <cstdint>

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using std::uint64_t;

struct halves {
    uint32_t high, low;
};

/* high:low / divisor, where high < divisor, so that the quotient has 32 bits. */
static uint32_t divide_wide(uint32_t high, uint32_t low, uint32_t divisor, uint32_t &remainder)
{
    /*
     * Two digits of 16 bits. With the divisor's top bit set, the quotient of the leading
     * parts is at most 2 above the true digit, and the test against the next digit finds out.
     */
    int shift = std::countl_zero(divisor);
    uint64_t dividend = (uint64_t(high) << 32 | low) << shift;
    uint32_t rest = uint32_t(dividend >> 32);
    uint32_t digits[2] = {uint32_t(dividend) >> 16, uint32_t(dividend) & 0xffff};
    divisor <<= shift;
    uint32_t top = divisor >> 16;
    uint32_t bottom = divisor & 0xffff;

    uint32_t quotient = 0;
    for (uint32_t next : digits) {
        uint32_t digit = rest / top;
        uint32_t over = rest % top;
        while (digit > 0xffff || digit * bottom > (over << 16 | next)) {
            digit--;
            over += top;
            if (over > 0xffff)
                break;
        }
        rest = (rest << 16 | next) - digit * divisor;
        quotient = quotient << 16 | digit;
    }
    remainder = rest >> shift;
    return quotient;
}

static uint64_t divide(uint64_t dividend, uint64_t divisor, uint64_t &remainder)
{
    uint32_t high = uint32_t(dividend >> 32);
    uint32_t low = uint32_t(dividend);
    uint32_t divisor_high = uint32_t(divisor >> 32);
    uint32_t divisor_low = uint32_t(divisor);

    if (divisor_high == 0) {
        if (high == 0) {
            remainder = low % divisor_low;
            return low / divisor_low;
        }
        uint32_t quotient_high = high / divisor_low;
        uint32_t rest;
        uint32_t quotient_low = divide_wide(high % divisor_low, low, divisor_low, rest);
        remainder = rest;
        return uint64_t(quotient_high) << 32 | quotient_low;
    }
    if (dividend < divisor) {
        remainder = dividend;
        return 0;
    }

    /*
     * The quotient has 32 bits at most. Dividing by the divisor's leading 32 bits gives it
     * or one more than it; halving the dividend keeps that division from overflowing.
     */
    int shift = std::countl_zero(divisor_high);
    uint32_t leading = uint32_t((divisor << shift) >> 32);
    uint64_t half = dividend >> 1;
    uint32_t rest;
    uint64_t quotient = divide_wide(uint32_t(half >> 32), uint32_t(half), leading, rest);
    quotient = (quotient << shift) >> 31;
    if (quotient)
        quotient--;
    remainder = dividend - quotient * divisor;
    if (remainder >= divisor) {
        remainder -= divisor;
        quotient++;
    }
    return quotient;
}

static uint64_t magnitude(int64_t x)
{
    return x < 0 ? -uint64_t(x) : uint64_t(x);
}

extern "C" {

uint64_t __udivmoddi4(uint64_t dividend, uint64_t divisor, uint64_t *remainder)
{
    uint64_t rest;
    uint64_t quotient = divide(dividend, divisor, rest);
    if (remainder)
        *remainder = rest;
    return quotient;
}

uint64_t __udivdi3(uint64_t dividend, uint64_t divisor)
{
    uint64_t rest;
    return divide(dividend, divisor, rest);
}

uint64_t __umoddi3(uint64_t dividend, uint64_t divisor)
{
    uint64_t rest;
    divide(dividend, divisor, rest);
    return rest;
}

/* Rounded towards zero; the remainder has the dividend's sign. */
int64_t __divmoddi4(int64_t dividend, int64_t divisor, int64_t *remainder)
{
    uint64_t rest;
    uint64_t quotient = divide(magnitude(dividend), magnitude(divisor), rest);
    if (remainder)
        *remainder = int64_t(dividend < 0 ? -rest : rest);
    return int64_t((dividend < 0) != (divisor < 0) ? -quotient : quotient);
}

int64_t __divdi3(int64_t dividend, int64_t divisor)
{
    return __divmoddi4(dividend, divisor, nullptr);
}

int64_t __moddi3(int64_t dividend, int64_t divisor)
{
    int64_t rest;
    __divmoddi4(dividend, divisor, &rest);
    return rest;
}

int __popcountsi2(uint32_t x)
{
    x -= x >> 1 & 0x55555555;
    x = (x & 0x33333333) + (x >> 2 & 0x33333333);
    x = (x + (x >> 4)) & 0x0f0f0f0f;
    return int(x * 0x01010101 >> 24);
}

int __popcountdi2(uint64_t x)
{
    return __popcountsi2(uint32_t(x)) + __popcountsi2(uint32_t(x >> 32));
}

int __paritysi2(uint32_t x)
{
    return __popcountsi2(x) & 1;
}

int __ctzdi2(uint64_t x)
{
    uint32_t low = uint32_t(x);
    return low ? std::countr_zero(low) : 32 + std::countr_zero(uint32_t(x >> 32));
}

int __ffsdi2(uint64_t x)
{
    return x ? __ctzdi2(x) + 1 : 0;
}

/* By 0 to 63. Written in halves: the compiler would call these for a shift of the whole. */
static uint64_t joined(uint32_t high, uint32_t low)
{
    return __builtin_bit_cast(uint64_t, halves{high, low});
}

uint64_t __ashldi3(uint64_t x, int by)
{
    const uint32_t high = uint32_t(x >> 32), low = uint32_t(x);
    if (by >= 32)
        return joined(low << (by - 32), 0);
    return by == 0 ? x : joined(high << by | low >> (32 - by), low << by);
}

uint64_t __lshrdi3(uint64_t x, int by)
{
    const uint32_t high = uint32_t(x >> 32), low = uint32_t(x);
    if (by >= 32)
        return joined(0, high >> (by - 32));
    return by == 0 ? x : joined(high >> by, low >> by | high << (32 - by));
}

int64_t __ashrdi3(int64_t x, int by)
{
    const int32_t high = int32_t(x >> 32);
    const uint32_t low = uint32_t(x);
    if (by >= 32)
        return int64_t(joined(uint32_t(high >> 31), uint32_t(high >> (by - 32))));
    return by == 0 ? x
                   : int64_t(joined(uint32_t(high >> by), low >> by | uint32_t(high) << (32 - by)));
}
}
