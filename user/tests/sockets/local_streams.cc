/*
 * Long streams through local sockets: writers and readers of all sizes wait for each other, and
 * signals come between.
 */
#include "children.h"
#include "stream_data.h"
#include <poll.h>
#include <signal.h>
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
        end_child(nuisance);
        close(ends[0]);
        close(ends[1]);
        waitpid(writer, nullptr, 0); /* it may have had more to send */
    }
    nobody_reads();
    print("done");
    return failed_checks != 0;
}
