/*
 * Exercises pairs from both ends: packets, blocks, closing and reopening, names, limits, and
 * threads that sleep in a terminal. control() gives an error as it is, while transfer() gives a
 * count or the negated error. Several tests first wait until the other thread sleeps on the
 * expected condition variable, so that what they do next meets a sleeper. The thread functions are
 * lambdas that capture nothing, so what they share with their test is static.
 */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "kern/test/processes.h"
#include "kern/test/pseudo_terminal.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include <initializer_list>

static int set(pseudo_terminal &pty, std::uint32_t command, int value)
{
    return pty.control(pty.master, command, &value);
}

KTEST(packets_tell_what_happens)
{
    pseudo_terminal pty;
    const char *packet;

    KCHECK_EQ(set(pty, TIOCPKT, 1), 0);
    // The two modes exclude each other, so with packets already on this is refused.
    KCHECK_EQ(set(pty, TIOCUCNTL, 1), EINVAL);
    pty.print("text");
    packet = pty.screen();
    KCHECK(packet[0] == 0 && strcmp(packet + 1, "text") == 0);
    pty.type("\023"); /* ^S */
    KCHECK_EQ(pty.screen()[0], TIOCPKT_STOP);
    pty.type("\021");
    KCHECK_EQ(pty.screen()[0], TIOCPKT_START);

    termios t = pty.modes();
    t.c_iflag &= ~IXON;
    KCHECK_EQ(pty.set_modes(t), 0);
    KCHECK_EQ(pty.screen()[0], TIOCPKT_NOSTOP);

    /* With the editing done elsewhere, the other end has to know the modes. */
    KCHECK_EQ(set(pty, TIOCEXT, 1), 0);
    KCHECK_EQ(pty.screen()[0], TIOCPKT_IOCTL);
    t.c_iflag |= IXON;
    KCHECK_EQ(pty.set_modes(t), 0);
    packet = pty.screen();
    KCHECK_EQ(packet[0], TIOCPKT_IOCTL | TIOCPKT_DOSTOP);
    // `t` was read before TIOCEXT, so the modes are fetched again to be compared with those in the
    // packet.
    t = pty.modes();
    KCHECK(memcmp(packet + 1, &t, sizeof(t)) == 0);
}

/* Requests that only programs know go from the slave to its master. */
KTEST(masters_are_told_of_private_requests)
{
    constexpr std::uint32_t request = 0x20007505;
    pseudo_terminal pty;
    char number = 0;

    // Until the master asks for such requests, nobody handles them. With TIOCUCNTL on, the slave
    // gets 0 and the master reads the low byte of the request, 5 here.
    KCHECK_EQ(pty.control(pty.slave, request, nullptr), EPASSTHROUGH);
    KCHECK_EQ(set(pty, TIOCUCNTL, 1), 0);
    KCHECK_EQ(pty.control(pty.slave, request, nullptr), 0);
    KCHECK_EQ(pty.transfer(pty.master, UIO_READ, &number, 1), 1);
    KCHECK_EQ(number, 5);
}

KTEST(blocks_pass_unedited)
{
    pseudo_terminal pty;

    KCHECK_EQ(set(pty, TIOCREMOTE, 1), 0);
    KCHECK_EQ(pty.type("a\177\n\003b"), 5);
    // There is one block at a time: the second is refused until the slave has read the first.
    KCHECK_EQ(pty.type("c"), -EWOULDBLOCK);
    KCHECK(strcmp(pty.line(), "a\177\n\003b") == 0);
    KCHECK(strcmp(pty.screen(), "") == 0);
    KCHECK_EQ(pty.type("c"), 1);
    KCHECK(strcmp(pty.line(), "c") == 0);

    /* As long as the queue can hold, with the mark of its end. */
    static constinit char block[2000] = {};
    const int taken = pty.transfer(pty.master, UIO_WRITE, block, sizeof(block));
    KCHECK_EQ(taken, tty_qsize - 1);
    // A single read takes the whole block, so the next one finds nothing and would have to wait.
    // Once the master is closed, the same read gives 0, the end of the file.
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, block, sizeof(block)), taken);

    char c;
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, &c, 1), -EWOULDBLOCK);
    KCHECK_EQ(cdev_close(pty.master, pty.OPEN, 0, curlwp), 0);
    pty.master = NODEV;
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, &c, 1), 0);
}

