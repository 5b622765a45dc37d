/*
 * An NFS server for tests, which answers with whatever the test wants. It runs in a thread of its
 * own on the loopback interface.
 */
#pragma once

#include "abi/errno.h"
#include "abi/in.h"
#include "abi/sockio.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "kern/test/nfs_mount.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include <initializer_list>

/* The words of a call from its transaction on. They are in one piece. */
struct test_call {
    const aligned_be32 *words;
    int count;

    std::uint32_t xid() const { return words[0]; }
    std::uint32_t version() const { return words[4]; }
    std::uint32_t procedure() const { return words[5]; }
    /* This and the group are at fixed places only if the credential is of the Unix kind and its
       machine name is empty. A name would push them back. */
    std::uint32_t uid() const { return words[10]; }
    std::uint32_t gid() const { return words[11]; }
    /* Behind credential and verifier. */
    const aligned_be32 *arguments() const { return words + 8 + words[7] / 4 + 2; }
};

/* One thread takes calls from the socket, and for each runs the test's function, which answers
   with send() or reply(), or not at all. Over a stream it serves one connection at a time until
   that ends. */
class test_server
{
public:
    using answer = void(test_server &, const test_call &);

    test_server(int type, answer *serve, void *context = nullptr)
        : type(type), context(context), serve_(serve)
    {
        const sockaddr_in any = address(INADDR_ANY, port);

        /* The servers share an address on the loopback interface: the first one adds it, and the
           last one to go removes it. */
        if (servers++ == 0)
            configure(IFIOC_ADDALIAS);
        KASSERT(socreate({.domain = AF_INET, .type = type}, &own_) == 0);
        KASSERT(sobind(own_, reinterpret_cast<const sockaddr *>(&any), curlwp) == 0);
        /* Receiving gives up after a tenth of a second, so that the thread sees stop_ even when
           nobody calls. */
        own_->so_rcv.sb_waitticks = hz / 10;
        if (type == SOCK_STREAM)
            KASSERT(solisten(own_, 5, curlwp) == 0);
        /* Comes last, because the thread uses the socket at once. */
        thread_.start(run, this);
    }
    ~test_server()
    {
        stop_ = true;
        /* The thread uses the socket and the message buffer, so both must outlast it. */
        thread_.join();
        soclose(own_);
        kmem_free_array(message_, MOST / 4);
        if (--servers == 0)
            configure(IFIOC_DELADDR);
    }
    test_server(const test_server &) = delete;
    test_server &operator=(const test_server &) = delete;

    /* A message as it stands, mark and all. */
    void send(mbuf *m)
    {
        mbuf *packet = m_gethdr(M_MAYSLEEP, MT_DATA);

        /* A packet header goes in front, as the socket needs the whole length there. The caller's
           buffers are sent with it and are no longer the caller's. */
        packet->m_next = m;
        packet->m_pkthdr.len = m_length(m);
        /* A datagram goes to whoever sent the present call, so it must be sent before serve_()
           returns. A stream has its connection for that. */
        const bool datagram = type == SOCK_DGRAM;
        sosend(datagram ? own_ : client_,
               {.to = datagram ? mtod<sockaddr>(address_) : nullptr, .packet = packet});
    }
    void send(std::initializer_list<std::uint32_t> words)
    {
        mbuf *m = m_get(M_MAYSLEEP, MT_DATA);

        for (std::uint32_t word : words) {
            mtod<aligned_be32>(m)[m->m_len / 4] = word;
            m->m_len += 4;
        }
        send(m);
    }

    /* The call was accepted, and this is what NFS says. */
    void reply(std::uint32_t xid, std::uint32_t status, std::uint32_t result = 0)
    {
        /* The mark announces the eight words behind it, 32 bytes, and not itself. */
        if (type == SOCK_STREAM)
            send({NFS_LAST_FRAGMENT | 32, xid, 1, 0, 0, 0, 0, status, result});
        else
            send({xid, 1, 0, 0, 0, 0, status, result});
    }

    /* Takes effect when the present call has been served: the connection is closed, and the next
       one can be accepted. */
    void hang_up() { hang_up_ = true; }

    const int type;
    /* Another one for each server: connections to the last one may linger. */
    const std::uint16_t port = next_port++;
    void *const context;
    volatile int calls = 0;

private:
    static inline std::uint16_t next_port = 2049;
    static inline int servers = 0; /* at one address */

