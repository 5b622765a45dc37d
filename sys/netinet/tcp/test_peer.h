/*
 * A test that is the other end of a connection, segment by segment. What it says comes in at once,
 * and what the host answers is there when that returns.
 */
#pragma once

#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "netinet/address/in_test_link.h"
#include "netinet/tcp/tcp_var.h"
#include "netinet/tcp/timer.h"
#include "uvm/uio.h"

/* A tcp_link poses as a network interface and records the headers of TCP segments that the host
   sends, while tcp_peer builds the peer's segments and hands them straight to tcp_input().
   begin_connect() or connect() comes first, since it sets the socket, the host's port and the
   number that acknowledgements count from. say(), write(), run_out() and leave() clear the record
   before they act, so afterwards it shows what was sent since. Data that goes either way moves
   neither `next` nor `expected`; a test that goes on from there has to advance them itself. */
inline constexpr in_addr test_host = {0x0a010001}, test_peer = {0x0a010002};

/* What the host sent: the header, its options, and how much data. */
struct seen_segment {
    std::uint8_t tos;
    tcp_header th;
    std::uint8_t options[TCP_MAXOPTIONS];
    int length;

    tcp_seq seq() const { return tcp_seq(th.th_seq); }
    tcp_seq ack() const { return tcp_seq(th.th_ack); }
    /* TH_PUSH is left out and the rest must match exactly: is(TH_ACK) holds for ACK with PUSH, but
       not for SYN with ACK. */
    bool is(unsigned flags) const { return (th.th_flags & ~TH_PUSH) == flags; }
    const std::uint8_t *option(std::uint8_t kind) const
    {
        const unsigned end = th.header_length() - unsigned(sizeof(th));
        /* A NOP is one byte long; an option with data has its whole length in the byte after its
           kind. With two NOPs and a timestamp of 10 bytes, `at` goes 0, 1, 2, 12 and the walk
           ends. */
        for (unsigned at = 0; at < end; at += options[at] == TCPOPT_NOP ? 1 : options[at + 1]) {
            if (options[at] == kind)
                return &options[at];
            if (options[at] == TCPOPT_EOL)
                break;
        }
        return nullptr;
    }
};

class tcp_link : public test_interface
{
public:
    static constexpr unsigned MOST = 64;
    /* A ring: the 65th segment overwrites seen[0], while count goes on to 65. */
    seen_segment seen[MOST]; /* since forget() */
    unsigned count = 0;
    int failure = 0;      /* what sending ends with, */
    unsigned refused = 0; /* and how often it has */

    tcp_link() : test_interface(if_alloc(IFT_OTHER))
    {
        if_initname(ifp_, "tcplink", 0);
        ifp_->if_private = this;
        ifp_->if_mtu = 1500;
        ifp_->if_flags = IFF_BROADCAST | IFF_MULTICAST;
        ifp_->if_ops.output = output;
        ifp_->if_ops.ioctl = control;
        if_attach(ifp_);
        if_alloc_sadl(ifp_);
        /* The mask puts test_peer on the same subnet, so it is reached through this interface
           without a gateway. */
        KASSERT(add(test_host.s_addr, 0xffffff00) == 0);
    }
    ~tcp_link()
    {
        if_detach(ifp_);
        if_free(ifp_);
    }