KTEST(either_end_can_go)
{
    pseudo_terminal pty(1);
    char c;

    // A master can be open only once. This EIO is what makes pty_alloc_master() look for another
    // number.
    KCHECK_EQ(cdev_open(pty.master, pty.OPEN, 0, curlwp), EIO);
    pty.print("rest");
    pty.close_slave();
    KCHECK(strcmp(pty.screen(), "rest") == 0); /* it belongs to the master */
    // With the slave gone and its text read, the master reads 0 and cannot write. A read of no
    // bytes gets an error, so its result cannot be taken for that end.
    KCHECK_EQ(pty.transfer(pty.master, UIO_READ, &c, 1), 0);
    KCHECK_EQ(pty.transfer(pty.master, UIO_WRITE, &c, 1), -EIO);
    KCHECK_EQ(pty.transfer(pty.master, UIO_READ, &c, 0), -EINVAL);

    /* A new slave, and then no master. */
    const dev_t slave = pty_makedev('t', 1);
    KCHECK_EQ(cdev_open(slave, pty.OPEN, 0, curlwp), 0);
    KCHECK_EQ(pty.transfer(pty.master, UIO_READ, &c, 1), -EWOULDBLOCK);
    KCHECK_EQ(cdev_close(pty.master, pty.OPEN, 0, curlwp), 0);
    pty.master = NODEV;
    KCHECK_EQ(pty.transfer(slave, UIO_READ, &c, 1), 0);
    KCHECK_EQ(pty.transfer(slave, UIO_WRITE, &c, 1), -EIO);
    KCHECK_EQ(cdev_poll(slave, POLLIN, curlwp), POLLHUP);
    KCHECK_EQ(cdev_close(slave, pty.OPEN, 0, curlwp), 0);
}

/* The end of the file is over when somebody opens the slave again. */
KTEST(events_tell_whether_there_is_a_slave)
{
    pseudo_terminal pty;
    kqueue queue = {};
    knote note = {};

    mutex_init(&queue.kq_lock, MUTEX_DEFAULT, IPL_SCHED);
    note.kn_kq = &queue;
    for (const std::uint32_t filter : {EVFILT_READ, EVFILT_WRITE}) {
        note.kn_kevent.filter = filter;
        KCHECK_EQ(cdev_kqfilter(pty.master, &note), 0);
        note.kn_fop->f_detach(&note); /* the filter is asked by hand */

        pty.close_slave();
        KCHECK_EQ(note.kn_fop->f_event(&note, 0), 1);
        KCHECK(note.kn_kevent.flags & EV_EOF);
        pty.slave = pty_makedev('t', 0);
        KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
        // With a new slave the end of the file is over. Nothing has been printed, so the read
        // filter gives 0, while there is room for typing and the write filter gives 1.
        KCHECK_EQ(note.kn_fop->f_event(&note, 0), filter == EVFILT_WRITE);
        KCHECK(!(note.kn_kevent.flags & EV_EOF));
    }
    mutex_destroy(&queue.kq_lock);
}

