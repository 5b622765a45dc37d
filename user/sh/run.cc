/*
 * Runs the trees of commands that the parser makes. run_all() reads a line and gives its tree to
 * run(); run_part() opens a scratch scope and redirects, and run_bare() goes by the kind of
 * command, coming back to run() for what is inside. Pipelines and subshells get children. Statuses
 * travel up as return values, while leaving a loop or a function, and ^C, are shared variables:
 * loops and sequences look at them after each step and unwind by themselves.
 */
#include "../bin/streams.h"
#include "../lib/format.h"
#include "redirect.h"
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

int last_status;
volatile bool interrupted;
int loops, leaving_loops;
bool next_round, ends_at_failure, needs_variables;

static int conditions; /* that are running: somebody looks at their status */

int open_commands(const char *name)
{
    const int fd = open_input(name);
    if (fd == -1)
        return -1;
    // A copy at 10 or above stays clear of a script's own redirections, and programs do not
    // inherit it.
    const int own = fcntl(fd, F_DUPFD_CLOEXEC, FIRST_OWN);
    if (own == -1)
        warn("%s", name);
    close(fd);
    return own;
}

void interrupt()
{
    if (!interrupted)
        write(2, "\n", 1);
    interrupted = true;
}

void end_shell(int status)
{
    leave_terminal();
    exit(close_output(status));
}

int end_script(int status)
{
    if (!interactive)
        end_shell(status);
    return status;
}

int end_line()
{
    // Taken before `interrupted` is set for errors, too: 130 after ^C, as SIGINT is 2, and
    // otherwise 2. Once it is set, stopping() ends the loops and sequences on the way up to the
    // prompt.
    const int status = interrupted ? 128 + SIGINT : 2;
    interrupted = true;
    return end_script(status);
}

static char *const *environment()
{
    growing<char *> all;
    for (const variable *v = variables; v; v = v->next) {
        // A hidden variable is left out even if it is exported, so that a name comes at most once.
        if (!v->exported || !v->value || find_variable(v->name) != v)
            continue;
        growing<char> entry;
        add_text(entry, v->name);
        entry.add('=');
        add_text(entry, v->value);
        all.add(entry.terminated());
    }
    return all.terminated();
}

// An empty piece of PATH means the current directory: with /bin::/sbin, ls is sought as /bin/ls,
// ls and /sbin/ls. A name with a slash gets an empty list, whose single round tries the name
// itself.
char *find_file(const char *name, int mode)
{
    int error = ENOENT;
    const char *path = get_variable("PATH");
    const char *at = strchr(name, '/') ? "" : path ? path : "/bin:/sbin";

    for (;; at++) {
        growing<char> file;
        while (*at && *at != ':')
            file.add(*at++);
        if (file.count() != 0)
            file.add('/');
        add_text(file, name);
        if (access(file.terminated(), mode) == 0)
            return file.terminated();
        // EACCES from one directory is kept past later misses, so that execute() gives 126 and not
        // 127.
        if (errno != ENOENT && errno != ENOTDIR)
            error = errno;
        if (!*at)
            break;
    }
    errno = error;
    return nullptr;
}

/* What the first line of a script names: the interpreter, and maybe an argument. False: nothing. */
static bool add_interpreter(const char *script, growing<char *> &words)
{
    char line[1024];
    const int file = open(script, O_RDONLY);
    const ssize_t count = read(file, line, sizeof(line) - 1);

    close(file);
    // If open() failed, read() fails as well, and the empty line names no interpreter.
    line[count > 0 ? count : 0] = '\0';
    if (strncmp(line, "#!", 2) != 0)
        return false;
    // All that follows the interpreter is one argument, blanks included: #!/bin/awk -f x gives
    // "/bin/awk" and "-f x".
    const char *const name = line + 2 + strspn(line + 2, " \t");
    const std::size_t length = strcspn(name, " \t\n");
    const char *const argument = name + length + strspn(name + length, " \t");
    if (length == 0)
        return false;
    words.add(scratch_text(name, length));
    if (const std::size_t rest = strcspn(argument, "\n"))
        words.add(scratch_text(argument, rest));
    return true;
}

