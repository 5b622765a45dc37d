/*
 * Lets event queues watch the buffers of sockets. soo_kqfilter() picks a table of functions by the
 * filter asked for and hangs the knote on the receive or the send buffer. The table's f_event
 * function then works out how much there is and whether to tell the program; it takes the socket's
 * lock itself unless the hint says that the caller has it. Its f_detach function takes the knote
 * off again, so it must name the buffer that soo_kqfilter() chose.
 */
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/descriptor/file.h"
#include "io/socket/file.h"

static socket *socket_of(const knote *kn)
{
    return static_cast<socket *>(kn->kn_fp->f_data);
}

/* Who posts a change has the socket locked already. */
class SCOPED_GUARD filter_lock
{
public:
    filter_lock(socket *so, long hint) ACQUIRES(lock_of(so))
        : so_(hint == NOTE_SUBMIT ? nullptr : so)
    {
        if (so_)
            solockacquire(so_);
    }
    ~filter_lock() RELEASES()
    {
        if (so_)
            solockrelease(so_);
    }
    filter_lock(const filter_lock &) = delete;
    filter_lock &operator=(const filter_lock &) = delete;

private:
    // Null if the caller has the lock, so that the destructor leaves it to him.
    socket *so_;
};

/* The program's own mark goes before the buffer's. */
static int reaches_mark(const knote *kn, const sockbuf *sb) REQUIRES(lock_of(sb))
{
    // Compared without sign, so a negative kn_sdata counts as a huge mark. The caller must have
    // set kn_kevent.data before.
    const std::uint64_t mark = kn->kn_sfflags & NOTE_LOWAT ? kn->kn_sdata : sb->sb_lowwater;
    return std::uint64_t(kn->kn_kevent.data) >= mark;
}

/* For a reader, all messages together reach it. Without it, one is enough, though it be empty. */
static bool has_enough(const knote *kn, const socket *so) REQUIRES(lock_of(so))
{
    const sockbuf *sb = &so->so_rcv;

    // With a mark of 100, two messages of 60 bytes are enough, since data_in() counts 120, though
    // the program is told of the next message alone.
    if (kn->kn_sfflags & NOTE_LOWAT)
        return data_in(sb) >= std::uint64_t(kn->kn_sdata);
    return has_message(so) || sb->sb_cc >= sb->sb_lowwater;
}

static int tell_end(knote *kn, const socket *so) REQUIRES(lock_of(so))
{
    // The data that the caller stored stays, so a reader learns what is left along with the end.
    knote_set_eof(kn, 0);
    kn->kn_kevent.fflags = so->so_lasterror;
    return 1;
}

static int filt_soread(knote *kn, long hint)
{
    socket *so = socket_of(kn);
    filter_lock lock(so, hint);

    kn->kn_kevent.data = data_to_read(so);
    if (so->so_state & SS_NOMORERECV)
        return tell_end(kn, so);
    return so->so_lasterror || so->so_recverror || has_enough(kn, so);
}

static int filt_sowrite(knote *kn, long hint)
{
    socket *so = socket_of(kn);
    filter_lock lock(so, hint);

    kn->kn_kevent.data = sbroom(&so->so_snd);
    if (so->so_state & SS_NOMORESEND)
        return tell_end(kn, so);
    if (so->so_lasterror)
        return 1;
    // Room in the buffer is of no use before the connection stands. Errors are looked at first, or
    // a failed attempt to connect would answer 0 here.
    if (!(so->so_state & SS_CONNECTED) && so->so_proto->pr_flags & PR_NEEDCONN)
        return 0;
    return reaches_mark(kn, &so->so_snd);
}

static int filt_soempty(knote *kn, long hint)
{
    socket *so = socket_of(kn);
    filter_lock lock(so, hint);

    kn->kn_kevent.data = so->so_snd.sb_cc;
    return so->so_snd.sb_cc == 0 || so->so_options & SO_ACCEPTCONN;
}

static int filt_solisten(knote *kn, long hint)
{
    socket *so = socket_of(kn);
    filter_lock lock(so, hint);

    kn->kn_kevent.data = so->so_completeqlen;
    return so->so_completeqlen > 0;
}

static void detach_filter(knote *kn, sockbuf socket::*buffer)
{
    socket *so = socket_of(kn);
    socket_guard guard(so);
    sockbuf *sb = &(so->*buffer);

    // Other knotes may hang on the same buffer, so the flag goes only when selremove_knote()
    // answers true.
    if (selremove_knote(&sb->sb_selrec, kn))
        sb->sb_flags &= ~SB_EVENTS;
}

static void filt_sordetach(knote *kn)
{
    detach_filter(kn, &socket::so_rcv);
}

static void filt_sowdetach(knote *kn)
{
    detach_filter(kn, &socket::so_snd);
}

static constexpr int FLAGS = FILTEROP_ISFD | FILTEROP_MPSAFE;

static constinit const filterops soread_filtops = {
    .f_flags = FLAGS, .f_detach = filt_sordetach, .f_event = filt_soread};
static constinit const filterops solisten_filtops = {
    .f_flags = FLAGS, .f_detach = filt_sordetach, .f_event = filt_solisten};
static constinit const filterops sowrite_filtops = {
    .f_flags = FLAGS, .f_detach = filt_sowdetach, .f_event = filt_sowrite};
static constinit const filterops soempty_filtops = {
    .f_flags = FLAGS, .f_detach = filt_sowdetach, .f_event = filt_soempty};

int soo_kqfilter(file *fp, knote *kn)
{
    auto *so = static_cast<socket *>(fp->f_data);
    socket_guard guard(so);
    sockbuf *sb = &so->so_snd;

    switch (kn->kn_kevent.filter) {
    case EVFILT_READ:
        kn->kn_fop = so->so_options & SO_ACCEPTCONN ? &solisten_filtops : &soread_filtops;
        sb = &so->so_rcv;
        break;
    case EVFILT_WRITE:
        kn->kn_fop = &sowrite_filtops;
        break;
    case EVFILT_EMPTY:
        kn->kn_fop = &soempty_filtops;
        break;
    default:
        // No buffer is marked and no knote recorded yet, so there is nothing to undo.
        return EINVAL;
    }
    sb->sb_flags |= SB_EVENTS;
    return selrecord_knote(&sb->sb_selrec, kn);
}
