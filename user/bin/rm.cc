/* rm [-r] PATH... */
#include "folder.h"
#include "options.h"
#include "paths.h"
#include <fcntl.h>
#include <stdio.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

/* For complaints: where `remove_all` is. */
static char where[2048];

static bool complain()
{
    warn("%s", where);
    return false;
}

static bool remove_all(int above, const char *name);

static bool remove_contents(int fd)
{
    const folder names(fdopendir(dup(fd)));
    const std::size_t length = strlen(where);
    bool all = true;

    for (const char *name : names) {
        if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0)
            continue;
        snprintf(where + length, sizeof(where) - length, "/%s", name);
        all = remove_all(fd, name) && all;
        where[length] = '\0';
    }
    if (names.error() == 0)
        return all;
    errno = names.error();
    return complain();
}

/*
 * Tells itself what stays, and why. The folders on the way down stay open: their owners may put
 * links in their places at any time, and nothing is removed behind one.
 */
static bool remove_all(int above, const char *name)
{
    struct stat status;
    const bool is_folder =
        fstatat(above, name, &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(status.st_mode);

    if (is_folder) {
        const int fd = openat(above, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (fd == -1)
            return complain();
        const bool all = remove_contents(fd);
        close(fd);
        if (!all)
            return false;
    }
    return unlinkat(above, name, is_folder ? AT_REMOVEDIR : 0) == 0 || complain();
}

/* As many folders may be open as there are, one in another. */
static void open_many()
{
    rlimit files;

    if (getrlimit(RLIMIT_NOFILE, &files) == 0) {
        files.rlim_cur = files.rlim_max;
        setrlimit(RLIMIT_NOFILE, &files);
    }
}

/*
 * The root, where somebody is or the folder above, and what a link leads to: nobody means these. A
 * file with a slash behind its name is none.
 */
static const char *reason_to_keep(const char *path)
{
    const last_name name(path);
    struct stat status;

    if (name.length == 0 || name.is(".") || name.is(".."))
        return "not this folder";
    if (is_link_with_slash(path))
        return "a link, and no folder";
    return lstat(path, &status) != 0 ? strerror(errno) : nullptr;
}

int main(int, char **paths)
{
    const options given(paths, "r", "rm [-r] PATH...");
    bool all = true;

    given.need(paths[1]);
    if (given[0])
        open_many();
    while (const char *path = *++paths) {
        const char *reason = given[0] ? reason_to_keep(path) : nullptr;
        if (reason) {
            warnx("%s: %s", path, reason);
            all = false;
        } else if (given[0]) {
            /* Without the slashes behind it: a link that comes there now would be followed. */
            const last_name name(path);
            snprintf(where, sizeof(where), "%.*s", int(name.at - path) + name.length, path);
            all = remove_all(AT_FDCWD, where) && all;
        } else if (unlink(path) != 0) {
            warn("%s", path);
            all = false;
        }
    }
    return !all;
}
