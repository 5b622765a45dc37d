/*
 * Sockets as up to release 4.3. An address began with its family, in two bytes; today's have their
 * length in the first one, which the kernel sets itself when it takes an address. Descriptors
 * travelled in an array of their own.
 */
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "io/socket/sockbuf.h"
#include "kern/syscall/module_call.h"

static constexpr std::uint32_t MOST_CONTROL = 216; /* bytes of a control message */

/* Where the program's own memory has an address of today, or a part of one. */
static int age_address(user_ptr<sockaddr> name, user_ptr<const socklen_t> length)
{
    socklen_t told;
    sockaddr begin;

    if (!name)
        return 0;
    // This runs after the call proper, so it reads the length which that call left there.
    if (int error = copyin(length, &told))
        return error;
    // With less than two bytes there is no whole family to rewrite, and storing one would run past
    // what was told.
    if (told < sizeof(sockaddr43::sa_family))
        return 0;
    if (int error = copyin(name, &begin, sizeof(sockaddr43::sa_family)))
        return error;
    // Both leading bytes are replaced at once: an address that begins with length 16 and family 2
    // now begins with the 16-bit number 2, in the machine's byte order. The bytes behind them stay
    // as they are.
    return copyout(std::uint16_t{begin.sa_family}, name.as<std::uint16_t>());
}

/* A call of today that tells an address. */
template <auto call, class Record>
static int with_old_address(lwp *l, const Record *uap, user_ptr<sockaddr> name,
                            user_ptr<socklen_t> length, register_t *retval)
{
    // The call works on the program's own pointers and must come first, as age_address edits what
    // it has stored there. After a failure nothing is rewritten.
    const int error = call(l, uap, retval);
    return error ? error : age_address(name, length);
}

static int compat_43_sys_accept(lwp *l, const sys_accept_args *uap, register_t *retval)
{
    return with_old_address<sys_accept>(l, uap, uap->name, uap->anamelen, retval);
}

static int compat_43_sys_getpeername(lwp *l, const sys_getpeername_args *uap, register_t *retval)
{
    return with_old_address<sys_getpeername>(l, uap, uap->name, uap->anamelen, retval);
}

static int compat_43_sys_getsockname(lwp *l, const sys_getsockname_args *uap, register_t *retval)
{
    return with_old_address<sys_getsockname>(l, uap, uap->name, uap->anamelen, retval);
}

static int compat_43_sys_recvfrom(lwp *l, const sys_recvfrom_args *uap, register_t *retval)
{
    return with_old_address<sys_recvfrom>(l, uap, uap->from, uap->fromlenaddr, retval);
}

struct compat_43_sys_recv_args {
    std::int32_t fd;
    user_ptr<void> buffer;
    std::uint32_t length;
    std::int32_t flags;
};

static int compat_43_sys_recv(lwp *l, const compat_43_sys_recv_args *uap, register_t *retval)
{
    // The null pointers ask for no sender's address, so there is none to convert afterwards.
    const sys_recvfrom_args now = {uap->fd, uap->buffer, uap->length, uap->flags, nullptr, nullptr};
    return sys_recvfrom(l, &now, retval);
}

// Shares the record of recv, because the arguments have the same types and order.
static int compat_43_sys_send(lwp *l, const compat_43_sys_recv_args *uap, register_t *retval)
{
    // No destination is given, so the data goes to the peer the socket is connected to.
    const sys_sendto_args now = {uap->fd, uap->buffer, uap->length, uap->flags, nullptr, 0};
    return sys_sendto(l, &now, retval);
}

/* What both directions have in common: all but the descriptors. */
static msghdr message_of_today(const msghdr43 &old, int flags)
{
    return {
        .msg_name = user_ptr<void>(old.msg_name),
        .msg_namelen = socklen_t(old.msg_namelen),
        .msg_iov = user_ptr<iovec>(old.msg_iov),
        .msg_iovlen = old.msg_iovlen,
        .msg_flags = (flags & MSG_USERFLAGS) | MSG_IOV_IN_USER,
    };
}

/* Into the old array: all of the first message's descriptors, or none. The others are closed. */
static int tell_rights(msghdr43 *old, mbuf *control)
{
    // The length starts again at 0, so a way out that copies nothing also reports no descriptors.
    const std::uint32_t room = std::exchange(old->msg_accrightslen, 0);
    int error = 0;
    mbuf *uncopied = control;

    if (control) {
        auto *head = mtod<cmsghdr>(control);
        // cmsg_len counts the header as well. Two descriptors of 4 bytes leave a size of 8: with
        // room for 8 they are copied and msg_accrightslen becomes 8, with room for 4 neither is.
        const std::uint32_t size = head->cmsg_len - CMSG_LEN(0);
        // The copy stands last in the condition, so error stays 0 when the descriptors do not fit
        // or the message is of another kind.
        if (head->cmsg_level == SOL_SOCKET && head->cmsg_type == SCM_RIGHTS && size <= room &&
            (error = copyout(CMSG_DATA(head), user_ptr<void>(old->msg_accrights), size)) == 0) {
            old->msg_accrightslen = size;
            uncopied = control->m_next;
        }
    }
    // uncopied marks where the undelivered part of the chain begins. It moves past the first
    // message only after a successful copy, so the program is not left with open descriptors it
    // was never told about.
    free_control_mbuf(control, uncopied);
    return error;
}

