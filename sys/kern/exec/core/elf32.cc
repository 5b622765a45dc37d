/*
 * Core files in ELF form: the header, the segments' headers with that of the notes last, the notes,
 * and the contents of the segments.
 */
#include "abi/core.h"
#include "abi/elf.h"
#include "abi/errno.h"
#include "abi/lwpstatus.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/exec/core/core.h"
#include "kern/exec/exec_image.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/proc.h"
#include "kern/process/report/inspect.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/registers.h"
#include "uvm/map/segments.h"
#include "uvm/uio.h"
#include <span>

static constexpr char OWNER[] = "Quarix-CORE";

static constexpr std::size_t padded(std::size_t size)
{
    return (size + 3) & ~std::size_t{3};
}

static constexpr std::size_t note_size(std::size_t name, std::size_t data)
{
    return sizeof(elf32_note) + padded(name) + padded(data);
}

static constexpr std::size_t THREAD_NAME = sizeof(OWNER) + 11;
static constexpr std::size_t NOTES_OF_THREAD = note_size(THREAD_NAME, sizeof(ptrace_lwpstatus)) +
                                               note_size(THREAD_NAME, sizeof(reg)) +
                                               note_size(THREAD_NAME, sizeof(fpreg));

namespace
{

struct core_note_buffer {
    explicit core_note_buffer(std::size_t room) : capacity(room), data(kmem_alloc_array<char>(room))
    {
    }
    ~core_note_buffer() { kmem_free_array(data, capacity); }
    core_note_buffer(const core_note_buffer &) = delete;
    core_note_buffer &operator=(const core_note_buffer &) = delete;

    const std::size_t capacity;
    std::size_t size = 0;
    char *const data;
};

} // namespace

static void save_note_bytes(core_note_buffer *ns, const void *data, std::size_t length)
{
    KASSERT(padded(length) <= ns->capacity - ns->size);
    memcpy(ns->data + ns->size, data, length);
    memset(ns->data + ns->size + length, 0, padded(length) - length);
    ns->size += padded(length);
}

static void coredump_savenote_elf32(core_note_buffer *ns, std::uint32_t type, const char *name,
                                    const void *data, std::size_t length)
{
    const elf32_note note = {.n_namesz = strlen(name) + 1, .n_descsz = length, .n_type = type};

    save_note_bytes(ns, &note, sizeof(note));
    save_note_bytes(ns, name, note.n_namesz);
    save_note_bytes(ns, data, length);
}

static int coredump_note_elf32(lwp *l, core_note_buffer *ns)
{
    char name[THREAD_NAME];
    ptrace_lwpstatus status;
    reg registers;
    fpreg fpregisters;
    std::size_t size = sizeof(fpregisters);

    if (int error = process_read_regs(l, &registers))
        return error;
    if (int error = process_read_fpregs(l, &fpregisters, &size))
        return error;
    process_read_lwpstatus(l, &status);
    snprintf(name, sizeof(name), "%s@%d", OWNER, l->l_lid);
    coredump_savenote_elf32(ns, CORE_NOTE_LWPSTATUS, name, &status, sizeof(status));
    coredump_savenote_elf32(ns, CORE_NOTE_REGS, name, &registers, sizeof(registers));
    coredump_savenote_elf32(ns, CORE_NOTE_FPREGS, name, &fpregisters, size);
    return 0;
}

static void describe_process(proc *p, core_procinfo *info)
{
    const sigctx &signals = p->p_sigctx;
    const kauth_cred *cred = p->p_cred;

    *info = {.cpi_version = 1,
             .cpi_cpisize = sizeof(*info),
             .cpi_signo = signals.ps_info._signo,
             .cpi_sigcode = signals.ps_info._code,
             .cpi_sigpend = p->p_sigpend.sp_set,
             .cpi_sigignore = signals.ps_sigignore,
             .cpi_sigcatch = signals.ps_sigcatch,
             .cpi_pid = p->p_pid,
             .cpi_ruid = kauth_cred_getuid(cred),
             .cpi_euid = kauth_cred_geteuid(cred),
             .cpi_svuid = kauth_cred_getsvuid(cred),
             .cpi_rgid = kauth_cred_getgid(cred),
             .cpi_egid = kauth_cred_getegid(cred),
             .cpi_svgid = kauth_cred_getsvgid(cred),
             .cpi_nlwps = p->p_nlwps,
             .cpi_siglwp = signals.ps_lwp};
    strlcpy(info->cpi_name, p->p_comm, sizeof(info->cpi_name));

    mutex_guard guard(proc_lock);
    info->cpi_ppid = p->p_pptr->p_pid;
    info->cpi_pgrp = p->p_pgrp->pg_id;
    info->cpi_sid = p->p_pgrp->pg_session->s_sid;
}

