/* The options that every socket has. The rest is up to the protocols. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/socket/accept_filter.h"
#include "io/socket/domain.h"
#include "io/socket/old_hooks.h"
#include "io/socket/settings.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include <climits>
#include <utility>

// Options are set and read here by number at the socket level, and through the protocol's
// `pr_ctloutput` otherwise. Setting goes down a chain in which ENOPROTOOPT means "not mine": first
// `set_value`, then the hook for old numbers, then the protocol, which is also asked after a
// success. Reading does not go that far: a socket-level option ends here, known or not. `sosetopt`
// and `sogetopt` are called with the socket unlocked; the setters and getters below them work on
// its fields under its lock.
constinit decltype(uipc_socket_50_setopt1_hook) uipc_socket_50_setopt1_hook = {};
constinit decltype(uipc_socket_50_getopt1_hook) uipc_socket_50_getopt1_hook = {};

/* Each is a bit of `so_options` by the option's own number. */
static constexpr bool is_switch(int name)
{
    // Exactly one bit may be set, or one call could change several switches: 0x0c & 0x0b leaves
    // 0x08, so 0x0c is refused. Zero has no bit at all and is ruled out first.
    return name > 0 && (name & (name - 1)) == 0 && (name & SO_SWITCHES) == name;
}

static int set_switch(socket *so, int name, const sockopt *sopt) REQUIRES(lock_of(so))
{
    int on;
    const int error = sockopt_getint(sopt, &on);

    // Whatever is not zero turns the switch on. If the value can't be read, the options stay as
    // they were.
    if (!error)
        so->so_options = on ? so->so_options | name : so->so_options & ~name;
    return error;
}

static int set_linger(socket *so, const sockopt *sopt) REQUIRES(lock_of(so))
{
    linger wanted;

    if (int error = sockopt_get(sopt, &wanted, sizeof(wanted)))
        return error;
    // The second limit keeps the seconds, counted in ticks, within an int. With hz at 100 the
    // first one decides, at 65535; with hz at 100000 the second does, at 21474. Nothing has been
    // changed yet when this fails.
    if (wanted.l_linger < 0 || wanted.l_linger > USHRT_MAX || wanted.l_linger > INT_MAX / hz)
        return EDOM;
    // The time is kept even if lingering is turned off, and `get_linger` reports it then, too.
    so->so_lingersec = wanted.l_linger;
    so->so_options = wanted.l_onoff ? so->so_options | SO_LINGER : so->so_options & ~SO_LINGER;
    return 0;
}

static int set_size(socket *so, sockbuf *sb, const sockopt *sopt) REQUIRES(lock_of(so))
{
    int size;

    if (int error = sockopt_getint(sopt, &size))
        return error;
    if (size < 1)
        return EINVAL;
    if (!sbreserve(sb, size, so))
        return ENOBUFS;
    // Only a size that was really reserved stops the buffer from growing by itself.
    if (sofixedbuf)
        sb->sb_flags &= ~SB_AUTOGROW;
    return 0;
}

static int set_mark(sockbuf *sb, const sockopt *sopt) REQUIRES(lock_of(sb))
{
    int mark;

    if (int error = sockopt_getint(sopt, &mark))
        return error;
    if (mark < 1)
        return EINVAL;
    // A mark beyond the buffer's size is cut without an error: 100000 becomes 65536 if that is the
    // high water mark. A reader would otherwise wait for more bytes than the buffer takes.
    sb->sb_lowwater = min<unsigned long>(mark, sb->sb_highwater);
    return 0;
}

static int set_timeout(sockbuf *sb, const sockopt *sopt) REQUIRES(lock_of(sb))
{
    timeval time;

    if (int error = sockopt_get(sopt, &time, sizeof(time)))
        return error;
    // As unsigned, negative microseconds are huge, so one comparison refuses both ends.
    if (time.tv_sec < 0 || unsigned(time.tv_usec) >= 1000000)
        return EDOM;
    // Rounded up, so that a short time does not become none. With a tick of 10000 microseconds, 1
    // gives one tick and 25000 give three.
    const int part = (time.tv_usec + tick - 1) / tick;
    // Dividing the limit avoids a product that overflows. With hz at 100 and a part of 3, up to
    // 21474836 seconds pass.
    if (time.tv_sec > (INT_MAX - 1 - part) / hz)
        return EDOM;
    sb->sb_waitticks = int(time.tv_sec) * hz + part;
    return 0;
}

static int set_value(socket *so, const sockopt *sopt) REQUIRES(lock_of(so))
{
    switch (sopt->opt_name) {
    case SO_LINGER:
        return set_linger(so, sopt);
    case SO_SNDBUF:
        return set_size(so, &so->so_snd, sopt);
    case SO_RCVBUF:
        return set_size(so, &so->so_rcv, sopt);
    case SO_SNDLOWAT:
        return set_mark(&so->so_snd, sopt);
    case SO_RCVLOWAT:
        return set_mark(&so->so_rcv, sopt);
    case SO_SNDTIMEO:
        return set_timeout(&so->so_snd, sopt);
    case SO_RCVTIMEO:
        return set_timeout(&so->so_rcv, sopt);
    default:
        return is_switch(sopt->opt_name) ? set_switch(so, sopt->opt_name, sopt) : ENOPROTOOPT;
    }
}

