/* Event queues: what they tell of descriptors, timers, processes, signals and themselves. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <sys/event.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

// Checks kqueue() and kevent() by registering notes, making something happen and comparing what
// comes back. The cases run one after another from main() and go mainly through change(), which
// applies one change, next_event(), which takes one event, and count_events(), which takes
// whatever is there. These ask with a zero timeout unless told otherwise, so a missing event shows
// at once instead of hanging the test. Cases that use up a kernel limit do so in child processes,
// whose end gives the notes back. The exit status comes from failed_checks.
static constexpr timespec NOW = {};
static constexpr timespec LONG = {20, 0};

/* One change. 0, or the error number. */
static int change(int queue, const struct kevent &kev)
{
    // With no room for events, a refused change makes kevent() itself fail and set errno. With
    // room it would come back as an EV_ERROR event instead.
    return kevent(queue, &kev, 1, nullptr, 0, &NOW) == -1 ? errno : 0;
}

/* The next event; without one its filter is a number that no filter has. */
static struct kevent next_event(int queue, const timespec &limit = NOW)
{
    // The result of kevent() is dropped, so a timeout shows only in the filter set here. A zeroed
    // event would not do, since 0 may be a filter's number.
    struct kevent event = {};
    event.filter = 999;
    kevent(queue, nullptr, 0, &event, 1, &limit);
    return event;
}

// Counting takes the events: with EV_CLEAR, EV_ONESHOT or EV_DISPATCH a second call finds nothing,
// while a plain note is counted again as long as its condition holds. Many checks call it twice in
// a row to tell these apart.
static int count_events(int queue)
{
    static struct kevent events[3000];
    return kevent(queue, nullptr, 0, events, 3000, &NOW);
}

// Applies each row of a table twice, first without and then with room for an answer. The order of
// the last rows matters: the EVFILT_USER note is added, deleted, and then missing.
static void changes_and_their_errors()
{
    int fds[2];
    struct kevent answer = {};
    const int queue = kqueue();

    CHECK(pipe(fds) == 0);
    static const struct {
        struct kevent kev;
        int error;
    } cases[] = {
        {{77, EVFILT_READ, EV_ADD}, EBADF},
        {{~0u, EVFILT_READ, EV_ADD}, EBADF},
        {{unsigned(fds[0]), EVFILT_READ, EV_DELETE}, ENOENT},
        {{unsigned(fds[0]), EVFILT_READ, EV_ENABLE}, ENOENT},
        {{unsigned(fds[0]), EVFILT_VNODE, EV_ADD}, EINVAL},
        {{unsigned(fds[0]), EVFILT_AIO, EV_ADD}, EINVAL},
        {{unsigned(fds[0]), 77, EV_ADD}, EINVAL},
        {{1, EVFILT_TIMER, EV_ADD, 0, 0}, EINVAL},
        {{1, EVFILT_TIMER, EV_ADD, 0, -5}, EINVAL},
        {{1, EVFILT_TIMER, EV_ADD, 4, 1}, EINVAL},
        {{1, EVFILT_TIMER, EV_ADD, NOTE_SECONDS, 1ll << 40}, EINVAL},
        {{99999, EVFILT_PROC, EV_ADD, NOTE_EXIT}, ESRCH},
        {{unsigned(queue), EVFILT_READ, EV_ADD}, EINVAL},
        {{1, EVFILT_USER, EV_ADD}, 0},
        {{1, EVFILT_USER, EV_DELETE}, 0},
        {{1, EVFILT_USER, EV_DELETE}, ENOENT},
    };
    for (const auto &c : cases) {
        const int error = change(queue, c.kev);
        if (error != c.error)
            print("filter ", c.kev.filter, ": error ", error, " instead of ", c.error);
        failed_checks += error != c.error;
        /* With room for it, an error is an event. */
        const int count = kevent(queue, &c.kev, 1, &answer, 1, &NOW);
        // Only EBADF rows are compared here, because a second application may end differently: the
        // EVFILT_USER deletion works in change() and finds nothing the next time.
        if (c.error == EBADF)
            CHECK(count == 1 && answer.flags == EV_ERROR && answer.data == EBADF);
    }
    CHECK(change(fds[0], cases[0].kev) == EBADF);

    /* Twenty changes, and an answer to each. */
    static struct kevent many[20];
    for (unsigned i = 0; i < 20; i++)
        many[i] = {i, EVFILT_USER, EV_ADD | EV_RECEIPT};
    // One array holds both the changes and the answers, so this also needs every change to be read
    // before an answer is written over it. EV_RECEIPT makes even a successful change answer with
    // EV_ERROR and data 0.
    CHECK(kevent(queue, many, 20, many, 20, &NOW) == 20);
    for (unsigned i = 0; i < 20; i++)
        CHECK(many[i].ident == i && many[i].flags == EV_ERROR && many[i].data == 0);

    timespec wrong = {0, -1};
    CHECK(kevent(queue, nullptr, 0, many, 1, &wrong) == -1 && errno == EINVAL);
    // Address 16 lies in the first page, where nothing is mapped, so the change cannot be read.
    CHECK(kevent(queue, reinterpret_cast<struct kevent *>(16), 1, many, 1, &NOW) == -1 &&
          errno == EFAULT);

    char name[20] = "EVFILT_TIMER";
    kfilter_mapping mapping = {unsigned(reinterpret_cast<unsigned long>(name)), sizeof(name)};
    // The buffer serves both directions: KFILTER_BYNAME reads the name from it and sets the
    // filter, KFILTER_BYFILTER takes the filter and writes the name into it.
    CHECK(ioctl(queue, KFILTER_BYNAME, &mapping) == 0 && mapping.filter == EVFILT_TIMER);
    mapping.filter = EVFILT_USER;
    CHECK(ioctl(queue, KFILTER_BYFILTER, &mapping) == 0);
    // "EVFILT_" has 7 characters, so index 7 turns from the T of TIMER into the U of USER. The new
    // name is 11 long, and its NUL must replace the old R at index 11.
    CHECK(name[7] == 'U' && name[11] == '\0');
    mapping.filter = 500;
    CHECK(ioctl(queue, KFILTER_BYFILTER, &mapping) == -1 && errno == ENOENT);
    close(queue);
    close(fds[0]);
    close(fds[1]);
}

