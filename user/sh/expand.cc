/* From words as they were written to what programs are given. */
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

char **arguments;
int argument_count;
pid_t shell_pid;
int substituted_status;
char written_escape;

namespace
{

class expansion
{
public:
    expansion(growing<char *> &fields, bool whole) : fields_(fields), whole_(whole) {}

    void add(const char *word)
    {
        while (*word)
            word = part(word, false);
    }
    void finish_field();
    char *text() { return text_.terminated(); }
    bool failed() const { return failed_; } /* which a complaint has told */

private:
    const char *part(const char *, bool quoted);
    void put_written(const char *);
    const char *dollar(const char *, bool quoted);
    void arguments_apart(bool quoted);
    void substitute(const char *commands, bool quoted);
    void named(const char *variable, bool quoted);
    void value(const char *text, bool quoted);
    void number(long long, bool quoted);

    /* As in a pattern: a backslash stands before what is only itself. */
    void put(char c, bool quoted)
    {
        started_ = true;
        if (whole_) {
            text_.add(c);
            return;
        }
        if (c == '\\' || (quoted && strchr("*?[]!-", c)))
            text_.add('\\');
        else if (c == '*' || c == '?' || c == '[')
            pattern_ = true;
        text_.add(c);
    }

    growing<char *> &fields_;
    const bool whole_; /* one text, without fields and patterns */
    growing<char> text_;
    bool started_ = false; /* there is a field, even if nothing is in it */
    bool pattern_ = false;
    bool failed_ = false;
};

void expansion::finish_field()
{
    if (!started_)
        return;
    char *text = text_.terminated();
    if (!pattern_ || !find_files(text, fields_, &failed_)) {
        char *to = text;
        for (const char *from = text; *from; *to++ = *from++)
            if (*from == '\\')
                from++;
        *to = '\0';
        fields_.add(text);
    }
    text_ = {};
    started_ = pattern_ = false;
}

void expansion::put_written(const char *at)
{
    if (*at == '\\' && at[1] && strchr("\\abcefnrtvx01234567", at[1]))
        written_escape = at[1];
    put(*at, true);
}

const char *expansion::part(const char *at, bool quoted)
{
    if (*at == '\\') {
        if (!quoted || strchr("$`\"\\", at[1]))
            at++;
        put_written(at);
        return at + 1;
    }
    if (*at == '$')
        return dollar(at, quoted);
    if (*at == '\'' && !quoted) {
        started_ = true;
        while (*++at != '\'')
            put_written(at);
        return at + 1;
    }
    if (*at == '"' && !quoted) {
        /* No arguments are no field. */
        if (strncmp(at, "\"$@\"", 4) == 0 && argument_count == 0 && !whole_)
            return at + 4;
        started_ = true;
        for (at++; *at != '"';)
            at = part(at, true);
        return at + 1;
    }
    put(*at, quoted);
    return at + 1;
}

void expansion::value(const char *text, bool quoted)
{
    for (; *text; text++) {
        if (!quoted && !whole_ && strchr(" \t\n", *text))
            finish_field();
        else
            put(*text, quoted);
    }
}

void expansion::named(const char *variable, bool quoted)
{
    const struct variable *v = find_variable(variable);
    if (v && v->value)
        return value(v->value, quoted);
    if (v) {
        warnx("$%s: nothing has set it", variable);
        failed_ = true;
    }
}

void expansion::number(long long number, bool quoted)
{
    char digits[24];
    snprintf(digits, sizeof(digits), "%lld", number);
    value(digits, quoted);
}

void expansion::arguments_apart(bool quoted)
{
    for (int i = 1; i <= argument_count; i++) {
        if (i > 1) {
            if (whole_)
                put(' ', true);
            else
                finish_field();
        }
        if (quoted)
            started_ = true;
        value(arguments[i], quoted);
    }
}

/* What the commands print, without the ends of the last lines. */
void expansion::substitute(const char *commands, bool quoted)
{
    int ends[2];
    if (pipe(ends) != 0) {
        warn("pipe");
        failed_ = true;
        return;
    }
    const pid_t child = fork();
    if (child == -1) {
        warn("fork");
        failed_ = true;
    }
    if (child == 0) {
        /* This is no job: nobody could continue it after ^Z. */
        const bool at_terminal = interactive;
        become_child();
        if (at_terminal)
            signal(SIGTSTP, SIG_IGN);
        close(ends[0]);
        move_descriptor(ends[1], 1);
        source in(commands);
        end_shell(run_all(in));
    }
    close(ends[1]);
    growing<char> output;
    char buffer[512];
    lend_terminal(nullptr);
    for (ssize_t count; (count = read(ends[0], buffer, sizeof(buffer))) != 0;) {
        if (count < 0 && errno != EINTR)
            break;
        /* After ^C, there may be processes that still have the pipe. */
        interrupted = interrupted || (count < 0 && terminal_is_lost());
        if (interrupted)
            break;
        for (ssize_t i = 0; i < count; i++)
            if (buffer[i] != '\0')
                output.add(buffer[i]);
    }
    close(ends[0]);
    int status = 0;
    while (child != -1 && !interrupted && waitpid(child, &status, 0) == -1 && errno == EINTR)
        if (terminal_is_lost())
            interrupted = true;
    take_terminal();
    substituted_status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    failed_ = failed_ || interrupted || is_refusal(substituted_status);

    while (output.count() != 0 && output[output.count() - 1] == '\n')
        output.shorten(output.count() - 1);
    value(output.terminated(), quoted);
}

const char *expansion::dollar(const char *at, bool quoted)
{
    const char next = at[1];

    if (next == '(' || next == '{') {
        growing<char> part;
        source in(at);
        read_part(in, part, false);
        const std::size_t length = part.count();
        char *inner = part.terminated() + 2;
        part[length - 1] = '\0';
        if (next == '{') {
            named(inner, quoted);
        } else if (inner[0] == '(' && part[length - 2] == ')') {
            part[length - 2] = '\0';
            const char *text = expand_whole(inner + 1);
            long long result;
            if (text && calculate(text, &result))
                number(result, quoted);
            else
                failed_ = true;
        } else {
            substitute(inner, quoted);
        }
        return in.position();
    }
    if (const std::size_t length = name_length(at + 1)) {
        growing<char> name;
        for (std::size_t i = 1; i <= length; i++)
            name.add(at[i]);
        named(name.terminated(), quoted);
        return at + 1 + length;
    }
    if (next >= '0' && next <= '9') {
        if (next - '0' <= argument_count)
            value(arguments[next - '0'], quoted);
    } else if (next == '@' || (next == '*' && !quoted)) {
        arguments_apart(quoted);
    } else if (next == '*') {
        for (int i = 1; i <= argument_count; i++) {
            if (i > 1)
                put(' ', true);
            value(arguments[i], true);
        }
    } else if (next == '#') {
        number(argument_count, quoted);
    } else if (next == '?') {
        number(last_status, quoted);
    } else if (next == '$') {
        number(shell_pid, quoted);
    } else if (next == '!') {
        if (last_background != 0)
            number(last_background, quoted);
    } else {
        put('$', true);
        return at + 1;
    }
    return at + 2;
}

} // namespace

bool expand(const char *word, growing<char *> &fields)
{
    expansion all(fields, false);
    all.add(word);
    all.finish_field();
    return !all.failed();
}

char *expand_whole(const char *word)
{
    growing<char *> none;
    expansion all(none, true);
    all.add(word);
    return all.failed() ? nullptr : all.text();
}
