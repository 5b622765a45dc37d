/* What kill does, as a program and in the shell. */
#pragma once

#include "numbers.h"
#include "options.h"
#include <climits>
#include <err.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

struct signal_name {
    const char *name;
    int number;
};

inline constexpr signal_name signal_names[] = {
    {"HUP", SIGHUP},   {"INT", SIGINT},   {"QUIT", SIGQUIT}, {"ABRT", SIGABRT}, {"KILL", SIGKILL},
    {"ALRM", SIGALRM}, {"TERM", SIGTERM}, {"STOP", SIGSTOP}, {"TSTP", SIGTSTP}, {"CONT", SIGCONT},
    {"CHLD", SIGCHLD}, {"USR1", SIGUSR1}, {"USR2", SIGUSR2}, {"PIPE", SIGPIPE}, {"SEGV", SIGSEGV},
};

/* A number or a name, with or without SIG before it; -1: neither. */
inline int signal_called(const char *text)
{
    long long number;

    if (read_number(text, 0, INT_MAX, &number))
        return int(number);
    if (strncmp(text, "SIG", 3) == 0)
        text += 3;
    for (const signal_name &s : signal_names)
        if (strcmp(s.name, text) == 0)
            return s.number;
    return -1;
}

/*
 * kill [-SIGNAL] PROCESS...; `kill_named` does what kill() does, for other names of processes, and
 * gives NO_NAME for the rest.
 */
inline constexpr int NO_NAME = 1;
inline int kill_each(char **words, int (*kill_named)(const char *name, int number))
{
    int number = SIGTERM, status = 0;

    if (words[1] && words[1][0] == '-') {
        number = signal_called(*++words + 1);
        if (number < 0) {
            warnx("%s: no such signal", *words + 1);
            return NOT_UNDERSTOOD;
        }
    }
    if (!words[1]) {
        warnx("usage: kill [-SIGNAL] PROCESS...");
        return 2;
    }
    auto send = [kill_named](const char *word, int signal) {
        long long process;
        const int result = kill_named(word, signal);
        if (result != NO_NAME || !read_number(word, INT_MIN, INT_MAX, &process))
            return result;
        return kill(pid_t(process), signal);
    };
    /* Before any gets it: among the words of a table, numbers may be anything. */
    for (char **word = words; *++word;)
        if (send(*word, 0) == NO_NAME) {
            warnx("%s: no process", *word);
            return NOT_UNDERSTOOD;
        }
    while (*++words) {
        if (send(*words, number) != 0) {
            warn("%s", *words);
            status = 1;
        }
    }
    return status;
}
