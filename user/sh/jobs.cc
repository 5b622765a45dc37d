#include "abi/procinfo.h"
#include "shell.h"
#include <array>
#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

job *jobs;
pid_t last_background;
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

static void note_settings()
{
    tcgetattr(terminal, &settings);
    settings.c_lflag &= ~FLUSHO; /* ^O is for what is printed just now */
}

void start_jobs()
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
    action.sa_handler = [](int) { interrupted = true; };
    sigaction(SIGINT, &action, nullptr);
    action.sa_handler = [](int) {};
    sigaction(SIGALRM, &action, nullptr);

    setpgid(0, 0);
    tcsetpgrp(terminal, getpgrp());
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

void end_jobs()
{
    if (interactive && tcgetpgrp(terminal) == getpgrp())
        tcsetpgrp(terminal, starting_group);
}

void become_child()
{
    if (interactive)
        for (int s : terminal_signals)
            signal(s, SIG_DFL);
    interactive = false;
    jobs = nullptr;

    /* A ^C that the shell got instead. */
    if (interrupted)
        kill(getpid(), SIGINT);
}

/* Roughly as it was typed. */
static void describe(const command *c, growing<char> &text)
{
    if (!c)
        return;
    if (c->what != command::simple) {
        describe(c->left, text);
        if (c->what == command::pipeline)
            add_text(text, "| ");
        describe(c->right, text);
        return;
    }
    for (const char *const *word = c->words; *word; word++) {
        add_text(text, *word);
        text.add(' ');
    }
}

job *new_job(const command *c)
{
    growing<char> text;
    if (interactive)
        describe(c, text);

    int number = 1;
    for (const job *other = jobs; other; other = other->next)
        if (other->number >= number)
            number = other->number + 1;
    auto *j = static_cast<job *>(malloc(sizeof(job)));
    if (!j)
        errx(2, "out of memory");
    *j = {};
    j->next = jobs;
    j->number = number;
    j->text = strdup(text.terminated());
    jobs = j;
    return j;
}

static void forget_job(job *gone)
{
    for (job **j = &jobs; *j; j = &(*j)->next)
        if (*j == gone) {
            *j = gone->next;
            free(gone->text);
            free(gone);
            return;
        }
}

/*
 * In a loop, a job at the terminal has one more member, which listens for ^C until the shell has
 * the terminal again: when a command has just ended, nobody else would get it.
 */
static void start_listener(job *j)
{
    const pid_t child = fork();
    if (child == 0) {
        become_child();
        for (;;)
            pause();
    }
    if (child != -1 && setpgid(child, child) == 0)
        j->group = j->listener = child;
}

static void listener_ended(job *j, int status)
{
    j->listener = 0;
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGINT)
        interrupted = true;
}

static void dismiss_listener(job *j)
{
    int status;

    /* A SIGINT that it already has comes first. */
    kill(j->listener, SIGTERM);
    kill(j->listener, SIGCONT);
    if (waitpid(j->listener, &status, 0) != -1)
        listener_ended(j, status);
}

bool fork_into(job *j, bool foreground)
{
    fflush(stdout);
    if (j->count == int(std::size(j->members))) {
        warnx("more than %d commands in a pipeline", j->count);
        return true;
    }
    if (interactive && foreground && loops != 0 && j->group == 0)
        start_listener(j);
    const pid_t child = fork();
    if (child == -1) {
        warn("fork");
        j->status = 126;
        return true;
    }
    if (interactive) {
        /* Both do it, since either may be the first to need it. */
        if (j->group == 0)
            j->group = child != 0 ? child : getpid();
        setpgid(child, j->group);
        if (foreground)
            tcsetpgrp(terminal, j->group);
    }
    if (child == 0) {
        const bool ignores = !interactive && !foreground;
        become_child();
        if (ignores) {
            signal(SIGINT, SIG_IGN);
            signal(SIGQUIT, SIG_IGN);
        }
        return false;
    }
    /* A ^C that a shell still got while the job started is for the job. */
    if (interactive && foreground && interrupted)
        kill(-j->group, SIGINT);
    j->members[j->count++] = j->last = child;
    j->live++;
    return true;
}

static void note_change(pid_t child, int status)
{
    for (job *j = jobs; j; j = j->next)
        for (int i = 0; i < j->count; i++) {
            if (j->members[i] != child)
                continue;
            const bool stops = WIFSTOPPED(status);
            if (stops) {
                j->stopped = interactive;
            } else {
                j->members[i] = 0; /* its number may come again */
                j->live--;
            }
            if (child == j->last) {
                j->signal = stops ? WSTOPSIG(status) : WIFEXITED(status) ? 0 : WTERMSIG(status);
                j->status = j->signal != 0 ? 128 + j->signal : WEXITSTATUS(status);
            }
            return;
        }
}

