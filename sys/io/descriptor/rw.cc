/* Reading and writing by descriptor. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/signal.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/segments.h"
#include "io/descriptor/syscalls.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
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
    // EPIPE is not among the errors hidden above, so the signal comes even after a part was moved.
    // It goes to the calling thread, and the error is returned all the same.
    if (direction == UIO_WRITE && error == EPIPE && !(fp->f_flag & FNOSIGPIPE)) {
        mutex_guard guard(proc_lock);
        psignal_thread(curlwp, SIGPIPE);
    }
    return error;
}

/* Files say ERESTART for other reasons, too: a terminal that is closed would do so for ever. */
static bool has_to_stop()
{
    lwp *l = curlwp;
    lwp_lock(l);
    const bool stops = must_not_sleep(l);
    lwp_unlock(l);
    return stops;
}

// Decides whether an interrupted write may go on by itself, and does the stop as part of the
// answer: stop_here() comes last so that it runs only if the other tests hold. With nothing moved,
// ERESTART is left to the caller. The table must have no other user, who could close the
// descriptor during the stop; with p_aio set two references are expected, otherwise one.
bool writes_on_after_stop(int error, bool moved)
{
    const unsigned own = curproc()->p_aio ? 2 : 1; /* the worker closes no descriptors */
    return error == ERESTART && moved && curlwp->l_fd->fd_refcnt == own && has_to_stop() &&
           stop_here(error) == 0;
}

/* How many bytes were moved goes to the result, after a failure too. */
static inline int file_transfer(file *fp, uio *uio, off_t *offset, int flags, register_t *result)
{
    const std::size_t count = uio->uio_resid;
    const uio_rw direction = uio->uio_rw;
    const auto operation = direction == UIO_READ ? fp->f_ops->fo_read : fp->f_ops->fo_write;

    int error = operation(fp, offset, uio, fp->f_cred, flags);
    // What is left tells what was moved: 100 asked for and 40 left make 60.
    const std::size_t moved = count - uio->uio_resid;
    if (error != 0)
        error = file_transfer_error(fp, error, direction, moved != 0);
    *result = moved;
    return error;
}

/* Null unless the descriptor is open for this. */
static inline file *get_open_for(int fd, unsigned mode)
{
    // keep() passes the hold on to the caller; otherwise the guard gives it up on return.
    fd_guard fp(fd);
    return (fp && (fp->f_flag & mode)) ? fp.keep() : nullptr;
}

// A null offset stands for the file's own position. Any other must be the caller's variable, and
// fo_seek is asked about it with no place for a result and without FOF_UPDATE_OFFSET, since the
// file's position is not meant to move.
static int choose_offset(file *fp, off_t **offset)
{
    if (!*offset) {
        *offset = &fp->f_offset;
        return 0;
    }
    KASSERT(*offset != &fp->f_offset);
    if (!fp->f_ops->fo_seek)
        return ESPIPE;
    return fp->f_ops->fo_seek(fp, **offset, SEEK_SET, nullptr, 0);
}

/* Of a write that has failed, if that was only for a stop. */
[[gnu::noinline]] static int write_rest(file *fp, const sys_write_args *args, iovec *segment,
                                        uio *uio, int error)
{
    // Each round goes on where the last one ended: of 100 bytes with 60 left, the segment starts
    // at buf + 40 and is 60 long. uio_resid already has the right value.
    while (writes_on_after_stop(error, uio->uio_resid != args->nbyte)) {
        /* A terminal may have fetched more than it took: then the count alone is right. */
        const std::size_t moved = args->nbyte - uio->uio_resid;
        *segment = {(args->buf.as<char>() + moved).as<void>(), uio->uio_resid};
        // The write may have advanced the segment pointer and its count, so both are set anew.
        uio->uio_iov = segment;
        uio->uio_iovcnt = 1;
        error = fp->f_ops->fo_write(fp, &fp->f_offset, uio, fp->f_cred, FOF_UPDATE_OFFSET);
    }
    return error;
}

/*
 * The call's record keeps what is needed after the transfer, since each value in a register must be
 * saved.
 */
template <uio_rw direction, class Arguments>
static inline int transfer_buffer(file *fp, const Arguments *args, off_t *offset, register_t *moved)
{
    // Settled before choose_offset(), which replaces null by the file's own offset: a null passed
    // in would leave this false, and the file would not be told to move its position. That is why
    // serve_call() resolves null first.
    const bool own = offset == &fp->f_offset;
    if (!own)
        if (int error = choose_offset(fp, &offset))
            return error;
    iovec segment = {args->buf.template as<void>(), args->nbyte};
    uio uio = {
        .uio_iov = &segment,
        .uio_iovcnt = 1,
        .uio_resid = segment.iov_len,
        .uio_rw = direction,
        .uio_vmspace = curproc()->p_vmspace,
    };
    const auto operation = direction == UIO_READ ? fp->f_ops->fo_read : fp->f_ops->fo_write;
    int error = operation(fp, offset, &uio, fp->f_cred, own ? int{FOF_UPDATE_OFFSET} : 0);
    // write_rest() takes the arguments of a write, so a read must not instantiate the call. It
    // goes on at the file's own position, hence a write at a given offset is not continued.
    if constexpr (direction == UIO_WRITE)
        if (error != 0 && own)
            error = write_rest(fp, args, &segment, &uio, error);
    *moved = args->nbyte - uio.uio_resid;
    if (error != 0)
        error = file_transfer_error(fp, error, direction, *moved != 0);
    return error;
}

