/* What is written to the console goes to a terminal of this program, until somebody ends it. */
#include "check.h"
#include <pty.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

int main()
{
    int master = -1, slave = -1, on = 1;
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    CHECK(ioctl(slave, TIOCCONS, &on) == 0);
    if (failed_checks == 0)
        pause();
    return failed_checks;
}
