/* What lwIP does with TCP connections here. It has been started before. */
#pragma once

#include <cstdint>

extern "C" {
#include <lwip/ip_addr.h>
}

namespace board
{

/* Listen for connections, and serve them as `far_end.h` says. */
void serve_lwip_streams();

/* Where much is lost, lwIP waits for up to some hours before it sends something again. */
void hurry_lwip_streams();

/* Open one, which is served like those that come to the echo service. */
void open_lwip_stream(const ip_addr_t &board, std::uint16_t port);

} // namespace board
