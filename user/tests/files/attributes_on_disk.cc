/*
 * Extended attributes: whatever is done to some files' attributes, under whatever name the files
 * have, is there afterwards, and nothing else; and who may do it.
 */
#include "as_user.h"
#include "on_disk.h"
#include "random.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/extattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

// Makes changes to extended attributes on a disk's volume, each put to the system and to a model
// in memory that foretells the answer. The random part picks one of four files, sets or removes an
// attribute, and later reads back everything the models hold, also after renames and remounts.
// Fixed cases follow for limits, permissions and full volumes. The steps share the current
// directory and build on the names that earlier ones leave there, so their order matters. Values
// to write are prepared in one shared buffer, and answers mostly land in the other.
constexpr int BOTH_BLOCKS = 2 * 8192, SPACES = 2, NAMES = 12;
constexpr uid_t USER = 1000;
// The 100 bytes beyond both blocks let a value that is one byte too large still come from real
// memory.
static char data[BOTH_BLOCKS + 100], text[BOTH_BLOCKS + 100];

/* Of 1 to 12 letters, so that records have all kinds of padding. */
static const char *name_of(int i)
{
    // The names are tails of one string, so the length alone tells which it is: name_of(0) has 12
    // letters, name_of(9) is "jkl", and the length is NAMES - i.
    return "abcdefghijkl" + i;
}

/* A file, and what its attributes should be. */
struct model {
    const char *path;
    // Stored as size plus 1, so that an empty value (1) differs from no attribute at all (0).
    int sizes[SPACES][NAMES]; /* and 1, 0: there is none */
    // Byte number n of a value is this plus n, cut to 8 bits, so one byte describes a value of any
    // size.
    unsigned char first[SPACES][NAMES];
    // Sum of record() over the attributes in both spaces, which share the same two blocks. It
    // never passes BOTH_BLOCKS, as set() returns before storing more.
    int used;

    static int record(int i, int size)
    {
        // Seven bytes and the name are rounded up to a multiple of 8, and the value likewise. With
        // a name of 12 letters and 9 bytes of value this is 24 + 16 = 40.
        return (7 + (NAMES - i) + 7) / 8 * 8 + (size + 7) / 8 * 8;
    }

    void set(int space, int i, int size, int letter)
    {
        int &had = sizes[space][i];
        // A replaced record counts as given back, so a new value may fit only because the old one
        // goes. The prediction is made before the system is asked.
        const int after = used - (had ? record(i, had - 1) : 0) + record(i, size);
        for (int at = 0; at < size; at++)
            data[at] = char(letter + at);
        // Spaces count from 0 in the model and from 1 in the call.
        const int result = extattr_set_link(path, space + 1, name_of(i), data, size);
        if (after > BOTH_BLOCKS) {
            CHECK(result == -1 && errno == ENOSPC);
            // The model keeps the old value here, so a later verify() also shows that a refused
            // change has left everything as it was.
            return;
        }
        CHECK(result == size);
        had = size + 1;
        first[space][i] = (unsigned char)letter;
        used = after;
    }

    void remove(int space, int i)
    {
        int &had = sizes[space][i];
        const int result = extattr_delete_link(path, space + 1, name_of(i));
        // Attributes that do not exist are removed as well, and must give ENOATTR without any
        // change to the model.
        CHECK(had ? result == 0 : result == -1 && errno == ENOATTR);
        used -= had ? record(i, had - 1) : 0;
        had = 0;
    }

    // Asks for every name in both spaces, also for those that should be missing, and then compares
    // the list of names.
    void verify() const
    {
        for (int space = 0; space < SPACES; space++) {
            int length = 0;
            for (int i = 0; i < NAMES; i++) {
                const int size = sizes[space][i] - 1;
                const int result =
                    extattr_get_link(path, space + 1, name_of(i), text, sizeof(text));
                CHECK(size < 0 ? result == -1 && errno == ENOATTR : result == size);
                // Does not run for a missing or an empty attribute. Only the first wrong byte is
                // reported, so a bad value counts as one failure.
                for (int at = 0; at < size; at++)
                    if (text[at] != char(first[space][i] + at)) {
                        print(path, ": attribute ", name_of(i), " is wrong at ", at);
                        failed_checks++;
                        break;
                    }
                length += size < 0 ? 0 : 1 + NAMES - i;
            }
            /* Each name behind its length; names that end alike differ in it. */
            CHECK(extattr_list_link(path, space + 1, nullptr, 0) == length);
            CHECK(extattr_list_link(path, space + 1, text, sizeof(text)) == length);
            for (int at = 0; at < length; at += 1 + text[at]) {
                // The list may come in any order, since the length byte leads back to the index: 3
                // gives 12 - 3 = 9.
                const int i = NAMES - text[at];
                CHECK(i >= 0 && i < NAMES && sizes[space][i] > 0);
                CHECK(memcmp(text + at + 1, name_of(i), std::size_t(text[at])) == 0);
            }
        }
    }
};

