/* Letting the kernel go on: freely, or up to some place, an instruction at a time. */
#pragma once

#include "kern/base/debugger.h"

/* Instructions, loads and stores since the last command that let the kernel run. */
extern int db_inst_count, db_load_count, db_store_count;

/* The address where a single step ends. */
bool db_is_step(std::uint32_t pc);

/* Does this entry concern anybody? */
bool db_stop_at_pc(int trap_type, bool *is_breakpoint);
/*
 * False: it has come to its end without going on, as instructions of some kinds are carried out
 * here.
 */
bool db_restart_at_pc(bool from_watchpoint, bool *is_breakpoint);

db_command_function db_single_step_cmd, db_trace_until_call_cmd, db_trace_until_matching_cmd,
    db_continue_cmd;
