#include "../bin/streams.h"
#include "../lib/format.h"
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

int last_status;
volatile bool interrupted;
int loops, leaving_loops;
bool next_round, given_up;

/* From here on descriptors are the shell's own: scripts can only name those below. */
static constexpr int FIRST_OWN = 10;

int open_commands(const char *name)
{
    const int fd = open_input(name);
    if (fd == -1)
        return -1;
    const int own = fcntl(fd, F_DUPFD_CLOEXEC, FIRST_OWN);
    if (own == -1)
        warn("%s", name);
    close(fd);
    return own;
}

static int first_errors = -1;
static const command *running; /* null: the shell is between two commands */

void note_errors()
{
    first_errors = fcntl(2, F_DUPFD_CLOEXEC, FIRST_OWN);
}

/* Whoever waits for the script may not have seen what the command complained of. */
static void tell_of_end(bool elsewhere)
{
    struct stat here, there;
    if (fstat(first_errors, &there) != 0 ||
        (!elsewhere && fstat(2, &here) == 0 && is_same_file(here, there)))
        return;
    growing<char> text;
    describe_command(running, text);
    if (!interactive)
        dup2(first_errors, 2);
    warnx("ends here: %s", text.terminated());
}

int give_up(int status, bool elsewhere)
{
    undo_outputs();
    if (elsewhere || !interactive)
        tell_of_end(elsewhere);
    if (!interactive)
        exit(status);
    given_up = true;
    return status;
}

int status_at_end()
{
    return interactive && is_refusal(last_status) ? 1 : last_status;
}

/* With their words expanded. */
using redirections = growing<redirection>;

static bool expand_redirections(const redirection *r, redirections &expanded)
{
    for (; r; r = r->next) {
        const char *name = expand_whole(r->word);
        if (!name)
            return false;
        if (r->how == redirection::duplicate && strcmp(name, "-") != 0 &&
            (name[0] < '0' || name[0] > '9' || name[1] != '\0')) {
            warnx("%s: not a descriptor", name);
            return false;
        }
        note_output(r->how, name);
        expanded.add({nullptr, r->fd, r->how, name});
    }
    return true;
}

void move_descriptor(int from, int to)
{
    if (from != -1 && from != to) {
        dup2(from, to);
        close(from);
    }
}

static bool redirect(const redirection &r)
{
    const char *const name = r.word;

    if (r.how == redirection::duplicate) {
        if (strcmp(name, "-") == 0) {
            close(r.fd);
            return true;
        }
        if (dup2(name[0] - '0', r.fd) != -1)
            return true;
        warn("%s", name);
        return false;
    }

    static constexpr int flags[] = {O_RDONLY, O_WRONLY | O_CREAT | O_TRUNC,
                                    O_WRONLY | O_CREAT | O_APPEND};
    const int fd = unless_folder(open(name, flags[r.how], 0666));
    if (fd == -1) {
        warn("%s", name);
        return false;
    }
    move_descriptor(fd, r.fd);
    return true;
}

namespace
{

/* For what runs in the shell itself. */
class redirections_for_now
{
public:
    explicit redirections_for_now(redirections &wanted)
    {
        for (const redirection &r : wanted) {
            saved_.add({r.fd, fcntl(r.fd, F_DUPFD_CLOEXEC, FIRST_OWN)});
            done_ = done_ && redirect(r);
        }
    }
    ~redirections_for_now()
    {
        fflush(stdout);
        for (std::size_t i = saved_.count(); i-- > 0;) {
            const auto [fd, copy] = saved_[i];
            if (copy == -1) {
                close(fd);
            } else {
                dup2(copy, fd);
                close(copy);
            }
        }
    }
    redirections_for_now(const redirections_for_now &) = delete;
    redirections_for_now &operator=(const redirections_for_now &) = delete;

    explicit operator bool() const { return done_; }

    void keep()
    {
        for (const descriptor &d : saved_)
            close(d.copy);
        saved_.shorten(0);
    }

private:
    struct descriptor {
        int fd, copy;
    };
    growing<descriptor> saved_;
    bool done_ = true;
};

/* What stands before a command holds only for that one. */
class assignments_for_now
{
public:
    assignments_for_now() = default;
    ~assignments_for_now()
    {
        for (std::size_t i = saved_.count(); i-- > 0;) {
            const auto [name, value, exported, missing] = saved_[i];
            if (value)
                set_variable(name, value)->exported = exported;
            else
                unset_variable(name);
            if (missing)
                miss_variable(name);
        }
    }
    assignments_for_now(const assignments_for_now &) = delete;
    assignments_for_now &operator=(const assignments_for_now &) = delete;

