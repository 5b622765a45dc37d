/*
 * Serves TCP through lwIP's raw callbacks: one listener echoes, another sends a greeting and
 * closes, and connections opened from here echo as well. Each echoing connection has its own
 * object, which lwIP's callbacks drive and which holds the data not yet sent back. It goes away
 * with its connection, so nothing may touch it after a call that can end it.
 */
#include "lwip_streams.h"
#include "far_end.h"

#include <algorithm>
#include <cstring>

extern "C" {
#include <lwip/priv/tcp_priv.h>
#include <lwip/tcp.h>
}

namespace board
{

namespace
{

/* Sends back what it gets, and ends when the board does. It deletes itself. */
class echo_stream
{
public:
    // Has to be made with `new`, as the callbacks delete it.
    explicit echo_stream(tcp_pcb *pcb) : pcb_(pcb)
    {
        tcp_arg(pcb, this);
        tcp_recv(pcb, [](void *self, tcp_pcb *, pbuf *p, err_t) -> err_t {
            static_cast<echo_stream *>(self)->take(p);
            return ERR_OK;
        });
        tcp_sent(pcb, [](void *self, tcp_pcb *, u16_t) -> err_t {
            static_cast<echo_stream *>(self)->go_on();
            return ERR_OK;
        });
        // Tries again on lwIP's coarse timer, in case a write failed and no acknowledgement is due
        // that would wake the stream.
        tcp_poll(
            pcb,
            [](void *self, tcp_pcb *) -> err_t {
                static_cast<echo_stream *>(self)->go_on();
                return ERR_OK;
            },
            1);
        // lwIP has already freed the pcb when it calls this, so only the object is left to delete.
        tcp_err(pcb, [](void *self, err_t) {
            static_cast<echo_stream *>(self)->pcb_ = nullptr;
            delete static_cast<echo_stream *>(self);
        });
    }
    ~echo_stream()
    {
        if (waiting_)
            pbuf_free(waiting_);
    }

private:
    // A null pbuf means that the board has ended its side. Otherwise the stream now owns it;
    // `pbuf_cat` takes over that reference.
    void take(pbuf *p)
    {
        if (!p)
            ended_ = true;
        else if (waiting_)
            pbuf_cat(waiting_, p);
        else
            waiting_ = p;
        go_on();
    }

    void go_on()
    {
        while (waiting_) {
            // A write covers one pbuf of the chain at most, and no more than the send buffer has
            // room for.
            const u16_t size =
                std::min(waiting_->len, u16_t(std::min<unsigned>(tcp_sndbuf(pcb_), 65535)));
            if (size == 0 ||
                tcp_write(pcb_, waiting_->payload, size, TCP_WRITE_FLAG_COPY) != ERR_OK)
                break;
            // The window reopens only for bytes that were echoed, so a board that does not read is
            // slowed down in sending.
            tcp_recved(pcb_, size);
            waiting_ = pbuf_free_header(waiting_, size);
        }
        tcp_output(pcb_);
        if (waiting_ || !ended_)
            return;
        tcp_pcb *pcb = pcb_;
        // lwIP may keep the pcb after the close, and an abort calls the error callback. Without
        // this, either could reach a deleted object.
        tcp_arg(pcb, nullptr);
        tcp_recv(pcb, nullptr);
        tcp_sent(pcb, nullptr);
        tcp_poll(pcb, nullptr, 0);
        tcp_err(pcb, nullptr);
        if (tcp_close(pcb) != ERR_OK)
            tcp_abort(pcb);
        delete this;
    }

    tcp_pcb *pcb_;
    pbuf *waiting_ = nullptr;
    bool ended_ = false;
};

} // namespace

static void listen_on(u16_t port, tcp_accept_fn accept)
{
    tcp_pcb *pcb = tcp_new();
    tcp_bind(pcb, IP_ADDR_ANY, port);
    // `tcp_listen` replaces the pcb with a smaller one, so the callback goes to its result.
    tcp_accept(tcp_listen(pcb), accept);
}

void serve_lwip_streams()
{
    listen_on(far_end::echo_port, [](void *, tcp_pcb *pcb, err_t) -> err_t {
        new echo_stream(pcb);
        return ERR_OK;
    });
    listen_on(far_end::greeting_port, [](void *, tcp_pcb *pcb, err_t) -> err_t {
        // Without the copy flag lwIP refers to the string itself until it is acknowledged.
        tcp_write(pcb, far_end::greeting, u16_t(std::strlen(far_end::greeting)), 0);
        return tcp_close(pcb);
    });
}

// Caps the timeout at ten seconds, counted in slow timer ticks: 20 if a tick is 500 ms. lwIP
// computes the timeout anew as it backs off, so one call does not last.
void hurry_lwip_streams()
{
    constexpr s16_t most = 10000 / TCP_SLOW_INTERVAL;
    for (tcp_pcb *pcb = tcp_active_pcbs; pcb; pcb = pcb->next)
        pcb->rto = std::min(pcb->rto, most);
}

void open_lwip_stream(const ip_addr_t &board, std::uint16_t port)
{
    tcp_pcb *pcb = tcp_new();
    // The callbacks are in place before connecting, so a failed attempt also deletes the stream.
    new echo_stream(pcb);
    tcp_connect(pcb, &board, port, [](void *, tcp_pcb *, err_t) -> err_t { return ERR_OK; });
}

} // namespace board
