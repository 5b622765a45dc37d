/*
 * Declares waiting on sets of descriptors, kept as bits.
 */
#pragma once

#include "abi/types.h"
#include <signal.h>

/* Eight words of 32 bits: descriptors 0 to 255 fit. */
struct fd_set {
    std::uint32_t bits[8];
};

#define FD_ZERO(set)      (*(set) = {})
/* Descriptor 33 is bit 1 of word 1; fd is evaluated twice. */
#define FD_SET(fd, set)   ((set)->bits[(fd) / 32] |= 1u << (fd) % 32)
#define FD_ISSET(fd, set) ((set)->bits[(fd) / 32] >> (fd) % 32 & 1)

extern "C" {
int select(int count, fd_set *in, fd_set *out, fd_set *except, timeval *limit);
int pselect(int count, fd_set *in, fd_set *out, fd_set *except, const timespec *limit,
            const sigset_t *);
}
