/*
 * grep [-Fcilnqrv] PATTERN [FILE]...: the lines in which the pattern is found; with -v those in
 * which it is not, with -n also their numbers, with -c how many, with -l only names of files, with
 * -q nothing but the status. -F takes the pattern for text, -i capitals for small letters, -r
 * folders for all in them.
 */
#include "folder.h"
#include "lines.h"
#include "options.h"
#include "pattern.h"
#include "shown_name.h"
#include "streams.h"
#include <stdio.h>

enum outcome : int { found, none, failed }; /* the program's status */

static bool count_only, names_only, inverted, numbered, quiet, recursive;
static bool with_names, on_terminal;
static int hidden_length; /* of the folder's name, where nobody has given one */
static const pattern *wanted;
static outcome result = none;

static void print_name(const char *name, char separator)
{
    printf("%s%c", shown_name(name + hidden_length, on_terminal).text(), separator);
}

static void print_line(const line &next, const char *name, unsigned number)
{
    if (with_names)
        print_name(name, ':');
    if (numbered)
        printf("%u:", number);
    print_all(next.text, next.length, failed);
    if (next.text[next.length - 1] != '\n')
        print_all("\n", 1, failed);
}

/* Whether all could be read. */
static bool search(int fd, const char *name)
{
    unsigned number = 0, count = 0;
    lines in(fd);

    if (!count_only && !quiet && !names_only && is_own_output(fd, name))
        return false;
    for (line next; in.next(&next);) {
        const bool ends = next.text[next.length - 1] == '\n';
        number++;
        if (wanted->is_in(next.text, next.text + next.length - ends) == inverted)
            continue;
        result = found;
        if (quiet)
            exit(found);
        count++;
        if (count_only)
            continue;
        if (names_only) {
            print_name(name, '\n');
            return true;
        }
        if (count == 1 && memchr(next.text, '\0', next.length)) {
            warnx("%s: no text, but it is there", name);
            return true;
        }
        print_line(next, name, number);
    }
    if (in.failed())
        warn("%s", name);
    if (count_only) {
        if (with_names)
            print_name(name, ':');
        printf("%u\n", count);
    }
    return !in.failed();
}

static bool search_path(const char *path)
{
    struct stat status;

    if (recursive && stat(path, &status) == 0 && S_ISDIR(status.st_mode)) {
        with_names = true;
        return for_each_inside(path, [](const char *inside, const char *) {
            /* A link may lead above, and a device never end. */
            struct stat status;
            const bool searched =
                lstat(inside, &status) != 0 || S_ISREG(status.st_mode) || S_ISDIR(status.st_mode);
            return !searched || search_path(inside);
        });
    }
    const int fd = open_input(path);
    const bool all = fd != -1 && search(fd, path);
    close(fd);
    return all;
}

int main(int, char **words)
{
    static char here[] = ".", input[] = "-";

    const options given(words, "Fcilnqrv", "grep [-Fcilnqrv] PATTERN [FILE]...", failed);
    given.need(words[1]);
    count_only = given['c'];
    names_only = given['l'];
    numbered = given['n'];
    quiet = given['q'];
    recursive = given['r'];
    inverted = given['v'];
    on_terminal = isatty(1);
    if (strchr(words[1], '\n'))
        errx(failed, "this knows one pattern, and no list of them");
    static const pattern read(words[1], given['F'], given['i']);
    wanted = &read;

    char *alone[] = {recursive ? here : input, nullptr};
    char **const paths = words[2] ? words + 2 : alone;
    hidden_length = recursive && !words[2] ? strlen("./") : 0;
    with_names = words[2] && words[3];
    bool all = true;
    for (char **path = paths; *path; path++)
        all = search_path(*path) && all;
    return all ? result : failed;
}
