#include "kern/exec/elf32.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/exec/core/core.h"
#include "kern/process/life/emul.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <bit>

static constexpr unsigned MAXSHNUM = 32768;

/* Room for the auxiliary vector and the program's path. */
static constexpr std::size_t AUXILIARY_SIZE = 15 * sizeof(elf32_auxiliary) + MAXPATHLEN + 8;

constinit const execsw exec_elf32_execsw = {
    .es_hdrsz = sizeof(elf32_header),
    .es_makecmds = exec_elf32_makecmds,
    .es_probe = quarix_elf32_probe,
    .es_emul = &emul_quarix,
    .es_prio = EXECSW_PRIO_FIRST,
    .es_arglen = AUXILIARY_SIZE,
    .es_copyargs = elf32_copyargs,
    .es_coredump = real_coredump_elf32,
    .es_setup_stack = exec_setup_stack,
};

static_assert(AUXILIARY_SIZE == 1152);

elf32_segments::~elf32_segments()
{
    if (table_)
        kmem_free_array(table_, count_);
}

int elf32_read(lwp *l, const exec_image *epp, vnode *vp, std::uint32_t offset, void *buffer,
               std::size_t size)
{
    /* What describes a program mostly stands at its start, which the image has already. */
    if (vp == epp->ep_vp && offset <= epp->ep_hdrvalid && size <= epp->ep_hdrvalid - offset) {
        memcpy(buffer, static_cast<const char *>(epp->ep_hdr) + offset, size);
        return 0;
    }
    return exec_read(l, vp, offset, buffer, size, IO_NODELOCKED);
}

int elf32_segments::read(lwp *l, const exec_image *epp, vnode *vp, const elf32_header *eh)
{
    if (eh->e_phnum == 0 || eh->e_phnum > ELF_MAXPHNUM)
        return ENOEXEC;
    count_ = eh->e_phnum;
    table_ = kmem_alloc_array<elf32_segment>(count_);
    return elf32_read(l, epp, vp, eh->e_phoff, table_, count_ * sizeof(elf32_segment));
}

int elf32_check_header(const elf32_header *eh)
{
    if (memcmp(eh->e_ident, ELF_MAGIC, sizeof(ELF_MAGIC)) != 0 || eh->e_ident[4] != ELFCLASS32 ||
        eh->e_machine != EM_MIPS)
        return ENOEXEC;
    if (eh->e_shnum > MAXSHNUM || eh->e_phnum > ELF_MAXPHNUM)
        return ENOEXEC;
    return 0;
}

static vm_prot_t protection(const elf32_segment *ph)
{
    return (ph->p_flags & PF_R ? VM_PROT_READ : 0) | (ph->p_flags & PF_W ? VM_PROT_WRITE : 0) |
           (ph->p_flags & PF_X ? VM_PROT_EXECUTE : 0);
}