// Takes one pipe through the plain, EV_CLEAR, EV_ONESHOT and EV_DISPATCH ways of reporting.
// Nothing is ever read from it, so the bytes add up from part to part: 2, then 3, then 4.
static void ways_to_be_told()
{
    int fds[2];
    char byte = 0;
    const int queue = kqueue();

    CHECK(pipe(fds) == 0);
    const unsigned input = fds[0];

    /* As long as it holds, and once in each call. */
    CHECK(change(queue, {input, EVFILT_READ, EV_ADD}) == 0);
    CHECK(count_events(queue) == 0);
    write(fds[1], &byte, 1);
    write(fds[1], &byte, 1);
    CHECK(count_events(queue) == 1 && count_events(queue) == 1);
    CHECK(next_event(queue).data == 2);
    // A queue can be polled like any descriptor, and is readable only while it has an event to
    // give. Disabling the note must therefore silence poll() too.
    pollfd readable = {queue, POLLIN};
    CHECK(poll(&readable, 1, 0) == 1);
    CHECK(change(queue, {input, EVFILT_READ, EV_DISABLE}) == 0);
    CHECK(poll(&readable, 1, 0) == 0 && count_events(queue) == 0);
    CHECK(change(queue, {input, EVFILT_READ, EV_ENABLE}) == 0 && count_events(queue) == 1);
    CHECK(change(queue, {input, EVFILT_READ, EV_DELETE}) == 0 && count_events(queue) == 0);

    /* Each time that something happens. */
    CHECK(change(queue, {input, EVFILT_READ, EV_ADD | EV_CLEAR}) == 0);
    // The two bytes from before count as the first happening, so the new note reports at once and
    // then falls silent.
    CHECK(count_events(queue) == 1 && count_events(queue) == 0);
    write(fds[1], &byte, 1);
    // The data is all that can be read, 2 + 1 = 3 bytes, and not just what came since the last
    // event.
    CHECK(next_event(queue).data == 3 && count_events(queue) == 0);
    CHECK(change(queue, {input, EVFILT_READ, EV_DELETE}) == 0);

    /* Once. */
    CHECK(change(queue, {input, EVFILT_READ, EV_ADD | EV_ONESHOT}) == 0);
    CHECK(count_events(queue) == 1 && count_events(queue) == 0);
    // Delivery has removed the one-shot note, so there is nothing left to delete.
    CHECK(change(queue, {input, EVFILT_READ, EV_DELETE}) == ENOENT);

    /* Once, until it is wanted again. */
    CHECK(change(queue, {input, EVFILT_READ, EV_ADD | EV_DISPATCH}) == 0);
    CHECK(count_events(queue) == 1 && count_events(queue) == 0);
    write(fds[1], &byte, 1);
    // The fourth byte goes unreported because EV_DISPATCH has disabled the note, not removed it.
    // Enabling it looks at the pipe again and finds the bytes still there.
    CHECK(count_events(queue) == 0);
    CHECK(change(queue, {input, EVFILT_READ, EV_ENABLE}) == 0 && count_events(queue) == 1);

    /* The other end closes; then the descriptor itself, with its notes on two queues. */
    const int second = kqueue();
    CHECK(change(second, {input, EVFILT_READ, EV_ADD}) == 0);
    CHECK(change(second, {unsigned(fds[1]), EVFILT_WRITE, EV_ADD}) == 0);
    CHECK(next_event(second).filter == EVFILT_WRITE || next_event(second).filter == EVFILT_WRITE);
    close(fds[1]);
    // Closing the write end also removed the note that was set on it, so the event left here is
    // the reader's.
    CHECK(next_event(second).flags & EV_EOF);
    close(fds[0]);
    CHECK(count_events(second) == 0 && count_events(queue) == 0);
    // EBADF and not ENOENT: the number no longer belongs to an open descriptor, which matters
    // before any note is looked for.
    CHECK(change(second, {input, EVFILT_READ, EV_DELETE}) == EBADF);

    /* A writer hears that nobody reads any more, though there is no room. */
    CHECK(pipe(fds) == 0);
    CHECK(fcntl(fds[1], F_SETFL, O_NONBLOCK) == 0);
    // Fills the pipe in pieces of 16 bytes until one does not fit. Without O_NONBLOCK the last
    // write would wait forever, since nobody reads.
    while (write(fds[1], "0123456789abcdef", 16) == 16)
        continue;
    CHECK(change(queue, {unsigned(fds[1]), EVFILT_WRITE, EV_ADD}) == 0 && count_events(queue) == 0);
    close(fds[0]);
    CHECK(next_event(queue).flags & EV_EOF);
    // The note that was there before the reader left gets EV_EOF, but a new one on the same write
    // end is refused, although the descriptor is still open.
    CHECK(change(second, {unsigned(fds[1]), EVFILT_WRITE, EV_ADD}) == EBADF);
    close(fds[1]);
    close(second);
    close(queue);
}

