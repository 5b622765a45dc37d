/*
 * Two directories with hundreds of names, of which only one at a time may have its names in memory:
 * whatever comes, goes, moves and is replaced, each name is there exactly when it should be.
 */
#include "measure.h"
#include "on_disk.h"
#include "random.h"
#include "settings.h"
#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>

static constexpr unsigned NAMES = 500, STEPS = 2500;
/* For the places of 875 names, 32 bytes each; or 250, and then there are marks instead. */
static constexpr int MEMORY = 28000, LITTLE_MEMORY = 8000;

static bool exists[2][NAMES];

namespace
{

struct path {
    char text[80];

    path(unsigned where, unsigned number)
    {
        const int length = snprintf(text, sizeof(text), "%c/%u", 'a' + where, number);
        unsigned more = number * 7 % 50; /* of all lengths, so that entries have to move */
        for (char *end = text + length; more > 0; more--)
            *end++ = 'x', *end = '\0';
    }
    operator const char *() const { return text; }
};

} // namespace

static bool create(const char *name)
{
    const int fd = open(name, O_CREAT | O_EXCL | O_RDWR, 0644);
    return fd >= 0 && close(fd) == 0;
}

static int count_names(const char *directory)
{
    DIR *dir = opendir(directory);
    int count = 0;
    while (readdir(dir))
        count++;
    closedir(dir);
    return count - 2;
}

static void change(unsigned where, unsigned number)
{
    bool &here = exists[where][number];
    const path name(where, number);
    const unsigned what = random_below(8);
    if (what == 0) {
        const unsigned other = random_below(2), to = random_below(NAMES);
        const bool done = rename(name, path(other, to)) == 0;
        CHECK(done == here);
        if (done) {
            here = false;
            exists[other][to] = true;
        }
    } else if (what < 5 && !here) {
        here = create(name);
        CHECK(here);
    } else if (what < 5) {
        CHECK(!create(name) && errno == EEXIST);
    } else {
        CHECK((unlink(name) == 0) == here);
        here = false;
    }
}

static int digits; /* in names of the directory that grows */

static void make_long_name(char (&name)[220], unsigned number)
{
    snprintf(name, sizeof(name), "c/%0*u", digits, number);
}

static unsigned cost_of_look_up()
{
    constexpr unsigned ROUNDS = 100;
    static unsigned number = 1000000; /* of names that are not there */
    char name[220];
    unsigned start = 0;
    for (unsigned i = 0; i < 2 * ROUNDS; i++) {
        if (i == ROUNDS)
            start = instructions();
        make_long_name(name, number++);
        CHECK(access(name, F_OK) == -1);
    }
    return (instructions() - start) / ROUNDS;
}

/*
 * However long a directory is, names are found soon while they or their marks fit into memory: here
 * just so.
 */
static int grow()
{
    constexpr unsigned MANY = 1000;
    char name[220];
    CHECK(change_setting("vfs.generic.dirhash.maxmem", digits > 100 ? (MANY + 100) * 32 : 3000) ==
          0);
    CHECK(mkdir("c", 0755) == 0 && create("c/first"));
    const unsigned at_first = cost_of_look_up();
    for (unsigned i = 0; i < MANY; i++) {
        make_long_name(name, i);
        CHECK(link("c/first", name) == 0);
    }
    const unsigned at_last = cost_of_look_up();
    if (at_last >= 2 * at_first)
        print("a look-up costs ", at_first, ", then ", at_last);
    CHECK(at_last < 2 * at_first);
    for (unsigned i = 0; i < MANY; i++) {
        make_long_name(name, i);
        CHECK(unlink(name) == 0);
    }
    CHECK(unlink("c/first") == 0 && rmdir("c") == 0);
    return 0;
}

/* 1024 names of the same length and with the same hash. */
static void make_like_name(char (&name)[80], unsigned number)
{
    char *end = name + snprintf(name, sizeof(name), "d/");
    for (unsigned bit = 0; bit < 10; bit++)
        end += snprintf(end, 3, "%s", number >> bit & 1 ? "ab" : "bA");
}