/* A file's contents, a symbolic link's text and a directory's names are not touched either. */
static constexpr const char *kinds[] = {"file", "link", "fifo", "dir"};
static model files[4];

static void make_files()
{
    const int fd = open("file", O_RDWR | O_CREAT, 0644);
    CHECK(write(fd, "contents", 8) == 8 && close(fd) == 0);
    CHECK(symlink("file", "link") == 0 && mkfifo("fifo", 0644) == 0 && mkdir("dir", 0755) == 0);
    // All other members start at 0, which means no attributes and no space used.
    for (int i = 0; i < 4; i++)
        files[i] = {.path = kinds[i]};
}

static void change_at_random(int rounds)
{
    for (int round = 0; round < rounds; round++) {
        model &file = files[random_below(4)];
        const int space = int(random_below(SPACES)), i = int(random_below(NAMES));
        // One change in four removes something. Two thirds of the new values have less than 40
        // bytes and the others up to 5999, so three large ones can already exceed the 16384 bytes.
        if (random_below(4) == 0)
            file.remove(space, i);
        else
            file.set(space, i, int(random_below(random_below(3) ? 40 : 6000)),
                     int(random_below(256)));
        if (round % 8 == 0)
            file.verify();
    }
    // The rounds verify only the file just changed, and not every time, so all are compared once
    // more at the end.
    for (const model &file : files)
        file.verify();
}

static void mount_again(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    // A current directory on the volume would keep it busy, so the process leaves it before
    // unmounting and comes back for the relative names.
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
    CHECK(mount("ffs", "/mnt", flags, &args, sizeof(args)) == 0 && chdir("/mnt") == 0);
}

/* Attributes belong to the file and not to a name. */
static void rename_and_remount()
{
    // The file lives on under its second name while the first is gone, then returns through a
    // renamed directory. In the end all paths in the models are valid again.
    CHECK(link("file", "dir/other") == 0 && unlink("file") == 0);
    CHECK(rename("dir", "moved") == 0 && rename("moved/other", "file") == 0);
    CHECK(rename("moved", "dir") == 0);
    // Renaming one name of a file to another name of the same file does nothing, so fifo2 is still
    // there to be unlinked.
    CHECK(link("fifo", "fifo2") == 0 && rename("fifo2", "fifo") == 0 && unlink("fifo2") == 0);
    mount_again(MNT_RDONLY);
    for (const model &file : files)
        file.verify();
    CHECK(extattr_set_link("fifo", 1, "new", data, 1) == -1 && errno == EROFS);
    CHECK(extattr_delete_link("file", 1, name_of(0)) == -1 && errno == EROFS);
    // Missing attributes are compared too, as both calls then return -1.
    for (int i = 0; i < NAMES; i++) /* these calls follow links */
        CHECK(getxattr("link", name_of(i), nullptr, 0) ==
              extattr_get_link("file", EXTATTR_NAMESPACE_USER, name_of(i), nullptr, 0));
    mount_again(0);
    change_at_random(50);
    CHECK(readlink("link", text, 10) == 4 && memcmp(text, "file", 4) == 0);
    const int fd = open("link", O_RDONLY);
    CHECK(read(fd, text, 10) == 8 && memcmp(text, "contents", 8) == 0 && close(fd) == 0);
}

