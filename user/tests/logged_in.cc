/*
 * logged_in COMMAND...: as somebody runs it who has come through a network: at a terminal that goes
 * with its server, which is this program.
 */
#include <err.h>
#include <pty.h>
#include <signal.h>
#include <unistd.h>

int main(int, char **words)
{
    int master, slave;

    if (openpty(&master, &slave, nullptr, nullptr, nullptr) != 0)
        err(1, "a terminal");
    if (fork() != 0)
        pause();
    close(master);
    setsid();
    ioctl(slave, TIOCSCTTY, 0);
    for (int fd = 0; fd < 3; fd++)
        dup2(slave, fd);
    execve(words[1], words + 1, environ);
    err(1, "%s", words[1]);
}
