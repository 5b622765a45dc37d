/*
 * Programs in ELF files: 32-bit, big-endian, for MIPS with the o32 calling convention, and
 * with this system's note in them.
 */
#pragma once

#include "abi/elf.h"
#include "kern/exec/exec_image.h"

/* What a program is told about itself; kept with the image until the stack is built. */
struct elf_exec_args {
    vaddr_t arg_entry;
    vaddr_t arg_interp; /* where the interpreter was loaded; 0: none */
    vaddr_t arg_phaddr;
    std::uint32_t arg_phentsize;
    std::uint32_t arg_phnum;
};

inline constexpr unsigned ELF_MAXPHNUM = 128;

extern "C" {
int exec_elf32_makecmds(lwp *, exec_image *);
int elf32_check_header(const elf32_header *); /* 0, ENOEXEC */

/*
 * Exactly that many bytes of the program or of its interpreter, whose vnode is locked. ENOEXEC: it
 * ends before.
 */
int elf32_read(lwp *, const exec_image *, vnode *, std::uint32_t offset, void *, std::size_t);

/*
 * The commands for one segment, at its own address if `address` is NO_ADDRESS. Tells where it
 * starts and how long it is. EINVAL: it cannot be where it wants to be.
 */
int elf32_load_psection(vmcmd_set *, vnode *, const elf32_segment *, vaddr_t *address,
                        vsize_t *size, unsigned flags);

/*
 * The program's interpreter, into the same address space; its entry becomes the first one. It goes
 * where it was linked for, to an address, or where there is room, which is NO_ADDRESS.
 */
inline constexpr vaddr_t LINK_ADDRESS = ~vaddr_t{0} - 1;
int elf32_load_interp(lwp *, exec_image *, const char *path, elf_exec_args *, vaddr_t where);

int elf32_copyargs(lwp *, exec_image *, ps_strings *, vaddr_t *stack, const char *strings);

/* Does the program belong to this system, and can this processor run it? ENOEXEC. */
int quarix_elf32_probe(lwp *, exec_image *, const elf32_header *, char *interpreter,
                       vaddr_t *where);
int quarix_elf32_signature(lwp *, exec_image *, const elf32_header *);
int quarix_elf32_note(exec_image *, const elf32_note *, const char *name, const char *desc);
int mips_quarix_elf32_probe(lwp *, exec_image *, const elf32_header *, char *interpreter,
                            vaddr_t *where);
}

/* A program's list of segments, read from its file. */
class elf32_segments
{
public:
    int read(lwp *, const exec_image *, vnode *, const elf32_header *);
    elf32_segments() = default;
    ~elf32_segments();
    elf32_segments(const elf32_segments &) = delete;
    elf32_segments &operator=(const elf32_segments &) = delete;

    elf32_segment *begin() { return table_; }
    elf32_segment *end() { return table_ + count_; }

private:
    elf32_segment *table_ = nullptr;
    unsigned count_ = 0;
};
