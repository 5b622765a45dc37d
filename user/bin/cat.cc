/* cat [FILE]...: the files one after another, or the standard input, which is also called -. */
#include "options.h"
#include "streams.h"

static char buffer[16 * 1024];

static bool copy(int from, const char *name)
{
    ssize_t count;
    while ((count = read(from, buffer, sizeof(buffer))) > 0)
        if (!write_all(1, buffer, count))
            err(1, "standard output");
    if (count < 0)
        warn("%s", name);
    return count == 0;
}

int main(int, char **names)
{
    bool all = true;

    options(names, "", "cat [FILE]...");
    if (!names[1])
        return is_own_output(0, "standard input") || !copy(0, "standard input");
    while (*++names) {
        const int fd = open_input(*names);
        all = fd != -1 && !is_own_output(fd, *names) && copy(fd, *names) && all;
        close(fd);
    }
    return !all;
}
