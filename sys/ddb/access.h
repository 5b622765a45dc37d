/* The memory that the debugger looks at, and what it makes of it. */
#pragma once

#include "ddb/lex.h"
#include "kern/base/annotations.h"
#include <type_traits>

/* Up to 4 bytes, and up to 8, the most significant first. */
db_value db_get_value(std::uint32_t address, int size, bool is_signed);
long long db_get_qvalue(std::uint32_t address, int size, bool is_signed);
void db_put_value(std::uint32_t address, int size, db_value);

/* The word that a symbol names. */
std::uint32_t db_read_ptr(const char *name);
int db_read_int(const char *name);

/* A record or field that may be anywhere, by the way that says so when it is nowhere. */
template <class T>
std::remove_cv_t<T> db_read(const volatile T *at)
{
    std::remove_cv_t<T> value;
    db_read_bytes(reinterpret_cast<std::uintptr_t>(at), sizeof(T),
                  reinterpret_cast<char *>(&value));
    return value;
}

/* The first record of a list. */
template <class List>
auto db_first(const List &list) SYSTEM_STANDS_STILL
{
    return db_read(reinterpret_cast<const decltype(list.first()) *>(&list));
}

void db_print_loc_and_inst(std::uint32_t address);

db_command_function db_examine_cmd, db_print_cmd, db_search_cmd, db_write_cmd;
