/* Reading and writing by descriptor. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/signal.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/segments.h"
#include "io/descriptor/syscalls.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace.h"
#include "uvm/uio.h"

static constexpr std::size_t LONGEST = 0x7fffffff; /* the result has a sign */

[[gnu::noinline]] int file_transfer_error(file *fp, int error, uio_rw direction, bool moved)
{
    /* What was moved is not lost: the call succeeds with less than it was asked for. */
    if (moved && (error == ERESTART || error == EINTR || error == EWOULDBLOCK))
        return 0;
    if (direction == UIO_WRITE && error == EPIPE && !(fp->f_flag & FNOSIGPIPE)) {
        mutex_guard guard(proc_lock);
        psignal(curproc(), SIGPIPE);
    }
    return error;
}

/* How many bytes were moved goes to the result, after a failure too. */
static inline int file_transfer(file *fp, uio *uio, off_t *offset, int flags, register_t *result)
{
    const std::size_t count = uio->uio_resid;
    const uio_rw direction = uio->uio_rw;
    const auto operation = direction == UIO_READ ? fp->f_ops->fo_read : fp->f_ops->fo_write;

    int error = operation(fp, offset, uio, fp->f_cred, flags);
    const std::size_t moved = count - uio->uio_resid;
    if (error != 0)
        error = file_transfer_error(fp, error, direction, moved != 0);
    *result = moved;
    return error;
}

/* With the descriptor held. */
static inline int transfer_one(int fd, file *fp, user_ptr<void> buffer, std::size_t count,
                               off_t *offset, int flags, register_t *result, uio_rw direction)
{
    if (count > LONGEST)
        return EINVAL;

    iovec segment = {buffer, count};
    uio uio = {
        .uio_iov = &segment,
        .uio_iovcnt = 1,
        .uio_resid = count,
        .uio_rw = direction,
        .uio_vmspace = curproc()->p_vmspace,
    };
    const int error = file_transfer(fp, &uio, offset, flags, result);
    if (ktrace_on)
        ktr_genio(fd, direction, buffer, *result, error);
    return error;
}

int dofileread(int fd, file *fp, user_ptr<void> buffer, std::size_t count, off_t *offset, int flags,
               register_t *result)
{
    fd_guard guard(fd, fp);
    return transfer_one(fd, fp, buffer, count, offset, flags, result, UIO_READ);
}

int dofilewrite(int fd, file *fp, user_ptr<const void> buffer, std::size_t count, off_t *offset,
                int flags, register_t *result)
{
    fd_guard guard(fd, fp);
    return transfer_one(fd, fp, buffer.as<void>(), count, offset, flags, result, UIO_WRITE);
}

/* Null unless the descriptor is open for this. */
static inline file *get_open_for(int fd, unsigned mode)
{
    fd_guard fp(fd);
    return (fp && (fp->f_flag & mode)) ? fp.keep() : nullptr;
}

static inline int call_any(int fd, unsigned mode, user_ptr<void> buffer, std::size_t count,
                           register_t *result)
{
    fd_guard fp(fd, get_open_for(fd, mode));
    return fp ? transfer_one(fd, fp, buffer, count, &fp->f_offset, FOF_UPDATE_OFFSET, result,
                             mode == FREAD ? UIO_READ : UIO_WRITE)
              : EBADF;
}

[[gnu::noinline]] int read_any(file *, const sys_read_args *args, register_t *result)
{
    return call_any(args->fd, FREAD, args->buf, args->nbyte, result);
}

[[gnu::noinline]] int write_any(file *, const sys_write_args *args, register_t *result)
{
    return call_any(args->fd, FWRITE, args->buf.as<void>(), args->nbyte, result);
}

/*
 * The calls that programs make most. A process with one thread need not hold the descriptor: who
 * could close it is busy here, and only that thread could start another one. The call's record
 * keeps what is needed after the transfer, since each value in a register must be saved.
 */
