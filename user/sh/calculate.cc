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
    explicit calculation(const char *text) : at_(text) {}

    /* As far as operations bind more strongly than `strength`. */
    long long value(int strength);
    bool ended()
    {
        skip_blanks();
        return *at_ == '\0';
    }

private:
    void skip_blanks()
    {
        while (*at_ == ' ' || *at_ == '\t' || *at_ == '\n')
            at_++;
    }
    long long operand();
    long long apply(const operation &, long long a, long long b);

    const char *at_;
};

long long calculation::operand()
{
    skip_blanks();
    if (*at_ == '-' || *at_ == '+' || *at_ == '!') {
        const char sign = *at_++;
        const long long of = operand();
        return sign == '-' ? 0ULL - of : sign == '+' ? of : !of;
    }
    if (*at_ == '(') {
        at_++;
        const long long inner = value(0);
        skip_blanks();
        if (*at_ == ')')
            at_++;
        return inner;
    }
    if (const std::size_t length = name_length(at_)) {
        growing<char> name;
        for (std::size_t i = 0; i < length; i++)
            name.add(*at_++);
        const char *found = get_variable(name.terminated());
        return found ? strtoll(found, nullptr, 0) : 0;
    }
    char *end;
    const long long number = strtoll(at_, &end, 0);
    at_ = end;
    return number;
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
        warnx("division by zero");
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
        skip_blanks();
        const operation *found = nullptr;
        for (const operation &op : operations)
            if (!found && strncmp(at_, op.sign, strlen(op.sign)) == 0)
                found = &op;
        if (!found || found->strength <= strength)
            return left;
        at_ += strlen(found->sign);
        left = apply(*found, left, value(found->strength));
    }
}

} // namespace

long long calculate(const char *text)
{
    calculation all(text);
    const long long result = all.value(0);
    if (!all.ended())
        warnx("%s: not a calculation", text);
    return result;
}
