/* What kill does, as a program and in the shell. */
#pragma once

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
    char *end;
    const long number = strtoll(text, &end, 10);

    if (*text != '\0' && *end == '\0')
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
            return 2;
        }
    }
    while (*++words) {
        char *end;
        pid_t process = find(*words);
        if (process == 0) {
            process = strtoll(*words, &end, 10);
            if (*end != '\0' || end == *words) {
                warnx("%s: no process", *words);
                status = 2;
                continue;
            }
        }
        if (kill(process, number) != 0) {
            warn("%s", *words);
            status = 1;
        }
    }
    return status;
}
