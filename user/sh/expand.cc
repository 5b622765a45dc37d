/* From words as they were written to what programs are given. */
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

pid_t shell_pid;
int substituted_status;

namespace
{

class expansion
{
public:
    enum kind {
        divided, /* to fields: any number of them, with names of files in place of patterns */
        whole,   /* to one text */
        pattern, /* to one pattern: a backslash stands before what is only itself */
    };
    expansion(growing<char *> &fields, kind to, const char *assigned = nullptr)
        : fields_(fields), to_(to), assigned_(assigned)
    {
    }

    void add(const char *word, bool quoted = false);
    void add_document(const char *text);
    void finish_field();
    char *text() { return text_.terminated(); }
    bool failed() const { return failed_; } /* which a complaint has told */

private:
    const char *part(const char *, bool quoted);
    const char *dollar(const char *, bool quoted);
    void named(const char *parameter, bool quoted);
    void changed(const char *text, bool quoted);
    void all_arguments(bool apart, bool quoted);
    void substitute(const char *commands, bool quoted);
    void value(const char *text, bool quoted);
    void fail(const char *what, const char *why)
    {
        warnx("%s: %s", what, why);
        failed_ = true;
    }

    void put(char c, bool quoted)
    {
        started_ = true;
        if (to_ != whole) {
            if (c == '\\' || (quoted && strchr("*?[]!^-", c)))
                text_.add('\\');
            else if (c == '*' || c == '?' || c == '[')
                has_signs_ = true;
        }
        text_.add(c);
    }

