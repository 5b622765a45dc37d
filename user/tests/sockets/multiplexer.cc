/* How programs get pseudo-terminals, and who may use them then. */
#include "children.h"
#include "rights.h"
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static ptmget pair, second;

static void pairs_by_command()
{
    struct stat status;
    char text[8];

    const int multiplexer = open("/dev/ptm", O_RDWR);
    CHECK(ioctl(multiplexer, TIOCPTMGET, &pair) == 0);
    CHECK(ioctl(multiplexer, TIOCPTMGET, &second) == 0);
    CHECK(close(multiplexer) == 0);
    print(pair.cn, " ", pair.sn, ", ", second.cn, " ", second.sn);
    CHECK(stat(pair.sn, &status) == 0);
    CHECK((status.st_mode & 07777) == 0620 && status.st_gid == 4 && status.st_uid == getuid());

    CHECK(write(pair.cfd, "abc\n", 4) == 4);
    CHECK(read(pair.sfd, text, sizeof(text)) == 4 && memcmp(text, "abc\n", 4) == 0);
    CHECK(close(second.sfd) == 0 && close(second.cfd) == 0);

    /* Both names of a slave are now the number of the pair. */
    CHECK(ioctl(pair.sfd, TIOCPTSNAME, &second) == 0);
    CHECK(second.cfd == 0 && second.sfd == 0 && strcmp(second.sn, pair.sn) == 0);

    /* Whoever had the slave loses it when it is granted anew. */
    CHECK(ioctl(pair.cfd, TIOCGRANTPT, 0) == 0);
    CHECK(read(pair.sfd, text, sizeof(text)) <= 0);
    CHECK(close(pair.sfd) == 0 && close(pair.cfd) == 0);
}

static void masters_by_opening()
{
    const int master = open("/dev/ptmx", O_RDWR);
    CHECK(master >= 0);
    CHECK(ioctl(master, TIOCPTSNAME, &pair) == 0);
    print("opened: ", pair.cn);
    const int slave = open(pair.sn, O_RDWR);
    CHECK(write(slave, "x", 1) == 1);
    char c;
    CHECK(read(master, &c, 1) == 1 && c == 'x');
    CHECK(close(slave) == 0);
    CHECK(read(master, &c, 1) == 0);
    CHECK(close(master) == 0);
}

/* Typing for others is for the superuser, and for who reads the terminal that he controls. */
static void simulated_input()
{
    const int master = open("/dev/ptmx", O_RDWR);
    char text[4], c = 'x', end = '\n';

    CHECK(ioctl(master, TIOCPTSNAME, &pair) == 0);
    CHECK(chmod(pair.sn, 0666) == 0);
    const int slave = open(pair.sn, O_RDWR);
    CHECK(ioctl(slave, TIOCSTI, &c) == 0 && ioctl(slave, TIOCSTI, &end) == 0);
    CHECK(read(slave, text, sizeof(text)) == 2 && text[0] == 'x');

    const pid_t pid = started(fork());
    if (pid == 0) {
        CHECK(setuid(1000) == 0);
        CHECK(ioctl(slave, TIOCSTI, &c) == -1 && errno == EACCES);
        const int writer = open(pair.sn, O_WRONLY);
        CHECK(ioctl(writer, TIOCSTI, &c) == -1 && errno == EPERM);
        CHECK(setsid() == getpid() && ioctl(slave, TIOCSCTTY, 0) == 0);
        CHECK(ioctl(slave, TIOCSTI, &c) == 0);
        CHECK(read(master, text, sizeof(text)) > 0); /* the echo, which its end would wait for */
        _exit(failed_checks);
    }
    expect_success(pid);
    CHECK(close(slave) == 0 && close(master) == 0);
}

/* Below another root the slave's name can stand for anything. */
static void names_that_mislead()
{
    struct stat status;
    const int master = open("/dev/ptmx", O_RDWR);

    CHECK(mkdir("/tmp/jail", 0755) == 0 && mkdir("/tmp/jail/dev", 0755) == 0);
    const int file = open("/tmp/jail/dev/ttyp0", O_RDWR | O_CREAT, 0600);
    CHECK(file >= 0);
    const int root = open("/", O_RDONLY);
    CHECK(chroot("/tmp/jail") == 0);
    CHECK(ioctl(master, TIOCGRANTPT, 0) == -1 && errno == EINVAL);
    CHECK(fstat(file, &status) == 0 && (status.st_mode & 07777) == 0600);
    CHECK(fchroot(root) == 0);
    CHECK(close(root) == 0 && close(file) == 0 && close(master) == 0);
    CHECK(unlink("/tmp/jail/dev/ttyp0") == 0 && rmdir("/tmp/jail/dev") == 0 &&
          rmdir("/tmp/jail") == 0);
}

/* A full terminal that is lost in a message does not hold up what is lost after it. */
static void lost_by_short_name()
{
    const int master = open("/dev/ptmx", O_RDWR);

    CHECK(ioctl(master, TIOCPTSNAME, &pair) == 0);
    const pid_t leader = in_child([] {
        int own, ends[2];
        CHECK(setsid() == getpid());
        /* The master keeps what was written before a close, but not for ever more. */
        for (int i = 0; i < 3; i++) {
            const int slave = open(pair.sn, O_RDWR | O_NONBLOCK);
            CHECK(ioctl(slave, TIOCSCTTY, 0) == 0);
            own = open("/dev/tty", O_RDWR);
            while (write(slave, "full", 4) > 0) {
            }
            CHECK(close(slave) == 0);
            if (i < 2)
                close(own);
        }
        lose(own);
        CHECK(pipe(ends) == 0);
        lose(ends[1]);
        pollfd end = {ends[0], POLLIN, 0};
        CHECK(poll(&end, 1, 1000) == 1);
    });
    expect_success(leader);
    CHECK(close(master) == 0);
}

int main()
{
    pairs_by_command();
    masters_by_opening();
    simulated_input();
    names_that_mislead();
    lost_by_short_name();
    return failed_checks;
}
