/* Commands to terminals, line disciplines, and who may do what. */
#include "abi/errno.h"
#include "io/tty/ldisc.h"
#include "kern/test/ktest.h"
#include "kern/test/pseudo_terminal.h"
#include "kern/test/sysctl_path.h"
#include <initializer_list>

KTEST(disciplines_have_names_and_numbers)
{
    static constinit ttyldisc ppp = {}, first = {}, second = {}, third = {};
    pseudo_terminal pty;
    char name[TTLINEDNAMELEN] = "ppp";
    int number;

    ppp = first = second = third = *ttyldisc_default();
    ppp.l_name = "ppp";
    first.l_name = "first";
    second.l_name = "second";
    third.l_name = "third";
    KCHECK_EQ(pty.control(pty.slave, TIOCSLINED, name), ENXIO);
    KCHECK_EQ(ttyldisc_attach(&ppp), 0);
    KCHECK_EQ(ttyldisc_attach(&ppp), EEXIST);
    KCHECK_EQ(ttyldisc_attach(&first), 0);
    KCHECK_EQ(ttyldisc_attach(&second), 0);
    KCHECK_EQ(ttyldisc_attach(&third), 0);
    KCHECK(ppp.l_no == 5 && first.l_no == 10 && second.l_no == 11 && third.l_no == 12);

    strlcpy(name, "ppp", sizeof(name));
    KCHECK_EQ(pty.control(pty.slave, TIOCSLINED, name), 0);
    KCHECK_EQ(pty.control(pty.slave, TIOCGETD, &number), 0);
    KCHECK_EQ(number, 5);
    KCHECK_EQ(ttyldisc_detach(&ppp), EBUSY);
    number = 7;
    KCHECK_EQ(pty.control(pty.slave, TIOCSETD, &number), ENXIO);
    number = 2;
    KCHECK_EQ(pty.control(pty.slave, TIOCSETD, &number), 0);
    KCHECK_EQ(pty.control(pty.slave, TIOCGLINED, name), 0);
    KCHECK(strcmp(name, "ntty") == 0);
    KCHECK(ttyldisc_detach(&ppp) == 0 && ttyldisc_detach(&first) == 0 &&
           ttyldisc_detach(&second) == 0 && ttyldisc_detach(&third) == 0);
    KCHECK_EQ(ttyldisc_detach(ttyldisc_default()), EBUSY);
    number = 0;
    KCHECK_EQ(pty.control(pty.slave, TIOCSETD, &number), 0);
}

KTEST(queues_change_their_size)
{
    pseudo_terminal pty;
    int size = 5000;

    pty.print("waiting");
    KCHECK_EQ(pty.control(pty.slave, TIOCSQSIZE, &size), EBUSY);
    KCHECK(strcmp(pty.screen(), "waiting") == 0);
    KCHECK_EQ(pty.control(pty.slave, TIOCSQSIZE, &size), 0);
    KCHECK_EQ(pty.control(pty.slave, TIOCGQSIZE, &size), 0);
    KCHECK_EQ(size, 4096);
    KCHECK_EQ(pty.control(pty.slave, FIONSPACE, &size), 0);
    KCHECK_EQ(size, 4096);
    /* They stay, with what was typed, when somebody else opens the terminal. */
    pty.type("typed\n");
    KCHECK(strcmp(pty.screen(), "typed\r\n") == 0);
    KCHECK_EQ(cdev_open(pty.slave, pty.OPEN, 0, curlwp), 0);
    KCHECK(strcmp(pty.line(), "typed\n") == 0);
    for (int bad : {0, -1, 500, 200000})
        KCHECK_EQ(pty.control(pty.slave, TIOCSQSIZE, &bad), EINVAL);
}

