/* The debugger's hands in the machine: memory, instructions, stacks. */
#pragma once

#include "ddb/symbol.h"

/* Into the kernel's memory, and at once seen by those who execute it; or a program's. */
void db_write_bytes(std::uintptr_t address, std::size_t size, const char *from);

/* Prints an instruction, and the one in its delay slot. Returns the address behind them. */
std::uint32_t db_disasm(std::uint32_t address, bool alternate);
std::uint32_t db_disasm_insn(std::uint32_t word, std::uint32_t address, bool alternate);

/* Where the stopped function returns to, or the one that is `outwards` calls further out. */
struct db_return_place {
    std::uint32_t pc, sp;
};
bool db_find_return(unsigned outwards, db_return_place *);

/* No more calls than that are printed: fewer while the system panics. */
extern int stacktrace_frames;

/* The calls of the stopped thread; of a process by its number; or, with 'a', of a thread. */
void db_stack_trace_print(std::uint32_t address, bool have_address, std::uint32_t count,
                          const char *modifier, db_printer);
db_command_function db_stack_trace_cmd;
