/* Words with a name, for expressions ($name) and the command "set": settings and registers. */
#pragma once

#include "ddb/lex.h"

enum db_operation : int {
    DB_VAR_GET = 0,
    DB_VAR_SET = 1,
};

struct db_var_entry {
    const char *name;
    int *valuep;
    int (*fcn)(const db_var_entry *, db_value *, int operation);
};

void db_read_variable(const db_var_entry *, db_value *);
void db_write_variable(const db_var_entry *, db_value);

/* The name comes next on the line. */
const db_var_entry *db_find_variable();
db_value db_get_variable();

db_command_function db_set_cmd, db_show_regs;