[[gnu::noinline]] int file_read(file *fp, const sys_read_args *args, off_t *offset,
                                register_t *moved)
{
    return transfer_buffer<UIO_READ>(fp, args, offset, moved);
}

[[gnu::noinline]] int file_write(file *fp, const sys_write_args *args, off_t *offset,
                                 register_t *moved)
{
    return transfer_buffer<UIO_WRITE>(fp, args, offset, moved);
}

template <uio_rw direction, class Arguments>
static inline int serve_call(file *fp, const Arguments *args, off_t *offset, register_t *moved)
{
    if (!offset)
        offset = &fp->f_offset;
    if constexpr (direction == UIO_READ)
        return fp->f_ops->fo_read_call(fp, args, offset, moved);
    else
        return fp->f_ops->fo_write_call(fp, args, offset, moved);
}

template <uio_rw direction, class Arguments>
[[gnu::noinline]] static int call_with_file_held(const Arguments *args, off_t *offset,
                                                 register_t *moved)
{
    fd_guard descriptor(args->fd, get_open_for(args->fd, direction == UIO_READ ? FREAD : FWRITE));
    file *const fp = descriptor;
    if (!fp)
        return EBADF;
    const long_use use(&descriptor);
    // The order of the tests decides which error is seen: a bad descriptor first, then a file that
    // cannot seek, then a length that is too large.
    if (offset && !fp->f_ops->fo_seek)
        return ESPIPE;
    if (args->nbyte > LONGEST)
        return EINVAL;
    const int error = serve_call<direction>(fp, args, offset, moved);
    if (ktrace_on)
        ktr_genio(args->fd, direction, args->buf.template as<void>(), *moved, error);
    return error;
}

/*
 * A file that the current thread has to itself need not be held: who could close it is busy here,
 * and only that thread could start another one.
 */
template <uio_rw direction, class Arguments>
static inline int read_or_write(const Arguments *args, off_t *offset, register_t *moved)
{
    constexpr unsigned mode = direction == UIO_READ ? FREAD : FWRITE;
    file *fp = fd_find_own(curlwp->l_fd, args->fd);
    // Whatever is unusual takes the slow path, which tests again and finds the right error, so no
    // check is answered from here. Tracing goes there too, as the record is written there.
    if (!fp || !(fp->f_flag & mode) || (offset && !fp->f_ops->fo_seek) || args->nbyte > LONGEST ||
        ktrace_on)
        return call_with_file_held<direction>(args, offset, moved);
    return serve_call<direction>(fp, args, offset, moved);
}

int sys_read(lwp *, const sys_read_args *args, register_t *result)
{
    return read_or_write<UIO_READ>(args, nullptr, result);
}

int sys_write(lwp *, const sys_write_args *args, register_t *result)
{
    return read_or_write<UIO_WRITE>(args, nullptr, result);
}

// The file must be able to seek, and it is not asked to advance its own position.
int read_at(const sys_read_args *args, off_t *offset, register_t *moved)
{
    return read_or_write<UIO_READ>(args, offset, moved);
}

int write_at(const sys_write_args *args, off_t *offset, register_t *moved)
{
    return read_or_write<UIO_WRITE>(args, offset, moved);
}

static int transfer_many(int fd, unsigned mode, const iovec *iovp, int count, off_t *offset,
                         int flags, register_t *result)
{
    const uio_rw direction = mode == FREAD ? UIO_READ : UIO_WRITE;
    fd_guard descriptor(fd, get_open_for(fd, mode));
    file *const fp = descriptor;
    segment_transfer data;

    if (!fp)
        return EBADF;
    const long_use use(&descriptor);
    if (int error = choose_offset(fp, &offset))
        return error;
    // Fetches the segments; a flag says whether their list is in the kernel. data is declared
    // after the guard, so it is destroyed while the file is still held.
    if (int error = data.begin(as_user_ptr(iovp), count, flags & FOF_IOV_SYSSPACE, direction))
        return error;
    const int error = file_transfer(fp, &data.uio, offset, flags, result);
    data.trace(fd, error);
    return error;
}

int do_filereadv(int fd, const iovec *iovp, int count, off_t *offset, int flags, register_t *result)
{
    // Refused before the descriptor is looked up: an empty list on a closed descriptor gives
    // EINVAL, not EBADF.
    if (count == 0)
        return EINVAL;
    return transfer_many(fd, FREAD, iovp, count, offset, flags, result);
}

int do_filewritev(int fd, const iovec *iovp, int count, off_t *offset, int flags,
                  register_t *result)
{
    if (count == 0)
        return EINVAL;
    return transfer_many(fd, FWRITE, iovp, count, offset, flags, result);
}

int sys_readv(lwp *, const sys_readv_args *args, register_t *result)
{
    // The null offset and FOF_UPDATE_OFFSET belong together: the transfer starts at the file's
    // position and moves it on.
    return do_filereadv(args->fd, args->iovp.pointer(), args->iovcnt, nullptr, FOF_UPDATE_OFFSET,
                        result);
}

int sys_writev(lwp *, const sys_writev_args *args, register_t *result)
{
    return do_filewritev(args->fd, args->iovp.pointer(), args->iovcnt, nullptr, FOF_UPDATE_OFFSET,
                         result);
}
