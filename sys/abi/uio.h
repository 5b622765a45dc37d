/*
 * Segments of memory, as programs hand them to readv() and writev(). In the kernel an address of
 * a program is a type of its own, and so is this record: see `uvm/uio.h`.
 */
#pragma once

#include "abi/limits.h"
#include "abi/types.h"

struct iovec {
    void *iov_base;
    std::uint32_t iov_len;
};
