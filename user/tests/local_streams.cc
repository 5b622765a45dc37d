/*
 * Long streams through local sockets: writers and readers of all sizes wait for each other, and
 * signals come between.
 */
#include "children.h"
#include "random.h"
#include <errno.h>
#include <poll.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/socket.h>

static constexpr long TOTAL = 3000000;
static constexpr int LARGEST = 200000;

static char byte_at(long position)
{
    return char(position * 2654435761u >> 21);
}

/* Memory that was never used, or was just now. */
class transfer_buffer
{
public:
    explicit transfer_buffer(unsigned seed) : state_(seed) {}
    char *next()
    {
        if (memory_ && next_below(state_, 4) > 0)
            return memory_ + next_below(state_, 3) * 4099;
        if (memory_)
            munmap(memory_, ROOM);
        memory_ = static_cast<char *>(
            mmap(nullptr, ROOM, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
        return memory_;
    }
    int length() { return 1 + next_below(state_, next_below(state_, 3) ? 3000 : LARGEST); }

private:
    static constexpr int ROOM = LARGEST + 3 * 4099;
    unsigned state_;
    char *memory_ = nullptr;
};

static void send_all(int fd, unsigned seed)
{
    transfer_buffer buffer(seed);
    for (long sent = 0; sent < TOTAL;) {
        char *data = buffer.next();
        const int length = buffer.length();
        for (int i = 0; i < length; i++)
            data[i] = byte_at(sent + i);
        const ssize_t count = write(fd, data, length);
        if (count > 0)
            sent += count;
        else
            CHECK(count == -1 && errno == EINTR);
    }
}

static void receive_all(int fd, unsigned seed)
{
    transfer_buffer buffer(seed);
    long received = 0, wrong = 0;
    while (received < TOTAL) {
        const char *data = buffer.next();
        const ssize_t count = read(fd, const_cast<char *>(data), buffer.length());
        CHECK(count > 0 || (count == -1 && errno == EINTR));
        for (int i = 0; i < count; i++)
            wrong += data[i] != byte_at(received + i);
        received += count > 0 ? count : 0;
    }
    CHECK(wrong == 0);
}

/* Whoever waits for room learns that nobody will read, in one way or the other. */
static void nobody_reads()
{
    for (int way = 0; way < 3; way++) {
        int ends[2];
        CHECK(socketpair(AF_UNIX, way == 2 ? SOCK_SEQPACKET : SOCK_STREAM, 0, ends) == 0);
        const pid_t writer = in_child([=] {
            static char data[4000];
            close(ends[1]);
            signal(SIGPIPE, SIG_IGN);
            while (write(ends[0], data, sizeof(data)) > 0) {
            }
            CHECK(errno == EPIPE || errno == ECONNRESET);
        });
        poll(nullptr, 0, 20);
        if (way == 0)
            shutdown(ends[1], SHUT_RD);
        else
            close(ends[1]);
        expect_success(writer);
        close(ends[0]);
        if (way == 0)
            close(ends[1]);
    }
}

int main()
{
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);

    for (unsigned seed = 1; seed <= 3; seed++) {
        int ends[2];
        CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
        const pid_t writer = in_child([=] {
            close(ends[1]);
            send_all(ends[0], seed);
        });
        const pid_t reader = in_child([=] {
            close(ends[0]);
            receive_all(ends[1], seed + 10);
        });
        const pid_t nuisance = in_child([=] {
            for (;;) {
                kill(writer, SIGUSR1);
                kill(reader, SIGUSR1);
                poll(nullptr, 0, 3);
            }
        });
        expect_success(reader);
        kill(nuisance, SIGKILL);
        waitpid(nuisance, nullptr, 0);
        close(ends[0]);
        close(ends[1]);
        waitpid(writer, nullptr, 0); /* it may have had more to send */
    }
    nobody_reads();
    print("done");
    return failed_checks != 0;
}