/* One attribute with a short name can have all but 8 bytes of the two blocks. */
static void try_limits()
{
    CHECK(close(open("full", O_RDWR | O_CREAT, 0644)) == 0);
    CHECK(setxattr("full", "n", data, 0, 0) == 0 && getxattr("full", "n", nullptr, 0) == 0);
    // The one-letter name takes 8 bytes, which leaves 16384 - 8 = 16376 for the value. One byte
    // more is rounded up to 16384 and no longer fits.
    CHECK(setxattr("full", "n", data, BOTH_BLOCKS - 8, 0) == 0);
    CHECK(setxattr("full", "n", data, BOTH_BLOCKS - 7, 0) == -1 && errno == ENOSPC);
    // A value that is larger than both blocks by itself is a wrong argument and not a lack of
    // space.
    CHECK(setxattr("full", "n", data, BOTH_BLOCKS + 1, 0) == -1 && errno == EINVAL);
    CHECK(setxattr("full", "m", data, 0, 0) == -1 && errno == ENOSPC);
    CHECK(getxattr("full", "n", nullptr, 0) == BOTH_BLOCKS - 8);
    // A short buffer gets the beginning of the value, and no error.
    CHECK(getxattr("full", "n", text, 5) == 5);
    // The value cannot be read from this address. The checks that follow show that the old one is
    // still complete.
    CHECK(setxattr("full", "n", reinterpret_cast<void *>(-16l), 8, 0) == -1 && errno == EFAULT);
    CHECK(getxattr("full", "n", text, sizeof(text)) == BOTH_BLOCKS - 8);
    CHECK(memcmp(text, data, BOTH_BLOCKS - 8) == 0);

    struct stat st;
    // Attributes count in the blocks, 16384 / 512 = 32, but not in the size.
    CHECK(stat("full", &st) == 0 && st.st_size == 0 && st.st_blocks == BOTH_BLOCKS / 512);
    CHECK(removexattr("full", "n") == 0 && stat("full", &st) == 0 && st.st_blocks == 0);

    memset(text, 'n', 255);
    text[255] = '\0';
    // 255 letters are too many, whether or not the file exists; the 254 from text + 1 are allowed.
    CHECK(setxattr("nowhere", text, data, 1, 0) == -1 && errno == ENAMETOOLONG);
    CHECK(setxattr("full", text + 1, data, 1, 0) == 0 && getxattr("full", text + 1, data, 9) == 1);
    CHECK(removexattr("full", text + 1) == 0);
    CHECK(setxattr("full", "", data, 1, 0) == -1 && errno == EINVAL);

    CHECK(setxattr("full", "x", "1", 1, XATTR_REPLACE) == -1 && errno == ENOATTR);
    CHECK(setxattr("full", "x", "1", 1, XATTR_CREATE) == 0);
    CHECK(setxattr("full", "x", "2", 1, XATTR_CREATE) == -1 && errno == EEXIST);
    CHECK(setxattr("full", "system.y", "3", 1, 0) == 0);
    // Each name ends with a zero byte: 2 for "x" and 9 for "system.y".
    CHECK(listxattr("full", nullptr, 0) == 11);
    CHECK(listxattr("full", text, sizeof(text)) == 11 && memcmp(text, "x\0system.y", 11) == 0);

    /* Changed, but not what is in it; and no program keeps its privileges. */
    const timespec old[2] = {{1, 0}, {1, 0}};
    CHECK(chmod("full", 06755) == 0 && utimensat(AT_FDCWD, "full", old, 0) == 0);
    CHECK(setxattr("full", "x", "4", 1, 0) == 0 && stat("full", &st) == 0);
    // The set-user-ID and set-group-ID bits are gone from 06755, the time of the contents stays,
    // and that of the status moves on.
    CHECK((st.st_mode & ALLPERMS) == 0755 && st.st_mtim.tv_sec == 1 && st.st_ctim.tv_sec != 1);
    CHECK(unlink("full") == 0);
}

/* What the superuser and an ordinary user get for it: an error, or 0. */
static constexpr struct {
    const char *what;
    int (*ask)();
    int superuser, user;
} questions[] = {
    {"read", [] { return getxattr("readable", "a", text, 9); }, 0, 0},
    {"change", [] { return setxattr("readable", "a", "b", 1, 0); }, 0, EACCES},
    {"remove", [] { return removexattr("readable", "a"); }, 0, EACCES},
    {"list", [] { return listxattr("readable", text, 99) == 2 + (getuid() ? 0 : 9) ? 0 : -1; }, 0,
     0},
    {"read a secret", [] { return getxattr("secret", "a", text, 9); }, 0, EACCES},
    {"list a secret", [] { return listxattr("secret", text, 99); }, 0, EACCES},
    {"change one's own", [] { return setxattr("mine", "a", "b", 1, 0); }, 0, 0},
    {"read the system's", [] { return getxattr("mine", "system.s", text, 9); }, 0, EPERM},
    {"change the system's", [] { return setxattr("mine", "trusted.s", "b", 1, 0); }, 0, EPERM},
    {"use no space", [] { return extattr_set_link("mine", 3, "a", "b", 1); }, EPERM, EPERM},
    {"use a space too large", [] { return extattr_set_link("mine", 257, "a", "b", 1); }, EPERM,
     EPERM},
    {"change through what is open for reading",
     [] { return extattr_set_fd(open("readable", O_RDONLY), 1, "a", "b", 1); }, 0, EACCES},
    {"change an immutable one's",
     [] { return chflags("mine", UF_IMMUTABLE) ?: setxattr("mine", "a", "b", 1, 0); }, EPERM,
     EPERM},
    {"change a device's", [] { return setxattr("device", "a", "b", 1, 0); }, ENOTSUP, ENOTSUP},
    {"read a device's", [] { return getxattr("device", "a", text, 9); }, ENOTSUP, ENOTSUP},
};

