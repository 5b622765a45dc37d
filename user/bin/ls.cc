/* ls [-al] [PATH]... */
#include "options.h"
#include <dirent.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

static bool hidden_too, details;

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

static bool print(const char *path, const char *name)
{
    struct stat status;

    if (!details) {
        printf("%s\n", name);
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
        printf("%4u, %4u", unsigned(status.st_rdev >> 8 & 0xfff), unsigned(status.st_rdev & 0xff));
    else
        printf("%10lld", static_cast<long long>(status.st_size));
    printf(" %s", name);
    if (type == S_IFLNK) {
        char target[1024];
        const ssize_t length = readlink(path, target, sizeof(target));
        printf(" -> %.*s", length > 0 ? int(length) : 0, target);
    }
    printf("\n");
    return true;
}

static bool list(const char *path)
{
    char **names = nullptr;
    unsigned count = 0, room = 0;
    DIR *dir = opendir(path);

    if (!dir) {
        warn("%s", path);
        return false;
    }
    while (const dirent *entry = readdir(dir)) {
        if (entry->d_name[0] == '.' && !hidden_too)
            continue;
        if (count == room) {
            room = room ? 2 * room : 64;
            auto **larger = static_cast<char **>(malloc(room * sizeof(char *)));
            if (!larger)
                err(1, "%s", path);
            memcpy(larger, names, count * sizeof(char *));
            free(names);
            names = larger;
        }
        names[count++] = strdup(entry->d_name);
    }
    closedir(dir);
    qsort(names, count, sizeof(char *), [](const void *a, const void *b) {
        return strcmp(*static_cast<char *const *>(a), *static_cast<char *const *>(b));
    });

    bool all = true;
    for (unsigned i = 0; i < count; i++) {
        char whole[2048];
        snprintf(whole, sizeof(whole), "%s/%s", path, names[i]);
        all = print(whole, names[i]) && all;
        free(names[i]);
    }
    free(names);
    return all;
}

int main(int, char **paths)
{
    bool all = true;
    const char *before = "";

    const options given(paths, "al", "ls [-al] [PATH]...");
    hidden_too = given[0];
    details = given[1];
    const int count = count_words(paths);
    if (!paths[1])
        return !list(".");
    while (*++paths) {
        struct stat status;
        if (lstat(*paths, &status) != 0) {
            warn("%s", *paths);
            all = false;
        } else if (S_ISDIR(status.st_mode)) {
            if (count > 2)
                printf("%s%s:\n", before, *paths);
            all = list(*paths) && all;
        } else {
            all = print(*paths, *paths) && all;
        }
        before = "\n";
    }
    return !all;
}
