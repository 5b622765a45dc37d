/* Everything about a pipe but its bytes: polling, watching, telling, and its owner's signals. */
#include "io/pipe/operations.h"

#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/siginfo.h"
#include "abi/signal.h"
#include "abi/stat.h"
#include "io/descriptor/scan.h"
#include "io/pipe/pipe.h"
#include "kern/auth/cred.h"

// Lets pipes be polled, watched, controlled and examined through their files, by way of the table
// `pipeops`. Both ends have the same lock, and bytes lie in the buffer of the end that reads them,
// so whoever asks about writing looks at the peer, which may be gone. Polling and kqueue leave
// their records in `pipe_sel` of the end concerned; pipe_tell wakes those and, if the other end
// given to it wants signals, sends SIGIO to its owner.
void pipe_tell(pipe *selp, pipe *sigp, int code)
{
    const int band = code == POLL_IN    ? POLLIN | POLLRDNORM
                     : code == POLL_OUT ? int{POLLOUT}
                                        : int{POLLHUP};

    selnotify(&selp->pipe_sel, band, NOTE_SUBMIT);
    if (sigp && (sigp->pipe_state & PIPE_ASYNC))
        fownsignal(sigp->pipe_pgid, SIGIO, code, band, sigp);
}

static bool is_open(const pipe *end) REQUIRES(lock_of(end))
{
    return end && !(end->pipe_state & PIPE_EOF);
}

[[gnu::noinline]] static int poll_locked(file *fp, int events)
{
    pipe *own = pipe_of(fp), *peer;
    const int input = events & (POLLIN | POLLRDNORM), output = events & POLLOUT;
    const mutex_guard guard(*lock_of(own));
    int ready = 0;

    peer = own->pipe_peer;
    if (own->pipe_buffer.cnt > 0 || !is_open(own))
        ready |= input;
    // Writes of up to PIPE_BUF bytes must go in one piece, so less room than that does not count.
    // A missing peer is ready too, as writing will not wait.
    if (!is_open(peer) || peer->pipe_buffer.space() >= PIPE_BUF)
        ready |= output;
    if (!is_open(peer) || !is_open(own))
        ready |= POLLHUP;
    // Past this point the peer exists, or POLLHUP would be set. The lock is held from the checks
    // to the recording, so no change slips in between.
    if (ready)
        return ready;

    /* Each end hears of its peer's end, also when nothing else is asked for. */
    if (output)
        selrecord(curlwp, &peer->pipe_sel);
    if (input || !output)
        selrecord(curlwp, &own->pipe_sel);
    return 0;
}

static int pipe_poll(file *fp, int events)
{
    const pipe *own = pipe_of(fp);

    /* Who will not wait needs no lock to see that there is nothing to read. */
    if (!sel_records() && !(events & POLLOUT) && read_unlocked(own->pipe_buffer).cnt == 0 &&
        !(read_unlocked(own->pipe_state) & PIPE_EOF))
        return 0;
    return poll_locked(fp, events);
}

static void set_state(pipe *end, unsigned flag, bool on) REQUIRES(lock_of(end))
{
    end->pipe_state = on ? end->pipe_state | flag : end->pipe_state & ~flag;
}

int pipe_ioctl(file *fp, unsigned long command, void *data)
{
    pipe *own = pipe_of(fp);
    auto number = static_cast<int *>(data);
    const mutex_guard guard(*lock_of(own));
    pipe *peer = own->pipe_peer;

    switch (command) {
    case FIONBIO:
        return 0;
    case FIOASYNC:
        set_state(own, PIPE_ASYNC, *number != 0);
        // The peer keeps a copy of the flag, so that take_few sees in its own state that a read
        // has to signal this end, and leaves it to the long way.
        if (peer)
            set_state(peer, PIPE_PEER_ASYNC, *number != 0);
        return 0;
    case FIONREAD:
        *number = own->pipe_buffer.cnt;
        return 0;
    case FIONWRITE:
        *number = peer ? peer->pipe_buffer.cnt : 0;
        return 0;
    case FIONSPACE:
        *number = peer ? peer->pipe_buffer.space() : 0;
        return 0;
    case FIOSETOWN:
    case TIOCSPGRP:
        return fsetown(&own->pipe_pgid, command, data);
    case FIOGETOWN:
    case TIOCGPGRP:
        return fgetown(own->pipe_pgid, command, data);
    }
    return EPASSTHROUGH;
}

