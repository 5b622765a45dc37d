/* wc [-clw] [FILE]...: lines, words and bytes. */
#include "options.h"
#include "shown_name.h"
#include "streams.h"
#include <stdio.h>

struct counts {
    unsigned long long lines, words, bytes;
};

static bool shown[3];
static char buffer[16 * 1024];

/* False: not all of it could be read. */
static bool count(int fd, counts *result)
{
    counts all = {};
    bool in_word = false;
    ssize_t size;

    for (; (size = read(fd, buffer, sizeof(buffer))) > 0; all.bytes += size)
        for (ssize_t i = 0; i < size; i++) {
            const char c = buffer[i];
            const bool blank = c == ' ' || (c >= '\t' && c <= '\r');
            all.lines += c == '\n';
            all.words += !blank && !in_word;
            in_word = !blank;
        }
    *result = all;
    return size == 0;
}

static void print(const counts &all, const char *name)
{
    const unsigned long long numbers[] = {all.lines, all.words, all.bytes};
    const char *before = "";

    for (int i = 0; i < 3; i++)
        if (shown[i]) {
            printf("%s%llu", before, numbers[i]);
            before = " ";
        }
    printf("%s%s\n", name[0] ? " " : "", shown_name(name).text());
}

int main(int, char **words)
{
    static constexpr char letters[] = "lwc";
    bool any = false;
    counts total = {};

    const options given(words, letters, "wc [-clw] [FILE]...");
    for (int i = 0; i < 3; i++)
        any |= shown[i] = given[i];
    for (bool &column : shown)
        column = column || !any;

    if (!*++words) {
        counts all;
        const bool read = count(0, &all);
        if (!read)
            warn("standard input");
        print(all, "");
        return !read;
    }
    const bool several = words[1];
    int status = 0;
    for (; *words; words++) {
        const int fd = open_input(*words);
        if (fd == -1) {
            status = 1;
            continue;
        }
        counts all;
        if (!count(fd, &all)) {
            warn("%s", *words);
            status = 1;
        }
        close(fd);
        print(all, *words);
        total = {total.lines + all.lines, total.words + all.words, total.bytes + all.bytes};
    }
    if (several)
        print(total, "total");
    return status;
}
