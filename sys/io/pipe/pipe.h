/*
 * Pipes: a stream of bytes from one descriptor to another.
 *
 * A pipe is a pair of ends that know each other. Only the reading end has a buffer, and writers
 * put their bytes there. Both ends share one mutex, which guards everything in them. It is not
 * held while bytes are copied: then the copying thread has the reading end to itself by
 * PIPE_LOCKFL, and others wait for their turn in pipelock().
 *
 * An end that closes marks itself and its peer with PIPE_EOF, waits until no thread is inside
 * it, and cuts the link. The objects are cached, the reading ends with their buffers.
 */
#pragma once

#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "kern/sync/condvar.h"
#include "kern/time/clock/timecounter.h"

struct file;
struct kauth_cred;
struct sys_read_args;
struct sys_write_args;
struct uio;

enum : unsigned {
    PIPE_ASYNC = 0x1, /* signal the owner when something happens */
    PIPE_EOF = 0x10,
    PIPE_SIGNALR = 0x20, /* writers may wait for room: tell them after the next read */
    PIPE_LOCKFL = 0x100,
    PIPE_PEER_ASYNC = 0x200, /* the other end has PIPE_ASYNC */
};

inline constexpr unsigned PIPE_SIZE = 16384;
inline constexpr unsigned BIG_PIPE_SIZE = 65536;
inline constexpr unsigned PIPE_BUF = 512; /* no write up to this size is divided */
inline constexpr unsigned MINPIPESIZE =
    PIPE_SIZE / 3; /* fewer bytes than this: writers may go on */

/* A ring; empty, its indices are 0. */
struct pipebuf {
    unsigned cnt;
    unsigned in;
    unsigned out;
    unsigned size;
    char *buffer;

    unsigned space() const { return size - cnt; }
};

LOCK_KIND(pipe_locks); /* both ends of a pipe have the same one */

struct pipe {
    kmutex *pipe_lock;
    kcondvar pipe_rcv; /* for bytes */
    kcondvar pipe_wcv; /* for room */
    kcondvar pipe_draincv;
    kcondvar pipe_lkcv;
    file_sleepers pipe_sleepers GUARDED_BY(pipe_locks);
    pipebuf pipe_buffer GUARDED_BY(pipe_locks);
    selinfo pipe_sel GUARDED_BY(pipe_locks);
    last_time pipe_atime GUARDED_BY(pipe_locks);
    last_time pipe_mtime GUARDED_BY(pipe_locks);
    timespec pipe_btime;
    pid_t pipe_pgid GUARDED_BY(pipe_locks); /* who gets its signals; a group is negative */
    pipe *pipe_peer GUARDED_BY(pipe_locks);
    unsigned pipe_state GUARDED_BY(pipe_locks);
    unsigned pipe_busy GUARDED_BY(pipe_locks); /* threads inside a read or a write */
    vaddr_t pipe_kmem;                         /* the buffer that stays with a reading end */
};

inline kmutex *lock_of(const pipe *end) RETURNS_LOCK(pipe_locks)
{
    return end->pipe_lock;
}

extern "C" {
void pipe_init();

/* The reading descriptor, then the writing one. Flags: O_NONBLOCK, O_CLOEXEC, O_NOSIGPIPE. */
int pipe1(lwp *, int *fildes, int flags);

/* Both ends without descriptors, for whoever gives them to its own files. ENOMEM. */
int pipe_create(pipe **reading, pipe **writing);
void pipe_destroy(pipe *reading, pipe *writing);

int pipe_read(file *, off_t *, uio *, kauth_cred *, int flags);
int pipe_write(file *, off_t *, uio *, kauth_cred *, int flags);
void pipe_restart(file *);

/* Up to PIPE_BUF bytes take a short way. */
int pipe_read_call(file *, const sys_read_args *, off_t *, register_t *moved);
int pipe_write_call(file *, const sys_write_args *, off_t *, register_t *moved);
}

/* Exchange the buffer for another one. ENOMEM: it stays. */
int pipe_install_buffer(pipe *, unsigned size) REQUIRES(pipe_locks);
/* Make it BIG_PIPE_SIZE long, unless there are too many of those. */
void pipe_grow(pipe *) REQUIRES(pipe_locks);

/* Sleep until there is something to read, or never will be. EAGAIN, EINTR. */
int pipe_await_bytes(file *, pipe *end) LETS_GO(lock_of(end));

/* After bytes were moved or might have been. */
void pipe_tell_readers(pipe *) REQUIRES(pipe_locks);
void pipe_tell_writers(pipe *, bool moved) REQUIRES(pipe_locks);

/* Does anybody sleep for, poll or watch the reading end? */
inline bool is_awaited(const pipe *end, const kcondvar &sleepers) REQUIRES(lock_of(end))
{
    return is_watched(end->pipe_sel, sleepers.cv_sleepq.sq_first);
}

/* Tell who polls or watches one end, and the owner of the other. `code`: POLL_IN and its like. */
void pipe_tell(pipe *selp, pipe *sigp, int code) REQUIRES(lock_of(selp));

inline void pipeselwakeup(pipe *selp, pipe *sigp, int code) REQUIRES(lock_of(selp))
{
    if (is_watched(selp->pipe_sel) || (sigp && (sigp->pipe_state & PIPE_ASYNC)))
        pipe_tell(selp, sigp, code);
}
