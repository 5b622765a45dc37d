/*
 * Moves bytes between the debugger's buffers and an address in the kernel or in a program.
 * MIPS_KSEG0_START divides the two: from there on memory is touched directly, below it the copy
 * goes through copyin_now() or copyout_now(), which can fail. What is written into the kernel is
 * followed by a sync of the instruction cache.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/ddb/machine.h"
#include "arch/mips/mmu/cache.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

template <class T>
static void copy_one(std::uintptr_t to, std::uintptr_t from)
{
    *reinterpret_cast<volatile T *>(to) = *reinterpret_cast<const volatile T *>(from);
}

/* Registers of devices want accesses of their size. */
static void copy_within_kernel(std::uintptr_t to, std::uintptr_t from, std::size_t size)
{
    // One test covers both addresses: 0x80001002 | 0x80002000 leaves 2 modulo 4, so such a word
    // goes byte by byte. The size must not be 0 here; both callers return before that.
    const bool aligned = (to | from) % size == 0;

    if (size == 4 && aligned) {
        copy_one<std::uint32_t>(to, from);
    } else if (size == 2 && aligned) {
        copy_one<std::uint16_t>(to, from);
    } else if (size == 8 && aligned) {
        copy_one<std::uint32_t>(to, from);
        copy_one<std::uint32_t>(to + 4, from + 4);
    } else {
        for (std::size_t i = 0; i < size; i++)
            copy_one<std::uint8_t>(to + i, from + i);
    }
}

void db_read_bytes(std::uintptr_t address, std::size_t size, char *to)
{
    if (size == 0)
        return;
    if (address >= MIPS_KSEG0_START)
        return copy_within_kernel(reinterpret_cast<std::uintptr_t>(to), address, size);
    if (copyin_now(user_ptr<const void>(address), to, size) == 0)
        return;
    db_printf("address %p is invalid\n", reinterpret_cast<void *>(address));
    // The caller then finds zeros in its buffer, not leftovers.
    memset(to, 0, size);
}

void db_write_bytes(std::uintptr_t address, std::size_t size, const char *from)
{
    if (size == 0)
        return;
    if (address < MIPS_KSEG0_START) {
        if (copyout_now(from, user_ptr<void>(address), size) != 0)
            db_printf("address %p is invalid\n", reinterpret_cast<void *>(address));
        return;
    }
    copy_within_kernel(address, reinterpret_cast<std::uintptr_t>(from), size);
    mips_cache_ops.icache_sync_range(address, size);
}
