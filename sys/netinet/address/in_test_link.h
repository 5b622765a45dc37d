/* Interfaces for tests, and how they get IPv4 addresses. */
#pragma once

#include "abi/errno.h"
#include "abi/sockio.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/sched/preempt.h"
#include "net/interface/if.h"
#include "net/interface/netstat.h"
#include "net/interface/pktqueue.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

/* Lets tests configure an interface as a socket would and watch what reaches its driver.
   test_interface wraps any interface without owning it and turns plain numbers into address
   ioctls; test_link creates its own, answers as its driver and destroys it at the end. Packets go
   in through receive, which queues them for IP, and come out in output, which keeps the latest one
   for the test to look at. */
class test_interface
{
public:
    explicit test_interface(ifnet *ifp) : ifp_(ifp) {}
    test_interface(const test_interface &) = delete;
    test_interface &operator=(const test_interface &) = delete;

    ifnet *operator->() const { return ifp_; }
    operator ifnet *() const { return ifp_; }
    ifnet *get() const { return ifp_; }

    /* An ioctl for its addresses, as if a socket had passed it on. */
    int configure(unsigned long command, void *request)
    {
        /* The interface's lock is taken before softnet_lock; code that needs both has to keep this
           order. */
        mutex_guard interface(*ifp_->if_ioctl_lock);
        mutex_guard network(*softnet_lock);
        return in_control(nullptr, command, request, ifp_);
    }

    int add(std::uint32_t addr, std::uint32_t mask, std::uint32_t dest = 0)
    {
        in_alias_request alias = {};

        alias.ifra_addr = in_sockaddr({addr});
        /* Zero means that the field stays empty in the request, as if the caller had not given it. */
        if (mask)
            alias.ifra_mask = in_sockaddr({mask});
        if (dest)
            alias.ifra_dstaddr = in_sockaddr({dest});
        return configure(IFIOC_ADDALIAS, &alias);
    }

    int remove(std::uint32_t addr)
    {
        in_alias_request alias = {};

        alias.ifra_addr = in_sockaddr({addr});
        return configure(IFIOC_DELADDR, &alias);
    }

protected:
    ifnet *ifp_;
};

/* The test itself is the link: it keeps what is sent, and may refuse addresses. */
class test_link : public test_interface
{
public:
    int refusal = 0;       /* the driver's answer to a new address or group */
    int groups = 0;        /* that it receives */
    mbuf *last = nullptr;  /* sent; the link header is missing */
    in_addr next_hop = {}; /* where it went on the link */
    unsigned sent = 0;

    test_link(int unit, unsigned flags) : test_interface(if_alloc(IFT_OTHER))
    {
        if_initname(ifp_, "link", unit);
        /* The static callbacks find the link through this pointer, so the object must stay where
           it is; the deleted copy operations see to that. */
        ifp_->if_private = this;
        ifp_->if_mtu = 1500;
        ifp_->if_flags = std::uint16_t(flags);
        ifp_->if_ops.output = output;
        ifp_->if_ops.ioctl = control;
        /* Attached only when the operations and flags are set, since the interface can be used
           from here on. */
        if_attach(ifp_);
        if_alloc_sadl(ifp_);
    }
    ~test_link()
    {
        if_detach(ifp_);
        if_free(ifp_);
        /* Freed after the detaching, during which another packet could still be sent and replace
           it. */
        m_freem(last);
    }

    /* A datagram comes in. The header has its lengths and its checksum afterwards. */
    void receive(ip_header header, const void *options, unsigned options_length, const void *data,
                 unsigned length)
    {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        /* Options of 4 bytes and data of 8 make a header of 24 and a total of 32. The options'
           length should be a multiple of 4, the unit in which IP states it. */
        const unsigned header_length = sizeof(header) + options_length;

        header.set_header_length(header_length);
        header.ip_len = std::uint16_t(header_length + length);
        m_copyback(m, 0, sizeof(header), &header);
        m_copyback(m, sizeof(header), int(options_length), options);
        m_copyback(m, int(header_length), int(length), data);
        auto *ip = mtod<ip_header>(m);
        /* Computed from the copy in the mbuf, where the options follow the header, as the sum
           covers them too. */
        ip->ip_sum = ip_header_cksum(ip);
        receive(m);
    }
    void receive(mbuf *m)
    {
        m->m_pkthdr.rcvif.index = ifp_->if_index;
        /* The queue is chosen by the current CPU, so the thread must not move meanwhile. */
        kpreempt_disable();
        KASSERT(pktq_enqueue(ip_pktq, m, 0));
        kpreempt_enable();
    }

private:
    static int output(ifnet *ifp, mbuf *m, const sockaddr *next, const rtentry *)
    {
        auto *link = static_cast<test_link *>(ifp->if_private);

        link->next_hop = satocsin(next)->sin_addr;
        /* The link owns what it is sent and keeps only the newest, so a test that wants an earlier
           packet has to look before the next one. */
        m_freem(link->last);
        link->last = m;
        link->sent++;
        return 0;
    }

    static int control(ifnet *ifp, unsigned long command, void *data)
    {
        auto *link = static_cast<test_link *>(ifp->if_private);

        switch (command) {
        case IFIOC_INITADDR:
            if (link->refusal == 0) {
                /* The first address accepted brings the interface up; a refused one leaves the
                   flags alone. */
                ifp->if_flags |= IFF_UP | IFF_RUNNING;
                static_cast<ifaddr *>(data)->ifa_rtrequest = p2p_rtrequest;
            }
            return link->refusal;
        case IFIOC_ADDMULTI:
            /* Adds 1 only if the group is accepted. A refused group is not taken back by
               new_membership, so the count stays in balance. */
            link->groups += link->refusal == 0;
            return link->refusal;
        case IFIOC_DELMULTI:
            link->groups--;
            return 0;
        default:
            return ifioctl_common(ifp, command, data);
        }
    }
};

inline std::uint64_t ip_counted(ip_stat which)
{
    std::uint64_t sums[IP_NSTATS];

    /* Adds up the counters of all CPUs since they began, so a test has to compare values from
       before and after. */
    netstat_sum(ipstat_percpu, sums);
    return sums[which];
}
