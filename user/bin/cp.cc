/*
 * cp [-Rafpr] PATH... TARGET; -r copies folders, and links and devices as what they are; -p keeps
 * owners, modes and times; -a does both; -f replaces what cannot be written
 */
#include "folder.h"
#include "target.h"

static bool recursive, keeps, forced;
static struct stat top; /* the new folder that all goes into */

static const char *error_text()
{
    return strerror(errno);
}

static const char *copy_data(const char *from, const char *to, mode_t mode)
{
    static char buffer[64 * 1024];
    // Stays -1 if the target cannot be opened. So a count other than 0 after the loop means
    // failure in each case: no target, a read error, or a write that did not succeed.
    ssize_t count = -1;

    const int in = open(from, O_RDONLY);
    if (in == -1)
        return error_text();
    int out = open(to, O_WRONLY | O_CREAT | O_TRUNC, mode & 0777);
    if (out == -1 && forced && unlink(to) == 0)
        out = open(to, O_WRONLY | O_CREAT, mode & 0777);
    while (out != -1 && (count = read(in, buffer, sizeof(buffer))) > 0 &&
           write_all(out, buffer, count))
        continue;
    // The text is fetched before close, which may change errno.
    const char *complaint = count != 0 ? error_text() : nullptr;
    close(in);
    // Some write errors show up only when the file is closed.
    if (out != -1 && close(out) != 0 && !complaint)
        complaint = error_text();
    return complaint;
}

static bool make_link(const char *from, const char *to)
{
    char target[1025];
    const ssize_t length = readlink(from, target, sizeof(target) - 1);

    target[length > 0 ? length : 0] = '\0';
    return length > 0 && symlink(target, to) == 0;
}

static bool keep_attributes(const struct stat &source, const char *to)
{
    const timespec times[] = {source.st_atim, source.st_mtim};
    /* Only the superuser gives files away, and without their owner they are nobody's programs. */
    const mode_t mode =
        source.st_mode & (lchown(to, source.st_uid, source.st_gid) == 0 ? 07777 : 0777);

    return (S_ISLNK(source.st_mode) || chmod(to, mode) == 0) &&
           utimensat(AT_FDCWD, to, times, AT_SYMLINK_NOFOLLOW) == 0;
}

static const char *copy(const char *from, const char *to);

static const char *copy_folder(const char *from, const char *to, const struct stat &source)
{
    struct stat target;

    // Copying a into a/b meets the new a/b while reading a; without this check, that would go on
    // ever deeper.
    if (is_same_file(source, top))
        return "a folder into itself";
    // With 0700 the owner can fill the folder even if the source is read-only; with -p,
    // keep_attributes sets the real mode afterwards.
    if ((mkdir(to, source.st_mode | 0700) != 0 && errno != EEXIST) || stat(to, &target) != 0)
        return error_text();
    if (!S_ISDIR(target.st_mode))
        return "not a folder";
    // Only the outermost folder is noted, and main clears it for each source.
    if (top.st_ino == 0)
        top = target;
    const bool all = for_each_inside(from, [to](const char *path, const char *name) {
        const path_inside target(to, name);
        return is_done(path, target.text, copy(path, target.text));
    });
    return all ? nullptr : "not all is copied";
}

static const char *copy(const char *from, const char *to)
{
    struct stat source, target;

    if ((recursive ? lstat : stat)(from, &source) != 0)
        return error_text();
    const mode_t type = source.st_mode & S_IFMT;
    const bool as_data = type == S_IFREG || !recursive;
    // Data is written through a link, so there it matters what the link leads to; for all else,
    // the link itself does.
    const bool exists = (as_data ? stat : lstat)(to, &target) == 0;
    // Opening the target to write would empty the source before it is read.
    if (exists && is_same_file(source, target))
        return "the same file";
    if (type == S_IFDIR && !recursive)
        return "a folder, which needs -r";
    // Opening it would create a file wherever the link points.
    if (as_data && !exists && lstat(to, &target) == 0)
        return "a link to nothing";

    const char *complaint = nullptr;
    if (type == S_IFDIR) {
        complaint = copy_folder(from, to, source);
    } else if (as_data) {
        complaint = copy_data(from, to, source.st_mode);
    } else {
        // symlink and mknod fail if the name exists.
        if (exists)
            unlink(to);
        if (type == S_IFLNK ? !make_link(from, to) : mknod(to, source.st_mode, source.st_rdev) != 0)
            complaint = error_text();
    }
    // This comes after a folder's contents, since adding them changes its times.
    return !complaint && keeps && !keep_attributes(source, to) ? error_text() : complaint;
}

int main(int, char **paths)
{
    const options given(paths, "Rafpr", "cp [-Rafpr] PATH... TARGET");
    recursive = given['R'] || given['a'] || given['r'];
    keeps = given['a'] || given['p'];
    forced = given['f'];
    return for_each_target(given, paths, [](const char *from, const char *to) {
        top = {};
        return copy(from, to);
    });
}
