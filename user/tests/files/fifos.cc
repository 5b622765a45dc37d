/* Pipes with names: who waits for whom, what one side learns of the other, and the bytes. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// Six scenarios run one after another on a single named pipe that main creates. Each opens its
// ends afresh and closes them again, because the next one relies on finding the pipe empty and
// without readers or writers. Forked children play the other side where a call has to wait; they
// inherit the open descriptors but fill their own copy of the buffer. Failed checks are counted
// and decide the exit status.
static constexpr char name[] = "fifo";
static char buffer[30000];

// With a timeout of zero it tells the present state at once. POLLHUP can come back although nobody
// asked for it.
static int polled(int fd, int events)
{
    pollfd entry = {fd, short(events), 0};
    poll(&entry, 1, 0);
    return entry.revents;
}

static void without_waiting()
{
    CHECK(open(name, O_WRONLY | O_NONBLOCK) == -1 && errno == ENXIO);
    const int in = open(name, O_RDONLY | O_NONBLOCK);
    CHECK(in >= 0 && read(in, buffer, 10) == 0); /* nobody can write */
    const int out = open(name, O_WRONLY | O_NONBLOCK);
    CHECK(out >= 0 && read(in, buffer, 10) == -1 && errno == EAGAIN);
    CHECK(polled(in, POLLIN) == 0 && polled(out, POLLOUT) == POLLOUT);

    CHECK(write(out, "hello", 5) == 5 && polled(in, POLLIN) == POLLIN);
    CHECK(read(in, buffer, 3) == 3 && read(in, buffer + 3, 10) == 2);
    CHECK(memcmp(buffer, "hello", 5) == 0);

    // Each piece of 512 bytes goes in whole or not at all until the pipe is full. The reads below
    // count the same total down to zero.
    int written = 0;
    for (ssize_t count; (count = write(out, buffer, 512)) > 0;)
        written += count;
    CHECK(errno == EAGAIN && written >= 4096 && polled(out, POLLOUT) == 0);
    close(out);
    // The writer's number is the lowest free one again, so the new reader gets in + 1. The data
    // outlived the writer because `in` stayed open.
    CHECK(open(name, O_RDONLY | O_NONBLOCK) == in + 1); /* finds what is left */
    for (ssize_t count; (count = read(in + 1, buffer, sizeof(buffer))) > 0;)
        written -= count;
    CHECK(written == 0);
    close(in + 1);
    close(in);
}

static void broken()
{
    const int in = open(name, O_RDONLY | O_NONBLOCK), out = open(name, O_WRONLY);
    CHECK(out >= 0);
    close(in);
    // Otherwise the signal would end the process before write could return EPIPE.
    signal(SIGPIPE, SIG_IGN);
    CHECK(write(out, "x", 1) == -1 && errno == EPIPE);
    const int again = open(name, O_RDONLY | O_NONBLOCK);
    CHECK(write(out, "x", 1) == 1 && read(again, buffer, 10) == 1);
    close(out);
    CHECK(polled(again, POLLIN) & POLLHUP);
    CHECK(read(again, buffer, 10) == 0);
    close(again);
}

/* Every reader learns that nobody writes any more, and as often as it asks. */
static void ends()
{
    const int in = open(name, O_RDONLY | O_NONBLOCK), out = open(name, O_WRONLY);
    CHECK(fcntl(in, F_SETFL, 0) == 0);
    const auto read_twice = [=] {
        // The child's own copy of the writing end would keep its read waiting for ever.
        close(out);
        CHECK(read(in, buffer, 10) == 0 && read(in, buffer, 10) == 0);
    };
    const pid_t one = in_child(read_twice), other = in_child(read_twice);
    close(out);
    expect_success(one);
    expect_success(other);
    close(in);
}

