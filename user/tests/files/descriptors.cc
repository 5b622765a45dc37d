/*
 * Descriptors and pipes: random calls by processes that share pipes, and what one process sees of
 * another that waits for it.
 */
#include "children.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/eventfd.h>
#include <sys/select.h>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

/* Unlike arguments, the parts of a list are made in their order. */
static void show(const char *what, std::initializer_list<long long> results)
{
    output_line line;

    line.add(what);
    for (long long result : results) {
        line.add(" ");
        line.add(result);
    }
    line.add("\n");
}

/* Descriptors that random calls use. The first ones are the test's own. */
constexpr int FIRST = 3, LAST = 17;

static void close_all()
{
    // Goes beyond LAST, as the later tests do not keep to that range. Afterwards the lowest free
    // number is 3 again, which makes the numbers of new descriptors predictable.
    for (int fd = FIRST; fd < 32; fd++)
        close(fd);
}

/* What a call has answered, the same on every system. */
static int answer(int result)
{
    // The position gives the code: EBADF is -1, EAGAIN -2, EPIPE -3, EINVAL -4 and EMFILE -5. Any
    // other error becomes -99.
    static constexpr int errors[] = {EBADF, EAGAIN, EPIPE, EINVAL, EMFILE};

    if (result >= 0)
        return result;
    for (int i = 0; i < 5; i++)
        if (errno == errors[i])
            return -1 - i;
    return -99;
}

static bool is_output(int fd)
{
    // For a closed descriptor fcntl returns -1, and -1 & 3 is 3, so it counts as an input.
    return (fcntl(fd, F_GETFL) & 3) == O_WRONLY;
}

/* Bytes that may be in pipes. They hold some thousands everywhere. */
static int unread;
// With so few bytes under way no pipe gets full, and the answers do not depend on how much a
// system's pipes hold.
constexpr int FEW = 6000, LONGEST = 100;

static int write_some(int fd)
{
    char bytes[LONGEST];
    const int length = 1 + random_below(LONGEST);

    // Reading does not lower the count, so near the limit nothing more is written until
    // random_calls() starts again with new pipes.
    if (unread + length > FEW)
        return 0;
    for (int i = 0; i < length; i++)
        bytes[i] = random_below(256);
    const int written = write(fd, bytes, length);
    if (written > 0)
        unread += written;
    return answer(written);
}

/* The sum of the bytes, too. */
static int read_some(int fd)
{
    unsigned char bytes[LONGEST];
    const int length = read(fd, bytes, 1 + random_below(LONGEST));
    int sum = 0;

    // The weight makes the order count: bytes 1, 2 give 5, but 2, 1 give 4.
    for (int i = 0; i < length; i++)
        sum += bytes[i] * (i + 1);
    // The end of the pipe shows as 0 and an error as a negative code.
    return length > 0 ? sum % 10000 : answer(length);
}

/* Whether the other end is gone is told in different ways. */
static int poll_some()
{
    pollfd fds[4];
    int sum = 0;

    for (pollfd &entry : fds) {
        // Gives -1 to 15. Numbers below FIRST become -1, which poll passes over with no events.
        entry.fd = random_below(LAST) - 1;
        entry.events = is_output(entry.fd) ? POLLOUT : POLLIN;
        if (entry.fd < FIRST)
            entry.fd = -1;
    }
    const int count = poll(fds, 4, 0);
    for (const pollfd &entry : fds) {
        // Systems differ in which of the two they report, so both count as the same.
        const int hung = entry.revents & (POLLHUP | POLLERR) ? 3 : 0;
        // Each entry is a digit to the base 5: the digits 1, 0, 3, 4 make 144. Four digits stay
        // below 625, so the count times 1000 remains readable beside them.
        sum = sum * 5 + (hung                       ? hung
                         : entry.revents & POLLNVAL ? 4
                         : entry.revents & POLLOUT  ? 2
                         : entry.revents & POLLIN   ? 1
                                                    : 0);
    }
    return count * 1000 + sum;
}

