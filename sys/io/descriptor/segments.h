/*
 * Transfers of several pieces, as readv(), sendmsg() and their like describe them.
 */
#pragma once

#include "abi/limits.h"
#include "io/descriptor/call_buffer.h"
#include "uvm/uio.h"

struct file;

/* The whole transfer. For who traces the process, it remembers the pieces as they were. */
class segment_transfer
{
public:
    /* EINVAL, also if it is too long. ENOMEM. */
    int begin(user_ptr<const iovec>, int count, bool system, uio_rw);
    std::size_t moved() const { return total_ - uio.uio_resid; }
    void trace(int fd, int error) const;

    ::uio uio;

private:
    call_buffer<iovec, 8> segments_;
    call_buffer<iovec, 1> before_;
    std::size_t total_;
};

extern "C" {
/*
 * What a call reports after a failure. What was moved is not lost: then it may succeed with less
 * than it was asked for. Writing to nobody has a signal sent.
 */
int file_transfer_error(file *, int error, uio_rw, bool moved);

/*
 * A write has failed, perhaps because the process has to stop. Then it does so here, and the rest
 * can be written afterwards; unless others have the descriptors, too, and may wait for this one.
 */
bool writes_on_after_stop(int error, bool moved);
}