    void forget() { count = 0; }
    /* Needs a count above 0: otherwise the subtraction wraps and this is seen[63], whatever that
       holds. */
    const seen_segment &last() const { return seen[(count - 1) % MOST]; }

private:
    static int output(ifnet *ifp, mbuf *m, const sockaddr *, const rtentry *)
    {
        auto *link = static_cast<tcp_link *>(ifp->if_private);
        const auto *ip = mtod<ip_header>(m);

        if (ip->ip_p == IPPROTO_TCP && link->failure == 0) {
            const int headers = int(ip->header_length());
            seen_segment &s = link->seen[link->count++ % MOST];
            /* Also clears what an earlier segment left in this place. */
            s = {.tos = ip->ip_tos};
            /* Up to 60 bytes, the longest TCP header, run on from th into options, which therefore
               has to stay right behind it. After a shorter header the first data lands in options
               too, but option() stops at header_length(). */
            m_copydata(m, headers, min(m->m_pkthdr.len - headers, 60), &s.th);
            s.length = m->m_pkthdr.len - headers - int(s.th.header_length());
            /* Summed together with the checksum that it carries, an intact segment gives zero. */
            KASSERT(in4_cksum(m, IPPROTO_TCP, headers, m->m_pkthdr.len - headers) == 0);
        }
        m_freem(m);
        link->refused += link->failure != 0;
        return link->failure;
    }

    static int control(ifnet *ifp, unsigned long command, void *data)
    {
        if (command == IFIOC_INITADDR)
            ifp->if_flags |= IFF_UP | IFF_RUNNING;
        return command == IFIOC_INITADDR || command == IFIOC_ADDMULTI || command == IFIOC_DELMULTI
                   ? 0
                   : ifioctl_common(ifp, command, data);
    }
};

/* What the peer says. Numbers count from those that the connection has. */
struct said_segment {
    unsigned flags = TH_ACK;
    /* Negative offsets repeat old numbers: -10 with next at 1000000 gives 999990. */
    int seq = 0;
    int ack = 0;
    int length = 0;
    int window = 30000;
    const void *options = nullptr;
    /* Has to be a multiple of four, as a TCP header's length is counted in 32-bit words. */
    unsigned options_length = 0;
    int urgent = 0;
    unsigned tos = 0;
    in_addr from = test_peer;
};

class tcp_peer
{
public:
    tcp_link link;
    socket *so = nullptr;
    tcp_seq next{1000000};   /* the peer's next number */
    tcp_seq expected{0};     /* the host's next number */
    std::uint16_t port = 77; /* the peer's */
    std::uint16_t host_port = 0;

    ~tcp_peer()
    {
        if (so)
            abandon();
    }

    /* Once the program has closed it, its connection is the only one. */
    tcpcb *tp() const
    {
        const inpcb *inp = so ? static_cast<inpcb *>(so->so_pcb) : tcbtable.inpt_queue.first();
        return inp ? intotcpcb(inp) : nullptr;
    }

    /* What the peer has to say. */
    static char byte_at(tcp_seq at) { return char(at.number * 2654435761u >> 23); }

    mbuf *segment(const said_segment &what)
    {
        const unsigned headers = sizeof(tcp_headers) + what.options_length;
        /* Headers, options and data lie in one piece, so together they have to fit into this one
           cluster. */
        mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);
        tcp_headers h = {};

