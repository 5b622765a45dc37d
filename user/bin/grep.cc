/* grep [-cv] TEXT [FILE]...: the lines that have the text in them. */
#include "lines.h"
#include "options.h"
#include <fcntl.h>
#include <stdio.h>

static const char *wanted;
static bool inverted, count_only;

static bool search(int fd, const char *name)
{
    static constexpr char separator[] = ":";
    unsigned found = 0;
    lines from(fd);

    while (const char *line = from.next()) {
        if ((strstr(line, wanted) != nullptr) == inverted)
            continue;
        found++;
        if (!count_only)
            printf("%s%s%s\n", name, name[0] ? separator : "", line);
    }
    if (count_only)
        printf("%s%s%u\n", name, name[0] ? separator : "", found);
    return found != 0;
}

int main(int, char **words)
{
    bool found = false;

    static constexpr char usage[] = "grep [-cv] TEXT [FILE]...";
    const options given(words, "cv", usage);
    count_only = given[0];
    inverted = given[1];
    if (!*++words)
        errx(2, "usage: %s", usage);
    wanted = *words++;
    if (!*words)
        return !search(0, "");
    const bool several = words[1];
    for (; *words; words++) {
        const int fd = open(*words, O_RDONLY);
        if (fd == -1) {
            warn("%s", *words);
            continue;
        }
        found = search(fd, several ? *words : "") || found;
        close(fd);
    }
    return !found;
}
