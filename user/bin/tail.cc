/*
 * tail [-f] [-n [+]COUNT] [FILE]...: the last lines, or all from that number on. With -f it waits
 * for more of them.
 */
#include "lines.h"
#include "parts.h"
#include <time.h>

// How many lines from the end, or with + the number of the first line to print. main sets it
// before anything is read.
static unsigned wanted;

static char *last_lines(char *text, std::size_t size)
{
    char *const end = text + size, *at = end;
    unsigned found = 0;

    while (at != text && wanted != 0) {
        // A line break at the very end closes the last line and does not count. With 1 wanted,
        // "a\nb\n" gives "b\n". If there are too few lines, all of the text is given.
        if (at != end && at[-1] == '\n' && ++found == wanted)
            break;
        at--;
    }
    return at;
}

/* Of a file, no more is read than has enough lines. */
static void skip_others(int fd)
{
    static char piece[16 * 1024];
    struct stat status;
    // Standard input may have been read in part already, and nothing before this place may be
    // printed. Pipes have no place and are read in full.
    const off_t first = lseek(fd, 0, SEEK_CUR);
    unsigned found = 0;

    if (first == -1 || fstat(fd, &status) != 0 || !S_ISREG(status.st_mode))
        return;
    off_t at = status.st_size;
    // One line break more than wanted is needed, as the last one may only end the last line.
    while (at > first && found <= wanted) {
        const std::size_t size = at - first < off_t(sizeof(piece)) ? at - first : sizeof(piece);
        at -= size;
        // pread leaves the file's position alone, so after a failure the reading still begins at
        // `first`.
        if (pread(fd, piece, size, at) != ssize_t(size))
            return;
        for (std::size_t i = 0; i < size; i++)
            found += piece[i] == '\n';
    }
    if (at > first)
        lseek(fd, at, SEEK_SET);
}

static bool print_last(int fd)
{
    skip_others(fd);
    std::size_t room = 64 * 1024, size = 0;
    auto *text = static_cast<char *>(malloc(room));
    ssize_t count = -1;

    while (text && (count = read(fd, text + size, room - size)) > 0) {
        size += count;
        if (size != room)
            continue;
        // When the buffer is full, only the lines that may still be wanted are kept. If they fill
        // more than half, the buffer is doubled, so each round leaves at least half of it free.
        char *const last = last_lines(text, size), *const old = text;
        size -= last - text;
        if (size > room / 2)
            text = static_cast<char *>(malloc(room *= 2));
        // Old and new place may overlap, as it is often the same buffer. Without memory the loop
        // ends with `count` above 0, which counts as a failure below.
        if (text)
            memmove(text, last, size);
        if (text != old)
            free(old);
    }
    if (count == 0) {
        const char *const last = last_lines(text, size);
        print_all(last, text + size - last);
    }
    free(text);
    return count == 0;
}

static bool print_from(int fd)
{
    lines in(fd);
    unsigned number = 0;

    for (line next; in.next(&next);)
        if (++number >= wanted)
            print_all(next.text, next.length);
    return !in.failed();
}

static void follow(int fd)
{
    static constexpr timespec PAUSE = {.tv_sec = 1};
    static char more[4096];

    // At the end of a file read gives 0, and may give more later. Only an error ends this loop.
    for (ssize_t count; (count = read(fd, more, sizeof(more))) >= 0;)
        if (count == 0)
            nanosleep(&PAUSE, nullptr);
        else
            print_all(more, count);
}

int main(int, char **words)
{
    const options given(words, "n:f", "tail [-f] [-n [+]COUNT] [FILE]...");
    const char *const value = given.value();
    const bool from_start = value && value[0] == '+';

    // The program's own name is counted too, so -f takes one file at most: follow would never get
    // to a second.
    given.need(!given['f'] || count_words(words) <= 2);
    wanted = wanted_lines(value + from_start);
    return print_parts(words, [&](int fd) {
        const bool all = from_start ? print_from(fd) : print_last(fd);
        if (given['f'] && all)
            follow(fd);
        return all;
    });
}
