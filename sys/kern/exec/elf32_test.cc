/*
 * Checks how ELF programs are turned into mapping commands, and how registers get into a core
 * file. The loading cases start from one good file, change a copy of it, and pass it through
 * load(), which builds an image around an in-memory vnode and calls the format directly. Nothing
 * is mapped or run: the cases look at the error, the commands and the entry, then drop the
 * commands with kill_vmcmds(). The core file case replaces the write hook with one that collects
 * the bytes in a static buffer. Some cases change state of `proc0` or global hooks, so they depend
 * on putting it back in order.
 */
#include "abi/errno.h"
#include "arch/mips/cpu/md_records.h"
#include "kern/alloc/kmem.h"
#include "kern/exec/core/core.h"
#include "kern/exec/elf32.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sync/kernconfig.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include <initializer_list>

/* A file that loads, for the cases to damage. */
struct test_file {
    elf32_header eh;
    elf32_segment segments[3];
    // One complete note as it lies in the file: header, name padded from 7 to 8 bytes, and a
    // four-byte version. The third segment points here by offsetof(), so members can be added
    // before it.
    struct {
        elf32_note header;
        char name[8];
        std::uint32_t version;
    } note;
    char rest[64];
};

static constexpr vaddr_t TEXT = 0x400000, DATA = 0x10000000;

// The text segment has equal sizes in file and memory; the data segment has 0x100 bytes in the
// file and 0x5000 in memory, so it needs zeroed pages too. The note is what
// quarix_elf32_signature() looks for: name size 7, description size 4, type 1.
static constexpr test_file good_file = {
    .eh = {.e_ident = {0x7f, 'E', 'L', 'F', ELFCLASS32, 2, 1},
           .e_type = ET_EXEC,
           .e_machine = EM_MIPS,
           .e_entry = TEXT + 0x100,
           .e_phoff = sizeof(elf32_header),
           .e_flags = 0x70001000,
           .e_phentsize = sizeof(elf32_segment),
           .e_phnum = 3},
    .segments = {{PT_LOAD, 0, TEXT, 0, 0x800, 0x800, PF_R | PF_X, 0x1000},
                 {PT_LOAD, 0, DATA, 0, 0x100, 0x5000, PF_R | PF_W, 0x1000},
                 {PT_NOTE, offsetof(test_file, note), 0, 0, sizeof(test_file::note), 0, PF_R, 4}},
    .note = {{7, 4, 1}, "Quarix", 1000000000},
};

/* `known`: how much of the file was read before the format is asked. */
static int load(exec_image *image, const test_file *file, std::size_t known = sizeof(elf32_header))
{
    static vattr attributes;
    vnode *vp = memfs_file(file, sizeof(*file));

    *image = {.ep_kname = "test",
              .ep_hdr = file,
              .ep_hdrvalid = known,
              .ep_vp = vp,
              .ep_vap = &attributes,
              .ep_vm_minaddr = PAGE_SIZE,
              .ep_vm_maxaddr = VM_MAXUSER_ADDRESS,
              .ep_flags = EXEC_TOPDOWN,
              .ep_esch = &exec_elf32_execsw};
    // On success the caller has to release the commands. The format's argument is freed below,
    // since no arguments are copied here that would use it up. After a failure neither commands
    // nor argument may be left in the image.
    int error = exec_elf32_makecmds(curlwp, image);
    vrele(vp);
    if (error == 0)
        exec_free_emul_arg(image);
    else
        KCHECK(image->ep_vmcmds.evs_cnt == 0 && !image->ep_emul_arg);
    return error;
}

