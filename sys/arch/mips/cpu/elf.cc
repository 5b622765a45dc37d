/* Programs that this processor can run. */
#include "abi/errno.h"
#include "arch/mips/cpu/options.h"
#include "kern/exec/elf32.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include <array>

enum : std::uint32_t {
    EF_MIPS_ABI = 0xf000,
    EF_MIPS_ABI_O32 = 0x1000,
    EF_MIPS_ABI2 = 0x20, /* the n32 convention */
};

static constexpr int ABI_O32 = 1;

/* The level that each old architecture needs; newer ones run where MIPS32 does. */
static std::uint32_t level_needed(std::uint32_t flags)
{
    static constexpr std::array<std::uint32_t, 5> levels = {0, 2, 4, 8, 16};
    const unsigned architecture = flags >> 28;

    return architecture < levels.size() ? levels[architecture] : 0;
}

int mips_quarix_elf32_probe(lwp *l, exec_image *, const elf32_header *eh, char *, vaddr_t *)
{
    if (mips_options.mips_cpu_arch < level_needed(eh->e_flags))
        return ENOEXEC;
    if ((eh->e_flags & (EF_MIPS_ABI | EF_MIPS_ABI2)) != EF_MIPS_ABI_O32)
        return ENOEXEC;
    proc_of(l)->p_md.md_abi = ABI_O32;
    return 0;
}
