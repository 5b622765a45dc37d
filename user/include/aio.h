/*
 * Declares asynchronous input and output: a call starts the work on a control block, aio_error()
 * tells its state, and aio_return() fetches its result.
 */
#pragma once

#include "abi/aio.h"

extern "C" {
int aio_read(aiocb *);
int aio_write(aiocb *);
int aio_fsync(int operation, aiocb *);
int aio_error(const aiocb *);
ssize_t aio_return(aiocb *);
int aio_cancel(int fd, aiocb *);
int aio_suspend(const aiocb *const *, int count, const timespec *) asm("__aio_suspend50");
int lio_listio(int mode, aiocb *const *, int count, sigevent *);
}
