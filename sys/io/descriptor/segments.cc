/*
 * Prepares a transfer of several pieces and reports it to a tracer. begin() takes the list from
 * user memory, or in place for a system caller, adds up the lengths and fills `uio`; moved() then
 * follows from what is left there. trace() comes after the transfer and shows the list as it was
 * before.
 */
#include "io/descriptor/segments.h"
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"

static constexpr std::size_t LONGEST = 0x7fffffff; /* results have a sign */

static int add_up(const iovec *iov, int count, std::size_t *total)
{
    *total = 0;
    for (int i = 0; i < count; i++) {
        // Compared by subtraction, as a sum could wrap: `*total` never exceeds LONGEST, so the
        // right side cannot go below zero.
        if (iov[i].iov_len > LONGEST - *total)
            return EINVAL;
        *total += iov[i].iov_len;
    }
    return 0;
}

int segment_transfer::begin(user_ptr<const iovec> iovp, int count, bool system, uio_rw direction)
{
    iovec *pieces = const_cast<iovec *>(iovp.pointer());

    if (!system) {
        if (count < 0 || count > IOV_MAX)
            return EINVAL;
        if (int error = segments_.fetch(iovp, count))
            return error;
        pieces = segments_.first;
    }
    if (int error = add_up(pieces, count, &total_))
        return error;
    if (ktrace_on && count > 0 && ktr_point(KTR_GENIO)) {
        if (int error = before_.make_room(count))
            return error;
        // The transfer uses up the entries of `pieces` as it advances, so a tracer needs a copy
        // made now.
        memcpy(before_.first, pieces, count * sizeof(iovec));
    }
    uio = {
        .uio_iov = pieces,
        .uio_iovcnt = count,
        .uio_resid = total_,
        .uio_rw = direction,
        .uio_vmspace = curproc()->p_vmspace,
    };
    return 0;
}

void segment_transfer::trace(int fd, int error) const
{
    // Without a copy from begin() there is nothing to report.
    if (before_.first)
        ktr_geniov(fd, uio.uio_rw, before_.first, moved(), error);
}
