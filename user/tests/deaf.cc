/*
 * Has the terminal ignore ^C and Return and wait for nobody, and then stops, as if it had crashed.
 */
#include <err.h>
#include <fcntl.h>
#include <signal.h>
#include <termios.h>
#include <unistd.h>

int main()
{
    termios settings;

    if (tcgetattr(0, &settings) != 0)
        err(1, "standard input");
    settings.c_iflag = settings.c_lflag = 0;
    tcsetattr(0, TCSANOW, &settings);
    fcntl(0, F_SETFL, O_NONBLOCK);
    kill(getpid(), getpid() % 2 ? SIGSTOP : SIGKILL);
    return 0;
}
