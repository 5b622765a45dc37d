/* $((...)): whole numbers. */
#include "shell.h"
#include <err.h>
#include <stdlib.h>

namespace
{

struct operation {
    const char *sign;
    int strength;
};

/* Longer signs stand before those that they begin with. */
constexpr operation operations[] = {
    {"||", 1}, {"&&", 2}, {"==", 6}, {"!=", 6}, {"<<", 8}, {">>", 8},
    {"<=", 7}, {">=", 7}, {"<", 7},  {">", 7},  {"|", 3},  {"^", 4},
    {"&", 5},  {"+", 9},  {"-", 9},  {"*", 10}, {"/", 10}, {"%", 10},
};

class calculation
{
public:
    explicit calculation(const char *text) : text_(text), at_(text) {}

    bool result(long long *to)
    {
        *to = value(0);
        if (*at_ != '\0')
            fail("not a calculation");
        return !failed_;
    }

private:
    /* As far as operations bind more strongly than `strength`. */
    long long value(int strength);
    long long operand();
    long long number(const char *text, const char **end);
    long long apply(const operation &, long long a, long long b);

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

long long calculation::number(const char *text, const char **end)
{
    char *behind;
    const long long found = strtoll(text, &behind, 0);
    if (behind == text)
        fail("not a calculation");
    *end = behind;
    return found;
}

long long calculation::operand()
{
    long long found;

    skip_blanks();
    if (*at_ && strchr("+-!~", *at_)) {
        const char sign = *at_++;
        const long long of = operand();
        return sign == '-' ? 0ULL - of : sign == '+' ? of : sign == '!' ? !of : ~of;
    }
    if (*at_ == '(') {
        at_++;
        found = value(0);
        if (*at_ == ')')
            at_++;
        else
            fail("a bracket that never ends");
    } else if (const std::size_t length = name_length(at_)) {
        const char *const value = get_variable(scratch_text(at_, length)), *end = "";
        at_ += length;
        found = value && *value ? number(value, &end) : 0;
        if (*end)
            fail("a variable that is no number");
    } else {
        found = number(at_, &at_);
    }
    skip_blanks();
    return found;
}

/* In unsigned numbers, which may overflow. */
long long calculation::apply(const operation &op, long long a, long long b)
{
    const auto left = static_cast<unsigned long long>(a),
               right = static_cast<unsigned long long>(b);
    const bool two = op.sign[1];

    switch (op.sign[0]) {
    case '|':
        return two ? a || b : a | b;
    case '&':
        return two ? a && b : a & b;
    case '^':
        return a ^ b;
    case '=':
        return a == b;
    case '!':
        return a != b;
    case '<':
        return !two ? a < b : op.sign[1] == '=' ? a <= b : left << (b & 63);
    case '>':
        return !two ? a > b : op.sign[1] == '=' ? a >= b : a >> (b & 63);
    case '+':
        return left + right;
    case '-':
        return left - right;
    case '*':
        return left * right;
    }
    if (b == 0) {
        if (counts_)
            fail("division by zero");
        return 0;
    }
    if (b == -1)
        return op.sign[0] == '/' ? 0ULL - left : 0;
    return op.sign[0] == '/' ? a / b : a % b;
}

long long calculation::value(int strength)
{
    long long left = operand();

    for (;;) {
        const operation *found = nullptr;
        for (const operation &op : operations)
            if (!found && strncmp(at_, op.sign, strlen(op.sign)) == 0)
                found = &op;
        if (failed_ || !found || found->strength <= strength)
            return left;
        at_ += strlen(found->sign);

        const bool counted = counts_;
        if (found->strength <= 2)
            counts_ = counts_ && !left == (found->sign[0] == '|');
        const long long right = value(found->strength);
        left = apply(*found, left, right);
        counts_ = counted;
    }
}

} // namespace

bool calculate(const char *text, long long *result)
{
    return calculation(text).result(result);
}
