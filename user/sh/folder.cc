/* Where the shell is. PWD tells it by the links that led here, and `..` leads back through them. */
#include "../bin/streams.h"
#include "shell.h"
#include "shown_name.h"
#include <stdio.h>

/* PWD, unless it leads elsewhere. A folder that is gone keeps its path, so that one can leave it.
 */
static const char *path_of_here()
{
    static char path[1024];
    struct stat there, here;
    const char *const known = get_variable("PWD");
    const bool leads_here = known && known[0] == '/' && stat(known, &there) == 0 &&
                            stat(".", &here) == 0 && is_same_file(there, here);

    return !leads_here && getcwd(path, sizeof(path)) ? path : known ? known : "/";
}

void note_folder()
{
    set_variable("PWD", path_of_here())->exported = true;
}

/* Goes on from a path without a slash at its end. */
static void follow(growing<char> &path, const char *to)
{
    while (*to) {
        const std::size_t length = strcspn(to, "/");
        if (length == 2 && to[0] == '.' && to[1] == '.') {
            while (path.count() != 0 && path[path.count() - 1] != '/')
                path.shorten(path.count() - 1);
            if (path.count() != 0)
                path.shorten(path.count() - 1);
        } else if (length != 0 && (length != 1 || to[0] != '.')) {
            path.add('/');
            for (std::size_t i = 0; i < length; i++)
                path.add(to[i]);
        }
        to += length;
        while (*to == '/')
            to++;
    }
}

/* cd [-L | -P] [--] [FOLDER]; with -P, `..` and PWD follow the folders and not the links */
int change_directory(char **words)
{
    bool physical = false;
    while (words[1] && (strcmp(words[1], "-L") == 0 || strcmp(words[1], "-P") == 0))
        physical = (*++words)[1] == 'P';
    words += words[1] && strcmp(words[1], "--") == 0;

    char here[1024];
    const bool back = words[1] && strcmp(words[1], "-") == 0;
    const char *const name = back ? "OLDPWD" : "HOME";
    const char *const to = words[1] && !back ? words[1] : get_variable(name);
    growing<char> old, path;

    if (!to || (words[1] && words[2])) {
        warnx("cd: %s", to ? "one folder only" : name);
        return 2;
    }
    add_text(old, path_of_here());
    if (to[0] != '/')
        follow(path, old.terminated());
    follow(path, to);
    if (path.count() == 0)
        path.add('/');
    /* A path may be longer than any call takes, although each step was possible. */
    if (chdir(physical ? to : path.terminated()) != 0 &&
        (errno != ENAMETOOLONG || chdir(to) != 0)) {
        warn("cd: %s", to);
        return 2;
    }
    set_variable("OLDPWD", old.terminated())->exported = true;
    set_variable("PWD", physical && getcwd(here, sizeof(here)) ? here : path.terminated());
    note_folder();
    return back ? print_directory(words + 1) : 0;
}

int print_directory(char **words)
{
    char path[1024];
    const bool without_links = words[1] && strcmp(words[1], "-P") == 0;

    if (without_links && !getcwd(path, sizeof(path))) {
        warn("pwd");
        return 1;
    }
    printf("%s\n", shown_name(without_links ? path : path_of_here()).text());
    return 0;
}