static int sosetopt1(socket *so, sockopt *sopt) ACQUIRES(lock_of(so))
{
    // This branch takes no lock here, so the filter's function has to return with the socket
    // locked, as `sosetopt` unlocks it in the end.
    if (sopt->opt_name == SO_ACCFILTER)
        return accept_filt_setopt(so, sopt);

    solockacquire(so);
    int error = set_value(so, sopt);
    // A bad value for a known option is final; only an unknown number is looked up among the old
    // ones.
    if (error != ENOPROTOOPT)
        return error;
    solockrelease(so);
    error = uipc_socket_50_setopt1_hook.call(ENOSYS, sopt->opt_name, so, sopt);
    solockacquire(so);
    // Both answers mean that the hook doesn't know the number. As ENOPROTOOPT they let `sosetopt`
    // ask the protocol.
    return error == ENOSYS || error == EPASSTHROUGH ? ENOPROTOOPT : error;
}

int sosetopt(socket *so, sockopt *sopt)
{
    const auto protocol = so->so_proto->pr_ctloutput;
    int error = ENOPROTOOPT;

    if (sopt->opt_level == SOL_SOCKET)
        error = sosetopt1(so, sopt);
    else
        solockacquire(so);
    // The protocol hears of socket-level options, too, unless they were refused. If it doesn't
    // know one, the earlier result stands, so a linger time set above still returns 0.
    if (protocol && (!error || error == ENOPROTOOPT)) {
        const int answer = protocol(PRCO_SETOPT, so, sopt);
        if (answer != ENOPROTOOPT)
            error = answer;
    }
    solockrelease(so);
    return error;
}

static int get_linger(const socket *so, sockopt *sopt) REQUIRES(lock_of(so))
{
    const linger value = {(so->so_options & SO_LINGER) != 0, so->so_lingersec};
    return sockopt_set(sopt, &value, sizeof(value));
}

timeval sbtimeout(const sockbuf *sb)
{
    // The reverse of `set_timeout`, in whole ticks: with hz at 100, 25000 microseconds were stored
    // as 3 ticks and are read back as 30000.
    return {.tv_sec = sb->sb_waitticks / hz, .tv_usec = sb->sb_waitticks % hz * tick, .tv_zero = 0};
}

static int get_timeout(const sockbuf *sb, sockopt *sopt) REQUIRES(lock_of(sb))
{
    const timeval time = sbtimeout(sb);
    return sockopt_set(sopt, &time, sizeof(time));
}

static int get_error(socket *so, sockopt *sopt) REQUIRES(lock_of(so))
{
    // One error is told and cleared per call. If both are pending, the one from receiving waits
    // for the next call.
    unsigned short *pending = so->so_lasterror ? &so->so_lasterror : &so->so_recverror;
    return sockopt_setint(sopt, std::exchange(*pending, 0));
}

static int sogetopt1(socket *so, sockopt *sopt) REQUIRES(lock_of(so))
{
    switch (sopt->opt_name) {
    case SO_ACCFILTER:
        return accept_filt_getopt(so, sopt);
    case SO_LINGER:
        return get_linger(so, sopt);
    case SO_SNDBUF:
        return sockopt_setint(sopt, so->so_snd.sb_highwater);
    case SO_RCVBUF:
        return sockopt_setint(sopt, so->so_rcv.sb_highwater);
    case SO_SNDLOWAT:
        return sockopt_setint(sopt, so->so_snd.sb_lowwater);
    case SO_RCVLOWAT:
        return sockopt_setint(sopt, so->so_rcv.sb_lowwater);
    case SO_ERROR:
        return get_error(so, sopt);
    case SO_TYPE:
        return sockopt_setint(sopt, so->so_socktype);
    case SO_DROPCOUNT:
        return sockopt_setint(sopt, so->so_rcv.sb_drops);
    case SO_SNDTIMEO:
        return get_timeout(&so->so_snd, sopt);
    case SO_RCVTIMEO:
        return get_timeout(&so->so_rcv, sopt);
    }
    // SO_ACCEPTCONN can be read but has no case in `set_value`. The answer is 0 or 1, not the bit
    // itself.
    if (is_switch(sopt->opt_name) || sopt->opt_name == SO_ACCEPTCONN)
        return sockopt_setint(sopt, (so->so_options & sopt->opt_name) != 0);
    const int error = uipc_socket_50_getopt1_hook.call(ENOPROTOOPT, sopt->opt_name, so, sopt);
    return error ? ENOPROTOOPT : 0;
}

int sogetopt(socket *so, sockopt *sopt)
{
    const auto protocol = so->so_proto->pr_ctloutput;
    socket_guard guard(so);

    if (sopt->opt_level == SOL_SOCKET)
        return sogetopt1(so, sopt);
    return protocol ? protocol(PRCO_GETOPT, so, sopt) : ENOPROTOOPT;
}

int so_setsockopt(lwp *, socket *so, int level, int name, const void *value, std::size_t size)
{
    KASSERT_TEXT(size == 0 || value, "valsize == 0 || val != NULL");
    sockopt option(level, name, size);
    if (int error = sockopt_set(&option, value, size))
        return error;
    // The socket must not be locked by the caller, as this takes the lock.
    return sosetopt(so, &option);
}
