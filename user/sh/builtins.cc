/* Commands that change the shell itself, or that scripts need all the time. */
#include "../bin/kill.h"
#include "shell.h"
#include <err.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

static int change_directory(int, char **words)
{
    const char *to = words[1] ? words[1] : get_variable("HOME");
    if (chdir(to ? to : "/") == 0)
        return 0;
    warn("cd: %s", to);
    return 1;
}

static int print_directory(int, char **)
{
    char path[1024];
    if (!getcwd(path, sizeof(path))) {
        warn("pwd");
        return 1;
    }
    printf("%s\n", path);
    return 0;
}

static int number_or(const char *text, int usual)
{
    return text ? int(strtoll(text, nullptr, 10)) : usual;
}

static int leave_shell(int, char **words)
{
    fflush(stdout);
    leave_terminal();
    exit(number_or(words[1], last_status) & 0xff);
}

static int leave_loops(const char *count, bool go_on)
{
    const int wanted = number_or(count, 1);
    leaving_loops = wanted < loops ? wanted : loops;
    next_round = go_on && leaving_loops != 0;
    return 0;
}

static int export_variables(int, char **words)
{
    while (*++words) {
        const char *value = assigned_value(*words);
        if (value)
            (*words)[value - *words - 1] = '\0';
        const char *old = get_variable(*words);
        set_variable(*words, value ? value : old ? old : "")->exported = true;
    }
    return 0;
}

static int print_variables(int, char **words)
{
    if (words[1]) {
        warnx("set: this shell has no options, and takes no arguments");
        return 2;
    }
    for (const variable *v = variables; v; v = v->next)
        printf("%s=%s\n", v->name, v->value);
    return 0;
}

static int shift_arguments(int, char **words)
{
    const int by = number_or(words[1], 1);
    if (by < 0 || by > argument_count)
        return 1;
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

    if (words[1] && strcmp(words[1], "-r") == 0)
        words++;
    while ((count = read(0, &c, 1)) == 1 && c != '\n')
        line.add(c);
    const bool complete = count == 1;

    auto is_blank = [](char c) { return c == ' ' || c == '\t'; };
    char *at = line.terminated(), *end = at + line.count();
    while (end != at && is_blank(end[-1]))
        *--end = '\0';
    while (*++words) {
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

static int run_file(int, char **words)
{
    const int fd = words[1] ? open(words[1], O_RDONLY | O_CLOEXEC) : -1;
    if (fd == -1) {
        warn("%s", words[1] ? words[1] : ".");
        return 1;
    }
    source in(fd, false, false);
    const int status = run_all(in);
    close(fd);
    return status;
}

static int wait_for_jobs(int, char **words)
{
    if (words[1]) {
        job *j = find_job(words[1]);
        return j ? wait_for(j) : 127;
    }
    for (job *j = jobs, *next; j && !interrupted; j = next) {
        next = j->next;
        if (!j->stopped)
            wait_for(j);
    }
    return 0;
}

static int list_jobs(int, char **)
{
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
    return kill_each(words, [](const char *name) {
        const job *j = *name == '%' ? find_job(name) : nullptr;
        return !j ? 0 : j->group != 0 ? -j->group : j->last;
    });
}

static int set_mask(int, char **words)
{
    if (words[1]) {
        umask(strtoull(words[1], nullptr, 8));
        return 0;
    }
    const mode_t mask = umask(0);
    umask(mask);
    printf("%04o\n", unsigned(mask));
    return 0;
}

static constexpr struct {
    const char *name;
    builtin *function;
} builtins[] = {
    {":", [](int, char **) { return 0; }},
    {"true", [](int, char **) { return 0; }},
    {"false", [](int, char **) { return 1; }},
    {"[", test},
    {"test", test},
    {"cd", change_directory},
    {"pwd", print_directory},
    {"exit", leave_shell},
    {"break", [](int, char **words) { return leave_loops(words[1], false); }},
    {"continue", [](int, char **words) { return leave_loops(words[1], true); }},
    {"export", export_variables},
    {"set", print_variables},
    {"unset",
     [](int, char **words) {
         while (*++words)
             unset_variable(*words);
         return 0;
     }},
    {"shift", shift_arguments},
    {"read", read_line},
    {".", run_file},
    {"wait", wait_for_jobs},
    {"jobs", list_jobs},
    {"fg", [](int, char **words) { return continue_named(words[1], true); }},
    {"bg", [](int, char **words) { return continue_named(words[1], false); }},
    {"kill", kill_jobs},
    {"umask", set_mask},
};

builtin *find_builtin(const char *name)
{
    for (const auto &entry : builtins)
        if (strcmp(entry.name, name) == 0)
            return entry.function;
    return nullptr;
}
