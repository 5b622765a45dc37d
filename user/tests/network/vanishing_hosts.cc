/* Virtual hosts and their wire come and go while all kinds of frames come in, and are captured. */
#include "abi/bpf.h"
#include "virtual_host.h"
#include "wire_stream.h"
#include <fcntl.h>
#include <sys/stat.h>

static constexpr int CAPTURE_BUFFER = 32768;

static int open_capture()
{
    CHECK(mknod("/dev/bpf", S_IFCHR | 0600, 11 << 8) == 0);
    const int fd = open("/dev/bpf", O_RDWR);
    bpf_timeout time = {0, 10000, 0};
    CHECK(ioctl(fd, BPFIOC_SETTIMEOUT, &time) == 0);

    /* A signal for each packet, which nobody notices: wires show some in interrupts. */
    std::uint32_t on = 1, owner = getpid();
    CHECK(ioctl(fd, BPFIOC_IMMEDIATE, &on) == 0 && ioctl(fd, FIOASYNC, &on) == 0);
    CHECK(ioctl(fd, FIOSETOWN, &owner) == 0);
    CHECK(unlink("/dev/bpf") == 0);
    return fd;
}

static void capture(int fd, const char *name)
{
    ifreq request = {};
    strcpy(request.ifr_name, name);
    CHECK(ioctl(fd, BPFIOC_SETIF, &request) == 0);
    CHECK(ioctl(fd, BPFIOC_PROMISC, nullptr) == 0);
}

static bool is_attached(int fd)
{
    std::uint32_t type;
    return ioctl(fd, BPFIOC_GETDLT, &type) == 0;
}

/* Polls and reads for ever, whatever the descriptor is attached to. */
static pid_t start_reader(int fd)
{
    static char packets[CAPTURE_BUFFER];
    const pid_t reader = started(fork());

    while (reader == 0) {
        pollfd input = {fd, POLLIN, 0};
        poll(&input, 1, 20);
        if (read(fd, packets, sizeof(packets)) < 0)
            _exit(1);
    }
    return reader;
}

static void leave_group_with_connection(int network)
{
    const virtual_host vh(network, 1);

    greeted(address(1, 10));
    poll(nullptr, 0, 1000); /* the last acknowledgement */
}

int main()
{
    const both_wires wires;
    leave_group_with_connection(wires.network());
    const int on_wire = open_capture(), on_host = open_capture();
    const pid_t reader = start_reader(on_wire);
    std::uint64_t captured = 0;
    const pid_t sender = started(fork());

    if (sender == 0) {
        for (;;)
            command("nonsense 1 1000");
    }
    for (int i = 0; i < 60; i++) {
        virtual_host vh(wires.network(), 1);
        vh.wanted.carpr_advbase = 0; /* master at once */
        vh.wanted.carpr_advskew = 1;
        vh.set();
        capture(on_wire, "wire1");
        capture(on_host, "carp0");
        poll(nullptr, 0, i * 7 % 50);
        bpf_stat stat;
        CHECK(ioctl(on_wire, BPFIOC_GETSTATS, &stat) == 0);
        captured += stat.bs_capt;
        if (i % 3 == 0) {
            wires.destroy(1);
            CHECK(!is_attached(on_wire) && is_attached(on_host));
            CHECK(vh.state() == CARP_INIT);
            poll(nullptr, 0, i % 5);
            wires.make(1);
        }
    }
    CHECK(captured > 0 && !is_attached(on_host));
    end_child(sender);
    end_child(reader);
    close(on_wire);
    close(on_host);
    return failed_checks;
}
