/* Commands that change the shell itself, or that scripts need all the time. */
#include "../bin/echo.h"
#include "../bin/kill.h"
#include "numbers.h"
#include "shell.h"
#include <climits>
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

int refuse(const char *command, const char *word)
{
    warnx("%s: \"%s\" is not for this shell", command, word);
    return give_up();
}

static bool is_name(const char *word)
{
    return *word && word[name_length(word)] == '\0';
}

static int leave_shell(int, char **words)
{
    long long status = status_at_end();
    if (words[1] && !read_number(words[1], 0, INT_MAX, &status))
        return refuse("exit", words[1]);
    if (stays_for_jobs())
        return give_up(1);
    fflush(stdout);
    leave_terminal();
    end_shell(int(status) & 0xff);
}

static int leave_loops(char **words, bool go_on)
{
    long long wanted = 1;
    if (words[1] && !read_number(words[1], 1, INT_MAX, &wanted))
        return refuse(words[0], words[1]);
    leaving_loops = wanted < loops ? int(wanted) : loops;
    next_round = go_on && leaving_loops != 0;
    return 0;
}

static int export_variables(int count, char **words)
{
    if (count == 1)
        return refuse("export", "no name");
    while (*++words) {
        const char *value = assigned_value(*words);
        if (value)
            (*words)[value - *words - 1] = '\0';
        if (!is_name(*words))
            return refuse("export", *words);
        const variable *old = find_variable(*words);
        if (!value && old && !old->value) {
            warnx("export: %s: nothing has set it", *words);
            return give_up();
        }
        set_variable(*words, value ? value : old ? old->value : "")->exported = true;
    }
    return 0;
}

/* So that a shell can read them again. */
static int print_variables(int, char **words)
{
    if (words[1])
        return refuse("set", words[1]);
    for (const variable *v = variables; v; v = v->next) {
        if (!v->value)
            continue;
        growing<char> quoted;
        for (const char *at = v->value; *at; at++)
            if (*at == '\'')
                add_text(quoted, "'\"'\"'");
            else
                quoted.add(*at);
        printf("%s='%s'\n", v->name, quoted.terminated());
    }
    return 0;
}

static int remove_variables(int, char **words)
{
    while (*++words) {
        if (!is_name(*words))
            return refuse("unset", *words);
        unset_variable(*words);
    }
    return 0;
}

static int shift_arguments(int, char **words)
{
    long long by = 1;
    if ((words[1] && !read_number(words[1], 0, INT_MAX, &by)) || by > argument_count)
        return refuse("shift", words[1] ? words[1] : "an argument that is not there");
    char *const name = arguments[0];
    arguments += by;
    arguments[0] = name;
    argument_count -= by;
    return 0;
}

/* A line, word by word; the last variable gets the rest. */
static int read_line(int, char **words)
{
    growing<char> line;
    char c;
    ssize_t count;

    for (char **name = words + 1; *name; name++)
        if (is_name(*name))
            miss_variable(*name);
    const bool raw = words[1] && strcmp(words[1], "-r") == 0;
    words += raw;
    for (char **name = words + 1; name == words + 1 || *name; name++)
        if (!*name || !is_name(*name)) {
            warnx("usage: read [-r] NAME...");
            return give_up();
        }
    while ((count = read(0, &c, 1)) == 1 && c != '\n') {
        if (c == '\\' && !raw)
            return refuse("read", "a backslash, without -r,");
        if (c != '\0')
            line.add(c);
    }
    if (count == -1 && errno != EINTR) {
        /* A loop must not take this for the end, and what follows not for success. */
        warn("read");
        return give_up();
    }
    const bool complete = count == 1;

    auto is_blank = [](char c) { return c == ' ' || c == '\t'; };
    char *at = line.terminated(), *end = at + line.count();
    while (end != at && is_blank(end[-1]))
        *--end = '\0';
    while (*++words) {
        if (strcmp(*words, "IFS") == 0)
            return refuse("read", *words);
        while (is_blank(*at))
            at++;
        char *const word = at;
        if (words[1]) {
            while (*at && !is_blank(*at))
                at++;
            if (*at)
                *at++ = '\0';
        }
        set_variable(*words, word);
    }
    return !complete;
}

static int run_file(int count, char **words)
{
    /* Others look for a name without a slash elsewhere. */
    if (count != 2 || !strchr(words[1], '/'))
        return refuse(".", count == 1 ? "no file" : words[count - 1]);
    const int fd = open_commands(words[1]);
    if (fd == -1)
        return give_up();
    source in(fd, false, false);
    const int status = run_all(in);
    close(fd);
    return status;
}

