#include "host_streams.h"
#include "far_end.h"

#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <system_error>
#include <unistd.h>

namespace board
{

static int listen_on(std::uint16_t port)
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    if (bind(fd, reinterpret_cast<sockaddr *>(&address), sizeof(address)) != 0 ||
        listen(fd, 100) != 0)
        throw std::system_error(errno, std::generic_category(), "a service for connections");
    return fd;
}

void host_streams::listen()
{
    echo_ = listen_on(far_end::echo_port);
    greeting_ = listen_on(far_end::greeting_port);
}

void host_streams::open(const sockaddr_in &board)
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    connect(fd, reinterpret_cast<const sockaddr *>(&board), sizeof(board));
    streams_.push_back({fd, {}});
}

bool host_streams::accept_all()
{
    bool any = false;
    for (int fd; (fd = accept4(echo_, nullptr, nullptr, SOCK_NONBLOCK)) >= 0; any = true)
        streams_.push_back({fd, {}});
    for (int fd; (fd = accept4(greeting_, nullptr, nullptr, 0)) >= 0; any = true) {
        [[maybe_unused]] const ssize_t sent =
            write(fd, far_end::greeting, std::strlen(far_end::greeting));
        close(fd);
    }
    return any;
}

bool host_streams::go_on(stream &one)
{
    if (one.waiting.empty()) {
        one.waiting.resize(65536);
        const ssize_t size = read(one.fd, one.waiting.data(), one.waiting.size());
        one.waiting.resize(size > 0 ? std::size_t(size) : 0);
        one.ended = size == 0 || (size < 0 && errno != EAGAIN && errno != ENOTCONN);
        return size >= 0;
    }
    const ssize_t size = send(one.fd, one.waiting.data(), one.waiting.size(), MSG_NOSIGNAL);
    if (size > 0)
        one.waiting.erase(one.waiting.begin(), one.waiting.begin() + size);
    one.ended = size < 0 && errno != EAGAIN;
    return size > 0;
}

bool host_streams::serve()
{
    bool busy = accept_all();
    for (stream &one : streams_) {
        busy |= go_on(one);
        if (one.ended)
            close(one.fd);
    }
    std::erase_if(streams_, [](const stream &one) { return one.ended; });
    return busy;
}

} // namespace board
