/*
 * trace FILE COMMAND [WORD]...
 *
 * Runs the command, and has the file get records of all that it and its children do. They are read
 * with tools/show_trace, where the system was built.
 */
#include "options.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <sys/ktrace.h>
#include <unistd.h>

int main(int count, char **words)
{
    constexpr int version = 2;

    if (count < 3 || words[1][0] == '-')
        errx(1, "usage: trace FILE COMMAND [WORD]...");
    const char *const file = words[1], *const command = words[2];
    /* A new one: who forgets to name it names the command here. */
    const int fd = open(file, O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (fd == -1)
        err(1, "%s", file);
    close(fd);
    if (ktrace(file, KTROP_SET | version << KTR_VERSION_SHIFT, KTR_TYPES | KTR_INHERIT, getpid()) !=
        0) {
        warn("%s", file);
        unlink(file);
        return 1;
    }
    for (const char *folder : {"", "/bin/", "/sbin/"}) {
        char path[1024];
        if ((*folder == '\0') != (strchr(command, '/') != nullptr))
            continue;
        snprintf(path, sizeof(path), "%s%s", folder, command);
        execve(path, words + 2, environ);
        if (errno != ENOENT)
            break;
    }
    const int status = errno == ENOENT ? 127 : 126;
    warn("%s", command);
    unlink(file);
    return status;
}