        h.ip = {.ip_tos = std::uint8_t(what.tos),
                .ip_len = std::uint16_t(headers + unsigned(what.length)),
                .ip_ttl = 64,
                .ip_p = IPPROTO_TCP,
                .ip_src = what.from,
                .ip_dst = test_host};
        h.ip.set_header_length(sizeof(ip_header));
        h.th.th_sport = port;
        h.th.th_dport = host_port;
        h.th.th_seq = next.number + std::uint32_t(what.seq);
        h.th.th_ack = what.flags & TH_ACK ? expected.number + std::uint32_t(what.ack) : 0;
        h.th.set_header_length(sizeof(h.th) + what.options_length);
        h.th.th_flags = std::uint8_t(what.flags);
        h.th.th_win = std::uint16_t(what.window);
        h.th.th_urp = std::uint16_t(what.urgent);
        memcpy(m->m_data, &h, sizeof(h));
        if (what.options)
            memcpy(m->m_data + sizeof(h), what.options, what.options_length);
        for (int i = 0; i < what.length; i++)
            m->m_data[int(headers) + i] = byte_at(tcp_seq(h.th.th_seq) + unsigned(i));
        m->m_len = m->m_pkthdr.len = h.ip.ip_len;
        m->m_pkthdr.rcvif.index = link->if_index;
        /* Comes last, as it covers the finished header, options and data, with th_sum still 0.
           With 12 bytes of options and 100 of data, ip_len is 152 and 132 bytes are summed. */
        reinterpret_cast<tcp_header *>(m->m_data + sizeof(ip_header))->th_sum = std::uint16_t(
            in4_cksum(m, IPPROTO_TCP, sizeof(ip_header), h.ip.ip_len - int(sizeof(ip_header))));
        return m;
    }
    void say(const said_segment &what)
    {
        /* Built before the lock is taken, since M_MAYSLEEP allows a wait for memory. */
        mbuf *m = segment(what);
        link.forget();
        const mutex_guard guard(*softnet_lock);
        tcp_input(m, sizeof(ip_header), IPPROTO_TCP);
    }

    /* The same, by the peer's clock. */
    void say_at(std::uint32_t time, said_segment what)
    {
        /* Two NOPs bring the option's 10 bytes to 12. The last four, the echoed time, stay 0. */
        static std::uint8_t stamp[12] = {TCPOPT_NOP, TCPOPT_NOP, TCPOPT_TIMESTAMP,
                                         TCPOLEN_TIMESTAMP};
        const be32 value = time;

        memcpy(stamp + 4, &value, sizeof(value));
        what.options = stamp;
        what.options_length = sizeof(stamp);
        say(what);
    }

    /* The host asks for a connection. */
    void begin_connect()
    {
        const sockaddr_in to = in_sockaddr(test_peer, port);

        KASSERT(socreate({.domain = AF_INET, .type = SOCK_STREAM}, &so) == 0);
        link.forget();
        const socket_guard guard(so);
        /* This thread also speaks for the peer, so a call that waited for an answer would wait for
           itself. */
        so->so_state |= SS_NONBLOCK;
        KASSERT(soconnect(so, sintocsa(&to), curlwp) == 0);
        host_port = static_cast<inpcb *>(so->so_pcb)->inp_lport;
        /* A SYN takes up one number. It is read from the record, so link.failure has to be 0 here:
           a refused SYN is not recorded. */
        expected = link.last().seq() + 1u;
    }
    void connect(const said_segment &answer = {.flags = TH_SYN | TH_ACK})
    {
        begin_connect();
        /* The answer still has `next` as its own number. Only then does `next` step over the SYN,
           so that data starts at 1000001. */
        say(answer);
        next += 1;
    }

    void write(int length)
    {
        /* The most that one call can write. */
        static char data[20000];
        buffer_uio u(UIO_WRITE, data, unsigned(length), 0);
        link.forget();
        KASSERT(sosend(so, {.uio = &u, .flags = MSG_DONTWAIT}) == 0);
    }

    /* The time of a timer has come, which the test does not wait for. */
    void run_out(tcp_timer which)
    {
        KASSERT(tcp_timer_armed(tp(), which));
        link.forget();
        callout_schedule(&tp()->t_timer[which], 1);
        /* The handler needs `softnet_lock`, so the caller must not hold it during this sleep. */
        kpause("tcptest", false, 3, nullptr);
    }

    /* How much the host's program can read. */
    int readable() const { return int(so->so_rcv.sb_cc); }

    /* The program has no use for the connection any more, which ends in good order. */
    void leave()
    {
        link.forget();
        soclose(so);
        /* Keeps the destructor from closing it again, and sends tp() to the table instead. */
        so = nullptr;
    }
    /* Without a trace. */
    void abandon()
    {
        /* Lingering for zero seconds makes the close a reset instead of a FIN. */
        const linger at_once = {1, 0};
        so_setsockopt(curlwp, so, SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once));
        soclose(so);
        so = nullptr;
    }
};
