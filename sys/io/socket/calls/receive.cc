/* recvfrom(), recvmsg(), recvmmsg(). */
#include "abi/errno.h"
#include "io/descriptor/segments.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"

int do_sys_recvmsg_so(const held_socket &held, msghdr *mp, held_mbufs *from, mbuf **control,
                      register_t *received)
{
    segment_transfer data;
    mbuf *messages = nullptr;

    trace_message(mp);
    if (int error = begin_transfer(&data, mp, UIO_READ))
        return error;
    mp->msg_flags &= MSG_USERFLAGS;

    socket *so = held.so;
    int error = so->so_recvfn(so, {.uio = &data.uio,
                                   .address = &from->first,
                                   .control = control ? &messages : nullptr,
                                   .flags = &mp->msg_flags});
    KASSERT(!from->first || !from->first->m_next);
    *received = data.moved();
    if (error)
        error = file_transfer_error(held.fp, error, UIO_READ, *received > 0);
    data.trace(held.fd, error);
    if (error)
        free_control_mbuf(messages, messages);
    else if (control)
        *control = messages;
    return error;
}

int do_sys_recvmsg(int fd, msghdr *mp, held_mbufs *from, mbuf **control, register_t *received)
{
    held_socket held;

    if (int error = held.find(fd))
        return error;
    return do_sys_recvmsg_so(held, mp, from, control, received);
}

int sys_recvfrom(lwp *, const sys_recvfrom_args *args, register_t *received)
{
    iovec segment = {args->buf, args->len};
    msghdr message = {
        .msg_iov = as_user_ptr(&segment),
        .msg_iovlen = 1,
        .msg_flags = args->flags & MSG_USERFLAGS,
    };
    held_mbufs from;

    if (int error = do_sys_recvmsg(args->s, &message, &from, nullptr, received))
        return error;
    return copyout_sockname(args->from, args->fromlenaddr, MSG_LEN_IN_USER, from.first);
}

/* Receive one, and tell all of it but the header. */
static int receive_message(const held_socket &held, msghdr *mp, int flags, register_t *received)
{
    held_mbufs from;
    mbuf *control = nullptr;

    mp->msg_flags = flags;
    if (int error =
            do_sys_recvmsg_so(held, mp, &from, mp->msg_control ? &control : nullptr, received))
        return error;
    if (mp->msg_control) {
        if (int error = copyout_msg_control(mp, control))
            return error;
    }
    if (int error = copyout_sockname(mp->msg_name.as<sockaddr>(), as_user_ptr(&mp->msg_namelen), 0,
                                     from.first))
        return error;
    trace_user("msghdr", mp, sizeof(*mp));
    return 0;
}

int sys_recvmsg(lwp *, const sys_recvmsg_args *args, register_t *received)
{
    held_socket held;
    msghdr message;

    if (int error = copyin(args->msg, &message))
        return error;
    if (int error = held.find(args->s))
        return error;
    if (int error = receive_message(held, &message, (args->flags & MSG_USERFLAGS) | MSG_IOV_IN_USER,
                                    received))
        return error;
    return copyout(message, args->msg);
}

static int receive_one(const held_socket &held, user_ptr<multimsghdr> where, int flags, int *told)
{
    multimsghdr message;
    register_t received;

    if (int error = copyin(where, &message))
        return error;
    if (int error = receive_message(held, &message.msg_hdr, flags & ~MSG_WAITFIRST, &received))
        return error;
    message.msg_datalen = received;
    *told = message.msg_hdr.msg_flags;
    return copyout(message, where);
}

/* When the call shall end, but for what is there already. */
class deadline
{
public:
    int set(user_ptr<const timespec> timeout)
    {
        timespec wanted, now;

        if (!timeout)
            return 0;
        if (int error = copyin(timeout, &wanted))
            return error;
        if (std::uint32_t(wanted.tv_nsec) >= NS_PER_SECOND)
            return EINVAL;
        getnanouptime(&now);
        given_ = wanted.tv_sec < INT64_MAX - now.tv_sec - 1; /* or it never comes */
        if (given_)
            end_ = now + wanted;
        return 0;
    }
    bool has_passed() const
    {
        timespec now;

        if (!given_)
            return false;
        getnanouptime(&now);
        return end_ < now;
    }

private:
    bool given_ = false;
    timespec end_ = {};
};

int sys_recvmmsg(lwp *, const sys_recvmmsg_args *args, register_t *received)
{
    int flags = (args->flags & MSG_USERFLAGS) | MSG_IOV_IN_USER;
    const unsigned count = min(args->vlen, MOST_MESSAGES);
    deadline end;
    held_socket held;
    unsigned done = 0;

    if (int error = end.set(args->timeout))
        return error;
    if (int error = held.find(args->s))
        return error;
    socket *so = held.so;
    if (read_unlocked(so->so_recverror)) {
        const socket_guard guard(so);
        if (int error = std::exchange(so->so_recverror, 0))
            return error;
    }

    int error = 0;
    while (done < count) {
        int told = 0;
        error = receive_one(held, args->mmsg + done, flags, &told);
        if (error)
            break;
        done++;
        if (told & MSG_OOB || end.has_passed() || is_interrupted())
            break;
        if (flags & MSG_WAITFIRST)
            flags |= MSG_DONTWAIT;
    }
    *received = done;
    if (done == 0)
        return error;
    /* The next call reports what ended this one early, if it was the socket. */
    if (error && error != EWOULDBLOCK && error != EINTR && error != ERESTART) {
        const socket_guard guard(so);
        so->so_recverror = error;
    }
    return 0;
}