/* Many small writes of several processes arrive whole, and large ones in order. */
static void streams()
{
    constexpr int writers = 4, records = 200, size = 100;
    const pid_t sender = in_child([] {
        const int out = open(name, O_WRONLY);
        for (int i = 0; i < 20; i++) {
            memset(buffer, 'a' + i, sizeof(buffer));
            CHECK(write(out, buffer, sizeof(buffer)) == ssize_t(sizeof(buffer)));
        }
    });
    int in = open(name, O_RDONLY);
    long position = 0;
    // 7777 does not divide 30000, so reads straddle the change of letter: position 29999 must
    // still be 'a' and 30000 is the first 'b'.
    for (ssize_t count; (count = read(in, buffer, 7777)) > 0;)
        for (ssize_t i = 0; i < count; i++, position++)
            if (buffer[i] != char('a' + position / long(sizeof(buffer))))
                failed_checks++;
    CHECK(position == 20 * long(sizeof(buffer)));
    close(in);
    expect_success(sender);

    pid_t pids[writers];
    for (int i = 0; i < writers; i++)
        pids[i] = in_child([i] {
            const int out = open(name, O_WRONLY);
            memset(buffer, 'a' + i, size);
            for (int round = 0; round < records; round++)
                CHECK(write(out, buffer, size) == size);
        });
    in = open(name, O_RDWR); /* stays open while writers come and go */
    int of_writer[writers] = {};
    // The reader holds a writing end too, so read would never report the end. The loop must
    // therefore count exactly 4 * 200 = 800 records.
    for (int record = 0; record < writers * records; record++) {
        for (ssize_t done = 0; done < size;)
            done += read(in, buffer + done, size - done);
        for (int i = 1; i < size; i++)
            CHECK(buffer[i] == buffer[0]);
        of_writer[buffer[0] - 'a']++;
    }
    for (int count : of_writer)
        CHECK(count == records);
    for (pid_t pid : pids)
        expect_success(pid);
    close(in);
}

/* Who gives up waiting leaves nothing behind. */
static void interrupted()
{
    // As SA_RESTART is not among the flags, a waiting open fails with EINTR once the handler
    // returns.
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    const pid_t parent = getpid();
    // A single signal could arrive before the parent waits, so they keep coming, about 10 ms
    // apart.
    const pid_t pid = in_child([parent] {
        for (;;) {
            kill(parent, SIGUSR1);
            poll(nullptr, 0, 10);
        }
    });
    CHECK(open(name, O_RDONLY) == -1 && errno == EINTR);
    CHECK(open(name, O_WRONLY) == -1 && errno == EINTR);
    /* It also waits while somebody is still there who has read the end. */
    const int in = open(name, O_RDONLY | O_NONBLOCK);
    close(open(name, O_WRONLY));
    CHECK(read(in, buffer, 10) == 0);
    CHECK(open(name, O_RDONLY) == -1 && errno == EINTR);
    close(in);
    kill(pid, SIGKILL);
    while (waitpid(pid, nullptr, 0) != pid) {
    }
    // An interrupted open that still counted as a reader would let this one succeed.
    CHECK(open(name, O_WRONLY | O_NONBLOCK) == -1 && errno == ENXIO);
}

/* A long line for which there is too little room waits for all of it: no other gets into it. */
static void lines_stay_whole()
{
    static constexpr int LINE = 3000, OTHER = 10;
    const int in = open(name, O_RDONLY | O_NONBLOCK), out = open(name, O_WRONLY | O_NONBLOCK);
    memset(buffer, 'x', 512);
    while (write(out, buffer, 512) == 512) {
    }
    CHECK(read(in, buffer, 1024) == 1024);
    const pid_t writer = in_child([] {
        const int patient = open(name, O_WRONLY);
        memset(buffer, 'a', LINE);
        CHECK(write(patient, buffer, LINE) == LINE);
    });
    // Gives the child time to get stuck in its write. It is then stopped, so that it cannot go on
    // while the pipe is emptied.
    sleep_a_moment(100);
    kill(writer, SIGSTOP);

    int length = 0;
    const auto collect = [&] {
        char piece[512];
        const ssize_t count = read(in, piece, sizeof(piece));
        for (int i = 0; i < count; i++)
            if (piece[i] != 'x')
                buffer[length++] = piece[i];
        return count > 0;
    };
    while (collect()) {
    }
    memset(buffer + length, 'b', OTHER);
    CHECK(write(out, buffer + length, OTHER) == OTHER);
    kill(writer, SIGCONT);
    fcntl(in, F_SETFL, 0);
    while (length < LINE + OTHER)
        collect();
    // Counts runs of equal letters: 3000 times 'a' and 10 times 'b' make 2 if neither is split,
    // but 3 if the short line got into the long one.
    int lines = 1;
    for (int i = 1; i < length; i++)
        lines += buffer[i] != buffer[i - 1];
    print("lines: ", lines);
    expect_success(writer);
    close(out);
    close(in);
}

int main()
{
    // One left by an earlier run would make mkfifo fail.
    unlink(name);
    CHECK(mkfifo(name, 0600) == 0);
    without_waiting();
    broken();
    ends();
    streams();
    interrupted();
    lines_stay_whole();
    struct stat st;
    CHECK(stat(name, &st) == 0 && S_ISFIFO(st.st_mode));
    CHECK(unlink(name) == 0);
    print("done");
    return failed_checks != 0;
}
