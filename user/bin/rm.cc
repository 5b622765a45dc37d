/* rm [-r] PATH... */
#include "folder.h"
#include "options.h"
#include "paths.h"
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

static bool remove_all(const char *path);

static bool remove_contents(const char *path)
{
    const folder names(path);
    bool all = true;

    for (const char *name : names) {
        if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0)
            continue;
        char inside[2048];
        snprintf(inside, sizeof(inside), "%s/%s", path, name);
        all = remove_all(inside) && all;
    }
    if (names.error() == 0)
        return all;
    errno = names.error();
    warn("%s", path);
    return false;
}

/* Tells itself what stays, and why. */
static bool remove_all(const char *path)
{
    struct stat status;
    const bool is_folder = lstat(path, &status) == 0 && S_ISDIR(status.st_mode);

    if (is_folder && !remove_contents(path))
        return false;
    if ((is_folder ? rmdir : unlink)(path) == 0)
        return true;
    warn("%s", path);
    return false;
}

/* The root, where somebody is or the folder above, and what a link leads to: nobody means these. */
static const char *reason_to_keep(const char *path)
{
    const last_name name(path);

    if (name.length == 0 || name.is(".") || name.is(".."))
        return "not this folder";
    return is_link_with_slash(path) ? "a link, and no folder" : nullptr;
}

int main(int, char **paths)
{
    const options given(paths, "r", "rm [-r] PATH...");
    bool all = true;

    given.need(paths[1]);
    while (const char *path = *++paths) {
        const char *reason = given[0] ? reason_to_keep(path) : nullptr;
        if (reason) {
            warnx("%s: %s", path, reason);
            all = false;
        } else if (given[0]) {
            all = remove_all(path) && all;
        } else if (unlink(path) != 0) {
            warn("%s", path);
            all = false;
        }
    }
    return !all;
}