/* Another thing than at first. */
static void changed_wishes()
{
    // Adding a note again with the same descriptor and filter replaces what it asks for. So the
    // first write, with only NOTE_DELETE wanted, must stay silent, and the second must be told.
    const int queue = kqueue();
    const int fd = open("/tmp/changed", O_CREAT | O_RDWR, 0644);
    const unsigned file = fd;

    CHECK(change(queue, {file, EVFILT_VNODE, EV_ADD | EV_CLEAR, NOTE_DELETE}) == 0);
    CHECK(write(fd, "a", 1) == 1 && count_events(queue) == 0);
    CHECK(change(queue, {file, EVFILT_VNODE, EV_ADD | EV_CLEAR, NOTE_WRITE}) == 0);
    CHECK(write(fd, "b", 1) == 1 && next_event(queue).fflags == NOTE_WRITE);
    /* A log was cut, and its writer goes on at the new end. */
    CHECK(fcntl(fd, F_SETFL, O_APPEND) == 0 && ftruncate(fd, 0) == 0);
    CHECK(write(fd, "c", 1) == 1 && next_event(queue).fflags == NOTE_WRITE);
    // NOTE_DELETE was replaced by NOTE_WRITE above, so the removal of the name goes unreported.
    CHECK(unlink("/tmp/changed") == 0 && count_events(queue) == 0);
    close(fd);
    close(queue);
}

/* Who has lost a terminal hears of that, and not of what its next user does. */
static void lost_terminal()
{
    int lost = -1, master = -1, slave = -1;
    const int queue = kqueue();

    CHECK(openpty(&master, &lost, nullptr, nullptr, nullptr) == 0);
    for (const std::uint32_t filter : {EVFILT_READ, EVFILT_WRITE})
        CHECK(change(queue, {unsigned(lost), filter, EV_ADD | EV_CLEAR}) == 0);
    // A fresh terminal has room for output and no input, so only the EVFILT_WRITE note reports.
    CHECK(next_event(queue).filter == EVFILT_WRITE && count_events(queue) == 0);
    close(master);
    for (int i = 0; i < 2; i++)
        CHECK(next_event(queue).flags & EV_EOF); /* its line has gone */
    CHECK(count_events(queue) == 0);
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    // When a new pair is opened, both notes on the lost end report once more, still with EV_EOF
    // and with no data of the new user.
    for (int i = 0; i < 2; i++) {
        const struct kevent event = next_event(queue);
        CHECK(event.ident == unsigned(lost) && event.flags & EV_EOF && event.data == 0);
    }
    // Text passes through the new pair in both directions, and neither old note may react to it.
    CHECK(write(master, "secret\n", 7) == 7 && write(slave, "text\n", 5) == 5);
    CHECK(count_events(queue) == 0);
    for (const int fd : {queue, lost, master, slave})
        close(fd);
}

