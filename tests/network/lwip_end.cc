#include "far_end.h"
#include "lwip_streams.h"
#include "packets.h"

#include <algorithm>
#include <cstring>
#include <deque>

extern "C" {
#include <lwip/etharp.h>
#include <lwip/icmp.h>
#include <lwip/inet_chksum.h>
#include <lwip/init.h>
#include <lwip/ip4.h>
#include <lwip/netif.h>
#include <lwip/raw.h>
#include <lwip/timeouts.h>
#include <lwip/udp.h>
#include <netif/ethernet.h>
}

/* The library is built for threads. There is one here, and simulated time. */
static const board::clock *lwip_time;

extern "C" {
u32_t sys_now()
{
    return u32_t(lwip_time->to_microseconds(lwip_time->now()) / 1000);
}

void sys_check_core_locking() {}
}

namespace board
{

static ip_addr_t address_on(unsigned wire, unsigned host)
{
    ip_addr_t address = IPADDR4_INIT_BYTES(10, 0, u8_t(wire), u8_t(host));
    return address;
}

static packet bytes_of(const pbuf *p)
{
    packet bytes(p->tot_len);
    pbuf_copy_partial(p, bytes.data(), p->tot_len, 0);
    return bytes;
}

static pbuf *pbuf_of(std::span<const std::uint8_t> bytes, pbuf_layer layer)
{
    pbuf *p = pbuf_alloc(layer, u16_t(bytes.size()), PBUF_RAM);
    pbuf_take(p, bytes.data(), u16_t(bytes.size()));
    return p;
}

namespace
{

class lwip_end : public far_end
{
public:
    lwip_end(clock &time, unsigned wires, packet_port::framing kind, std::uint64_t seed)
        : time_(time), timers_([this] { run_timers(); }), interfaces_(wires),
          ethernet_(kind == packet_port::framing::ethernet)
    {
        lwip_time = &time;
        std::srand(unsigned(seed));
        lwip_init();
        for (unsigned i = 0; i < wires; i++)
            add_interface(i);

        serve(echo_port, [](udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
            udp_sendto(pcb, p, from, port);
        });
        serve(command_port, [this](udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
            const packet text = bytes_of(p);
            command({text.begin(), text.end()}, [=, to = *from](const std::string &reply) {
                const auto *bytes = reinterpret_cast<const std::uint8_t *>(reply.data());
                pbuf *p = pbuf_of({bytes, reply.size()}, PBUF_TRANSPORT);
                udp_sendto(pcb, p, &to, port);
                pbuf_free(p);
            });
        });
        serve_lwip_streams();
        pings_ = raw_new(IP_PROTO_ICMP);
        raw_recv(pings_, take_echo_reply, this);
        raw_bind(pings_, IP_ADDR_ANY);
        run_timers();
    }

    void receive(unsigned wire, const packet &bytes) override
    {
        netif &interface = interfaces_[wire];
        interface.input(pbuf_of(bytes, PBUF_RAW), &interface);
    }

    void ping(unsigned wire, std::uint16_t sequence, std::span<const std::uint8_t> data) override
    {
        icmp_echo_hdr header = {.type = ICMP_ECHO, .seqno = lwip_htons(sequence)};
        pbuf *p = pbuf_alloc(PBUF_IP, u16_t(sizeof(header) + data.size()), PBUF_RAM);
        pbuf_take(p, &header, sizeof(header));
        pbuf_take_at(p, data.data(), u16_t(data.size()), sizeof(header));
        header.chksum = inet_chksum_pbuf(p);
        pbuf_take(p, &header, sizeof(header));
        const ip_addr_t board = address_on(wire, 1);
        raw_sendto(pings_, p, &board);
        pbuf_free(p);
    }

    void connect(unsigned wire, std::uint16_t port) override
    {
        open_lwip_stream(address_on(wire, 1), port);
    }

    unsigned longest_datagram() const override { return 14000; }

private:
    using service = std::function<void(udp_pcb *, pbuf *, const ip_addr_t *, u16_t)>;

    void add_interface(unsigned wire)
    {
        const ip_addr_t own = address_on(wire, 2), mask = IPADDR4_INIT_BYTES(255, 255, 255, 0),
                        board = address_on(wire, 1);
        netif &interface = interfaces_[wire];
        netif_add(&interface, ip_2_ip4(&own), ip_2_ip4(&mask), ip_2_ip4(&board), this, set_up,
                  ethernet_ ? ethernet_input : ip4_input);
        netif_set_link_up(&interface);
        netif_set_up(&interface);
    }

    static err_t send(netif *interface, pbuf *p)
    {
        auto *self = static_cast<lwip_end *>(interface->state);
        if (self->sent)
            self->sent(unsigned(interface - self->interfaces_.data()), bytes_of(p));
        return ERR_OK;
    }

    static err_t set_up(netif *interface)
    {
        auto *self = static_cast<lwip_end *>(interface->state);
        std::memcpy(interface->name, "bd", 2);
        interface->mtu = 1500;
        interface->flags = NETIF_FLAG_IGMP;
        interface->output = [](netif *interface, pbuf *p, const ip4_addr_t *) {
            return send(interface, p);
        };
        if (!self->ethernet_)
            return ERR_OK;
        const auto address = station_address(unsigned(interface - self->interfaces_.data()), 2);
        std::copy(address.begin(), address.end(), interface->hwaddr);
        interface->hwaddr_len = address.size();
        interface->flags |= NETIF_FLAG_ETHARP | NETIF_FLAG_ETHERNET | NETIF_FLAG_BROADCAST;
        interface->output = etharp_output;
        interface->linkoutput = send;
        return ERR_OK;
    }

    void run_timers()
    {
        sys_check_timeouts();
        hurry_lwip_streams();
        const u32_t pause_ms = std::clamp<u32_t>(sys_timeouts_sleeptime(), 1, 1000);
        time_.after(time_.from_microseconds(pause_ms * 1000), timers_);
    }

    void serve(std::uint16_t port, service function)
    {
        services_.push_back(std::move(function));
        udp_pcb *pcb = udp_new();
        udp_bind(pcb, IP_ADDR_ANY, port);
        udp_recv(
            pcb,
            [](void *function, udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
                (*static_cast<service *>(function))(pcb, p, from, port);
                pbuf_free(p);
            },
            &services_.back());
    }

    static u8_t take_echo_reply(void *self, raw_pcb *, pbuf *p, const ip_addr_t *)
    {
        const packet bytes = bytes_of(p);
        const std::size_t at = (bytes[0] & 0xf) * 4;
        if (bytes.size() < at + sizeof(icmp_echo_hdr) || bytes[at] != ICMP_ER)
            return 0;
        static_cast<lwip_end *>(self)->answered(
            std::uint16_t(get16(bytes, at + 6)),
            {bytes.begin() + std::ptrdiff_t(at + sizeof(icmp_echo_hdr)), bytes.end()});
        pbuf_free(p);
        return 1;
    }

    clock &time_;
    event timers_;
    std::vector<netif> interfaces_;
    const bool ethernet_;
    std::deque<service> services_;
    raw_pcb *pings_ = nullptr;
};

} // namespace

std::unique_ptr<far_end> make_lwip_end(clock &time, unsigned wires, packet_port::framing kind,
                                       std::uint64_t seed)
{
    return std::make_unique<lwip_end>(time, wires, kind, seed);
}

} // namespace board
