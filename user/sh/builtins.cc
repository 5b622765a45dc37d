/* Commands that change the shell itself, or that scripts need all the time. */
#include "../bin/echo.h"
#include "../bin/kill.h"
#include "numbers.h"
#include "shell.h"
#include <climits>
#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

/* Of a command that changes the shell itself. */
static int misused(const char *command, const char *word)
{
    // The result is that of end_script(), so a caller just returns it.
    warnx("%s: %s: not possible", command, word);
    return end_script();
}

static bool is_name(const char *word)
{
    // The name has to reach to the word's end: in "a-b" it stops at the dash. An empty word is
    // none.
    return *word && word[name_length(word)] == '\0';
}

static int leave_shell(char **words)
{
    long long status = last_status;
    if (words[1] && !read_number(words[1], 0, INT_MAX, &status))
        return misused("exit", words[1]);
    // The number is checked before this, so a wrong one is reported first. If the shell stays, the
    // status is 1.
    if (stays_for_jobs())
        return 1;
    // A status has eight bits: 256 becomes 0 and 257 becomes 1.
    end_shell(int(status) & 0xff);
}

static int leave_loops(char **words, bool go_on)
{
    long long wanted = 1;
    if (words[1] && !read_number(words[1], 1, INT_MAX, &wanted))
        return misused(words[0], words[1]);
    // More than there are is no error: `break 5` within two loops leaves 2, and outside of a loop
    // 0.
    const int own = loops - outer_loops;
    leaving_loops = wanted < own ? int(wanted) : own;
    // Without a loop to go on with, the flag has to stay false, or a later loop could find it set.
    next_round = go_on && leaving_loops != 0;
    return 0;
}

static int leave_function(char **words)
{
    long long status = last_status;
    if (words[1] && !read_number(words[1], 0, INT_MAX, &status))
        return misused("return", words[1]);
    // Leaves the status in `returning`, too, not just as the result. Without a number it is that
    // of the last command.
    return returning = int(status) & 0xff;
}

/* export, readonly or local NAME[=VALUE]... */
static int declare_variables(char **words)
{
    // The first letter tells the three commands apart.
    const char *const command = *words;

    if (*command == 'l' && calls == 0)
        return misused(command, "outside of a function");
    while (*++words) {
        const char *value = assigned_value(*words);
        // Cuts the word at its `=`, in place, so that it is the bare name from here on. In "A=b"
        // the value starts at 2 and the zero goes to 1.
        if (value)
            (*words)[value - *words - 1] = '\0';
        if (!is_name(*words))
            return misused(command, *words);
        variable *v = find_variable(*words);
        // Looked up before a local variable hides the outer one, so a local PATH stays exported if
        // the outer one was.
        const bool exported = *command == 'e' || (v && v->exported);
        // One for each call: a second `local` of the same name in this call finds the first and
        // keeps it.
        if (*command == 'l' && (!v || v->call != calls))
            (v = add_variable(*words, nullptr))->call = calls;
        // `export A` must not touch the value of an existing A. If there is no A, it comes into
        // being without a value.
        if (value || !v)
            v = set_variable(*words, value);
        v->exported = exported;
        // Set after the value, so that `readonly A=1` can still give it. Nothing here takes it
        // back.
        v->fixed = v->fixed || *command == 'r';
    }
    return 0;
}

/* So that a shell can read them again. */
static void print_variables()
{
    for (const variable *v = variables; v; v = v->next) {
        // Declared, but without a value: there is nothing that could be read again.
        if (!v->value)
            continue;
        growing<char> quoted;
        // A single quote cannot stand within single quotes. They are closed, it is put into double
        // quotes, and they open again: it's becomes 'it'"'"'s'.
        for (const char *at = v->value; *at; at++)
            if (*at == '\'')
                add_text(quoted, "'\"'\"'");
            else
                quoted.add(*at);
        printf("%s='%s'\n", v->name, quoted.terminated());
    }
}