// The data of a timer event is the number of periods that have passed since the last one was
// taken. Most bounds below leave some room, since a sleep can last longer than asked.
static void timers()
{
    const int queue = kqueue();
    timespec before, after;

    clock_gettime(CLOCK_MONOTONIC, &before);
    // Without a unit in fflags the period is in milliseconds, so this one is 50 ms long.
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ADD, 0, 50}) == 0);
    CHECK(next_event(queue, LONG).data == 1);
    clock_gettime(CLOCK_MONOTONIC, &after);
    const long long waited =
        (after.tv_sec - before.tv_sec) * 1000000000ll + after.tv_nsec - before.tv_nsec;
    CHECK(waited >= 50000000 && waited < 90000000);
    sleep_a_moment(300);
    const long long often = next_event(queue).data;
    // 300 ms hold 6 periods of 50 ms; 4 are enough here. Taking the event sets the count back to
    // nothing.
    CHECK(often >= 4 && often <= 6 && count_events(queue) == 0);

    /* Each tick, if that is asked for. */
    CHECK(change(queue, {2, EVFILT_TIMER, EV_ADD, 0, 10}) == 0);
    sleep_a_moment(300);
    // Timer 1 has gone on during the sleep and must be disabled first, or its event could be taken
    // for that of timer 2. 300 ms in steps of 10 give 30 periods, of which 29 are enough.
    CHECK(change(queue, {1, EVFILT_TIMER, EV_DISABLE}) == 0 && next_event(queue).data >= 29);
    CHECK(change(queue, {2, EVFILT_TIMER, EV_DELETE}) == 0);

    /* What is no whole number of ticks is kept on average. */
    for (const int period : {25, 1}) {
        clock_gettime(CLOCK_MONOTONIC, &before);
        CHECK(change(queue, {2, EVFILT_TIMER, EV_ADD, 0, period}) == 0);
        sleep_a_moment(1000);
        const int count = next_event(queue).data;
        clock_gettime(CLOCK_MONOTONIC, &after);
        const int most =
            (after.tv_sec - before.tv_sec) * 1000 + (after.tv_nsec - before.tv_nsec) / 1000000;
        // The time is measured from before the timer was added until after its event was taken, so
        // it is a true upper bound. With a period of 25, at least 970 / 25 = 38 must have passed,
        // and 1000 ms allow 40.
        CHECK(count >= 970 / period && count <= most / period);
        CHECK(change(queue, {2, EVFILT_TIMER, EV_DELETE}) == 0);
    }
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ENABLE}) == 0);

    /* Another period, and what was due is forgotten; a wrong one changes nothing. */
    sleep_a_moment(100);
    // About two periods of 50 ms are due after the sleep. Setting a period of 5 s drops them, so
    // nothing may be reported here.
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ADD, NOTE_SECONDS, 5}) == 0 &&
          count_events(queue) == 0);
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ADD, NOTE_USECONDS, 30000}) == 0);
    // Refused, so the 30000 microseconds set before stay in force, and the next event arrives
    // after 30 ms.
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ADD, 0, 0}) == EINVAL);
    CHECK(next_event(queue, LONG).data == 1);
    CHECK(change(queue, {1, EVFILT_TIMER, EV_DELETE}) == 0);

    /* A time of day needs more than 32 bits, and comes once. */
    clock_gettime(CLOCK_REALTIME, &before);
    // Milliseconds since 1970, 100 ms from now. A time of 1700000000 s gives 1700000000000, far
    // above the 4294967295 that fit into 32 bits.
    const std::int64_t then = before.tv_sec * 1000 + before.tv_nsec / 1000000 + 100;
    CHECK(change(queue, {2, EVFILT_TIMER, EV_ADD, NOTE_ABSTIME, then}) == 0);
    CHECK(count_events(queue) == 0 && next_event(queue, LONG).ident == 2);
    clock_gettime(CLOCK_REALTIME, &after);
    CHECK(after.tv_sec * 1000 + after.tv_nsec / 1000000 >= then);
    // Long enough for timer 2 to be due again if it repeated. Its event could then come before
    // that of timer 3, which is expected below.
    sleep_a_moment(250);
    // One second after the beginning of 1970 is long past, so this timer is due immediately.
    CHECK(change(queue, {3, EVFILT_TIMER, EV_ADD | EV_ONESHOT, NOTE_ABSTIME, 1000}) == 0);
    CHECK(next_event(queue).ident == 3);
    close(queue);
}

