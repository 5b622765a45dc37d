/*
 * Breakpoints and watchpoints. They are in the kernel's memory only while the kernel runs: each
 * entry of the debugger takes them out, and going on puts them back.
 */
#pragma once

#include "ddb/lex.h"

struct vm_map;

struct db_bkpt {
    vm_map *map;           /* null, too, means the kernel's */
    std::uint32_t address; /* 0: not in use */
    int init_count;        /* stop at each so many passages */
    int count;             /* passages until it stops next */
    int flags;
    std::uint32_t bkpt_inst; /* what stands there without it */
    db_bkpt *link;
    db_bkpt *planted; /* the next one in the code */
};

db_bkpt *db_find_breakpoint_here(std::uint32_t address);
void db_set_breakpoints();
void db_set_watchpoints();
void db_clear_watchpoints();

db_command_function db_breakpoint_cmd, db_delete_cmd, db_listbreak_cmd;
db_command_function db_watchpoint_cmd, db_deletewatch_cmd, db_listwatch_cmd;
