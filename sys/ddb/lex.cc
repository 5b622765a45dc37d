/*
 * Cuts the current line into tokens for the commands and the expression parser. One character and
 * one token can be given back, and they are served before more of the line is read. The value of a
 * number or the text of a name is left in a global, which the next one overwrites. db_set_line()
 * chooses the text; without one, or after a flush, reading yields TK_EOL again and again.
 */
#include "ddb/lex.h"
#include "ddb/output.h"

char db_line[DB_LINE_SIZE] = {};
constinit db_value db_tok_number = 0;
constinit db_value db_dot = 0;
constinit db_value db_prev = 0;
constinit db_value db_next = 0;
constinit db_value db_last_addr = 0;
constinit char db_tok_string[DB_LINE_SIZE] = {};
constinit int db_radix = 16;

static constinit const char *db_lp = db_line;
static constinit const char *db_endlp = db_line;
// A NUL cannot be given back, but it would be skipped like a blank anyway.
static constinit int db_look_char = 0; /* given back; 0: none */
static constinit db_token db_look_token = TK_NONE;

static constexpr int LINE_END = -1;

static int next_character()
{
    if (db_look_char != 0) {
        const int c = db_look_char;
        db_look_char = 0;
        return c;
    }
    // As unsigned, a character 0xff is 255 and does not look like LINE_END.
    return db_lp >= db_endlp ? LINE_END : static_cast<unsigned char>(*db_lp++);
}

void db_flush_lex()
{
    db_look_char = 0;
    db_look_token = TK_NONE;
    db_lp = db_endlp = db_line;
}

void db_set_line(const char *start, const char *end)
{
    db_flush_lex();
    db_lp = start;
    db_endlp = end;
}

void db_get_line(const char **start, const char **end)
{
    *start = db_lp;
    *end = db_endlp;
}

static bool is_digit(int c)
{
    return c >= '0' && c <= '9';
}

static bool is_letter(int c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

/* -1: not in this radix. */
static int value_of_digit(int c, int radix)
{
    const int lower = c | 0x20;
    // What is no digit gets the radix itself as its value and fails the test below, just as an 8
    // does in radix 8.
    const int value = is_digit(c)                                   ? c - '0'
                      : radix == 16 && lower >= 'a' && lower <= 'f' ? lower - 'a' + 10
                                                                    : radix;
    return value < radix ? value : -1;
}

static int radix_of_letter(int c)
{
    switch (c | 0x20) {
    case 'o':
        return 8;
    case 't':
        return 10;
    case 'x':
        return 16;
    default:
        return 0;
    }
}

static db_token read_number(int c)
{
    int radix = db_radix == 8 || db_radix == 16 ? db_radix : 10;
    std::uint32_t number = 0;

    if (c == '0') {
        c = next_character();
        // A letter behind a leading 0 overrides db_radix: "0t10" is ten, "0o17" fifteen. Without
        // one, the character just read goes on to the loop, so a lone 0 stays 0.
        if (const int given = c == LINE_END ? 0 : radix_of_letter(c)) {
            radix = given;
            c = next_character();
        }
    }
    // Digits that do not fit in 32 bits push the highest ones out without an error.
    for (int digit; (digit = value_of_digit(c, radix)) >= 0; c = next_character())
        number = number * radix + digit;
    // Otherwise "0t1f" would fall apart into the number 1 and the name f.
    if (is_digit(c) || is_letter(c))
        db_error("Bad character in number\n");
    db_look_char = c;
    db_tok_number = db_value(number);
    return TK_NUMBER;
}

static db_token read_identifier(int c)
{
    int length = 0;

    for (; is_letter(c) || is_digit(c) || c == ':' || c == '\\'; c = next_character()) {
        // The character behind a backslash is taken as it is, even one that would end the name:
        // "a\-b" is the name "a-b".
        if (c == '\\') {
            c = next_character();
            if (c == LINE_END || c == '\n')
                db_error("Bad escape\n");
        }
        // Leaves room for the NUL.
        if (length == DB_LINE_SIZE - 1)
            db_error("String too long\n");
        db_tok_string[length++] = c;
    }
    db_tok_string[length] = '\0';
    db_look_char = c;
    return TK_IDENT;
}

/* One of the two tokens that begin with the character, by whether it comes twice. */
static db_token read_pair(int c, db_token once, db_token twice)
{
    const int second = next_character();
    if (second == c)
        return twice;
    db_look_char = second;
    return once;
}

static db_token read_operator(int c)
{
    static constexpr struct {
        char character;
        db_token token;
    } operators[] = {
        {'!', TK_EXCL},   {'"', TK_DITTO},  {'#', TK_HASH}, {'$', TK_DOLLAR}, {'%', TK_PCT},
        {'(', TK_LPAREN}, {')', TK_RPAREN}, {'*', TK_STAR}, {'+', TK_PLUS},   {',', TK_COMMA},
        {'-', TK_MINUS},  {'/', TK_SLASH},  {'=', TK_EQ},
    };

    for (const auto &o : operators)
        if (o.character == c)
            return o.token;
    switch (c) {
    case '.':
        return read_pair(c, TK_DOT, TK_DOTDOT);
    case '<':
        // A single '<' or '>' means nothing, so it is handled as a bad character.
        return read_pair(c, TK_EOF, TK_SHIFT_L);
    case '>':
        return read_pair(c, TK_EOF, TK_SHIFT_R);
    default:
        return TK_EOF;
    }
}

static db_token read_next()
{
    int c = next_character();

    while (c != LINE_END && c != '\n' && (c <= ' ' || c > '~'))
        c = next_character();
    if (c == LINE_END || c == '\n') {
        // Given back, so that later calls find the end again, even if text follows the newline.
        db_look_char = LINE_END;
        return TK_EOL;
    }
    if (is_digit(c))
        return read_number(c);
    if (is_letter(c) || c == '\\')
        return read_identifier(c);
    const db_token token = read_operator(c);
    if (token == TK_EOF) {
        db_printf("Bad character\n");
        // The caller gets TK_EOF once; after that the line is at its end.
        db_flush_lex();
    }
    return token;
}

db_token db_read_token()
{
    // Only one token is kept: a second db_unread_token() before the next read replaces the first.
    const db_token token = db_look_token;
    db_look_token = TK_NONE;
    return token != TK_NONE ? token : read_next();
}

void db_unread_token(db_token token)
{
    db_look_token = token;
}

void db_skip_to_eol()
{
    // Comes to an end even after a bad character, since that empties the line.
    while (db_read_token() != TK_EOL) {
    }
}

// Unlike db_error(), this returns, and the caller has to stop by itself.
void db_reject(const char *message)
{
    db_printf("%s", message);
    db_flush_lex();
}

void db_expect_eol()
{
    if (db_read_token() != TK_EOL)
        db_error("?\n");
}