KTEST(new_terminals_get_the_size_that_is_set)
{
    int path[3] = {CTL_KERN};
    int size = 3000;
    std::size_t length = sizeof(size);

    path[1] = sysctl_child_number(path, 1, "tty");
    path[2] = sysctl_child_number(path, 2, "qsize");
    KCHECK_EQ(old_sysctl(path, 3, nullptr, nullptr, &size, sizeof(size), nullptr), 0);
    size = 500;
    KCHECK_EQ(old_sysctl(path, 3, nullptr, nullptr, &size, sizeof(size), nullptr), EINVAL);
    KCHECK_EQ(old_sysctl(path, 3, &size, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(size, 2048);
    KCHECK_EQ(pseudo_terminal().terminal()->t_qsize, 2048);
    size = 1024;
    KCHECK_EQ(old_sysctl(path, 3, nullptr, nullptr, &size, sizeof(size), nullptr), 0);
    KCHECK_EQ(pseudo_terminal().terminal()->t_qsize, 1024);
}

KTEST(marks_follow_the_speed)
{
    static constexpr struct {
        int speed, low, high;
    } cases[] = {{0, 32, 128}, {9600, 256, 1216}, {115200, 256, 2048}};
    pseudo_terminal pty;

    for (const auto &c : cases) {
        termios t = pty.modes();
        t.c_ospeed = t.c_ispeed = c.speed;
        KCHECK_EQ(pty.set_modes(t), 0);
        KCHECK_EQ(pty.terminal()->t_lowat, c.low);
        KCHECK_EQ(pty.terminal()->t_hiwat, c.high);
    }
}

/* What comes in while the driver sets the new modes is discarded, too, and not left over. */
KTEST(no_line_is_left_in_the_way)
{
    pseudo_terminal pty;
    tty *tp = pty.terminal();
    char c;

    termios t = pty.modes();
    t.c_lflag &= ~ICANON;
    tp->t_setmodes = [](tty *busy, termios *) {
        ttyinput('x', busy);
        return ttyinput('\n', busy);
    };
    KCHECK_EQ(pty.control(pty.slave, TIOCSETAF, &t), 0);
    tp->t_setmodes = nullptr;
    KCHECK_EQ(cdev_poll(pty.slave, POLLIN, curlwp), 0);
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, &c, 1), -EWOULDBLOCK);
}

KTEST(output_that_was_stopped_or_discarded)
{
    pseudo_terminal pty;
    int count;

    KCHECK_EQ(pty.control(pty.slave, TIOCSTOP, nullptr), 0);
    pty.print("a\nb");
    KCHECK(strcmp(pty.screen(), "") == 0);
    KCHECK_EQ(pty.control(pty.slave, TIOCOUTQ, &count), 0);
    KCHECK_EQ(count, 4);
    KCHECK_EQ(pty.control(pty.slave, TIOCSTART, nullptr), 0);
    KCHECK(strcmp(pty.screen(), "a\r\nb") == 0);

    /* ^O: what is written vanishes, and counts as written. */
    pty.type("\017");
    KCHECK(strcmp(pty.screen(), "^O") == 0);
    KCHECK_EQ(pty.print("lost"), 4);
    KCHECK(strcmp(pty.screen(), "") == 0);
    pty.type("\017");
    KCHECK_EQ(pty.print("kept"), 4);
    KCHECK(strcmp(pty.screen(), "kept") == 0);

    count = FWRITE;
    pty.print("flushed");
    KCHECK_EQ(pty.control(pty.slave, TIOCFLUSH, &count), 0);
    KCHECK(strcmp(pty.screen(), "") == 0);
}

KTEST(the_other_end_is_told_to_stop)
{
    pseudo_terminal pty;
    termios t = pty.modes();
    t.c_iflag |= IXOFF;
    t.c_lflag &= ~(ECHO | ICANON);
    KCHECK_EQ(pty.set_modes(t), 0);

    for (int i = 0; i < 512; i++)
        pty.type("x");
    KCHECK(strcmp(pty.screen(), "") == 0);
    pty.type("x");
    KCHECK(strcmp(pty.screen(), "\023") == 0);
    /* It may go on when the input is read, or thrown away. */
    pty.line();
    KCHECK(strcmp(pty.screen(), "\021") == 0);
    for (int i = 0; i < 600; i++)
        pty.type("x");
    KCHECK(strcmp(pty.screen(), "\023") == 0);
    int direction = FREAD;
    KCHECK_EQ(pty.control(pty.slave, TIOCFLUSH, &direction), 0);
    KCHECK(strcmp(pty.screen(), "\021") == 0);
}
