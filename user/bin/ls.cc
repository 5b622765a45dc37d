/*
 * ls [-1ARadhlrt] [PATH]...: names; with -a also hidden ones, with -A but for . and .., with -l
 * details, with -h round sizes, with -t the latest first, with -r backwards, with -R also what is
 * in folders, with -d folders themselves. There is always one a line.
 */
#include "calendar.h"
#include "dev/switch/number.h"
#include "folder.h"
#include "options.h"
#include "shown_name.h"
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

// Collects the given paths with their status, sorts them, and prints first what is no folder. Then
// list() does the same for the names in each folder, and with -R calls itself for the folders
// among them. The switches are shared by all functions, so main() sets them before anything else.
// An entry does not own its name, which belongs to the program's words or to a `folder` that has
// to outlive it. What cannot be read is reported and makes the status 2, while the rest is still
// shown.
struct entry {
    const char *name;
    struct stat status; /* if anything depends on it */
};

static bool all_names, hidden_too, details, round_sizes, by_time, backwards, recursive;
static bool on_terminal, headings;
// Empty until something has been printed, then a line break, so that a blank line parts a heading
// from what is above it.
static const char *before = ""; /* a heading */

static void print_mode(mode_t mode)
{
    static constexpr char types[] = "?pc?d?b?-?l?s???";
    char text[] = "?rwxrwxrwx";

    // The bits of the type, shifted down, are the place in `types`: 040000, a folder, gives 4 and
    // thus 'd'.
    text[0] = types[(mode & S_IFMT) >> 12];
    // From 0400, the owner's right to read, down to 1: 0644 leaves "rw-r--r--".
    for (int bit = 0; bit < 9; bit++)
        if (!(mode & 0400 >> bit))
            text[1 + bit] = '-';
    // These three take the place of an x, so they come after the loop; a capital tells that the x
    // itself is missing.
    if (mode & S_ISUID)
        text[3] = mode & 0100 ? 's' : 'S';
    if (mode & S_ISGID)
        text[6] = mode & 010 ? 's' : 'S';
    if (mode & S_ISVTX)
        text[9] = mode & 1 ? 't' : 'T';
    printf("%s", text);
}

/* "Dec 24 20:58"; of what is half a year old, or of the future, the year: "Dec 24  2025". */
static void print_time(long long when)
{
    static constexpr char months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    constexpr int HALF_YEAR = 365 * 24 * 60 * 60 / 2;
    const calendar time(when);
    timespec now = {};

    clock_gettime(CLOCK_REALTIME, &now);
    printf(" %s %2u ", months[time.month - 1], time.day);
    // Both forms are five characters wide, which keeps the names in line.
    if (when > now.tv_sec - HALF_YEAR && when <= now.tv_sec)
        printf("%02u:%02u", time.hour, time.minute);
    else
        printf("%5u", time.year);
}

/* With -h as 1.5K or 12M, never too little. */
static const char *size_text(long long bytes)
{
    // All calls share it, so a text lasts only until the next one.
    static char text[24];
    long long tenths = 10 * bytes;
    const char *unit = "BKMGTPE";

    if (!round_sizes || bytes < 1024) {
        snprintf(text, sizeof(text), "%lld", bytes);
        return text;
    }
    // Each step rounds up: 1537 bytes are 15370 tenths, then 16, shown as 1.6K. A unit is kept up
    // to 1023 of it.
    for (; tenths > 10230; unit++)
        tenths = (tenths + 1023) / 1024;
    if (tenths < 100)
        snprintf(text, sizeof(text), "%lld.%lld%c", tenths / 10, tenths % 10, *unit);
    else
        snprintf(text, sizeof(text), "%lld%c", (tenths + 9) / 10, *unit);
    return text;
}

static void print(const char *path, const entry &shown)
{
    const struct stat &status = shown.status;
    const shown_name name(shown.name, on_terminal);

    if (!details) {
        printf("%s\n", name.text());
        return;
    }
    print_mode(status.st_mode);
    printf(" %3u %5u %5u ", unsigned(status.st_nlink), unsigned(status.st_uid),
           unsigned(status.st_gid));
    const mode_t type = status.st_mode & S_IFMT;
    // The two numbers take 4 + 2 + 4 places, as many as the size of other files.
    if (type == S_IFCHR || type == S_IFBLK)
        printf("%4u, %4u", major(status.st_rdev), minor(status.st_rdev));
    else
        printf("%10s", size_text(status.st_size));
    print_time(status.st_mtim.tv_sec);
    printf(" %s", name.text());
    if (type == S_IFLNK) {
        char target[1025];
        const ssize_t length = readlink(path, target, sizeof(target) - 1);
        // readlink() puts no '\0' behind the text, and gives -1 on failure, which leaves an empty
        // target.
        target[length > 0 ? length : 0] = '\0';
        printf(" -> %s", shown_name(target, on_terminal).text());
    }
    printf("\n");
}

