/* $((...)): whole numbers. */
#include "shell.h"
#include <err.h>
#include <stdlib.h>

namespace
{

using number = long long;
using bits = unsigned long long; /* which may overflow */

struct operation {
    const char *sign;
    int strength;
    number (*apply)(number, number);
};

/* Longer signs stand before those that they begin with. */
constexpr operation operations[] = {
    {"||", 1, [](number a, number b) { return number(a || b); }},
    {"&&", 2, [](number a, number b) { return number(a && b); }},
    {"==", 6, [](number a, number b) { return number(a == b); }},
    {"!=", 6, [](number a, number b) { return number(a != b); }},
    {"<<", 8, [](number a, number b) { return number(bits(a) << (b & 63)); }},
    {">>", 8, [](number a, number b) { return a >> (b & 63); }},
    {"<=", 7, [](number a, number b) { return number(a <= b); }},
    {">=", 7, [](number a, number b) { return number(a >= b); }},
    {"<", 7, [](number a, number b) { return number(a < b); }},
    {">", 7, [](number a, number b) { return number(a > b); }},
    {"|", 3, [](number a, number b) { return a | b; }},
    {"^", 4, [](number a, number b) { return a ^ b; }},
    {"&", 5, [](number a, number b) { return a & b; }},
    {"+", 9, [](number a, number b) { return number(bits(a) + bits(b)); }},
    {"-", 9, [](number a, number b) { return number(bits(a) - bits(b)); }},
    {"*", 10, [](number a, number b) { return number(bits(a) * bits(b)); }},
    {"/", 10, [](number a, number b) { return b == -1 ? number(-bits(a)) : a / b; }},
    {"%", 10, [](number a, number b) { return b == -1 ? 0 : a % b; }},
};

const operation *find_operation(const char *text)
{
    for (const operation &op : operations)
        if (*op.sign == *text && strncmp(text, op.sign, strlen(op.sign)) == 0)
            return &op;
    return nullptr;
}

class calculation
{
public:
    explicit calculation(const char *text) : text_(text), at_(text) {}

    bool result(number *to)
    {
        *to = value(0);
        if (*at_ != '\0')
            fail("not a calculation");
        return !failed_;
    }

private:
    /* As far as operations bind more strongly than `strength`. */
    number value(int strength);
    number operand();
    number read(const char *text, const char **end);

    void skip_blanks()
    {
        while (is_blank(*at_))
            at_++;
    }
    void fail(const char *why)
    {
        if (!failed_)
            warnx("%s: %s", text_, why);
        failed_ = true;
    }

    const char *const text_, *at_;
    bool counts_ = true; /* not behind `0 &&` or `1 ||` */
    bool failed_ = false;
};

number calculation::read(const char *text, const char **end)
{
    char *behind;
    const number found = strtoll(text, &behind, 0);
    if (behind == text)
        fail("not a calculation");
    *end = behind;
    return found;
}

number calculation::operand()
{
    number found;

    skip_blanks();
    if (*at_ && strchr("+-!~", *at_)) {
        const char sign = *at_++;
        const number of = operand();
        return sign == '-' ? number(-bits(of)) : sign == '+' ? of : sign == '!' ? !of : ~of;
    }
    if (*at_ == '(') {
        at_++;
        found = value(0);
        if (*at_ == ')')
            at_++;
        else
            fail("a bracket that never ends");
    } else if (const std::size_t length = name_length(at_)) {
        const char *value = get_variable(scratch_text(at_, length)), *end = "";
        at_ += length;
        while (value && is_blank(*value))
            value++;
        found = value && *value ? read(value, &end) : 0;
        while (is_blank(*end))
            end++;
        if (*end)
            fail("a variable that is no number");
    } else {
        found = read(at_, &at_);
    }
    skip_blanks();
    return found;
}

number calculation::value(int strength)
{
    number left = operand();

    for (;;) {
        const operation *const found = find_operation(at_);
        if (failed_ || !found || found->strength <= strength)
            return left;
        at_ += strlen(found->sign);

        const bool counted = counts_;
        if (found->strength <= 2)
            counts_ = counts_ && !left == (found->sign[0] == '|');
        number right = value(found->strength);
        if (right == 0 && (found->sign[0] == '/' || found->sign[0] == '%')) {
            if (counts_)
                fail("division by zero");
            right = 1;
        }
        left = found->apply(left, right);
        counts_ = counted;
    }
}

} // namespace

bool calculate(const char *text, long long *result)
{
    return calculation(text).result(result);
}