KTEST(slaves_begin_with_what_was_set_for_their_master)
{
    pseudo_terminal pty;
    const termios usual = pty.modes();
    termios modes = usual;
    winsize size = {.ws_row = 30, .ws_col = 90};

    modes.c_lflag = 0;
    pty.close_slave();
    KCHECK_EQ(pty.control(pty.master, TIOCSETA, &modes), 0);
    KCHECK_EQ(pty.control(pty.master, TIOCSWINSZ, &size), 0);
    // The first slave gets what was set while there was none. The second shows that closing a
    // slave does not lose it.
    for (int i = 0; i < 2; i++) {
        pty.slave = pty_makedev('t', 0);
        KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
        KCHECK_EQ(pty.modes().c_lflag, 0);
        KCHECK_EQ(pty.terminal()->t_winsize.ws_col, 90);
        pty.close_slave();
    }

    /* The next master's begin anew, also after one that was still open. */
    for (const bool stays : {false, true}) {
        pty.slave = pty_makedev('t', 0);
        if (stays)
            KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
        // It is the change of masters that ends the settings. A slave that stays open across it
        // has to be closed before the next one begins with the usual modes.
        KCHECK_EQ(cdev_close(pty.master, pty.OPEN, 0, curlwp), 0);
        KCHECK_EQ(cdev_open(pty.master, pty.OPEN, 0, curlwp), 0);
        if (stays)
            pty.close_slave();
        pty.slave = pty_makedev('t', 0);
        KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
        KCHECK_EQ(pty.modes().c_lflag, usual.c_lflag);
        KCHECK_EQ(pty.terminal()->t_winsize.ws_col, 0);
        // Changed once more, so that the second round also has something to lose.
        KCHECK_EQ(pty.set_modes(modes), 0);
        KCHECK_EQ(pty.control(pty.master, TIOCSWINSZ, &size), 0);
        pty.close_slave();
    }
}

KTEST(long_queues_go_with_their_user)
{
    pseudo_terminal pty;
    const tty *tp = pty.terminal();

    KCHECK_EQ(set(pty, TIOCSQSIZE, 65536), 0);
    KCHECK_EQ(tp->t_outq.c_size, 65536);
    pty.close_slave();
    // The master is still open here: the close of the slave alone brings the usual size back.
    KCHECK_EQ(tp->t_outq.c_size, tty_qsize);
}

KTEST(pairs_are_made_on_demand)
{
    {
        pseudo_terminal far(20);
        // Pair 20 doubles a table of 16 to 32. The table never shrinks, so this holds only as long
        // as no earlier test has used a number from 32 on.
        KCHECK_EQ(npty, 32);
        KCHECK(strcmp(far.type("x\n") == 2 ? far.line() : "", "x\n") == 0);
    }
    const int limit = pty_maxptys(0, 0);
    // 31 is less than the size of the table and is refused, while 32 is taken. Number 32 is then
    // the first beyond both the table and the limit.
    KCHECK_EQ(pty_maxptys(31, 1), 0);
    KCHECK_EQ(pty_maxptys(32, 1), 32);
    KCHECK_EQ(pty_check(32), ENXIO);
    KCHECK_EQ(pty_maxptys(limit, 1), limit);
}

KTEST(one_user_has_only_so_much_for_long_queues)
{
    constexpr int MANY = 60;
    const uidinfo *user = uid_find(0);
    int size = 65536, error = 0, opened = 0;

    // Each master asks for 65536 bytes until the user's allowance is used up. `opened` counts the
    // one that was refused too, since it is open and has to be closed below. MANY only ends the
    // loop if no error comes.
    for (; error == 0 && opened < MANY; opened++) {
        const dev_t master = pty_makedev('p', opened);
        KREQUIRE(cdev_open(master, FREAD | FWRITE, 0, curlwp) == 0);
        error = cdev_ioctl(master, TIOCSQSIZE, &size, FREAD | FWRITE, curlwp);
    }
    KCHECK_EQ(error, ENOMEM);
    /* The queues go with the masters, also where there never was a slave. */
    while (opened > 0)
        cdev_close(pty_makedev('p', --opened), FREAD | FWRITE, 0, curlwp);
    KCHECK_EQ(user->ui_ttysize, 0);

    /* So does what a slave has left there. */
    {
        pseudo_terminal pty;
        KCHECK_EQ(set(pty, TIOCSQSIZE, size), 0);
        pty.print("text");
        pty.close_slave();
        // The slave is closed, but its unread text is still kept for the master and charged to the
        // user.
        KCHECK(user->ui_ttysize > 0);
        KCHECK(strcmp(pty.screen(), "text") == 0);
    }
    KCHECK_EQ(user->ui_ttysize, 0);

    /* And those of a terminal whose device goes. */
    tty *tp = tty_alloc();
    KCHECK_EQ(tty_set_qsize(tp, size), 0);
    KCHECK(user->ui_ttysize > 0);
    tty_free(tp);
    KCHECK_EQ(user->ui_ttysize, 0);
}

