/* A program sends Ethernet frames of its own, and captures them. */
#include "abi/bpf.h"
#include "wire.h"
#include <fcntl.h>
#include <sys/stat.h>

// Frames are written into a capture of wire0 and read back from the same descriptor, once for each
// pairing of feedback and direction. Then an IP datagram built by hand goes out the same way and
// has to reach an ordinary socket. The wires have to exist before the capture is bound to one.
static constexpr int HEADER = 14, MTU = 1500;
static constexpr std::uint16_t TYPE = 0x88b5; /* for experiments */

static void set(int fd, std::uint32_t command, std::uint32_t value)
{
    CHECK(ioctl(fd, command, &value) == 0);
}

static int open_capture()
{
    // The half word at offset 12 is the Ethernet type. If it is TYPE, the next instruction keeps
    // the whole frame; otherwise the last one keeps nothing, so other traffic does not disturb the
    // counts.
    static const bpf_insn own_type[] = {
        {BPF_LD | BPF_H | BPF_ABS, 0, 0, 12},
        {BPF_JMP | BPF_JEQ, 0, 1, TYPE},
        {BPF_RET, 0, 0, ~0u},
        {BPF_RET, 0, 0, 0},
    };
    const bpf_program program = {4, as_user_ptr(own_type)};
    ifreq request = {.ifr_name = "wire0"};

    CHECK(mknod("/dev/bpf", S_IFCHR | 0600, 11 << 8) == 0);
    const int fd = open("/dev/bpf", O_RDWR | O_NONBLOCK);
    CHECK(unlink("/dev/bpf") == 0);
    CHECK(ioctl(fd, BPFIOC_SETIF, &request) == 0);
    CHECK(ioctl(fd, BPFIOC_SETFILTER, &program) == 0);
    return fd;
}

/* Protocols find their headers where they expect them. */
static void datagram_to_oneself(int capture)
{
    // The lengths are 32 = 20 + 8 + 4 for IP and 12 = 8 + 4 for UDP. The checksum 0x66cb covers
    // the IP header, so a changed address needs a new one; the 0 of UDP means none.
    static const std::uint8_t frame[] = {
        2,  0,   0,  0,   0, 1,  2, 0, 0,   0,   0,    9,    8,  0, /* Ethernet */
        69, 0,   0,  32,  0, 0,  0, 0, 64,  17,  0x66, 0xcb, 10, 0, 0, 2, 10, 0, 0, 1, /* IP */
        19, 136, 19, 137, 0, 12, 0, 0, 'a', 'b', 'c',  'd',                            /* UDP */
    };
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    char text[5] = {};

    CHECK(bind(fd, generic(address(0, 1, 5001)), sizeof(sockaddr_in)) == 0);
    CHECK(write(capture, frame, sizeof(frame)) == sizeof(frame));
    CHECK(receive(fd, text, sizeof(text), 500) == 4 && strcmp(text, "abcd") == 0);
    close(fd);
}

int main()
{
    // With feedback a written frame counts as incoming, without it as outgoing, so BOTH shows it
    // once either way.
    static constexpr struct {
        std::uint32_t feedback, direction;
        int frames;
    } cases[] = {
        {0, BPF_DIRECTION_BOTH, 1}, {0, BPF_DIRECTION_IN, 0}, {0, BPF_DIRECTION_OUT, 1},
        {1, BPF_DIRECTION_BOTH, 1}, {1, BPF_DIRECTION_IN, 1}, {1, BPF_DIRECTION_OUT, 0},
    };
    static char packets[32768];
    static std::uint8_t frame[HEADER + MTU + 1] = {
        0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0, 0, 0, 0, 0, 0, TYPE >> 8, TYPE & 0xff};
    const both_wires wires;
    const int fd = open_capture();
    auto record = reinterpret_cast<const bpf_hdr *>(packets);

    CHECK(write(fd, frame, HEADER + MTU + 1) == -1 && errno == EMSGSIZE);
    CHECK(write(fd, frame, HEADER - 1) == -1 && errno == EMSGSIZE);
    for (auto &test : cases) {
        set(fd, BPFIOC_SETFEEDBACK, test.feedback);
        set(fd, BPFIOC_SETDIRECTION, test.direction);
        CHECK(write(fd, frame, HEADER + MTU) == HEADER + MTU);
        poll(nullptr, 0, 20);
        const int length = read(fd, packets, sizeof(packets));
        // A record header takes 18 bytes here, so that what follows the 14 of Ethernet begins at
        // 32, a multiple of four.
        CHECK(length == (test.frames ? 18 + HEADER + MTU : -1));
        CHECK(!test.frames || record->bh_datalen == HEADER + MTU);
    }
    datagram_to_oneself(fd);
    close(fd);
    return failed_checks;
}
