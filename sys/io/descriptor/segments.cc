#include "io/descriptor/segments.h"
#include "abi/errno.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/trace/ktrace.h"

static constexpr std::size_t LONGEST = 0x7fffffff; /* results have a sign */

int segments::get(user_ptr<const iovec> iovp, int count, bool system)
{
    if (system) {
        first = const_cast<iovec *>(iovp.pointer());
        return 0;
    }
    if (count < 0 || count > IOV_MAX)
        return EINVAL;
    first = few_;
    if (count > FEW)
        allocate(count);
    return copyin(iovp, first, count * sizeof(iovec));
}

void segments::copy(const iovec *from, int count)
{
    allocate(count);
    memcpy(first, from, count * sizeof(iovec));
}

void segments::allocate(int count)
{
    first = allocated_ = kmem_alloc_array<iovec>(count);
    count_ = count;
}

static int add_up(const iovec *iov, int count, std::size_t *total)
{
    *total = 0;
    for (int i = 0; i < count; i++) {
        if (iov[i].iov_len > LONGEST - *total)
            return EINVAL;
        *total += iov[i].iov_len;
    }
    return 0;
}

int segment_transfer::begin(user_ptr<const iovec> iovp, int count, bool system, uio_rw direction)
{
    if (int error = segments_.get(iovp, count, system))
        return error;
    if (int error = add_up(segments_.first, count, &total_))
        return error;
    if (ktrace_on && count > 0 && ktr_point(KTR_GENIO))
        before_.copy(segments_.first, count);
    uio = {
        .uio_iov = segments_.first,
        .uio_iovcnt = count,
        .uio_resid = total_,
        .uio_rw = direction,
        .uio_vmspace = curproc()->p_vmspace,
    };
    return 0;
}

void segment_transfer::trace(int fd, int error) const
{
    if (before_.first)
        ktr_geniov(fd, uio.uio_rw, before_.first, moved(), error);
}
