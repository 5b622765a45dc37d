/*
 * The line that was typed, as words and expressions. All numbers are as wide as an address.
 *
 * An error leaves the command through db_error(): no guard's end runs then.
 */
#pragma once

#include "kern/base/debugger.h"

using db_value = long;

static_assert(sizeof(db_value) == 4);

enum db_token : int {
    TK_EOF = -1, /* after a character that means nothing */
    TK_NONE = 0,
    TK_EOL = 1,
    TK_NUMBER = 2,
    TK_IDENT = 3,
    TK_PLUS = 4,
    TK_MINUS = 5,
    TK_DOT = 6,
    TK_STAR = 7,
    TK_SLASH = 8,
    TK_EQ = 9,
    TK_LPAREN = 10,
    TK_RPAREN = 11,
    TK_PCT = 12,
    TK_HASH = 13,
    TK_COMMA = 14,
    TK_DITTO = 15,
    TK_DOLLAR = 16,
    TK_EXCL = 17,
    TK_SHIFT_L = 18,
    TK_SHIFT_R = 19,
    TK_DOTDOT = 20,
};

inline constexpr int DB_LINE_SIZE = 120;

extern char db_line[DB_LINE_SIZE];
extern db_value db_tok_number;
extern char db_tok_string[DB_LINE_SIZE];

/* Addresses that commands and expressions refer to. */
extern db_value db_dot;       /* the current one */
extern db_value db_prev;      /* shown last */
extern db_value db_next;      /* behind that */
extern db_value db_last_addr; /* given last */

extern "C" int db_radix; /* 8, 10, or 16 */

db_token db_read_token();
void db_unread_token(db_token);
void db_flush_lex(); /* forget the rest of the line */
void db_skip_to_eol();
void db_expect_eol();                /* "?" */
void db_reject(const char *message); /* say what is wrong, and forget the line */
void db_set_line(const char *start, const char *end);
void db_get_line(const char **start, const char **end);

bool db_expression(db_value *); /* false: none begins here */
db_value db_expression_or(const char *error);

/* In the current radix. The first returns a buffer of its own. */
const char *db_num_to_str(db_value);
void db_num_to_strbuf(db_value, char *buffer, std::size_t size);

/* With a sign; with `alt`, also with what tells the radix. */
void db_format_radix(char *buffer, std::size_t size, long long, bool alt);
void db_format_hex(char *buffer, std::size_t size, long long, bool alt);