int elf32_load_psection(vmcmd_set *set, vnode *vp, const elf32_segment *ph, vaddr_t *address,
                        vsize_t *size, unsigned flags)
{
    const std::uint32_t align = ph->p_align > 1 ? ph->p_align : 1;
    const vm_prot_t prot = protection(ph);
    vaddr_t start = *address == NO_ADDRESS ? ph->p_vaddr : *address;

    if (ph->p_filesz > ph->p_memsz || ph->p_offset > ~std::uint32_t{0} - ph->p_filesz)
        return ENOEXEC;
    if (ph->p_memsz > VM_MAXUSER_ADDRESS || start > VM_MAXUSER_ADDRESS - ph->p_memsz)
        return ENOEXEC;
    if (!std::has_single_bit(align))
        return EINVAL;

    /* The segment keeps its place within its pages, and what stands before it comes along. */
    const std::uint32_t displacement = ph->p_vaddr & (align - 1);
    if (start - displacement != (start & ~(align - 1)))
        return EINVAL;
    const vsize_t before = displacement & PAGE_MASK;
    if (ph->p_offset < before)
        return EINVAL;
    start -= before;
    std::uint32_t offset = ph->p_offset - before;
    /* One without contents may have its place behind the end of the file. */
    const vsize_t in_file = ph->p_filesz > 0 ? ph->p_filesz + before : 0;
    const vsize_t in_memory = ph->p_memsz + before;

    auto add = [&](int (*proc)(lwp *, vmcmd *), vsize_t length, vaddr_t at, vnode *from,
                   std::uint32_t from_offset) {
        new_vmcmd(set, {.ev_proc = proc,
                        .ev_len = length,
                        .ev_addr = at,
                        .ev_vp = from,
                        .ev_offset = from_offset,
                        .ev_prot = prot,
                        .ev_flags = flags});
        flags &= VMCMD_RELATIVE;
    };
    vsize_t paged = 0;
    if (align >= PAGE_SIZE) {
        paged = prot & VM_PROT_WRITE ? trunc_page(in_file) : round_page(in_file);
        if (paged > 0)
            add(vmcmd_map_pagedvn, paged, start, vp, offset);
    }
    if (paged < in_file)
        add(vmcmd_map_readvn, in_file - paged, start + paged, vp, offset + paged);

    const vaddr_t end_of_file = round_page(start + in_file);
    const vaddr_t end = round_page(start + in_memory);
    if (end != end_of_file)
        add(vmcmd_map_zero, end - end_of_file, end_of_file, nullptr, 0);
    *address = start;
    *size = end != end_of_file ? in_memory : in_file;
    return 0;
}

/* The path of the program's interpreter, into a buffer of MAXPATHLEN bytes, or nothing. */
static int find_interpreter(lwp *l, const exec_image *epp, elf32_segments &segments, char *path)
{
    path[0] = '\0';
    for (const elf32_segment &ph : segments) {
        if (ph.p_type != PT_INTERP)
            continue;
        if (ph.p_filesz < 2 || ph.p_filesz > MAXPATHLEN)
            return ENOEXEC;
        if (int error = elf32_read(l, epp, epp->ep_vp, ph.p_offset, path, ph.p_filesz))
            return error;
        return strnlen(path, ph.p_filesz) + 1 == ph.p_filesz ? 0 : ENOEXEC;
    }
    return 0;
}

/* A program that runs at any address goes as low as it can. */
static int move_program(exec_image *epp, elf32_segments &segments, vaddr_t *offset)
{
    std::uint32_t align = 1;
    for (const elf32_segment &ph : segments)
        if (ph.p_type == PT_LOAD && ph.p_align > align)
            align = ph.p_align;
    if (!std::has_single_bit(align) || align > VM_MAXUSER_ADDRESS / 2)
        return EINVAL;

    *offset = align > PAGE_SIZE ? align : PAGE_SIZE;
    if (*offset < epp->ep_vm_minaddr)
        *offset = round_up(epp->ep_vm_minaddr, align);
    if (*offset & (align - 1))
        return EINVAL;
    for (elf32_segment &ph : segments)
        ph.p_vaddr += *offset;
    return 0;
}

/* Commands for all segments. What is executable is text, what else is loaded is data. */
static int load_segments(exec_image *epp, elf32_segments &segments, std::uint32_t phoff,
                         vaddr_t *headers)
{
    vaddr_t end_of_text = 0, computed = 0, given = 0;

    epp->ep_taddr = epp->ep_tsize = epp->ep_daddr = epp->ep_dsize = NO_ADDRESS;
    for (const elf32_segment &ph : segments) {
        if (ph.p_type == PT_PHDR)
            given = ph.p_vaddr;
        if (ph.p_type != PT_LOAD)
            continue;
        vaddr_t address = NO_ADDRESS;
        vsize_t size;
        if (int error =
                elf32_load_psection(&epp->ep_vmcmds, epp->ep_vp, &ph, &address, &size, VMCMD_FIXED))
            return error;
        if (address < epp->ep_vm_minaddr)
            return ENOEXEC;
        if (ph.p_flags & PF_X) {
            if (epp->ep_taddr == NO_ADDRESS || size > epp->ep_tsize) {
                epp->ep_taddr = address;
                epp->ep_tsize = size;
            }
            end_of_text = address + size;
        } else {
            epp->ep_daddr = address;
            epp->ep_dsize = size;
        }
        /* Segments without contents may start anywhere in the file, its header included. */
        if (phoff >= ph.p_offset && phoff - ph.p_offset < ph.p_filesz)
            computed = ph.p_vaddr + (phoff - ph.p_offset);
    }
    if (epp->ep_vmcmds.evs_used == 0)
        return ENOEXEC;
    if (epp->ep_taddr == NO_ADDRESS)
        epp->ep_taddr = epp->ep_tsize = 0;
    if (epp->ep_daddr == NO_ADDRESS) {
        epp->ep_daddr = round_page(end_of_text);
        epp->ep_dsize = 0;
    }
    *headers = given ? given : computed;
    return 0;
}