    growing<char *> &fields_;
    const kind to_;
    const char *const assigned_; /* in the word: the value that it assigns */
    growing<char> text_;
    bool started_ = false;   /* there is a field, even if nothing is in it */
    bool has_signs_ = false; /* of a pattern */
    bool failed_ = false;
};

void expansion::finish_field()
{
    if (!started_)
        return;
    char *text = text_.terminated();
    if (!has_signs_ || !find_files(text, fields_)) {
        char *to = text;
        for (const char *from = text; *from; *to++ = *from++)
            if (*from == '\\')
                from++;
        *to = '\0';
        fields_.add(text);
    }
    text_ = {};
    started_ = has_signs_ = false;
}

void expansion::add(const char *word, bool quoted)
{
    for (bool begins = !quoted; *word;
         begins = word == assigned_ || (to_ == whole && word[-1] == ':')) {
        const char *const home = begins && *word == '~' && strchr("/:", word[1]) /* or the end */
                                     ? get_variable("HOME")
                                     : nullptr;
        if (home)
            value(home, true);
        word = home ? word + 1 : part(word, quoted);
    }
}

void expansion::add_document(const char *text)
{
    while (*text)
        if (*text == '"' || (*text == '\\' && text[1] == '"'))
            put(*text++, true);
        else
            text = part(text, true);
}

const char *expansion::part(const char *at, bool quoted)
{
    if (*at == '\\') {
        if (at[1] == '\n')
            return at + 2;
        if (!quoted || strchr("$`\"\\", at[1]))
            at++;
        put(*at, true);
        return at + 1;
    }
    if (*at == '$' || *at == '`')
        return dollar(at, quoted);
    if (*at == '\'' && !quoted) {
        started_ = true;
        while (*++at != '\'')
            put(*at, true);
        return at + 1;
    }
    if (*at == '"' && !quoted) {
        /* No arguments are no field. */
        for (const char *const all : {"\"$@\"", "\"${@}\""})
            if (argument_count == 0 && to_ == divided && strncmp(at, all, strlen(all)) == 0)
                return at + strlen(all);
        started_ = true;
        for (at++; *at != '"';)
            at = part(at, true);
        return at + 1;
    }
    /* Within ${...} there are blanks, and quotes in quotes, which are none of the text. */
    if (is_blank(*at) && !quoted)
        value(scratch_text(at, 1), false);
    else if (*at != '"')
        put(*at, quoted);
    return at + 1;
}

void expansion::value(const char *text, bool quoted)
{
    const bool divides = !quoted && to_ == divided;
    const char *const ifs = divides ? separators() : nullptr;
    bool after_blank = false; /* which has ended a field */

    for (; *text; text++) {
        if (!divides || !strchr(ifs, *text)) {
            put(*text, quoted);
            continue;
        }
        const bool blank = is_blank(*text);
        /* Each of the others ends a field, if only an empty one. */
        started_ = started_ || (!blank && !after_blank);
        after_blank = blank && (started_ || after_blank);
        finish_field();
    }
}

void expansion::all_arguments(bool apart, bool quoted)
{
    for (int i = 0; i < argument_count; i++) {
        if (i > 0 && apart && to_ == divided)
            finish_field();
        else if (i > 0 && *separators())
            put(*separators(), true);
        started_ = started_ || quoted;
        value(arguments[i], quoted);
    }
}

/* What the commands print, without the ends of the last lines. */
void expansion::substitute(const char *commands, bool quoted)
{
    int ends[2];
    if (pipe(ends) != 0)
        return fail("pipe", strerror(errno));
    const pid_t child = fork();
    if (child == -1)
        fail("fork", strerror(errno));
    if (child == 0) {
        /* This is no job: nobody could continue it after ^Z. */
        const bool at_terminal = interactive;
        become_child();
        if (at_terminal)
            signal(SIGTSTP, SIG_IGN);
        close(ends[0]);
        move_descriptor(ends[1], 1);
        source in(commands);
        exit(run_all(in));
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
    failed_ = failed_ || interrupted;

    while (output.count() != 0 && output[output.count() - 1] == '\n')
        output.shorten(output.count() - 1);
    value(output.terminated(), quoted);
}

char *in_digits(long long number)
{
    constexpr std::size_t SIZE = 24;
    auto *const digits = static_cast<char *>(take_scratch(SIZE));

    snprintf(digits, SIZE, "%lld", number);
    return digits;
}

/* Variables, and what else stands behind a $. Its length; 0: none of them. */
std::size_t parameter_length(const char *text)
{
    const std::size_t length = is_digit(*text) ? strspn(text, "0123456789") : name_length(text);
    return length != 0 ? length : *text && strchr("@*#?$!", *text);
}

const char *value_of(const char *name)
{
    switch (*name) {
    case '#':
        return in_digits(argument_count);
    case '?':
        return in_digits(last_status);
    case '$':
        return in_digits(shell_pid);
    case '!':
        return last_background != 0 ? in_digits(last_background) : nullptr;
    case '0':
        return shell_name;
    }
    if (!is_digit(*name))
        return get_variable(name);
    const long long place = strtoll(name, nullptr, 10);
    return place <= argument_count ? arguments[place - 1] : nullptr;
}

/* Without what the pattern stands for: with # at the beginning, with % at the end. */
const char *strip(const char *value, char sign, bool most, const char *pattern)
{
    const std::size_t all = strlen(value);
    char *const copy = scratch_text(value, all);

    for (std::size_t step = 0; step <= all; step++) {
        const std::size_t gone = most ? all - step : step;
        char *const cut = copy + (sign == '#' ? gone : all - gone), kept = *cut;
        const bool found = sign == '%' && matches(pattern, cut);
        *cut = '\0';
        if (found)
            return copy;
        if (sign == '#' && matches(pattern, copy))
            return value + gone;
        *cut = kept;
    }
    return value;
}

void expansion::named(const char *parameter, bool quoted)
{
    if (*parameter == '@' || *parameter == '*')
        all_arguments(*parameter == '@' || !quoted, quoted);
    else if (const char *const found = value_of(parameter))
        value(found, quoted);
    else if (needs_variables)
        fail(parameter, "not set");
}

/* What stands in ${...}: a name, and what to make of it. */
void expansion::changed(const char *text, bool quoted)
{
    const bool length = text[0] == '#' && parameter_length(text + 1) != 0;
    text += length;
    const std::size_t end = parameter_length(text);
    const char *const name = scratch_text(text, end);
    /* Several arguments are something, even if all of them are empty. */
    const bool all = *name == '@' || *name == '*';
    const char *found = value_of(!all ? name : argument_count > 1 ? "#" : "1");

    const bool filled = text[end] == ':'; /* an empty value is as good as none */
    const char sign = text[end + filled], *const word = text + end + filled + 1;
    const bool there = found && (*found || !filled);

    const char *const signs = length ? "" : filled || all ? "-+=?" : "-+=?%#";
    if (end == 0 || (sign ? !strchr(signs, sign) : filled || (length && all)))
        return fail(text, "bad substitution");
    if (!sign ? !length : all && there && sign != '+')
        return named(name, quoted);
    if (sign == '%' || sign == '#') {
        const bool most = *word == sign;
        const char *const pattern = expand_pattern(word + most);
        failed_ = failed_ || !pattern;
        if (found && pattern)
            found = strip(found, sign, most, pattern);
    } else if (sign && there == (sign == '+')) {
        if (sign == '-' || sign == '+')
            return add(word, quoted);
        found = expand_whole(word);
        if (sign == '?' || !found)
            return fail(name, found && *found ? found : "not set");
        set_variable(name, found);
    } else if (sign == '+') {
        return;
    }
    if (!found && needs_variables)
        return fail(name, "not set");
    if (!found)
        found = "";
    value(length ? in_digits(strlen(found)) : found, quoted);
}

const char *expansion::dollar(const char *at, bool quoted)
{
    if (*at == '$' && at[1] != '(' && at[1] != '{') {
        /* $10 is ${1}0. */
        const std::size_t length = is_digit(at[1]) ? 1 : parameter_length(at + 1);
        if (length != 0)
            named(scratch_text(at + 1, length), quoted);
        else
            put('$', true);
        return at + 1 + length;
    }
    growing<char> written;
    source in(at);
    parser part(in);
    part.read_part(written, quoted);
    if (part.complaint()) { /* which only a document still has */
        fail("syntax error at", part.complaint());
        return at + strlen(at);
    }
    written.shorten(written.count() - 1);
    char *const inner = written.terminated() + 2;
    if (written[1] == '{') {
        changed(inner, quoted);
    } else if (*inner == '(') {
        written.shorten(written.count() - 1);
        const char *const text = expand_whole(written.terminated() + 3);
        long long result;
        if (text && calculate(text, &result))
            value(in_digits(result), quoted);
        else
            failed_ = true;
    } else {
        substitute(inner, quoted);
    }
    return in.position();
}

char *expand_to(expansion::kind kind, const char *word, const char *assigned = nullptr)
{
    growing<char *> none;
    expansion all(none, kind, assigned);
    all.add(word);
    return all.failed() ? nullptr : all.text();
}

} // namespace

bool expand(const char *word, growing<char *> &fields)
{
    expansion all(fields, expansion::divided);
    all.add(word);
    all.finish_field();
    return !all.failed();
}

char *expand_whole(const char *word, const char *assigned)
{
    return expand_to(expansion::whole, word, assigned);
}

char *expand_pattern(const char *word)
{
    return expand_to(expansion::pattern, word);
}

char *expand_document(const char *text)
{
    growing<char *> none;
    expansion all(none, expansion::whole);
    all.add_document(text);
    return all.failed() ? nullptr : all.text();
}
