/* Datagrams, echoes and forwarding over wires that are not always good. */
#include "wire.h"

static char sent[65507], back[65507];

/* 1: it came back as it was; 0: it did not come; wrong data is a failure. */
static int echo(int fd, int size, int milliseconds = 1000)
{
    static char seed;
    seed++;
    for (int i = 0; i < size; i++)
        sent[i] = i * 5 + i / 256 + seed;
    CHECK(send(fd, sent, size, 0) == size);
    const int length = receive(fd, back, sizeof(back), milliseconds);
    CHECK(length < 0 || (length == size && memcmp(sent, back, size) == 0));
    return length == size;
}

/*
 * Numbers of datagrams are random. One may be that of another of which a piece was lost, and whose
 * rest the far end still keeps.
 */
static bool comes_back(int fd, int size)
{
    return echo(fd, size) || echo(fd, size);
}

static void datagrams_of_all_sizes(int largest)
{
    const int fd = talk_to(ECHO_PORT);
    for (int size = 0; size < 40; size++)
        CHECK(echo(fd, size));
    for (int size = 1460; size < 1490; size++)
        CHECK(comes_back(fd, size));
    for (int size = 2000; size < largest; size = size * 3 / 2)
        CHECK(comes_back(fd, size));
    CHECK(comes_back(fd, largest));
    close(fd);
}

static void bad_wires()
{
    const int fd = talk_to(ECHO_PORT);
    int good = 0;

    /*
     * Before the program started, the system was to give back memory: the network does so within a
     * fifth of a second, and drops datagrams that are incomplete then.
     */
    poll(nullptr, 0, 300);
    command("reorder 3");
    for (int i = 0; i < 30; i++)
        good += comes_back(fd, 5000);
    CHECK(good == 30);
    command("reorder 0");

    /* Damage is found out. What is lost stays away, and comes when it is sent again. */
    command("damage 5");
    command("loss 10");
    good = 0;
    for (int i = 0; i < 50; i++)
        good += echo(fd, 2000, 100);
    CHECK(good > 5 && good < 50);
    command("damage 0");
    command("loss 0");
    while (receive(fd, back, sizeof(back), 100) >= 0) {
    }
    CHECK(echo(fd, 100));
    close(fd);
}

static void nobody_listens()
{
    const int fd = talk_to(77);
    char byte = 1;
    CHECK(send(fd, &byte, 1, 0) == 1);
    CHECK(receive(fd, &byte, 1, 1000) == -1 && errno == ECONNREFUSED);
    close(fd);
}

static void forward()
{
    CHECK(command("forward 0 1 100 1") == 0);
    set("net.inet.ip.forwarding", 1);
    CHECK(command("forward 0 1 100 20") == 20);
    CHECK(command("forward 1 0 1400 20") == 20);
    set("net.inet.ip.forwarding", 0);
}

/* What a router tells who sent something that does not get further. */
static void refuse_to_forward(int network)
{
    constexpr int unreachable = 3 << 8, expired = 11 << 8, too_large = 4;
    ifreq narrow = {};
    strcpy(narrow.ifr_name, "wire1");
    narrow.ifr_mtu = 576;

    set("net.inet.ip.forwarding", 1);
    CHECK(command("bounce 0 1 100 64") == 0);
    CHECK(command("bounce 0 1 100 1") == expired);
    CHECK(command("bounce 0 9 100 64") == unreachable);
    CHECK(ioctl(network, IFIOC_SETMTU, &narrow) == 0);
    CHECK(command("bounce 0 1 1000 64") == (unreachable | too_large));
    CHECK(command("bounce 0 1 500 64") == 0);
    set("net.inet.ip.forwarding", 0);
}

static void multicast_groups()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    const ip_mreq group = {{0xef010203}, address(0, 1).sin_addr};

    CHECK(command("groups 0") == 0);
    CHECK(setsockopt(fd, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == 0);
    CHECK(command("groups 0") == 1);
    CHECK(command("groups 1") == 0);
    CHECK(setsockopt(fd, IPPROTO_IP, IP_DROP_MEMBERSHIP, &group, sizeof(group)) == 0);
    CHECK(command("groups 0") == 0);
    close(fd);
}

/* The far end gets another address, here alone. */
static void other_destination(const both_wires &wires)
{
    for (const unsigned host : {3, 2}) {
        const sockaddr_in far = address(0, host);
        ifreq request = {.ifr_name = "wire0"};
        memcpy(&request.ifr_addr, &far, sizeof(far));
        CHECK(ioctl(wires.network(), IFIOC_SETDSTADDR, &request) == 0);
        request.ifr_addr = {};
        CHECK(ioctl(wires.network(), IFIOC_GETDSTADDR, &request) == 0);
        CHECK(memcmp(&request.ifr_addr, &far, sizeof(far)) == 0);
    }
}

int main()
{
    const both_wires wires;

    if (!wires.is_ethernet(0))
        other_destination(wires);
    datagrams_of_all_sizes(command("longest"));
    CHECK(command("ping 0 0 3") == 3);
    CHECK(command("ping 1 0 3") == 3);
    CHECK(command("ping 0 1400 3") == 3);
    CHECK(command("ping 1 8000 3") == 3);
    bad_wires();
    nobody_listens();
    forward();
    refuse_to_forward(wires.network());
    multicast_groups();
    return failed_checks;
}
