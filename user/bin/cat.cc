/* cat [FILE]...: the files one after another, or the standard input. */
#include "options.h"
#include <fcntl.h>
#include <string.h>
#include <unistd.h>

static char buffer[16 * 1024];

static bool copy(int from, const char *name)
{
    ssize_t count;
    while ((count = read(from, buffer, sizeof(buffer))) > 0)
        for (ssize_t done = 0; done < count;) {
            const ssize_t written = write(1, buffer + done, count - done);
            if (written <= 0)
                err(1, "standard output");
            done += written;
        }
    if (count < 0)
        warn("%s", name);
    return count == 0;
}

int main(int, char **names)
{
    bool all = true;

    options(names, "", "cat [FILE]...");
    if (!names[1])
        return !copy(0, "standard input");
    while (*++names) {
        const int fd = strcmp(*names, "-") == 0 ? 0 : open(*names, O_RDONLY);
        if (fd == -1) {
            warn("%s", *names);
            all = false;
            continue;
        }
        all = copy(fd, *names) && all;
        close(fd);
    }
    return !all;
}
