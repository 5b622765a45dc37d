/*
 * Transfers of several pieces, as readv(), sendmsg() and their like describe them.
 */
#pragma once

#include "abi/limits.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"

struct file;

/* Where they are, or a copy, on the stack if they are few. */
class segments
{
public:
    segments() = default;
    ~segments()
    {
        if (allocated_)
            kmem_free_array(allocated_, count_);
    }
    segments(const segments &) = delete;
    segments &operator=(const segments &) = delete;

    int get(user_ptr<const iovec>, int count, bool system); /* EINVAL */
    void copy(const iovec *, int count);

    iovec *first = nullptr;

private:
    void allocate(int count);

    static constexpr int FEW = 8;
    iovec few_[FEW];
    iovec *allocated_ = nullptr;
    int count_ = 0;
};

/* The whole transfer. For who traces the process, it remembers the pieces as they were. */
class segment_transfer
{
public:
    /* EINVAL, also if it is too long. */
    int begin(user_ptr<const iovec>, int count, bool system, uio_rw);
    std::size_t moved() const { return total_ - uio.uio_resid; }
    void trace(int fd, int error) const;

    ::uio uio;

private:
    segments segments_;
    segments before_;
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
