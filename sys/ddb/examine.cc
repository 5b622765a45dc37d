/* The commands that look at memory, search it and change it. */
#include "arch/mips/ddb/machine.h"
#include "ddb/access.h"
#include "ddb/output.h"
#include "ddb/symbol.h"
#include "lib/libkern/string.h"

static constinit char db_examine_format[DB_LINE_SIZE] = "x";
static constinit char db_print_format = 'x';

static void print_character(int c)
{
    if (c >= ' ' && c <= '~')
        db_printf("%c", c);
    else
        db_printf("\\%03o", c & 0xff);
}

/* What the letters before have chosen. */
struct examine_state {
    std::uint32_t address;
    int size = 4;
    int width = 12;
    int count; /* repetitions that are left, this one included */
};

static void print_signed(examine_state *at, void (*format)(char *, std::size_t, long long, bool))
{
    char text[25];
    format(text, sizeof(text), db_get_qvalue(at->address, at->size, true), false);
    db_printf("%-*s", at->width, text);
}

static void print_unsigned(examine_state *at, const char *format)
{
    db_printf(format, at->width, db_get_qvalue(at->address, at->size, false));
}

static void print_string(examine_state *at)
{
    while (int c = db_get_value(at->address++, 1, false))
        print_character(c);
}

static void print_pointer(examine_state *at)
{
    const auto value = std::uint32_t(db_get_value(at->address, 4, false));

    db_printf("= 0x%lx ", static_cast<unsigned long>(value));
    db_printsym(value, DB_STGY_XTRN, db_printf);
    db_printf("\n");
    at->address += 4;
    at->size = 4;
}

/* A line of up to 16 bytes, in groups of the size; each but the first uses up a repetition. */
static void print_dump(examine_state *at)
{
    const std::uint32_t start = at->address;
    int bytes = 0;

    for (;;) {
        for (int i = 0; i < at->size; i++, bytes++)
            db_printf("%02llx", db_get_qvalue(at->address++, 1, false));
        db_printf(" ");
        if (bytes >= 16 || at->count == 1)
            break;
        at->count--;
    }
    for (int i = 4; i >= bytes / 4; i--)
        db_printf("\t");
    for (int i = 0; i < bytes; i++) {
        const int c = db_get_value(start + i, 1, false);
        db_printf("%c", c >= ' ' && c <= '~' ? c : '.');
    }
    db_printf("\n");
}

/* True: a number was shown, and the address goes on behind it. */
static bool examine_number(examine_state *at, char letter)
{
    switch (letter) {
    case 'x':
        print_unsigned(at, "%-*llx");
        return true;
    case 'z':
        print_signed(at, db_format_hex);
        return true;
    case 'r':
        print_signed(at, db_format_radix);
        return true;
    case 'd':
        db_printf("%-*lld", at->width, db_get_qvalue(at->address, at->size, true));
        return true;
    case 'u':
        print_unsigned(at, "%-*llu");
        return true;
    case 'o':
        print_unsigned(at, "%-*llo");
        return true;
    default:
        return false;
    }
}

static void examine_letter(examine_state *at, char letter)
{
    switch (letter) {
    case 'b':
        at->size = 1;
        at->width = 4;
        break;
    case 'h':
        at->size = 2;
        at->width = 8;
        break;
    case 'l':
        at->size = 4;
        at->width = 12;
        break;
    case 'L':
    case 'q':
        at->size = 8;
        at->width = 24;
        break;
    case 'a':
        db_printf("= 0x%lx\n", static_cast<unsigned long>(at->address));
        break;
    case 'c':
        print_character(db_get_value(at->address++, 1, false));
        break;
    case 's':
        print_string(at);
        break;
    case 'p':
        print_pointer(at);
        break;
    case 'i':
    case 'I':
        at->address = db_disasm(at->address, letter == 'I');
        break;
    case 'm':
        print_dump(at);
        break;
    default:
        if (examine_number(at, letter))
            at->address += at->size;
    }
}

