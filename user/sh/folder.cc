/* Where the shell is. PWD tells it by the links that led here, and `..` leads back through them. */
#include "../bin/streams.h"
#include "shell.h"
#include "shown_name.h"
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>

static bool leads_here(const char *path)
{
    struct stat there, here;
    return path && path[0] == '/' && stat(path, &there) == 0 && stat(".", &here) == 0 &&
           is_same_file(there, here);
}

/* The path that led here, whatever a script makes of PWD; "." if there was none. */
static char *way_here;

static void set_way(const char *path)
{
    char *const copy = strdup(path);
    if (!copy)
        errx(NOT_UNDERSTOOD, "out of memory");
    free(way_here);
    way_here = copy;
}

/* A folder that is gone keeps its path, so that one can leave it. */
const char *name_of_here()
{
    static char path[1024];
    return !leads_here(way_here) && getcwd(path, sizeof(path)) ? path : way_here;
}

/* Without a path there is no value: "." would lead elsewhere after the next `cd`. */
static void set_path(const char *name, const char *path)
{
    unset_variable(name);
    if (path[0] == '/')
        set_variable(name, path)->exported = true;
    else
        miss_variable(name);
}

void note_folder()
{
    const char *const known = get_variable("PWD");
    set_way(known && known[0] == '/' ? known : ".");
    set_way(name_of_here());
    set_path("PWD", way_here);
}

/* Other shells go on from where the old path leads now, and others' files may be there. */
static bool was_moved(const char *command)
{
    if (strcmp(name_of_here(), way_here) == 0)
        return false;
    warnx("%s: this folder is no longer %s, but %s", command, way_here, name_of_here());
    return true;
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

static bool go_to(const char *to)
{
    growing<char> path;
    const char *const here = name_of_here();

    if (to[0] != '/' && here[0] != '/')
        return chdir(to) == 0;
    if (to[0] != '/')
        follow(path, here);
    follow(path, to);
    if (path.count() == 0)
        path.add('/');
    if (chdir(path.terminated()) != 0)
        return false;
    set_variable("PWD", path.terminated());
    return true;
}

int change_directory(int count, char **words)
{
    const char *const to = words[1] ? words[1] : get_variable("HOME");
    if (count > 2 || !to || to[0] == '-' || to[0] == '\0')
        return refuse("cd", words[1] ? words[count - 1] : "a HOME that is not there");
    const char *const others = get_variable("CDPATH"); /* in which it might be, too */
    if (to[0] != '/' && others && *others)
        return refuse("cd", "CDPATH");
    if (to[0] != '/' && was_moved("cd"))
        return give_up();

    growing<char> old;
    add_text(old, way_here);
    if (!go_to(to)) {
        const bool too_long = errno == ENAMETOOLONG; /* here, but perhaps not for other shells */
        warn("cd: %s", to);
        return too_long ? give_up() : 2;
    }
    set_path("OLDPWD", old.terminated());
    note_folder();
    return 0;
}

int print_directory(int count, char **words)
{
    const bool without_links = words[1] && strcmp(words[1], "-P") == 0;
    if (count > 1 + without_links)
        return refuse("pwd", words[count - 1]);
    if (!without_links && was_moved("pwd"))
        return give_up();

    char path[1024];
    const char *const here = without_links ? getcwd(path, sizeof(path)) : name_of_here();
    if (!here || here[0] != '/') {
        warn("pwd");
        return 1;
    }
    printf("%s\n", shown_name(here).text());
    return 0;
}
