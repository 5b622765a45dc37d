/*
 * read() and write() as most programs use them on pipes: for a few bytes, which are there or for
 * which there is room, in one piece. They are copied with the mutex held, without waiting for
 * anything. What is not that simple goes the long way, through transfer.cc.
 */
#include "io/descriptor/syscalls.h"
#include "io/pipe/operations.h"
#include "io/pipe/pipe.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"

/* States of the reading end in which somebody else has the buffer, or there is more to do. */
static constexpr unsigned NO_WRITE = PIPE_LOCKFL | PIPE_EOF | PIPE_ASYNC;
static constexpr unsigned NO_READ = PIPE_LOCKFL | PIPE_PEER_ASYNC;

static inline bool put_few(pipe *to, const sys_write_args *args) REQUIRES(lock_of(to))
{
    pipebuf &buffer = to->pipe_buffer;

    if (to->pipe_state & NO_WRITE)
        return false;
    to->pipe_state |= PIPE_SIGNALR;
    if ((args->nbyte > buffer.space()) | (buffer.in + args->nbyte >= buffer.size) ||
        copyin_now(args->buf, buffer.buffer + buffer.in, args->nbyte) != 0)
        return false;
    const unsigned size = args->nbyte;
    buffer.in += size;
    buffer.cnt += size;
    to->pipe_mtime.set_now();
    if (is_awaited(to, to->pipe_rcv))
        pipe_tell_readers(to);
    return true;
}

int pipe_write_call(file *fp, const sys_write_args *args, off_t *offset, register_t *moved)
{
    if (args->nbyte > PIPE_BUF)
        return file_write(fp, args, offset, moved);
    pipe *end = pipe_of(fp);

    mutex_enter(lock_of(end));
    if (pipe *to = end->pipe_peer) {
        end = to;
        if (put_few(to, args)) {
            *moved = args->nbyte;
            mutex_exit(lock_of(to));
            return 0;
        }
    }
    mutex_exit(lock_of(end));
    return file_write(fp, args, offset, moved);
}

static inline bool take_few(pipe *end, const sys_read_args *args, register_t *moved)
    REQUIRES(lock_of(end))
{
    pipebuf &buffer = end->pipe_buffer;
    unsigned size = min(buffer.cnt, args->nbyte);

    *moved = size;
    if (end->pipe_state & NO_READ || buffer.out + size >= buffer.size ||
        copyout_now(buffer.buffer + buffer.out, args->buf, size) != 0)
        return false;
    size = *moved;
    buffer.out += size;
    buffer.cnt -= size;
    if (buffer.cnt == 0)
        buffer.in = buffer.out = 0;
    end->pipe_atime.set_now();
    if (is_awaited(end, end->pipe_wcv))
        pipe_tell_writers(end, *moved > 0);
    else
        end->pipe_state &= ~PIPE_SIGNALR;
    return true;
}

int pipe_read_call(file *fp, const sys_read_args *args, off_t *offset, register_t *moved)
{
    if (args->nbyte > PIPE_BUF)
        return file_read(fp, args, offset, moved);
    pipe *end = pipe_of(fp);

    mutex_enter(lock_of(end));
    if (end->pipe_buffer.cnt == 0 && args->nbyte > 0) {
        if (int error = pipe_await_bytes(fp, end)) {
            mutex_exit(lock_of(end));
            return error;
        }
    }
    if (take_few(end, args, moved)) {
        mutex_exit(lock_of(end));
        return 0;
    }
    mutex_exit(lock_of(end));
    return file_read(fp, args, offset, moved);
}
