#include "arch/mips/trap/copy.h"

#include "arch/mips/mmu/cache.h"
#include "arch/mips/trap/trap.h"

std::uint32_t mips_ufetch32(vaddr_t user)
{
    const user_ptr<const std::uint32_t> from(user);
    std::uint32_t instruction;

    if (_ufetch_32(from, &instruction) == 0)
        return instruction;
    /* What may be run need not be readable, until its page is there. */
    if (user_page_fault(user, VM_PROT_EXECUTE) == 0 && _ufetch_32(from, &instruction) == 0)
        return instruction;
    return ~std::uint32_t{0};
}

int mips_ustore32_isync(vaddr_t user, std::uint32_t instruction)
{
    if (_ustore_32(user_ptr<std::uint32_t>(user), instruction))
        return -1;
    mips_cache_ops.icache_sync_range(user, sizeof instruction);
    return 0;
}
