/* mv [-f] PATH... TARGET; it never asks */
#include "target.h"
#include <sys/wait.h>

static bool run(const char *const *words)
{
    int status;

    const pid_t child = fork();
    if (child == 0) {
        execve(words[0], words, environ);
        err(1, "%s", words[0]);
    }
    return child != -1 && waitpid(child, &status, 0) == child && status == 0;
}

/* As a rename would, this replaces what has the name there: a folder a folder, a file a file. */
static const char *move_to_volume(const char *from, const char *to)
{
    const char *const copy[] = {"/bin/cp", "-a", "--", from, to, nullptr};
    const char *const remove[] = {"/bin/rm", "-r", "--", from, nullptr};

    struct stat source, target;
    if (lstat(to, &target) == 0 && lstat(from, &source) == 0) {
        const bool folder = S_ISDIR(source.st_mode);
        if (folder != S_ISDIR(target.st_mode))
            return strerror(folder ? ENOTDIR : EISDIR);
        if ((folder ? rmdir : unlink)(to) != 0)
            return strerror(errno);
    }
    return run(copy) && run(remove) ? nullptr : "it stays here, too";
}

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
    return errno == EXDEV ? move_to_volume(from, to) : strerror(errno);
}

int main(int, char **paths)
{
    const options given(paths, "f", "mv [-f] PATH... TARGET");
    return for_each_target(given, paths, move);
}
