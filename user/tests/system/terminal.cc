/* Terminals, as POSIX has them, from both ends of a pseudo-terminal. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <time.h>
#include <unistd.h>

// Types at one end of a pseudo-terminal, reads and writes at the other, and prints or checks what
// arrives. Both descriptors are shared by the helpers and inherited by forked children, which
// type, write or run as jobs wherever a single process would block. The first pair serves line
// editing, raw input, output, flushing and a long paste, and then a child that makes it the
// terminal of its own session for job control. After that hang-up other pairs are opened. Modes
// stay with the terminal between tests, so a function that sets none works with those of the one
// before.
static int master, slave;

static void print_text(const char *what, const char *text, int length)
{
    // The loop goes on only below 150, and one byte takes at most four places, so the text and its
    // final zero fit.
    char shown[160];
    int n = 0;

    for (int i = 0; i < length && n < 150; i++) {
        // Unsigned, so that bytes above 127 do not bring sign bits into the shift. Byte 3 becomes
        // \003, three bits for each digit.
        const unsigned char c = text[i];
        if (c >= ' ' && c <= '~') {
            shown[n++] = c;
            continue;
        }
        shown[n++] = '\\';
        for (int shift = 6; shift >= 0; shift -= 3)
            shown[n++] = '0' + (c >> shift & 7);
    }
    shown[n] = '\0';
    print(what, ": \"", shown, "\"");
}

static void type(const char *text)
{
    const int length = strlen(text);
    CHECK(write(master, text, length) == length);
}

static bool is_ready(int fd, int milliseconds)
{
    pollfd p = {fd, POLLIN, 0};
    // A hang-up counts as ready too, since poll() reports it unasked; close_by_short_name() needs
    // that.
    return poll(&p, 1, milliseconds) == 1;
}

/* What comes out, until it is as long as it should be. */
static void print_screen(int expected)
{
    char text[100];
    int length = 0;

    // With 0 expected nothing is read, so an unwanted echo would turn up in the next case. If too
    // little comes, the wait ends after three seconds and the shorter text is printed.
    while (length < expected && is_ready(master, 3000)) {
        const int n = read(master, text + length, sizeof(text) - length);
        if (n <= 0)
            break;
        length += n;
    }
    print_text("  screen", text, length);
}

static void print_read(unsigned size = 100)
{
    char text[100];
    // The size must not exceed the buffer. End of file and errors both show as empty text.
    const int length = read(slave, text, size);
    print_text("  read", text, length);
}

/* What POSIX defines, and nothing else. */
static termios plain_modes()
{
    termios t;
    // Starts from the modes in force, so the control flags and speeds stay as they are, while the
    // other three flag words are replaced whole.
    CHECK(tcgetattr(slave, &t) == 0);
    t.c_iflag = ICRNL | IXON;
    t.c_oflag = OPOST | ONLCR;
    t.c_lflag = ICANON | ECHO | ECHOE | ECHOK | ISIG;
    t.c_cc[VINTR] = 3;
    t.c_cc[VQUIT] = 28;
    t.c_cc[VSUSP] = 26;
    t.c_cc[VERASE] = 127;
    t.c_cc[VKILL] = 21;
    t.c_cc[VEOF] = 4;
    t.c_cc[VEOL] = _POSIX_VDISABLE;
    t.c_cc[VSTART] = 17;
    t.c_cc[VSTOP] = 19;
    return t;
}

static void set_modes(const termios &t)
{
    CHECK(tcsetattr(slave, TCSANOW, &t) == 0);
}

static void raw_modes(int minimum, int time)
{
    termios t = plain_modes();
    // No lines, echo or signals, but ICRNL and IXON stay on from the plain modes.
    t.c_lflag = 0;
    t.c_cc[VMIN] = minimum;
    // In tenths of a second.
    t.c_cc[VTIME] = time;
    set_modes(t);
}

static void sleep_ms(int milliseconds)
{
    const timespec time = {milliseconds / 1000, milliseconds % 1000 * 1000000};
    nanosleep(&time, nullptr);
}

static int now_ms()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    // The remainder keeps the result within an int, at 99999999 or less.
    return int(now.tv_sec % 100000 * 1000 + now.tv_nsec / 1000000);
}