KTEST(names_of_pairs)
{
    // 16 is the first name of the second bank, and 255 is the last early one. 256 goes back to
    // bank p with the letter g, and 991 is the end of the last bank.
    static constexpr struct {
        int number;
        const char *master, *slave;
    } cases[] = {{0, "/dev/ptyp0", "/dev/ttyp0"},
                 {16, "/dev/ptyq0", "/dev/ttyq0"},
                 {255, "/dev/ptyTf", "/dev/ttyTf"},
                 {256, "/dev/ptypg", "/dev/ttypg"},
                 {991, "/dev/ptyTZ", "/dev/ttyTZ"}};
    static constinit ptmget names;

    for (const auto &c : cases) {
        KCHECK_EQ(pty_names(curlwp, pty_makedev('p', c.number), &names), 0);
        KCHECK(strcmp(names.cn, c.master) == 0 && strcmp(names.sn, c.slave) == 0);
        KCHECK_EQ(names.cfd, c.number);
    }
    KCHECK_EQ(pty_names(curlwp, pty_makedev('p', 992), &names), EINVAL);
}

/* A long text through a slave that reads slowly: everybody sleeps and wakes, nothing is lost. */
KTEST(a_writer_waits_for_its_reader)
{
    static constexpr int LINES = 300, LINE = 40;
    static constinit char text[LINES * LINE];
    static constinit dev_t end;
    pseudo_terminal pty;
    test_threads threads;
    char line[100];

    termios t = pty.modes();
    t.c_lflag &= ~ECHO;
    pty.set_modes(t);
    // A line consists of one letter, and its neighbours have other ones, so a line that is lost or
    // out of order shows in the comparison below.
    for (int i = 0; i < LINES * LINE; i++)
        text[i] = i % LINE == LINE - 1 ? '\n' : 'a' + i / LINE % 26;
    end = pty.master;
    threads.start(
        [](void *) {
            KCHECK_EQ(pseudo_terminal::transfer(end, UIO_WRITE, text, sizeof(text), 0),
                      sizeof(text));
            kthread_exit(0);
        },
        nullptr);
    for (int i = 0; i < LINES; i++) {
        KREQUIRE(pty.transfer(pty.slave, UIO_READ, line, sizeof(line), 0) == LINE);
        KCHECK(memcmp(line, text + i * LINE, LINE) == 0);
    }
    // The first writer has to be through before `end`, which it uses, is changed.
    threads.join();

    /* And the other way: what the slave prints, with a carriage return in each line. */
    end = pty.slave;
    threads.start(
        [](void *) {
            KCHECK_EQ(pseudo_terminal::transfer(end, UIO_WRITE, text, sizeof(text), 0),
                      sizeof(text));
            kthread_exit(0);
        },
        nullptr);
    // The 300 lines have 41 characters each with the carriage return, 12300 in all, and a read may
    // give any part of them.
    for (int left = LINES * (LINE + 1); left > 0;) {
        const int length = pty.transfer(pty.master, UIO_READ, line, sizeof(line), 0);
        KREQUIRE(length > 0);
        left -= length;
    }
}

/* It takes long to show a line again and again: others run meanwhile, and may close the slave. */
KTEST(what_is_typed_for_a_slave_is_not_for_the_next)
{
    static constinit char text[100];
    static constinit dev_t master;
    static constinit volatile int result;
    pseudo_terminal pty;
    test_threads threads;
    tty *tp = pty.terminal();

    // The queue has to hold a line of 2000 characters that has no newline yet.
    KCHECK_EQ(set(pty, TIOCSQSIZE, 4096), 0);
    for (int i = 0; i < 2000; i++)
        ttyinput('x', tp);
    memset(text, 'x', sizeof(text));
    // The text is 50 times ^R, each of which shows the 2000 characters again, and then 50
    // characters that would be input.
    memset(text, '\022', sizeof(text) / 2);
    master = pty.master;
    result = 0;
    threads.start(
        [](void *) {
            result = pseudo_terminal::transfer(master, UIO_WRITE, text, sizeof(text));
            kthread_exit(0);
        },
        nullptr, PRI_USER);
    kpause("test", false, 5, nullptr);
    KCHECK_EQ(result, 0);
    pty.close_slave();
    pty.slave = pty_makedev('t', 0);
    KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
    threads.join();
    // The write ends among the ^R, so none of the characters behind them gets to the new slave,
    // whose queue stays empty.
    KCHECK(result > 0 && result < int(sizeof(text)) / 2);
    KCHECK_EQ(tp->t_rawq.c_count, 0);
}

