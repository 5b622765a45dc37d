/* Message queues between processes: order, waiting, time limits, and the signal for a message. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <mqueue.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <time.h>

// Takes POSIX message queues through a series of cases, run by `main` one after the other on a
// single name. Most cases start with `new_queue`, which drops whatever the name stood for, so that
// they find an empty queue with room for ROOM messages. Children inherit the open queues through
// fork and act as receivers, senders or rivals for the notification. SIGUSR1 is counted by one
// handler in static variables, of which each process has its own copy.
static char name[32]; /* the machine may run this test several times at once */

static constexpr int SIZE = 64, ROOM = 4;

// The mode and attributes count only if this call creates the queue; an existing one keeps its
// own.
static mqd_t open_queue(int flags)
{
    struct mq_attr attributes = {};
    attributes.mq_maxmsg = ROOM;
    attributes.mq_msgsize = SIZE;
    return mq_open(name, flags, 0600, &attributes);
}

static mqd_t new_queue(int flags = O_RDWR)
{
    // May fail, as there is often nothing to remove. O_EXCL then makes sure that the queue is a
    // new one.
    mq_unlink(name);
    const mqd_t queue = open_queue(flags | O_CREAT | O_EXCL);
    CHECK(queue != mqd_t(-1));
    return queue;
}

// The timed calls want an absolute CLOCK_REALTIME time, not a duration. With 990000000 ns on the
// clock, 30 ms make 1020000000, that is one more second and 20000000 ns. The seconds have to take
// the carry before the remainder cuts it off.
static timespec in_milliseconds(int ms)
{
    timespec time;
    CHECK(clock_gettime(CLOCK_REALTIME, &time) == 0);
    time.tv_nsec += ms % 1000 * 1000000;
    time.tv_sec += ms / 1000 + time.tv_nsec / 1000000000;
    time.tv_nsec %= 1000000000;
    return time;
}

static int send_text(mqd_t queue, const char *text, unsigned priority)
{
    // The terminating zero is sent too, so `show_next` can print the text as it comes, and a text
    // of one letter counts as 2 bytes.
    return mq_send(queue, text, strlen(text) + 1, priority) == 0 ? 0 : errno;
}

/* What comes, or the error. */
static void show_next(mqd_t queue)
{
    char text[SIZE];
    unsigned priority;
    const int length = mq_receive(queue, text, sizeof(text), &priority);

    if (length < 0)
        print("  nothing: error is ", errno == EAGAIN ? "EAGAIN" : "another one");
    else
        print("  ", text, ", ", length, " bytes, priority ", priority);
}

static void urgent_ones_first()
{
    const mqd_t queue = new_queue(O_RDWR | O_NONBLOCK);
    // One byte more than a message may have, so that the calls with SIZE + 1 stay within the
    // array.
    char text[SIZE + 1] = {};

    print("messages by priority");
    CHECK(send_text(queue, "first of 5", 5) == 0);
    CHECK(send_text(queue, "20", 20) == 0);
    CHECK(send_text(queue, "second of 5", 5) == 0);
    CHECK(send_text(queue, "31", 31) == 0);
    // The queue holds ROOM messages by now, and even the highest priority in it makes no room for
    // another.
    CHECK(send_text(queue, "too much", 31) == EAGAIN);
    show_next(queue);
    CHECK(send_text(queue, "0", 0) == 0);
    // Four messages are left: 20, the two of priority 5 in the order they were sent, and 0. The
    // fifth call finds nothing and shows EAGAIN.
    for (int i = 0; i < 5; i++)
        show_next(queue);

    CHECK(mq_send(queue, text, SIZE + 1, 0) == -1 && errno == EMSGSIZE);
    // An empty message is a message as well: receiving it gives 0, not an error.
    CHECK(mq_send(queue, nullptr, 0, 0) == 0 && mq_receive(queue, text, SIZE, nullptr) == 0);
    CHECK(mq_send(queue, text, SIZE, 0) == 0);
    // The buffer has to hold the largest message the queue allows, whatever is waiting. The failed
    // call leaves the message there for the next line.
    CHECK(mq_receive(queue, text, SIZE - 1, nullptr) == -1 && errno == EMSGSIZE);
    CHECK(mq_receive(queue, text, SIZE + 1, nullptr) == SIZE);
    CHECK(mq_send(queue, text, 1, 1u << 31) == -1 && errno == EINVAL);
    CHECK(mq_close(queue) == 0);
    CHECK(mq_send(queue, text, 1, 0) == -1 && errno == EBADF);
}

