/* Segments of memory, as readv() and writev() take them. */
#pragma once

#include "abi/types.h"

struct iovec {
    void *iov_base;
    std::uint32_t iov_len;
};

inline constexpr int IOV_MAX = 1024;