/* The kernel starts no script whose interpreter is one, too. */
static void execute_script(char *program, char *const *arguments)
{
    growing<char *> words;

    words.add(program);
    while (*arguments)
        words.add(*arguments++);
    // Each round puts one more interpreter in front, as long as the last one was a script itself:
    // a x becomes b a x, then /bin/sh b a x. A sixth one is not tried, but gives ELOOP.
    for (int depth = 0; errno == ENOEXEC; depth++) {
        growing<char *> longer;
        if (!add_interpreter(words[0], longer)) {
            // Reading the file may have changed errno, and execute() needs this value to turn to
            // /bin/sh.
            errno = ENOEXEC;
            return;
        }
        for (char *word : words)
            longer.add(word);
        words = longer;
        if (depth == 5)
            errno = ELOOP;
        else
            execve(words[0], words.terminated(), environment());
    }
}

// The kernel tries first, then the #! line is followed here, and a text without one goes to
// /bin/sh. ENOEXEC leads from one to the next, so nothing may change errno between a failed
// attempt and the test behind it.
int execute(char *const *words)
{
    char *const program = find_file(words[0], X_OK);
    if (program)
        execve(program, words, environment());
    if (program && errno == ENOEXEC)
        execute_script(program, words + 1);
    if (program && errno == ENOEXEC) {
        growing<char *> script;
        static char shell[] = "/bin/sh";
        script.add(shell);
        script.add(program);
        for (char *const *word = words; *++word;)
            script.add(*word);
        execve(shell, script.terminated(), environment());
    }
    const bool found = errno != ENOENT;
    if (found)
        warn("%s", words[0]);
    else
        warnx("%s: not found", words[0]);
    return found ? NOT_PERMITTED : NOT_FOUND;
}

// In place, this process is a child already: it makes no other and does not return. Otherwise a
// failed redirection ends just the child, with 2.
static int run_program(const command *c, redirections &wanted, char *const *words, bool in_place)
{
    job *const j = in_place ? nullptr : new_job(c);
    const pid_t child = in_place ? 0 : fork_into(j, true);

    if (child == 0)
        exit(redirect(wanted) ? execute(words) : 2);
    const int status = wait_for(j);
    return child == -1 ? end_script() : status;
}

/* Without words there are only assignments, and files to be made. */
static int run_builtin(const builtin *own, redirections &wanted, char **words)
{
    redirections_for_now redirected(wanted);

    if (!redirected)
        return own && own->special ? end_script() : 2;
    // For x=$(false) this is the status of the substitution. run_simple() sets it to 0 beforehand,
    // so that x=1 succeeds.
    if (!own)
        return substituted_status;
    if (strcmp(own->name, "exec") == 0 && !words[1])
        redirected.keep();
    return redirected.end(status_with_output(own->run(words)));
}