KTEST(images_that_do_not_load)
{
    // Three sizes probe the upper limit for data at 0x10000000. A size of 0x70000001 ends one byte
    // past 0x80000000, while 0xf0000100 wraps around to 0x100 and would look small if the sum were
    // not guarded. The long note name tests the 64-bit padding in the same way. Moving the data by
    // 0x10 while its file offset stays 0 makes its page begin 0x10 bytes before the file, hence
    // EINVAL.
    static constexpr struct {
        const char *what;
        void (*damage)(test_file &);
        int error;
    } cases[] = {
        {"nothing", [](test_file &) {}, 0},
        {"magic number", [](test_file &f) { f.eh.e_ident[1] = 'e'; }, ENOEXEC},
        {"64 bits", [](test_file &f) { f.eh.e_ident[4] = 2; }, ENOEXEC},
        {"little-endian", [](test_file &f) { f.eh.e_machine = EM_MIPS << 8; }, ENOEXEC},
        {"no program", [](test_file &f) { f.eh.e_type = 1; }, ENOEXEC},
        {"no segments", [](test_file &f) { f.eh.e_phnum = 0; }, ENOEXEC},
        {"129 segments", [](test_file &f) { f.eh.e_phnum = 129; }, ENOEXEC},
        {"segments behind the end", [](test_file &f) { f.eh.e_phoff = 0xfffffff0; }, ENOEXEC},
        {"n32", [](test_file &f) { f.eh.e_flags |= 0x20; }, ENOEXEC},
        {"no note", [](test_file &f) { f.segments[2].p_type = 0; }, ENOEXEC},
        {"long note name", [](test_file &f) { f.note.header.n_namesz = 0xfffffffd; }, ENOEXEC},
        {"other system", [](test_file &f) { f.note.name[0] = 'q'; }, ENOEXEC},
        {"more on disk than in memory", [](test_file &f) { f.segments[1].p_memsz = 1; }, ENOEXEC},
        {"in the kernel", [](test_file &f) { f.segments[1].p_vaddr = 0x80000000; }, ENOEXEC},
        {"into the kernel", [](test_file &f) { f.segments[1].p_memsz = 0x70000001; }, ENOEXEC},
        {"around the end", [](test_file &f) { f.segments[1].p_memsz = 0xf0000100; }, ENOEXEC},
        {"odd alignment", [](test_file &f) { f.segments[1].p_align = 0x1001; }, EINVAL},
        {"before the file", [](test_file &f) { f.segments[1].p_vaddr += 0x10; }, EINVAL},
    };
    auto file = kmem_new<test_file>();

    for (const auto &c : cases) {
        exec_image image;
        *file = good_file;
        c.damage(*file);
        // Each damaged file is tried with just its header counted as read, and again with all of
        // it, as both must give the same error.
        for (std::size_t known : {sizeof(elf32_header), sizeof(*file)}) {
            int error = load(&image, file, known);
            // Both checks fail for a wrong result, because `what` is never null.
            if (error != c.error)
                KCHECK_EQ(error, c.error), KCHECK(!c.what);
            kill_vmcmds(&image.ep_vmcmds);
        }
    }
    kmem_delete(file);
}

KTEST(commands_for_a_program)
{
    constexpr vaddr_t stack_bottom = USER_STACK_TOP - MAXSSIZ;
    constexpr vsize_t accessible = 0x400000;
    // Text is one mapping. Data is 0x100 bytes from the file, then 0x4000 zeroed bytes from the
    // next page on, which makes up the 0x5000 in memory. The stack takes three: 1 MB without
    // access below its lowest address, the part beyond the limit, also without access, and the 4
    // MB at the top that the limit allows. The order counts, since the loop compares them one by
    // one.
    static constexpr struct {
        int (*proc)(lwp *, vmcmd *);
        vaddr_t address;
        vsize_t length;
        vm_prot_t prot;
    } wanted[] = {
        {vmcmd_map_readvn, TEXT, 0x800, VM_PROT_READ | VM_PROT_EXECUTE},
        {vmcmd_map_readvn, DATA, 0x100, VM_PROT_READ | VM_PROT_WRITE},
        {vmcmd_map_zero, DATA + PAGE_SIZE, 0x4000, VM_PROT_READ | VM_PROT_WRITE},
        {vmcmd_map_zero, stack_bottom - 0x100000, 0x100000, VM_PROT_NONE},
        {vmcmd_map_zero, stack_bottom, MAXSSIZ - accessible, VM_PROT_NONE},
        {vmcmd_map_zero, USER_STACK_TOP - accessible, accessible, VM_PROT_READ | VM_PROT_WRITE},
    };
    rlimit *limit = &proc0.p_limit->pl_rlimit[RLIMIT_STACK];
    const rlimit before = *limit;
    // The soft limit decides where the usable part of the stack begins, so it is fixed here to
    // make the expected addresses independent of the default.
    limit->rlim_cur = accessible;

    exec_image image;
    KREQUIRE(load(&image, &good_file) == 0);
    *limit = before;
    // The count must match before the loop, which would otherwise step past the last command.
    KREQUIRE(image.ep_vmcmds.evs_used == sizeof(wanted) / sizeof(wanted[0]));
    const vmcmd *got = image.ep_vmcmds.evs_cmds;
    for (const auto &w : wanted) {
        KCHECK_EQ(got->ev_proc == w.proc, true);
        KCHECK_EQ(got->ev_addr, w.address);
        KCHECK_EQ(got->ev_len, w.length);
        KCHECK_EQ(got->ev_prot, w.prot);
        got++;
    }
    // An ET_EXEC file is not moved, so its entry stays as linked.
    KCHECK_EQ(image.ep_entry, TEXT + 0x100);
    KCHECK_EQ(image.ep_osversion, 1000000000);
    kill_vmcmds(&image.ep_vmcmds);
}