static int select_some()
{
    fd_set input, output;
    timeval now = {};
    int sum = 0;

    FD_ZERO(&input);
    FD_ZERO(&output);
    for (int i = 0; i < 3; i++) {
        const int fd = FIRST + random_below(LAST - FIRST);
        if (is_output(fd))
            FD_SET(fd, &output);
        else
            FD_SET(fd, &input);
    }
    const int count = select(LAST, &input, &output, nullptr, &now);
    // A single closed descriptor among the three makes the whole call fail with EBADF.
    if (count < 0)
        return answer(count);
    // Inputs add their number and outputs 20 times theirs: input 5 and output 8 make 165, and with
    // the count 2165. Three different outputs reach at most 900.
    for (int fd = FIRST; fd < LAST; fd++)
        sum += (FD_ISSET(fd, &input) ? fd : 0) + (FD_ISSET(fd, &output) ? 20 * fd : 0);
    return count * 1000 + sum;
}

static int make_pipe()
{
    int fds[2];
    // Reads and writes at random must not wait, as nobody else might ever end the wait.
    const int result = pipe2(fds, O_NONBLOCK | (random_below(2) ? O_CLOEXEC : 0));

    // A pair that reaches LAST is given up at once, so that random calls find all open descriptors
    // within their range.
    if (result == 0 && (fds[0] >= LAST || fds[1] >= LAST)) {
        close(fds[0]);
        close(fds[1]);
        return 77;
    }
    // Descriptors 3 and 4 are shown as 304.
    return result == 0 ? fds[0] * 100 + fds[1] : answer(result);
}

static int duplicate(int fd)
{
    const int copy = random_below(2) ? dup(fd) : fcntl(fd, F_DUPFD, 5);

    // The number is still reported, though the copy is closed to stay within the range.
    if (copy >= LAST)
        close(copy);
    return answer(copy);
}

static int one_call()
{
    const int fd = FIRST + random_below(LAST - FIRST), other = FIRST + random_below(LAST - FIRST);
    struct stat status;

    switch (random_below(14)) {
    case 0:
        return make_pipe();
    case 1:
        return answer(close(fd));
    case 2:
        return duplicate(fd);
    case 3:
        return answer(dup2(fd, other));
    case 4:
        return answer(fcntl(fd, F_SETFD, random_below(2)));
    case 5:
        return answer(fcntl(fd, F_GETFD));
    case 6:
        // An open pipe gives 1, something else that is open 0, and a closed descriptor -2.
        return answer(fstat(fd, &status)) * 2 +
               (fcntl(fd, F_GETFD) >= 0 && S_ISFIFO(status.st_mode));
    case 7:
        return poll_some();
    case 8:
        return select_some();
    case 9:
    case 10:
    case 11:
        // Three of the 14 cases write and the two without a label read.
        return write_some(fd);
    }
    return read_some(fd);
}

constexpr int CALLS = 16;

static void some_calls(const char *who)
{
    output_line line;

    line.add(who);
    for (int i = 0; i < CALLS; i++) {
        line.add(" ");
        line.add(one_call());
    }
    line.add("\n");
}

/* Now and then a child goes on with the same descriptors, and the parent after it. */
static void random_calls()
{
    for (int round = 0; round < 60; round++) {
        // Every 12 rounds all starts afresh, with pipes at 3 to 6 if they are the only ones open.
        if (round % 12 == 0) {
            close_all();
            unread = 0;
            make_pipe();
            make_pipe();
        }
        if (random_below(3) != 0) {
            some_calls("parent:");
            continue;
        }
        const pid_t pid = started(fork());
        // The child has its own table of descriptors, so what it closes stays open in the parent,
        // but the bytes in the pipes are shared.
        if (pid == 0) {
            some_calls("child:");
            _exit(0);
        }
        // Parent and child never run their calls at the same time; otherwise the results would
        // depend on the scheduler.
        waitpid(pid, nullptr, 0);
        // The parent cannot see what the child has counted, so it adds an estimate of 16 * 100 / 4
        // = 400 bytes.
        unread += CALLS * LONGEST / 4;
        // One number is dropped, so that the parent does not go on with the very choices the child
        // has just made.
        random_below(2);
    }
    close_all();
}