bool *find_option(char letter)
{
    // Gives the flag's place, so the caller can switch it on or off; null if there is no such
    // option.
    return letter == 'e' ? &ends_at_failure : letter == 'u' ? &needs_variables : nullptr;
}

/* set [-eu | +eu] [--] [ARGUMENT]... */
static int set_shell(char **words)
{
    if (!words[1])
        print_variables();
    while (*++words) {
        const bool behind = strcmp(*words, "--") == 0;
        // A lone `-` or `+` is an argument, not an option. `set -- a` and `set a` both start at a,
        // and `set --` leaves no arguments. With options alone, the arguments stay as they are.
        if (behind || (**words != '-' && **words != '+') || !words[0][1]) {
            set_arguments(words + behind);
            break;
        }
        for (const char *letter = *words + 1; *letter; letter++) {
            bool *const option = find_option(*letter);
            if (!option)
                return misused("set", *words);
            *option = **words == '-';
        }
    }
    return 0;
}

static int remove_variables(char **words)
{
    while (*++words) {
        if (!is_name(*words))
            return misused("unset", *words);
        unset_variable(*words);
    }
    return 0;
}

static int shift_arguments(char **words)
{
    long long by = 1;
    // Moving by more than there are is refused, and so is a plain `shift` without arguments. With
    // three arguments, `shift 2` leaves the third.
    if ((words[1] && !read_number(words[1], 0, INT_MAX, &by)) || by > argument_count)
        return misused("shift", words[1] ? words[1] : "no argument");
    set_arguments(arguments + by);
    return 0;
}

/* read [-r] [NAME]...: a line, word by word; the last variable gets the rest. */
static int read_line(char **words)
{
    growing<char> line;
    char c;
    ssize_t count;

    const bool raw = words[1] && strcmp(words[1], "-r") == 0;
    words += 1 + raw;
    // Names are checked before anything is read, so that a wrong one does not cost a line of
    // input.
    for (char **name = words; *name; name++)
        if (!is_name(*name)) {
            warnx("read: %s: not a name", *name);
            return 2;
        }
    // Byte by byte, as what is behind the line belongs to the next command that reads the same
    // input.
    while ((count = read(0, &c, 1)) == 1 && c != '\n') {
        // A backslash before the line's end joins the next line. Otherwise it stays in front of
        // its character, so that the splitting below can tell an escaped separator from a real
        // one.
        if (c == '\\' && !raw) {
            count = read(0, &c, 1);
            if (c == '\n')
                continue;
            line.add('\\');
        }
        if (c != '\0')
            line.add(c);
    }
    if (count == -1 && errno != EINTR)
        warn("read");

    /* IFS may be among the variables. */
    const char *const ifs = scratch_text(separators(), strlen(separators()));
    // Blanks count as separators if IFS has them.
    auto behind_blanks = [&](const char *text) {
        while (is_blank(*text) && strchr(ifs, *text))
            text++;
        return text;
    };
    // Blanks, at most one other separator, and blanks again. So with a colon in IFS, "a::b" has an
    // empty word in the middle. The check for the text's end is needed because strchr() finds the
    // final zero, too.
    auto behind_separator = [&](const char *text) {
        text = behind_blanks(text);
        return *text && strchr(ifs, *text) ? behind_blanks(text + 1) : text;
    };
    const char *at = behind_blanks(line.terminated());
    for (; *words; words++) {
        growing<char> value;
        std::size_t end = 0; /* without blanks behind it */
        /* The last variable gets all that is left, but of a single word not what ends it. */
        for (bool several = false; *at;) {
            // With IFS=: and one variable, "a:" gives "a", as nothing follows the colon, but
            // "a:b:" is kept whole.
            if (!several && strchr(ifs, *at)) {
                if (words[1] || !*behind_separator(at))
                    break;
                several = true;
            }
            const bool blank = is_blank(*at) && strchr(ifs, *at);
            // `blank` was taken from the backslash, not from what it escapes, so an escaped blank
            // at the end is not cut off.
            at += *at == '\\' && !raw;
            value.add(*at++);
            end = blank ? end : value.count();
        }
        value.shorten(end);
        // Names that are left when the line is used up get an empty value.
        set_variable(*words, value.terminated());
        at = behind_separator(at);
    }
    // 1 at the end of the input, even if a last line without a newline has filled the variables.
    return count != 1;
}

