/* Programs that this processor can run, and what is left of them in core files. */
#include "abi/errno.h"
#include "arch/mips/cpu/options.h"
#include "compat/common/emulation.h"
#include "kern/cpu/pcu.h"
#include "kern/exec/core/core.h"
#include "kern/exec/elf32.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "uvm/uio.h"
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
    // The index is the architecture in the top four bits of the flags: 0x20000000 is number 2 and
    // needs level 4. Numbers from 5 up need level 0 and so pass the test.
    static constexpr std::array<std::uint32_t, 5> levels = {0, 2, 4, 8, 16};
    const unsigned architecture = flags >> 28;

    return architecture < levels.size() ? levels[architecture] : 0;
}

int mips_quarix_elf32_probe(lwp *l, exec_image *epp, const elf32_header *eh, char *interpreter,
                            vaddr_t *)
{
    // Levels are compared as numbers here, while architecture_flags() tests them as bits.
    if (mips_options.mips_cpu_arch < level_needed(eh->e_flags))
        return ENOEXEC;
    // The n32 bit must be clear as well: of the flags, 0x1000 is accepted and 0x1020 is not.
    if ((eh->e_flags & (EF_MIPS_ABI | EF_MIPS_ABI2)) != EF_MIPS_ABI_O32)
        return ENOEXEC;
    compat_elf_check_interp(epp, interpreter, "o32"); /* or the ordinary one does */
    // Kept for coredump_elf32_setup(), which marks the core file with the same convention.
    proc_of(l)->p_md.md_abi = ABI_O32;
    return 0;
}

static std::uint32_t architecture_flags()
{
    // Ordered from the newest to the oldest, because the first level that matches is used. The
    // last four rows are the reverse of level_needed().
    static constexpr struct {
        std::uint32_t level;
        std::uint32_t flags;
    } architectures[] = {
        {CPU_ARCH_MIPS64R2, 0x80000000},
        {CPU_ARCH_MIPS64, 0x60000000},
        {CPU_ARCH_MIPS32R2, 0x70000000},
        {CPU_ARCH_MIPS32, 0x50000000},
        {0x10, 0x40000000},
        {8, 0x30000000},
        {4, 0x20000000},
        {2, 0x10000000},
    };

    for (const auto &architecture : architectures)
        if (mips_options.mips_cpu_arch & architecture.level)
            return architecture.flags;
    return 0;
}

void coredump_elf32_setup(lwp *l, elf32_header *eh)
{
    eh->e_flags |= architecture_flags();
    if (proc_of(l)->p_md.md_abi == ABI_O32)
        eh->e_flags |= EF_MIPS_ABI_O32;
}

// While nothing is set here, a write from cpu_coredump() gives ENOSYS.
constinit module_hook<int(void *, uio_seg, const void *, std::size_t)> coredump_write_hook = {};

// Works in two passes: without a cookie it only fills in the sizes and counts its segment, with
// one it writes the segment.
int cpu_coredump(lwp *l, void *cookie, core_header *header)
{
    static constexpr std::uint32_t MACHINE = 0x8e << 16;
    struct cpu_state {
        trapframe frame;
        std::uint32_t fpregs[33];
    };
    // The frame's 160 bytes and 33 words of 4 bytes make 292, the size that the segment announces.
    static_assert(sizeof(cpu_state) == 292);

    if (!cookie) {
        header->c_midmag = MACHINE | COREMAGIC;
        header->c_hdrsize = sizeof(core_header);
        header->c_seghdrsize = sizeof(core_segment);
        header->c_cpusize = sizeof(cpu_state);
        header->c_nseg++;
        return 0;
    }

    // Registers may still be live in the FPU; they have to reach the pcb before it is written
    // below.
    pcu_save_all(l);
    const core_segment segment = {CORE_CPU | MACHINE | CORESEGMAGIC, 0, sizeof(cpu_state), 0};
    const auto write = [=](const void *data, std::size_t size) {
        return coredump_write_hook.call(ENOSYS, cookie, UIO_SYSSPACE, data, size);
    };
    if (int error = write(&segment, sizeof(segment)))
        return error;
    // The frame and then the FPU registers, in the order of `cpu_state`, as the two writes
    // together stand for that structure.
    if (int error = write(l->l_md.md_utf, sizeof(trapframe)))
        return error;
    return write(uarea_pcb(l->l_addr)->pcb_fpregs, sizeof(cpu_state::fpregs));
}