/* What a child does until it ends by itself; its exit status. */
class child_process
{
public:
    // The body runs in the child alone, and its result becomes the exit status, of which only the
    // low 8 bits arrive.
    template <class Body>
    explicit child_process(Body body)
    {
        pid_ = started(fork());
        if (pid_ == 0)
            _exit(body());
    }
    // To be called once for each child, as the first call collects it and a second would find
    // none.
    int end()
    {
        int status = -1;
        CHECK(waitpid(pid_, &status, 0) == pid_);
        // Death by a signal gives more than 1000 and cannot be taken for an exit status, which is
        // at most 255.
        return WIFEXITED(status) ? WEXITSTATUS(status) : 1000 + WTERMSIG(status);
    }
    pid_t pid() const { return pid_; }

private:
    pid_t pid_;
};

/* However a process waits, the end of the other one wakes it. */
static void one_end_closes()
{
    static char bytes[100000];
    int fds[2];

    CHECK(pipe(fds) == 0);
    child_process reader([&] {
        char byte;
        // Each child has to close its own copy of the writing end, or the pipe would never come to
        // its end.
        close(fds[1]);
        return read(fds[0], &byte, 1) == 0 ? 1 : 0;
    });
    child_process poller([&] {
        close(fds[1]);
        // No events are asked for, as POLLHUP is reported anyway.
        pollfd entry = {fds[0], 0, 0};
        return poll(&entry, 1, -1) == 1 && (entry.revents & POLLHUP) ? 2 : 0;
    });
    child_process selector([&] {
        close(fds[1]);
        fd_set set;
        FD_ZERO(&set);
        FD_SET(fds[0], &set);
        return select(fds[0] + 1, &set, nullptr, nullptr, nullptr) == 1 && FD_ISSET(fds[0], &set)
                   ? 3
                   : 0;
    });
    // Gives all three time to be waiting already when the last writing end is closed.
    sleep_a_moment(50);
    close(fds[1]);
    show("a writer ends:", {reader.end(), poller.end(), selector.end()});
    close(fds[0]);

    CHECK(pipe(fds) == 0);
    child_process writer([&] {
        close(fds[0]);
        int result;
        // Nobody reads, so the pipe fills and the write waits until the parent closes the last
        // reading end. SIGPIPE is ignored since main(), hence the error.
        while ((result = write(fds[1], bytes, sizeof(bytes))) > 0)
            continue;
        return result == -1 && errno == EPIPE ? 4 : 0;
    });
    child_process killed([&] {
        close(fds[0]);
        // Undoes what the child has inherited from main(), so that here the signal ends it.
        signal(SIGPIPE, SIG_DFL);
        for (;;)
            write(fds[1], bytes, sizeof(bytes));
        return 0;
    });
    sleep_a_moment(50);
    close(fds[0]);
    show("a reader ends:", {writer.end(), killed.end() == 1000 + SIGPIPE});
    close(fds[1]);
}

/* Records of several writers are never mixed, and none is lost, however much fits. */
static void many_writers()
{
    // POSIX promises that writes of up to 512 bytes are not mixed with others, and SIZE stays
    // below that.
    constexpr int WRITERS = 4, RECORDS = 300, SIZE = 500;
    unsigned char record[SIZE];
    int fds[2], seen[WRITERS] = {}, mixed = 0;

    CHECK(pipe(fds) == 0);
    for (int writer = 0; writer < WRITERS; writer++) {
        if (started(fork()) != 0)
            continue;
        for (int i = 0; i < RECORDS; i++) {
            // The byte is cut to 8 bits but still names its writer, as 256 is a multiple of 4:
            // record 70 of writer 2 gives 282, cut to 26, and 26 % 4 is 2.
            memset(record, i * WRITERS + writer, SIZE);
            if (write(fds[1], record, SIZE) != SIZE)
                _exit(1);
        }
        _exit(0);
    }
    // As long as the parent held a writing end itself, its reads would never find the end.
    close(fds[1]);
    for (;;) {
        int length = 0, result = 1;
        // A read may return part of a record, so the pieces are collected until it is whole.
        while (length < SIZE && (result = read(fds[0], record + length, SIZE - length)) > 0)
            length += result;
        if (length == 0)
            break;
        const int writer = record[0] % WRITERS;
        // The count of records seen foretells the next first byte, so lost or reordered records
        // show up here as well.
        mixed += (unsigned char)(seen[writer]++ * WRITERS + writer) != record[0];
        for (int i = 1; i < SIZE; i++)
            mixed += record[i] != record[0];
    }
    close(fds[0]);
    for (int count : seen)
        CHECK(count == RECORDS);
    for (int writer = 0; writer < WRITERS; writer++) {
        int status;
        CHECK(wait(&status) > 0 && status == 0);
    }
    print("mixed: ", mixed);
}

