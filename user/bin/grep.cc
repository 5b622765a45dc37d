/*
 * grep [-cvF] TEXT [FILE]...: the lines that have the text in them. It knows no patterns, and takes
 * what would be one elsewhere only with -F.
 */
#include "lines.h"
#include "options.h"
#include "shown_name.h"
#include "streams.h"
#include <stdio.h>

enum outcome : int { found, none, failed }; /* the program's status */

static const char *wanted;
static bool inverted, count_only;

static bool has_text(const line &in)
{
    const std::size_t length = strlen(wanted);
    const char *at = in.text, *const end = in.text + in.length - 1;

    while (std::size_t(end - at) >= length) {
        if (memcmp(at, wanted, length) == 0)
            return true;
        at = static_cast<const char *>(memchr(at + 1, wanted[0], end - at));
        if (!at)
            return false;
    }
    return false;
}

/* `prefix` is the file's name, if there are several. */
static outcome search(int fd, const char *name, const char *prefix)
{
    static constexpr char separator[] = ":";
    const shown_name shown(prefix);
    unsigned count = 0;
    lines from(fd);

    if (!count_only && is_own_output(fd, name))
        return failed;

    for (line next; from.next(&next);) {
        if (has_text(next) == inverted)
            continue;
        count++;
        if (count_only)
            continue;
        if (prefix[0])
            printf("%s%s", shown.text(), separator);
        if (!write_all(1, next.text, next.length))
            err(failed, "standard output");
    }
    if (from.failed())
        warn("%s", name);
    if (count_only)
        printf("%s%s%u\n", shown.text(), prefix[0] ? separator : "", count);
    return from.failed() ? failed : count != 0 ? found : none;
}

static bool is_pattern(const char *text)
{
    const std::size_t length = strlen(text);
    return strpbrk(text, ".[\\") || text[0] == '^' || (length != 0 && text[length - 1] == '$') ||
           (length != 0 && strchr(text + 1, '*'));
}

int main(int, char **words)
{
    const options given(words, "cvF", "grep [-cvF] TEXT [FILE]...");
    count_only = given[0];
    inverted = given[1];
    given.need(words[1]);
    words++;
    if (!given[2] && is_pattern(*words))
        errx(NOT_UNDERSTOOD, "%s: this knows no patterns; -F takes it for a text", *words);
    if (strchr(*words, '\n'))
        errx(NOT_UNDERSTOOD, "this knows one text, and no list of them");
    wanted = *words;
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
