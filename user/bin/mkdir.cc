/* mkdir [-p] PATH...; -p also makes those above, and minds none that is there */
#include "each.h"
#include <errno.h>
#include <sys/stat.h>

// Makes each path, and with -p those above it first: "a/b/c" is cut at each slash in turn to make
// "a" and "a/b". The slash is put back before any return, so that a warning shows the whole path.
static int make_with_parents(char *path)
{
    struct stat status;

    for (char *slash = path; (slash = strchr(slash + 1, '/'));) {
        *slash = '\0';
        const int result = mkdir(path, 0777);
        *slash = '/';
        if (result != 0 && errno != EEXIST)
            return -1;
    }
    if (mkdir(path, 0777) == 0)
        return 0;
    // What is already there will do if it is a folder, or a link to one.
    return errno == EEXIST && stat(path, &status) == 0 && S_ISDIR(status.st_mode) ? 0 : -1;
}

int main(int, char **paths)
{
    const options given(paths, "p", "mkdir [-p] PATH...");
    return do_to_each(given, paths, [&](char *path) {
        return given['p'] ? make_with_parents(path) : mkdir(path, 0777);
    });
}
