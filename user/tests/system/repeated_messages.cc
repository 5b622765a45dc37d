/* What programs can have the kernel say again and again does not fill the console. */
#include "children.h"
#include "processes/traced.h"
#include "settings.h"
#include <errno.h>
#include <sys/ioctl.h>
#include <sys/random.h>
#include <sys/socket.h>

constexpr int TIMES = 60;

/* An interface's address of a family that nobody knows, as old programs give it. */
static void ask_for_interface()
{
    constexpr std::uint32_t old_request = 0x8020690c;
    unsigned char request[32] = "lo0";
    request[17] = 99;
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    CHECK(ioctl(fd, old_request, request) == -1);
    close(fd);
}

/* The debugger ends before the process that it stopped. */
static void leave_traced_child()
{
    const pid_t debugger = started(fork());
    if (debugger == 0) {
        const pid_t pid = started(fork());
        if (pid == 0) {
            CHECK(ptrace(PT_TRACE_ME, 0, 0, 0) == 0);
            kill(getpid(), SIGSTOP);
            _exit(0);
        }
        waitpid(pid, nullptr, WUNTRACED);
        _exit(0);
    }
    CHECK(waitpid(debugger, nullptr, 0) == debugger);
}

static void wait_for_random_numbers()
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        char bytes[32];
        getrandom(bytes, sizeof(bytes), GRND_RANDOM);
        _exit(0);
    }
    sleep_a_moment(10);
    end_child(pid);
}

static constexpr struct {
    void (*cause)();
    const char *message;
} messages[] = {{ask_for_interface, "Unhandled address family=99"},
                {leave_traced_child, "was killed: orphaned traced process"},
                {wait_for_random_numbers, "waiting for entropy(7)"}};

int main()
{
    for (const auto &[cause, message] : messages) {
        const int before = times_logged(message);
        for (int i = 0; i < TIMES; i++)
            cause();
        const int said = times_logged(message) - before;
        print(message, ": ", said > 0 ? "said" : "never said",
              said < TIMES / 2 ? "" : " each time");
        CHECK(said < TIMES / 2);
    }
    return failed_checks;
}
