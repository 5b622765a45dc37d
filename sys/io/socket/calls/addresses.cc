/* Addresses on their way between programs and sockets, and the calls that are about them. */
#include "abi/errno.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "io/socket/domain.h"
#include "io/socket/transfer.h"
#include "kern/signal/in_sleep.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "machine/copy.h"

// Carries socket addresses and control messages between programs and the kernel, and serves bind,
// connect, getsockname and getpeername. The sys_ functions copy addresses in or out and leave the
// work to their do_sys_ counterparts, which find the socket by its descriptor. Lengths are checked
// on the way in, and tell_address() cuts an address to the caller's room on the way out.
// Connecting may take several runs of connect_and_wait(), which knows its own attempt again by a
// number.
static constexpr std::size_t LONGEST_CONTROL = 8192;

static bool is_address_length(std::size_t length)
{
    // At least one byte must follow the family, and the whole must fit the one-byte sa_len: with
    // sa_data at offset 2, lengths from 3 to 255 pass.
    return length > offsetof(sockaddr, sa_data) && length <= UINT8_MAX;
}

int copyin_sockname(user_ptr<const sockaddr> name, socklen_t length, any_address *to)
{
    if (!is_address_length(length))
        return EINVAL;
    if (int error = copyin(name, to->room, length))
        return error;
    trace_user("mbsoname", to->room, length);
    // The length given with the call counts, not the byte the program wrote into the address.
    to->address.sa_len = length;
    return 0;
}

/* Each message, as far as the lengths in the heads make sense. */
static void trace_control(const mbuf *m)
{
    int at = 0;

    // Padding can carry `at` past the end. With m_len 13 and a message padded to 16 the difference
    // is -3, and the cast to int keeps the comparison signed so that the loop ends.
    while (m->m_len - at >= int(sizeof(cmsghdr))) {
        const auto *message = reinterpret_cast<const cmsghdr *>(m->m_data + at);
        const std::uint32_t length = message->cmsg_len;
        // A length below the head's own size, such as 0, might never move `at` forward.
        if (length < sizeof(cmsghdr) || length > std::uint32_t(m->m_len - at))
            break;
        ktr_kuser("mbcontrol", message, length);
        at += CMSG_ALIGN(length);
    }
}

int sockargs(mbuf **result, user_ptr<const void> from, std::size_t length, int type)
{
    held_mbufs m;

    // Names follow the rule for addresses; anything else may have up to LONGEST_CONTROL bytes, and
    // also none.
    if (type == MT_SONAME ? !is_address_length(length) : length > LONGEST_CONTROL)
        return EINVAL;
    m.first = m_get(M_MAYSLEEP, type);
    if (!m.first || (length > MLEN && !m_extmalloc(m.first, length, M_MAYSLEEP)))
        return ENOBUFS;
    if (int error = copyin(from, m.first->m_data, length))
        return error;
    m.first->m_len = length;
    if (type == MT_SONAME) {
        trace_user("mbsoname", m.first->m_data, length);
        mtod<sockaddr>(m.first)->sa_len = length;
    } else if (ktrace_on) {
        trace_control(m.first);
    }
    *result = m.take();
    return 0;
}

/* The length word is the program's or the kernel's. */
static int get_length(user_ptr<socklen_t> where, int flags, socklen_t *length)
{
    if (flags & MSG_LEN_IN_USER)
        return copyin(where, length);
    *length = *where.pointer();
    return 0;
}

static int put_length(user_ptr<socklen_t> where, int flags, socklen_t length)
{
    if (flags & MSG_LEN_IN_USER)
        return copyout(length, where);
    *where.pointer() = length;
    return 0;
}

/* `most`: a larger length is a mistake. */
static int tell_address(user_ptr<sockaddr> to, user_ptr<socklen_t> where, int flags,
                        const void *address, socklen_t size, socklen_t most)
{
    socklen_t length;

    // Without a place for the address, the length word is not touched either.
    if (!to)
        return 0;
    if (int error = get_length(where, flags, &length))
        return error;
    // INT32_MAX refuses lengths that would be negative as an int; UINT32_MAX refuses none.
    if (length > most)
        return EINVAL;
    // With room for 8 bytes and an address of 16, 8 are copied and 8 is reported, not the full
    // size.
    length = min(length, size);
    trace_user("mbsoname", address, length);
    if (int error = copyout(address, to, length))
        return error;
    return put_length(where, flags, length);
}

int copyout_sockname(user_ptr<sockaddr> to, user_ptr<socklen_t> length, int flags, const mbuf *m)
{
    // Without an mbuf the program gets no bytes and a length of 0.
    return m ? tell_address(to, length, flags, m->m_data, m->m_len, INT32_MAX)
             : tell_address(to, length, flags, "", 0, INT32_MAX);
}

