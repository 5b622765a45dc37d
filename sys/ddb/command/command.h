/*
 * Commands: name [/modifier] [address] [,count]. An empty line runs the last one again where it
 * had got to.
 */
#pragma once

#include "ddb/lex.h"

extern char db_cmd_on_enter[DB_LINE_SIZE + 1]; /* run at each entry; commands with ; between them */
extern bool db_cmd_loop_done;                  /* set by what lets the kernel go on */

extern const db_cmd_entry db_command_table[], db_show_cmds[], db_machine_command_table[];

void db_command_loop();
