/* grep [-cv] TEXT [FILE]...: the lines that have the text in them. */
#include "lines.h"
#include "options.h"
#include "streams.h"
#include <stdio.h>

enum outcome : int { found, none, failed }; /* the program's status */

static const char *wanted;
static bool inverted, count_only;

/* `prefix` is the file's name, if there are several. */
static outcome search(int fd, const char *name, const char *prefix)
{
    static constexpr char separator[] = ":";
    unsigned count = 0;
    lines from(fd);

    if (!count_only && is_own_output(fd, name))
        return failed;

    while (const char *line = from.next()) {
        if ((strstr(line, wanted) != nullptr) == inverted)
            continue;
        count++;
        if (!count_only)
            printf("%s%s%s\n", prefix, prefix[0] ? separator : "", line);
    }
    if (from.failed())
        warn("%s", name);
    if (count_only)
        printf("%s%s%u\n", prefix, prefix[0] ? separator : "", count);
    return from.failed() ? failed : count != 0 ? found : none;
}

int main(int, char **words)
{
    const options given(words, "cv", "grep [-cv] TEXT [FILE]...");
    count_only = given[0];
    inverted = given[1];
    given.need(words[1]);
    wanted = *++words;
    if (!words[1])
        return search(0, "standard input", "");

    const bool several = words[2];
    bool any = false, all = true;
    while (*++words) {
        const int fd = open_input(*words);
        const outcome result = fd == -1 ? failed : search(fd, *words, several ? *words : "");
        any = any || result == found;
        all = all && result != failed;
        close(fd);
    }
    return !all ? failed : any ? found : none;
}
