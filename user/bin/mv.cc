/* mv [-f] PATH... TARGET, within a volume; it never asks */
#include "target.h"

static const char *move(const char *from, const char *to)
{
    struct stat source, target;

    if (is_link_with_slash(from))
        return "a link, and no folder";
    /*
     * To rename a file to another name that it has does nothing; a link would replace what it
     * names.
     */
    if (lstat(to, &target) == 0 && ((stat(from, &source) == 0 && is_same_file(source, target)) ||
                                    (lstat(from, &source) == 0 && is_same_file(source, target))))
        return "the same file";
    if (rename(from, to) == 0)
        return nullptr;
    return errno == EXDEV ? "another volume, to which only cp goes" : strerror(errno);
}

int main(int, char **paths)
{
    const options given(paths, "f", "mv [-f] PATH... TARGET");
    return for_each_target(given, paths, move);
}
