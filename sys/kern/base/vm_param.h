/* Sizes and ranges of memory. */
#pragma once

#include "abi/types.h"
#include <concepts>

inline constexpr unsigned PAGE_SHIFT = 13;
inline constexpr vsize_t PAGE_SIZE = vsize_t{1} << PAGE_SHIFT;
inline constexpr vsize_t PAGE_MASK = PAGE_SIZE - 1;

inline constexpr vaddr_t VM_MIN_ADDRESS = 0;
inline constexpr vaddr_t VM_MAXUSER_ADDRESS = 0x80000000;
inline constexpr vaddr_t USER_STACK_TOP = 0x7fff8000;
inline constexpr vaddr_t VM_MIN_KERNEL_ADDRESS = 0xc0000000;
inline constexpr vaddr_t VM_MAX_KERNEL_ADDRESS = 0xffffc000;

/* Of addresses, and of offsets in files and objects. */
template <std::integral T>
constexpr T trunc_page(T address)
{
    return address & ~T{PAGE_MASK};
}
template <std::integral T>
constexpr T round_page(T address)
{
    return trunc_page<T>(address + T{PAGE_MASK});
}
constexpr std::uint64_t atop(std::uint64_t bytes)
{
    return bytes >> PAGE_SHIFT;
}
constexpr std::uint64_t ptoa(std::uint64_t pages)
{
    return pages << PAGE_SHIFT;
}

using vm_prot_t = int;

enum : vm_prot_t {
    VM_PROT_NONE = 0,
    VM_PROT_READ = 0x1,
    VM_PROT_WRITE = 0x2,
    VM_PROT_EXECUTE = 0x4,
    VM_PROT_ALL = 0x7,
};

/* Physical addresses travel in 64 bits, page frames too. */
using uvm_paddr_t = std::uint64_t;
using uvm_pfn_t = std::uint64_t;
using pt_entry_t = std::uint32_t; /* of a page table */
using voff_t = std::int64_t;
inline constexpr voff_t UVM_UNKNOWN_OFFSET = -1;

inline constexpr int PVM = 4; /* the priority of sleeps in virtual memory */
