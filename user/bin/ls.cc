/* ls [-al] [PATH]... */
#include "calendar.h"
#include "dev/switch/number.h"
#include "folder.h"
#include "options.h"
#include "shown_name.h"
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

static bool hidden_too, details, on_terminal;

static void print_mode(mode_t mode)
{
    static constexpr char types[] = "?pc?d?b?-?l?s???";
    char text[] = "?rwxrwxrwx";

    text[0] = types[(mode & S_IFMT) >> 12];
    for (int bit = 0; bit < 9; bit++)
        if (!(mode & 0400 >> bit))
            text[1 + bit] = '-';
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
    if (when > now.tv_sec - HALF_YEAR && when <= now.tv_sec)
        printf("%02u:%02u", time.hour, time.minute);
    else
        printf("%5u", time.year);
}

static bool print(const char *path, const char *name)
{
    struct stat status;

    if (!details) {
        printf("%s\n", shown_name(name, on_terminal).text());
        return true;
    }
    if (lstat(path, &status) != 0) {
        warn("%s", path);
        return false;
    }
    print_mode(status.st_mode);
    printf(" %3u %5u %5u ", unsigned(status.st_nlink), unsigned(status.st_uid),
           unsigned(status.st_gid));
    const mode_t type = status.st_mode & S_IFMT;
    if (type == S_IFCHR || type == S_IFBLK)
        printf("%4u, %4u", major(status.st_rdev), minor(status.st_rdev));
    else
        printf("%10lld", static_cast<long long>(status.st_size));
    print_time(status.st_mtim.tv_sec);
    printf(" %s", shown_name(name, on_terminal).text());
    if (type == S_IFLNK) {
        char target[1025];
        const ssize_t length = readlink(path, target, sizeof(target) - 1);
        target[length > 0 ? length : 0] = '\0';
        printf(" -> %s", shown_name(target, on_terminal).text());
    }
    printf("\n");
    return true;
}

static bool list(const char *path)
{
    folder names(path);
    bool all = names.error() == 0;

    auto for_each_shown = [&](auto deed) {
        for (const char *name : names) {
            char whole[2048];
            snprintf(whole, sizeof(whole), "%s/%s", path, name);
            if (name[0] != '.' || hidden_too)
                deed(whole, name);
        }
    };
    names.sorted();
    if (details && all) {
        long long blocks = 0;
        for_each_shown([&](const char *whole, const char *) {
            struct stat status;
            if (lstat(whole, &status) == 0)
                blocks += status.st_blocks;
        });
        printf("total %lld\n", blocks / 2); /* KiB */
    }
    for_each_shown([&](const char *whole, const char *name) { all = print(whole, name) && all; });
    if (names.error() != 0) {
        errno = names.error();
        warn("%s", path);
    }
    return all;
}

int main(int, char **paths)
{
    const options given(paths, "al", "ls [-al] [PATH]...");
    hidden_too = given[0];
    details = given[1];
    on_terminal = isatty(1);
    const int count = count_words(paths) - 1;
    if (count == 0)
        return list(".") ? 0 : 2;

    /* What is no folder comes first. */
    char **const folders = ++paths;
    int folder_count = 0;
    const char *before = "";
    bool all = true;
    sort_names(paths, count);
    for (; *paths; paths++) {
        struct stat status;
        if (lstat(*paths, &status) != 0) {
            warn("%s", *paths);
            all = false;
            continue;
        }
        if (S_ISLNK(status.st_mode) && !details)
            stat(*paths, &status);
        if (S_ISDIR(status.st_mode)) {
            folders[folder_count++] = *paths;
        } else {
            all = print(*paths, *paths) && all;
            before = "\n";
        }
    }
    for (int i = 0; i < folder_count; i++) {
        if (count > 1)
            printf("%s%s:\n", before, shown_name(folders[i], on_terminal).text());
        all = list(folders[i]) && all;
        before = "\n";
    }
    return all ? 0 : 2;
}