static int save_notes(lwp *l, core_note_buffer *ns, unsigned nlwps)
{
    proc *p = l->l_proc;
    core_procinfo info;
    char *vector;
    std::size_t length;

    describe_process(p, &info);
    coredump_savenote_elf32(ns, CORE_NOTE_PROCINFO, OWNER, &info, sizeof(info));
    if (int error = proc_getauxv(p, &vector, &length))
        return error;
    coredump_savenote_elf32(ns, CORE_NOTE_AUXV, OWNER, vector, length);
    kmem_free_array(vector, length);

    if (int error = coredump_note_elf32(l, ns))
        return error;
    mutex_guard guard(*p->p_lock);
    for (lwp &other : p->p_lwps) {
        if (&other == l)
            continue;
        if (--nlwps == 0)
            return ENOMEM; /* more than there were */
        if (int error = coredump_note_elf32(&other, ns))
            return error;
    }
    return 0;
}

static unsigned count_threads(proc *p)
{
    unsigned count = 0;
    mutex_guard guard(*p->p_lock);
    for ([[maybe_unused]] const lwp &l : p->p_lwps)
        count++;
    return count;
}

/* The segments' headers, while they are filled in. */
struct segment_headers {
    proc *process;
    elf32_segment *next;
    elf32_segment *end;
    std::uint32_t offset; /* of the next one's contents in the file */
    std::uint32_t *page;  /* room for one */
};

static constexpr unsigned WORDS_OF_PAGE = PAGE_SIZE / sizeof(std::uint32_t);

/* Zeroes at the end are not written, nor what cannot be read there. */
static int find_last_word(const segment_headers *headers, vaddr_t start, vaddr_t *end)
{
    for (; *end > start; *end -= PAGE_SIZE) {
        if (sigispending(curlwp, SIGKILL))
            return EINTR;
        preempt_point();
        const user_ptr<const void> from(*end - PAGE_SIZE);
        if (copyin_proc(headers->process, from, headers->page, PAGE_SIZE) != 0)
            continue;
        unsigned words = WORDS_OF_PAGE;
        while (words > 0 && headers->page[words - 1] == 0)
            words--;
        if (words > 0) {
            *end -= (WORDS_OF_PAGE - words) * sizeof(std::uint32_t);
            break;
        }
    }
    return 0;
}

static int coredump_getseghdrs_elf32(uvm_coredump_state *state)
{
    auto headers = static_cast<segment_headers *>(state->cookie);
    vaddr_t end = state->realend;

    if (headers->next == headers->end)
        return ENOMEM;
    if (int error = find_last_word(headers, state->start, &end))
        return error;
    *headers->next++ = {
        .p_type = PT_LOAD,
        .p_offset = headers->offset,
        .p_vaddr = state->start,
        .p_filesz = end - state->start,
        .p_memsz = state->end - state->start,
        .p_flags = (state->prot & VM_PROT_READ ? std::uint32_t{PF_R} : 0) |
                   (state->prot & VM_PROT_WRITE ? std::uint32_t{PF_W} : 0) |
                   (state->prot & VM_PROT_EXECUTE ? std::uint32_t{PF_X} : 0),
        .p_align = PAGE_SIZE,
    };
    headers->offset += end - state->start;
    return 0;
}

