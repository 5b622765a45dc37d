/* Symbols by name and by address, from the kernel's own tables. */
#pragma once

#include "ddb/lex.h"

extern "C" int db_maxoff; /* farther behind a symbol, an address is a number */

using db_printer = void (*)(const char *, ...);

bool db_value_of_name(const char *name, db_value *); /* also "table:name" */
/* A symbol is known by its value; 0: none. */
std::uint32_t db_search_symbol(std::uint32_t address, int strategy, std::uint32_t *offset);
void db_symbol_values(std::uint32_t symbol, const char **name, std::uint32_t *value);
void db_printsym(std::uint32_t address, int strategy, db_printer);
db_command_function db_sifting_cmd;
