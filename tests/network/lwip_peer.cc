/*
 * Runs lwIP as a host beside the board, in one thread and on simulated time. Each packet port gets
 * a lwIP interface, with a lossy wire in either direction; UDP to or from the command port goes
 * around both. One event keeps lwIP's timers going, another paces the echo requests of a ping row.
 * lwIP reads the time through a global pointer, which has to be set before lwIP starts, and it
 * keeps raw pointers to interfaces and services, so these must not move.
 */
#include "lwip_peer.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <sstream>

extern "C" {
#include <lwip/icmp.h>
#include <lwip/inet_chksum.h>
#include <lwip/init.h>
#include <lwip/ip4.h>
#include <lwip/netif.h>
#include <lwip/raw.h>
#include <lwip/timeouts.h>
#include <lwip/udp.h>
}

/* The library is built for threads. There is one here, and simulated time. */
static const board::clock *lwip_time;

extern "C" {
// Clock ticks become milliseconds: at 1,000,000 Hz, tick 2,500,000 is 2500. The clock must run at
// 1000 Hz or more, or the divisor is 0.
u32_t sys_now()
{
    return u32_t(lwip_time->now() / (lwip_time->hz() / 1000));
}

void sys_check_core_locking() {}
}

namespace board
{

enum : std::uint16_t { echo_port = 7, command_port = 9 };

static ip_addr_t address_on(unsigned wire, unsigned host)
{
    ip_addr_t address = IPADDR4_INIT_BYTES(10, 0, u8_t(wire), u8_t(host));
    return address;
}

// A pbuf may be a chain; `tot_len` counts all of it, and the copy joins the pieces.
static packet bytes_of(const pbuf *p)
{
    packet bytes(p->tot_len);
    pbuf_copy_partial(p, bytes.data(), p->tot_len, 0);
    return bytes;
}

// The caller owns the result. `layer` decides how much room stays free in front for the headers
// that lwIP adds.
static pbuf *pbuf_of(std::span<const std::uint8_t> bytes, pbuf_layer layer)
{
    pbuf *p = pbuf_alloc(layer, u16_t(bytes.size()), PBUF_RAM);
    pbuf_take(p, bytes.data(), u16_t(bytes.size()));
    return p;
}

/* UDP from or to the command port, in one piece. */
static bool is_command(const packet &bytes)
{
    // 28 bytes are the shortest IP header and a UDP header. The mask picks the more-fragments bit
    // and the upper offset bits, but lets "don't fragment" pass.
    if (bytes.size() < 28 || bytes[9] != IP_PROTO_UDP || (bytes[6] & 0x3f) || bytes[7])
        return false;
    const std::size_t udp = (bytes[0] & 0xf) * 4;
    auto port = [&](std::size_t at) { return bytes[at] << 8 | bytes[at + 1]; };
    // Options can move the ports back by up to 40 bytes, so the length is tested again before they
    // are read.
    return udp + 4 <= bytes.size() && (port(udp) == command_port || port(udp + 2) == command_port);
}

// Joins one packet port to one lwIP interface. Callbacks and lwIP hold its address, so it has to
// stay where it was built.
struct lwip_peer::wire {
    wire(clock &time, packet_port &port, std::uint64_t seed)
        : port(port),
          to_board(time, seed, [&port](packet bytes) { port.receive(std::move(bytes)); }),
          to_peer(time, ~seed, [this](packet bytes) { receive(bytes); })
    {
    }

    void attach(unsigned number)
    {
        const ip_addr_t own = address_on(number, 2), mask = IPADDR4_INIT_BYTES(255, 255, 255, 0),
                        board = address_on(number, 1);
        // The board is the gateway, so what is for other networks goes through it. `this` becomes
        // the interface's `state`, where the output function finds it again. Packets carry no
        // Ethernet header, hence `ip4_input`.
        netif_add(&interface, ip_2_ip4(&own), ip_2_ip4(&mask), ip_2_ip4(&board), this, set_up,
                  ip4_input);
        netif_set_link_up(&interface);
        netif_set_up(&interface);
        port.sent = [this](packet bytes) {
            if (is_command(bytes))
                receive(bytes);
            else
                to_peer.pass(std::move(bytes));
        };
        port.plug(packet_port::framing::network);
    }

