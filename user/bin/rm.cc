/* rm [-fRr] PATH... */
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
        if (is_dots(name))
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

    if (name.length == 0 || name.is(".") || name.is(".."))
        return "not this folder";
    return is_link_with_slash(path) ? "a link, and no folder" : nullptr;
}

static bool remove_with_contents(const char *path)
{
    if (const char *reason = reason_to_keep(path)) {
        warnx("%s: %s", path, reason);
        return false;
    }
    /* Without the slashes behind it: a link that comes there now would be followed. */
    const last_name name(path);
    snprintf(where, sizeof(where), "%.*s", int(name.at - path) + name.length, path);
    return remove_all(AT_FDCWD, where);
}

static bool remove_file(const char *path, const struct stat &status)
{
    errno = EISDIR;
    if (!S_ISDIR(status.st_mode) && unlink(path) == 0)
        return true;
    warn("%s", path);
    return false;
}

int main(int, char **paths)
{
    const options given(paths, "fRr", "rm [-fRr] PATH...");
    const bool recursive = given['r'] || given['R'];
    bool all = true;

    given.need(paths[1] || given['f']);
    if (recursive)
        open_many();
    while (const char *path = *++paths) {
        struct stat status;
        if (lstat(path, &status) == 0) {
            all = (recursive ? remove_with_contents(path) : remove_file(path, status)) && all;
        } else if (!given['f'] || (errno != ENOENT && errno != ENOTDIR)) {
            warn("%s", path);
            all = false;
        }
    }
    return !all;
}
