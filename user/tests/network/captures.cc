/*
 * Programs capture packets on the loopback interface, choose among them, and send some themselves.
 */
#include "abi/bpf.h"
#include "abi/ioctl.h"
#include "children.h"
#include "loopback.h"
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <poll.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/sysctl.h>

// The tests open descriptors of their own, send datagrams from `sender` to `receiver`, and compare
// what they read into `packets` with lengths worked out from the headers. main() makes the device
// and both sockets first, since the tests share them. A test has to close its descriptors, because
// descriptors_are_listed() expects to find just its own two. Datagrams that nobody received stay
// queued until packets_are_written() takes them out.
static constexpr char DEVICE[] = "/dev/bpf";
static constexpr std::uint32_t BUFFER = 512;
static constexpr unsigned PORT = 4711;
static constexpr int FAMILY = 4, IP = 20, UDP = 8; /* lengths of headers */

// Record headers are read in place through a pointer to bpf_hdr, so the buffer has to be aligned
// for them.
alignas(8) static char packets[BUFFER];

/* 0, or an error number. */
static int ask(int fd, std::uint32_t command, void *argument = nullptr)
{
    return ioctl(fd, command, argument) == 0 ? 0 : errno;
}

static int set(int fd, std::uint32_t command, std::uint32_t value)
{
    return ask(fd, command, &value);
}

static int attach(int fd, const char *name)
{
    ifreq request = {};
    strcpy(request.ifr_name, name);
    return ask(fd, BPFIOC_SETIF, &request);
}

// The length has to be set before the interface: once attached, a descriptor refuses to change it,
// as settings() checks.
static int open_capture()
{
    const int fd = open(DEVICE, O_RDWR);
    CHECK(fd >= 0);
    CHECK(set(fd, BPFIOC_SETBUFLEN, BUFFER) == 0);
    CHECK(attach(fd, "lo0") == 0);
    return fd;
}

static int receiver, sender;

// The data bytes hold the length itself, so the last byte of a captured packet shows that its end
// has come too. `length` may be 400 at most.
static void send_bytes(int length)
{
    static char data[400];
    memset(data, length, length);
    CHECK(sendto(sender, data, length, 0, general(at(PORT)), sizeof(sockaddr_in)) == length);
}

// Gives the length of the next waiting datagram, or -1 at once if there is none. A second call
// that gives -1 thus proves that just one had come.
static int received()
{
    char data[400];
    return recv(receiver, data, sizeof(data), MSG_DONTWAIT);
}

static const bpf_hdr *record_at(unsigned offset)
{
    return reinterpret_cast<const bpf_hdr *>(packets + offset);
}