static long long time_of(const entry &e)
{
    return e.status.st_mtim.tv_sec * 1'000'000'000 + e.status.st_mtim.tv_nsec;
}

/* They come sorted by their names. */
static void sort(entry *entries, unsigned count)
{
    if (!by_time && !backwards)
        return;
    qsort(entries, count, sizeof(entry), [](const void *one, const void *other) {
        const auto &a = *static_cast<const entry *>(one), &b = *static_cast<const entry *>(other);
        // Names decide between equal times, as qsort() need not keep the order of equals.
        int order = strcmp(a.name, b.name);
        if (by_time && time_of(a) != time_of(b))
            order = time_of(a) < time_of(b) ? 1 : -1;
        return backwards ? -order : order;
    });
}

static entry *new_entries(unsigned count)
{
    // One more than asked for, as malloc(0) may give null without having failed.
    auto *entries = static_cast<entry *>(malloc((count + 1) * sizeof(entry)));
    if (!entries)
        err(2, "%u names", count);
    return entries;
}

static bool is_shown(const char *name)
{
    return name[0] != '.' || all_names || (hidden_too && !is_dots(name));
}

static bool list(const char *path)
{
    folder names(path);
    bool all = names.error() == 0;
    long long blocks = 0;
    unsigned count = 0;

    if (!all) {
        errno = names.error();
        warn("%s", path);
    }
    entry *const entries = new_entries(names.end() - names.begin());
    for (const char *name : names.sorted()) {
        // A name that is left out is not counted, so the next one overwrites it. The status is all
        // zero unless lstat() fills it in.
        entry &next = entries[count] = {name};
        if (!is_shown(name))
            continue;
        if ((details || by_time || recursive) &&
            lstat(path_inside(path, name).text, &next.status) != 0) {
            warn("%s/%s", path, name);
            all = false;
            continue;
        }
        blocks += next.status.st_blocks;
        count++;
    }
    sort(entries, count);

    if (headings)
        printf("%s%s:\n", before, shown_name(path, on_terminal).text());
    before = "\n";
    // `st_blocks` counts 512 bytes each: 8 of them are shown as 4, or with -h as 4.0K.
    if (details && names.error() == 0)
        printf("total %s\n", size_text(round_sizes ? 512 * blocks : blocks / 2));
    for (unsigned i = 0; i < count; i++)
        print(path_inside(path, entries[i].name).text, entries[i]);
    // The status is from lstat(), so a link to a folder is not followed. With -a, . and .. are
    // among the entries, and would never end.
    for (unsigned i = 0; recursive && i < count; i++)
        if (S_ISDIR(entries[i].status.st_mode) && !is_dots(entries[i].name))
            all = list(path_inside(path, entries[i].name).text) && all;
    free(entries);
    return all;
}

int main(int, char **paths)
{
    static char here[] = ".";
    char *alone[] = {paths[0], here, nullptr};

    const options given(paths, "1ARadhlrt", "ls [-1ARadhlrt] [PATH]...", 2);
    all_names = given['a'];
    hidden_too = given['A'];
    details = given['l'];
    round_sizes = given['h'];
    by_time = given['t'];
    backwards = given['r'];
    recursive = given['R'];
    on_terminal = isatty(1);
    if (!paths[1])
        paths = alone;

    const unsigned count = count_words(paths) - 1;
    entry *const entries = new_entries(count);
    unsigned found = 0;
    bool all = true;
    // sort() relies on this order, and leaves it alone without -t and -r.
    sort_names(paths + 1, count);
    while (const char *path = *++paths) {
        entry &next = entries[found] = {path};
        if (lstat(path, &next.status) != 0) {
            warn("%s", path);
            all = false;
            continue;
        }
        // A link that was named stands for what it leads to, so a folder behind it is listed.
        if (S_ISLNK(next.status.st_mode) && !details && !given['d'])
            stat(path, &next.status);
        found++;
    }
    sort(entries, found);

    /* What is no folder comes first. */
    auto is_listed = [&](const entry &e) { return S_ISDIR(e.status.st_mode) && !given['d']; };
    // Paths that failed count as well: if one of two folders is missing, the other still has its
    // heading.
    headings = count > 1 || recursive;
    for (unsigned i = 0; i < found; i++)
        if (!is_listed(entries[i])) {
            print(entries[i].name, entries[i]);
            before = "\n";
        }
    for (unsigned i = 0; i < found; i++)
        if (is_listed(entries[i]))
            all = list(entries[i].name) && all;
    return all ? 0 : 2;
}