    static err_t set_up(netif *self)
    {
        std::memcpy(self->name, "bd", 2);
        self->mtu = 1500;
        self->flags = NETIF_FLAG_IGMP;
        // lwIP keeps the pbuf, so this copies it and does not free it. The next hop is ignored, as
        // only the board is at the other end. A packet lost on the wire still counts as sent.
        self->output = [](netif *self, pbuf *p, const ip4_addr_t *) -> err_t {
            auto &w = *static_cast<wire *>(self->state);
            packet bytes = bytes_of(p);
            if (is_command(bytes))
                w.port.receive(std::move(bytes));
            else
                w.to_board.pass(std::move(bytes));
            return ERR_OK;
        };
        return ERR_OK;
    }

    // `ip4_input` takes over the pbuf, so nobody frees it here.
    void receive(const packet &bytes) { interface.input(pbuf_of(bytes, PBUF_RAW), &interface); }

    packet_port &port;
    lossy_wire to_board;
    lossy_wire to_peer;
    netif interface = {};
};

/*
 * A row of echo requests to the board, one after the other's answer. Whoever asked hears how many
 * were answered with the same bytes.
 */
struct ping_row {
    unsigned wire = 0;
    unsigned size = 0;
    // Requests still to be sent, without the one that is waiting for its answer.
    unsigned left = 0;
    unsigned answered = 0;
    std::uint16_t sequence = 0;
    std::function<void(const std::string &)> done;
};

struct lwip_peer::state {
    state(clock &time, std::span<packet_port> ports, std::uint64_t seed)
        : time(time), timers([this] { run_timers(); }), next_ping([this] { ping(); })
    {
        // `lwip_init` starts timers, which ask `sys_now` for the time.
        lwip_time = &time;
        std::srand(unsigned(seed));
        lwip_init();
        unsigned number = 0;
        for (packet_port &port : ports) {
            wires.push_back(std::make_unique<wire>(time, port, scatter(seed + number)));
            wires.back()->attach(number++);
        }
        serve(echo_port, [](udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
            udp_sendto(pcb, p, from, port);
        });
        // A ping is answered long after this callback has returned, so the sender's address is
        // copied, not kept as a pointer.
        serve(command_port, [this](udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
            const packet text = bytes_of(p);
            obey({text.begin(), text.end()}, [=, from = *from](const std::string &answer) {
                pbuf *reply =
                    pbuf_of({reinterpret_cast<const std::uint8_t *>(answer.data()), answer.size()},
                            PBUF_TRANSPORT);
                udp_sendto(pcb, reply, &from, port);
                pbuf_free(reply);
            });
        });
        ping_pcb = raw_new(IP_PROTO_ICMP);
        raw_recv(ping_pcb, ping_answered, this);
        raw_bind(ping_pcb, IP_ADDR_ANY);
        run_timers();
    }

    // Runs what is due and schedules itself again. At least 1 ms passes, so the event cannot
    // repeat without time moving on; the upper limit keeps the product at 1,000,000, within 32
    // bits, even if lwIP has no timer waiting.
    void run_timers()
    {
        sys_check_timeouts();
        const u32_t pause_ms = std::clamp<u32_t>(sys_timeouts_sleeptime(), 1, 1000);
        time.after(time.from_microseconds(pause_ms * 1000), timers);
    }

    using service = std::function<void(udp_pcb *, pbuf *, const ip_addr_t *, u16_t)>;

    void serve(std::uint16_t port, service answer)
    {
        // lwIP gets a pointer to this element. A deque leaves its elements in place when it grows
        // at the end; a vector would not.
        services.push_back(std::move(answer));
        udp_pcb *pcb = udp_new();
        udp_bind(pcb, IP_ADDR_ANY, port);
        udp_recv(
            pcb,
            [](void *service_, udp_pcb *pcb, pbuf *p, const ip_addr_t *from, u16_t port) {
                (*static_cast<service *>(service_))(pcb, p, from, port);
                // The receiver owns the pbuf, so services only borrow it and must not free it.
                pbuf_free(p);
            },
            &services.back());
    }

