/* Customers of a server on the board, who lose interest in its answers. */
#include "packets.h"
#include "test_network.h"

#include <utility>

namespace board
{

/* Which the far end does not use. */
static constexpr unsigned first_port = 10000, last_port = 32000;
static constexpr std::uint16_t interest = 1000; /* bytes */

void test_network::customers(std::istream &words, far_end::answer reply)
{
    unsigned to = 0, count = 0;
    words >> to >> count >> order_;
    order_ += '\n';
    customers_leave_ = false;
    start(
        count,
        [=, this] {
            if (++customer_ < first_port || customer_ > last_port)
                customer_ = first_port;
            send_datagram(0, make_tcp(wire_address(0, 2), wire_address(0, 1),
                                      {.from_port = std::uint16_t(customer_),
                                       .to_port = std::uint16_t(to),
                                       .seq = ++sequence_ * 100000u,
                                       .flags = tcp_syn,
                                       .window = interest},
                                      {}));
        },
        std::move(reply));
}

void test_network::served(unsigned port)
{
    if (port != customer_ || !next_.pending())
        return;
    task_.good++;
    time_.after(0, next_);
}

/* On and on, and nobody listens. */
void test_network::talk(unsigned number, tcp_segment segment)
{
    static const std::string words(1000, 'x');
    for (int i = 0; i < 25; i++, segment.seq += words.size())
        send_datagram(number,
                      make_tcp(wire_address(number, 2), wire_address(number, 1), segment, words));
}

/* None of them remembers anything: the segment says what the answer must be. */
bool test_network::is_for_customer(unsigned number, const packet &datagram)
{
    const std::optional<tcp_segment> got = segment_in(datagram);
    if (!got || got->to_port < first_port || got->to_port > last_port)
        return false;

    tcp_segment answer = {.from_port = got->to_port,
                          .to_port = got->from_port,
                          .seq = got->ack,
                          .ack = got->seq,
                          .flags = tcp_ack,
                          .window = 0};
    std::string_view says;
    if (got->flags & tcp_rst)
        return true;
    if (customers_leave_) {
        answer.flags = tcp_rst;
    } else if (got->flags & tcp_syn) {
        answer.ack++;
        answer.window = interest;
        says = order_;
    } else if (got->length > 1) {
        answer.ack += got->length;
        served(got->to_port);
        if (order_ == "talk\n")
            talk(number, answer);
    } else if (got->length == 0) {
        return true;
    }
    send_datagram(number, make_tcp(wire_address(number, 2), wire_address(number, 1), answer, says));
    return true;
}

} // namespace board
