/*
 * Reads what a person types at the console, and tells what came. A script plays the person.
 */
#include "check.h"
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <termios.h>
#include <time.h>
#include <unistd.h>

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

int main()
{
    char line[2000];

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
        line[length - 1] = '\0';
        if (strcmp(line, "sleep") == 0) {
            const timespec second = {1, 0};
            say("asleep\n");
            nanosleep(&second, nullptr);
            continue;
        }
        say("got <");
        say(line);
        say(">\n");
    }
    CHECK(tcdrain(console) == 0);
    return failed_checks;
}
