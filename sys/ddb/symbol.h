/* Symbols by name and by address, from the kernel's own tables. */
#pragma once

#include "ddb/lex.h"

/* How to look for the symbol of an address. A symbol is known by its value; 0: none. */
enum db_strategy : int {
    DB_STGY_DATA = 0x1,  /* data and functions */
    DB_STGY_PROC = 0x41, /* functions */
    DB_STGY_XTRN = 0x81, /* whatever has a name */
};

extern "C" int db_maxoff; /* farther behind a symbol, an address is a number */

using db_printer = void (*)(const char *, ...);

bool db_value_of_name(const char *name, db_value *); /* also "table:name" */
std::uint32_t db_search_symbol(std::uint32_t address, int strategy, std::uint32_t *offset);
void db_symbol_values(std::uint32_t symbol, const char **name, std::uint32_t *value);
void db_printsym(std::uint32_t address, int strategy, db_printer);
db_command_function db_sifting_cmd;
