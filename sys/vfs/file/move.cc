/*
 * Moves data between file operations and a program's memory, bringing missing pages between two
 * calls of an operation and not during one. An operation that meets a missing page stops and sets
 * `uio_missing`; vn_bring_and_move() then faults the pages in and calls it again, and takes a
 * kernel buffer when a round has moved nothing. vn_move_each_part() cuts a long request into parts
 * and sends each through the same path. What ties the steps together is the uio: `uio_resid` shows
 * both what is left and whether there was progress.
 */
#include "vfs/file/move.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/fault/fault.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"
#include "uvm/pager/pager.h"
#include <utility>

/* What goes by way of the kernel's memory at a time. */
static constexpr std::size_t PART = VN_WHOLE_WRITE;

void request_pieces::copy_all()
{
    all_ = kmem_alloc_array<iovec>(count_);
    memcpy(all_, first_, count_ * sizeof(iovec));
}

void request_pieces::free_all()
{
    kmem_free_array(all_, count_);
}

// The pieces go back into the caller's own array, which must still exist. A single piece comes
// from `one_`, since `all_` is not set then. `uio_resid` and `uio_offset` stay as they are.
void request_pieces::put_back(uio *uio) const
{
    uio->uio_iov = first_;
    uio->uio_iovcnt = count_;
    memcpy(first_, count_ > 1 ? all_ : &one_, count_ * sizeof(iovec));
}

static vaddr_t next_page(vaddr_t va)
{
    return trunc_page(va) + PAGE_SIZE;
}

bool vn_has_addresses(const uio *uio)
{
    if (uio->uio_vmspace == &vmspace0)
        return true;
    vm_map *map = &uio->uio_vmspace->vm_map_;
    map_read_guard guard(map);
    for (int i = 0; i < uio->uio_iovcnt; i++) {
        const vaddr_t start = uio->uio_iov[i].iov_base.address();
        const vaddr_t end = start + uio->uio_iov[i].iov_len;
        // An empty piece touches no memory, so its address does not matter.
        if (end != start &&
            !uvm_map_checkprot(map, trunc_page(start), round_page(end), VM_PROT_READ))
            return false;
    }
    return true;
}

static bool can_be_read(vaddr_t va)
{
    char byte;
    return copyin_now(user_ptr<const void>(va), &byte, 1) == 0;
}

bool vn_has_pages(uio *uio)
{
    if (uio->uio_vmspace == &vmspace0)
        return true;
    std::size_t there = 0;
    for (int i = 0; i < uio->uio_iovcnt && there < VN_LONGEST_PART; i++) {
        const iovec &iov = uio->uio_iov[i];
        const vaddr_t start = iov.iov_base.address();
        const vaddr_t end = start + min(std::size_t{iov.iov_len}, VN_LONGEST_PART - there);
        // One byte tried stands for its whole page. With an aligned start, 300 KiB to move and the
        // third page of 4 KiB missing, `uio_missing` becomes 8 + 128 = 136 KiB.
        for (vaddr_t va = start; va < end; va = next_page(va))
            if (!can_be_read(va)) {
                /* With that page: who names a bad address shall hear of it before all else. */
                uio->uio_missing = min(uio->uio_resid, there + (va - start) + VN_LONGEST_PART);
                return false;
            }
        there += iov.iov_len;
    }
    return true;
}

static int bring_pages(const uio *uio, std::size_t length)
{
    // A read from the file stores into the program's memory, hence the opposite access.
    const vm_prot_t access = uio->uio_rw == UIO_READ ? VM_PROT_WRITE : VM_PROT_READ;
    proc *p = curproc();
    vmspace *vm = p->p_vmspace;

    // The number of pieces is not checked here: `length` must not exceed what they hold together.
    for (const iovec *iov = uio->uio_iov; length > 0; iov++) {
        const vaddr_t start = iov->iov_base.address();
        const std::size_t piece = min(length, std::size_t{iov->iov_len});
        if (start + piece < start)
            return EFAULT;
        for (vaddr_t va = start; va < start + piece; va = next_page(va)) {
            // This shortcut is for loads alone. A page that can be read may still need a fault
            // before it can be stored to.
            if (access == VM_PROT_READ && can_be_read(va))
                continue; /* it came with another one */
            if (int error = uvm_fault_internal(&vm->vm_map_, trunc_page(va), access, 0))
                return error;
            if (va >= vm->vm_stacklimit)
                uvm_grow(p, va);
        }
        length -= piece;
    }
    return 0;
}

/* `*done`: the file's end came, or an error. */
static int move_by_copy(uio *uio, std::size_t length, move_operation *operation, void *context,
                        bool *done)
{
    const std::size_t before = uio->uio_resid;
    const bool writes = uio->uio_rw == UIO_WRITE;
    char *const copy = kmem_alloc_array<char>(length);
    buffer_uio part(uio->uio_rw, copy, length, uio->uio_offset);

    int error = writes ? uiomove(copy, length, uio) : 0;
    if (error == 0)
        error = operation(context, &part);
    const std::size_t moved = length - part.uio_resid;
    if (!writes && moved > 0)
        if (int failed = uiomove(copy, moved, uio))
            error = failed;
    kmem_free_array(copy, length);
    // uiomove() has counted the whole buffer as taken. If the file took 40 of 64 KiB, only 40 may
    // be missing from `uio_resid`. The pieces are not wound back, which is why a short move sets
    // `*done`.
    if (writes)
        uio->uio_resid = before - moved;
    uio->uio_offset = part.uio_offset;
    *done = error || moved < length;
    return error;
}

/* The pages are brought first. If they do not stay, a part goes by copy, and the rest as before. */
int vn_bring_and_move(uio *uio, in_parts parts, int error, move_operation *operation, void *context)
{
    std::size_t brought_at = 0;
    while (uio->uio_missing > 0 && (error == 0 || error == EFAULT) && !is_killed(curlwp)) {
        const std::size_t missing = std::exchange(uio->uio_missing, 0);
        error = bring_pages(uio, missing);
        if (error)
            break;
        // Nothing has moved since the pages were last brought, so they did not stay. At first
        // `brought_at` is 0, which no request with bytes left can equal, so the direct way is
        // tried before the copy.
        if (uio->uio_resid == brought_at) {
            const bool whole = parts == in_parts::no;
            bool done;
            error = move_by_copy(uio, min(uio->uio_resid, whole ? max(missing, PART) : PART),
                                 operation, context, &done);
            if (done || whole || uio->uio_resid == 0)
                break;
        }
        brought_at = uio->uio_resid;
        error = operation(context, uio);
    }
    return error;
}

int vn_move_each_part(uio *uio, move_operation *operation, void *context)
{
    std::size_t left = uio->uio_resid;
    int error = 0;
    while (error == 0 && left > 0 && !is_killed(curlwp)) {
        // 300 KiB go as 128, 128 and 44. The operation sees a uio that ends with the part, and
        // `left` keeps the true remainder until it is put back below.
        const std::size_t length = min(left, VN_LONGEST_PART);
        uio->uio_resid = length;
        error = vn_move(uio, in_parts::yes, [=](::uio *part) { return operation(context, part); });
        left -= length - uio->uio_resid;
        if (uio->uio_resid > 0)
            break; /* the file has ended */
        end_part_of_call();
    }
    uio->uio_resid = left;
    return error;
}
