/* cat [-n] [FILE]...: the files one after another, or the standard input, which is also called - */
#include "lines.h"
#include "options.h"
#include "streams.h"
#include <stdio.h>

static bool copy(int from)
{
    static char buffer[16 * 1024];
    ssize_t count;

    while ((count = read(from, buffer, sizeof(buffer))) > 0)
        print_all(buffer, count);
    // 0 is the end of the input, -1 an error.
    return count == 0;
}

static bool copy_with_numbers(int from)
{
    // Kept between calls: after a file of 3 lines, the next one begins with 4.
    static unsigned number;
    lines in(from);

    for (line next; in.next(&next);) {
        printf("%6u\t", ++number);
        print_all(next.text, next.length);
    }
    return !in.failed();
}

int main(int, char **names)
{
    const options given(names, "n", "cat [-n] [FILE]...");
    return !read_each(names, [&](int fd, const char *name) {
        // A file that is copied to its own end could grow without end, so it is skipped and counts
        // as a failure.
        if (is_own_output(fd, name))
            return false;
        const bool all = given['n'] ? copy_with_numbers(fd) : copy(fd);
        if (!all)
            warn("%s", name);
        return all;
    });
}
