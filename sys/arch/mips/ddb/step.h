/*
 * What a single step has to know of the processor.
 *
 * Interrupts wait meanwhile: a handler could run into the step's breakpoint in code that must not
 * be interrupted once more.
 */
#pragma once

#include <cstdint>

/* Instructions that open or close interrupts are carried out here. False: the next one does not. */
bool db_step_interrupts();

void db_begin_step(); /* the instruction at the pc */
void db_end_step();

/* Where the stopped thread goes on after the branch at pc, by its registers. */
std::uint32_t branch_taken(std::uint32_t pc);

/* The stack pointer there, as the delay slot may give back a function's stack. */
std::uint32_t stack_behind_branch(std::uint32_t pc);

/*
 * Nobody can step through the end of an exception: where the stopped thread is when it comes out of
 * it, if that is where the address leads. 0: in a program.
 */
std::uint32_t db_after_exception(std::uint32_t address);