static void lines()
{
    static constexpr struct {
        const char *name;
        const char *typed;
        // How many characters the echo has: "abc\n" gives 5, as the newline comes out as two. In
        // the second case each erasure takes three, backspace, blank and backspace, so 3 + 6 + 1 +
        // 2 = 12.
        int screen;
        // Local flags to take from the plain modes and to add to them.
        unsigned clear = 0, set = 0;
    } cases[] = {
        {"a line", "abc\n", 5},
        {"erased", "abc\177\177d\n", 12},
        {"nothing to erase", "\177a\n", 3},
        {"killed", "abc\025d\n", 9},
        {"carriage return", "a\r", 3},
        {"without echo", "ab\177c\n", 0, ECHO},
        {"only newlines echoed", "ab\n", 2, ECHO, ECHONL},
        {"flushed by an interrupt", "ab\003c\n", 4},
        {"not flushed", "ab\003c\n", 6, 0, NOFLSH},
        {"no signals", "a\003b\n", 5, ISIG},
    };
    for (const auto &c : cases) {
        termios t = plain_modes();
        t.c_lflag = (t.c_lflag & ~c.clear) | c.set;
        set_modes(t);
        print(c.name);
        type(c.typed);
        print_read();
        print_screen(c.screen);
    }

    print("a line in pieces");
    set_modes(plain_modes());
    type("abcdef\nx\n");
    // Four characters of the first line; the next read gets only its rest, "ef\n", and the third
    // one "x\n".
    print_read(4);
    print_read();
    print_read();
    print_screen(11);

    print("ends of file");
    termios t = plain_modes();
    // Without echo nothing piles up at the other end, which is not read here.
    t.c_lflag &= ~ECHO;
    set_modes(t);
    // Behind some text ^D ends the read without a newline; alone on a line, as next, it gives a
    // read of length 0.
    type("ab\004");
    print_read();
    type("\004");
    print_read();
    type("abc\004");
    // This read takes just the three letters. Whether the ^D behind them then counts as an end of
    // file shows in the read after "d\n".
    print_read(3);
    type("d\n");
    print_read();

    print("another end of line");
    t.c_cc[VEOL] = ';';
    set_modes(t);
    // Both characters end a line and belong to it, so the reads give "a;" and "b\n".
    type("a;b\n");
    print_read();
    print_read();
}

/* A child that types, each text after a while. */
static pid_t type_later(int first_pause, const char *first, int second_pause = 0,
                        const char *second = "")
{
    // The parent gets the child's number and has to wait for it. The child starts with a copy of
    // the parent's count of failed checks.
    const pid_t pid = started(fork());
    if (pid != 0)
        return pid;
    sleep_ms(first_pause);
    type(first);
    sleep_ms(second_pause);
    type(second);
    _exit(failed_checks);
}

static void characters()
{
    int start;
    pid_t typist;

    print("minimum, no time");
    raw_modes(3, 0);
    start = now_ms();
    typist = type_later(100, "a", 200, "\003\n");
    print_read();
    // The third character comes after 100 + 200 ms; 10 ms are left for the grain of the clocks.
    // The ^C must arrive as a plain character.
    CHECK(now_ms() - start >= 290);
    expect_success(typist);

    print("time, no minimum");
    raw_modes(0, 3);
    start = now_ms();
    print_read();
    // Nobody types, so the read must end by itself after 0.3 seconds, with nothing.
    CHECK(now_ms() - start >= 290);
    typist = type_later(50, "x");
    print_read();
    expect_success(typist);

    print("both");
    raw_modes(3, 2);
    start = now_ms();
    typist = type_later(400, "a");
    print_read();
    // With both set, the time runs only from the first character on: 400 ms until "a" comes, then
    // 200 ms without another.
    CHECK(now_ms() - start >= 590);
    expect_success(typist);
    type("abcd");
    sleep_ms(100);
    // More than the minimum is there already, so all four come at once.
    print_read();

    print("neither");
    raw_modes(0, 0);
    print_read();
    type("ab");
    // The read that follows does not wait, so the text must have arrived first.
    CHECK(is_ready(slave, 3000));
    print_read();
}

