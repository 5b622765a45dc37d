/*
 * The exception handlers that the processor enters at fixed addresses, as linked: one block
 * that is copied to the start of memory before exceptions are let in.
 */
#pragma once

#include <cstdint>

extern "C" {
extern const std::uint32_t exception_vectors[], exception_vectors_end[];
extern const std::uint32_t tlb_refill_vector[];        /* at 0x000 */
extern const std::uint32_t cache_error_vector[];       /* at 0x100 */
extern const std::uint32_t general_exception_vector[]; /* at 0x180 */
extern const std::uint32_t interrupt_vector[];         /* at 0x200 */

/* Where those from kernel mode go on. They begin with a frame of KERNFRAME_SIZE. */
void kernel_exception();
void kernel_interrupt();
void user_exception(); /* the first of those from user mode */
void user_return();    /* before it, from syscall() on, are handlers of calls */
extern const std::uint32_t exception_code_end[]; /* behind all of them */
}