static void settings()
{
    const int fd = open(DEVICE, O_RDWR);
    std::uint32_t value = 10;
    ifreq request = {};
    bpf_timeout time = {2, 500000, 0};
    bpf_version version;

    CHECK(ask(fd, BPFIOC_GETDLT, &value) == EINVAL);
    CHECK(write(fd, packets, 10) == -1 && errno == ENXIO);
    // A length out of range is no error: it is moved to the nearest limit and written back. So 10
    // becomes 32, and 0x80000000 becomes 1048576.
    CHECK(ask(fd, BPFIOC_SETBUFLEN, &value) == 0 && value == 32);
    value = 0x80000000;
    CHECK(ask(fd, BPFIOC_SETBUFLEN, &value) == 0 && value == 1048576);
    CHECK(set(fd, BPFIOC_SETBUFLEN, BUFFER) == 0);
    CHECK(attach(fd, "lo") == ENXIO);
    CHECK(attach(fd, "nowhere9") == ENXIO);
    CHECK(attach(fd, "lo0") == 0);
    CHECK(set(fd, BPFIOC_SETBUFLEN, BUFFER) == EINVAL);
    CHECK(ask(fd, BPFIOC_GETIF, &request) == 0 && strcmp(request.ifr_name, "lo0") == 0);
    CHECK(ask(fd, BPFIOC_GETDLT, &value) == 0 && value == 0);
    CHECK(set(fd, BPFIOC_SETDIRECTION, 3) == EINVAL);
    CHECK(ask(fd, BPFIOC_VERSION, &version) == 0 && version.bv_major == 1 && version.bv_minor == 1);
    CHECK(ask(fd, BPFIOC_SETTIMEOUT, &time) == 0);
    // Cleared, so that the values checked next can only come from the descriptor.
    time = {};
    CHECK(ask(fd, BPFIOC_GETTIMEOUT, &time) == 0 && time.tv_sec == 2 && time.tv_usec == 500000);
    // A million microseconds would be a whole second, which belongs into the other field.
    time = {0, 1000000, 0};
    CHECK(ask(fd, BPFIOC_SETTIMEOUT, &time) == EINVAL);

    std::uint32_t types[2] = {7, 7};
    // Without an array the call just counts the types. With room for one it fills one and leaves
    // the second 7 alone; with an array but no room it fails.
    bpf_dltlist list = {2, nullptr};
    CHECK(ask(fd, BPFIOC_LISTDLT, &list) == 0 && list.bfl_len == 1);
    list = {1, as_user_ptr(types)};
    CHECK(ask(fd, BPFIOC_LISTDLT, &list) == 0 && types[0] == 0 && types[1] == 7);
    list = {0, as_user_ptr(types)};
    CHECK(ask(fd, BPFIOC_LISTDLT, &list) == ENOMEM);

    // From here on the descriptor refuses changes with EPERM, but still answers questions such as
    // BPFIOC_GETDLT.
    CHECK(ask(fd, BPFIOC_LOCK) == 0);
    CHECK(set(fd, BPFIOC_SETDIRECTION, 1) == EPERM);
    CHECK(ask(fd, 0x20004201) == EPERM);
    CHECK(ask(fd, BPFIOC_GETDLT, &value) == 0);
    close(fd);
}

/* The loopback interface shows a packet once, behind its family. */
static void packets_come_whole_or_in_part()
{
    // Packets longer than 100 bytes are kept with their first 10, others not at all. 30 bytes of
    // data make 62 with the headers and are left out; 90 make 122 and pass.
    static const bpf_insn long_datagrams[] = {
        {BPF_LD | BPF_LEN, 0, 0, 0},
        {BPF_JMP | BPF_JGT, 0, 1, 100},
        {BPF_RET, 0, 0, 10},
        {BPF_RET, 0, 0, 0},
    };
    // A jump counts from the next instruction, so ~0u wraps from 1 back to 0, and the program
    // would run forever. It has to be refused when it is set.
    static const bpf_insn endless[] = {{BPF_JMP, 0, 0, ~0u}, {BPF_RET, 0, 0, 0}};
    const int fd = open_capture();
    int ready = -1;

    CHECK(set(fd, BPFIOC_IMMEDIATE, 1) == 0);
    send_bytes(30);
    CHECK(ask(fd, FIONREAD, &ready) == 0 && ready == 20 + FAMILY + IP + UDP + 30);
    // A read has to ask for exactly the length of the buffer. One that is refused takes nothing
    // away, so the next still gets the record.
    CHECK(read(fd, packets, BUFFER - 1) == -1 && errno == EINVAL);
    CHECK(read(fd, packets, BUFFER) == ready);
    const bpf_hdr *record = record_at(0);
    CHECK(record->bh_hdrlen == 20 && record->bh_caplen == FAMILY + IP + UDP + 30);
    CHECK(record->bh_datalen == record->bh_caplen);
    CHECK(memcmp(packets + 20, "\0\0\0\2\x45", 5) == 0);
    CHECK(packets[ready - 1] == 30);

    bpf_program program = {2, as_user_ptr(endless)};
    CHECK(ask(fd, BPFIOC_SETFILTER, &program) == EINVAL);
    program = {4, as_user_ptr(long_datagrams)};
    CHECK(ask(fd, BPFIOC_SETFILTER, &program) == 0);
    send_bytes(30);
    send_bytes(90);
    CHECK(read(fd, packets, BUFFER) == 30);
    CHECK(record->bh_caplen == 10 && record->bh_datalen == FAMILY + IP + UDP + 90);
    bpf_stat stat;
    CHECK(ask(fd, BPFIOC_GETSTATS, &stat) == 0);
    // Three datagrams were sent since the descriptor was opened, but setting the filter began the
    // counts anew: two seen, one captured.
    CHECK(stat.bs_recv == 2 && stat.bs_capt == 1 && stat.bs_drop == 0);
    close(fd);
}