/* Whoever sleeps in a terminal leaves it when it is closed. */
KTEST(a_close_ends_reads)
{
    static constinit dev_t slave;
    static constinit int result;

    for (const bool remote : {false, true}) {
        pseudo_terminal pty;
        test_threads threads;

        KCHECK_EQ(set(pty, TIOCREMOTE, remote), 0);
        slave = pty.slave;
        const lwp *reader = threads.start(
            [](void *) {
                char c;
                result = pseudo_terminal::transfer(slave, UIO_READ, &c, 1, 0);
                kthread_exit(0);
            },
            nullptr);
        tty *tp = pty.terminal();
        // A reader of blocks sleeps on another condition variable than a reader of lines.
        KCHECK(wait_until_asleep_on(reader, remote ? &tp->t_cancv : &tp->t_rawcv));
        pty.close_slave();
        threads.join();
        // ERESTART has the system call made again instead of showing the program an error.
        KCHECK_EQ(result, -ERESTART);
    }
}

/* The input ends, and before the reader has seen it something else ends its sleep. */
KTEST(a_reader_that_is_interrupted_leaves_the_block)
{
    static constinit int result;
    static constinit dev_t slave;
    pseudo_terminal pty;
    test_threads threads;
    char c;

    KCHECK_EQ(set(pty, TIOCREMOTE, 1), 0);
    slave = pty.slave;
    lwp *reader = threads.start(
        [](void *) {
            char c;
            result = pseudo_terminal::transfer(slave, UIO_READ, &c, 1, 0);
            kthread_exit(0);
        },
        nullptr, PRI_USER);
    KCHECK(wait_until_asleep_on(reader, &pty.terminal()->t_cancv));
    // An empty block is an end of input. The flag has to be set before the reader runs again, or
    // it would take the block and return 0 instead of -EINTR.
    KCHECK_EQ(pty.type(""), 0);
    lwp_lock(reader);
    reader->l_flag |= LW_CANCELLED;
    lwp_unlock(reader);
    threads.join();
    KCHECK_EQ(result, -EINTR);
    // This is 0 and not -EWOULDBLOCK, because the empty block is still there.
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, &c, 1), 0);
}

/* Also where the slave takes no notice of the carrier. */
KTEST(a_master_that_goes_ends_reads_and_writes)
{
    static constinit dev_t slave;
    static constinit uio_rw direction;
    static constinit int result;
    static constinit char text[8192] = {};

    for (const uio_rw rw : {UIO_READ, UIO_WRITE}) {
        pseudo_terminal pty;
        test_threads threads;

        termios t = pty.modes();
        t.c_cflag |= CLOCAL;
        KCHECK_EQ(pty.set_modes(t), 0);
        slave = pty.slave;
        direction = rw;
        const lwp *user = threads.start(
            [](void *) {
                result = pseudo_terminal::transfer(slave, direction, text, sizeof(text), 0);
                kthread_exit(0);
            },
            nullptr);
        tty *tp = pty.terminal();
        KCHECK(wait_until_asleep_on(user, rw == UIO_READ ? &tp->t_rawcv : &tp->t_outcv));
        KCHECK_EQ(cdev_close(pty.master, pty.OPEN, 0, curlwp), 0);
        pty.master = NODEV;
        threads.join();
        // The read ends with 0, the end of the file. The write has already put a part of its 8192
        // bytes into the queue, so it returns that count and not an error.
        KCHECK(rw == UIO_READ ? result == 0 : result > 0 && result < int(sizeof(text)));
    }
}