static void own_events()
{
    const int queue = kqueue();
    // Negative and wider than 32 bits, so a lost upper half or sign would show.
    constexpr std::int64_t LARGE = -0x123456789abcll;

    CHECK(change(queue, {7, EVFILT_USER, EV_ADD | EV_CLEAR, NOTE_FFCOPY | 3}) == 0);
    CHECK(count_events(queue) == 0);
    CHECK(change(queue, {7, EVFILT_USER, 0, NOTE_FFOR | 5, 0}) == 0);
    CHECK(change(queue, {7, EVFILT_USER, 0, NOTE_TRIGGER | NOTE_FFAND | 6, LARGE, 42}) == 0);
    // The flags were gathered in three steps: 3 at first, 3 | 5 = 7, then 7 & 6 = 6. Had the first
    // 3 been lost, 5 & 6 would give 4.
    const struct kevent event = next_event(queue);
    CHECK(event.ident == 7 && event.fflags == 6 && event.data == LARGE && event.udata == 42);
    CHECK(count_events(queue) == 0);
    CHECK(change(queue, {7, EVFILT_USER, EV_ADD | EV_CLEAR, NOTE_TRIGGER}) == 0);
    CHECK(count_events(queue) == 1 && count_events(queue) == 0);
    close(queue);
}

/* Whoever asks gets the same answer: from poll(), select() and an event queue. */
static void compare_answers(int fd, const char *when)
{
    // One descriptor, one set and one note are asked in each direction, so each of the three
    // answers is 0 or 1 and they can be compared directly. A fresh queue keeps earlier notes out
    // of it.
    for (const bool writing : {false, true}) {
        const int queue = kqueue();
        pollfd entry = {fd, short(writing ? POLLOUT : POLLIN), 0};
        fd_set set;
        timeval none = {};
        FD_ZERO(&set);
        FD_SET(fd, &set);
        CHECK(change(queue, {unsigned(fd), writing ? EVFILT_WRITE : EVFILT_READ, EV_ADD}) == 0);
        const int polled = poll(&entry, 1, 0),
                  selected = select(fd + 1, writing ? nullptr : &set, writing ? &set : nullptr,
                                    nullptr, &none),
                  told = count_events(queue);
        if (polled != selected || polled != told)
            print(when, writing ? ", writing: " : ", reading: ", polled, " ", selected, " ", told);
        CHECK(polled == selected && polled == told);
        close(queue);
    }
}

static void both_ends_of_a_fifo()
{
    static constexpr char name[] = "/tmp/watched";
    static char bytes[512];
    CHECK(mkfifo(name, 0600) == 0);
    // The reader comes first: with O_NONBLOCK it opens without a writer, whereas a writer would be
    // refused while nobody reads.
    const int in = open(name, O_RDONLY | O_NONBLOCK);
    compare_answers(in, "no writer yet");
    for (const bool full : {false, true}) {
        const int out = open(name, O_WRONLY | O_NONBLOCK);
        // The write stands before the test of full, so even the first round puts one block of 512
        // bytes into the FIFO. The second round goes on until no more fits.
        while (write(out, bytes, sizeof(bytes)) > 0 && full)
            continue;
        compare_answers(in, "a writer");
        compare_answers(out, "a writer");
        close(out);
        compare_answers(in, "the writer has gone");
        // Empties the FIFO. With no writer left, read() ends with 0 and the end of the file has
        // been told once.
        while (read(in, bytes, sizeof(bytes)) > 0)
            continue;
        compare_answers(in, "the end was told");
        pollfd entry = {in, POLLIN, 0};
        CHECK(poll(&entry, 1, 0) == 1 && entry.revents & POLLHUP); /* until the next writer */
    }
    const int out = open(name, O_WRONLY | O_NONBLOCK);
    close(in);
    compare_answers(out, "the reader has gone");
    close(out);

    int count = 0;
    // Opened for both directions, the FIFO has a reader and a writer at once, so neither the open
    // nor the write has to wait.
    const int both = open(name, O_RDWR);
    CHECK(write(both, bytes, 5) == 5 && ioctl(both, FIONREAD, &count) == 0 && count == 5);
    close(both);
    CHECK(unlink(name) == 0);
}

