/* For tests: a page of the kernel that stands at a user address while this lives. */
#pragma once

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/mmu/tlb.h"
#include "kern/base/vm_param.h"
#include "machine/ipl.h"

class user_page
{
public:
    /* Nothing is mapped before it and behind it. */
    user_page(void *page, vaddr_t va) : va_(va), asid_(tlb_get_asid())
    {
        constexpr std::uint32_t CACHED = 3 << 3, DIRTY = 4, VALID = 2;
        std::uint32_t frame = (vaddr_t(page) & MIPS_PHYS_MASK) >> 12;
        tlb_set_asid(ASID);
        tlb_update_addr(va, ASID, frame << 6 | CACHED | DIRTY | VALID, true);
    }
    ~user_page()
    {
        tlb_invalidate_addr(va_, ASID);
        tlb_set_asid(asid_);
    }
    user_page(const user_page &) = delete;
    user_page &operator=(const user_page &) = delete;

private:
    static constexpr std::uint32_t ASID = 0xfd;
    vaddr_t va_;
    std::uint32_t asid_;
};
