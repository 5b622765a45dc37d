/* Asking servers by datagrams, which may be lost. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/base/printf.h"
#include "kern/time/clock/ticks.h"
#include "netinet/ip/in.h"
#include "nfs/boot/boot.h"
#include "uvm/uio.h"

static constexpr int longest_wait = 5;
static constexpr int patience = 30;

// The timeout is what lets await_reply look at the clock: without it, soreceive would sleep until
// something came.
int nfs_boot_setrecvtimo(socket *so)
{
    constexpr timeval second = {.tv_sec = 1};
    return so_setsockopt(nullptr, so, SOL_SOCKET, SO_RCVTIMEO, &second, sizeof(second));
}

int nfs_boot_enbroadcast(socket *so)
{
    constexpr int on = 1;
    return so_setsockopt(nullptr, so, SOL_SOCKET, SO_BROADCAST, &on, sizeof(on));
}

int nfs_boot_sobind_ipport(socket *so, std::uint16_t port, lwp *l)
{
    const sockaddr_in any = in_sockaddr({INADDR_ANY}, port);
    return sobind(so, sintocsa(&any), l);
}

static int send_request(const nfs_boot_exchange &exchange, int seconds)
{
    // The hook sees the original before it is copied, so changes that it makes go out with this
    // packet. It is told the seconds waited so far, and an error from it ends the whole exchange.
    if (exchange.before_send) {
        if (int error = exchange.before_send(exchange.request, exchange.context, seconds))
            return error;
    }
    // sosend uses up what it is given, and the request is needed again for the next attempt.
    mbuf *packet = m_copypacket(exchange.request, M_MAYSLEEP);
    if (!packet)
        return ENOBUFS;
    const int error =
        sosend(exchange.so, {.to = sintocsa(&exchange.to), .packet = packet, .l = exchange.l});
    if (error)
        printf("nfs_boot: sosend: %d\n", error);
    return error;
}

/* For so many seconds, whatever else comes meanwhile. EWOULDBLOCK: no reply. */
static int await_reply(const nfs_boot_exchange &exchange, int seconds, mbuf **reply)
{
    // The unsigned difference of ticks stays right when the counter wraps.
    const unsigned began = getticks();

    do {
        uio room = {.uio_resid = 65536};
        mbuf *m;
        const int error = soreceive(exchange.so, {.uio = &room, .packet = &m});
        // In this loop, continue goes to the test of the time below, so it cannot wait for ever.
        if (error == EWOULDBLOCK)
            continue;
        if (error)
            return error;
        if (!m)
            continue;
        // The check gets the address of the pointer, as it may replace the chain. A packet that it
        // refuses is freed here; one that it takes goes to the caller.
        if (exchange.check(&m, exchange.context) == 0) {
            *reply = m;
            return 0;
        }
        m_freem(m);
    } while (getticks() - began < unsigned(seconds * hz));
    return EWOULDBLOCK;
}

int nfs_boot_sendrecv(const nfs_boot_exchange &exchange, mbuf **reply)
{
    int wait = 0;

    // The waits are 1, 2, 3, 4 and then 5 seconds, so requests go out after 0, 1, 3, 6, 10, 15, 20
    // and 25 seconds, and after 30 it gives up. Only from the sixth on is a timeout printed.
    for (int total = 0; total < patience; total += wait) {
        if (wait < longest_wait)
            wait++;
        else
            printf("nfs_boot: timeout...\n");
        if (int error = send_request(exchange, total))
            return error;
        const int error = await_reply(exchange, wait, reply);
        // Success leaves here too; only silence leads to another request.
        if (error != EWOULDBLOCK)
            return error;
    }
    return ETIMEDOUT;
}
