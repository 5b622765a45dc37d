/*
 * POSIX semaphores. A program's identifier of one is a descriptor, or a number for all processes.
 */
#pragma once

#include <cstdint>

/* What stands in the identifier's place when a semaphore for several processes is created. */
inline constexpr std::uint32_t KSEM_PSHARED = 0x50535244;