// Words are expanded first, then redirections, and assignments last: x=1 echo $x prints the old x.
static int run_simple(const command *c, bool in_place)
{
    growing<char *> fields;
    redirections wanted;
    const char *const *first = c->words, *const *assigned = first;

    substituted_status = 0;
    while (*first && assigned_value(*first))
        first++;
    for (const char *const *word = first; *word; word++) {
        const char *const value = assigned_value(*word);
        const builtin *const named = value ? find_builtin(*first) : nullptr;
        char *const text = named && named->assigns ? expand_whole(*word, value) : nullptr;
        if (text)
            fields.add(text);
        else if (!expand(*word, fields))
            return end_line();
    }
    if (!expand_redirections(c->redirections, wanted))
        return end_line();

    char **words = fields.terminated();
    // A function runs like a builtin that is not special: assignments before it are undone, and a
    // failed redirection does not end the script.
    static constexpr builtin call = {"", call_function};
    const builtin *own = words[0] && find_function(words[0]) ? &call : nullptr;
    // Functions are not looked up again behind "command", so command ls gets past a function ls.
    // With an option, as in command -v ls, the words stay as they are.
    while (!own && words[0] && strcmp(words[0], "command") == 0 && words[1]) {
        const bool ends_options = strcmp(words[1], "--") == 0;
        if (words[1][0] == '-' && !ends_options)
            break;
        words += 1 + ends_options;
    }
    if (!own && words[0])
        own = find_builtin(words[0]);

    /* Before other commands, assignments hold only for those, and hide what has the same name. */
    const bool lasting = !words[0] || (own && own->special);
    // Not null, or a command without assignments would look like one whose value could not be
    // expanded. After such a failure `assigned` stays at the culprit, and the loop at the end
    // undoes just those before it.
    const char *value = "";
    for (; assigned != first && (value = expand_whole(assigned_value(*assigned))); assigned++) {
        const char *const name = assigned_name(*assigned);
        variable *const v = lasting ? set_variable(name, value) : add_variable(name, value);
        v->exported = v->exported || words[0];
    }
    const int status = !value             ? end_line()
                       : own || !words[0] ? run_builtin(own, wanted, words)
                                          : run_program(c, wanted, words, in_place);
    // One for each that was added, since x=1 x=2 cmd hides x twice.
    while (!lasting && assigned != c->words)
        unset_variable(assigned_name(*--assigned));
    return status;
}

static int run_part(const command *, bool in_place);

// The tree of a | b | c leans to the right: `left` is one part, `right` the rest. Anything else,
// such as a subshell, takes a single child. The shell waits only after all parts have been
// started, since they have to run at the same time.
static int run_job(const command *c, bool foreground)
{
    job *j = new_job(c);
    int input = -1;
    bool complete = true; /* no part of a pipeline works on half of what it should get */

    if (!foreground && !interactive)
        input = open("/dev/null", O_RDONLY);
    while (c) {
        const bool more = c->what == command::pipeline;
        int ends[2] = {-1, -1};
        if (more && pipe(ends) != 0) {
            warn("pipe");
            complete = false;
            break;
        }
        const pid_t child = fork_into(j, foreground);
        if (child == 0) {
            if (more)
                close(ends[0]); /* which may be 1, if the shell has no output */
            move_descriptor(input, 0);
            move_descriptor(ends[1], 1);
            exit(run_part(more ? c->left : c, true));
        }
        if (input != -1)
            close(input);
        // If the shell kept the writing end, the next part would not see the end of its input.
        if (more)
            close(ends[1]);
        input = ends[0];
        complete = child != -1;
        c = more && complete ? c->right : nullptr;
    }
    if (input != -1)
        close(input);
    int status = 0;
    if (foreground)
        status = wait_for(j);
    else
        leave_in_background(j);
    return complete ? status : end_script();
}

/* With `set -e` a command that fails ends the shell, unless somebody looks at its status. */
static int look_at(int status)
{
    // fork() copies the counter, so a subshell within a condition is spared, too.
    if (status != 0 && ends_at_failure && conditions == 0)
        end_shell(status);
    return status;
}

static int run_condition(const command *c)
{
    conditions++;
    const int status = run(c);
    conditions--;
    return status;
}

static bool stopping()
{
    return leaving_loops != 0 || returning != -1 || interrupted;
}

/* After a round: whether it was the last. */
static bool loop_ends()
{
    // With leaving_loops at 2 and next_round set, the inner loop counts down to 1 and ends; the
    // outer one gets to 0, clears next_round and goes on. Without next_round both end.
    if (interrupted || leaving_loops == 0)
        return stopping();
    if (--leaving_loops != 0 || !next_round)
        return true;
    next_round = false;
    return false;
}

static int run_repetition(const command *c)
{
    int status = 0;

    loops++;
    for (;;) {
        // The condition itself may leave the loop. Then `wanted` means nothing, and loop_ends()
        // decides.
        const bool wanted = run_condition(c->left) == 0;
        if (!stopping()) {
            if (!wanted)
                break;
            status = run(c->right);
        }
        if (loop_ends())
            break;
    }
    loops--;
    return status;
}

