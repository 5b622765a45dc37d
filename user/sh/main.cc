/*
 * The shell: sh [FILE [ARGUMENT]...], or sh -c COMMANDS [NAME [ARGUMENT]...]. Without a file it
 * takes commands from its standard input, and prompts where that is a terminal.
 *
 * A line is parsed into a tree of commands (parse.cc); each command's words are expanded when its
 * turn comes (expand.cc), and it runs in the shell itself (builtins.cc) or in a job of one or more
 * processes (run.cc, jobs.cc).
 */
#include "shell.h"
#include <err.h>
#include <stdio.h>
#include <unistd.h>

static void take_environment()
{
    for (char **entry = environ; *entry; entry++) {
        const char *value = assigned_value(*entry);
        if (!value)
            continue;
        (*entry)[value - *entry - 1] = '\0';
        set_variable(*entry, value)->exported = true;
    }
}

int main(int count, char **words)
{
    shell_pid = getpid();
    take_environment();
    note_folder();
    note_errors();
    /* Other shells set these themselves. */
    for (const char *name : {"_", "PPID", "UID", "EUID", "USER", "LOGNAME", "HOSTNAME", "LINENO",
                             "RANDOM", "SECONDS", "IFS", "OPTIND", "PS1", "PS2", "PS4"})
        miss_variable(name);

    if (count > 1 && strcmp(words[1], "-c") == 0) {
        if (count == 2)
            errx(2, "-c needs commands");
        arguments = count > 3 ? words + 3 : words;
        argument_count = count > 3 ? count - 4 : 0;
        source in(words[2]);
        end_shell(run_all(in));
    }
    if (count > 1 && words[1][0] == '-')
        errx(NOT_UNDERSTOOD, "usage: sh [FILE [ARGUMENT]... | -c COMMANDS [NAME [ARGUMENT]...]]");
    if (count > 1) {
        arguments = words + 1;
        argument_count = count - 2;
        const int file = open_commands(words[1]);
        if (file == -1)
            return 127;
        source in(file, false, false);
        end_shell(run_all(in));
    }

    arguments = words;
    if (!isatty(0)) {
        source in(0, true, false);
        end_shell(run_all(in));
    }
    enter_terminal();
    source in(0, false, true); /* a terminal gives one line at a time */
    run_all(in);
    const int status = status_at_end();
    leave_terminal();
    fprintf(stderr, "exit\n"); /* the next prompt may be another shell's */
    return status;
}