/* Behind it all is as if its lines stood here. */
static int run_file(char **words)
{
    if (!words[1])
        return misused(".", "no file");
    const char *const found = find_file(words[1], R_OK);
    // If the search finds nothing, the word itself is tried as a path.
    const int fd = open_commands(found ? found : words[1]);
    if (fd == -1)
        return end_script();
    source in(fd, false, false);
    const int status = run_all(in);
    // Not before run_all() is done, which takes the lines from this descriptor.
    close(fd);
    return end_return(status);
}

static int run_words(char **words)
{
    growing<char> text;
    // Joined by blanks and read as one text, so a command may begin in one word and end in
    // another. `text` has to live until it has run.
    while (*++words) {
        add_text(text, *words);
        text.add(' ');
    }
    source in(text.terminated());
    return run_all(in);
}

/* command -v NAME: what would run. Without -v, the command that follows does. */
static int tell_command(char **words)
{
    const char *const name = words[1] ? words[2] : nullptr;
    const bool own = name && (find_function(name) || find_builtin(name));
    // A function or builtin is told by its bare name, and a file by where it was found. Functions
    // and builtins come first, so a file of the same name is not looked for.
    const char *const found = !name || own ? name : find_file(name, X_OK);
    if (found)
        printf("%s\n", found);
    return found ? 0 : NOT_FOUND;
}

static int wait_for_jobs(char **words)
{
    if (words[1]) {
        int status = 0;
        while (*++words && !interrupted) {
            job *j = find_job(*words);
            // What is no job any more may still have left a status. With several names, the last
            // one's counts.
            status = j ? wait_for(j) : status_of_ended(*words);
        }
        return status;
    }
    for (job *j = jobs, *next; j && !interrupted; j = next) {
        // Taken first, as the job may be gone from the list after the wait.
        next = j->next;
        // A stopped job would not end by itself, and the wait might last for ever.
        if (!j->stopped)
            wait_for(j);
    }
    return 0;
}

static int list_jobs(char **)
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
static int kill_jobs(char **words)
{
    hear_of_jobs(); /* what has ended is no process any more */
    return kill_each(words, [](const char *name, int number) {
        const job *j = *name == '%' ? find_job(name) : nullptr;
        // NO_NAME tells kill_each() that this is no job, also for %9 if there is none.
        return j ? kill_job(j, number) : NO_NAME;
    });
}

static int set_mask(char **words)
{
    if (words[1]) {
        long long wanted;
        if (!read_number(words[1], 0, 0777, &wanted, 8)) {
            warnx("umask: %s: not an octal number", words[1]);
            return 2;
        }
        umask(mode_t(wanted));
        return 0;
    }
    // The mask can be read just by setting another, so it is put back at once, before any file is
    // made with 0.
    const mode_t mask = umask(0);
    umask(mask);
    printf("%04o\n", unsigned(mask));
    return 0;
}