static int wait_for_jobs(int, char **words)
{
    if (words[1]) {
        int status = 0;
        while (*++words && !interrupted) {
            if (**words == '-')
                return refuse("wait", *words);
            job *j = find_job(*words);
            status = j ? wait_for(j) : status_of_ended(*words);
            if (status == NOT_FOUND)
                return refuse("wait", *words); /* who waits for this shell would take it for that */
        }
        return status;
    }
    for (job *j = jobs, *next; j && !interrupted; j = next) {
        next = j->next;
        if (!j->stopped)
            wait_for(j);
    }
    return 0;
}

static int list_jobs(int, char **words)
{
    if (words[1])
        return refuse("jobs", words[1]);
    tell_of_jobs();
    for (const job *j = jobs; j; j = j->next)
        printf("[%d] %s  %s\n", j->number, state_of(j), j->text);
    return 0;
}

static int continue_named(const char *name, bool foreground)
{
    job *j = interactive ? find_job(name) : nullptr;
    if (j)
        return continue_job(j, foreground);
    warnx("no such job");
    return 1;
}

/* Jobs have numbers of their own: %1. */
static int kill_jobs(int, char **words)
{
    hear_of_jobs(); /* what has ended is no process any more */
    const int status = kill_each(words, [](const char *name, int number) {
        const job *j = *name == '%' ? find_job(name) : nullptr;
        return j ? kill_job(j, number) : NO_NAME;
    });
    return is_refusal(status) ? give_up() : status;
}

static int set_mask(int, char **words)
{
    if (words[1]) {
        long long wanted;
        if (!read_number(words[1], 0, 0777, &wanted, 8)) {
            warnx("umask: %s: not an octal number", words[1]);
            return give_up();
        }
        umask(mode_t(wanted));
        return 0;
    }
    const mode_t mask = umask(0);
    umask(mask);
    printf("%04o\n", unsigned(mask));
    return 0;
}

static int replace_shell(int, char **words)
{
    if (!words[1])
        return 0;
    if (const int refused = refused_behind())
        return give_up(refused, true);
    if (char *program = find_program(words[1]))
        execute(program, words + 1);
    return give_up(status_without_program());
}

static constexpr builtin builtins[] = {
    {":", [](int, char **) { return 0; }, true},
    {"true", [](int, char **) { return 0; }},
    {"false", [](int, char **) { return 1; }},
    {"[", test},
    {"test", test},
    /* Of any length, while the words of a program have a limit. */
    {"echo",
     [](int, char **words) {
         echo(words, interrupted);
         return 0;
     }},
    {"cd", change_directory},
    {"pwd", print_directory},
    {"exit", leave_shell, true},
    {"exec", replace_shell, true},
    {"break", [](int, char **words) { return leave_loops(words, false); }, true},
    {"continue", [](int, char **words) { return leave_loops(words, true); }, true},
    {"export", export_variables, true},
    {"set", print_variables, true},
    {"unset", remove_variables, true},
    {"shift", shift_arguments, true},
    {"read", read_line},
    {".", run_file, true},
    {"wait", wait_for_jobs},
    {"jobs", list_jobs},
    {"fg", [](int, char **words) { return continue_named(words[1], true); }},
    {"bg", [](int, char **words) { return continue_named(words[1], false); }},
    {"kill", kill_jobs},
    {"umask", set_mask},
    /* A script that went on without these might do anything. */
    {"[[", nullptr},
    {"alias", nullptr},
    {"chdir", nullptr},
    {"command", nullptr},
    {"declare", nullptr},
    {"eval", nullptr},
    {"getopts", nullptr},
    {"hash", nullptr},
    {"let", nullptr},
    {"local", nullptr},
    {"popd", nullptr},
    {"printf", nullptr},
    {"pushd", nullptr},
    {"readonly", nullptr},
    {"return", nullptr},
    {"source", nullptr},
    {"times", nullptr},
    {"trap", nullptr},
    {"type", nullptr},
    {"typeset", nullptr},
    {"ulimit", nullptr},
    {"unalias", nullptr},
};

const builtin *find_builtin(const char *name)
{
    for (const builtin &entry : builtins)
        if (strcmp(entry.name, name) == 0)
            return &entry;
    return nullptr;
}
