/*
 * Files by their names: random changes of a small tree, through every kind of path, and what each
 * call answers.
 */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// Makes file calls by path and turns their answers into text that can be compared between systems.
// Fixed cases print the names of errors, with some that may differ folded into one; random changes
// of a tree go into a running hash, so one different answer shows in the sums printed after it.
// The random numbers start from a fixed seed, which makes a run repeat the same calls. It happens
// inside files.test: the fixed tests tidy up after themselves, the random ones leave a tree that
// main must then be able to remove.
static const char *error_name(int error)
{
    switch (error) {
    case 0:
        return "ok";
    case EPERM:
    case EISDIR: /* which of the two a directory gives differs */
        return "EPERM";
    case ENOENT:
    case ESTALE: /* a removed folder of a server */
        return "ENOENT";
    case EEXIST:
        return "EEXIST";
    case ENOTDIR:
        return "ENOTDIR";
    case EINVAL:
        return "EINVAL";
    case ENOTEMPTY:
        return "ENOTEMPTY";
    case ELOOP:
        return "ELOOP";
    case ENAMETOOLONG:
        return "ENAMETOOLONG";
    case EBUSY:
        return "EBUSY";
    case EACCES:
        return "EACCES";
    case EBADF:
        return "EBADF";
    default:
        return "another error";
    }
}

// For calls that return less than 0 on failure. It must come before anything else can change
// errno. The string is a constant, so two outcomes can be kept side by side.
static const char *outcome(long result)
{
    return error_name(result < 0 ? errno : 0);
}

static unsigned random_state = 1;

static unsigned random_number(unsigned below)
{
    random_state = random_state * 1103515245 + 12345;
    // The low bits of such a generator repeat soon, so the ones from bit 16 up are used. below
    // must not be 0.
    return (random_state >> 16) % below;
}

static unsigned sum;

static void note(unsigned value)
{
    // Unsigned arithmetic wraps. As the multiplier is odd, two different sums stay different when
    // the same values follow.
    sum = (sum ^ value) * 16777619;
}

static void note(const char *text)
{
    while (*text)
        note(static_cast<unsigned char>(*text++));
}

/* One to four components of a few names, sometimes with what a path may have besides. */
static const char *random_path(char (&path)[64])
{
    static const char *const names[] = {"a", "b", "c", "dir", "link", ".", ".."};
    unsigned length = 0;
    const unsigned components = 1 + random_number(4);
    for (unsigned i = 0; i < components; i++) {
        // The first component is one of the five real names; "." and ".." may come after it. Four
        // names of four letters with three double slashes are 22 characters, well within the 64.
        const char *name = names[random_number(i == 0 ? 5 : 7)];
        if (i > 0)
            path[length++] = '/';
        if (i > 0 && random_number(8) == 0)
            path[length++] = '/';
        strcpy(path + length, name);
        length += strlen(name);
    }
    /* Not above where we are: there the two machines differ. */
    int depth = 0;
    for (unsigned i = 0; i < length; i++)
        if (i == 0 || path[i - 1] == '/') {
            if (path[i] == '.' && path[i + 1] == '.')
                depth--;
            else if (path[i] != '.' && path[i] != '/')
                depth++;
            // Cuts the path where it would leave the start: "a/../b" has depth 1 at "a" and 0 at
            // "..", so "a/" is left, and "a" after the next loop. The count goes by the text, so a
            // link counts like a directory.
            if (depth < 1)
                path[i] = '\0', length = i;
        }
    /* Which error a change of "x/", "x/." or "x/.." ends in, differs as well. */
    while (length > 0 && (path[length - 1] == '.' || path[length - 1] == '/'))
        path[--length] = '\0';
    if (length == 0)
        strcpy(path, "a");
    return path;
}

static void read_all(const char *path)
{
    char buffer[100];
    const int fd = open(path, O_RDONLY);
    note(outcome(fd));
    if (fd < 0)
        return;
    struct stat st;
    CHECK(stat(path, &st) == 0);
    // A directory can be opened too, but adds no more than the outcome of open.
    if (S_ISREG(st.st_mode)) {
        ssize_t count;
        while ((count = read(fd, buffer, sizeof(buffer))) > 0)
            for (ssize_t i = 0; i < count; i++)
                note(buffer[i]);
        note(st.st_size);
        note(st.st_nlink);
    }
    CHECK(close(fd) == 0);
}

