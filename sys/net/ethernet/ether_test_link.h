/* An Ethernet of which the test is all the other stations. */
#pragma once

#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "net/ethernet/ether.h"
#include "netinet/address/in_test_link.h"

class test_ethernet : public test_interface
{
public:
    static constexpr std::uint8_t own[ETHER_ADDR_LEN] = {2, 0, 0, 0, 0, 1};
    static constexpr std::uint8_t other[ETHER_ADDR_LEN] = {2, 0, 0, 0, 0, 2};

    explicit test_ethernet(int unit = 0, int capabilities = 0)
        : test_interface(kmem_new<ethercom>())
    {
        if_initname(ifp_, "ether", unit);
        ec()->ec_capabilities = capabilities;
        ifp_->if_flags = IFF_BROADCAST | IFF_MULTICAST | IFF_SIMPLEX;
        ifp_->if_private = this;
        ifp_->if_ops.init = init;
        ifp_->if_ops.stop = stop;
        ifp_->if_ops.transmit = transmit;
        ifp_->if_ops.ioctl = ioctl;
        if_initialize(ifp_);
        ether_ifattach(ifp_, own);
        if_register(ifp_);
    }
    ~test_ethernet()
    {
        ether_ifdetach(ifp_);
        if_detach(ifp_);
        forget_sent();
        kmem_delete(ec());
    }

    ethercom *ec() const { return ethercom_of(ifp_); }

    /* The oldest frame that was not looked at yet; null: there is none. The test frees it. */
    mbuf *next_sent() { return sent_.pop_front(); }
    int waiting() const { return sent_.sq_len; }
    void forget_sent()
    {
        while (mbuf *m = next_sent())
            m_freem(m);
    }

    /* A frame comes in, with this type and data. */
    void receive(const std::uint8_t *to, std::uint16_t type, const void *data, int length,
                 int flags = 0)
    {
        ether_header eh = {.ether_type = type};
        memcpy(eh.ether_dhost, to, ETHER_ADDR_LEN);
        memcpy(eh.ether_shost, other, ETHER_ADDR_LEN);
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        m->m_data += 2;
        m_copyback(m, 0, sizeof(eh), &eh);
        m_copyback(m, sizeof(eh), length, data);
        m->m_flags |= flags;
        m->m_pkthdr.rcvif.index = ifp_->if_index;
        if_input(ifp_, m);
    }

private:
    static int init(ifnet *ifp)
    {
        ifp->if_flags |= IFF_RUNNING;
        return 0;
    }
    static void stop(ifnet *ifp, int) { ifp->if_flags &= ~IFF_RUNNING; }
    static int transmit(ifnet *ifp, mbuf *m)
    {
        static_cast<test_ethernet *>(ifp->if_private)->sent_.push_back(m);
        return 0;
    }
    static int ioctl(ifnet *ifp, unsigned long command, void *data)
    {
        int error = ether_ioctl(ifp, command, data);
        return error == ENETRESET ? 0 : error;
    }

    packet_queue sent_ = {};
};
