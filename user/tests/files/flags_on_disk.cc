/*
 * Files and directories whose flags say that they do not change, or only grow: for the superuser,
 * too, until the flags are gone.
 */
#include "as_user.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <sys/stat.h>

// Tries calls on flagged files and directories, as superuser and as user 1000, and compares the
// errors with tables of questions. For each combination a small tree is built, flagged, asked one
// question and removed, since a call that is allowed changes the tree. The program itself has to
// run as superuser, because it sets and clears system flags and gives files away.
constexpr uid_t USER = 1000;

// Gives 0 on success, like the other calls in the tables, and keeps no descriptor open. The mode
// matters when O_CREAT is among the flags.
static int opened(const char *path, int flags)
{
    const int fd = open(path, flags, 0644);
    return fd < 0 ? fd : close(fd);
}

/* The answers to the same questions, for each kind of flag. */
static constexpr struct {
    const char *what;
    // Returns 0, or less than 0 with errno set.
    int (*ask)();
    // The error expected under each kind of flag, 0 if the call must succeed. User and system
    // flags share a column, and the superuser is expected to get the same answer as the user.
    int immutable, append_only;
} questions_of_files[] =
    {
        {"read", [] { return opened("dir/file", O_RDONLY); }, 0, 0},
        {"write", [] { return opened("dir/file", O_WRONLY); }, EPERM, EPERM},
        {"append", [] { return opened("dir/file", O_WRONLY | O_APPEND); }, EPERM, 0},
        {"cut", [] { return truncate("dir/file", 1); }, EPERM, EPERM},
        {"change the mode", [] { return chmod("dir/file", 0600); }, EPERM, EPERM},
        {"change the times", [] { return utimensat(AT_FDCWD, "dir/file", nullptr, 0); }, EPERM,
         EPERM},
        {"link", [] { return link("dir/file", "dir/new"); }, EPERM, EPERM},
        {"remove", [] { return unlink("dir/file"); }, EPERM, EPERM},
        {"rename", [] { return rename("dir/file", "dir/new"); }, EPERM, EPERM},
        {"replace", [] { return rename("dir/other", "dir/file"); }, EPERM, EPERM},
},
  questions_of_directories[] = {
      {"write a file", [] { return opened("dir/file", O_WRONLY); }, 0, 0},
      {"create", [] { return opened("dir/new", O_RDWR | O_CREAT); }, EPERM, 0},
      {"make a directory", [] { return mkdir("dir/new", 0755); }, EPERM, 0},
      {"link in", [] { return link("mine", "dir/new"); }, EPERM, 0},
      {"move in", [] { return rename("mine", "dir/new"); }, EPERM, 0},
      {"move in over a file", [] { return rename("mine", "dir/file"); }, EPERM, EPERM},
      {"move out", [] { return rename("dir/file", "new"); }, EPERM, EPERM},
      {"rename", [] { return rename("dir/file", "dir/new"); }, EPERM, EPERM},
      {"remove", [] { return unlink("dir/file"); }, EPERM, EPERM},
      {"remove a directory", [] { return rmdir("dir/sub"); }, EPERM, EPERM},
      {"link out", [] { return link("dir/file", "new"); }, 0, 0},
      {"move the directory itself", [] { return rename("dir", "new"); }, EPERM, EPERM},
};

static constexpr struct {
    const char *what;
    // Asked while dir/sub has SF_APPEND, which try_flags sets. The user may add a flag of his own
    // beside it, but not drop it. With ?: the second call is made if the first returned 0.
    int (*ask)();
    int superuser, user;
} questions_of_flags[] = {
    {"set a flag", [] { return chflags("mine", UF_IMMUTABLE); }, 0, 0},
    {"set and clear it", [] { return chflags("mine", UF_APPEND) ?: chflags("mine", 0); }, 0, 0},
    {"set a system flag", [] { return chflags("mine", SF_APPEND); }, 0, EPERM},
    {"clear a system flag", [] { return chflags("dir/sub", 0); }, 0, EPERM},
    {"set another beside it", [] { return chflags("dir/sub", SF_APPEND | UF_NODUMP); }, 0, 0},
    {"make it no snapshot", [] { return chflags("mine", SF_SNAPINVAL); }, EPERM, EPERM},
    {"set a flag of somebody's", [] { return chflags("dir/other", UF_NODUMP); }, 0, EPERM},
};

static void make_tree()
{
    CHECK(mkdir("dir", 0777) == 0 && mkdir("dir/sub", 0755) == 0);
    for (const char *path : {"mine", "dir/file", "dir/other"})
        CHECK(opened(path, O_RDWR | O_CREAT) == 0);
    // dir/other stays with the superuser, for the question about somebody else's file. The rest
    // goes to the user, so that a refusal comes from the flags and not from missing rights.
    for (const char *path : {"mine", "dir/file", "dir", "dir/sub"})
        CHECK(chown(path, USER, USER) == 0);
}

static void remove_tree()
{
    // What is in a directory comes before the directory itself. "new" is listed because some
    // questions move or link something there.
    static constexpr const char *paths[] = {"mine",     "new/file",  "new/other", "new/sub", "new",
                                            "dir/file", "dir/other", "dir/new",   "dir/sub", "dir"};
    // While dir has its flag nothing can be taken out of it, so it is freed first.
    chflags("dir", 0);
    for (const char *path : paths) {
        chflags(path, 0);
        // Errors are ignored, because it depends on the question which of these paths exist.
        if (unlink(path) != 0)
            rmdir(path);
    }
}

template <class Questions>
static void ask_all(const Questions &questions, const char *path)
{
    // Two users, four flags and the ten questions about files make 80 trees; the twelve about
    // directories make 96 more.
    for (const uid_t uid : {uid_t{0}, USER})
        for (const unsigned flags : {UF_IMMUTABLE, SF_IMMUTABLE, UF_APPEND, SF_APPEND})
            for (const auto &[what, ask, immutable, append_only] : questions) {
                make_tree();
                // Comes after the tree is complete, since an immutable directory would not take
                // any files.
                CHECK(chflags(path, flags) == 0);
                const bool appends = flags & (UF_APPEND | SF_APPEND);
                expect_error(uid, what, ask, appends ? append_only : immutable);
                remove_tree();
            }
}

static int try_flags()
{
    // Otherwise user 1000 could not create names at the top of the volume, and "link out" would
    // fail where 0 is expected.
    CHECK(chmod(".", 0777) == 0);
    ask_all(questions_of_files, "dir/file");
    ask_all(questions_of_directories, "dir");
    for (const uid_t uid : {uid_t{0}, USER})
        for (const auto &[what, ask, superuser, user] : questions_of_flags) {
            make_tree();
            CHECK(chflags("dir/sub", SF_APPEND) == 0);
            expect_error(uid, what, ask, uid ? user : superuser);
            remove_tree();
        }
    return 0;
}

int main()
{
    return run_on_disk(try_flags, MNT_ASYNC); /* without waiting for the disk */
}
