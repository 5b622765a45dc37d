/*
 * A server whose customers lose interest: it closes the connections of most, and keeps others. None
 * of them reads his answer, and some send much that the server does not read either. Whoever reads
 * gets his answer within a second all the same, and nobody ends for want of memory.
 */
#include "children.h"
#include "connection.h"
#include "measure.h"
#include "wire.h"
#include <fcntl.h>
#include <stdio.h>
#include <sys/event.h>
#include <sys/mman.h>
#include <sys/resource.h>

static constexpr int PORT = 80, MOST_FILES = 4000;
static constexpr char answer[30000] = {};

/* By descriptor: what he has not got yet, and whether he may come again. */
struct customer {
    int left;
    bool stays;
};
static customer customers[MOST_FILES];

static void watch(int queue, int fd, int filter, int flags)
{
    const struct kevent change = {unsigned(fd), std::uint32_t(filter), std::uint32_t(flags)};
    CHECK(kevent(queue, &change, 1, nullptr, 0, nullptr) == 0);
}

static void go_on(int queue, int fd)
{
    customer &one = customers[fd];

    while (one.left > 0) {
        const int sent = write(fd, answer, one.left);
        if (sent < 0 && errno == EAGAIN)
            return watch(queue, fd, EVFILT_WRITE, EV_ADD | EV_ONESHOT);
        if (sent < 0) {
            close(fd);
            return;
        }
        one.left -= sent;
    }
    if (!one.stays)
        close(fd);
}

static void take_order(int queue, int fd)
{
    char text[20];

    if (read(fd, text, sizeof(text)) <= 0) {
        close(fd);
        return;
    }
    customers[fd] = {text[0] == 't' ? 100 : int(sizeof(answer)), text[0] != 'c' && text[0] != 'r'};
    go_on(queue, fd);
}

[[noreturn]] static void serve(int listener)
{
    const int queue = kqueue();
    struct kevent event;

    signal(SIGPIPE, SIG_IGN);
    watch(queue, listener, EVFILT_READ, EV_ADD);
    for (;;) {
        if (kevent(queue, nullptr, 0, &event, 1, nullptr) != 1)
            continue;
        const int fd = int(event.ident);
        if (event.filter == EVFILT_WRITE) {
            go_on(queue, fd);
        } else if (fd != listener) {
            take_order(queue, fd);
        } else if (const int fresh = accept(listener, nullptr, nullptr); fresh >= 0) {
            CHECK(fcntl(fresh, F_SETFL, O_NONBLOCK) == 0);
            watch(queue, fresh, EVFILT_READ, EV_ADD | EV_ONESHOT);
        }
    }
}

/* What one met who reads, in memory that all see. */
struct experience {
    int answers, failures, longest; /* ms */
    int start;                      /* of the last request */
};

static bool is_served()
{
    static char text[sizeof(answer)];
    const int fd = connect_to(at(PORT));
    unsigned length = 0;

    write(fd, "read\n", 5);
    for (int more; (more = read(fd, text, sizeof(text))) > 0; length += unsigned(more)) {
    }
    close(fd);
    return length == sizeof(answer);
}

[[noreturn]] static void ask_again_and_again(experience *own)
{
    for (;; sleep_a_moment(20)) {
        own->start = milliseconds();
        own->failures += !is_served();
        own->answers++;
        const int took = milliseconds() - own->start;
        if (took > own->longest)
            own->longest = took;
    }
}

static void come(const char *what, const char *order, int count, experience *reader)
{
    char text[50];

    reader->answers = reader->longest = 0;
    snprintf(text, sizeof(text), "customers %d %d %s", PORT, count, order);
    const int served = command(text);
    sleep_a_moment(2000);
    print(what, ": ", served, " customers; of those who read ", reader->answers, ", ",
          reader->failures, " without an answer, longest ", reader->longest, " ms");
    CHECK(served == count);
    CHECK(reader->answers > 0 && reader->failures == 0 && reader->longest <= 1000);
    CHECK(milliseconds() - reader->start <= 1000); /* he may still wait */
}

int main()
{
    const both_wires wires;
    const rlimit files = {MOST_FILES, MOST_FILES};
    auto *reader = static_cast<experience *>(
        mmap(nullptr, sizeof(experience), PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    sockaddr_in where = at(PORT, INADDR_ANY);

    have_loopback();
    set("kern.maxfiles", MOST_FILES);
    CHECK(setrlimit(RLIMIT_NOFILE, &files) == 0);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(bind(listener, general(where), sizeof(where)) == 0 && listen(listener, 100) == 0);
    const pid_t server = in_child([=] { serve(listener); });
    close(listener);
    const pid_t who_reads = in_child([=] { ask_again_and_again(reader); });

    come("closed", "close", 15000, reader);
    come("kept", "stay", 2000, reader);
    come("talking", "talk", 1500, reader);

    command("leave");
    end_child(who_reads);
    end_child(server);
    wait_minutes(2);
    return failed_checks != 0;
}
