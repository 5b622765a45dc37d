/*
 * Expressions, from the loosest operators to the tightest: << >>, + -, * / % #, a sign or *, and
 * what they work on. # rounds its left side up to a multiple of the right one.
 */
#include "arch/mips/cpu/md_records.h"
#include "ddb/access.h"
#include "ddb/lex.h"
#include "ddb/symbol.h"
#include "ddb/variable.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"

/* A symbol's value, or a number whose first digit is a letter. */
static db_value value_of_identifier()
{
    db_value value;

    // The symbols come first, so in radix 16 "add" is 0xadd only if no symbol has that name.
    if (db_value_of_name(db_tok_string, &value))
        return value;
    std::uint32_t number = 0;
    for (const char *c = db_tok_string; *c != '\0'; c++) {
        // Setting bit 0x20 turns a capital letter into a small one: 'A' is 0x41, 'a' is 0x61.
        const int lower = *c | 0x20;
        const int digit = *c >= '0' && *c <= '9'         ? *c - '0'
                          : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10
                                                         : -1;
        if (digit < 0 || db_radix != 16)
            db_error("Symbol not found\n");
        // Unsigned, so more than eight digits wrap round. "deadbeef" becomes 0xdeadbeef, which is
        // negative as a db_value.
        number = number * 16 + digit;
    }
    return db_value(number);
}

/* A line has room for more brackets than the stack, of which others have used a part. */
static bool has_stack()
{
    constexpr std::size_t ENOUGH = 2048;
    const char here = 0;
    // The stack grows down towards l_addr, where the pcb lies. The distance from a local variable
    // to that end, less the pcb, is what is left.
    return &here - static_cast<const char *>(curlwp->l_addr) > std::ptrdiff_t(sizeof(pcb) + ENOUGH);
}

// This is the parser's one recursion: term() comes here for a '(' and db_expression_or() leads
// back down to term(). So the stack is measured before each descent.
static db_value value_in_brackets()
{
    if (!has_stack())
        db_error("Syntax error\n");
    const db_value value = db_expression_or("Syntax error\n");
    // The expression gave back the first token it could not use. It has to be the bracket; "(1 2)"
    // fails here at the 2.
    if (db_read_token() != TK_RPAREN)
        db_error("Syntax error\n");
    return value;
}

static bool term(db_value *value)
{
    const db_token token = db_read_token();

    switch (token) {
    case TK_NUMBER:
        *value = db_tok_number;
        return true;
    case TK_IDENT:
        *value = value_of_identifier();
        return true;
    case TK_DOT:
        *value = db_dot;
        return true;
    // No sign and no operator: sum() has already taken a + that stands between two operands. "1++"
    // is therefore 1 plus db_next.
    case TK_PLUS:
        *value = db_next;
        return true;
    case TK_DITTO:
        *value = db_last_addr;
        return true;
    case TK_DOTDOT:
        *value = db_prev;
        return true;
    case TK_DOLLAR:
        *value = db_get_variable();
        return true;
    case TK_LPAREN:
        *value = value_in_brackets();
        return true;
    default:
        // Given back, because a missing term is not yet an error: the caller may accept the token,
        // or complain in operand().
        db_unread_token(token);
        return false;
    }
}

// For the place behind an operator or a sign, where something must follow.
static db_value operand(bool (*parse)(db_value *))
{
    db_value value;
    if (!parse(&value))
        db_error("Syntax error\n");
    return value;
}

/* Each nesting costs a stack frame, and a line has room for many. */
static bool unary(db_value *value)
{
    // Each sign takes one character, so a line of at most DB_LINE_SIZE characters cannot overflow
    // this.
    std::int8_t signs[DB_LINE_SIZE];
    int count = 0;
    db_token token;

    while ((token = db_read_token()) == TK_MINUS || token == TK_STAR)
        signs[count++] = std::int8_t(token);
    db_unread_token(token);
    if (count == 0)
        return term(value);
    *value = operand(term);
    // The sign nearest to the operand works first: "-*x" reads the word at x and then negates it.
    // Negation is unsigned, so the lowest number wraps to itself instead of overflowing.
    while (count > 0)
        *value = signs[--count] == TK_MINUS
                     ? db_value(-std::uint32_t(*value))
                     : db_get_value(std::uint32_t(*value), sizeof(std::uint32_t), false);
    return true;
}

