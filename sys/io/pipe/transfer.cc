/* Reading and writing. */
#include "abi/errno.h"
#include "abi/siginfo.h"
#include "io/pipe/operations.h"
#include "io/pipe/pipe.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"

// Moves bytes between programs and the ring in the reading end, and lets threads sleep while it is
// empty or full. A reader works on its own end and a writer on its peer; both count themselves in
// that end's pipe_busy, so that closing waits for them. PIPE_LOCKFL is the turn that lets its
// holder copy with the mutex released. pipe_read() waits for bytes before it takes the turn, while
// pipe_write() takes it first and gives it up only to sleep or when done. Afterwards each side
// tells the other about bytes or room.
[[gnu::noinline]] static int wait_for_turn(pipe *end, bool catch_signals) LETS_GO(lock_of(end))
{
    KASSERT_TEXT(mutex_owned(lock_of(end)), "mutex_owned(pipe->pipe_lock)");
    // Another thread may take the turn between the wakeup and the return of the mutex, so the flag
    // is tested again.
    while (end->pipe_state & PIPE_LOCKFL) {
        int error = 0;
        if (catch_signals)
            error = cv_wait_sig(&end->pipe_lkcv, lock_of(end));
        else
            cv_wait(&end->pipe_lkcv, lock_of(end));
        // The turn was not taken, so the caller must not call pipeunlock().
        if (error)
            return error;
    }
    end->pipe_state |= PIPE_LOCKFL;
    return 0;
}

/* The turn to copy bytes in or out. */
static inline int pipelock(pipe *end, bool catch_signals) LETS_GO(lock_of(end))
{
    if (end->pipe_state & PIPE_LOCKFL)
        return wait_for_turn(end, catch_signals);
    end->pipe_state |= PIPE_LOCKFL;
    return 0;
}

static inline void pipeunlock(pipe *end) REQUIRES(lock_of(end))
{
    KASSERT_TEXT(end->pipe_state & PIPE_LOCKFL, "pipe->pipe_state & PIPE_LOCKFL");
    end->pipe_state &= ~PIPE_LOCKFL;
    cv_signal(&end->pipe_lkcv);
}

static inline void leave_pipe(pipe *end) REQUIRES(lock_of(end))
{
    if (--end->pipe_busy == 0)
        cv_broadcast(&end->pipe_draincv);
}

/* Copy with the mutex released; the thread has the buffer to itself. */
static inline int copy_unlocked(pipe *end, char *at, std::size_t length, uio *uio)
    LETS_GO(lock_of(end))
{
    // uiomove() may have to sleep for a page of the program's memory.
    mutex_exit(lock_of(end));
    const int error = uiomove(at, length, uio);
    mutex_enter(lock_of(end));
    return error;
}

static inline int take_bytes(pipe *end, uio *uio) LETS_GO(lock_of(end))
{
    pipebuf &buffer = end->pipe_buffer;

    while (buffer.cnt > 0 && uio->uio_resid > 0) {
        // With size 16384, out 16000, cnt 1000 and 800 bytes wanted, the first round takes 384 up
        // to the end of the ring, and the second takes 416 from its start. 200 bytes remain.
        const unsigned size = min(min(buffer.size - buffer.out, buffer.cnt), uio->uio_resid);
        if (int error = copy_unlocked(end, buffer.buffer + buffer.out, size, uio))
            return error;
        buffer.out += size;
        if (buffer.out >= buffer.size)
            buffer.out = 0;
        buffer.cnt -= size;
        if (buffer.cnt == 0)
            buffer.in = buffer.out = 0;
    }
    return 0;
}

// Sleeping writers are woken below 5461 bytes (16384 / 3), those who poll once 512 bytes are free.
// With 10000 bytes in a ring of 16384 only the latter hear of it; with 16000 neither does.
void pipe_tell_writers(pipe *end, bool moved)
{
    const pipebuf &buffer = end->pipe_buffer;

    if (buffer.cnt < MINPIPESIZE)
        cv_broadcast(&end->pipe_wcv);
    if (buffer.space() >= PIPE_BUF && (moved || end->pipe_state & PIPE_SIGNALR)) {
        pipeselwakeup(end, end->pipe_peer, POLL_OUT);
        end->pipe_state &= ~PIPE_SIGNALR;
    }
}

void pipe_tell_readers(pipe *end)
{
    if (end->pipe_buffer.cnt == 0)
        return;
    cv_broadcast(&end->pipe_rcv);
    pipeselwakeup(end, end, POLL_IN);
}

/* Sleep until the writer has done something. */
static int wait_for_bytes(pipe *end) LETS_GO(lock_of(end))
{
    // The ring is empty here. Writers must learn of the room before this thread sleeps, or both
    // sides could wait for each other.
    pipeselwakeup(end, end->pipe_peer, POLL_OUT);
    cv_broadcast(&end->pipe_wcv);
    return end->pipe_sleepers.sleep(&end->pipe_rcv, lock_of(end));
}

/* There is nothing to read yet, but there may be. */
static inline bool must_wait(const pipe *end) REQUIRES(lock_of(end))
{
    return end->pipe_buffer.cnt == 0 && !(end->pipe_state & PIPE_EOF);
}

// At the end of the stream this returns 0 with an empty ring, which makes the read return no
// bytes. EAGAIN comes only while bytes may still arrive.
static int await_bytes(file *fp, pipe *end) LETS_GO(lock_of(end))
{
    while (must_wait(end)) {
        if (fp->f_flag & FNONBLOCK)
            return EAGAIN;
        if (int error = wait_for_bytes(end))
            return error;
    }
    return 0;
}

