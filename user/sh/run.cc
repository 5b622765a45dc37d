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
bool next_round;

/* From here on descriptors are the shell's own. */
static constexpr int FIRST_OWN = 10;

static bool redirect(const redirection *r)
{
    char *name = expand_whole(r->word);

    if (r->how == redirection::duplicate) {
        if (strcmp(name, "-") == 0) {
            close(r->fd);
            return true;
        }
        char *end;
        const long from = strtoll(name, &end, 10);
        if (*name == '\0' || *end != '\0') {
            warnx("%s: not a descriptor", name);
            return false;
        }
        if (dup2(from, r->fd) != -1)
            return true;
        warn("%s", name);
        return false;
    }

    static constexpr int flags[] = {O_RDONLY, O_WRONLY | O_CREAT | O_TRUNC,
                                    O_WRONLY | O_CREAT | O_APPEND};
    const int fd = open(name, flags[r->how], 0666);
    if (fd == -1) {
        warn("%s", name);
        return false;
    }
    if (fd != r->fd) {
        dup2(fd, r->fd);
        close(fd);
    }
    return true;
}

static bool redirect_all(const redirection *r)
{
    for (; r; r = r->next)
        if (!redirect(r))
            return false;
    return true;
}

namespace
{

/* For what runs in the shell itself. */
class redirections_for_now
{
public:
    explicit redirections_for_now(const redirection *r)
    {
        for (; r && done_; r = r->next) {
            saved_.add({r->fd, fcntl(r->fd, F_DUPFD_CLOEXEC, FIRST_OWN)});
            done_ = redirect(r);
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

private:
    struct descriptor {
        int fd, copy;
    };
    growing<descriptor> saved_;
    bool done_ = true;
};

/* What stands before one of the shell's own commands holds only for that one. */
class assignments_for_now
{
public:
    assignments_for_now(const char *const *word, const char *const *end)
    {
        for (; word != end; word++) {
            const std::size_t length = name_length(*word);
            auto *name = static_cast<char *>(take_scratch(length + 1));
            memcpy(name, *word, length);
            name[length] = '\0';
            const char *value = get_variable(name);
            saved_.add({name, value ? strdup(value) : nullptr});
        }
    }
    ~assignments_for_now()
    {
        for (std::size_t i = saved_.count(); i-- > 0;) {
            const auto [name, value] = saved_[i];
            if (value)
                set_variable(name, value);
            else
                unset_variable(name);
            free(value);
        }
    }
    assignments_for_now(const assignments_for_now &) = delete;
    assignments_for_now &operator=(const assignments_for_now &) = delete;

private:
    struct assignment {
        char *name, *value;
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

void execute(char *const *words)
{
    char *const name = words[0];
    int error = ENOENT;

    if (strchr(name, '/')) {
        execute_file(name, words);
        error = errno;
    } else {
        const char *path = get_variable("PATH");
        for (const char *at = path ? path : "/bin:/sbin"; *at;) {
            growing<char> file;
            while (*at && *at != ':')
                file.add(*at++);
            if (*at)
                at++;
            file.add('/');
            add_text(file, name);
            execute_file(file.terminated(), words);
            if (errno != ENOENT && errno != ENOTDIR)
                error = errno;
        }
    }
    errno = error;
    if (error == ENOENT)
        warnx("%s: not found", name);
    else
        warn("%s", name);
    exit(error == ENOENT ? 127 : 126);
}

static int run_simple(const command *c, bool in_place)
{
    growing<char *> fields;
    const char *const *word = c->words;

    substituted_status = 0;
    while (*word && assigned_value(*word))
        word++;
    const char *const *const first = word;
    for (; *word; word++)
        expand(*word, fields);
    auto assign_all = [&](bool exported) {
        for (word = c->words; word != first; word++) {
            variable *v = assign(*word);
            if (exported)
                v->exported = true;
        }
    };

    char **words = fields.terminated();
    if (fields.count() != 0 && strcmp(words[0], "exec") == 0) {
        if (!redirect_all(c->redirections))
            return 1;
        assign_all(words[1]);
        if (words[1])
            execute(words + 1);
        return 0;
    }
    builtin *const function = fields.count() != 0 ? find_builtin(words[0]) : nullptr;
    if (fields.count() == 0 || function) {
        redirections_for_now redirected(c->redirections);
        if (!function) {
            assign_all(false);
            return redirected ? substituted_status : 1;
        }
        const assignments_for_now kept(c->words, first);
        assign_all(false);
        return redirected ? function(fields.count(), words) : 1;
    }

    job *j = in_place ? nullptr : new_job(c);
    if (in_place || !fork_into(j, true)) {
        if (!redirect_all(c->redirections))
            exit(1);
        assign_all(true);
        execute(words);
    }
    return wait_for(j);
}

static int run_part(const command *, bool in_place);

static void move_descriptor(int from, int to)
{
    if (from != -1) {
        dup2(from, to);
        close(from);
    }
}

static int run_job(const command *c, bool foreground)
{
    job *j = new_job(c);
    int input = -1;

    if (!foreground && !interactive)
        input = open("/dev/null", O_RDONLY);
    while (c) {
        const bool more = c->what == command::pipeline;
        int ends[2] = {-1, -1};
        if (more && pipe(ends) != 0) {
            warn("pipe");
            break;
        }
        if (!fork_into(j, foreground)) {
            move_descriptor(input, 0);
            move_descriptor(ends[1], 1);
            if (more)
                close(ends[0]);
            exit(run_part(more ? c->left : c, true));
        }
        if (input != -1)
            close(input);
        if (more)
            close(ends[1]);
        input = ends[0];
        c = more ? c->right : nullptr;
    }
    if (foreground)
        return wait_for(j);
    leave_in_background(j);
    return 0;
}

static bool stopping()
{
    return leaving_loops != 0 || interrupted;
}

/* After a round: whether it was the last. */
static bool loop_ends()
{
    if (interrupted || leaving_loops == 0)
        return interrupted;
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
        expand(*word, fields);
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
        return run_simple(c, in_place);
    case command::pipeline:
        return run_job(c, true);
    case command::subshell:
        return in_place ? run(c->left) : run_job(c, true);
    case command::background:
        return run_job(c->left, false);
    case command::group:
        return run(c->left);
    case command::both:
    case command::either: {
        const int status = run(c->left);
        return (status == 0) == (c->what == command::both) && !stopping() ? run(c->right) : status;
    }
    case command::negation:
        return !run(c->left);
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

    if (c->what == command::simple || !c->redirections ||
        (c->what == command::subshell && !in_place))
        return last_status = run_bare(c, in_place);
    redirections_for_now redirected(c->redirections);
    return last_status = redirected ? run_bare(c, in_place) : 1;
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
            if (interrupted) {
                fprintf(stderr, "\n");
                read_terminal_again();
            }
            interrupted = false;
            tell_of_jobs();
        }
        const command *c = line.next_line();
        if (line.failed()) {
            last_status = 2;
            if (!in.prompts())
                return last_status;
            in.discard_line();
        } else if (c) {
            run(c);
        }
        if (line.ended() && !(in.prompts() && interrupted))
            return last_status;
    }
}