    // "ping 1 56 3" sends three requests with 56 bytes of data on wire 1, and is answered when the
    // row ends. Other words name a setting, which goes to both directions of the wires. Missing
    // numbers count as 0.
    void obey(const std::string &text, std::function<void(const std::string &)> answer)
    {
        std::istringstream words(text);
        std::string what;
        unsigned number = 0;
        words >> what >> number;
        if (what == "ping" && number < wires.size() && row.left == 0) {
            row = {.wire = number, .done = std::move(answer)};
            words >> row.size >> row.left;
            ping();
            return;
        }
        bool known = false;
        for (const auto &w : wires)
            known = w->to_board.set(what, number) && w->to_peer.set(what, number);
        answer(known ? "ok" : "what?");
    }

    // `i * 7` alone repeats after 256 bytes. The second term makes byte 256 a 1 where byte 0 is 0,
    // so data displaced by 256 bytes is noticed.
    static u8_t ping_byte(unsigned i) { return u8_t(i * 7 + i / 256); }

    // Sends one request, or reports if none is left. A row of three takes four calls: the last one
    // comes after the third request was answered or given up.
    void ping()
    {
        if (row.left == 0)
            return row.done(std::to_string(row.answered));
        row.left--;
        row.sequence++;

        packet bytes(sizeof(icmp_echo_hdr) + row.size);
        for (unsigned i = 0; i < row.size; i++)
            bytes[sizeof(icmp_echo_hdr) + i] = ping_byte(i);
        auto *header = reinterpret_cast<icmp_echo_hdr *>(bytes.data());
        ICMPH_TYPE_SET(header, ICMP_ECHO);
        header->seqno = lwip_htons(row.sequence);
        // The checksum field is still 0 here, as the sum requires.
        header->chksum = inet_chksum(header, u16_t(bytes.size()));
        pbuf *p = pbuf_of(bytes, PBUF_IP);
        const ip_addr_t board = address_on(row.wire, 1);
        raw_sendto(ping_pcb, p, &board);
        pbuf_free(p);
        // This is the time limit: after a second without an answer the row goes on, and the
        // request is not counted.
        time.after(time.hz(), next_ping);
    }

    // Gets the packet with its IP header. Returning 0 leaves the pbuf to lwIP; returning 1 means
    // that it was taken, and freed here.
    static u8_t ping_answered(void *self, raw_pcb *, pbuf *p, const ip_addr_t *)
    {
        auto &s = *static_cast<state *>(self);
        const packet bytes = bytes_of(p);
        const std::size_t at = (bytes[0] & 0xf) * 4;
        const std::size_t data = at + sizeof(icmp_echo_hdr);
        if (bytes.size() < data || bytes[at] != ICMP_ER ||
            (bytes[at + 6] << 8 | bytes[at + 7]) != s.row.sequence || !s.next_ping.pending())
            return 0;
        bool same = bytes.size() == data + s.row.size;
        for (unsigned i = 0; same && i < s.row.size; i++)
            same = bytes[data + i] == ping_byte(i);
        // An answer with wrong bytes is not counted, but it still ends the wait.
        s.row.answered += same;
        // The next request is sent from the event, not from inside lwIP's receive callback.
        s.time.after(0, s.next_ping);
        pbuf_free(p);
        return 1;
    }

    clock &time;
    event timers;
    event next_ping;
    std::vector<std::unique_ptr<wire>> wires;
    std::deque<service> services;
    raw_pcb *ping_pcb = nullptr;
    ping_row row;
};

lwip_peer::lwip_peer(clock &time, std::span<packet_port> wires, std::uint64_t seed)
    : state_(std::make_unique<state>(time, wires, seed))
{
}

// Defined here because `unique_ptr` needs the complete `state` to delete it.
lwip_peer::~lwip_peer() = default;

} // namespace board