static void output()
{
    print("output");
    set_modes(plain_modes());
    CHECK(write(slave, "a\nb\tc", 5) == 5);
    // Six characters from five, since the newline becomes two and the tab passes unchanged. With
    // c_oflag at 0, further down, three stay three.
    print_screen(6);
    CHECK(tcdrain(slave) == 0);

    termios t = plain_modes();
    t.c_oflag = 0;
    set_modes(t);
    CHECK(write(slave, "a\nb", 3) == 3);
    print_screen(3);

    set_modes(plain_modes());
    for (bool typed : {true, false}) {
        print(typed ? "stopped by ^S" : "stopped by tcflow");
        if (typed) {
            type("\023");
            // Gives the ^S time to take effect before anything is written.
            sleep_ms(100);
        } else {
            CHECK(tcflow(slave, TCOOFF) == 0);
        }
        // In a child, because a write to a stopped terminal may block until output goes on.
        const pid_t writer = started(fork());
        if (writer == 0)
            _exit(write(slave, "text", 4) != 4);
        CHECK(!is_ready(master, 200));
        if (typed)
            type("\021");
        else
            CHECK(tcflow(slave, TCOON) == 0);
        print_screen(4);
        expect_success(writer);
    }
}

static void flushed_input()
{
    print("flushed");
    termios t = plain_modes();
    t.c_lflag &= ~ECHO;
    set_modes(t);
    type("old\n");
    // The old line must have arrived before the flush, or it would survive and be read in place of
    // the new one.
    CHECK(is_ready(slave, 3000));
    CHECK(tcflush(slave, TCIFLUSH) == 0);
    type("new\n");
    print_read();

    type("old\n");
    CHECK(is_ready(slave, 3000));
    CHECK(tcsetattr(slave, TCSAFLUSH, &t) == 0);
    type("new\n");
    print_read();
}

/* Lines of 100 characters, to a reader who is late. */
static void paste()
{
    // Sets no modes of its own: it needs whole lines and no echo, as flushed_input() leaves them,
    // since nobody reads the master's end meanwhile.
    constexpr int LINES = 100, LENGTH = 100;
    static char text[LINES * LENGTH], line[200];

    for (int i = 0; i < LINES * LENGTH; i++)
        text[i] = i % LENGTH == LENGTH - 1 ? '\n' : 'a' + i / LENGTH % 26;
    const pid_t typist = started(fork());
    if (typist == 0)
        _exit(write(master, text, sizeof(text)) != int(sizeof(text)));

    // Time for the typist to fill whatever the terminal can hold before the first read.
    sleep_ms(300);
    int good = 0;
    for (int i = 0; i < LINES; i++)
        good += read(slave, line, sizeof(line)) == LENGTH &&
                memcmp(line, text + i * LENGTH, LENGTH) == 0;
    print("pasted lines: ", good);
    expect_success(typist);
}

/* A process in a group of its own, for which the leader waits until it has begun. */
static pid_t start_job(void (*body)(), bool foreground)
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        // Parent and child both do this, so the group exists whichever of them runs first. The
        // child then waits until the terminal is really handed to it, or its body might begin in
        // the background.
        setpgid(0, 0);
        while (foreground && tcgetpgrp(slave) != getpgrp())
            sleep_ms(10);
        body();
        _exit(0);
    }
    setpgid(pid, pid);
    if (foreground)
        CHECK(tcsetpgrp(slave, pid) == 0);
    return pid;
}

static void print_end(const char *what, pid_t pid)
{
    int status = 0;

    // A stop is reported as well as an end. A stopped child still exists, and the caller has to
    // finish it with end_job().
    CHECK(waitpid(pid, &status, WUNTRACED) == pid);
    if (WIFSTOPPED(status)) {
        const int signal = WSTOPSIG(status);
        print(what, ": stopped by ",
              signal == SIGTSTP   ? "SIGTSTP"
              : signal == SIGTTIN ? "SIGTTIN"
              : signal == SIGTTOU ? "SIGTTOU"
                                  : "another signal");
    } else if (WIFSIGNALED(status)) {
        const int signal = WTERMSIG(status);
        print(what, ": ended by ",
              signal == SIGINT    ? "SIGINT"
              : signal == SIGQUIT ? "SIGQUIT"
              : signal == SIGKILL ? "SIGKILL"
                                  : "another signal");
    } else {
        print(what, ": status ", WEXITSTATUS(status));
    }
}

static void sleep_long()
{
    sleep_ms(20000);
}

static void end_job(pid_t pid)
{
    // SIGKILL ends stopped processes too, and print_end() then collects the child.
    CHECK(kill(pid, SIGKILL) == 0);
    print_end("job", pid);
}

// Set in a signal handler and polled in loops, hence volatile.
static volatile int caught;

static void note_signal(int signal)
{
    caught = signal;
}