static int run_each(const command *c)
{
    growing<char *> fields;
    int status = 0;

    for (const char *const *word = c->words; *word; word++)
        if (!expand(*word, fields))
            return end_line();
    loops++;
    for (char *field : fields) {
        set_variable(c->name, field);
        status = run(c->left);
        if (loop_ends())
            break;
    }
    loops--;
    return status;
}

static int run_choice(const command *c)
{
    const char *const text = expand_whole(c->name);
    if (!text)
        return end_line();
    for (const command *option = c->left; option; option = option->left)
        for (const char *const *word = option->words; *word; word++) {
            // Patterns are expanded one by one, so those behind the first match have no effects.
            const char *const pattern = expand_pattern(*word);
            if (!pattern)
                return end_line();
            if (matches(pattern, text))
                return run(option->right);
        }
    return 0;
}

static int run_bare(const command *c, bool in_place)
{
    switch (c->what) {
    case command::simple:
        return look_at(run_simple(c, in_place));
    case command::pipeline:
        return look_at(run_job(c, true));
    case command::subshell:
        return in_place ? run(c->left) : look_at(run_job(c, true));
    case command::background:
        return run_job(c->left, false);
    case command::group:
        return run(c->left);
    case command::both:
    case command::either: {
        const int status = run_condition(c->left);
        // The left status is given back without look_at(): under set -e, false && b does not end
        // the shell.
        return (status == 0) == (c->what == command::both) && !stopping() ? run(c->right) : status;
    }
    case command::negation: {
        const int status = run_condition(c->left);
        // A status that is on its way out of a function must not be turned round.
        return stopping() ? status : !status;
    }
    case command::conditional: {
        const bool holds = run_condition(c->left) == 0;
        // `holds` has lost the number, but run_part() left it in last_status.
        return stopping() ? last_status : run(holds ? c->right : c->otherwise);
    }
    case command::repetition:
        return run_repetition(c);
    case command::each:
        return run_each(c);
    case command::choice:
        return run_choice(c);
    case command::function:
        define_function(c);
        return 0;
    case command::option:
    case command::sequence:
        break;
    }
    int status = 0;
    // A loop and not recursion along `right`, so long sequences do not deepen the stack.
    for (; c && !stopping(); c = c->right)
        status = run(c->left);
    return status;
}

static int run_part(const command *c, bool in_place)
{
    scratch_scope scope;

    // Simple commands expand their redirections themselves, after their words. A subshell gets
    // them in its child, where run_part() comes by again in place.
    if (c->what == command::simple || !c->redirections ||
        (c->what == command::subshell && !in_place))
        return last_status = run_bare(c, in_place);
    redirections wanted;
    if (!expand_redirections(c->redirections, wanted))
        return last_status = end_line();
    redirections_for_now redirected(wanted);
    const int status = redirected ? run_bare(c, in_place) : 0;
    const int ended = redirected.end(redirected ? status : 2);
    /* What failed in there has been looked at, but not whether the files could be used. */
    return last_status = status == 0 ? look_at(ended) : ended;
}

int run(const command *c)
{
    return c ? run_part(c, false) : 0;
}

int run_all(source &in)
{
    int status = 0;

    for (;;) {
        scratch_scope scope;
        parser line(in);

        if (in.prompts()) {
            if (interrupted)
                read_terminal_again();
            // If this stayed set, stopping() would keep sequences on the new line from running.
            interrupted = false;
            returning = -1;
            tell_of_jobs();
        }
        in.expect_command();
        const command *c = line.next_line();
        if (line.complaint() || in.failed()) { /* which may have left half of a command */
            if (!interrupted && !in.failed())
                warnx("syntax error at %s", line.complaint());
            // A shell that is not interactive ends in here. Otherwise a prompt drops the rest of
            // the line, and other input is given up.
            status = last_status = end_script();
            if (!in.prompts())
                return status;
            in.discard_line();
            continue;
        }
        if (c)
            status = run(c);
        // stays_for_jobs() is asked last, at the end of the input, because it says yes just once.
        if (in.prompts() ? line.ended() && !interrupted && !stays_for_jobs()
                         : line.ended() || stopping())
            return status;
    }
}