/* The segments' headers, and behind them that of the notes. Tells how long the file will be. */
static int describe_segments(proc *p, std::span<elf32_segment> table, const core_note_buffer &notes,
                             std::uint32_t notes_start, std::uint32_t *size)
{
    elf32_segment *last = &table.back();
    segment_headers headers = {.process = p,
                               .next = table.data(),
                               .end = last,
                               .offset = notes_start + notes.size,
                               .page = kmem_alloc_array<std::uint32_t>(WORDS_OF_PAGE)};

    const int error = uvm_coredump_walkmap(p, coredump_getseghdrs_elf32, &headers);
    kmem_free_array(headers.page, WORDS_OF_PAGE);
    if (error)
        return error;
    if (headers.next != last)
        return ENOMEM; /* fewer than there were */
    *last = {.p_type = PT_NOTE,
             .p_offset = notes_start,
             .p_filesz = notes.size,
             .p_flags = PF_R,
             .p_align = 4};
    *size = headers.offset;
    return 0;
}

static int write_segments(void *cookie, std::span<const elf32_segment> segments)
{
    for (const elf32_segment &segment : segments) {
        if (segment.p_filesz == 0)
            continue;
        const off_t offset = coredump_offset(cookie);
        if (offset != segment.p_offset)
            panic("coredump: offset %lld != p_offset[%d] %lld", offset,
                  int(&segment - segments.data()), off_t{segment.p_offset});
        const auto contents = reinterpret_cast<const void *>(segment.p_vaddr);
        if (int error = coredump_write(cookie, UIO_USERSPACE, contents, segment.p_filesz))
            return error;
    }
    return 0;
}

static int write_file(lwp *l, void *cookie, const core_note_buffer &notes,
                      std::span<elf32_segment> table)
{
    const bool extended = table.size() >= PN_XNUM;
    const elf32_section numbers = {.sh_info = table.size()};
    const std::uint32_t before = sizeof(elf32_header) + (extended ? sizeof(numbers) : 0);
    const std::uint32_t notes_start = before + table.size_bytes();
    elf32_header header = {
        .e_ident = {0x7f, 'E', 'L', 'F', ELFCLASS32, ELFDATA2MSB, 1},
        .e_type = ET_CORE,
        .e_machine = EM_MIPS,
        .e_version = 1,
        .e_phoff = before,
        .e_ehsize = sizeof(header),
        .e_phentsize = sizeof(elf32_segment),
        .e_phnum = extended ? PN_XNUM : std::uint16_t(table.size()),
    };
    if (extended) {
        header.e_shoff = sizeof(header);
        header.e_shentsize = sizeof(numbers);
        header.e_shnum = 1;
    }
    coredump_elf32_setup(l, &header);

    std::uint32_t size;
    if (int error = describe_segments(l->l_proc, table, notes, notes_start, &size))
        return error;
    if (int error = coredump_create(cookie, size))
        return error;

    if (int error = coredump_write(cookie, UIO_SYSSPACE, &header, sizeof(header)))
        return error;
    if (extended)
        if (int error = coredump_write(cookie, UIO_SYSSPACE, &numbers, sizeof(numbers)))
            return error;
    if (int error = coredump_write(cookie, UIO_SYSSPACE, table.data(), table.size_bytes()))
        return error;
    if (coredump_offset(cookie) != notes_start)
        panic("coredump: offset %lld != notestart %lld", coredump_offset(cookie),
              off_t{notes_start});
    if (int error = coredump_write(cookie, UIO_SYSSPACE, notes.data, notes.size))
        return error;
    return write_segments(cookie, table.first(table.size() - 1));
}

int real_coredump_elf32(lwp *l, void *cookie)
{
    proc *p = l->l_proc;
    const unsigned nlwps = count_threads(p);
    core_note_buffer notes(note_size(sizeof(OWNER), sizeof(core_procinfo)) +
                           note_size(sizeof(OWNER), p->p_execsw->es_arglen) +
                           nlwps * NOTES_OF_THREAD);

    if (int error = save_notes(l, &notes, nlwps))
        return error;
    const std::size_t count = uvm_coredump_count_segs(p) + 1;
    auto table = kmem_zalloc_array<elf32_segment>(count);
    const int error = write_file(l, cookie, notes, {table, count});
    kmem_free_array(table, count);
    return error;
}
