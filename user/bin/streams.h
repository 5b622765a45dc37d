/* What tools read from, and where it goes. */
#pragma once

#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

inline bool write_all(int to, const char *data, ssize_t size)
{
    for (ssize_t done = 0; done < size;) {
        const ssize_t written = write(to, data + done, size - done);
        if (written <= 0)
            return false;
        done += written;
    }
    return true;
}

/* To the standard output, or the program ends. */
inline void print_all(const char *data, ssize_t size, int failed = 1)
{
    if (!write_all(1, data, size))
        err(failed, "standard output");
}

inline bool is_same_file(const struct stat &a, const struct stat &b)
{
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

/* A file that grows as it is read would never end. */
inline bool is_own_output(int fd, const char *name)
{
    struct stat in, out;

    if (fstat(fd, &in) != 0 || fstat(1, &out) != 0 || !S_ISREG(in.st_mode) || in.st_size == 0 ||
        !is_same_file(in, out))
        return false;
    warnx("%s: the output goes there", name);
    return true;
}

/* What a folder consists of is for nobody's eyes. -1, with errno: there is nothing to read. */
inline int unless_folder(int fd)
{
    struct stat status;

    if (fd == -1 || fstat(fd, &status) != 0 || !S_ISDIR(status.st_mode))
        return fd;
    close(fd);
    errno = EISDIR;
    return -1;
}

/* `-` is the standard input. -1, after a complaint: there is nothing to read. */
inline int open_input(const char *name)
{
    const int fd = unless_folder(strcmp(name, "-") == 0 ? dup(0) : open(name, O_RDONLY));
    if (fd == -1)
        warn("%s", name);
    return fd;
}

/*
 * Calls deed(fd, name) for each file, or for the standard input if there is none. Whether all could
 * be read; `deed` complains itself.
 */
template <class Deed>
bool read_each(char **names, Deed deed)
{
    static char input[] = "-";
    char *alone[] = {names[0], input, nullptr};
    bool all = true;

    if (!names[1])
        names = alone;
    while (const char *name = *++names) {
        const int fd = open_input(name);
        all = fd != -1 && deed(fd, name) && all;
        close(fd);
    }
    return all;
}
