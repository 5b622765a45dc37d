/* Control messages for programs, and descriptors that they do not hear of. */
#include "io/socket/calls/calls.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"

/* The program got the descriptors, but not their numbers. */
static void free_rights(const mbuf *m)
{
    auto *message = mtod<cmsghdr>(m);
    const auto *fds = reinterpret_cast<const int *>(CMSG_DATA(message));

    KASSERT(message->cmsg_len >= CMSG_LEN(0) && message->cmsg_len <= std::uint32_t(m->m_len));
    const unsigned count = (message->cmsg_len - CMSG_LEN(0)) / sizeof(int);
    for (unsigned i = 0; i < count; i++)
        fd_guard(fds[i]).close();
}

static bool has_rights(const mbuf *m)
{
    const auto *message = mtod<const cmsghdr>(m);
    return message->cmsg_level == SOL_SOCKET && message->cmsg_type == SCM_RIGHTS;
}

void free_control_mbuf(mbuf *control, mbuf *uncopied)
{
    bool copied = true;

    while (control) {
        copied &= control != uncopied;
        if (!copied && has_rights(control))
            free_rights(control);
        control = m_free(control);
    }
}

/* As much of the first message as there is room for. Descriptors are told all or not at all. */
static int copy_message(msghdr *mp, const mbuf *m, std::uint32_t used, std::uint32_t *copied)
{
    const std::uint32_t room = used < mp->msg_controllen ? mp->msg_controllen - used : 0;
    const auto *message = mtod<const cmsghdr>(m);
    /* What follows the descriptors is padding. */
    const std::uint32_t needed = has_rights(m) ? message->cmsg_len : m->m_len;

    *copied = 0;
    if (needed > room) {
        mp->msg_flags |= MSG_CTRUNC;
        if (has_rights(m) || room == 0)
            return 0;
    }
    *copied = min<std::uint32_t>(m->m_len, room);
    trace_user("mbcontrol", message, *copied);
    return copyout(message, mp->msg_control.as<char>() + used, *copied);
}

int copyout_msg_control(msghdr *mp, mbuf *control)
{
    std::uint32_t used = 0;
    mbuf *m = control;
    int error = 0;

    if (std::int32_t(mp->msg_controllen) < 0)
        mp->msg_controllen = 0;
    while (m) {
        std::uint32_t copied;
        error = copy_message(mp, m, used, &copied);
        if (error)
            m = control; /* the program looks at none of them */
        if (error || copied == 0)
            break;
        m = m->m_next;
        used += m ? CMSG_ALIGN(copied) : copied;
    }
    free_control_mbuf(control, m);
    mp->msg_controllen = min(used, mp->msg_controllen);
    return error;
}
