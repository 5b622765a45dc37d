/* Random bytes: how many come for which flags, and that nobody gets the same ones twice. */
#include "abi/rndio.h"
#include "children.h"
#include "settings.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

static unsigned char bytes[100000];

static void try_flags()
{
    static constexpr struct {
        unsigned flags;
        unsigned length;
        int result; /* or -errno */
    } cases[] = {
        {0, 16, 16},
        {0, 0, 0},
        {GRND_NONBLOCK, 16, 16},
        {GRND_NONBLOCK, 512, 512},
        {GRND_NONBLOCK, 513, 513},
        {GRND_INSECURE, 300, 300},
        {GRND_RANDOM, 100, 32},
        {GRND_RANDOM, 7, 7},
        {0, sizeof(bytes), sizeof(bytes)},
        {GRND_RANDOM | GRND_INSECURE, 16, -EINVAL},
        {8, 16, -EINVAL},
    };
    for (const auto &[flags, length, result] : cases) {
        errno = 0;
        const int got = static_cast<int>(getrandom(bytes, length, flags));
        if ((got < 0 ? -errno : got) != result)
            print("flags ", flags, ", ", length, " bytes: ", got, ", errno ", errno);
        CHECK((got < 0 ? -errno : got) == result);
    }
    CHECK(getrandom(nullptr, 16, 0) == -1 && errno == EFAULT);
}

/* Of a hundred thousand bytes each value comes about 390 times. */
static void count_values()
{
    unsigned counts[256] = {};
    CHECK(getrandom(bytes, sizeof(bytes), 0) == sizeof(bytes));
    for (unsigned char byte : bytes)
        counts[byte]++;
    for (unsigned count : counts)
        CHECK(count > 270 && count < 510);
}

static void compare_with_child()
{
    int fds[2];
    unsigned char mine[32], others[32];
    CHECK(pipe2(fds, 0) == 0);
    const pid_t pid = started(fork());
    if (pid == 0) {
        getrandom(others, sizeof(others), 0);
        _exit(write(fds[1], others, sizeof(others)) != sizeof(others));
    }
    CHECK(getrandom(mine, sizeof(mine), 0) == sizeof(mine));
    CHECK(read(fds[0], others, sizeof(others)) == sizeof(others));
    CHECK(memcmp(mine, others, sizeof(mine)) != 0);
    expect_success(pid);
    close(fds[0]);
    close(fds[1]);
}

static void use_devices()
{
    constexpr int RANDOM = 39 << 8;
    for (int minor : {0, 1, 2}) {
        unlink("/dev/chance");
        CHECK(mknod("/dev/chance", S_IFCHR | 0600, RANDOM + minor) == 0);
        const int fd = open("/dev/chance", O_RDWR);
        if (minor == 2) {
            CHECK(fd == -1 && errno == ENXIO);
            break;
        }
        CHECK(read(fd, bytes, 100) == (minor == 0 ? 32 : 100));
        CHECK(write(fd, bytes, 600) == 600);
        CHECK(close(fd) == 0);
    }
    unlink("/dev/chance");
}

static unsigned bits_in_pool(int fd)
{
    unsigned bits = 0;
    CHECK(ioctl(fd, RNDIOC_ENTCOUNT, &bits) == 0);
    return bits;
}

/* After a start, too, there is something after some seconds, whoever waits for it and how. */
static void poll_for_bytes()
{
    unlink("/dev/chance");
    CHECK(mknod("/dev/chance", S_IFCHR | 0600, 39 << 8) == 0);
    pollfd wanted = {open("/dev/chance", O_RDONLY), POLLIN, 0};
    CHECK(poll(&wanted, 1, 20000) == 1 && wanted.revents == POLLIN);
    close(wanted.fd);
    unlink("/dev/chance");
}

/* A saved seed fills the pool once. Whoever gives it a second time may be known to have used it. */
static void use_seed_twice()
{
    static rnd_user_add seed = {};
    unlink("/dev/chance");
    CHECK(mknod("/dev/chance", S_IFCHR | 0600, 39 << 8) == 0);
    const int fd = open("/dev/chance", O_RDWR);
    seed.len = 16;
    seed.entropy = 1000;
    if (bits_in_pool(fd) == 0) { /* the first time since the start */
        for (int time = 0; time < 2; time++) {
            CHECK(ioctl(fd, RNDIOC_ADDDATA, &seed) == 0);
            /* The kernel draws from the pool as well, which then counts from 0 again. */
            const unsigned bits = bits_in_pool(fd);
            CHECK(time == 0 ? bits == 128 : bits <= 128);
        }
    }
    seed.len = sizeof(seed.data) + 1;
    CHECK(ioctl(fd, RNDIOC_ADDDATA, &seed) == -1 && errno == EINVAL);
    close(fd);
    unlink("/dev/chance");
}

/* By all counters with that name. */
static unsigned events_counted(const char *event)
{
    struct counter {
        std::uint64_t count, address, parent;
        std::uint8_t type, group_length, name_length, length; /* in words of 8 bytes */
        char text[];
    };
    unsigned events = 0;
    std::size_t size = 0;
    /* Of all types, also those that are 0. */
    auto *records = static_cast<char *>(read_setting("kern.evcnt", &size, {-1, 0}));
    CHECK(records);
    for (std::size_t at = 0; at < size;) {
        auto *one = reinterpret_cast<const counter *>(records + at);
        if (strcmp(one->text + one->group_length + 1, event) == 0)
            events += unsigned(one->count);
        at += one->length * 8u;
    }
    free(records);
    return events;
}

/* How often all strong generators have drawn a key from the pool. */
static unsigned keys_drawn()
{
    return events_counted("cprng_strong reseed");
}

/* When the pool has got something, and not for each request. */
static void draw_new_keys()
{
    static rnd_user_add more = {16, 0, {1}};
    mknod("/dev/chance", S_IFCHR | 0600, 39 << 8);
    const int fd = open("/dev/chance", O_RDWR);
    for (int time = 0; time < 3; time++) {
        unsigned before = keys_drawn();
        for (int i = 0; i < 20; i++)
            CHECK(getrandom(bytes, 16, GRND_INSECURE) == 16);
        CHECK(keys_drawn() - before < 10);
        before = keys_drawn();
        CHECK(ioctl(fd, RNDIOC_ADDDATA, &more) == 0);
        CHECK(getrandom(bytes, 16, GRND_INSECURE) == 16 && keys_drawn() > before);
    }
    close(fd);
    unlink("/dev/chance");
}

static void count_requests()
{
    const unsigned before = events_counted("request");
    CHECK(change_setting("kern.entropy.gather", 1) == 0 && events_counted("request") > before);
}

/* What was made before the signal is not lost. */
static void interrupt_long_request()
{
    const itimerval soon = {{0, 0}, {0, 10000}};
    signal(SIGALRM, [](int) {});
    CHECK(setitimer(ITIMER_REAL, &soon, nullptr) == 0);
    const int got = static_cast<int>(getrandom(bytes, sizeof(bytes), 0));
    CHECK(got > 0 && got < int(sizeof(bytes)) && got % 512 == 0);
}

int main()
{
    poll_for_bytes();
    use_seed_twice();
    draw_new_keys();
    count_requests();
    try_flags();
    count_values();
    compare_with_child();
    interrupt_long_request();
    use_devices();
    return failed_checks != 0;
}