/* ulimit [-HS] [-LETTER] [VALUE]: what programs may use; without a letter, how long files get. */
static int set_limit(char **words)
{
    // A value is counted in `unit`. The first row is what holds without a letter, and the empty
    // last one ends the search, so both have to keep their places.
    static constexpr struct {
        char letter;
        int which, unit;
    } limits[] = {
        {'f', RLIMIT_FSIZE, 512},
        {'t', RLIMIT_CPU, 1},
        {'d', RLIMIT_DATA, 1024},
        {'s', RLIMIT_STACK, 1024},
        {'c', RLIMIT_CORE, 512},
        {'m', RLIMIT_RSS, 1024},
        {'l', RLIMIT_MEMLOCK, 1024},
        {'p', RLIMIT_NPROC, 1},
        {'n', RLIMIT_NOFILE, 1},
        {'v', RLIMIT_AS, 1024},
        {},
    };
    const auto *wanted = limits;
    bool hard = false, soft = false;

    // Letters may be joined, as in -Hn. Afterwards *words is the value, or null if the limit is to
    // be shown.
    while (*++words && **words == '-')
        for (const char *letter = *words + 1; *letter; letter++) {
            const auto *known = limits;
            while (known->letter && known->letter != *letter)
                known++;
            hard = hard || *letter == 'H';
            soft = soft || *letter == 'S';
            if (known->letter) {
                wanted = known;
            } else if (*letter != 'H' && *letter != 'S') {
                warnx("ulimit: %s: unknown option", *words);
                return 2;
            }
        }
    rlimit limit;
    // Fills both limits, so that the one not asked for goes back unchanged.
    getrlimit(wanted->which, &limit);
    if (!*words) {
        const std::uint64_t value = hard ? limit.rlim_max : limit.rlim_cur;
        if (value == RLIM_INFINITY)
            printf("unlimited\n");
        else
            printf("%llu\n", value / wanted->unit);
        return 0;
    }
    std::uint64_t value = RLIM_INFINITY;
    if (strcmp(*words, "unlimited") != 0) {
        long long number;
        // The bound keeps the product below from overflowing. `ulimit -f 10` gives 10 * 512 =
        // 5120.
        if (!read_number(*words, 0, RLIM_INFINITY / wanted->unit, &number)) {
            warnx("ulimit: %s: not a number", *words);
            return 2;
        }
        value = number * wanted->unit;
    }
    // Without H and S both limits are set, with one of them just that one, and with -HS both
    // again.
    if (soft || !hard)
        limit.rlim_cur = value;
    if (hard || !soft)
        limit.rlim_max = value;
    if (setrlimit(wanted->which, &limit) == 0)
        return 0;
    warn("ulimit");
    return 2;
}

static int replace_shell(char **words)
{
    // execute() comes back only if the program could not take the shell's place, so its result is
    // a failure's status.
    return words[1] ? end_script(execute(words + 1)) : 0;
}

// Functions get their own name as words[0], by which those that serve several commands know what
// to do.
static constexpr builtin builtins[] = {
    {":", [](char **) { return 0; }, true},
    {"true", [](char **) { return 0; }},
    {"false", [](char **) { return 1; }},
    {"[", test},
    {"test", test},
    /* Of any length, while the words of a program have a limit. */
    {"echo",
     [](char **words) {
         echo(words, interrupted);
         return 0;
     }},
    {"cd", change_directory},
    {"pwd", print_directory},
    {"exit", leave_shell, true},
    {"exec", replace_shell, true},
    {"break", [](char **words) { return leave_loops(words, false); }, true},
    {"continue", [](char **words) { return leave_loops(words, true); }, true},
    {"return", leave_function, true},
    {"export", declare_variables, true, true},
    {"readonly", declare_variables, true, true},
    {"local", declare_variables, true, true},
    {"set", set_shell, true},
    {"unset", remove_variables, true},
    {"shift", shift_arguments, true},
    {"eval", run_words, true},
    {".", run_file, true},
    {"command", tell_command},
    {"read", read_line},
    {"wait", wait_for_jobs},
    {"jobs", list_jobs},
    {"fg", [](char **words) { return continue_named(words[1], true); }},
    {"bg", [](char **words) { return continue_named(words[1], false); }},
    {"kill", kill_jobs},
    {"umask", set_mask},
    {"ulimit", set_limit},
};

// The result points into the table and must not be freed; null means that the name is no builtin.
const builtin *find_builtin(const char *name)
{
    for (const builtin &entry : builtins)
        if (strcmp(entry.name, name) == 0)
            return &entry;
    return nullptr;
}
