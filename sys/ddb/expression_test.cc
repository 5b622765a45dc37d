/*
 * Checks the expression parser and the number formatting against fixed results. value_of() points
 * the lexer at a text and evaluates it, and returns 0x7e57 where no expression begins, as for ",".
 * The expected values hold only while db_radix is 16.
 */
#include "ddb/lex.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static db_value value_of(const char *line)
{
    db_value value = 0x7e57;
    db_set_line(line, line + strlen(line));
    return db_expression(&value) ? value : 0x7e57;
}

KTEST(debugger_expressions)
{
    static constexpr struct {
        const char *line;
        db_value value;
    } cases[] = {
        {"10", 16},
        {"0t10", 10},
        {"0o17", 15},
        {"0x1F", 31},
        {"deadbeef", -0x21524111},
        {"1+2*3", 7},
        {"-4#8", 0},
        {"5#8", 8},
        {"7%4", 3},
        {"2*(1+3)", 8},
        {"1<<2+1", 8},
        {"-1>>1c", 15},
        {"--3", 3},
        {"80000000/(-1)", db_value(0x80000000)},
        {",", 0x7e57},
    };
    for (const auto &c : cases)
        KCHECK_EQ(std::uint32_t(value_of(c.line)), std::uint32_t(c.value));
    // The comma of the last case was given back and would otherwise be the next token that is
    // read.
    db_flush_lex();
}

KTEST(debugger_numbers)
{
    char text[25];
    db_format_radix(text, sizeof(text), -16, true);
    KCHECK(strcmp(text, "-0x10") == 0);
    db_format_radix(text, sizeof(text), 0, true);
    KCHECK(strcmp(text, "0") == 0);
    KCHECK(strcmp(db_num_to_str(-1), "ffffffff") == 0);
}