static void ask_as(uid_t uid)
{
    // The files are made anew for each question, as an earlier one may have changed or removed
    // what the next needs.
    for (const auto &[what, ask, superuser, user] : questions) {
        for (const char *path : {"readable", "secret", "mine"}) {
            CHECK(close(open(path, O_RDWR | O_CREAT, 0644)) == 0);
            // This gives the lists their lengths: 2 bytes for "a", and 9 more for "system.s",
            // which only the superuser sees.
            CHECK(setxattr(path, "a", "1", 1, 0) == 0 &&
                  setxattr(path, "system.s", "1", 1, 0) == 0);
        }
        CHECK(chmod("secret", 0600) == 0 && chown("mine", USER, USER) == 0);
        CHECK(mknod("device", S_IFCHR | 0666, 2 << 8 | 2) == 0);
        expect_error(uid, what, ask, uid ? user : superuser);
        // One question makes the file immutable, and it could not be unlinked like that.
        CHECK(chflags("mine", 0) == 0);
        for (const char *path : {"readable", "secret", "mine", "device"})
            CHECK(unlink(path) == 0);
    }
}

/* A new value that finds no room leaves the old one, even if that is not on the disk yet. */
static int try_full_volume()
{
    CHECK(close(open("file", O_RDWR | O_CREAT, 0644)) == 0);
    memset(data, 'x', 5000);
    CHECK(setxattr("file", "a", data, 5000, 0) == 0);
    int fillers[40];
    for (int i = 0; i < 40; i++) { /* the first takes the blocks, and the others what is left */
        fillers[i] = open("filler", O_RDWR | O_CREAT, 0644);
        // Without a name the file keeps its space only as long as the descriptor is open, so
        // closing them all empties the volume again.
        CHECK(unlink("filler") == 0);
        while (write(fillers[i], data, i ? 1000 : 8192) > 0) {
        }
    }
    CHECK(setxattr("file", "a", data, 5001, 0) == -1 && errno == ENOSPC);
    CHECK(setxattr("file", "b", data, 5000, 0) == -1 && errno == ENOSPC);
    CHECK(getxattr("file", "a", text, sizeof(text)) == 5000 && memcmp(text, data, 5000) == 0);
    CHECK(removexattr("file", "a") == 0);
    for (const int fd : fillers)
        CHECK(close(fd) == 0);
    CHECK(setxattr("file", "a", data, 5001, 0) == 0 && unlink("file") == 0);
    return 0;
}

/* Who has filled all that users may have can still give some of it back. */
static void give_back_space()
{
    for (const char *path : {"mine", "filler"})
        CHECK(close(open(path, O_RDWR | O_CREAT, 0644)) == 0 && chown(path, USER, USER) == 0);
    CHECK(setxattr("mine", "a", data, 5000, 0) == 0 && setxattr("mine", "b", data, 5000, 0) == 0);
    expect_error(
        USER, "remove one on a full volume",
        [] {
            const int fd = open("filler", O_WRONLY);
            for (int size : {8192, 1024})
                while (write(fd, data, std::size_t(size)) > 0) {
                }
            // If the larger value goes in, the volume was not full and the answer is -1. Otherwise
            // the removal has to succeed.
            return setxattr("mine", "a", data, 6000, 0) == 0 ? -1 : removexattr("mine", "a");
        },
        0);
    CHECK(unlink("mine") == 0 && unlink("filler") == 0);
}

static int attributes()
{
    make_files();
    change_at_random(400);
    rename_and_remount();
    try_limits();
    ask_as(0);
    ask_as(USER);
    give_back_space();
    for (const char *path : {"file", "link", "fifo"})
        CHECK(unlink(path) == 0); /* with what they have */
    CHECK(rmdir("dir") == 0);
    return 0;
}

int main()
{
    // The second run, on a volume mounted asynchronously, takes place only if the first has
    // returned 0.
    return run_on_disk(attributes) || run_on_disk(try_full_volume, MNT_ASYNC);
}