/* Whoever sleeps until there is room goes on when the other end makes some without reading. */
KTEST(discarded_text_makes_room)
{
    static constexpr struct {
        bool types;
        std::uint32_t command; /* of the other end */
    } cases[] = {{true, TIOCFLUSH}, {true, TIOCSETAF}, {true, TIOCSETA}, {false, TIOCSETA}};
    static constinit char text[1500] = {};
    static constinit dev_t end;
    static constinit volatile int result;

    memset(text, 'x', sizeof(text));
    for (const auto &c : cases) {
        pseudo_terminal pty;
        test_threads threads;
        const tty *tp = pty.terminal();
        int input = FREAD;

        termios t = pty.modes();
        // Without ICANON the 1500 characters fill the input queue, and the master's write has to
        // sleep. `t` then gets the flag back, so setting these modes changes the kind of input
        // under the sleeping writer.
        t.c_lflag &= ~(ICANON | ECHO);
        KCHECK_EQ(pty.set_modes(t), 0);
        t.c_lflag |= ICANON;
        end = c.types ? pty.master : pty.slave;
        result = 0;
        const lwp *writer = threads.start(
            [](void *) {
                result = pseudo_terminal::transfer(end, UIO_WRITE, text, sizeof(text), 0);
                kthread_exit(0);
            },
            nullptr);
        KCHECK(wait_until_asleep_on(writer, c.types ? &tp->t_rawcvf : &tp->t_outcv));
        void *argument = c.command == TIOCFLUSH ? static_cast<void *>(&input) : &t;
        KCHECK_EQ(pty.control(c.types ? pty.slave : pty.master, c.command, argument), 0);
        KCHECK(wait_until([] { return result == sizeof(text); }));
        // A writer that still slept would have to leave the terminal now, so join() can return
        // even after a failed check.
        pty.close_slave();
        threads.join();
    }
}

/* Nobody waits for long for a program that reads a byte from time to time. */
KTEST(a_slow_reader_does_not_hold_up_a_close)
{
    static constinit tty *tp;
    static constinit int result;
    static constinit char text[50] = {};
    pseudo_terminal pty;
    test_threads threads;

    tp = pty.terminal();
    KCHECK_EQ(pty.transfer(pty.slave, UIO_WRITE, text, sizeof(text), 0), sizeof(text));
    const lwp *waiter = threads.start(
        [](void *) {
            result = ttywait_timo(tp, hz);
            kthread_exit(0);
        },
        nullptr);
    int reads = 0;
    // At a byte each quarter of a second, the 50 would take more than 12 seconds. The limit of one
    // second is for the whole wait and does not start again with each byte, so four or five reads
    // are all there is time for. The 10 stops the loop should the wait not end.
    for (char c; wait_until_asleep_on(waiter, &tp->t_outcv) && reads < 10; reads++) {
        KCHECK_EQ(pty.transfer(pty.master, UIO_READ, &c, 1, 0), 1);
        kpause("test", false, hz / 4, nullptr);
    }
    threads.join();
    KCHECK_EQ(result, EWOULDBLOCK);
    KCHECK(reads <= 5);
}

// Shared with the function of the child process. `flushed` is -1 until ttywflush() has returned.
static constinit tty *closing = nullptr;
static constinit volatile int flushed = -1;

// The child sleeps in ttywflush() when SIGSTOP comes. The signal must neither end the wait nor
// hold it up: reading the 4 bytes lets it return 0 before SIGCONT is sent.
static void stop_in_close()
{
    pseudo_terminal pty;
    char text[4];

    closing = pty.terminal();
    flushed = -1;
    KCHECK_EQ(pty.print("text"), 4);
    const pid_t pid = start_process([](void *) {
        flushed = ttywflush(closing);
        end_process(0);
    });
    KCHECK(wait_until([] {
        mutex_spin_guard guard(tty_lock);
        return cv_has_waiters(&closing->t_outcv);
    }));
    send_signal(pid, SIGSTOP);
    kpause("test", false, 5, nullptr);
    KCHECK_EQ(flushed, -1);
    KCHECK_EQ(pty.transfer(pty.master, UIO_READ, text, sizeof(text), 0), sizeof(text));
    KCHECK(wait_until([] { return flushed != -1; }));
    KCHECK_EQ(flushed, 0);
    send_signal(pid, SIGCONT);
    KCHECK_EQ(wait_for(P_PID, pid).status, 0);
}