static void elf32_free_emul_arg(void *ap)
{
    KASSERT(ap != NULL);
    kmem_delete(static_cast<elf_exec_args *>(ap));
}

/* With the vnode locked. The interpreter's path is empty when the program needs none. */
static int elf32_describe(lwp *l, exec_image *epp, const elf32_header *eh, char *interpreter,
                          vaddr_t *where)
{
    elf32_segments segments;
    vaddr_t headers;

    if (int error = segments.read(l, epp, epp->ep_vp, eh))
        return error;
    if (int error = find_interpreter(l, epp, segments, interpreter))
        return error;
    if (epp->ep_esch->es_probe)
        if (int error = epp->ep_esch->es_probe(l, epp, eh, interpreter, where))
            return error;
    if (vn_is_revoked(epp->ep_vp)) /* it was unlocked meanwhile */
        return EIO;

    epp->ep_entryoffset = 0;
    if (eh->e_type == ET_DYN)
        if (int error = move_program(epp, segments, &epp->ep_entryoffset))
            return error;
    if (int error = load_segments(epp, segments, eh->e_phoff, &headers))
        return error;

    epp->ep_entry = eh->e_entry + epp->ep_entryoffset;
    if (interpreter[0] == '\0' && !(epp->ep_flags & EXEC_FORCE_AUXV))
        return 0;
    auto arguments = kmem_new<elf_exec_args>();
    *arguments = {epp->ep_entry, 0, headers, eh->e_phentsize, eh->e_phnum};
    epp->ep_emul_arg = arguments;
    epp->ep_emul_arg_free = elf32_free_emul_arg;
    return 0;
}

int exec_elf32_makecmds(lwp *l, exec_image *epp)
{
    auto eh = static_cast<const elf32_header *>(epp->ep_hdr);

    if (epp->ep_hdrvalid < sizeof(*eh))
        return ENOEXEC;
    if (int error = elf32_check_header(eh))
        return error;
    if ((eh->e_type != ET_EXEC && eh->e_type != ET_DYN) || eh->e_phnum == 0)
        return ENOEXEC;

    auto interpreter = kmem_alloc_array<char>(MAXPATHLEN);
    vaddr_t where = NO_ADDRESS;
    vn_lock(epp->ep_vp, LK_EXCLUSIVE | LK_RETRY);
    int error = exec_mark_program(l, epp);
    if (error == 0)
        error = elf32_describe(l, epp, eh, interpreter, &where);
    VOP_UNLOCK(epp->ep_vp);
    /* Which may be the same file. */
    if (error == 0 && interpreter[0] != '\0')
        error = elf32_load_interp(l, epp, interpreter,
                                  static_cast<elf_exec_args *>(epp->ep_emul_arg), where);
    kmem_free_array(interpreter, MAXPATHLEN);

    if (error == 0)
        error = epp->ep_esch->es_setup_stack(l, epp);
    if (error != 0) {
        exec_free_emul_arg(epp);
        kill_vmcmds(&epp->ep_vmcmds);
    }
    return error;
}