int copyout_sockname_sb(user_ptr<sockaddr> to, user_ptr<socklen_t> length, int flags,
                        const sockaddr *address)
{
    return tell_address(to, length, flags, address, address->sa_len, UINT32_MAX);
}

int do_sys_bind(int fd, const sockaddr *address)
{
    held_socket so;

    if (int error = so.find(fd))
        return error;
    return sobind(so.so, address, curlwp);
}

int sys_bind(lwp *, const sys_bind_args *args, register_t *)
{
    any_address name;

    if (int error = copyin_sockname(args->name, args->namelen, &name))
        return error;
    return do_sys_bind(args->s, &name.address);
}

/* Until the protocol has an answer. */
static int await_connection(socket *so, unsigned restarts) LETS_GO(lock_of(so))
{
    // Leaving early keeps SS_CONNECTING set: the attempt goes on, and another connect() meanwhile
    // gets EALREADY.
    while (so->so_state & SS_CONNECTING && !so->so_lasterror) {
        if (has_to_leave(so, restarts))
            return EINTR;
        if (int error = sowait(so, true, 0))
            return error;
    }
    // Taken out of the socket, so that the error is reported once.
    const int error = std::exchange(so->so_lasterror, 0);
    so->so_state &= ~SS_CONNECTING;
    return error;
}

/* `*begun`: the number of the connect() that has begun before the process was stopped, or 0. */
static int connect_and_wait(int fd, const sockaddr *address, unsigned *begun)
{
    held_socket held;

    if (int error = held.find(fd))
        return error;
    socket *so = held.so;
    // Declared before the guard and so destroyed after it: the socket is unlocked first.
    std::optional<spl_guard> network_waits;
    socket_guard guard(so);
    const unsigned restarts = so->so_restarts;
    // A later run must not connect again, only wait. The descriptor may mean another socket by
    // now, or the socket may have a newer attempt; then the numbers differ.
    if (*begun != 0)
        return so->so_connect == *begun ? await_connection(so, restarts) : EBADF;
    if (so->so_state & SS_CONNECTING)
        return EALREADY;
    hold_network_back(so, &network_waits);
    if (int error = soconnect(so, address, curlwp)) {
        so->so_state &= ~SS_CONNECTING;
        // ERESTART would have the whole call made again, so the program gets EINTR instead.
        return error == ERESTART ? EINTR : error;
    }
    // Both bits are needed: a non-blocking socket that is connected already goes on and returns
    // without sleeping.
    if ((so->so_state & (SS_NONBLOCK | SS_CONNECTING)) == (SS_NONBLOCK | SS_CONNECTING))
        return EINPROGRESS;
    // One counter for all sockets, so that attempts on different sockets get different numbers. It
    // counts up before use, which leaves 0 to mean that none has begun.
    static constinit volatile unsigned last_connect = 0;
    *begun = so->so_connect = atomic_inc_uint_nv(&last_connect);
    return await_connection(so, restarts);
}

int do_sys_connect(int fd, const sockaddr *address)
{
    // Lives outside the lambda, so that a repeated run sees what the one before has begun.
    unsigned begun = 0;
    const int error = try_between_stops([&] { return connect_and_wait(fd, address, &begun); });

    return error == ERESTART ? EINTR : error;
}

int sys_connect(lwp *, const sys_connect_args *args, register_t *)
{
    any_address name;

    if (int error = copyin_sockname(args->name, args->namelen, &name))
        return error;
    return do_sys_connect(args->s, &name.address);
}

int do_sys_getsockname(int fd, sockaddr *address)
{
    held_socket so;

    if (int error = so.find(fd))
        return error;
    socket_guard guard(so.so);
    return so.so->so_proto->pr_usrreqs->pr_sockaddr(so.so, address);
}

int do_sys_getpeername(int fd, sockaddr *address)
{
    held_socket so;

    if (int error = so.find(fd))
        return error;
    socket_guard guard(so.so);
    // Tested under the socket's lock, so the state cannot change before the protocol is asked.
    if (!(so.so->so_state & SS_CONNECTED))
        return ENOTCONN;
    return so.so->so_proto->pr_usrreqs->pr_peeraddr(so.so, address);
}

int sys_getsockname(lwp *, const sys_getsockname_args *args, register_t *)
{
    any_address name;

    // The largest length the field can hold, until the protocol puts in the real one.
    name.address.sa_len = UINT8_MAX;
    if (int error = do_sys_getsockname(args->s, &name.address))
        return error;
    // sa_len, as the protocol left it, limits what is copied out.
    return copyout_sockname_sb(args->name, args->anamelen, MSG_LEN_IN_USER, &name.address);
}

int sys_getpeername(lwp *, const sys_getpeername_args *args, register_t *)
{
    any_address name;

    name.address.sa_len = UINT8_MAX;
    if (int error = do_sys_getpeername(args->s, &name.address))
        return error;
    return copyout_sockname_sb(args->name, args->anamelen, MSG_LEN_IN_USER, &name.address);
}