/* One user can have many timers, but not the last ones. */
static void take_all_timers()
{
    const staying_children<1> taker([] {
        CHECK(setuid(7) == 0);
        const int own = kqueue();
        unsigned count = 0;
        int error;
        // Each number names a timer of its own, and 1000 seconds keep them from going off during
        // the test. The loop ends with the first refusal.
        while (!(error = change(own, {count, EVFILT_TIMER, EV_ADD, NOTE_SECONDS, 1000})))
            count++;
        CHECK(count > 1000 && error == ENOMEM);
    });
    const int queue = kqueue();
    CHECK(change(queue, {1, EVFILT_TIMER, EV_ADD, NOTE_SECONDS, 1000}) == 0);
    close(queue);
}

/* So it is with the notes about one thing, whatever it is, and others can have as many. */
static void take_all_notes_about_one_thing()
{
    static constexpr struct {
        std::uint32_t filter;
        const char *path;
    } things[] = {
        {EVFILT_VNODE, "/tmp"}, {EVFILT_READ, "/dev/console"}, {EVFILT_FS}, {EVFILT_SIGNAL}};
    for (const auto &thing : things) {
        // Puts 50 notes about one thing into each new queue until the kernel refuses. The limit
        // must lie above 50 notes, as one queue has to work, and below 20 * 50 = 1000.
        const auto take_all = [&] {
            constexpr int COPIES = 50, TOO_MANY = 20;
            struct kevent notes[COPIES];
            unsigned ident = 0;
            int queues = 0;
            for (struct kevent &note : notes) {
                // Things without a path are named by a number, here 1 to 50; the others need a
                // descriptor of their own for each note, all open on the same path.
                ident = thing.path ? open(thing.path, O_RDONLY | O_NOCTTY) : ident + 1;
                note = {ident, thing.filter, EV_ADD, NOTE_WRITE};
            }
            // The queues are left open, since closing one would give its notes back. They go when
            // the process ends.
            while (queues < TOO_MANY && kevent(kqueue(), notes, COPIES, nullptr, 0, nullptr) == 0)
                queues++;
            CHECK(queues > 0 && queues < TOO_MANY && errno == ENOMEM);
        };
        const staying_children<1> taker([&] {
            CHECK(setuid(7) == 0);
            take_all();
        });
        // The same bounds must be reached by a second process under another user while the first
        // one still holds its share.
        expect_success(in_child(take_all));
    }
}

/* Some processes may have many about signals. Others have fewer then, but enough. */
static void take_all_notes_about_signals()
{
    const auto take_all = [] {
        std::uint32_t count = 0;
        for (int queue = -1;; count++) {
            // A queue holds one note for each signal, so after signals 1 to 50 a new queue is
            // needed; adding one again would only change it.
            if (count % 50 == 0)
                queue = kqueue();
            if (change(queue, {1 + count % 50, EVFILT_SIGNAL, EV_ADD}))
                return count;
        }
    };
    // Two processes get 500 notes each, which is ten queues of 50. While they hold them, a later
    // one still gets 100, and after its end the next gets 100 again.
    const staying_children<2> takers([&] { CHECK(take_all() == 500); });
    for (int again = 0; again < 2; again++)
        expect_success(in_child([&] { CHECK(take_all() == 100); }));
}

/* Many queues may watch one timer, but not many timers. */
static void take_all_notes_about_timers()
{
    constexpr int TIMERS = 100, LOOPS = 60;
    // Static, so that watch() can use it without capturing anything.
    static struct kevent notes[TIMERS];
    const auto watch = [](int timers) {
        int queues = 0;
        while (queues < LOOPS && kevent(kqueue(), notes, timers, nullptr, 0, nullptr) == 0)
            queues++;
        return queues;
    };
    // The timers are made before the forks, so all children below watch the same ones through
    // inherited descriptors.
    for (struct kevent &note : notes)
        note = {unsigned(timerfd_create(CLOCK_MONOTONIC, 0)), EVFILT_READ, EV_ADD};
    expect_success(in_child([&] { CHECK(watch(1) == LOOPS); }));
    expect_success(in_child([&] {
        const int queues = watch(TIMERS);
        CHECK(queues > 16 && queues < LOOPS && errno == ENOMEM);
        notes[0].ident = timerfd_create(CLOCK_MONOTONIC, 0);
        // Although this process was just refused, a timer that nobody watches yet still takes
        // notes from 16 queues.
        CHECK(watch(1) == 16);
    }));
    expect_success(in_child([&] { CHECK(watch(1) == LOOPS); }));
    for (const struct kevent &note : notes)
        close(note.ident);
}

