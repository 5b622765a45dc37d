/* Interfaces go and come back while several processes send and receive through them. */
#include "children.h"
#include "wire.h"

/* Whatever happens to a datagram, the next one is on its way. Without a pause, some always wait. */
[[noreturn]] static void send_for_ever(unsigned wire, int size, int pause)
{
    static char data[5000];
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in far = address(wire, 2, ECHO_PORT);

    for (;;) {
        sendto(fd, data, size, 0, generic(far), sizeof(far));
        receive(fd, data, sizeof(data), pause);
    }
}

int main()
{
    const both_wires wires;
    pid_t senders[4];

    for (int i = 0; i < 4; i++) {
        senders[i] = started(fork());
        if (senders[i] == 0)
            send_for_ever(i % 2, i < 2 ? 100 : 5000, i < 2);
    }
    for (int i = 0; i < 40; i++) {
        poll(nullptr, 0, i * 7 % 30);
        wires.destroy(i % 2);
        poll(nullptr, 0, i % 3);
        wires.make(i % 2);
    }
    for (const pid_t sender : senders)
        end_child(sender);
    wires.wait_for_addresses();
    CHECK(command("ping 0 100 3") == 3);
    CHECK(command("ping 1 100 3") == 3);
    return failed_checks;
}