/* The leader of the terminal's session. */
static void job_control()
{
    // The child does not lead a session yet, so it cannot take the terminal.
    CHECK(ioctl(slave, TIOCSCTTY, 0) == -1 && errno == EPERM);
    CHECK(setsid() == getpid());
    CHECK(tcgetpgrp(slave) == -1 && errno == ENOTTY);
    CHECK(ioctl(slave, TIOCSCTTY, 0) == 0);
    CHECK(tcgetpgrp(slave) == getpid());
    CHECK(tcsetpgrp(slave, 1) == -1 && errno == EPERM);
    // The leader falls into the background once a job gets the terminal, and would be stopped when
    // it sets modes or the foreground group. Jobs inherit this, so those that are to be stopped
    // restore the default.
    signal(SIGTTOU, SIG_IGN);

    const int own = open("/dev/tty", O_RDWR);
    CHECK(write(own, "own", 3) == 3);
    CHECK(tcgetpgrp(own) == getpid());
    print_screen(3);
    type("x\n");
    char c[2];
    CHECK(read(own, c, 2) == 2 && c[0] == 'x');
    CHECK(close(own) == 0);

    termios t = plain_modes();
    t.c_lflag &= ~ECHO;
    set_modes(t);

    static constexpr struct {
        const char *name, *key;
    } keys[] = {{"^C", "\003"}, {"^\\", "\034"}, {"^Z", "\032"}};
    for (const auto &k : keys) {
        const pid_t other = start_job(sleep_long, false);
        // The key must reach this job alone. The other is in the background, and had it been
        // signalled, its end would be printed differently.
        const pid_t job = start_job(sleep_long, true);
        sleep_ms(50);
        type(k.key);
        print_end(k.name, job);
        // ^Z only stops the job, so it has to be killed.
        if (k.key[0] == '\032')
            end_job(job);
        end_job(other); /* which has noticed nothing */
    }
    const pid_t signalled = start_job(sleep_long, true);
    CHECK(ioctl(master, TIOCSIG, SIGQUIT) == 0);
    print_end("signal from the other end", signalled);

    /* Reading in the background, then in the foreground. */
    const pid_t reader = start_job(
        [] {
            char text[20];
            _exit(read(slave, text, sizeof(text)));
        },
        false);
    print_end("background reader", reader);
    // Foreground first, then SIGCONT; the other way round the reader could be stopped again. Its
    // read then goes on and gets "four\n", so the status is 5.
    CHECK(tcsetpgrp(slave, reader) == 0);
    CHECK(kill(reader, SIGCONT) == 0);
    type("four\n");
    print_end("foreground reader", reader);

    const pid_t stubborn = start_job(
        [] {
            char text[20];
            signal(SIGTTIN, SIG_IGN);
            // Without the signal the read cannot stop the process and must fail with EIO; 7 stands
            // for that, 8 for anything else.
            _exit(read(slave, text, sizeof(text)) == -1 && errno == EIO ? 7 : 8);
        },
        false);
    print_end("reader without SIGTTIN", stubborn);

    for (bool stops : {false, true}) {
        t.c_lflag = stops ? t.c_lflag | TOSTOP : t.c_lflag & ~TOSTOP;
        set_modes(t);
        const pid_t writer = start_job(
            [] {
                signal(SIGTTOU, SIG_DFL);
                write(slave, "text", 4);
            },
            false);
        print_end(stops ? "writer with TOSTOP" : "writer", writer);
        if (stops)
            end_job(writer);
    }
    // Only the first writer got its text out; the one that TOSTOP stopped was killed before it
    // could write.
    print_screen(4);

    const pid_t setter = start_job(
        [] {
            signal(SIGTTOU, SIG_DFL);
            set_modes(plain_modes());
        },
        false);
    // Changing modes from the background stops the job, and as it is killed then, the plain modes
    // are never set.
    print_end("background tcsetattr", setter);
    end_job(setter);

    /* The size of the window. */
    signal(SIGWINCH, note_signal);
    // The news of a new size goes to the foreground group, so the leader has to be in it again.
    CHECK(tcsetpgrp(slave, getpid()) == 0);
    winsize size = {};
    size.ws_row = 30;
    size.ws_col = 90;
    CHECK(ioctl(master, TIOCSWINSZ, &size) == 0);
    for (int i = 0; i < 100 && caught != SIGWINCH; i++)
        sleep_ms(10);
    size = {};
    CHECK(ioctl(slave, TIOCGWINSZ, &size) == 0);
    print("window: ", caught == SIGWINCH, " ", size.ws_row, " ", size.ws_col);

    /* The other end hangs up. */
    signal(SIGHUP, note_signal);
    // The hang-up comes only when the last copy of this descriptor is closed: main() closes its
    // own after the fork, and the jobs that inherited one have been ended.
    close(master);
    for (int i = 0; i < 100 && caught != SIGHUP; i++)
        sleep_ms(10);
    print("hung up: ", caught == SIGHUP, ", end of file: ", read(slave, c, 1) <= 0,
          ", written: ", int(write(slave, "x", 1)));
    _exit(failed_checks);
}

