/*
 * Moves bytes between a kernel buffer and memory given either by address space and address or by a
 * uio. copyin_vmspace and copyout_vmspace choose between a kernel copy, a copy in the current
 * process and the detour through uvm_io; the variants for a process or pid take a reference to the
 * address space and then call them. For a uio, UIO_READ takes bytes out of the kernel buffer and
 * UIO_WRITE puts them in, and what has been moved is consumed from the uio. uiomove may fail with
 * a part moved, while uiomove_now and uiomove_under_lock leave the uio as it was on failure.
 */
#include "uvm/uio.h"

#include "abi/errno.h"
#include "kern/cpu/info.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"

// Compares the pmap and not the vmspace, so whatever space runs on the kernel's pmap counts.
static inline bool is_kernel(const vmspace *vm)
{
    return vm->vm_map_.pmap == pmap_kernel();
}

/* The address space is neither the kernel's nor the current one. */
[[gnu::noinline]] static int copy_foreign(vmspace *vm, void *kernel, user_ptr<const void> user,
                                          std::size_t length, uio_rw direction)
{
    // The map is treated like a file: the foreign address becomes the offset, and the kernel
    // buffer is the segment to fill or drain. Address 0x5000 with length 0x100 gives offset 0x5000
    // and resid 0x100.
    iovec segment = {as_user_ptr(kernel), length};
    uio uio = {
        .uio_iov = &segment,
        .uio_iovcnt = 1,
        .uio_offset = off_t(user.address()),
        .uio_resid = length,
        .uio_rw = direction,
        .uio_vmspace = &vmspace0,
    };
    if (int error = uvm_io(&vm->vm_map_, &uio, 0))
        return error;
    /* What lies above the map is not moved, and is no error there. */
    return uio.uio_resid == 0 ? 0 : EFAULT;
}

int copyin_vmspace(vmspace *vm, user_ptr<const void> user, void *kernel, std::size_t length)
{
    if (length == 0)
        return 0;
    // Asked before the current process is: a kernel thread's own space may be the kernel's, and
    // copyin does not accept kernel addresses.
    if (is_kernel(vm))
        return kcopy(user.pointer(), kernel, length);
    if (vm == curproc()->p_vmspace)
        return copyin(user, kernel, length);
    return copy_foreign(vm, kernel, user, length, UIO_READ);
}

int copyout_vmspace(vmspace *vm, const void *kernel, user_ptr<void> user, std::size_t length)
{
    if (length == 0)
        return 0;
    if (is_kernel(vm))
        return kcopy(kernel, user.pointer(), length);
    if (vm == curproc()->p_vmspace)
        return copyout(kernel, user, length);
    // Casting const away does no harm, since UIO_WRITE only reads from the kernel buffer.
    return copy_foreign(vm, const_cast<void *>(kernel), user, length, UIO_WRITE);
}

// Ends at n or at uio_resid, whichever comes first: with n 100 and resid 60 it moves 60 and
// returns 0. After an error the pieces already moved stay consumed.
[[gnu::noinline]] static int move_pieces(void *buffer, std::size_t n, uio *uio)
{
    vmspace *vm = uio->uio_vmspace;
    const bool user = !is_kernel(vm);
    auto at = static_cast<char *>(buffer);

    KASSERT(uio->uio_rw == UIO_READ || uio->uio_rw == UIO_WRITE);
    while (n > 0 && uio->uio_resid > 0) {
        iovec *iov = uio->uio_iov;
        std::size_t piece = iov->iov_len;

        // Drops segments that were empty from the start as well as those used up by the previous
        // round.
        if (piece == 0) {
            KASSERT(uio->uio_iovcnt > 0);
            uio->uio_iov++;
            uio->uio_iovcnt--;
            continue;
        }
        if (piece > n)
            piece = n;
        if (user)
            preempt_point();
        const int error = uio->uio_rw == UIO_READ ? copyout_vmspace(vm, at, iov->iov_base, piece)
                                                  : copyin_vmspace(vm, iov->iov_base, at, piece);
        if (error)
            return error;

        uio_advance(uio, piece);
        at += piece;
        n -= piece;
    }
    return 0;
}

/* Nearly always, one piece of the current process's memory takes it all. */
int uiomove(void *buffer, std::size_t n, uio *uio)
{
    const iovec *iov = uio->uio_iov;

    // The kernel's space is excluded even when it is the current one, since copyin and copyout are
    // for user addresses. A wanted reschedule also takes the slow way, because the preemption
    // point is there.
    if (n > iov->iov_len || uio->uio_vmspace != curproc()->p_vmspace ||
        uio->uio_vmspace == &vmspace0 || curcpu()->ci_want_resched)
        return move_pieces(buffer, n, uio);
    const int error = uio->uio_rw == UIO_READ ? copyout(buffer, iov->iov_base, n)
                                              : copyin(iov->iov_base, buffer, n);
    if (error == 0)
        uio_advance(uio, n);
    return error;
}

/* All or nothing. What is not the kernel's is the current process's. */
[[gnu::noinline]] static int move_pieces_now(char *kernel, std::size_t n, uio *uio)
{
    const bool reads = uio->uio_rw == UIO_READ, user = !is_kernel(uio->uio_vmspace);
    std::size_t left = n;

    // This pass only copies and walks with its own pointer, so an error leaves the uio untouched,
    // though earlier pieces may already be written. It does not look at uio_iovcnt: the segments
    // must hold at least n bytes.
    for (const iovec *iov = uio->uio_iov; left > 0; iov++) {
        const std::size_t piece = min(left, std::size_t{iov->iov_len});
        char *const at = kernel + (n - left);
        void *const other = iov->iov_base.pointer();
        if (piece == 0)
            continue;
        if (int error = user    ? (reads ? copyout_now(at, iov->iov_base, piece)
                                         : copyin_now(iov->iov_base, at, piece))
                        : reads ? kcopy(at, other, piece)
                                : kcopy(other, at, piece))
            return error;
        left -= piece;
    }
    // Now that nothing can fail, the uio catches up. For n 100 and segments of 30, 0 and 80 it
    // advances 30, steps over two segments, and advances 70, leaving 10 in the last.
    while (n > 0) {
        for (; uio->uio_iov->iov_len == 0; uio->uio_iovcnt--)
            uio->uio_iov++;
        const std::size_t piece = min(n, std::size_t{uio->uio_iov->iov_len});
        uio_advance(uio, piece);
        n -= piece;
    }
    return 0;
}