int pipe_await_bytes(file *fp, pipe *end)
{
    end->pipe_busy++;
    const int error = await_bytes(fp, end);
    leave_pipe(end);
    if (error)
        pipe_tell_writers(end, false);
    return error;
}

static inline int read_bytes(file *fp, pipe *end, uio *uio) LETS_GO(lock_of(end))
{
    // A read of zero bytes never waits for data, but still waits for its turn.
    const bool wanted = uio->uio_resid > 0;

    for (;;) {
        if (wanted) {
            if (int error = await_bytes(fp, end))
                return error;
        }
        if (int error = pipelock(end, true))
            return error;
        if (!wanted || !must_wait(end))
            break;
        pipeunlock(end); /* whoever had the turn before took everything */
    }
    const int error = take_bytes(end, uio);
    if (error == 0)
        end->pipe_atime.set_now();
    pipeunlock(end);
    return error;
}

int pipe_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    pipe *end = pipe_of(fp);
    const mutex_guard guard(*lock_of(end));

    end->pipe_busy++;
    const unsigned before = end->pipe_buffer.cnt;
    const int error = read_bytes(fp, end, uio);
    // The end may be used after this only because the mutex is still held: a closing thread cannot
    // go on before it is released.
    leave_pipe(end);
    pipe_tell_writers(end, end->pipe_buffer.cnt != before);
    return error;
}

/* Up to the end of the ring, and on from its start. */
static inline int put_bytes(pipe *to, std::size_t size, uio *uio) LETS_GO(lock_of(to))
{
    pipebuf &buffer = to->pipe_buffer;
    // The caller asks for no more than the free space. For 1000 bytes at index 16000 of 16384, 384
    // go to the end and 616 to the start, and `in` becomes 616.
    const std::size_t first = min(size, buffer.size - buffer.in);
    char *const start = buffer.buffer, *const end = start + buffer.in;

    mutex_exit(lock_of(to));
    int error = uiomove(end, first, uio);
    if (error == 0 && first < size)
        error = uiomove(start, size - first, uio);
    mutex_enter(lock_of(to));
    // Neither index nor count has moved, so readers never see a piece that was copied in part.
    if (error)
        return error;

    buffer.in += size;
    if (buffer.in >= buffer.size)
        buffer.in = size - first;
    buffer.cnt += size;
    KASSERT_TEXT(buffer.cnt <= buffer.size, "bp->cnt <= bp->size");
    return 0;
}

/* With the turn, which is given up while the thread sleeps. */
static int wait_for_room(file *fp, pipe *to) LETS_GO(lock_of(to))
{
    cv_broadcast(&to->pipe_rcv);
    if (fp->f_flag & FNONBLOCK)
        return EAGAIN;
    if (to->pipe_buffer.cnt > 0)
        pipeselwakeup(to, to, POLL_IN);
    if (to->pipe_state & PIPE_EOF)
        return EPIPE;

    // Readers need the turn to make room.
    pipeunlock(to);
    const int error = to->pipe_sleepers.sleep(&to->pipe_wcv, lock_of(to));
    // Taken back even after an error and without heeding signals, because pipe_write() gives the
    // turn up whatever write_bytes() returned.
    pipelock(to, false);
    return error;
}

/*
 * Nor is a write up to this size divided whose writer can wait: lines of several programs stay
 * whole.
 */
static constexpr std::size_t WHOLE_LINE = 4096;

static inline int write_bytes(file *fp, pipe *to, uio *uio) LETS_GO(lock_of(to))
{
    // Chosen once, from the whole length. With 2000 bytes free, a blocking write of 3000 waits for
    // room for all of it, while a non-blocking one puts in 2000 and then gets EAGAIN for the rest.
    const std::size_t undivided =
        !(fp->f_flag & FNONBLOCK) && uio->uio_resid <= WHOLE_LINE ? WHOLE_LINE : PIPE_BUF;
    while (uio->uio_resid > 0) {
        const std::size_t left = uio->uio_resid;
        std::size_t space = to->pipe_buffer.space();
        if (left <= undivided && space < left)
            space = 0; /* all of it or nothing */

        if (int error = space > 0 ? put_bytes(to, min(space, left), uio) : wait_for_room(fp, to))
            return error;
    }
    return 0;
}

int pipe_write(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    pipe *own = pipe_of(fp);
    const mutex_guard guard(*lock_of(own));

    pipe *to = own->pipe_peer;
    if (!to || (to->pipe_state & PIPE_EOF))
        return EPIPE;
    to->pipe_busy++;
    if (int error = pipelock(to, true)) {
        leave_pipe(to);
        return error;
    }

    const pipebuf &buffer = to->pipe_buffer;
    // Only the holder of the turn may exchange the buffer, and only an empty one, since its bytes
    // would be lost.
    if (uio->uio_resid > PIPE_SIZE && buffer.size <= PIPE_SIZE && buffer.cnt == 0)
        pipe_grow(to);
    const int error = write_bytes(fp, to, uio);
    leave_pipe(to);
    if (error == 0)
        to->pipe_mtime.set_now();
    pipe_tell_readers(to);
    to->pipe_state |= PIPE_SIGNALR;
    pipeunlock(to);
    return error;
}

/* Readers sleep in their own end, writers in their peer's. */
void pipe_restart(file *fp)
{
    pipe *end = pipe_of(fp);
    const mutex_guard guard(*lock_of(end));

    if (fp->f_flag & FWRITE)
        end = end->pipe_peer;
    // A writer has no peer any more once the reading end is closed.
    if (!end || !end->pipe_sleepers.send_off())
        return;
    cv_broadcast(&end->pipe_rcv);
    cv_broadcast(&end->pipe_wcv);
}