/* Nobody closes it once more, and what was written would be lost. */
KTEST(a_process_stops_when_its_terminal_is_closed)
{
    run_process(stop_in_close);
}

/* A line that somebody stops after it has sent for long may go on, like one that begins. */
KTEST(a_line_has_its_time_again_after_each_part)
{
    static constinit tty *tp;
    static constinit bool ended;
    pseudo_terminal pty;
    test_threads threads;

    tp = pty.terminal();
    ended = false;
    KCHECK_EQ(pty.print("text"), 4);
    // With 0 for both it leaves the state alone and only wakes the waiter, which then has to look
    // at the line again.
    const auto change_state = [](unsigned set, unsigned clear) {
        mutex_spin_guard guard(tty_lock);
        tp->t_state = (tp->t_state | set) & ~clear;
        cv_broadcast(&tp->t_outcv);
    };
    change_state(TS_BUSY, 0);
    threads.start(
        [](void *) {
            KCHECK_EQ(ttywait_timo(tp, hz), EWOULDBLOCK);
            ended = true;
            kthread_exit(0);
        },
        nullptr);
    // The line is busy for one and a half seconds, more than the limit of one. The time counts
    // anew from there, so half a second later the wait still goes on. It ends with EWOULDBLOCK, as
    // nobody reads the text.
    for (int part = 0; part < 3; part++) {
        kpause("test", false, hz / 2, nullptr);
        change_state(0, 0);
    }
    change_state(0, TS_BUSY);
    kpause("test", false, hz / 2, nullptr);
    KCHECK(!ended);
    threads.join();
}

/* Somebody else prints without pause, and the line always has something to send. */
KTEST(a_wait_for_output_ends_while_others_add_to_it)
{
    static constinit tty *tp;
    static constinit int limit, result;
    pseudo_terminal pty;
    test_threads threads;

    tp = pty.terminal();
    for (bool limited : {false, true}) {
        char text[4];
        int parts = 0;
        limit = limited ? hz : 0;
        {
            mutex_spin_guard guard(tty_lock);
            tp->t_state |= TS_BUSY;
        }
        KCHECK_EQ(pty.print("old text"), 8);
        const lwp *waiter = threads.start(
            [](void *) {
                result = ttywait_timo(tp, limit);
                kthread_exit(0);
            },
            nullptr);
        KCHECK(wait_until_asleep_on(waiter, &tp->t_outcv));
        {
            /* What never gets into the queue doesn't count, as when an edited line is measured. */
            mutex_spin_guard guard(tty_lock);
            tp->t_termios.c_lflag |= FLUSHO;
            // These are 8 characters, as many as the old text has. Were they counted as sent, the
            // wait would end before that text was gone.
            for (int i = 0; i < 8; i++)
                ttyoutput('x', tp);
            tp->t_termios.c_lflag &= ~FLUSHO;
            cv_broadcast(&tp->t_outcv);
        }
        for (; wait_until_asleep_on(waiter, &tp->t_outcv) && parts < 10; parts++) {
            KCHECK_EQ(pty.print("more"), 4);
            // Each round adds 4 characters and takes 4 from the front. The queue never gets empty,
            // but the 8 old ones are gone after two rounds, which is where a wait without a limit
            // ends.
            KCHECK_EQ(pty.transfer(pty.master, UIO_READ, text, sizeof(text), 0), sizeof(text));
            /* The old text takes long to send, which is not the others' time. */
            kpause("test", false, parts == 0 ? 3 * hz / 4 : hz / 4, nullptr);
        }
        {
            mutex_spin_guard guard(tty_lock);
            tp->t_state &= ~TS_BUSY;
            // This ends a wait that has outlasted 10 parts, and leaves an empty queue to the next
            // round.
            ttyflush(tp, FWRITE);
        }
        threads.join();
        KCHECK_EQ(result, limited ? EWOULDBLOCK : 0);
        // With a limit, the second read, after 3/4 of a second, takes the last of the old text.
        // One second from there, at 7/4, about five parts have gone, the middle of the allowed
        // range. Counted from the start of the wait, the second would be over after two.
        KCHECK(limited ? parts >= 4 && parts <= 6 : parts == 2);
    }
}
