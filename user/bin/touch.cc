/* touch [-c] PATH...: they have changed now. What is not there is made, but for -c. */
#include "each.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

int main(int, char **paths)
{
    const options given(paths, "c", "touch [-c] PATH...");
    return do_to_each(given, paths, [&](const char *path) {
        if (utimensat(AT_FDCWD, path, nullptr, 0) == 0 || (errno == ENOENT && given['c']))
            return 0;
        const int fd = errno == ENOENT ? open(path, O_WRONLY | O_CREAT, 0666) : -1;
        return fd == -1 ? -1 : close(fd);
    });
}