void db_examine_cmd(std::uint32_t address, bool, std::uint32_t count, const char *modifier)
{
    if (modifier[0] != '\0')
        strlcpy(db_examine_format, modifier, sizeof(db_examine_format));

    examine_state at = {.address = address, .count = count == UINT32_MAX ? 1 : int(count)};
    for (; at.count > 0; at.count--) {
        at.size = 4;
        at.width = 12;
        for (const char *letter = db_examine_format; *letter != '\0'; letter++) {
            if (db_print_position() == 0) {
                db_prev = db_value(at.address);
                db_printsym(at.address, DB_STGY_XTRN, db_printf);
                db_printf(":\t");
            }
            examine_letter(&at, *letter);
            if (db_print_position() != 0)
                db_end_line();
        }
    }
    db_next = db_value(at.address);
}

void db_print_cmd(std::uint32_t address, bool, std::uint32_t, const char *modifier)
{
    const auto value = db_value(address);
    char text[25];

    if (modifier[0] != '\0')
        db_print_format = modifier[0];
    switch (db_print_format) {
    case 'a':
        db_printsym(address, DB_STGY_XTRN, db_printf);
        break;
    case 'c':
        print_character(value);
        break;
    case 'd':
        db_printf("%11ld", value);
        break;
    case 'o':
        db_printf("%15lo", value);
        break;
    case 'r':
        db_format_radix(text, sizeof(text), value, false);
        db_printf("%11s", text);
        break;
    case 'u':
        db_printf("%11lu", value);
        break;
    case 'x':
        db_printf("%16lx", value);
        break;
    case 'z':
        db_format_hex(text, sizeof(text), value, false);
        db_printf("%8s", text);
        break;
    }
    db_printf("\n");
}

/* search[/b|/h|/l] address value [mask] [,count] */
void db_search_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    db_token token = db_read_token();
    int size = 4;

    if (token == TK_SLASH) {
        const bool word = db_read_token() == TK_IDENT && db_tok_string[1] == '\0';
        size = !word                     ? 0
               : db_tok_string[0] == 'b' ? 1
               : db_tok_string[0] == 'h' ? 2
               : db_tok_string[0] == 'l' ? 4
                                         : 0;
        if (size == 0)
            return db_reject("Bad modifier\n");
    } else {
        db_unread_token(token);
    }

    db_value address, value, mask = -1, count = -1;
    if (!db_expression(&address))
        return db_reject("Address missing\n");
    if (!db_expression(&value))
        return db_reject("Value missing\n");
    if (!db_expression(&mask))
        mask = -1;
    token = db_read_token();
    if (token == TK_COMMA) {
        if (!db_expression(&count))
            return db_reject("Count missing\n");
    } else {
        db_unread_token(token);
    }
    db_skip_to_eol();

    for (auto left = std::uint32_t(count); left > 0; left--) {
        db_prev = address;
        if ((db_get_value(std::uint32_t(address), size, false) & mask) == value)
            break;
        address += size;
    }
    db_next = address;
}

static int size_of_writes(char modifier)
{
    switch (modifier | 0x20) {
    case 'b':
        return 1;
    case 'h':
        return 2;
    case 'l':
        return 4;
    case 'q':
        db_error("q not supported\n");
    default:
        if (modifier != '\0')
            db_error("Unknown size\n");
        return 4;
    }
}

/* write[/b|/h|/l] address expression... Only with a small letter it looks at what is there. */
void db_write_cmd(std::uint32_t address, bool, std::uint32_t, const char *modifier)
{
    const int size = size_of_writes(modifier[0]);
    const bool look = modifier[0] >= 'a';
    bool written = false;
    db_value value;

    while (db_expression(&value)) {
        db_printsym(address, DB_STGY_XTRN, db_printf);
        if (look) {
            db_printf("\t\t%s = ", db_num_to_str(db_get_value(address, size, false)));
            db_printf("%s\n", db_num_to_str(value));
        } else {
            db_printf("\t\t= %s\n", db_num_to_str(value));
        }
        db_put_value(address, size, value);
        db_prev = db_value(address);
        address += size;
        written = true;
    }
    if (!written)
        db_error("Nothing written.\n");
    db_next = db_value(address);
    db_skip_to_eol();
}
