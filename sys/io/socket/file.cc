/*
 * Lets programs use sockets through file descriptors. The operations in `socketops` take the
 * socket from `f_data` and hand the work to its own functions, to its protocol or to the socket
 * layer. A new socket comes about in two steps: create() gets a file and a socket, and publish()
 * fills in the file before others can see it. From then on the file holds the pointer, until
 * closing takes it out again.
 */
#include "io/socket/file.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/poll.h"
#include "abi/socket.h"
#include "abi/stat.h"
#include "io/descriptor/filedesc.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"

static socket *socket_of(const file *fp)
{
    return static_cast<socket *>(fp->f_data);
}

static int soo_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    socket *so = socket_of(fp);
    return so->so_recvfn(so, {.uio = uio});
}

static int soo_write(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    socket *so = socket_of(fp);
    return so->so_sendfn(so, {.uio = uio});
}

static int no_ifioctl(socket *, unsigned long, void *, lwp *)
{
    return EOPNOTSUPP;
}

// This is a pointer so that it can be replaced. While it has its first value, the interface
// commands that reach it fail with EOPNOTSUPP.
constinit decltype(ifioctl) ifioctl = no_ifioctl;

static int with_flag(int flags, int flag, bool on)
{
    return on ? flags | flag : flags & ~flag;
}

static bool is_data(const mbuf *m)
{
    return m->m_type != MT_SONAME && m->m_type != MT_CONTROL;
}

// Starts from the count of the whole buffer and takes off the names and control messages at the
// head of each record. A record with a name of 16 bytes, control of 24 and data of 100 counts as
// 100. Each inner loop stops at the first data, so later mbufs of the record are not looked at.
unsigned long data_in(const sockbuf *sb)
{
    unsigned long count = sb->sb_cc;

    for (const mbuf *record = sb->sb_mb; record; record = record->m_nextpkt)
        for (const mbuf *m = record; m && !is_data(m); m = m->m_next)
            count -= m->m_len;
    return count;
}

// When has_message() holds, only the first record counts: of two datagrams with 100 and 50 bytes
// the answer is 100, not 150. Otherwise it is the data of the whole buffer.
unsigned long data_to_read(const socket *so)
{
    unsigned long count = 0;

    if (!has_message(so))
        return data_in(&so->so_rcv);
    for (const mbuf *m = so->so_rcv.sb_mb; m; m = m->m_next)
        if (is_data(m))
            count += m->m_len;
    return count;
}

static int soo_ioctl(file *fp, unsigned long command, void *data)
{
    socket *so = socket_of(fp);
    auto number = static_cast<int *>(data);

    switch (command) {
    case FIONBIO: {
        socket_guard guard(so);
        so->so_state = with_flag(so->so_state, SS_NONBLOCK, *number != 0);
        return 0;
    }
    case FIOASYNC: {
        socket_guard guard(so);
        for (sockbuf *sb : {&so->so_rcv, &so->so_snd})
            sb->sb_flags = with_flag(sb->sb_flags, SB_SIGIO, *number != 0);
        return 0;
    }
    case FIONREAD: {
        socket_guard guard(so);
        *number = data_to_read(so);
        return 0;
    }
    // One field is read without the lock, so the number may be outdated by the time the program
    // sees it.
    case FIONWRITE:
        *number = read_unlocked(so->so_snd.sb_cc);
        return 0;
    case FIONSPACE: {
        socket_guard guard(so);
        *number = sbroom(&so->so_snd);
        return 0;
    }
    case FIOSETOWN:
    case SIOCSPGRP:
    case TIOCSPGRP: {
        socket_guard guard(so);
        return fsetown(&so->so_sigowner, command, data);
    }
    case FIOGETOWN:
    case SIOCGPGRP:
    case TIOCGPGRP:
        return fgetown(read_unlocked(so->so_sigowner), command, data);
    case SIOCATMARK:
        *number = (read_unlocked(so->so_state) & SS_ATMARK) != 0;
        return 0;
    case SIOCPEELOFF:
        return EOPNOTSUPP; /* no protocol has associations */
    }
    if (IOCGROUP(command) == 'i')
        return ifioctl(so, command, data, curlwp);
    return so->so_proto->pr_usrreqs->pr_ioctl(so, command, data, nullptr);
}

// Readable means that there is something to learn, not only data: the end of input, a connection
// to accept and a pending error count too.
static bool is_readable(const socket *so) REQUIRES(lock_of(so))
{
    return so->so_rcv.sb_cc >= so->so_rcv.sb_lowwater || has_message(so) ||
           so->so_state & SS_NOMORERECV || so->so_completeqlen != 0 || so->so_lasterror ||
           so->so_recverror;
}

