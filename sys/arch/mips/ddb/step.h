/*
 * What a single step has to know of the processor.
 *
 * Interrupts wait meanwhile: a handler could run into the step's breakpoint in code that must not
 * be interrupted once more. Instructions that open or close them are carried out here.
 */
#pragma once

#include <cstdint>

void db_begin_step(); /* the instruction at the pc; the pc may have moved */
void db_end_step();

/* Where the stopped thread goes on after the branch at pc, by its registers. */
std::uint32_t branch_taken(std::uint32_t pc);

/*
 * Nobody can step through the end of an exception: where the stopped thread is when it comes out of
 * it, if that is where the address leads. 0: in a program.
 */
std::uint32_t db_after_exception(std::uint32_t address);