static void names_and_rights()
{
    const mqd_t writer = new_queue(O_WRONLY), reader = open_queue(O_RDONLY);
    struct mq_attr wrong = {};
    char text[SIZE];

    CHECK(open_queue(O_RDWR | O_CREAT | O_EXCL) == mqd_t(-1) && errno == EEXIST);
    CHECK(open_queue(O_ACCMODE) == mqd_t(-1) && errno == EINVAL); /* it would need no right */
    CHECK(send_text(reader, "x", 0) == EBADF);
    CHECK(mq_receive(writer, text, SIZE, nullptr) == -1 && errno == EBADF);

    /* The name is gone, the queue is not. */
    CHECK(mq_unlink(name) == 0);
    CHECK(mq_unlink(name) == -1 && errno == ENOENT);
    CHECK(open_queue(O_RDWR) == mqd_t(-1) && errno == ENOENT);
    // Both descriptors still refer to the unlinked queue, while the next open creates another
    // under the same name. So `other` has nothing to show, and `reader` gets the text.
    CHECK(send_text(writer, "old queue", 1) == 0);
    const mqd_t other = open_queue(O_RDWR | O_CREAT | O_NONBLOCK);
    show_next(other);
    show_next(reader);
    for (mqd_t queue : {writer, reader, other})
        CHECK(mq_close(queue) == 0);

    /* What nobody has open waits for the next one, with what is in it. */
    const mqd_t again = open_queue(O_RDWR);
    CHECK(send_text(again, "kept", 1) == 0 && mq_close(again) == 0);
    const mqd_t later = open_queue(O_RDWR);
    show_next(later);
    CHECK(mq_close(later) == 0);

    // The attributes are looked at only on creation, so the name must be free. Each round has one
    // wrong value: a count of 0, a count of -1, then a size of 0.
    mq_unlink(name);
    for (int maxmsg : {0, -1, 4}) {
        wrong.mq_maxmsg = maxmsg;
        wrong.mq_msgsize = maxmsg == 4 ? 0 : 10;
        CHECK(mq_open(name, O_RDWR | O_CREAT, 0600, &wrong) == mqd_t(-1) && errno == EINVAL);
    }
}

/* Whether a call waits is a matter of each open queue. */
static void attributes()
{
    // Two separate opens of one queue: they share its messages, but each has its own O_NONBLOCK.
    const mqd_t patient = new_queue(), other = open_queue(O_RDWR | O_NONBLOCK);
    struct mq_attr now, old;

    CHECK(mq_getattr(patient, &now) == 0 && now.mq_flags == 0);
    CHECK(now.mq_maxmsg == ROOM && now.mq_msgsize == SIZE && now.mq_curmsgs == 0);
    CHECK(mq_getattr(other, &now) == 0 && now.mq_flags == O_NONBLOCK);
    CHECK(send_text(patient, "x", 0) == 0);

    now = {};
    // Only the flags can be set; this number has to be ignored, and the queue must still report
    // ROOM afterwards.
    now.mq_maxmsg = 77;
    now.mq_flags = O_NONBLOCK;
    CHECK(mq_setattr(patient, &now, &old) == 0 && old.mq_flags == 0 && old.mq_curmsgs == 1);
    now.mq_flags = 0;
    CHECK(mq_setattr(other, &now, nullptr) == 0);
    CHECK(mq_getattr(patient, &now) == 0 && now.mq_flags == O_NONBLOCK && now.mq_maxmsg == ROOM);
    CHECK(mq_getattr(other, &now) == 0 && now.mq_flags == 0);
    CHECK(mq_getattr(99, &now) == -1 && errno == EBADF);
    CHECK(fcntl(other, F_SETFL, O_NONBLOCK) == 0);
    CHECK(mq_getattr(other, &now) == 0 && now.mq_flags == O_NONBLOCK);
    CHECK(mq_close(patient) == 0 && mq_close(other) == 0);
}