    void save(const char *assignment)
    {
        growing<char> value;
        const char *const name = assigned_name(assignment);
        const variable *old = find_variable(name);
        const bool there = old && old->value;
        if (there)
            add_text(value, old->value);
        saved_.add({name, there ? value.terminated() : nullptr, there && old->exported,
                    old && !old->value});
    }

private:
    struct assignment {
        const char *name, *value;
        bool exported, missing;
    };
    growing<assignment> saved_;
};

} // namespace

static char *const *environment()
{
    growing<char *> all;
    for (const variable *v = variables; v; v = v->next) {
        if (!v->exported)
            continue;
        growing<char> entry;
        add_text(entry, v->name);
        entry.add('=');
        add_text(entry, v->value);
        all.add(entry.terminated());
    }
    return all.terminated();
}

/* Comes back only when the file does not run. */
static void execute_file(char *path, char *const *words)
{
    execve(path, words, environment());
    if (errno != ENOEXEC)
        return;
    growing<char *> script;
    static char shell[] = "/bin/sh";
    script.add(shell);
    script.add(path);
    while (*++words)
        script.add(*words);
    execve(shell, script.terminated(), environment());
}

int status_without_program()
{
    return errno == ENOENT ? NOT_FOUND : NOT_PERMITTED;
}

static void tell_without_program(const char *name, int error)
{
    errno = error;
    if (error == ENOENT)
        warnx("%s: not found", name);
    else
        warn("%s", name);
    errno = error;
}

char *find_program(const char *name)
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
        if (access(file.terminated(), X_OK) == 0)
            return file.terminated();
        if (errno != ENOENT && errno != ENOTDIR)
            error = errno;
        if (!*at)
            break;
    }
    tell_without_program(name, error);
    return nullptr;
}

void execute(char *program, char *const *words)
{
    execute_file(program, words);
    tell_without_program(words[0], errno);
}

/*
 * Some shells make a new line of \n, and others print it; so it is with -e. It counts what is
 * written in the command: data may hold anything.
 */
static bool is_doubtful_echo(const char *const *words)
{
    const char *const option = words[1] && words[1][0] == '-' ? words[1] + 1 : "";

    if (*option && strcmp(option, "n") != 0 && option[strspn(option, "neE")] == '\0')
        warnx("echo: -%s means something else in other shells", option);
    else if (written_escape)
        warnx("echo: \\%c means something else in other shells", written_escape);
    else
        return false;
    return true;
}

static int run_simple(const command *c, bool in_place)
{
    growing<char *> fields;
    redirections wanted;
    const char *const *first = c->words;

    if (jobs && hear_of_jobs() != 0)
        return give_up_with_job();
    substituted_status = 0;
    written_escape = '\0';
    while (*first && assigned_value(*first))
        first++;
    const bool exports = *first && strcmp(*first, "export") == 0;
    for (const char *const *word = first; *word; word++) {
        if (!exports || !assigned_value(*word)) {
            if (!expand(*word, fields))
                return give_up();
        } else if (char *text = expand_whole(*word)) {
            fields.add(text);
        } else {
            return give_up();
        }
    }
    if (fields.count() != 0 && strcmp(fields[0], "echo") == 0 && is_doubtful_echo(first))
        return give_up();
    if (!expand_redirections(c->redirections, wanted))
        return give_up();

    char **const words = fields.terminated();
    const builtin *const own = words[0] ? find_builtin(words[0]) : nullptr;
    if (own && !own->run) {
        warnx("%s: this shell does not know it", words[0]);
        return give_up();
    }
    const bool lasting = !words[0] || (own && own->vital);
    assignments_for_now kept;
    auto assign_all = [&] {
        for (const char *const *word = c->words; word != first; word++) {
            if (!lasting)
                kept.save(*word);
            variable *v = assign(*word);
            if (!v)
                return false;
            v->exported = v->exported || words[0];
        }
        return true;
    };

    if (!words[0] || own) {
        redirections_for_now redirected(wanted);
        if (!redirected)
            return own && own->vital ? give_up() : 2;
        if (!assign_all())
            return give_up();
        if (own && strcmp(own->name, "exec") == 0 && !words[1])
            redirected.keep();
        if (!own)
            return substituted_status;
        return status_with_output(own->run(fields.count(), words));
    }
    if (!assign_all())
        return give_up();

    /* Before the file for its output is emptied. */
    char *const program = find_program(words[0]);
    if (!program)
        return give_up(status_without_program());

    auto run_program = [&] {
        for (const redirection &r : wanted)
            if (!redirect(r))
                exit(2);
        execute(program, words);
        exit(status_without_program());
    };
    if (in_place)
        run_program();
    job *j = new_job(c);
    const pid_t child = fork_into(j, true);
    if (child == 0)
        run_program();
    const int status = wait_for(j);
    return child == -1 ? give_up() : status;
}

