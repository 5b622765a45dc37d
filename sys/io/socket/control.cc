/* Control messages that the kernel sends to receivers. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/old_hooks.h"
#include "io/socket/sockbuf.h"
#include "kern/base/printf.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"

// Picks the storage by size: up to MLEN bytes fit in the mbuf itself, up to MCLBYTES take a
// cluster, and more takes external storage of the wanted size. When the storage cannot be had, the
// bare mbuf is freed, so null leaves nothing behind.
static mbuf *control_mbuf(int space, int how)
{
    mbuf *m = m_get(how, MT_CONTROL);

    if (!m || space <= MLEN)
        return m;
    if (space <= MCLBYTES ? m_clget(m, how) : m_extmalloc(m, space, how))
        return m;
    m_free(m);
    return nullptr;
}

mbuf *sbcreatecontrol1(void **data, int size, int type, int level, int how)
{
    const int space = CMSG_SPACE(size);

    if (how == M_NOSLEEP && space > MCLBYTES) {
        printf("%s: message too large %d\n", __func__, space);
        return nullptr;
    }
    mbuf *m = control_mbuf(space, how);
    if (!m)
        return nullptr;

    auto *header = mtod<cmsghdr>(m);
    *data = CMSG_DATA(header);
    memset(header, 0, CMSG_LEN(0));
    // CMSG_SPACE rounds up where CMSG_LEN does not. With 8-byte alignment, 5 bytes of data are
    // followed by 3 that nobody fills, and they would carry old kernel memory to the receiver.
    memset(static_cast<char *>(*data) + size, 0, space - CMSG_LEN(size));
    *header = {CMSG_LEN(size), level, type};
    m->m_len = space;
    return m;
}

mbuf *sbcreatecontrol(const void *data, int size, int type, int level)
{
    void *room;
    mbuf *m = sbcreatecontrol1(&room, size, type, level, M_NOSLEEP);

    if (m)
        memcpy(room, data, size);
    return m;
}

constinit decltype(uipc_socket_50_sbts_hook) uipc_socket_50_sbts_hook = {};

mbuf **sbsavetimestamp(int options, mbuf **mp)
{
    if (uipc_socket_50_sbts_hook.call(EPASSTHROUGH, options, &mp) == 0 || !(options & SO_RECVTIME))
        return mp;

    timeval now = {};
    microtime(&now);
    *mp = sbcreatecontrol(&now, sizeof(now), SCM_RECVTIME, SOL_SOCKET);
    // The answer is where the next message goes. Without memory `*mp` is null and `mp` itself
    // returns, so the chain goes on without a time.
    return *mp ? &(*mp)->m_next : mp;
}