// A descriptor has two buffers, one being filled and one being read. Records of 252 bytes fill
// each with 504 of 512, so of five the last finds no room. It counts as captured and as dropped.
static void full_buffers_change_places()
{
    const int fd = open_capture();
    const int each = 20 + FAMILY + IP + UDP + 200; /* two fit into a buffer, and neither a third */
    bpf_stat stat;

    CHECK(fcntl(fd, F_SETFL, O_NONBLOCK) == 0);
    CHECK(read(fd, packets, BUFFER) == -1 && errno == EWOULDBLOCK);
    for (int i = 0; i < 5; i++)
        send_bytes(200);
    CHECK(ask(fd, BPFIOC_GETSTATS, &stat) == 0 && stat.bs_capt == 5 && stat.bs_drop == 1);
    for (int buffer = 0; buffer < 2; buffer++) {
        CHECK(read(fd, packets, BUFFER) == 2 * each);
        CHECK(record_at(each)->bh_caplen == unsigned(each - 20));
    }
    CHECK(read(fd, packets, BUFFER) == -1 && errno == EWOULDBLOCK);
    close(fd);
}

static void readers_wait_as_long_as_they_said()
{
    const int fd = open_capture();
    bpf_timeout time = {0, 20000, 0};
    pollfd input = {fd, POLLIN, 0};

    CHECK(ask(fd, BPFIOC_SETTIMEOUT, &time) == 0);
    // Nothing was sent, so the read gives up after 20 ms with 0, which is no error.
    CHECK(read(fd, packets, BUFFER) == 0);
    send_bytes(10);
    // One record does not fill the buffer, so it is not readable at once, but it becomes so when
    // the timeout has passed.
    CHECK(poll(&input, 1, 0) == 0);
    CHECK(poll(&input, 1, 1000) == 1 && input.revents == POLLIN);
    CHECK(read(fd, packets, BUFFER) == 20 + FAMILY + IP + UDP + 10);

    time = {};
    CHECK(ask(fd, BPFIOC_SETTIMEOUT, &time) == 0);
    // Without a timeout the parent waits for a full buffer. Two records take 504 bytes, and the
    // third, small one no longer fits: it makes the buffers change places and wakes the reader.
    // The 50 ms let the parent begin to read first.
    if (started(fork()) == 0) {
        poll(nullptr, 0, 50);
        send_bytes(200);
        send_bytes(200);
        send_bytes(10);
        _exit(0);
    }
    CHECK(read(fd, packets, BUFFER) > 400);
    wait(nullptr);
    close(fd);
}

/* The part of "net.bpf" that lists descriptors, the newest first. */
static void descriptors_are_listed()
{
    const int fd = open_capture(), idle = open(DEVICE, O_RDWR);
    std::size_t size;

    send_bytes(10);
    auto *peers = static_cast<bpf_d_ext *>(
        read_setting("net.bpf.peers", &size, {sizeof(bpf_d_ext), INT_MAX}));
    CHECK(peers && size == 2 * sizeof(bpf_d_ext));
    // The idle descriptor is the newer one, so it comes first, with no interface and the length
    // that a buffer has unless another is set.
    CHECK(peers[0].bde_ifname[0] == '\0' && peers[0].bde_bufsize == 32768);
    CHECK(strcmp(peers[1].bde_ifname, "lo0") == 0 && peers[1].bde_bufsize == BUFFER);
    CHECK(peers[1].bde_pid == getpid() && peers[1].bde_ccount == 1);
    free(peers);
    auto *stats = static_cast<bpf_stat *>(read_setting("net.bpf.stats", &size));
    CHECK(stats && size == 128 && stats->bs_capt > 0 && stats->bs_capt <= stats->bs_recv);
    free(stats);
    close(idle);
    close(fd);
}