static db_value divide(db_token token, db_value left, db_value right)
{
    if (right == 0)
        db_error("Divide by 0\n");
    // 80000000/(-1) stays 0x80000000, % leaves 0, and # returns the left side, which is a multiple
    // of 1 already.
    if (right == -1) /* the processor has no answer for the lowest number */
        return token == TK_PCT ? 0 : token == TK_SLASH ? db_value(-std::uint32_t(left)) : left;
    if (token == TK_SLASH)
        return left / right;
    if (token == TK_PCT)
        return left % right;
    // For 5#8 this is 12; 12 / 8 is 1, and the result 8. For -4#8 it is 3, which gives 0.
    const auto above = db_value(std::uint32_t(left) + std::uint32_t(right) - 1);
    return db_value(std::uint32_t(right) * std::uint32_t(above / right));
}

static bool product(db_value *value)
{
    if (!unary(value))
        return false;
    for (;;) {
        const db_token token = db_read_token();
        if (token != TK_STAR && token != TK_SLASH && token != TK_PCT && token != TK_HASH) {
            db_unread_token(token);
            return true;
        }
        // Only a term may follow, so a sign needs brackets here: "2*(-3)" works, "2*-3" is a
        // syntax error. Behind + or - a sign may stand alone, since sum() asks for a product.
        const db_value right = operand(term);
        *value = token == TK_STAR ? db_value(std::uint32_t(*value) * std::uint32_t(right))
                                  : divide(token, *value, right);
    }
}

static bool sum(db_value *value)
{
    if (!product(value))
        return false;
    for (;;) {
        const db_token token = db_read_token();
        if (token != TK_PLUS && token != TK_MINUS) {
            db_unread_token(token);
            return true;
        }
        // Unsigned, so that both directions wrap; a difference is the sum with the two's
        // complement.
        const auto right = std::uint32_t(operand(product));
        *value = db_value(std::uint32_t(*value) + (token == TK_PLUS ? right : -right));
    }
}

bool db_expression(db_value *value)
{
    if (!sum(value))
        return false;
    for (;;) {
        const db_token token = db_read_token();
        if (token != TK_SHIFT_L && token != TK_SHIFT_R) {
            db_unread_token(token);
            return true;
        }
        // A whole sum is the amount, so "1<<2+1" shifts by 3 and gives 8.
        const db_value amount = operand(sum);
        if (amount < 0)
            db_error("Negative shift amount\n");
        // Unsigned, so zeros come in from the left: -1>>1c is 0xffffffff >> 28, or 15. The mask
        // keeps the amount below 32, as C++ requires; 32 shifts by nothing.
        const auto bits = std::uint32_t(*value);
        *value = db_value(token == TK_SHIFT_L ? bits << (amount & 31) : bits >> (amount & 31));
    }
}

db_value db_expression_or(const char *error)
{
    db_value value;
    if (!db_expression(&value))
        db_error(error);
    return value;
}

void db_num_to_strbuf(db_value value, char *buffer, std::size_t size)
{
    const char *format = db_radix == 16 ? "%lx" : db_radix == 8 ? "%lo" : "%lu";
    snprintf(buffer, size, format, value);
}

const char *db_num_to_str(db_value value)
{
    // Each call overwrites the last result, so two of them cannot serve one db_printf().
    static constinit char buffer[25] = {};
    db_num_to_strbuf(value, buffer, sizeof(buffer));
    return buffer;
}

static void format_signed(char *buffer, std::size_t size, long long value, bool alt, int radix)
{
    // A hexadecimal zero takes the plain format even with `alt` and prints as "0".
    const char *format = radix == 16  ? (alt && value != 0 ? "%s%#llx" : "%s%llx")
                         : radix == 8 ? (alt ? "%s%#llo" : "%s%llo")
                                      : "%s%llu";
    // Negated as unsigned below, so even the lowest long long has a magnitude; -16 becomes "-" and
    // 16.
    const auto magnitude = static_cast<unsigned long long>(value);

    snprintf(buffer, size, format, value < 0 ? "-" : "", value < 0 ? -magnitude : magnitude);
}

void db_format_radix(char *buffer, std::size_t size, long long value, bool alt)
{
    format_signed(buffer, size, value, alt, db_radix);
}

void db_format_hex(char *buffer, std::size_t size, long long value, bool alt)
{
    format_signed(buffer, size, value, alt, 16);
}