/* A small write goes in whole or not at all, and nothing is done about a copy onto itself. */
static void all_or_nothing()
{
    char bytes[512];
    int fds[2], room = 0;

    CHECK(pipe2(fds, O_NONBLOCK | O_CLOEXEC) == 0);
    while (write(fds[1], bytes, sizeof(bytes)) == int(sizeof(bytes)))
        room++;
    // At least 32 * 512 = 16384 bytes have to fit.
    CHECK(errno == EAGAIN && room >= 32);
    CHECK(read(fds[0], bytes, 100) == 100);
    // There is room for 100 of the 200 bytes, yet none of them may be written.
    CHECK(write(fds[1], bytes, 200) == -1 && errno == EAGAIN);
    // A real copy would lose the close-on-exec flag, which is the 1 here.
    CHECK(dup2(fds[0], fds[0]) == fds[0] && fcntl(fds[0], F_GETFD) == 1);
    close_all();
}

/* Pieces of all sizes, and in between the reader only waits until there is something. */
static void a_long_stream()
{
    constexpr int LENGTH = 1000000;
    static unsigned char bytes[70000];
    int fds[2], got = 0, wrong = 0;

    CHECK(pipe(fds) == 0);
    child_process writer([&] {
        for (int done = 0; done < LENGTH;) {
            int size = 1 + random_below(random_below(4) ? 2000 : sizeof(bytes));
            if (size > LENGTH - done)
                size = LENGTH - done;
            // The value depends only on the place in the stream, so the reader can check it
            // whatever the pieces are: place 100 gives 700 >> 3 = 87.
            for (int i = 0; i < size; i++)
                bytes[i] = (done + i) * 7 >> 3;
            if (write(fds[1], bytes, size) != size)
                return 1;
            done += size;
        }
        return 0;
    });
    close(fds[1]);
    for (int result = 1; result > 0; got += result) {
        pollfd entry = {fds[0], POLLIN, 0};
        // The end of the stream wakes poll as well, so the last round gets 1 too and then reads 0
        // bytes.
        CHECK(poll(&entry, 1, 10000) == 1);
        result = read(fds[0], bytes, 1 + random_below(sizeof(bytes)));
        for (int i = 0; i < result; i++)
            wrong += bytes[i] != (unsigned char)((got + i) * 7 >> 3);
    }
    close(fds[0]);
    show("bytes of a stream, wrong ones, writer:", {got, wrong, writer.end()});
}

static volatile int signals;

static void limits_of_waiting()
{
    int fds[2];
    timespec before, after;
    struct sigaction action = {};

    CHECK(pipe(fds) == 0);
    // The second entry is to be ignored, but its 99 has to be replaced by 0.
    pollfd entries[3] = {{fds[0], POLLIN, 0}, {-1, POLLIN, 99}, {fds[1], 0, 0}};
    clock_gettime(CLOCK_MONOTONIC, &before);
    CHECK(poll(entries, 3, 120) == 0 && entries[1].revents == 0);
    clock_gettime(CLOCK_MONOTONIC, &after);
    const long long waited =
        (after.tv_sec - before.tv_sec) * 1000000000ll + after.tv_nsec - before.tv_nsec;
    // A wait may last longer on a busy machine but never end early, so there is only a lower
    // limit.
    CHECK(waited >= 120000000);

    fd_set set;
    FD_ZERO(&set);
    FD_SET(fds[0], &set);
    timeval wrong = {0, -1}, moment = {0, 30000};
    CHECK(select(fds[0] + 1, &set, nullptr, nullptr, &wrong) == -1 && errno == EINVAL);
    CHECK(select(-1, &set, nullptr, nullptr, &moment) == -1 && errno == EINVAL);
    FD_SET(29, &set); /* is not open, and not asked about */
    CHECK(select(fds[0] + 1, &set, nullptr, nullptr, &moment) == 0 && !FD_ISSET(fds[0], &set));

    /* A signal ends the wait, even with a handler after which other calls go on. */
    action.sa_handler = [](int) { signals = signals + 1; };
    action.sa_flags = SA_RESTART;
    sigaction(SIGUSR1, &action, nullptr);
    // Taken before the fork, since the child has to signal its parent and not itself.
    const pid_t me = getpid();
    child_process sender([&] {
        sleep_a_moment(50);
        kill(me, SIGUSR1);
        return 0;
    });
    CHECK(poll(entries, 1, -1) == -1 && errno == EINTR && signals == 1);
    sender.end();

    /* One that is blocked all the time but while the process waits cannot come too early. */
    sigset_t blocked, old;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGUSR1);
    sigprocmask(SIG_BLOCK, &blocked, &old);
    kill(me, SIGUSR1);
    // The second signal is pending but blocked, so the handler has run only once so far.
    CHECK(signals == 1);
    // The select that timed out has cleared this bit.
    FD_SET(fds[0], &set);
    // The old mask holds only during the wait: the pending signal comes in, ends the call and is
    // blocked again on return.
    CHECK(pselect(fds[0] + 1, &set, nullptr, nullptr, nullptr, &old) == -1 && errno == EINTR);
    CHECK(signals == 2);
    sigprocmask(SIG_SETMASK, &old, nullptr);
    close_all();
    print("signals while waiting: ", signals);
}

