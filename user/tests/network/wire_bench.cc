/* What packets cost that come in and go out by wires, in instructions, idle ones included. */
#include "measure.h"
#include "wire_stream.h"

// Counts instructions for datagrams forwarded from one wire to the other, then for a TCP stream
// echoed by the far end, and divides each difference by the amount moved.
static void forward()
{
    constexpr int COUNT = 1000;

    set("net.inet.ip.forwarding", 1);
    const unsigned start = instructions();
    CHECK(command("forward 0 1 64 1000") == COUNT);
    print("pass on a datagram of 64 bytes: ", (instructions() - start) / COUNT);
    set("net.inet.ip.forwarding", 0);
}

static void stream()
{
    constexpr int KIB = 2048;
    static char data[65536];
    const int fd = connect_to_far_end(ECHO_PORT);

    const unsigned start = instructions();
    // Writing needs its own process: if nobody read the echo meanwhile, full buffers could block
    // both directions.
    const pid_t writer = in_child([=] {
        for (int sent = 0; sent < KIB * 1024; sent += int(sizeof(data)))
            CHECK(write(fd, data, sizeof(data)) == sizeof(data));
        // The parent still holds the socket, so close() here would not end the stream.
        shutdown(fd, SHUT_WR);
    });
    int received = 0;
    for (int length; (length = int(read(fd, data, sizeof(data)))) > 0;)
        received += length;
    print("1 KiB over a wire and back: ", (instructions() - start) / KIB);
    CHECK(received == KIB * 1024);
    expect_success(writer);
    close(fd);
}

int main()
{
    const both_wires wires;

    forward();
    stream();
    forget_connections();
    return failed_checks != 0;
}
