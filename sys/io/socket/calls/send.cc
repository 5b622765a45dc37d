/* sendto(), sendmsg(), sendmmsg(). */
#include "abi/errno.h"
#include "io/descriptor/segments.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"

/* The address and the control messages, from the program or in packet buffers that came so. */
class message_parts
{
public:
    explicit message_parts(const msghdr *mp)
    {
        if (mp->msg_flags & MSG_NAME_IN_MBUF)
            name.first = static_cast<mbuf *>(mp->msg_name.pointer());
        if (mp->msg_flags & MSG_CONTROL_IN_MBUF)
            control.first = static_cast<mbuf *>(mp->msg_control.pointer());
    }

    int copy_in(const msghdr *mp)
    {
        if (mp->msg_name && !name.first) {
            if (int error = sockargs(&name.first, mp->msg_name, mp->msg_namelen, MT_SONAME))
                return error;
        }
        if (!mp->msg_control)
            return 0;
        if (mp->msg_controllen < CMSG_LEN(0))
            return EINVAL;
        if (control.first)
            return 0;
        const int error = sockargs(&control.first, mp->msg_control, mp->msg_controllen, MT_CONTROL);
        return error ? error : control_memory_.take(mp->msg_controllen);
    }

    held_mbufs name;
    held_mbufs control;

private:
    call_memory control_memory_;
};

static int send_parts(const held_socket &held, const msghdr *mp, message_parts &parts, int flags,
                      register_t *sent)
{
    segment_transfer data;

    trace_message(mp);
    if (int error = begin_transfer(&data, mp, UIO_WRITE))
        return error;
    if (int error = parts.copy_in(mp))
        return error;

    socket *so = held.so;
    int error;
    do
        error = so->so_sendfn(
            so, {.to = parts.name.first ? mtod<const sockaddr>(parts.name.first) : nullptr,
                 .uio = &data.uio,
                 .control = parts.control.take(),
                 .flags = flags});
    while (error != 0 && writes_on_after_stop(error, data.moved() > 0));
    *sent = data.moved();
    if (error && !(error == EPIPE && flags & MSG_NOSIGNAL))
        error = file_transfer_error(held.fp, error, UIO_WRITE, *sent > 0);
    data.trace(held.fd, error);
    return error;
}

int do_sys_sendmsg_so(const held_socket &held, msghdr *mp, int flags, register_t *sent)
{
    message_parts parts(mp);
    return send_parts(held, mp, parts, flags, sent);
}

int do_sys_sendmsg(int fd, msghdr *mp, int flags, register_t *sent)
{
    message_parts parts(mp);
    held_socket held;
    const int error = held.find(fd);
    return error ? error : send_parts(held, mp, parts, flags, sent);
}

int sys_sendto(lwp *, const sys_sendto_args *args, register_t *sent)
{
    iovec segment = {args->buf.as<void>(), args->len};
    msghdr message = {
        .msg_name = args->to.as<void>(),
        .msg_namelen = args->tolen,
        .msg_iov = as_user_ptr(&segment),
        .msg_iovlen = 1,
    };
    return do_sys_sendmsg(args->s, &message, args->flags, sent);
}

int sys_sendmsg(lwp *, const sys_sendmsg_args *args, register_t *sent)
{
    msghdr message;

    if (int error = copyin(args->msg, &message))
        return error;
    message.msg_flags = MSG_IOV_IN_USER;
    return do_sys_sendmsg(args->s, &message, args->flags, sent);
}

static int send_one(const held_socket &held, user_ptr<multimsghdr> where, int flags)
{
    multimsghdr message;
    register_t sent;

    if (int error = copyin(where, &message))
        return error;
    message.msg_hdr.msg_flags = flags;
    if (int error = do_sys_sendmsg_so(held, &message.msg_hdr, flags, &sent))
        return error;
    trace_user("msghdr", &message.msg_hdr, sizeof(message.msg_hdr));
    message.msg_datalen = sent;
    return copyout(message, where);
}

int sys_sendmmsg(lwp *, const sys_sendmmsg_args *args, register_t *sent)
{
    const int flags = (args->flags & MSG_USERFLAGS) | MSG_IOV_IN_USER;
    const unsigned count = min(args->vlen, MOST_MESSAGES);
    held_socket held;
    unsigned done = 0;

    int error = held.find(args->s);
    while (!error && done < count) {
        error = send_one(held, args->mmsg + done, flags);
        if (error)
            break;
        done++;
        if (is_interrupted())
            break;
    }
    *sent = done;
    return done > 0 ? 0 : error;
}
