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
    {"||", 1}, {"&&", 2}, {"==", 3}, {"!=", 3}, {"<=", 4}, {">=", 4}, {"<", 4},
    {">", 4},  {"+", 5},  {"-", 5},  {"*", 6},  {"/", 6},  {"%", 6},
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
    long long variable();
    long long number(const char *text, const char **end);
    long long apply(const operation &, long long a, long long b);

    static bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n'; }
    static bool begins_operand(const char *text)
    {
        return (*text >= '0' && *text <= '9') || *text == '(' || name_length(text) != 0;
    }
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

long long calculation::variable()
{
    growing<char> name;
    for (std::size_t length = name_length(at_); length != 0; length--)
        name.add(*at_++);

    const char *const value = get_variable(name.terminated());
    if (!value || *value == '\0')
        return 0;
    const char *behind;
    const long long found = number(value, &behind);
    while (is_blank(*behind))
        behind++;
    if (*behind != '\0')
        fail("a variable that is no number");
    return found;
}

long long calculation::operand()
{
    skip_blanks();
    if (*at_ == '-' || *at_ == '+' || *at_ == '!') {
        const char sign = *at_++;
        if (sign != '!' && *at_ == sign && name_length(at_ + 1) != 0)
            fail("variables do not change here");
        const long long of = operand();
        return sign == '-' ? 0ULL - of : sign == '+' ? of : !of;
    }
    if (*at_ == '(') {
        at_++;
        const long long inner = value(0);
        if (*at_ == ')')
            at_++;
        else
            fail("a bracket that never ends");
        skip_blanks();
        return inner;
    }
    if (name_length(at_) == 0) {
        const long long found = number(at_, &at_);
        skip_blanks();
        return found;
    }
    const long long found = variable();
    const char sign = *at_;
    if ((sign == '+' || sign == '-') && at_[1] == sign && !begins_operand(at_ + 2))
        fail("variables do not change here");
    skip_blanks();
    return found;
}

/* In unsigned numbers, which may overflow. */
long long calculation::apply(const operation &op, long long a, long long b)
{
    const auto left = static_cast<unsigned long long>(a),
               right = static_cast<unsigned long long>(b);

    switch (op.sign[0]) {
    case '|':
        return a || b;
    case '&':
        return a && b;
    case '=':
        return a == b;
    case '!':
        return a != b;
    case '<':
        return op.sign[1] ? a <= b : a < b;
    case '>':
        return op.sign[1] ? a >= b : a > b;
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
        if (found->sign[0] == '&' || found->sign[0] == '|')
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
