/* Who has the terminal, and in which state: the shell, or one of its jobs. */
#include "abi/procinfo.h"
#include "shell.h"
#include <array>
#include <err.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <termios.h>
#include <unistd.h>

bool interactive;

static int terminal;         /* while interactive */
static termios settings;     /* of the terminal, for who types at the prompt */
static pid_t starting_group; /* to which it belonged before */

/* What ^C, ^\ and ^Z send is for jobs; the last two come when a job of the background prints. */
static constexpr int terminal_signals[] = {SIGINT, SIGQUIT, SIGTSTP, SIGTTIN, SIGTTOU};

/* A process of the background that wants to change the terminal, if only to what it is, stops. */
static void wait_for_foreground(int tty)
{
    termios same;
    if (tcgetattr(tty, &same) == 0)
        tcsetattr(tty, TCSANOW, &same);
}

void note_settings()
{
    if (!interactive)
        return;
    tcgetattr(terminal, &settings);
    settings.c_lflag &= ~FLUSHO; /* ^O is for what is printed just now */
}

void restore_settings()
{
    if (interactive)
        tcsetattr(terminal, TCSANOW, &settings);
}

static void set_watch(bool on)
{
    const itimerval each_second = {{on, 0}, {on, 0}};
    setitimer(ITIMER_REAL, &each_second, nullptr);
}

static kproc2 members[32]; /* of a group, or the first ones */

static int list_members(pid_t group)
{
    std::size_t size = sizeof(members);
    const int path[] = {CTL_KERN, KERN_PROC2,     KERN_PROC_PGRP,
                        group,    sizeof(kproc2), std::size(members)};

    return sysctl(path, std::size(path), members, &size, nullptr, 0) == 0
               ? int(size / sizeof(kproc2))
               : -1;
}

static volatile bool lent = false;
static volatile bool stoppable = false; /* a job in the shell's own group */

/*
 * ^Z, while a loop's command runs in the shell's own group. It does not stop the others there if
 * the shell is the session's first: nobody would continue that group.
 */
static void stop_others(int)
{
    const int count = stoppable ? list_members(getpgrp()) : 0;

    for (int i = 0; i < count; i++)
        if (members[i].kp_pid != getpid())
            kill(members[i].kp_pid, SIGSTOP);
}

static void watch_from_now(int)
{
    if (lent)
        set_watch(true);
}

/*
 * `kill 0` and `kill $$` are for jobs: the next shell would begin in another folder, and people
 * might not see that it is another one. But a child that has only just begun ends.
 */
static void end_child(int number)
{
    if (getpid() == shell_pid)
        return;
    signal(number, SIG_DFL);
    kill(getpid(), number);
}

void enter_terminal()
{
    interactive = true;
    terminal = fcntl(0, F_DUPFD_CLOEXEC, 10);

    wait_for_foreground(terminal);
    note_settings();
    starting_group = getpgrp();
    const pid_t owner = tcgetpgrp(terminal);
    if (owner != -1 && owner != starting_group)
        errx(1, "somebody else has the terminal");
    for (int s : terminal_signals)
        signal(s, SIG_IGN);

    /* A read at the prompt ends. */
    struct sigaction action = {};
    action.sa_handler = [](int) { interrupt(); };
    sigaction(SIGINT, &action, nullptr);
    action.sa_handler = [](int) {};
    sigaction(SIGALRM, &action, nullptr);
    action.sa_handler = watch_from_now;
    action.sa_flags = SA_RESTART;
    sigaction(SIGCONT, &action, nullptr);
    action.sa_handler = stop_others;
    sigaction(SIGTSTP, &action, nullptr);
    action.sa_handler = end_child;
    sigaction(SIGTERM, &action, nullptr);

    setpgid(0, 0);
    tcsetpgrp(terminal, getpgrp());
    if (const pid_t first = tcgetsid(terminal); first > 0 && first != shell_pid)
        kill(first, SIGCONT);
}

bool regain_terminal()
{
    if (tcgetpgrp(terminal) == getpgrp())
        return false;
    signal(SIGTTOU, SIG_DFL);
    wait_for_foreground(terminal);
    signal(SIGTTOU, SIG_IGN);
    if (tcgetsid(terminal) == shell_pid)
        tcsetpgrp(terminal, getpgrp());
    return tcgetpgrp(terminal) == getpgrp();
}

bool let_wait(int fd)
{
    const int flags = fcntl(fd, F_GETFL);
    return (flags & O_NONBLOCK) && fcntl(fd, F_SETFL, flags & ~O_NONBLOCK) == 0;
}

void set_erase_character(char c)
{
    settings.c_cc[VERASE] = c;
    restore_settings();
}

void read_terminal_again()
{
    dup2(terminal, 0);
}

bool give_terminal(pid_t group)
{
    return tcsetpgrp(terminal, group) == 0;
}

void forget_terminal()
{
    if (interactive)
        for (int s : terminal_signals)
            signal(s, SIG_DFL);
    interactive = false;
}

void leave_terminal()
{
    if (interactive && tcgetpgrp(terminal) == getpgrp())
        tcsetpgrp(terminal, starting_group);
}

void take_terminal_from(pid_t shell, bool stopped)
{
    const int tty = open("/dev/tty", O_RDWR | O_CLOEXEC);
    const pid_t owner = tcgetpgrp(tty); /* -1: a group that has ended */

    if (owner == (stopped ? shell : -1))
        tcsetpgrp(tty, getpgrp());
    if (owner == shell) {
        kill(0, SIGTSTP);
        wait_for_foreground(tty);
        tcsetpgrp(tty, shell);
        kill(-shell, SIGCONT);
    }
    close(tty);
}

/* Whether ^C would reach anybody. */
static bool foreground_lives()
{
    enum { stopped = 4, dead = 6 };
    const pid_t group = tcgetpgrp(terminal);
    const int count = group == -1 ? 0 : list_members(group);

    for (int i = 0; i < count; i++)
        if (members[i].kp_stat < stopped || members[i].kp_stat > dead)
            return true;
    return count == -1;
}

static int silent_seconds;

void lend_terminal(const job *to)
{
    silent_seconds = 0;
    lent = interactive;
    stoppable = interactive && to && to->group == 0;
    if (interactive && to && to->front != 0 && to->front != to->group)
        set_watch(true);
}

bool terminal_is_lost()
{
    if (interactive)
        silent_seconds = foreground_lives() ? 0 : silent_seconds + 1;
    return silent_seconds == 2;
}

pid_t take_terminal()
{
    if (!interactive)
        return getpgrp();
    const pid_t owner = tcgetpgrp(terminal);
    lent = false;
    stoppable = false;
    set_watch(false);
    give_terminal(getpgrp());
    let_wait(terminal);
    return owner;
}
