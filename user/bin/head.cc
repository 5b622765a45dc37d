/* head [-n COUNT] [FILE]...: the first lines */
#include "lines.h"
#include "parts.h"

// Prints lines of each file until there are enough or no more; the count is tested first, so that
// nothing is read beyond need.
int main(int, char **words)
{
    const options given(words, "n:", "head [-n COUNT] [FILE]...");
    const unsigned wanted = wanted_lines(given.value());

    return print_parts(words, [=](int fd) {
        lines in(fd);
        line next;
        for (unsigned i = 0; i < wanted && in.next(&next); i++)
            print_all(next.text, next.length);
        return !in.failed();
    });
}
