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

/* kill [-SIGNAL] PROCESS...; `find` knows other names for processes, and says 0 to the rest. */
inline int kill_each(char **words, pid_t (*find)(const char *))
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
    auto process_called = [find](const char *word, long long *process) {
        *process = find(word);
        return *process != 0 || read_number(word, INT_MIN, INT_MAX, process);
    };
    /* Before any gets it: among the words of a table, numbers may be anything. */
    long long process;
    for (char **word = words; *++word;)
        if (!process_called(*word, &process)) {
            warnx("%s: no process", *word);
            return NOT_UNDERSTOOD;
        }
    while (*++words) {
        process_called(*words, &process);
        if (kill(pid_t(process), number) != 0) {
            warn("%s", *words);
            status = 1;
        }
    }
    return status;
}
