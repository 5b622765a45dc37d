/*
 * The shell: sh [-eu] [FILE [ARGUMENT]...], or sh [-eu] -c COMMANDS [NAME [ARGUMENT]...]. Without a
 * file it takes commands from its standard input, and prompts where that is a terminal.
 *
 * A line is parsed into a tree of commands (parse.cc); each command's words are expanded when its
 * turn comes (expand.cc), and it runs in the shell itself (builtins.cc) or in a job of one or more
 * processes (run.cc, jobs.cc).
 */
#include "shell.h"
#include <err.h>
#include <stdio.h>
#include <stdlib.h>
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

int main(int, char **words)
{
    bool is_text = false;

    shell_pid = getpid();
    shell_name = words[0];
    take_environment();
    set_variable("IFS", " \t\n"); /* whatever the environment says */
    note_folder();
    for (; words[1] && words[1][0] == '-'; words++)
        for (const char *letter = words[1] + 1; *letter; letter++)
            if (bool *const option = find_option(*letter))
                *option = true;
            else if (*letter == 'c')
                is_text = true;
            else
                errx(2, "usage: sh [-eu] [FILE [ARGUMENT]... | -c COMMANDS [NAME [ARGUMENT]...]]");

    char *const from = words[1];
    char **const name = words + 1 + (from && is_text);
    if (*name)
        shell_name = *name;
    set_arguments(*name ? name + 1 : name);
    if (is_text) {
        if (!from)
            errx(2, "-c needs commands");
        source in(from);
        return run_all(in);
    }
    if (from) {
        const int file = open_commands(from);
        if (file == -1)
            return 127;
        source in(file, false, false);
        return run_all(in);
    }
    if (!isatty(0)) {
        source in(0, true, false);
        return run_all(in);
    }
    enter_terminal();
    source in(0, false, true); /* a terminal gives one line at a time */
    const int status = run_all(in);
    leave_terminal();
    fprintf(stderr, "exit\n"); /* the next prompt may be another shell's */
    return status;
}
