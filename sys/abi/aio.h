/* Asynchronous I/O: requests that a program leaves with the kernel and asks about later. */
#pragma once

#include "abi/sigevent.h"

/* The kernel writes the last three fields, and the count of bytes when they are moved. */
struct aiocb {
    off_t aio_offset;
    vaddr_t aio_buf;
    std::uint32_t aio_nbytes;
    std::int32_t aio_fildes;
    std::int32_t aio_lio_opcode;
    std::int32_t aio_reqprio;
    sigevent aio_sigevent;
    std::int32_t _state;
    std::int32_t _errno;
    std::int32_t _retval;
};

static_assert(sizeof(aiocb) == 64);

/* `_state`. */
enum : std::int32_t {
    JOB_NONE = 0,
    JOB_WIP = 1,
    JOB_DONE = 2,
};

/* `aio_lio_opcode`. */
enum : std::int32_t {
    LIO_NOP = 0,
    LIO_WRITE = 1,
    LIO_READ = 2,
};

/* Whether lio_listio() waits for its requests. */
enum : std::int32_t {
    LIO_NOWAIT = 0,
    LIO_WAIT = 1,
};

/* What aio_cancel() found. */
enum : std::int32_t {
    AIO_CANCELED = 1,
    AIO_NOTCANCELED = 2,
    AIO_ALLDONE = 3,
};
