/* cp FILE... TARGET */
#include "target.h"
#include <fcntl.h>
#include <unistd.h>

static char buffer[64 * 1024];

static bool copy(const char *from, const char *to)
{
    const int in = open(from, O_RDONLY);
    struct stat status;
    if (in == -1 || fstat(in, &status) != 0)
        return false;
    const int out = open(to, O_WRONLY | O_CREAT | O_TRUNC, status.st_mode & 0777);
    bool done = out != -1;
    ssize_t count = 0;
    while (done && (count = read(in, buffer, sizeof(buffer))) > 0)
        done = write(out, buffer, count) == count;
    close(in);
    return done && count == 0 && close(out) == 0;
}

int main(int, char **paths)
{
    options(paths, "", "cp FILE... TARGET");
    return for_each_target(paths, copy);
}