// Changed by the signal handler, hence volatile: the checks have to read it anew.
static volatile int signals;

static void owners_are_signalled()
{
    const int fd = open_capture();
    int on = 1, owner = getpid();

    signal(SIGIO, [](int) { signals = signals + 1; });
    CHECK(ask(fd, FIOASYNC, &on) == 0 && ask(fd, FIOSETOWN, &owner) == 0);
    // A record in a buffer that is not full is no reason for a signal. In immediate mode a single
    // packet is.
    send_bytes(10);
    CHECK(signals == 0);
    CHECK(set(fd, BPFIOC_IMMEDIATE, 1) == 0);
    send_bytes(10);
    CHECK(signals == 1);
    close(fd);
}

/* A packet is captured, and sent once more as it is. */
static void packets_are_written()
{
    static const bpf_insn none[] = {{BPF_RET, 0, 0, 0}};
    const int fd = open_capture();
    const int length = FAMILY + IP + UDP + 50;

    // Earlier tests have sent datagrams that nobody took. They would be mistaken for the ones sent
    // here.
    while (received() >= 0) {
    }
    CHECK(set(fd, BPFIOC_IMMEDIATE, 1) == 0);
    send_bytes(50);
    CHECK(received() == 50 && received() == -1);
    CHECK(read(fd, packets, BUFFER) == 20 + length);
    // The record's own header of 20 bytes is skipped, so that the packet begins with its family,
    // as this interface expects.
    CHECK(write(fd, packets + 20, length) == length);
    CHECK(received() == 50 && received() == -1);
    CHECK(set(fd, BPFIOC_SETFEEDBACK, 1) == 0); /* which is how this interface is, anyway */
    CHECK(write(fd, packets + 20, length) == length);
    CHECK(received() == 50 && received() == -1);
    CHECK(write(fd, packets, 3) == -1 && errno == EMSGSIZE);

    const bpf_program program = {1, as_user_ptr(none)};
    // This filter is for writing and accepts nothing, so the same packet as before now fails with
    // EPERM.
    CHECK(ask(fd, BPFIOC_SETWFILTER, const_cast<bpf_program *>(&program)) == 0);
    CHECK(write(fd, packets + 20, length) == -1 && errno == EPERM);
    close(fd);
}

static void captures_end_with_their_program()
{
    const int fd = open_capture();
    const pid_t child = in_child([fd] { read(fd, packets, BUFFER); });
    // The child now has the last descriptor. It waits in a read without a timeout, and nobody
    // sends, so it can end only from outside.
    close(fd);
    poll(nullptr, 0, 50);
    end_child(child);
}

int main()
{
    const sockaddr_in here = at(PORT);

    CHECK(mknod(DEVICE, S_IFCHR | 0600, 11 << 8) == 0);
    have_loopback();
    receiver = socket(AF_INET, SOCK_DGRAM, 0);
    sender = socket(AF_INET, SOCK_DGRAM, 0);
    // Without a socket at this port the host would answer with ICMP errors, which the captures
    // would count as well.
    CHECK(bind(receiver, general(here), sizeof(here)) == 0);
    settings();
    packets_come_whole_or_in_part();
    full_buffers_change_places();
    readers_wait_as_long_as_they_said();
    descriptors_are_listed();
    owners_are_signalled();
    packets_are_written();
    captures_end_with_their_program();
    CHECK(unlink(DEVICE) == 0);
    return failed_checks != 0;
}