static void processes_and_signals()
{
    constexpr unsigned TRACKED = NOTE_EXIT | NOTE_FORK | NOTE_TRACK;
    const int queue = kqueue();
    int start[2];
    char byte;

    // Holds the child back until the parent's note is in place. Otherwise it could fork before
    // anyone listens.
    CHECK(pipe(start) == 0);
    const pid_t child = started(fork());
    if (child == 0) {
        /* Queues are not inherited. */
        const bool good = kevent(queue, nullptr, 0, nullptr, 0, &NOW) == -1 && errno == EBADF;
        read(start[0], &byte, 1);
        const pid_t grandchild = started(fork());
        if (grandchild == 0)
            _exit(5);
        waitpid(grandchild, nullptr, 0);
        _exit(good ? 6 : 1);
    }
    CHECK(change(queue, {unsigned(child), EVFILT_PROC, EV_ADD, TRACKED}) == 0);
    write(start[1], &byte, 1);

    int forks = 0, exits = 0;
    pid_t grandchild = 0;
    while (exits < 2) {
        const struct kevent event = next_event(queue, LONG);
        // After 20 seconds without an event next_event() returns its impossible filter, which ends
        // the loop instead of waiting forever.
        if (event.filter != EVFILT_PROC)
            break;
        const pid_t pid = event.ident;
        forks += (event.fflags & NOTE_FORK) != 0;
        // NOTE_TRACK gives the grandchild a note of its own. Its first event carries the
        // grandchild's number as ident and its parent's in data.
        if (event.fflags & NOTE_CHILD) {
            grandchild = pid;
            CHECK(event.data == child);
        }
        if (event.fflags & NOTE_EXIT) {
            exits++;
            // The data is a status as waitpid() gives it: 5 for the grandchild and 6 for the
            // child, which would end with 1 had it inherited the queue.
            CHECK(WEXITSTATUS(int(event.data)) == (pid == child ? 6 : 5));
            CHECK(pid == child || pid == grandchild);
        }
    }
    CHECK(forks == 1 && exits == 2 && grandchild > 0 && grandchild != child);
    CHECK(count_events(queue) == 0);
    // The note went with the exit event, even though the child has not been waited for yet.
    CHECK(change(queue, {unsigned(child), EVFILT_PROC, EV_DELETE}) == ENOENT);
    waitpid(child, nullptr, 0);

    CHECK(change(queue, {SIGUSR1, EVFILT_SIGNAL, EV_ADD}) == 0);
    // The plus turns the lambda into a plain function pointer, so that both list elements have one
    // type. Signals are counted whether ignored or handled: two of them make one event with data
    // 2.
    for (auto handler : {SIG_IGN, +[](int) {}}) {
        signal(SIGUSR1, handler);
        kill(getpid(), SIGUSR1);
        kill(getpid(), SIGUSR1);
        CHECK(next_event(queue).data == 2 && count_events(queue) == 0);
    }

    /* Nobody may watch what belongs to others. */
    const pid_t user = started(fork());
    if (user == 0) {
        const int own = kqueue();
        setuid(1000);
        // Process 1 belongs to somebody else. The second refusal concerns the process itself,
        // which has just changed its user.
        _exit(change(own, {1, EVFILT_PROC, EV_ADD, NOTE_EXIT}) == EACCES &&
                      change(own, {unsigned(getpid()), EVFILT_PROC, EV_ADD, NOTE_EXIT}) == EACCES
                  ? 3
                  : 4);
    }
    int status;
    waitpid(user, &status, 0);
    CHECK(WEXITSTATUS(status) == 3);
    close(queue);
    close(start[0]);
    close(start[1]);
}