static void time_limits()
{
    const mqd_t queue = new_queue();
    // The first lies just after the epoch, so it is long over. The second has one nanosecond more
    // than the 999999999 allowed.
    const timespec past = {1, 0}, invalid = {1, 1000000000};
    char text[SIZE];

    timespec soon = in_milliseconds(30);
    CHECK(mq_timedreceive(queue, text, SIZE, nullptr, &soon) == -1 && errno == ETIMEDOUT);
    const timespec now = in_milliseconds(0);
    // The call must not have given up before its time limit.
    CHECK(now.tv_sec > soon.tv_sec || (now.tv_sec == soon.tv_sec && now.tv_nsec >= soon.tv_nsec));
    CHECK(mq_timedreceive(queue, text, SIZE, nullptr, &past) == -1 && errno == ETIMEDOUT);
    CHECK(mq_timedreceive(queue, text, SIZE, nullptr, &invalid) == -1 && errno == EINVAL);
    // A limit that has passed matters only to a call that would have to wait. These fill the
    // queue, so the next sends do have to.
    for (int i = 0; i < ROOM; i++)
        CHECK(mq_timedsend(queue, "x", 2, 0, &past) == 0); /* there is nothing to wait for */
    soon = in_milliseconds(30);
    CHECK(mq_timedsend(queue, "x", 2, 0, &soon) == -1 && errno == ETIMEDOUT);
    CHECK(mq_timedsend(queue, "x", 2, 0, &past) == -1 && errno == ETIMEDOUT);
    CHECK(mq_timedreceive(queue, text, SIZE, nullptr, &past) == 2);
    CHECK(mq_close(queue) == 0);
}

// Volatile because the handler changes them in between, and the checks must read them anew.
static volatile int signals, signal_value, signal_code;

static void note_signal(int, siginfo_t *info, void *)
{
    signals = signals + 1;
    signal_value = info->si_value.sival_int;
    signal_code = info->si_code;
}

static void catch_signals(int flags)
{
    struct sigaction action = {};
    action.sa_sigaction = note_signal;
    // With SA_RESTART an interrupted call may go on after the handler; without it the call fails
    // with EINTR, which `waiting_and_dying` needs for its last child.
    action.sa_flags = SA_SIGINFO | flags;
    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
}

/* Every message reaches one of the receivers, though some of them die while they wait. */
static void waiting_and_dying()
{
    constexpr int PROCESSES = 5, MESSAGES = 40;
    const mqd_t queue = new_queue();
    pid_t receivers[PROCESSES], victims[PROCESSES];
    char text[SIZE];

    for (pid_t &victim : victims)
        victim = in_child([&] { mq_receive(queue, text, SIZE, nullptr); });
    for (pid_t &receiver : receivers)
        receiver = in_child([&] {
            // 40 messages for 5 receivers make 8 for each. Were one lost with a victim, some
            // receiver would wait forever.
            for (int i = 0; i < MESSAGES / PROCESSES; i++)
                CHECK(mq_receive(queue, text, SIZE, nullptr) == 2);
        });
    // Gives all ten children time to fall asleep in the call. The victims then die before anything
    // is sent, so none of them can take a message along.
    sleep_a_moment(50);
    for (pid_t victim : victims)
        end_child(victim);
    // Sending blocks whenever ROOM messages are waiting, so this also has the sender sleep and be
    // woken by the receivers.
    for (int i = 0; i < MESSAGES; i++)
        CHECK(send_text(queue, "m", i % 32) == 0);
    for (pid_t receiver : receivers)
        expect_success(receiver);

    struct mq_attr now;
    CHECK(mq_getattr(queue, &now) == 0 && now.mq_curmsgs == 0);

    /* The unlinked queue still wakes who waits for it; and a handler ends the wait. */
    catch_signals(0);
    const pid_t waiting = in_child([&] {
        // A signal may come before the message, so EINTR just starts the wait again. The count is
        // then reset, so that only a signal from the second wait on satisfies the last check.
        while (mq_receive(queue, text, SIZE, nullptr) != 2)
            CHECK(errno == EINTR);
        signals = 0;
        CHECK(mq_receive(queue, text, SIZE, nullptr) == -1 && errno == EINTR && signals >= 1);
    });
    sleep_a_moment(20);
    CHECK(mq_unlink(name) == 0);
    CHECK(send_text(queue, "u", 0) == 0);
    expect_interruption(waiting, SIGUSR1);
    // The handler belongs to the whole process, so the later cases get back the restarting one
    // that `main` installed.
    catch_signals(SA_RESTART);
    CHECK(mq_close(queue) == 0);
}

static int ask_for_signal(mqd_t queue, int value)
{
    struct sigevent event = {};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGUSR1;
    // Comes back in `si_value`, which tells the checks whose registration caused the signal.
    event.sigev_value.sival_int = value;
    return mq_notify(queue, &event) == 0 ? 0 : errno;
}

