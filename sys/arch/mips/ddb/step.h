/*
 * What a single step has to know of the processor.
 *
 * Interrupts wait meanwhile: a handler could run into the step's breakpoint in code that must not
 * be interrupted once more.
 */
#pragma once

#include <cstdint>

struct lwp;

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

/* Nobody can stop there: the debugger comes in through it, or goes out. */
bool db_is_way_in(std::uint32_t address);

/*
 * Where a thread goes on that another one has taken the place of. 0: that is a soft interrupt,
 * which ends as if it had been called.
 */
std::uint32_t db_comes_back_to(const lwp *);