static void write_some(const char *path)
{
    char data[50];
    const unsigned flags[] = {0, O_CREAT, O_CREAT | O_EXCL, O_TRUNC, O_APPEND, O_CREAT | O_TRUNC};
    const int fd = open(path, O_RDWR | flags[random_number(6)], 0644);
    note(outcome(fd));
    // Drawn before a failure returns, so that the random sequence moves on by the same amount
    // either way.
    const unsigned length = random_number(sizeof(data)), offset = random_number(200);
    memset(data, 'a' + random_number(26), sizeof(data));
    if (fd < 0)
        return;
    // The offset may lie behind the end, which leaves a gap of zeroes before the data. With
    // O_APPEND the write goes to the end all the same, and the last position shows it: 100 bytes,
    // offset 10 and length 20 give 120 instead of 30.
    note(lseek(fd, offset, SEEK_SET));
    note(write(fd, data, length));
    note(lseek(fd, 0, SEEK_CUR));
    CHECK(close(fd) == 0);
}

static void change_tree_at_random(int steps)
{
    char path[64], other[64], text[64];
    for (int i = 0; i < steps; i++) {
        random_path(path);
        random_path(other);
        // Renaming and writing have two of the twelve numbers each, the other calls one; 10 and 11
        // end in the default.
        switch (random_number(12)) {
        case 0:
            note(outcome(mkdir(path, 0755)));
            break;
        case 1:
            note(outcome(rmdir(path)));
            break;
        case 2:
            note(outcome(unlink(path)));
            break;
        case 3:
        case 4:
            note(rename(path, other) == 0); /* of two wrong paths, either may give the error */
            break;
        case 5:
            note(outcome(linkat(AT_FDCWD, path, AT_FDCWD, other, 0)));
            break;
        case 6:
            note(outcome(symlink(other, path)));
            break;
        case 7: {
            const ssize_t length = readlink(path, text, sizeof(text));
            note(outcome(length));
            // readlink puts no zero behind the text, so the length decides. After a failure it is
            // -1 and the loop does not run.
            for (ssize_t at = 0; at < length; at++)
                note(text[at]);
            break;
        }
        case 8:
            note(outcome(truncate(path, random_number(300))));
            break;
        case 9:
            read_all(path);
            break;
        default:
            write_some(path);
        }
        // Prints after step 500, 1000 and so on up to 4000, so the first line that differs tells
        // in which 500 steps it happened.
        if (i % 500 == 499)
            print("after ", i + 1, " steps: ", sum);
    }
}

static void try_paths()
{
    static char long_name[300], long_path[1100];
    static constexpr struct {
        const char *path;
    } cases[] = {{""},       {"."},       {"file"},    {"file/"}, {"file/x"},  {"file/."},
                 {"none"},   {"none/x"},  {"sub"},     {"sub/"},  {"sub//.."}, {"to-file"},
                 {"to-sub"}, {"to-sub/"}, {"to-none"}, {"loop"},  {"loop/x"},  {"to-sub/../file"}};
    CHECK(close(open("file", O_CREAT | O_WRONLY, 0644)) == 0);
    CHECK(mkdir("sub", 0755) == 0);
    CHECK(symlink("file", "to-file") == 0 && symlink("sub", "to-sub") == 0);
    // "to-none" leads nowhere and "loop" to itself, so stat fails on both while lstat finds the
    // links.
    CHECK(symlink("none", "to-none") == 0 && symlink("loop", "loop") == 0);
    for (const auto &[path] : cases) {
        struct stat st;
        const char *there = outcome(stat(path, &st));
        const char *itself = outcome(lstat(path, &st));
        print("\"", path, "\": ", there, ", itself ", itself);
    }
    for (int length : {255, 256}) {
        memset(long_name, 'n', length);
        long_name[length] = '\0';
        print("a name of ", length, ": ", outcome(mkdir(long_name, 0755)));
        // A directory that was made has to go, or files.test would not be empty at the end. If
        // none was made, this fails without effect.
        rmdir(long_name);
    }
    // Each copy brings a terminator that the next one overwrites: 511 times "./" make 1022
    // characters and one zero.
    for (int length = 0; length < 1022; length += 2)
        memcpy(long_path + length, "./", 3);
    print("a long path: ", outcome(access(long_path, F_OK)));

    for (const char *name : {"file", "to-file", "to-sub", "to-none", "loop"})
        CHECK(unlink(name) == 0);
    CHECK(rmdir("sub") == 0);
}

/* An open file lives on without its name, and so does the directory that one is in. */
static void lose_names()
{
    char text[4] = "";
    const int fd = open("open", O_CREAT | O_RDWR, 0600);
    CHECK(write(fd, "abc", 3) == 3);
    CHECK(unlink("open") == 0);
    struct stat st;
    CHECK(stat("open", &st) == -1 && errno == ENOENT);
    CHECK(lseek(fd, 1, SEEK_SET) == 1);
    // Three bytes are asked for, but from offset 1 just "bc" is left. The array began as zeroes,
    // so the text is terminated.
    CHECK(read(fd, text, 3) == 2);
    print("still there: ", text);
    CHECK(close(fd) == 0);

    CHECK(mkdir("gone", 0755) == 0);
    // A child goes in, so that the parent does not end up in a directory that is gone.
    const pid_t pid = started(fork());
    if (pid == 0) {
        CHECK(chdir("gone") == 0);
        CHECK(rmdir("../gone") == 0);
        print("in a removed directory: ", outcome(open("x", O_CREAT | O_WRONLY, 0644)));
        _exit(failed_checks);
    }
    expect_success(pid);
}