int uiomove_now(void *buffer, std::size_t n, uio *uio)
{
    const iovec *iov = uio->uio_iov;

    if (n == 0)
        return 0;
    // Only memory of the current process is taken here; kernel segments are refused too, which is
    // why uiomove_under_lock handles them itself.
    if (uio->uio_vmspace != curproc()->p_vmspace || uio->uio_vmspace == &vmspace0)
        return EFAULT;
    if (n > iov->iov_len)
        return move_pieces_now(static_cast<char *>(buffer), n, uio);
    const int error = uio->uio_rw == UIO_READ ? copyout_now(buffer, iov->iov_base, n)
                                              : copyin_now(iov->iov_base, buffer, n);
    if (error == 0)
        uio_advance(uio, n);
    return error;
}

int uiomove_under_lock(void *buffer, std::size_t n, uio *uio)
{
    n = min(n, uio->uio_resid);
    if (uio->uio_vmspace == &vmspace0)
        return move_pieces_now(static_cast<char *>(buffer), n, uio);
    const int error = uiomove_now(buffer, n, uio);
    // The uio has not moved, so the same transfer can be tried again; uio_missing says how many
    // bytes it was about.
    if (error)
        uio->uio_missing = n;
    return error;
}

int uiomove_frombuf(void *buffer, std::size_t size, uio *uio)
{
    // Checked before the conversion to size_t, where a negative offset would turn into a huge one.
    if (uio->uio_offset < 0 || uio->uio_offset > off_t{UINT32_MAX})
        return EINVAL;
    const std::size_t offset = uio->uio_offset;
    // An offset at or past the end moves nothing and is no error, which a reader sees as end of
    // file. With size 100, offset 40 offers the last 60 bytes; if less is wanted, move_pieces
    // stops at uio_resid.
    if (offset >= size)
        return 0;
    return uiomove(static_cast<char *>(buffer) + offset, size - offset, uio);
}

int ureadc(int c, uio *uio)
{
    if (uio->uio_resid == 0)
        panic("ureadc: non-positive resid");
    // Empty segments are consumed on the way to one with room. Running out of them while uio_resid
    // is not zero means a broken uio, hence the panic.
    for (;; uio->uio_iov++, uio->uio_iovcnt--) {
        if (uio->uio_iovcnt <= 0)
            panic("ureadc: non-positive iovcnt");
        if (uio->uio_iov->iov_len > 0)
            break;
    }

    iovec *iov = uio->uio_iov;
    const auto to = iov->iov_base.as<unsigned char>();
    if (is_kernel(uio->uio_vmspace))
        *to.pointer() = c;
    else if (int error = ustore_char(to, c))
        return error;

    // Base, length, offset and resid must change together, and only after the store worked: a
    // failed one leaves the byte still to be delivered.
    iov->iov_base = to + 1;
    iov->iov_len--;
    uio->uio_offset++;
    uio->uio_resid--;
    return 0;
}

void uio_setup_sysspace(uio *uio)
{
    uio->uio_vmspace = &vmspace0;
}

int copyin_proc(proc *p, user_ptr<const void> user, void *kernel, std::size_t length)
{
    // The guard keeps the reference until the copy is over, so the address space cannot go away
    // even if the process exits meanwhile.
    vmspace_guard vm;
    if (int error = proc_vmspace_getref(p, vm.place()))
        return error;
    return copyin_vmspace(vm, user, kernel, length);
}

int copyout_proc(proc *p, const void *kernel, user_ptr<void> user, std::size_t length)
{
    vmspace_guard vm;
    if (int error = proc_vmspace_getref(p, vm.place()))
        return error;
    return copyout_vmspace(vm, kernel, user, length);
}

static int get_vmspace(pid_t pid, vmspace **vm)
{
    // proc_lock keeps the process found from vanishing until the reference is taken. Both locks
    // are gone on return, so the caller's copy, which may sleep on a page fault, runs without
    // them.
    mutex_guard guard(proc_lock);
    proc *p = proc_find(pid);
    if (!p)
        return ESRCH;
    mutex_guard process_guard(*p->p_lock);
    return proc_vmspace_getref(p, vm);
}

int copyin_pid(pid_t pid, user_ptr<const void> user, void *kernel, std::size_t length)
{
    vmspace_guard vm;
    if (int error = get_vmspace(pid, vm.place()))
        return error;
    return copyin_vmspace(vm, user, kernel, length);
}

int ioctl_copyin(int ioctlflags, user_ptr<const void> from, void *to, std::size_t length)
{
    // With FKIOCTL the ioctl comes from inside the kernel and its pointers are kernel addresses,
    // which copyin would refuse.
    return ioctlflags & FKIOCTL ? kcopy(from.pointer(), to, length) : copyin(from, to, length);
}

int ioctl_copyout(int ioctlflags, const void *from, user_ptr<void> to, std::size_t length)
{
    return ioctlflags & FKIOCTL ? kcopy(from, to.pointer(), length) : copyout(from, to, length);
}
