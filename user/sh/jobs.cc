#include "numbers.h"
#include "shell.h"
#include <climits>
#include <err.h>
#include <errno.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

job *jobs;
pid_t last_background;

void become_child()
{
    forget_terminal();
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
    int commands = 1;
    for (; c->what == command::pipeline; c = c->right)
        commands++;
    auto *j = static_cast<job *>(malloc(sizeof(job) + commands * sizeof(pid_t)));
    if (!j)
        errx(2, "out of memory");
    *j = {};
    j->next = jobs;
    j->number = number;
    j->text = strdup(text.terminated());
    jobs = j;
    return j;
}

bool stays_for_jobs()
{
    static bool told = false;
    const job *stopped = told || !interactive ? nullptr : jobs;

    while (stopped && !stopped->stopped)
        stopped = stopped->next;
    if (!stopped)
        return false;
    warnx("you have stopped jobs");
    return told = true;
}

/* How jobs of the background ended, the latest ones: a script may ask again. */
static constexpr unsigned KNOWN_ENDS = 256;
static struct {
    pid_t last;
    int status;
} ends[KNOWN_ENDS];
static unsigned ended;

int status_of_ended(const char *name)
{
    long long number;
    if (read_number(name, 1, INT_MAX, &number))
        for (unsigned i = 1; i <= KNOWN_ENDS; i++)
            if (const auto &end = ends[(ended - i) % KNOWN_ENDS]; end.last == number)
                return end.status;
    return NOT_FOUND;
}

static void forget_job(job *gone)
{
    if (gone->known)
        ends[ended++ % KNOWN_ENDS] = {gone->last, gone->status};
    for (job **j = &jobs; *j; j = &(*j)->next)
        if (*j == gone) {
            *j = gone->next;
            free(gone->text);
            free(gone);
            return;
        }
}

/* Those that have not ended: as kill() does it for a group. */
static int signal_members(const job *j, int number)
{
    int result = -1;

    errno = ESRCH;
    for (int i = 0; i < j->count; i++)
        if (j->members[i] != 0 && kill(j->members[i], number) == 0)
            result = 0;
    return result;
}

int kill_job(const job *j, int number)
{
    return j->live != 0 && j->group != 0 ? kill(-j->group, number) : signal_members(j, number);
}

static void signal_job(const job *j, int number)
{
    if (j->group == 0 && number == SIGCONT)
        kill(0, number); /* whom ^Z has stopped, too */
    else
        kill_job(j, number);
}

pid_t fork_into(job *j, bool foreground)
{
    /* In a loop, ^C is for the shell, too: between two commands nobody else would hear it. */
    const bool apart = interactive && !(foreground && loops != 0);

    const pid_t child = fork();
    if (child == -1) {
        warn("fork");
        return -1;
    }
    if (apart) {
        /* Both do it, since either may be the first to need it. */
        const bool first = j->group == 0;
        if (first)
            j->group = child != 0 ? child : getpid();
        setpgid(child, j->group);
        /* The others may come late: when the job has stopped, and the shell has the terminal. */
        if (foreground && first)
            give_terminal(j->group);
    }
    if (child == 0) {
        const bool ignores = !interactive && !foreground;
        become_child();
        if (ignores) {
            signal(SIGINT, SIG_IGN);
            signal(SIGQUIT, SIG_IGN);
        }
        return 0;
    }
    /* A ^C that a shell still got while the job started is for the job. */
    if (apart && foreground && interrupted)
        signal_job(j, SIGINT);
    j->members[j->count++] = j->last = child;
    j->live++;
    return child;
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

int wait_for(job *j)
{
    lend_terminal(j);
    while (j->live != 0 && !j->stopped) {
        int status;
        const pid_t child = waitpid(-1, &status, WUNTRACED);
        if (child > 0) {
            if (!interactive && !WIFEXITED(status))
                take_terminal_from(child, WIFSTOPPED(status));
            note_change(child, status);
        } else if (errno != EINTR) {
            j->live = 0;
        } else if (interrupted) {
            break;
        } else if (terminal_is_lost()) {
            signal_job(j, SIGSTOP);
        }
    }
    const pid_t front = take_terminal();
    if (front != getpgrp())
        j->front = front;
    /* A program that did not end by itself may have left the terminal without echo, or ^C. */
    if (j->signal != 0)
        restore_settings();
    else if (j->status == 0)
        note_settings();
    if (j->live != 0 && !j->stopped)
        return 128 + SIGINT;
    const int status = j->status;
    if (j->stopped) {
        j->known = true;
        fprintf(stderr, "\n");
        print_job(j, "stopped");
        leaving_loops = loops;
        next_round = false;
        return status != 0 ? status : 128 + SIGTSTP; /* the last part has ended, or goes on */
    }
    if (j->signal == SIGINT && interactive)
        interrupt();
    else if (j->signal != 0 && j->signal != SIGINT && j->signal != SIGPIPE)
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
    j->known = true;
    last_background = j->last;
    if (interactive)
        fprintf(stderr, "[%d] %d\n", j->number, j->last);
    else
        tell_of_jobs(); /* scripts may never ask how any of them ended */
}

void hear_of_jobs()
{
    int status;
    for (pid_t child; (child = waitpid(-1, &status, WNOHANG | WUNTRACED)) > 0;)
        note_change(child, status);
}

void tell_of_jobs()
{
    hear_of_jobs();
    for (job *j = jobs, *next; j; j = next) {
        next = j->next;
        if (j->live != 0)
            continue;
        if (interactive && j->known)
            print_job(j, state_of(j));
        forget_job(j);
    }
}

job *find_job(const char *name)
{
    if (!name)
        return jobs;
    long long number;
    if (!read_number(*name == '%' ? name + 1 : name, 1, INT_MAX, &number))
        return nullptr;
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
        if (!give_terminal(j->front))
            give_terminal(j->group);
        /* Each is told once: who stops at once again would go on, and leave the terminal so. */
        const pid_t group = j->group != 0 ? j->group : getpgrp();
        for (int i = 0; i < j->count; i++)
            if (const pid_t other = j->members[i] != 0 ? getpgid(j->members[i]) : -1;
                other != -1 && other != group && other != j->front)
                kill(j->members[i], SIGCONT);
        if (j->front > 0 && j->front != group)
            kill(-j->front, SIGCONT);
    }
    signal_job(j, SIGCONT);
    return foreground ? wait_for(j) : 0;
}
