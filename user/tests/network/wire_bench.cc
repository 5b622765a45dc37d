/* What it costs, in instructions, to send a long stream over a wire and to get it back. */
#include "measure.h"
#include "wire_stream.h"

int main()
{
    constexpr int KIB = 2048;
    static char data[65536];
    const both_wires wires;
    const int fd = connect_to_far_end(ECHO_PORT);

    const unsigned start = instructions();
    const pid_t writer = in_child([=] {
        for (int sent = 0; sent < KIB * 1024; sent += int(sizeof(data)))
            CHECK(write(fd, data, sizeof(data)) == sizeof(data));
        shutdown(fd, SHUT_WR);
    });
    int received = 0;
    for (int length; (length = int(read(fd, data, sizeof(data)))) > 0;)
        received += length;
    print("1 KiB over a wire and back: ", (instructions() - start) / KIB);
    CHECK(received == KIB * 1024);
    expect_success(writer);
    close(fd);
    forget_connections();
    return failed_checks != 0;
}