static int pipe_stat(file *fp, struct stat *st)
{
    const pipe *own = pipe_of(fp);
    const mutex_guard guard(*lock_of(own));
    // An end that only writes has no buffer of its own and gives the size of its peer's as block
    // size. `st_size` stays its own count, which is 0.
    const pipe *reading = own->pipe_buffer.size == 0 && own->pipe_peer ? own->pipe_peer : own;

    *st = {
        .st_mode = S_IFIFO | 0600,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_atim = own->pipe_atime,
        .st_mtim = own->pipe_mtime,
        .st_ctim = own->pipe_btime,
        .st_birthtim = own->pipe_btime,
        .st_size = own->pipe_buffer.cnt,
        .st_blocks = own->pipe_buffer.cnt > 0,
        .st_blksize = std::int32_t(reading->pipe_buffer.size),
    };
    return 0;
}

/* A note's object is the end that has the buffer, so a writer's hangs on its peer. */
static pipe *watched_end(const knote *kn)
{
    pipe *own = pipe_of(kn->kn_fp);
    return kn->kn_kevent.filter == EVFILT_WRITE ? own->pipe_peer : own;
}

static void filt_pipedetach(knote *kn)
{
    const mutex_guard guard(*lock_of(pipe_of(kn->kn_fp)));
    pipe *end = watched_end(kn);

    if (!end)
        return; /* it took its notes off when it closed */
    KASSERT_TEXT(kn->kn_hook == end, "kn->kn_hook == pipe");
    selremove_knote(&end->pipe_sel, kn);
}

static int filt_piperead(knote *kn, long hint)
{
    const pipe *own = pipe_of(kn->kn_fp);
    // The hint says whether the lock is already held, as it is when pipe_tell passes NOTE_SUBMIT.
    const filter_guard guard(*lock_of(own), hint);

    // Set before the check for the end, so a note that reports EOF still tells how many bytes are
    // left to read.
    kn->kn_kevent.data = own->pipe_buffer.cnt;
    if (!is_open(own) || !is_open(own->pipe_peer)) {
        knote_set_eof(kn, 0);
        return 1;
    }
    return own->pipe_buffer.cnt > 0;
}

static int filt_pipewrite(knote *kn, long hint)
{
    const pipe *own = pipe_of(kn->kn_fp);
    const filter_guard guard(*lock_of(own), hint);
    const pipe *peer = own->pipe_peer;

    if (!is_open(peer)) {
        kn->kn_kevent.data = 0;
        knote_set_eof(kn, 0);
        return 1;
    }
    kn->kn_kevent.data = peer->pipe_buffer.space();
    // The same threshold as in poll_locked. If PIPE_BUF is 512 and 500 bytes are free, `data` says
    // 500 but the note stays quiet.
    return peer->pipe_buffer.space() >= PIPE_BUF;
}

static constexpr filterops pipe_rfiltops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_pipedetach,
    .f_event = filt_piperead,
};

static constexpr filterops pipe_wfiltops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_pipedetach,
    .f_event = filt_pipewrite,
};

static int pipe_kqfilter(file *fp, knote *kn)
{
    const mutex_guard guard(*lock_of(pipe_of(fp)));
    const std::uint32_t filter = kn->kn_kevent.filter;

    // watched_end takes every filter but EVFILT_WRITE for reading, so others must be turned away
    // before it.
    if (filter != EVFILT_READ && filter != EVFILT_WRITE)
        return EINVAL;
    pipe *end = watched_end(kn);
    if (!end)
        return EBADF;
    kn->kn_fop = filter == EVFILT_READ ? &pipe_rfiltops : &pipe_wfiltops;
    kn->kn_hook = end;
    // Last, because once the note is on the list, pipe_tell can reach its filter, and detaching
    // expects `kn_hook` to be set.
    return selrecord_knote(&end->pipe_sel, kn);
}

constinit const fileops pipeops = {
    .fo_name = "pipe",
    .fo_read_call = pipe_read_call,
    .fo_write_call = pipe_write_call,
    .fo_read = pipe_read,
    .fo_write = pipe_write,
    .fo_ioctl = pipe_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = pipe_poll,
    .fo_stat = pipe_stat,
    .fo_close = pipe_close,
    .fo_kqfilter = pipe_kqfilter,
    .fo_restart = pipe_restart,
};