    static sockaddr_in address(std::uint32_t host, std::uint16_t port = 0)
    {
        return {.sin_len = sizeof(sockaddr_in),
                .sin_family = AF_INET,
                .sin_port = port,
                .sin_addr = {host}};
    }

    static void configure(unsigned long command)
    {
        in_alias_request request = {.ifra_name = "lo0",
                                    .ifra_addr = address(INADDR_LOOPBACK),
                                    .ifra_mask = address(0xff000000)};
        socket *so;

        KASSERT(socreate({.domain = AF_INET, .type = SOCK_DGRAM}, &so) == 0);
        KCHECK_EQ(ifioctl(so, command, &request, curlwp), 0);
        soclose(so);
    }

    static void run(void *self)
    {
        auto server = static_cast<test_server *>(self);

        /* Each way of serving returns after a short wait without a call, which is when a stop is
           noticed. */
        while (!server->stop_) {
            if (server->type == SOCK_DGRAM)
                server->serve_datagram();
            else if (server->accept())
                server->serve_client();
        }
        kthread_exit(0);
    }

    void take(mbuf *m)
    {
        const int length = m_length(m);

        KASSERT(length <= MOST);
        /* Makes one piece of the call, whatever buffers it came in. The next call overwrites it,
           so a test_call is good only until serve_() returns. */
        m_copydata(m, 0, length, message_);
        m_freem(m);
        /* Counted before it is answered, so that a test that has the answer finds its call in the
           number. */
        calls = calls + 1;
        serve_(*this, {message_, length / 4});
    }

    void serve_datagram()
    {
        /* More than a datagram can hold, so none is cut off. */
        uio room = {.uio_resid = 100000};
        mbuf *m;

        if (soreceive(own_, {.uio = &room, .address = &address_, .packet = &m}) != 0)
            return;
        take(m);
        /* Only now, since send() needs the address while the call is served. */
        m_freem(address_);
    }

    bool accept()
    {
        sockaddr_in peer;
        socket_guard guard(own_);

        /* Waits for a moment at most. Without a connection run() then looks at stop_ again. */
        if (own_->so_completeq.empty())
            sowait(own_, false, hz / 10);
        client_ = own_->so_completeq.first();
        if (!client_)
            return false;
        soqremque(client_, 1);
        client_->so_rcv.sb_waitticks = hz / 10;
        return soaccept(client_, reinterpret_cast<sockaddr *>(&peer)) == 0;
    }

    /* Null: it has gone, or the test is over. */
    mbuf *receive(int length)
    {
        for (;;) {
            uio room = {.uio_resid = std::size_t(length)};
            /* Without this flag a part of the message could be returned as soon as it is there. */
            int flags = MSG_WAITALL;
            mbuf *m;
            const int error = soreceive(client_, {.uio = &room, .packet = &m, .flags = &flags});
            /* Silence is no reason to hang up: the client may keep an idle connection for long. */
            if (error == EWOULDBLOCK && !stop_)
                continue;
            /* Space that is left means that the other side closed in the middle of the message or
               ahead of it. */
            if (!error && room.uio_resid == 0)
                return m;
            m_freem(m);
            return nullptr;
        }
    }

    void serve_client()
    {
        hang_up_ = false;
        while (!hang_up_) {
            mbuf *mark = receive(4);
            if (!mark)
                break;
            /* The upper bit marks the last fragment, the rest is the length: 0x80000064 announces
               100 bytes. Each fragment is taken for a whole call. */
            const int length = int(*mtod<aligned_be32>(mark) & ~NFS_LAST_FRAGMENT);
            m_freem(mark);
            mbuf *m = receive(length);
            if (!m)
                break;
            take(m);
        }
        soclose(client_);
    }

    answer *const serve_;
    socket *own_;
    socket *client_ = nullptr;
    mbuf *address_ = nullptr;
    volatile bool stop_ = false;
    bool hang_up_ = false;
    static constexpr int MOST = 10000; /* bytes of a call */
    aligned_be32 *const message_ = kmem_alloc_array<aligned_be32>(MOST / 4);
    test_threads thread_;
};

/* A mount that calls it. */
struct served_mount : test_mount {
    served_mount(int flags, const test_server &server) : test_mount(flags, server.type, server.port)
    {
    }
};
