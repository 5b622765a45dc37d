/* rm [-r] PATH... */
#include "options.h"
#include <dirent.h>
#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

static bool remove_all(const char *path);

/* The folder is read anew after each pass: removing entries while it is read may hide others. */
static bool remove_contents(const char *path)
{
    for (bool found = true; found;) {
        found = false;
        DIR *dir = opendir(path);
        if (!dir)
            return false;
        while (const dirent *entry = readdir(dir)) {
            if (strcmp(entry->d_name, ".") == 0 || strcmp(entry->d_name, "..") == 0)
                continue;
            char inside[2048];
            snprintf(inside, sizeof(inside), "%s/%s", path, entry->d_name);
            if (!remove_all(inside)) {
                closedir(dir);
                return false;
            }
            found = true;
        }
        closedir(dir);
    }
    return true;
}

static bool remove_all(const char *path)
{
    struct stat status;
    if (lstat(path, &status) != 0)
        return false;
    if (!S_ISDIR(status.st_mode))
        return unlink(path) == 0;
    return remove_contents(path) && rmdir(path) == 0;
}

/* Not the root, nor the folder where somebody is or the one above: nobody means that. */
static bool may_remove_all(const char *path)
{
    std::size_t end = strlen(path);

    while (end > 0 && path[end - 1] == '/')
        end--;
    std::size_t dots = 0;
    while (dots < end && path[end - 1 - dots] == '.')
        dots++;
    /* Nothing but slashes, or a last name of one or two dots. */
    if (end != 0 && (dots == 0 || dots > 2 || (dots != end && path[end - 1 - dots] != '/')))
        return true;
    errno = EINVAL;
    return false;
}

int main(int, char **paths)
{
    const bool folders = options(paths, "r", "rm [-r] PATH...")[0];
    bool all = true;

    while (*++paths)
        if (folders ? !may_remove_all(*paths) || !remove_all(*paths) : unlink(*paths) != 0) {
            warn("%s", *paths);
            all = false;
        }
    return !all;
}
