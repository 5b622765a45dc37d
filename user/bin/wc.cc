/* wc [-clw] [FILE]...: lines, words and bytes. */
#include "options.h"
#include "shown_name.h"
#include "streams.h"
#include <stdio.h>

struct counts {
    unsigned long long lines, words, bytes;
};

// In the order of `numbers` in print: lines, words, bytes.
static bool shown[3];
static int width = 1; /* of a column */

/* False: not all of it could be read. */
static bool count(int fd, counts *result)
{
    static char buffer[16 * 1024];
    counts all = {};
    // Kept from one read to the next, so a word that is split between two buffers counts once.
    bool in_word = false;
    ssize_t size;

    for (; (size = read(fd, buffer, sizeof(buffer))) > 0; all.bytes += size)
        for (ssize_t i = 0; i < size; i++) {
            const char c = buffer[i];
            // From \t to \r are the tab, the line break, the vertical tab, the form feed and the
            // carriage return.
            const bool blank = c == ' ' || (c >= '\t' && c <= '\r');
            all.lines += c == '\n';
            // A word counts at its first character.
            all.words += !blank && !in_word;
            in_word = !blank;
        }
    *result = all;
    // What was counted before an error is in `result` all the same, and main prints it and adds it
    // to the total.
    return size == 0;
}

static void print(const counts &all, const char *name)
{
    const unsigned long long numbers[] = {all.lines, all.words, all.bytes};
    const char *before = "";

    for (int i = 0; i < 3; i++)
        if (shown[i]) {
            printf("%s%*llu", before, width, numbers[i]);
            before = " ";
        }
    printf("%s%s\n", name[0] ? " " : "", shown_name(name).text());
}

/* The sum of all files has room, and what is no file gets some. */
static void choose_width(char *const *names)
{
    long long bytes = 0;
    int least = 1;
    struct stat status;

    // Runs once without names, for the standard input. `continue` goes to the test at the end, so
    // it still moves on to the next name.
    do {
        const bool input = !names[0] || strcmp(names[0], "-") == 0;
        if ((input ? fstat(0, &status) : stat(names[0], &status)) != 0)
            continue;
        if (S_ISREG(status.st_mode))
            bytes += status.st_size;
        else
            least = 7;
    } while (names[0] && *++names);
    // 12345 bytes in all give a width of 5. No file has more lines or words than bytes, so this is
    // enough for every column.
    for (; bytes >= 10; bytes /= 10)
        width++;
    if (width < least)
        width = least;
}

int main(int, char **words)
{
    const options given(words, "clw", "wc [-clw] [FILE]...");
    const bool several = words[1] && words[2];
    counts total = {};
    int columns = 0;

    for (int i = 0; i < 3; i++)
        columns += shown[i] = given["lwc"[i]];
    if (columns == 0)
        shown[0] = shown[1] = shown[2] = true;
    // A single number for a single input needs no column and keeps the width of 1.
    if (several || columns != 1)
        choose_width(words + 1);

    const bool all_read = read_each(words, [&](int fd, const char *name) {
        counts all;
        const bool read = count(fd, &all);
        if (!read)
            warn("%s", name);
        // Without names read_each passes "-", which is not printed.
        print(all, words[1] ? name : "");
        total = {total.lines + all.lines, total.words + all.words, total.bytes + all.bytes};
        return read;
    });
    if (several)
        print(total, "total");
    return !all_read;
}
