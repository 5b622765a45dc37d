/* What kill does, as a program and in the shell. */
#pragma once

#include "numbers.h"
#include <climits>
#include <err.h>
#include <signal.h>
#include <string.h>

/* Turns the words of a command into signals: first the signal is found, SIGTERM if none is given,
   then each process gets it in turn. A process goes to `kill_named` first, and is read as a number
   if that gives NO_NAME. One that fails is reported and makes the status 1, but the others still
   get theirs; an unknown signal ends all before any is sent. */
struct signal_name {
    const char *name;
    int number;
};

inline constexpr signal_name signal_names[] = {
    {"HUP", SIGHUP},   {"INT", SIGINT},     {"QUIT", SIGQUIT}, {"ABRT", SIGABRT},
    {"KILL", SIGKILL}, {"ALRM", SIGALRM},   {"TERM", SIGTERM}, {"STOP", SIGSTOP},
    {"TSTP", SIGTSTP}, {"CONT", SIGCONT},   {"CHLD", SIGCHLD}, {"USR1", SIGUSR1},
    {"USR2", SIGUSR2}, {"PIPE", SIGPIPE},   {"SEGV", SIGSEGV}, {"ILL", SIGILL},
    {"TRAP", SIGTRAP}, {"EMT", SIGEMT},     {"FPE", SIGFPE},   {"BUS", SIGBUS},
    {"SYS", SIGSYS},   {"URG", SIGURG},     {"TTIN", SIGTTIN}, {"TTOU", SIGTTOU},
    {"IO", SIGIO},     {"XCPU", SIGXCPU},   {"XFSZ", SIGXFSZ}, {"VTALRM", SIGVTALRM},
    {"PROF", SIGPROF}, {"WINCH", SIGWINCH}, {"INFO", SIGINFO}, {"PWR", SIGPWR},
};

/* A number or a name, with or without SIG before it; -1: neither. */
inline int signal_called(const char *text)
{
    long long number;

    if (read_number(text, 0, INT_MAX, &number))
        return int(number);
    /* The table has its names without SIG: "sigterm" becomes "term", which matches TERM. */
    if (strncasecmp(text, "SIG", 3) == 0)
        text += 3;
    for (const signal_name &s : signal_names)
        if (strcasecmp(s.name, text) == 0)
            return s.number;
    return -1;
}

/*
 * kill [-SIGNAL | -s SIGNAL] PROCESS...; `kill_named` does what kill() does, for other names of
 * processes, and gives NO_NAME for the rest.
 */
inline constexpr int NO_NAME = 1;
inline int kill_each(char **words, int (*kill_named)(const char *name, int number))
{
    int number = SIGTERM, status = 0;

    /* A first word with one dash is the signal, even if it looks like a group: group 5 needs "--
       -5" or "-TERM -5". */
    if (words[1] && words[1][0] == '-' && words[1][1] != '-') {
        words++;
        /* "-9" gives "9", and "-s TERM" gives "TERM". */
        const char *const name = strcmp(*words, "-s") == 0 && words[1] ? *++words : *words + 1;
        number = signal_called(name);
        if (number < 0) {
            warnx("%s: no such signal", name);
            return 1;
        }
    }
    if (words[1] && strcmp(words[1], "--") == 0)
        words++;
    if (!words[1]) {
        warnx("usage: kill [-SIGNAL] PROCESS...");
        return 2;
    }
    while (const char *const word = *++words) {
        long long process;
        int result = kill_named(word, number);
        /* kill() gives 0 or -1, so NO_NAME is left only where the word is no number in range. */
        if (result == NO_NAME && read_number(word, INT_MIN, INT_MAX, &process))
            result = kill(pid_t(process), number);
        if (result == 0)
            continue;
        status = 1;
        if (result == NO_NAME)
            warnx("%s: not a process", word);
        else
            warn("%s", word);
    }
    return status;
}
