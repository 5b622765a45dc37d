/* For some seconds, what is written to the console goes to a pseudo-terminal that nobody reads. */
#include "check.h"
#include <pty.h>
#include <sys/ioctl.h>
#include <time.h>
#include <unistd.h>

int main()
{
    int master = -1, slave = -1;
    const int on = 1;
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    CHECK(ioctl(slave, TIOCCONS, &on) == 0);
    if (fork() == 0) {
        setsid();
        const timespec seconds = {.tv_sec = 3};
        nanosleep(&seconds, nullptr);
    }
    return failed_checks != 0;
}