/* Whoever chooses names that the index cannot tell apart makes the directory little slower. */
static int collide()
{
    constexpr unsigned MANY = 700, ROUNDS = 20;
    constexpr unsigned MOST = 1500000; /* instructions; to look at each name's chunk takes more */
    char name[80];
    CHECK(mkdir("d", 0755) == 0 && create("d/first"));
    for (unsigned i = 0; i < MANY; i++) {
        make_like_name(name, i);
        CHECK(link("d/first", name) == 0);
    }
    const unsigned start = instructions();
    for (unsigned i = MANY; i < MANY + ROUNDS; i++) {
        make_like_name(name, i);
        CHECK(access(name, F_OK) == -1);
    }
    const unsigned cost = (instructions() - start) / ROUNDS;
    if (cost >= MOST)
        print("a look-up among names with the same hash costs ", cost);
    CHECK(cost < MOST);
    for (unsigned i = 0; i < MANY; i++) {
        make_like_name(name, i);
        CHECK(unlink(name) == 0);
    }
    CHECK(unlink("d/first") == 0 && rmdir("d") == 0);
    return 0;
}

/* Whoever renames what he finds while he lists a directory finds all of it. */
static int rename_listed()
{
    constexpr int MANY = 300;
    char name[80], to[80];
    CHECK(mkdir("e", 0755) == 0 && create("e/first"));
    for (int i = 0; i < MANY; i++) {
        snprintf(name, sizeof(name), "e/%0*d", i % 50 + 4, i);
        CHECK(link("e/first", name) == 0);
    }
    DIR *dir = opendir("e");
    errno = 0;
    while (const dirent *entry = readdir(dir)) {
        const bool is_new = strchr(entry->d_name, '.');
        snprintf(name, sizeof(name), "e/%s", entry->d_name);
        snprintf(to, sizeof(to), "%s.old", name);
        CHECK(is_new || rename(name, to) == 0);
    }
    CHECK(errno == 0 && closedir(dir) == 0);
    for (int i = 0; i < MANY; i++) {
        snprintf(name, sizeof(name), "e/%0*d.old", i % 50 + 4, i);
        CHECK(unlink(name) == 0);
    }
    CHECK(unlink("e/first.old") == 0 && rmdir("e") == 0);
    return 0;
}

static int use()
{
    CHECK(mkdir("a", 0755) == 0 && mkdir("b", 0755) == 0);
    for (unsigned where = 0; where < 2; where++)
        for (unsigned i = 0; i < NAMES; i++)
            exists[where][i] = random_below(3) != 0 && create(path(where, i));
    for (unsigned step = 0; step < STEPS; step++)
        change(step / 200 % 2, random_below(NAMES));
    for (unsigned where = 0; where < 2; where++) {
        int count = 0;
        for (unsigned i = 0; i < NAMES; i++) {
            count += exists[where][i];
            CHECK((access(path(where, i), F_OK) == 0) == exists[where][i]);
        }
        CHECK(count_names(where ? "b" : "a") == count);
        for (unsigned i = 0; i < NAMES; i++)
            CHECK((unlink(path(where, i)) == 0) == exists[where][i]);
    }
    CHECK(rmdir("a") == 0 && rmdir("b") == 0);
    return 0;
}

int main()
{
    const int most = setting("vfs.generic.dirhash.maxmem");
    CHECK(change_setting("vfs.generic.dirhash.maxmem", MEMORY) == 0);
    int status = run_on_disk(use);
    CHECK(change_setting("vfs.generic.dirhash.maxmem", LITTLE_MEMORY) == 0);
    status |= run_on_disk(use, 0, "/mnt", false);
    for (const int length : {200, 10}) {
        digits = length;
        status |= run_on_disk(grow, MNT_ASYNC, "/mnt", false);
    }
    status |= run_on_disk(collide, MNT_ASYNC, "/mnt", false);
    status |= run_on_disk(rename_listed, MNT_ASYNC, "/mnt", false);
    CHECK(change_setting("vfs.generic.dirhash.maxmem", most) == 0);
    return status || failed_checks;
}
