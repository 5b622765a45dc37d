/* What head and tail have in common: a number of lines, and headings above several files. */
#pragma once

#include "numbers.h"
#include "options.h"
#include "shown_name.h"
#include "streams.h"
#include <climits>
#include <stdio.h>

/* Of lines; what people write without another one is 10. */
inline unsigned wanted_lines(const char *text)
{
    long long count = 10;
    if (text && !read_number(text, 0, INT_MAX, &count))
        errx(1, "%s: not a number of lines", text);
    return unsigned(count);
}

/* `print` gives whether all of the part could be read. */
template <class Print>
int print_parts(char **names, Print print)
{
    const bool several = names[1] && names[2];
    const char *before = "";

    return !read_each(names, [&](int fd, const char *name) {
        if (several)
            printf("%s==> %s <==\n", before, shown_name(name).text());
        before = "\n";
        const bool all = print(fd);
        if (!all)
            warn("%s", name);
        return all;
    });
}
