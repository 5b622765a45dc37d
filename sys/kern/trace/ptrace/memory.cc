/* Reading and writing the memory of a traced process. */
#include "abi/errno.h"
#include "abi/ps_strings.h"
#include "kern/exec/exec_image.h"
#include "kern/process/report/inspect.h"
#include "kern/thread/head.h"
#include "kern/thread/ras.h"
#include "kern/trace/ptrace/ptrace.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "machine/pmap_md.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

/* The uio's offset is the address in the process. What lies above its memory is not moved. */
static int process_domem(proc *p, uio *uio)
{
    const auto start = vaddr_t(uio->uio_offset);
    vmspace_guard vm;

    // An empty transfer succeeds at once, without asking for the address space.
    if (uio->uio_resid == 0)
        return 0;
    // The reference keeps the address space in being while uvm_io works on it, even if the locks
    // of the process are free.
    if (int error = proc_vmspace_getref(p, vm.place()))
        return error;
    const int error = uvm_io(&vm->vm_map_, uio, 0);
    // The offset advances with the bytes, so this counts them even after an error midway: from
    // 0x1000 to 0x1800 makes 0x800.
    const vsize_t moved = vaddr_t(uio->uio_offset) - start;
    // What was written may be code, and the processor must not run stale instructions. After a
    // partial write this covers just the part that changed.
    if (uio->uio_rw == UIO_WRITE && moved > 0)
        pmap_procwr(p, start, moved);
    return error;
}

/* Turn a place in the auxiliary vector into an address. It lies below the record of the strings. */
static int find_in_auxv(proc *p, ptrace_io *io)
{
    const std::size_t size = p->p_execsw->es_arglen;
    ps_strings strings;

    // An offset equal to size passes and ends with a length of 0. A larger one would make size -
    // piod_offs below wrap around.
    if (io->piod_offs > size)
        return EIO;
    if (int error = copyin_psstrings(p, &strings))
        return error;
    // One more than ps_nenvstr skips the null pointer that ends the environment. With 8-byte
    // pointers, ps_envstr 0x1000 and 3 strings, the vector starts at 0x1000 + 4 * 8 = 0x1020.
    const vaddr_t vector =
        strings.ps_envstr + (vaddr_t(strings.ps_nenvstr) + 1) * sizeof(vaddr_t) + io->piod_offs;
    // The process can have altered these values. A place above p_psstrp would make the subtraction
    // below wrap around.
    if (!strings.ps_envstr || vector > p->p_psstrp)
        return EIO;
    io->piod_len = min(io->piod_len, min(size - io->piod_offs, p->p_psstrp - vector));
    io->piod_offs = vector;
    return 0;
}

/* `vm`: whose memory the other side is in. The length becomes what was moved. */
static int ptrace_doio(proc *p, ptrace_io *io, vmspace *vm)
{
    // find_in_auxv changes this copy, so the caller's record keeps the offset that it came with.
    ptrace_io asked = *io;
    bool writes = false;

    switch (io->piod_op) {
    case PIOD_READ_DATA:
    case PIOD_READ_TEXT:
        break;
    case PIOD_WRITE_DATA:
    case PIOD_WRITE_TEXT:
        if (p->p_raslist && ras_lookup(p, io->piod_offs) != RAS_NOWHERE)
            return EACCES;
        writes = true;
        break;
    case PIOD_READ_AUXV:
        if (int error = find_in_auxv(p, &asked))
            return error;
        break;
    default:
        return EINVAL;
    }
    buffer_uio uio(writes ? UIO_WRITE : UIO_READ, reinterpret_cast<void *>(asked.piod_addr),
                   asked.piod_len, off_t{asked.piod_offs});
    uio.uio_vmspace = vm;
    const int error = process_domem(p, &uio);
    io->piod_len = asked.piod_len - uio.uio_resid;
    return error;
}

// The word lies in the kernel, hence vmspace0 as the other side.
static int move_word(ptrace_request &r, std::int32_t operation, std::uint32_t *word)
{
    ptrace_io io = {.piod_op = operation,
                    .piod_offs = r.address,
                    .piod_addr = reinterpret_cast<vaddr_t>(word),
                    .piod_len = sizeof(*word)};

    if (int error = ptrace_doio(r.target, &io, &vmspace0))
        return error;
    // Part of a word is no answer, so a short transfer without an error becomes EFAULT.
    return io.piod_len == sizeof(*word) ? 0 : EFAULT;
}

int ptrace_read_word(ptrace_request &r)
{
    // Zero beforehand, because the result is stored even when the read fails.
    std::uint32_t word = 0;
    const int error = move_word(r, PIOD_READ_DATA, &word);

    *r.result = word;
    return error;
}

int ptrace_write_word(ptrace_request &r)
{
    std::uint32_t word = r.data;
    return move_word(r, PIOD_WRITE_DATA, &word);
}

int ptrace_io_request(ptrace_request &r)
{
    const user_ptr<ptrace_io> record(r.address);
    ptrace_io io;

    if (r.data != 0 && r.data != sizeof(io))
        return EINVAL;
    if (int error = copyin(record, &io))
        return error;
    if (io.piod_len == 0)
        return EINVAL;
    // On an error the record is not copied out, so the debugger does not learn how much was moved.
    if (int error = ptrace_doio(r.target, &io, proc_of(r.l)->p_vmspace))
        return error;
    return copyout(io, record);
}