static int tell_sender(msghdr43 *old, mbuf *from)
{
    auto length = socklen_t(old->msg_namelen);

    if (!from)
        return 0;
    // The address is converted inside the mbuf. The family of one byte is read before the store of
    // two bytes covers it together with the length.
    mtod<sockaddr43>(from)->sa_family = mtod<sockaddr>(from)->sa_family;
    // The length is a local variable, not the program's; its new value reaches the program with
    // the record that compat_43_sys_recvmsg copies out.
    const int error =
        copyout_sockname(user_ptr<sockaddr>(old->msg_name), as_user_ptr(&length), 0, from);
    old->msg_namelen = int(length);
    return error;
}

struct compat_43_msg_args {
    std::int32_t fd;
    user_ptr<msghdr43> message;
    std::int32_t flags;
};

static int compat_43_sys_recvmsg(lwp *, const compat_43_msg_args *uap, register_t *received)
{
    msghdr43 old;
    held_mbufs from;
    mbuf *control = nullptr;

    if (int error = copyin(uap->message, &old))
        return error;
    // Without an array its length means nothing and must not fail the check below.
    if (!old.msg_accrights)
        old.msg_accrightslen = 0;
    // The cast lets a negative length fail here too.
    if (std::uint32_t(old.msg_accrightslen) > MOST_CONTROL)
        return EINVAL;
    msghdr message = message_of_today(old, uap->flags);
    if (int error = do_sys_recvmsg(uap->fd, &message, &from, old.msg_accrights ? &control : nullptr,
                                   received))
        return error;
    // Both run before either error is looked at, because tell_rights also frees control. If both
    // fail, the error about the rights is the one returned.
    const int rights_error = tell_rights(&old, control);
    const int name_error = tell_sender(&old, from.first);
    if (rights_error || name_error)
        return rights_error ? rights_error : name_error;
    return copyout(old, uap->message);
}

/* A control message with the old array's descriptors. */
static int take_rights(const msghdr43 &old, msghdr *message)
{
    const std::uint32_t size = old.msg_accrightslen;
    held_mbufs control;
    void *data;

    // The header has to fit within the limit too. A negative length has become a large unsigned
    // number and also ends here.
    if (size > MOST_CONTROL - CMSG_LEN(0))
        return EINVAL;
    control.first = sbcreatecontrol1(&data, int(size), SCM_RIGHTS, SOL_SOCKET, M_MAYSLEEP);
    if (!control.first)
        return ENOBUFS;
    if (int error = copyin(user_ptr<const void>(old.msg_accrights), data, size))
        return error;
    message->msg_controllen = control.first->m_len;
    // The mbuf passes from control to the message only now, after the copy has succeeded; on the
    // earlier returns it is still held by control. MSG_CONTROL_IN_MBUF then says that msg_control
    // leads to an mbuf and not into the program's memory.
    message->msg_control = as_user_ptr<void>(control.take());
    message->msg_flags |= MSG_CONTROL_IN_MBUF;
    return 0;
}

static int compat_43_sys_sendmsg(lwp *, const compat_43_msg_args *uap, register_t *sent)
{
    msghdr43 old;

    if (int error = copyin(uap->message, &old))
        return error;
    msghdr message = message_of_today(old, 0);
    // An array without a length, or a length without an array, sends the message with no
    // descriptors.
    if (old.msg_accrights && old.msg_accrightslen)
        if (int error = take_rights(old, &message))
            return error;
    return do_sys_sendmsg(uap->fd, &message, uap->flags, sent);
}

constinit const syscall_patch uipc_syscalls_43_syscalls[] = {
    module_call<SYS_compat_43_accept, compat_43_sys_accept>,
    module_call<SYS_compat_43_getpeername, compat_43_sys_getpeername>,
    module_call<SYS_compat_43_getsockname, compat_43_sys_getsockname>,
    module_call<SYS_compat_43_recv, compat_43_sys_recv>,
    module_call<SYS_compat_43_recvfrom, compat_43_sys_recvfrom>,
    module_call<SYS_compat_43_recvmsg, compat_43_sys_recvmsg>,
    module_call<SYS_compat_43_send, compat_43_sys_send>,
    module_call<SYS_compat_43_sendmsg, compat_43_sys_sendmsg>,
    {},
};