template <uio_rw direction, class Arguments>
static inline int call_own(file *fp, const Arguments *args, register_t *result)
{
    iovec segment = {args->buf.template as<void>(), args->nbyte};
    uio uio = {
        .uio_iov = &segment,
        .uio_iovcnt = 1,
        .uio_resid = segment.iov_len,
        .uio_rw = direction,
        .uio_vmspace = curproc()->p_vmspace,
    };
    const auto operation = direction == UIO_READ ? fp->f_ops->fo_read : fp->f_ops->fo_write;
    int error = operation(fp, &fp->f_offset, &uio, fp->f_cred, FOF_UPDATE_OFFSET);
    *result = args->nbyte - uio.uio_resid;
    if (error != 0)
        error = file_transfer_error(fp, error, direction, *result != 0);
    return error;
}

[[gnu::noinline]] int read_own(file *fp, const sys_read_args *args, register_t *result)
{
    return call_own<UIO_READ>(fp, args, result);
}

[[gnu::noinline]] int write_own(file *fp, const sys_write_args *args, register_t *result)
{
    return call_own<UIO_WRITE>(fp, args, result);
}

/* The file that the current thread has to itself, unless there is more to do than to use it. */
static inline file *find_own(unsigned fd, unsigned mode, std::size_t count)
{
    file *fp = fd_find_own(curlwp->l_fd, fd);
    return fp && fp->f_flag & mode && count <= LONGEST && !ktrace_on ? fp : nullptr;
}

int sys_read(lwp *, const sys_read_args *args, register_t *result)
{
    file *fp = find_own(args->fd, FREAD, args->nbyte);
    const auto operation = (fp != nullptr) ? fp->f_ops->fo_read_own : read_any;
    return operation(fp, args, result);
}

int sys_write(lwp *, const sys_write_args *args, register_t *result)
{
    file *fp = find_own(args->fd, FWRITE, args->nbyte);
    const auto operation = (fp != nullptr) ? fp->f_ops->fo_write_own : write_any;
    return operation(fp, args, result);
}

static int choose_offset(file *fp, off_t **offset)
{
    if (!*offset) {
        *offset = &fp->f_offset;
        return 0;
    }
    KASSERT_TEXT(*offset != &fp->f_offset, "offset != &fp->f_offset");
    if (!fp->f_ops->fo_seek)
        return ESPIPE;
    return fp->f_ops->fo_seek(fp, **offset, SEEK_SET, nullptr, 0);
}

static int transfer_many(int fd, file *fp, const iovec *iovp, int count, off_t *offset, int flags,
                         register_t *result, uio_rw direction)
{
    segment_transfer data;

    if (int error = choose_offset(fp, &offset))
        return error;
    if (int error = data.begin(as_user_ptr(iovp), count, flags & FOF_IOV_SYSSPACE, direction))
        return error;
    const int error = file_transfer(fp, &data.uio, offset, flags, result);
    data.trace(fd, error);
    return error;
}

int do_filereadv(int fd, const iovec *iovp, int count, off_t *offset, int flags, register_t *result)
{
    if (count == 0)
        return EINVAL;
    fd_guard fp(fd, get_open_for(fd, FREAD));
    return fp ? transfer_many(fd, fp, iovp, count, offset, flags, result, UIO_READ) : EBADF;
}

int do_filewritev(int fd, const iovec *iovp, int count, off_t *offset, int flags,
                  register_t *result)
{
    if (count == 0)
        return EINVAL;
    fd_guard fp(fd, get_open_for(fd, FWRITE));
    return fp ? transfer_many(fd, fp, iovp, count, offset, flags, result, UIO_WRITE) : EBADF;
}

int sys_readv(lwp *, const sys_readv_args *args, register_t *result)
{
    return do_filereadv(args->fd, args->iovp.pointer(), args->iovcnt, nullptr, FOF_UPDATE_OFFSET,
                        result);
}

int sys_writev(lwp *, const sys_writev_args *args, register_t *result)
{
    return do_filewritev(args->fd, args->iovp.pointer(), args->iovcnt, nullptr, FOF_UPDATE_OFFSET,
                         result);
}