static bool is_writable(const socket *so) REQUIRES(lock_of(so))
{
    // An error or a closed sending side counts as writable even without room, so that a program
    // waiting to write wakes up and finds out.
    if (so->so_state & SS_NOMORESEND || so->so_lasterror)
        return true;
    return (so->so_state & SS_CONNECTED || !(so->so_proto->pr_flags & PR_NEEDCONN)) &&
           sbroom(&so->so_snd) >= long(so->so_snd.sb_lowwater);
}

static void record_poller(sockbuf *sb) REQUIRES(lock_of(sb))
{
    selrecord(curlwp, &sb->sb_selrec);
    sb->sb_flags |= SB_WAITING;
}

// Looking and recording happen under one lock; otherwise a change in between would wake nobody. If
// anything asked for is ready, nothing is recorded: with room but no data, POLLIN | POLLOUT gives
// POLLOUT at once.
int sopoll(socket *so, int events)
{
    constexpr int READING = POLLIN | POLLRDNORM, URGENT = POLLPRI | POLLRDBAND;
    socket_guard guard(so);
    int ready = 0;

    if (is_readable(so))
        ready |= events & READING;
    if (is_writable(so))
        ready |= events & POLLOUT;
    if (so->so_state & SS_URGENTPOLL)
        ready |= events & URGENT;
    if (ready)
        return ready;
    // Urgent data comes in from the peer as well, so who waits for it is recorded at the receiving
    // buffer.
    if (events & (READING | URGENT))
        record_poller(&so->so_rcv);
    if (events & POLLOUT)
        record_poller(&so->so_snd);
    return 0;
}

static int soo_poll(file *fp, int events)
{
    return sopoll(socket_of(fp), events);
}

static int soo_stat(file *fp, struct stat *st)
{
    socket *so = socket_of(fp);
    socket_guard guard(so);

    *st = {.st_mode = S_IFSOCK};
    return so->so_proto->pr_usrreqs->pr_stat(so, st);
}

static int soo_close(file *fp)
{
    // The pointer is taken out before the socket is closed, so the file no longer leads to it. A
    // file without a socket closes with 0.
    socket *so = static_cast<socket *>(std::exchange(fp->f_data, nullptr));
    return so ? soclose(so) : 0;
}

static void soo_restart(file *fp)
{
    sorestart(socket_of(fp));
}

constinit const fileops socketops = {
    .fo_name = "socket",
    .fo_read = soo_read,
    .fo_write = soo_write,
    .fo_ioctl = soo_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = soo_poll,
    .fo_stat = soo_stat,
    .fo_close = soo_close,
    .fo_kqfilter = soo_kqfilter,
    .fo_restart = soo_restart,
};

int unpublished_socket::create(const socket_setup &setup)
{
    socket_setup plain = setup;

    // The flags share the number with the type, and protocols are found by comparing the bare
    // type. SOCK_STREAM | SOCK_CLOEXEC must become SOCK_STREAM here; publish() gets the flags
    // separately.
    plain.type &= ~SOCK_FLAGS_MASK;
    if (int error = fp.allocate())
        return error;
    return socreate(plain, &so);
}

int unpublished_socket::publish(int flags, unsigned file_flags)
{
    file_flags |= FREAD | FWRITE;
    if (flags & SOCK_NONBLOCK)
        file_flags |= FNONBLOCK;
    if (flags & SOCK_NOPIPESIGNAL)
        file_flags |= FNOSIGPIPE;
    {
        socket_guard guard(so); /* its peer may be busy with it already */
        // The socket and `f_flag` both record whether calls may block, and here they are made to
        // agree. FNONBLOCK may come from either argument.
        so->so_state = with_flag(so->so_state, SS_NONBLOCK, file_flags & FNONBLOCK);
    }

    fp.set_exclose(flags & SOCK_CLOEXEC);
    fp->f_flag = file_flags;
    fp->f_type = DTYPE_SOCKET;
    fp->f_ops = &socketops;
    // The file takes the socket over, and `so` becomes null. All fields must be set before the
    // next step, since other threads can use the descriptor after it.
    fp->f_data = std::exchange(so, nullptr);
    return fp.publish();
}

int fsocreate(const socket_setup &setup, int *fd, socket **created)
{
    unpublished_socket so;

    if (int error = so.create(setup))
        return error;
    // This has to come before publish(), which empties `so.so`. The caller's pointer is only a
    // second one: the socket belongs to the file. On an error neither result is written.
    if (created)
        *created = so.so;
    *fd = so.publish(setup.type);
    return 0;
}
