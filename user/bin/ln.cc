/*
 * ln [-fns] PATH... [TARGET]; -f replaces what has the name, and -n does not go into the folder
 * that a link leads to
 */
#include "target.h"

int main(int, char **paths)
{
    const options given(paths, "fns", "ln [-fns] PATH... [TARGET]");
    const auto make = given['s'] ? symlink : link;
    static char here[] = ".";
    char *alone[] = {paths[0], paths[1], here, nullptr};
    if (paths[1] && !paths[2])
        paths = alone;

    auto make_link = [&](const char *path, const char *name) -> const char * {
        struct stat source, target;
        const bool replaces = given['f'] && lstat(name, &target) == 0;
        if (replaces && lstat(path, &source) == 0 && is_same_file(source, target))
            return "the same file";
        if (!replaces)
            return make(path, name) == 0 ? nullptr : strerror(errno);

        /* What has the name keeps it until there is a link. */
        char aside[2048];
        snprintf(aside, sizeof(aside), "%.*s.ln%d", int(last_name(name).at - name), name, getpid());
        if (make(path, aside) != 0)
            return strerror(errno);
        const char *const complaint = rename(aside, name) == 0 ? nullptr : strerror(errno);
        unlink(aside); /* it is still there after a failure, or if both name one file */
        return complaint;
    };
    return for_each_target(given, paths, make_link, given['n'] ? lstat : stat);
}
