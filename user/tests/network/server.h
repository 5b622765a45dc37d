/*
 * A server for very many customers at once. Each says in a line what he wants: a number of bytes,
 * after which the server closes the connection, or one of the words below.
 */
#pragma once

#include "children.h"
#include "connection.h"
#include "settings.h"
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/event.h>
#include <sys/resource.h>

static constexpr int PORT = 8080, MOST_FILES = 4000, ORDINARY_ANSWER = 30000;

struct order {
    int bytes;
    bool stays; /* he may come again */
};

static inline order order_of(const char *text)
{
    static constexpr struct {
        const char *word;
        order what;
    } words[] = {
        {"close", {ORDINARY_ANSWER, false}},
        {"read", {ORDINARY_ANSWER, false}},
        {"stay", {ORDINARY_ANSWER, true}},
        {"talk", {100, true}},
    };
    for (const auto &one : words)
        if (strncmp(text, one.word, strlen(one.word)) == 0)
            return one.what;
    return {int(strtoul(text, nullptr, 10)), false};
}

/* By descriptor: what is still to be sent, from which place of the answer on. */
static struct customer {
    order left;
    int sent;
} customers[MOST_FILES];

static inline void watch(int queue, int fd, int filter, int flags)
{
    const struct kevent change = {unsigned(fd), std::uint32_t(filter), std::uint32_t(flags)};
    CHECK(kevent(queue, &change, 1, nullptr, 0, nullptr) == 0);
}

/* The byte at each place tells the place. */
static inline const char *answer_from(int place)
{
    constexpr int PERIOD = 251;
    static char answer[ORDINARY_ANSWER + PERIOD];

    if (answer[1] == 0)
        for (int i = 0; i < int(sizeof(answer)); i++)
            answer[i] = char(i % PERIOD);
    return answer + place % PERIOD;
}

static inline void go_on(int queue, int fd)
{
    customer &one = customers[fd];

    while (one.left.bytes > 0) {
        const int piece = one.left.bytes < ORDINARY_ANSWER ? one.left.bytes : ORDINARY_ANSWER;
        const int sent = write(fd, answer_from(one.sent), piece);
        if (sent < 0 && errno == EAGAIN)
            return watch(queue, fd, EVFILT_WRITE, EV_ADD | EV_ONESHOT);
        if (sent < 0) {
            close(fd);
            return;
        }
        one.left.bytes -= sent;
        one.sent += sent;
    }
    if (!one.left.stays)
        close(fd);
}

static inline void take_order(int queue, int fd)
{
    char text[20] = {};

    if (read(fd, text, sizeof(text) - 1) <= 0) {
        close(fd);
        return;
    }
    customers[fd] = {order_of(text), 0};
    go_on(queue, fd);
}

[[noreturn]] static inline void serve(int listener)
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

/* The sockets belong to that user. */
static inline pid_t start_server(uid_t uid)
{
    const rlimit files = {MOST_FILES, MOST_FILES};
    const sockaddr_in where = at(PORT, INADDR_ANY);

    set("kern.maxfiles", 2 * MOST_FILES); /* one program cannot have them all */
    CHECK(setrlimit(RLIMIT_NOFILE, &files) == 0);
    CHECK(seteuid(uid) == 0);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(seteuid(0) == 0);
    CHECK(bind(listener, general(where), sizeof(where)) == 0 && listen(listener, 100) == 0);
    const pid_t server = in_child([=] { serve(listener); });
    close(listener);
    return server;
}