static int add(int fd, unsigned long long value)
{
    return answer(write(fd, &value, sizeof(value)));
}

static long long take(int fd)
{
    unsigned long long value = 0;
    const int result = read(fd, &value, sizeof(value));
    // A full read gives the value itself, and anything else the code of answer().
    return result == 8 ? value : answer(result);
}

static void event_counters()
{
    // The largest value the counter can hold. One more is refused as an argument, whatever the
    // counter stands at.
    constexpr unsigned long long MOST = 0xfffffffffffffffeull;
    char bytes[16] = {};
    const int plain = eventfd(5, EFD_NONBLOCK),
              semaphore = eventfd(3, EFD_SEMAPHORE | EFD_NONBLOCK);
    pollfd entry = {plain, POLLIN | POLLOUT, 0};
    auto events = [&] { return poll(&entry, 1, 0) * 10 + entry.revents; };

    // A read takes the whole counter: first 5, then nothing (-2), and after both additions 7 + 8 =
    // 15.
    show("counter:",
         {take(plain), take(plain), add(plain, 7), add(plain, 8), events(), take(plain), events()});
    // Once the counter is at its limit, adding 1 would have to wait and gives -2. Reads and writes
    // of less than 8 bytes are errors, while a larger buffer is fine.
    show("its limits:", {add(plain, MOST + 1), add(plain, MOST), add(plain, 1), events(),
                         answer(read(plain, bytes, 4)), answer(write(plain, bytes, 7)),
                         answer(read(plain, bytes, 16))});
    // Each read takes just 1, so 3 lasts for three reads and the fourth gives -2.
    show("semaphore:", {take(semaphore), take(semaphore), take(semaphore), take(semaphore)});
    close_all();

    // These two block, so parent and child take turns: each number has to be taken before the next
    // is added. The answers sum up to 2 * 1275 = 2550.
    const int there = eventfd(0, 0), back = eventfd(0, 0);
    child_process partner([&] {
        for (int i = 1; i <= 50; i++) {
            if (take(there) != i)
                return 1;
            add(back, 2 * i);
        }
        return 0;
    });
    long long sum = 0;
    for (int i = 1; i <= 50; i++) {
        add(there, i);
        sum += take(back);
    }
    show("there and back:", {sum, partner.end()});
    close_all();
}

static itimerspec in_milliseconds(int value, int interval)
{
    // The interval comes first in the structure. 2500 milliseconds become 2 seconds and 500000000
    // nanoseconds.
    return {{interval / 1000, interval % 1000 * 1000000}, {value / 1000, value % 1000 * 1000000}};
}

static int milliseconds(const timespec &time)
{
    return time.tv_sec * 1000 + time.tv_nsec / 1000000;
}

