/* The calls of asynchronous I/O. The module brings them along. */
#pragma once

#include "abi/aio.h"
#include "kern/base/user_ptr.h"

struct lwp;

/* With a null record, all queued requests for the descriptor are meant. */
struct sys_aio_cancel_args {
    std::int32_t fildes;
    user_ptr<aiocb> aiocbp;
};

/* Shared by the calls that need nothing but the record: read, write, error and return. */
struct aiocb_args {
    user_ptr<aiocb> aiocbp;
};

struct sys_aio_fsync_args {
    std::int32_t op;
    user_ptr<aiocb> aiocbp;
};

/* The event is read only for LIO_NOWAIT, and may be null. Entries of the list may be null too. */
struct sys_lio_listio_args {
    std::int32_t mode;
    user_ptr<const user_ptr<aiocb>> list;
    std::int32_t nent;
    user_ptr<const sigevent> sig;
};

/* A null timeout waits without limit. */
struct sys___aio_suspend50_args {
    user_ptr<const user_ptr<aiocb>> list;
    std::int32_t nent;
    user_ptr<const timespec> timeout;
};

extern "C" {
/* The int is an error number; what the program gets as the call's value goes through the last
   argument. */
int sys_aio_cancel(lwp *, const sys_aio_cancel_args *, register_t *);
int sys_aio_error(lwp *, const aiocb_args *, register_t *);
int sys_aio_fsync(lwp *, const sys_aio_fsync_args *, register_t *);
int sys_aio_read(lwp *, const aiocb_args *, register_t *);
int sys_aio_return(lwp *, const aiocb_args *, register_t *);
int sys_aio_write(lwp *, const aiocb_args *, register_t *);
int sys_lio_listio(lwp *, const sys_lio_listio_args *, register_t *);
int sys___aio_suspend50(lwp *, const sys___aio_suspend50_args *, register_t *);
}