/* A program that runs anywhere goes to the first multiple of its alignment. */
KTEST(moved_program)
{
    auto file = kmem_new<test_file>();
    for (std::uint32_t align : {0x1000u, 0x2000u, 0x10000u}) {
        exec_image image;
        *file = good_file;
        // The text is now linked at 0 and the entry at 0x100, so the final entry shows directly
        // how far the program was moved.
        file->eh.e_type = ET_DYN;
        file->eh.e_entry = 0x100;
        file->segments[0].p_vaddr = 0;
        file->segments[0].p_align = align;
        KREQUIRE(load(&image, file) == 0);
        // Address 0 is below `ep_vm_minaddr`, so the first multiple that fits is the alignment
        // itself: 0x10000 puts the entry at 0x10100.
        const vaddr_t start = align > PAGE_SIZE ? align : PAGE_SIZE;
        KCHECK_EQ(image.ep_vmcmds.evs_cmds[0].ev_addr, start);
        KCHECK_EQ(image.ep_entry, start + 0x100);
        kill_vmcmds(&image.ep_vmcmds);
    }
    kmem_delete(file);
}

/* The registers, as a core file in the older form has them; sizes and places are known outside. */
KTEST(registers_in_a_core_file)
{
    // Static, because the hook below is a lambda without captures and can reach no locals. The 400
    // bytes have room for the 308 expected.
    static constinit char written[400] = {};
    static constinit std::size_t length = 0;
    elf32_header eh = {};
    core_header header = {.c_nseg = 2};
    auto file = &header; /* any cookie will do */

    proc0.p_md.md_abi = 1;
    coredump_elf32_setup(curlwp, &eh);
    KCHECK_EQ(eh.e_flags, 0x70001000);
    // With a null cookie nothing is written: the call fills in the header and counts one more
    // segment, from 2 to 3.
    KCHECK_EQ(cpu_coredump(curlwp, nullptr, &header), 0);
    KCHECK_EQ(header.c_midmag, 0x008e0147);
    KCHECK_EQ(header.c_cpusize, 292);
    KCHECK_EQ(header.c_nseg, 3);

    // Held until the end of the case, while the hook is taken out, replaced and put back.
    kernconfig_guard guard;
    coredump_write_hook.unset();
    // Without a writer the call has to fail, not pass over the missing data.
    KCHECK_EQ(cpu_coredump(curlwp, file, &header), ENOSYS);
    // Appends each piece, so the order of the writes becomes the order in the file.
    coredump_write_hook.set([](void *, uio_seg, const void *data, std::size_t size) {
        memcpy(written + length, data, size);
        length += size;
        return 0;
    });
    // A value easy to recognise, to find the stack pointer again in what was written.
    curlwp->l_md.md_utf->tf_regs[TF_SP] = 0x7fff0123;
    KCHECK_EQ(cpu_coredump(curlwp, file, &header), 0);
    coredump_write_hook.unset();
    // The real writer goes back before the checks on the collected bytes.
    coredump_write_hook.set(coredump_write);
    // A segment header of 16 bytes, then 292 bytes of processor state, the same size that
    // `c_cpusize` gave.
    KCHECK_EQ(length, 16 + 292);
    std::uint32_t magic, stack;
    memcpy(&magic, written, sizeof(magic));
    // Registers take four bytes each and begin right behind the segment header.
    memcpy(&stack, written + 16 + 4 * TF_SP, sizeof(stack));
    KCHECK_EQ(magic, 0x048e0148);
    KCHECK_EQ(stack, 0x7fff0123);
}