static void timer_descriptors()
{
    const int timer = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK);
    itimerspec value = in_milliseconds(60, 0), old = {};
    pollfd entry = {timer, POLLIN, 0};

    CHECK(timerfd_create(CLOCK_MONOTONIC, 1) == -1 && errno == EINVAL);
    // Descriptor 0 is open but no timer, unlike 77, which is not open.
    CHECK(timerfd_gettime(0, &old) == -1 && errno == EINVAL);
    CHECK(timerfd_gettime(77, &old) == -1 && errno == EBADF);
    CHECK(timerfd_settime(timer, 64, &value, nullptr) == -1 && errno == EINVAL);
    for (const itimerspec &wrong :
         {itimerspec{{0, 0}, {0, 1000000000}}, itimerspec{{0, -1}, {1, 0}},
          itimerspec{{-1, 0}, {1, 0}}, itimerspec{{0, 0}, {-1, 0}}})
        CHECK(timerfd_settime(timer, 0, &wrong, nullptr) == -1 && errno == EINVAL);

    CHECK(timerfd_settime(timer, 0, &value, nullptr) == 0);
    const long long early = take(timer);
    CHECK(poll(&entry, 1, 10000) == 1);
    // Too early gives -2, then one expiry is read, and reading it resets the count, so -2 comes
    // again.
    show("once:", {early, take(timer), take(timer)});

    /* What is left of it, also while it is set anew. */
    value = in_milliseconds(5000, 70);
    CHECK(timerfd_settime(timer, 0, &value, nullptr) == 0);
    CHECK(timerfd_gettime(timer, &old) == 0);
    CHECK(milliseconds(old.it_value) > 4900 && milliseconds(old.it_value) <= 5000);
    value = in_milliseconds(50, 50);
    // Setting the timer anew returns what was left of the old time, together with the old
    // interval.
    CHECK(timerfd_settime(timer, 0, &value, &old) == 0);
    CHECK(milliseconds(old.it_value) > 4900 && milliseconds(old.it_interval) == 70);
    timespec before = {}, after = {};
    clock_gettime(CLOCK_MONOTONIC, &before);
    sleep_a_moment(275);
    const long long often = take(timer);
    clock_gettime(CLOCK_MONOTONIC, &after);
    // In 275 milliseconds a period of 50 ends five times. One less is accepted, and the upper
    // limit follows the time really passed, as the sleep may take longer.
    CHECK(often >= 4 && often <= (milliseconds(after) - milliseconds(before)) / 50 + 1);

    /* Periods that are shorter than a tick are counted, too. */
    value = in_milliseconds(1, 1);
    clock_gettime(CLOCK_MONOTONIC, &before);
    CHECK(timerfd_settime(timer, 0, &value, nullptr) == 0);
    sleep_a_moment(200);
    const long long many = take(timer);
    clock_gettime(CLOCK_MONOTONIC, &after);
    CHECK(many >= 180 && many <= milliseconds(after) - milliseconds(before) + 1);

    /* A time on the clock that is past, and a process that waits in a read. */
    const int other = timerfd_create(CLOCK_REALTIME, 0);
    value = in_milliseconds(1000, 0);
    // One second after the start of 1970 is long past, so the timer expires at once.
    CHECK(timerfd_settime(other, TFD_TIMER_ABSTIME, &value, nullptr) == 0);
    const long long past = take(other);
    value = in_milliseconds(50, 0);
    CHECK(timerfd_settime(other, 0, &value, nullptr) == 0);
    // The descriptor blocks, so the child waits in its read, and its exit status is the count, 1.
    child_process reader([&] { return take(other); });
    show("past, in a child:", {past, reader.end()});

    // A time of zero stops the timer: nothing is left to read, and poll runs into its timeout.
    value = {};
    CHECK(timerfd_settime(timer, 0, &value, nullptr) == 0);
    show("never:", {take(timer), poll(&entry, 1, 120)});
    close_all();
}

int main()
{
    // Descriptors inherited from whoever started the test would shift all the numbers it prints.
    close_all();
    // Writing to a pipe without readers must give EPIPE, which answer() can show, instead of
    // ending the test.
    signal(SIGPIPE, SIG_IGN);
    random_calls();
    one_end_closes();
    many_writers();
    all_or_nothing();
    a_long_stream();
    limits_of_waiting();
    event_counters();
    timer_descriptors();
    return failed_checks != 0;
}