static void signal_for_a_message()
{
    const mqd_t queue = new_queue(O_RDWR | O_NONBLOCK);
    char text[SIZE];

    signals = 0;
    CHECK(ask_for_signal(queue, 5) == 0);
    // A queue takes one registration at a time, even from the process that already has it.
    CHECK(ask_for_signal(queue, 6) == EBUSY);
    expect_success(in_child([&] {
        CHECK(ask_for_signal(queue, 7) == EBUSY);
        mq_notify(queue, nullptr); /* is for one's own registration */
        CHECK(ask_for_signal(queue, 7) == EBUSY);
        // The child sends, but the signal goes to the parent, which registered with 5.
        CHECK(send_text(queue, "a", 0) == 0);
    }));
    CHECK(signals == 1 && signal_value == 5 && signal_code == SI_MESGQ);

    /* One signal each time, and only for a queue that was empty. */
    CHECK(ask_for_signal(queue, 8) == 0);
    // "a" is still in the queue, so "b" causes no signal and leaves the registration in place. It
    // is used up by "c", the first to arrive after both are taken out.
    CHECK(send_text(queue, "b", 0) == 0 && signals == 1);
    CHECK(mq_receive(queue, text, SIZE, nullptr) == 2 &&
          mq_receive(queue, text, SIZE, nullptr) == 2);
    CHECK(send_text(queue, "c", 0) == 0 && signals == 2 && signal_value == 8);
    CHECK(mq_receive(queue, text, SIZE, nullptr) == 2);
    // The queue was empty, but the registration is spent, so the count stays at 2.
    CHECK(send_text(queue, "d", 0) == 0 && signals == 2);
    CHECK(mq_receive(queue, text, SIZE, nullptr) == 2);

    CHECK(ask_for_signal(queue, 9) == 0 && mq_notify(queue, nullptr) == 0);
    CHECK(send_text(queue, "e", 0) == 0 && signals == 2);
    CHECK(mq_receive(queue, text, SIZE, nullptr) == 2);

    CHECK(mq_close(queue) == 0);
}

/* A registration ends with the descriptor by which it was made, and with its process. */
static void registrations_end()
{
    const mqd_t queue = new_queue(O_RDWR | O_NONBLOCK);
    char text[SIZE];

    signals = 0;
    // Once the child ends by itself, once it is killed while registered.
    for (bool killed : {false, true}) {
        int ready[2];
        CHECK(pipe(ready) == 0);
        const pid_t child = in_child([&] {
            CHECK(ask_for_signal(queue, 1) == 0);
            CHECK(write(ready[1], "x", 1) == 1);
            if (killed)
                for (;;)
                    sleep_a_moment(500);
        });
        // Waits until the child has registered; otherwise EBUSY below would be a matter of luck.
        CHECK(read(ready[0], text, 1) == 1);
        if (killed) {
            CHECK(ask_for_signal(queue, 2) == EBUSY);
            end_child(child);
        } else {
            expect_success(child);
        }
        CHECK(send_text(queue, "x", 0) == 0 && mq_receive(queue, text, SIZE, nullptr) == 2);
        // Succeeds only if the dead child's registration is gone. It is withdrawn at once, to
        // leave the place free for the next round.
        CHECK(ask_for_signal(queue, 3) == 0 && mq_notify(queue, nullptr) == 0);
        close(ready[0]);
        close(ready[1]);
    }

    /* The child keeps the queue open. */
    const mqd_t closed = open_queue(O_RDWR);
    int done[2];
    CHECK(pipe(done) == 0);
    CHECK(ask_for_signal(closed, 4) == 0);
    // Forked before the close, the child has a copy of `closed`, so the parent's mq_close is not
    // the last one. The registration has to end all the same.
    const pid_t child = in_child([&] { CHECK(read(done[0], text, 1) == 1); });
    CHECK(mq_close(closed) == 0);
    CHECK(ask_for_signal(queue, 5) == 0);
    CHECK(write(done[1], "x", 1) == 1);
    expect_success(child);
    // The only signal since the count was reset, and with 5, not the 4 registered through the
    // closed descriptor.
    CHECK(send_text(queue, "x", 0) == 0 && signals == 1 && signal_value == 5);
    close(done[0]);
    close(done[1]);
    CHECK(mq_close(queue) == 0);
}

int main()
{
    // Has to come first, as SIGUSR1 would by default end the process.
    catch_signals(SA_RESTART);
    snprintf(name, sizeof(name), "/messages.%d", getpid());
    urgent_ones_first();
    names_and_rights();
    attributes();
    time_limits();
    waiting_and_dying();
    signal_for_a_message();
    registrations_end();
    // A queue outlives its processes as long as it has a name, so the last one is removed here.
    mq_unlink(name);
    print(failed_checks, " failed checks");
    return failed_checks != 0;
}
