/*
 * Writes what it captures into a file on the volume of a disk, in the form that this machine's
 * tools read. They find in each datagram when it was sent, and how long it was.
 */
#include "abi/bpf.h"
#include "loopback.h"
#include "on_disk.h"
#include <fcntl.h>
#include <poll.h>
#include <stdio.h>
#include <sys/ioctl.h>
#include <sys/time.h>

// Datagrams go over the loopback interface while a capture is open; one read takes them out, and
// "packets" gets a file header and a record for each. The capture and the bound receiver have to
// be there before the first datagram leaves. The records need no conversion: the first 16 bytes, a
// time and two lengths, come straight from the capture's own header, and the captured bytes
// follow.
static constexpr unsigned PORT = 4712;
static constexpr std::uint32_t SNAP_LENGTH = 100;

struct file_header {
    std::uint32_t magic = 0xa1b2c3d4;
    std::uint16_t major = 2, minor = 4;
    std::uint32_t zone = 0, accuracy = 0;
    std::uint32_t snap_length = SNAP_LENGTH;
    std::uint32_t link_type = 0;
};

static int open_capture()
{
    // One instruction accepts whatever comes but keeps 100 bytes at most. With 4 + 20 + 8 bytes of
    // headers, 30 bytes of data come whole as 62, while 70 are cut from 102 to 100.
    static const bpf_insn beginning[] = {{BPF_RET, 0, 0, SNAP_LENGTH}};
    const bpf_program program = {1, as_user_ptr(beginning)};
    std::uint32_t on = 1;
    ifreq request = {.ifr_name = "lo0"};

    CHECK(mknod("/dev/bpf", S_IFCHR | 0600, 11 << 8) == 0 || errno == EEXIST);
    const int fd = open("/dev/bpf", O_RDWR);
    CHECK(ioctl(fd, BPFIOC_SETIF, &request) == 0);
    CHECK(ioctl(fd, BPFIOC_SETFILTER, &program) == 0);
    // Without this the read in test() would wait for a full buffer, and 31 records of at most 120
    // bytes do not fill one.
    CHECK(ioctl(fd, BPFIOC_IMMEDIATE, &on) == 0);
    return fd;
}

static void send_datagrams()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);

    for (int length = 30; length <= 1230; length += 40) {
        char data[1230] = {};
        timeval now;
        gettimeofday(&now, nullptr);
        snprintf(data, sizeof(data), "%d.%06d %d ", int(now.tv_sec), int(now.tv_usec), length);
        CHECK(sendto(fd, data, length, 0, general(at(PORT)), sizeof(sockaddr_in)) == length);
        if (length % 3 == 0)
            poll(nullptr, 0, 30);
    }
    close(fd);
}

static int test()
{
    static char packets[32768];
    const file_header header;

    have_loopback();
    const int capture = open_capture(), file = open("packets", O_CREAT | O_TRUNC | O_WRONLY, 0644);
    const int receiver = socket(AF_INET, SOCK_DGRAM, 0); /* or there would be answers */
    CHECK(bind(receiver, general(at(PORT)), sizeof(sockaddr_in)) == 0);
    send_datagrams();
    const int length = read(capture, packets, sizeof(packets));

    CHECK(write(file, &header, sizeof(header)) == sizeof(header));
    for (int offset = 0; offset < length;) {
        /* The file's records begin as these do. */
        auto record = reinterpret_cast<const bpf_hdr *>(packets + offset);
        const int size = record->bh_caplen;
        CHECK(write(file, record, 16) == 16);
        CHECK(write(file, packets + offset + record->bh_hdrlen, size) == size);
        // The next record begins at a word boundary: 20 + 62 bytes are 82, and the step is 84.
        offset += BPF_WORDALIGN(record->bh_hdrlen + size);
    }
    close(receiver);
    close(capture);
    CHECK(close(file) == 0);
    return 0;
}

int main()
{
    return run_on_disk(test);
}