static void print_job(const job *j, const char *state)
{
    fprintf(stderr, "[%d] %s  %s\n", j->number, state, j->text);
}

const char *state_of(const job *j)
{
    if (j->live != 0)
        return j->stopped ? "stopped" : "running";
    return j->signal != 0 ? strsignal(j->signal) : "done";
}

/*
 * A shell without jobs may have started one that has: the terminal belongs to that one's group.
 * When the other is killed, the terminal comes back here. When it stops, everything that was
 * started together stops with it, as at ^Z, and is continued together, too.
 */
static void take_terminal_from(pid_t shell, bool stopped)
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
    kproc2 members[4]; /* with more, one will live */
    std::size_t size = sizeof(members);
    const pid_t group = tcgetpgrp(terminal);
    const int path[] = {CTL_KERN, KERN_PROC2,     KERN_PROC_PGRP,
                        group,    sizeof(kproc2), std::size(members)};

    if (group == -1)
        return false;
    if (sysctl(path, std::size(path), members, &size, nullptr, 0) != 0)
        return true;
    for (std::size_t i = 0; i < size / sizeof(kproc2); i++)
        if (members[i].kp_stat < stopped || members[i].kp_stat > dead)
            return true;
    return false;
}

static void set_watch(bool on)
{
    const itimerval each_second = {{on, 0}, {on, 0}};
    setitimer(ITIMER_REAL, &each_second, nullptr);
}

static int silent_seconds;

void lend_terminal()
{
    silent_seconds = 0;
    if (interactive)
        set_watch(true);
}

bool terminal_is_lost()
{
    if (interactive)
        silent_seconds = foreground_lives() ? 0 : silent_seconds + 1;
    return silent_seconds == 2;
}

void take_terminal()
{
    if (!interactive)
        return;
    set_watch(false);
    tcsetpgrp(terminal, getpgrp());
}

int wait_for(job *j)
{
    lend_terminal();
    while (j->live != 0 && !j->stopped) {
        int status;
        const pid_t child = waitpid(-1, &status, WUNTRACED);
        if (child > 0) {
            if (child == j->listener && !WIFSTOPPED(status))
                listener_ended(j, status);
            if (!interactive && !WIFEXITED(status))
                take_terminal_from(child, WIFSTOPPED(status));
            note_change(child, status);
        } else if (errno != EINTR) {
            j->live = 0;
        } else if (interrupted) {
            break;
        } else if (terminal_is_lost()) {
            kill(-j->group, SIGSTOP);
        }
    }
    if (interactive) {
        const pid_t front = tcgetpgrp(terminal);
        if (front != getpgrp())
            j->front = front;
        take_terminal();
        /* A program that did not end by itself may have left the terminal without echo, or ^C. */
        if (j->signal != 0)
            tcsetattr(terminal, TCSANOW, &settings);
        else if (j->status == 0)
            note_settings();
    }
    if (j->listener != 0)
        dismiss_listener(j);
    if (j->live != 0 && !j->stopped)
        return 128 + SIGINT;
    const int status = j->status;
    if (j->stopped) {
        fprintf(stderr, "\n");
        print_job(j, "stopped");
        return status;
    }
    if (j->signal == SIGINT)
        interrupted = interactive;
    else if (j->signal != 0 && j->signal != SIGPIPE)
        fprintf(stderr, "%s\n", strsignal(j->signal));
    forget_job(j);
    return status;
}

void leave_in_background(job *j)
{
    /* Not one process could be made. `kill $!` must not find 0, the shell's own group. */
    if (j->last == 0) {
        forget_job(j);
        return;
    }
    last_background = j->last;
    if (interactive)
        fprintf(stderr, "[%d] %d\n", j->number, j->last);
}

void tell_of_jobs()
{
    int status;
    for (pid_t child; (child = waitpid(-1, &status, WNOHANG | WUNTRACED)) > 0;)
        note_change(child, status);
    for (job *j = jobs, *next; j; j = next) {
        next = j->next;
        if (j->live == 0) {
            print_job(j, state_of(j));
            forget_job(j);
        }
    }
}

job *find_job(const char *name)
{
    if (!name)
        return jobs;
    const int number = strtoll(*name == '%' ? name + 1 : name, nullptr, 10);
    for (job *j = jobs; j; j = j->next)
        if (*name == '%' ? j->number == number : j->last == number)
            return j;
    return nullptr;
}

int continue_job(job *j, bool foreground)
{
    print_job(j, foreground ? "continues" : "continues in the background");
    j->stopped = false;
    if (foreground) {
        if (tcsetpgrp(terminal, j->front) != 0)
            tcsetpgrp(terminal, j->group);
        for (pid_t member : j->members)
            if (member != 0)
                kill(member, SIGCONT);
        if (j->front > 0)
            kill(-j->front, SIGCONT);
    }
    kill(-j->group, SIGCONT);
    return foreground ? wait_for(j) : 0;
}