/* Whoever is in the foreground when the session's leader ends learns of it. */
static void leader_ends()
{
    // The job is not a child of this process, which cannot wait for it. It holds the pipe's
    // writing end instead, and its end closes that.
    int ends[2];
    char c;

    CHECK(pipe(ends) == 0);
    const pid_t leader = started(fork());
    if (leader == 0) {
        CHECK(setsid() == getpid() && ioctl(slave, TIOCSCTTY, 0) == 0);
        signal(SIGTTOU, SIG_IGN);
        start_job(
            [] {
                signal(SIGHUP, [](int) {
                    print("the leader is gone");
                    _exit(0);
                });
                sleep_long();
            },
            true);
        // Time for the job to install its handler before the leader ends.
        sleep_ms(100);
        _exit(failed_checks);
    }
    expect_success(leader);
    // With its own copy open, the read below would never see an end.
    close(ends[1]);
    CHECK(read(ends[0], &c, 1) == 0); /* when the job has ended, too */
}

/* The last output of a program that waits for nobody. */
static void last_words()
{
    int end;
    char text[100];
    CHECK(openpty(&end, &slave, nullptr, nullptr, nullptr) == 0);
    set_modes(plain_modes());
    CHECK(fcntl(slave, F_SETFL, O_NONBLOCK) == 0);
    CHECK(write(slave, "last\nwords", 10) == 10 && close(slave) == 0);
    int length = 0;
    // Reads on until the closed terminal gives nothing or an error; only real lengths are added.
    // The text must arrive as 11 characters, as the newline becomes two.
    for (int n = 1; n > 0; length += n > 0 ? n : 0)
        n = read(end, text + length, sizeof(text) - length);
    print_text("left", text, length);
    CHECK(close(end) == 0);
}

/* What the line's end types echoes, though nobody has the terminal open: none waits for that. */
static void drain_closed_terminal()
{
    int end;
    CHECK(openpty(&end, &slave, nullptr, nullptr, nullptr) == 0 && close(slave) == 0);
    termios modes;
    CHECK(tcgetattr(end, &modes) == 0);
    modes.c_cflag |= CLOCAL;
    modes.c_lflag |= ECHO;
    CHECK(tcsetattr(end, TCSANOW, &modes) == 0);
#ifdef __mips__
    CHECK(ioctl(end, TIOCSTI, "x") == 0);
#else
    ioctl(end, TIOCSTI, "x"); /* only the superuser may, and in a container not even he */
#endif
    // Both calls wait for output to drain. The echo of "x" has nobody to take it, so they must
    // return regardless.
    CHECK(tcdrain(end) == 0 && tcsetattr(end, TCSADRAIN, &modes) == 0);
    CHECK(close(end) == 0);
}

/* Who opens his own terminal by its short name, and closes it, has not kept it open. */
static void close_by_short_name()
{
    int end;
    CHECK(openpty(&end, &slave, nullptr, nullptr, nullptr) == 0);
    const pid_t leader = started(fork());
    if (leader == 0) {
        char c;
        CHECK(setsid() == getpid() && ioctl(slave, TIOCSCTTY, 0) == 0);
        signal(SIGHUP, SIG_IGN);
        const int own = open("/dev/tty", O_RDWR);
        CHECK(own >= 0 && close(own) == 0 && close(slave) == 0);
        // The terminal is closed for good only when the parent has closed its copy too, so this
        // waits for that. Either an end of file or an error will do.
        CHECK(is_ready(end, 3000) && read(end, &c, 1) <= 0);
        _exit(failed_checks);
    }
    CHECK(close(slave) == 0);
    expect_success(leader);
    CHECK(close(end) == 0);
}

int main()
{
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    lines();
    characters();
    output();
    flushed_input();
    paste();

    const pid_t leader = started(fork());
    if (leader == 0)
        job_control();
    // Must come before the wait, because job_control() waits for a hang-up that an open copy here
    // would prevent.
    close(master);
    expect_success(leader);

    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    leader_ends();
    last_words();
    drain_closed_terminal();
    close_by_short_name();
    return failed_checks;
}