/* The names of one file fill a large directory. Each goes alone, and in any order. */
static void lose_one_name_of_many()
{
    constexpr int NAMES = 60;
    char name[64] = "";
    // The names have 63 characters and differ in two digits in the middle. They share one buffer,
    // so stat(name) below asks about the one made last.
    auto name_of = [&name](int i) {
        memset(name, 'n', sizeof(name) - 1);
        name[30] = char('0' + i / 10);
        name[31] = char('0' + i % 10);
        return name;
    };
    struct stat st;
    CHECK(mkdir("many", 0755) == 0 && chdir("many") == 0);
    CHECK(close(open("file", O_CREAT | O_WRONLY, 0644)) == 0);
    for (int i = 0; i < NAMES; i++)
        CHECK(link("file", name_of(i)) == 0 && stat(name, &st) == 0);
    // 37 and 60 have no common factor, so i * 37 % 60 meets each number once: 0, 37, 14, 51 and so
    // on.
    for (int i = 0; i < NAMES; i++)
        CHECK(unlink(name_of(i * 37 % NAMES)) == 0 && stat(name, &st) == -1);
    CHECK(stat("file", &st) == 0);
    // The 60 links have been counted up and down again, so 1 is expected.
    print("names left: ", int(st.st_nlink));
    CHECK(unlink("file") == 0 && chdir("..") == 0 && rmdir("many") == 0);
}

/* Several processes in one tree: no count may be wrong in the end. */
static void change_tree_together()
{
    for (int process = 0; process < 4; process++)
        if (started(fork()) == 0) {
            // Seeds 100 to 103: with the inherited state, the four would make the same calls.
            random_state = process + 100;
            char path[64], other[64];
            for (int i = 0; i < 400; i++) {
                random_path(path);
                random_path(other);
                // The answers depend on who comes first, so none is checked. The sum that
                // write_some changes is the child's own copy.
                if (i % 4 == 0)
                    write_some(path);
                else if (i % 4 == 1)
                    rename(path, other);
                else if (i % 4 == 2)
                    mkdir(path, 0755);
                else
                    unlink(path) == 0 || rmdir(path);
            }
            _exit(0);
        }
    int status, ended = 0;
    // Ends when no child is left. Those that exited with 0 are counted, so 4 is expected.
    while (wait(&status) > 0)
        ended += status == 0;
    print(ended, " processes have changed the tree");
}

/* Everything, whatever is left; a directory may hold others. */
static void remove_tree(const char *path, int depth)
{
    static const char *const names[] = {"a", "b", "c", "dir", "link"};
    // Files and links go by unlink, without being followed, and empty directories by rmdir. What
    // passes this line is taken for a directory with something in it. At depth 50 a path has at
    // most 4 + 50 * 5 = 254 characters, so one more name fits into below.
    if (unlink(path) == 0 || rmdir(path) == 0 || depth > 50)
        return;
    char below[300];
    for (const char *name : names) {
        strcpy(below, path);
        strcpy(below + strlen(below), "/");
        strcpy(below + strlen(below), name);
        struct stat st;
        // lstat also finds a link that leads nowhere, which stat would miss.
        if (lstat(below, &st) == 0)
            remove_tree(below, depth + 1);
    }
    rmdir(path);
}

/* Also a time that is hardly over stays as it was given. */
static void copy_young_times()
{
    timespec times[2];
    struct stat status;
    clock_gettime(CLOCK_REALTIME, &times[0]);
    // The second is the present one, but the fractions are set by hand: 123456 microseconds for
    // the access and 7 for the change, so that rounding or mixing them up would show.
    times[0].tv_nsec = 123456000;
    times[1] = {times[0].tv_sec, 7000};
    const int fd = open("copy", O_RDWR | O_CREAT, 0600);
    CHECK(futimens(fd, times) == 0 && fstat(fd, &status) == 0);
    CHECK(status.st_atim.tv_nsec == 123456000 && status.st_mtim.tv_nsec == 7000);
    close(fd);
    unlink("copy");
}

int main()
{
    CHECK(mkdir("files.test", 0755) == 0);
    CHECK(chdir("files.test") == 0);
    try_paths();
    copy_young_times();
    lose_names();
    lose_one_name_of_many();
    change_tree_at_random(4000);
    change_tree_together();
    for (const char *name : {"a", "b", "c", "dir", "link"})
        remove_tree(name, 0);
    CHECK(chdir("..") == 0);
    // An entry that could not be removed, or a wrong link count of a directory, would show here as
    // an error.
    print("the tree is gone: ", outcome(rmdir("files.test")));
    return failed_checks != 0;
}
