/*
 * Turns names into addresses and addresses into names by asking the kernel's symbol tables. Going
 * from an address, the nearest symbol is looked up first, then its name and table, and an address
 * too far behind its symbol is left as a number. In between, a symbol is carried about as its
 * plain address, with 0 for none.
 */
#include "ddb/symbol.h"
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/ksyms/ksyms.h"
#include "kern/sync/pserialize.h"
#include "lib/libkern/string.h"

// One mebibyte. An address 0xfffff behind a symbol is still told by its name, one 0x100000 behind
// it as a number.
constinit int db_maxoff = 0x100000;

/* MODULE:NAME. Two colons are the name's own. */
static char *split_name(char *text, const char **module)
{
    // Only the first colon is looked at: "m:f" gives module m and name f, "a::b" stays whole with
    // a null module, and "m:a::b" gives m and a::b. The colon is overwritten, so the text must be
    // writable, and both results point into it.
    char *colon = strchr(text, ':');

    *module = nullptr;
    if (!colon || colon[1] == ':')
        return text;
    *colon = '\0';
    *module = text;
    return colon + 1;
}

bool db_value_of_name(const char *text, db_value *value)
{
    char whole[DB_LINE_SIZE];
    const char *module;
    unsigned long found;

    // A copy, because split_name writes into the text.
    strlcpy(whole, text, sizeof(whole));
    const char *name = split_name(whole, &module);
    // Global symbols come first, so that a local one of the same name does not hide them. If both
    // searches fail, the value is left as it was.
    if (ksyms_getval_unlocked(module, name, nullptr, &found, KSYMS_GLOBAL) != 0 &&
        ksyms_getval_unlocked(module, name, nullptr, &found, KSYMS_ANYTYPE) != 0)
        return false;
    *value = db_value(found);
    return true;
}

/* By its address; null: there is none. */
static const char *name_of_symbol(std::uint32_t address, const char **table)
{
    const char *name;
    // KSYMS_EXACT accepts the start of a symbol and not an address inside it, so callers look for
    // the nearest symbol first.
    if (address == 0 || ksyms_getname(table, &name, address, int{KSYMS_ANYTYPE} | KSYMS_EXACT) != 0)
        return nullptr;
    return name;
}

std::uint32_t db_search_symbol(std::uint32_t address, int strategy, std::uint32_t *offset)
{
    const std::uint32_t symbol = ksyms_getstart(address, strategy | KSYMS_NEAREST);

    *offset = symbol ? address - symbol : 0;
    return symbol;
}

void db_symbol_values(std::uint32_t symbol, const char **name, std::uint32_t *value)
{
    *name = name_of_symbol(symbol, nullptr);
    // The value is written only when there is a name; a caller who does not need it passes null.
    if (*name && value)
        *value = symbol;
}

/* A name and how far behind it the address is; false: only a number tells it. */
static bool describe_address(std::uint32_t address, int strategy, const char **table,
                             const char **name, std::uint32_t *offset)
{
    const std::uint32_t symbol = db_search_symbol(address, strategy, offset);

    if (symbol == 0 || *offset >= std::uint32_t(db_maxoff))
        return false;
    *name = name_of_symbol(symbol, table);
    return *name;
}

void db_printsym(std::uint32_t address, int strategy, db_printer print)
{
    const char *table, *name;
    std::uint32_t offset;
    char text[24];

    if (!describe_address(address, strategy, &table, &name, &offset)) {
        print("%s", db_num_to_str(db_value(address)));
        return;
    }
    print("%s:%s", table, name);
    if (offset != 0) {
        db_format_radix(text, sizeof(text), offset, true);
        print("+%s", text);
    }
}

void db_symstr(char *buffer, std::size_t size, std::uintptr_t address, int strategy)
{
    const char *table, *name;
    std::uint32_t offset;
    // Held until the return, so that it covers the copying of the names as well as the search.
    pserialize_read_guard guard;

    if (!describe_address(address, strategy, &table, &name, &offset)) {
        db_num_to_strbuf(db_value(address), buffer, size);
        return;
    }
    const std::size_t length = snprintf(buffer, size, "%s:%s", table, name);
    // snprintf returns the length the text would have had. For a name that was cut it is at least
    // size, and the test then keeps the offset from being written beyond the buffer.
    if (offset != 0 && length + 1 < size) {
        buffer[length] = '+';
        db_format_radix(buffer + length + 1, size - length - 1, offset, true);
    }
}

void db_sifting_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    db_token token = db_read_token();
    int mode = 0;

    if (token == TK_SLASH) {
        if (db_read_token() != TK_IDENT || strcmp(db_tok_string, "F") != 0)
            return db_reject("Bad modifier\n");
        mode = 'F';
        token = db_read_token();
    }
    if (token != TK_IDENT)
        return db_reject("Bad argument (non-string)\n");

    const char *module;
    // Splits the token where it stands, so module and text point into db_tok_string and last until
    // the next token is read.
    const char *text = split_name(db_tok_string, &module);
    if (ksyms_sift(module, text, mode) == ENODEV)
        db_error("invalid symbol table name");
    db_skip_to_eol(); /* which puts further words in the place of this one */
    db_printf("\n");
}
