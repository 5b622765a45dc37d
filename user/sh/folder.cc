/* Where the shell is. PWD tells it by the links that led here, and `..` leads back through them. */
#include "../bin/streams.h"
#include "shell.h"
#include <stdio.h>
#include <sys/stat.h>

static bool leads_here(const char *path)
{
    struct stat there, here;
    return path && path[0] == '/' && stat(path, &there) == 0 && stat(".", &here) == 0 &&
           is_same_file(there, here);
}

/* A folder that is gone keeps its path, so that one can leave it. */
const char *name_of_here()
{
    static char path[1024];
    const char *const known = get_variable("PWD");
    if (!leads_here(known) && getcwd(path, sizeof(path)))
        return path;
    return known && known[0] == '/' ? known : ".";
}

void note_folder()
{
    set_variable("PWD", name_of_here())->exported = true;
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
    if (chdir(path.terminated()) == 0) {
        set_variable("PWD", path.terminated());
        return true;
    }
    return errno == ENAMETOOLONG && chdir(to) == 0;
}

int change_directory(int count, char **words)
{
    const char *const to = words[1] ? words[1] : get_variable("HOME");
    if (count > 2 || !to || to[0] == '-' || to[0] == '\0')
        return refuse("cd", words[1] ? words[count - 1] : "a HOME that is not there");

    growing<char> old;
    add_text(old, name_of_here());
    if (!go_to(to)) {
        warn("cd: %s", to);
        return 2;
    }
    set_variable("OLDPWD", old.terminated())->exported = true;
    note_folder();
    return 0;
}

int print_directory(int count, char **words)
{
    const bool without_links = words[1] && strcmp(words[1], "-P") == 0;
    if (count > 1 + without_links)
        return refuse("pwd", words[count - 1]);

    char path[1024];
    const char *const here = without_links ? getcwd(path, sizeof(path)) : name_of_here();
    if (!here || here[0] != '/') {
        warn("pwd");
        return 1;
    }
    printf("%s\n", here);
    return 0;
}