static int run_part(const command *, bool in_place);

/* Of a part of a pipeline. What a $(...) would print is not known before it runs. */
static void note_outputs(const command *part)
{
    for (const redirection *r = part->redirections; r; r = r->next)
        if (const char *name = strstr(r->word, "$(") ? nullptr : expand_whole(r->word))
            note_output(r->how, name);
}

static int run_job(const command *c, bool foreground)
{
    job *j = new_job(c);
    int input = -1;
    bool complete = true; /* no part of a pipeline works on half of what it should get */
    outputs_for_now outputs;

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
        const command *const part = more ? c->left : c;
        note_outputs(part);
        const pid_t child = fork_into(j, foreground);
        if (child == 0) {
            if (more)
                close(ends[0]); /* which may be 1, if the shell has no output */
            move_descriptor(input, 0);
            move_descriptor(ends[1], 1);
            end_shell(run_part(part, true));
        }
        if (input != -1)
            close(input);
        if (more)
            close(ends[1]);
        input = ends[0];
        complete = child != -1;
        c = more && complete ? c->right : nullptr;
    }
    if (input != -1)
        close(input);
    int status = 0;
    if (foreground) {
        status = wait_for(j);
    } else {
        j->outputs = outputs.take();
        leave_in_background(j);
    }
    return complete ? status : give_up();
}

static bool stopping()
{
    return leaving_loops != 0 || interrupted || given_up;
}

/* After a round: whether it was the last. */
static bool loop_ends()
{
    if (interrupted || given_up || leaving_loops == 0)
        return interrupted || given_up;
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
        const bool wanted = (run(c->left) == 0) != c->until;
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

    if (c->all_arguments)
        expand("\"$@\"", fields);
    for (const char *const *word = c->words; *word; word++)
        if (!expand(*word, fields))
            return give_up();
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

static int run_bare(const command *c, bool in_place)
{
    switch (c->what) {
    case command::simple:
    case command::pipeline:
    case command::subshell: {
        if (c->what == command::subshell && in_place)
            return run(c->left);
        const command *const outer = running;
        running = c;
        const int status = c->what == command::simple ? run_simple(c, in_place) : run_job(c, true);
        running = outer;
        return status;
    }
    case command::background:
        return run_job(c->left, false);
    case command::group:
        return run(c->left);
    case command::both:
    case command::either: {
        const int status = run(c->left);
        return (status == 0) == (c->what == command::both) && !stopping() ? run(c->right) : status;
    }
    case command::negation: {
        const int status = run(c->left);
        return stopping() ? status : !status;
    }
    case command::conditional: {
        const bool holds = run(c->left) == 0;
        return stopping() ? last_status : run(holds ? c->right : c->otherwise);
    }
    case command::repetition:
        return run_repetition(c);
    case command::each:
        return run_each(c);
    case command::sequence:
        break;
    }
    int status = 0;
    for (; c && !stopping(); c = c->right)
        status = run(c->left);
    return status;
}

static int run_part(const command *c, bool in_place)
{
    scratch_scope scope;
    outputs_for_now outputs;

    if (c->what == command::simple || !c->redirections ||
        (c->what == command::subshell && !in_place))
        return last_status = run_bare(c, in_place);
    redirections wanted;
    if (!expand_redirections(c->redirections, wanted))
        return last_status = give_up();
    redirections_for_now redirected(wanted);
    return last_status = redirected ? run_bare(c, in_place) : 2;
}

int run(const command *c)
{
    return c ? run_part(c, false) : 0;
}

int run_all(source &in)
{
    for (;;) {
        scratch_scope scope;
        parser line(in);

        if (in.prompts()) {
            if ((given_up || hear_of_jobs() != 0) && !interrupted)
                forget_typed();
            if (interrupted) {
                fprintf(stderr, "\n");
                read_terminal_again();
            }
            interrupted = given_up = false;
            tell_of_jobs();
        }
        in.expect_command();
        const command *c = line.next_line();
        if (in.failed())
            return last_status = give_up(); /* this may be half of a command */
        if (line.complaint()) {
            if (!interrupted)
                warnx("syntax error at %s", line.complaint());
            last_status = give_up();
            if (!in.prompts())
                return last_status;
            line.skip_command();
            in.discard_line();
        } else if (c && in.prompts() && !interrupted && hear_of_jobs() != 0) {
            /* What was typed before anybody could read that may rely on the job. */
            warnx("this line does not run: a job in the background was refused");
            last_status = give_up();
        } else if (c) {
            run(c);
        }
        if (given_up)
            for (const char *word : line.assignments())
                miss_variable(assigned_name(word));
        if (!line.complaint() && line.ended() &&
            !(in.prompts() && (interrupted || stays_for_jobs())))
            return last_status;
    }
}
