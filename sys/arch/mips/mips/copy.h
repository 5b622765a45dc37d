/* Single accesses to memory that may not be there; see machine/copy.h for the longer ones. */
#pragma once

#include "abi/types.h"

extern "C" {
int _ufetch_8(const std::uint8_t *user, std::uint8_t *value);
int _ufetch_16(const std::uint16_t *user, std::uint16_t *value);
int _ufetch_32(const std::uint32_t *user, std::uint32_t *value);
int _ustore_8(std::uint8_t *user, std::uint8_t);
int _ustore_16(std::uint16_t *user, std::uint16_t);
int _ustore_32(std::uint32_t *user, std::uint32_t);

/* A program's instruction: all ones when it cannot be read. */
std::uint32_t mips_ufetch32(vaddr_t user);
int mips_ustore32_isync(vaddr_t user, std::uint32_t instruction); /* 0 or -1 */

/* A word of the kernel or a device, or the default when nobody answers. */
std::uint32_t kfetch_32(vaddr_t, std::uint32_t otherwise);

/* 0 when something answers at an address, to an access of 1, 2 or 4 bytes; else -1. */
int badaddr(void *, std::size_t size);
}
