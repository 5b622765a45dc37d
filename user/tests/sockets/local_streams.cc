/*
 * Long streams through local sockets: writers and readers of all sizes wait for each other, and
 * signals come between.
 */
#include "children.h"
#include "stream_data.h"
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/socket.h>

static constexpr long TOTAL = 3000000;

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

/*
 * The end of a long message is at an address that no program can have. A reader who comes while the
 * writer waits for room gets only what is in front of it.
 */
static void bad_address()
{
    static char data[100000], received[150000];
    const auto beyond = reinterpret_cast<std::uintptr_t>(data) | 0x80000000;

    for (std::size_t good : {20000, 40000, 70000}) {
        iovec pieces[] = {{data, good}, {reinterpret_cast<char *>(beyond), 30000}};
        const msghdr message = {.msg_iov = pieces, .msg_iovlen = 2};
        int ends[2];

        CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
        const pid_t writer = in_child([=] {
            close(ends[1]);
            memset(data, 'x', sizeof(data)); /* only what is in memory is taken from there */
            CHECK(sendmsg(ends[0], &message, 0) == -1 && errno == EFAULT);
        });
        close(ends[0]);
        poll(nullptr, 0, 20);
        std::size_t total = 0;
        for (ssize_t length; (length = read(ends[1], received, sizeof(received))) > 0;)
            total += length;
        CHECK(total <= good);
        expect_success(writer);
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
            send_all(ends[0], TOTAL, seed);
        });
        const pid_t reader = in_child([=] {
            close(ends[0]);
            receive_all(ends[1], TOTAL, seed + 10);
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
    bad_address();
    print("done");
    return failed_checks != 0;
}