/* An event climbs through queues that watch each other, but never in a ring. */
static void queues_of_queues()
{
    constexpr int LEVELS = 8;
    int queues[LEVELS], depth = 0;

    for (int &queue : queues)
        queue = kqueue();
    // Each queue watches the one below it until the kernel finds the chain too deep. Depth is then
    // the index of the highest queue that belongs to it.
    while (depth + 1 < LEVELS &&
           change(queues[depth + 1], {unsigned(queues[depth]), EVFILT_READ, EV_ADD}) == 0)
        depth++;
    CHECK(depth >= 2 && depth < LEVELS - 1);
    // Letting the lowest queue watch any member of the chain would close a ring, and so would
    // watching itself, which is the case above == 0.
    for (int above = 0; above <= depth; above++)
        CHECK(change(queues[0], {unsigned(queues[above]), EVFILT_READ, EV_ADD}) == EINVAL);

    pollfd entry = {queues[depth], POLLIN, 0};
    CHECK(poll(&entry, 1, 0) == 0);
    CHECK(change(queues[0], {1, EVFILT_TIMER, EV_ADD, 0, 40}) == 0);
    CHECK(poll(&entry, 1, 10000) == 1);
    // From the top down, because a queue counts as readable only while the one below still has its
    // event. Emptying the lowest one first would silence all above it.
    for (int i = depth; i > 0; i--)
        CHECK(next_event(queues[i]).ident == unsigned(queues[i - 1]));
    CHECK(next_event(queues[0]).filter == EVFILT_TIMER);
    for (int i = 1; i <= depth; i++)
        CHECK(count_events(queues[i]) == 0);
    CHECK(poll(&entry, 1, 0) == 0);
    for (int queue : queues)
        close(queue);
}

/* Thousands of notes: both ends of a pipe are told when something happened to it, and no others. */
static void thousands()
{
    constexpr int PIPES = 100, QUEUES = 12;
    static int fds[PIPES][2], queues[QUEUES];
    unsigned seed = 5, seen = 0;
    rlimit limit;
    char byte = 0;

    getrlimit(RLIMIT_NOFILE, &limit);
    // 200 pipe ends, 12 queues and 10 more make 222 descriptors. The limit stays for the rest of
    // the process and for its later children.
    limit.rlim_cur = 2 * PIPES + QUEUES + 10;
    CHECK(setrlimit(RLIMIT_NOFILE, &limit) == 0);
    for (auto &ends : fds)
        CHECK(pipe(ends) == 0);
    for (int &queue : queues) {
        queue = kqueue();
        for (auto &ends : fds) {
            CHECK(change(queue, {unsigned(ends[0]), EVFILT_READ, EV_ADD | EV_CLEAR}) == 0);
            CHECK(change(queue, {unsigned(ends[1]), EVFILT_WRITE, EV_ADD | EV_CLEAR}) == 0);
        }
        // Only the 100 write ends are ready at first, as the pipes are empty.
        CHECK(count_events(queue) == PIPES);
    }
    for (int round = 0; round < 20; round++) {
        unsigned written = 0;
        for (auto &ends : fds) {
            seed = seed * 1103515245 + 12345;
            // The top two bits are zero for about one pipe in four. The seed is fixed, so every
            // run writes to the same pipes.
            if (seed >> 30 == 0)
                written += write(ends[1], &byte, 1);
        }
        // A byte written is an event for the read end and one for the write end, hence twice the
        // number. Every queue must match in each of 20 rounds, which makes 240.
        for (int queue : queues)
            seen += count_events(queue) == int(2 * written);
    }
    CHECK(seen == 20 * QUEUES);
    for (int i = 0; i < QUEUES / 2; i++)
        close(queues[i]);
    // Half of the queues went before the pipes, the other half outlive them, so notes are taken
    // down from both sides. Those left must have lost all of theirs.
    for (auto &ends : fds) {
        close(ends[0]);
        close(ends[1]);
    }
    for (int i = QUEUES / 2; i < QUEUES; i++)
        CHECK(count_events(queues[i]) == 0);
    /* The rest ends with the process. */
}

// The order matters at the end: thousands() lowers the limit for descriptors and leaves six queues
// open, and what follows has to fit in with that.
int main()
{
    changes_and_their_errors();
    ways_to_be_told();
    changed_wishes();
    lost_terminal();
    timers();
    own_events();
    both_ends_of_a_fifo();
    take_all_timers();
    take_all_notes_about_one_thing();
    take_all_notes_about_signals();
    processes_and_signals();
    queues_of_queues();
    thousands();
    take_all_notes_about_timers(); /* with as many descriptors */
    return failed_checks != 0;
}
