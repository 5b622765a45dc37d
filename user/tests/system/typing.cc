/*
 * Reads what a person types at the console, and tells what came. A script plays the person.
 */
#include "check.h"
#include <aio.h>
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <termios.h>
#include <time.h>
#include <unistd.h>

// Takes the console as its controlling terminal, then prompts and reads until a read gives nothing
// or fails. A line is repeated between angle brackets, unless it is one of two commands: one
// sleeps for a second, the other runs the asynchronous reads. The signal handlers write to the
// same descriptor, so it is opened before they are set.
static int console;

static void say(const char *text)
{
    const int length = strlen(text);
    CHECK(write(console, text, length) == length);
}

static void tell_signal(int signal)
{
    say(signal == SIGINT ? "<interrupted>\n" : signal == SIGINFO ? "<asked>\n" : "<?>\n");
}

static aiocb transfer_of(int fd, char *byte)
{
    aiocb request = {};
    request.aio_fildes = fd;
    request.aio_buf = reinterpret_cast<decltype(request.aio_buf)>(byte);
    request.aio_nbytes = 1;
    return request;
}

/*
 * Many reads wait for a character each, and get them in their order, though other requests have all
 * of them looked at again and again.
 */
static void read_letters()
{
    constexpr int COUNT = 100;
    static char letters[COUNT + 1], byte;
    // Static, since a control block must stay in place until its request is done.
    static aiocb reads[COUNT];
    const int null = open("/dev/null", O_WRONLY);
    termios before, now;

    CHECK(tcgetattr(console, &before) == 0);
    now = before;
    // Without line mode a read need not wait for a newline.
    now.c_lflag &= ~ICANON;
    CHECK(tcsetattr(console, TCSANOW, &now) == 0);
    for (int i = 0; i < COUNT; i++) {
        reads[i] = transfer_of(console, &letters[i]);
        CHECK(aio_read(&reads[i]) == 0);
    }
    // Comes after all 100 reads are queued, so whoever waits for this word types to waiting reads.
    say("spell\n");
    // The last read stands for all, as they finish in order.
    while (aio_error(&reads[COUNT - 1]) == EINPROGRESS) {
        aiocb other = transfer_of(null, &byte);
        const aiocb *list = &other;
        // The write must be done before its control block goes out of scope.
        CHECK(aio_write(&other) == 0 && aio_suspend(&list, 1, nullptr) == 0);
    }
    CHECK(tcsetattr(console, TCSANOW, &before) == 0 && close(null) == 0);
    say("got <");
    say(letters);
    say(">\n");
}

int main()
{
    char line[2000];

    // Only a session leader can get a controlling terminal, whose keys then raise the signals
    // below.
    CHECK(setsid() == getpid());
    console = open("/dev/console", O_RDWR);
    CHECK(ioctl(console, TIOCSCTTY, 0) == 0);
    signal(SIGINT, tell_signal);
    signal(SIGINFO, tell_signal);
    for (;;) {
        say("type: ");
        const int length = read(console, line, sizeof(line) - 3);
        if (length <= 0) {
            say("the end\n");
            break;
        }
        // The newline gives way to the terminator: "ab" and newline are 3 bytes, so index 2 is
        // cleared.
        line[length - 1] = '\0';
        if (strcmp(line, "sleep") == 0) {
            const timespec second = {1, 0};
            say("asleep\n");
            // A signal ends this sleep early.
            nanosleep(&second, nullptr);
            continue;
        }
        if (strcmp(line, "letters") == 0) {
            read_letters();
            continue;
        }
        say("got <");
        say(line);
        say(">\n");
    }
    CHECK(tcdrain(console) == 0);
    return failed_checks;
}
