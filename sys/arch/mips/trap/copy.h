/* Accesses to memory that may not be there, beyond those that the core uses. */
#pragma once

#include "abi/types.h"
#include "machine/copy.h"

extern "C" {
/* A program's instruction: all ones when it cannot be read. */
std::uint32_t mips_ufetch32(vaddr_t user);
int mips_ustore32_isync(vaddr_t user, std::uint32_t instruction); /* 0 or -1 */

/* A word of the kernel or a device, or the default when nobody answers. */
std::uint32_t kfetch_32(vaddr_t, std::uint32_t otherwise);

/* 0 when something answers at an address, to an access of 1, 2 or 4 bytes; else -1. */
int badaddr(void *, std::size_t size);

/* The loop that copies file data, and where it goes on after a fault. */
void copy_rounds();
void copy_rounds_failed();
}
