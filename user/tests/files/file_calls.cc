/*
 * The calls that take files, with arguments that are good, just so, and hostile, made by the
 * superuser and by an ordinary user. Every question finds the same small tree.
 */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// A table of questions, each a small function that makes one or a few system calls, is gone
// through twice, first as the superuser and then as an ordinary user. For each question the parent
// builds the tree, forks a child that takes on the user's identity, asks and prints the answer,
// and then removes the tree again. So changed ids, masks, directories and open descriptors end
// with the child, and changed files with the tree. A negative answer is printed as the name of its
// errno, any other as a number, so answers must not depend on chance values such as addresses.
constexpr uid_t USER = 1000, STRANGER = 2000;
// The tree gives a file the group with the same number as its owner, so GROUP has to equal USER.
// The ordinary user is also in OTHER_GROUP, but not in STRANGERS, which makes the difference when
// a file is given to a group.
constexpr gid_t GROUP = 1000, OTHER_GROUP = 1001, STRANGERS = 2000;

// A directory has to stand before what is in it: the tree is made from first to last and its
// directories are removed from last to first.
static constexpr struct {
    const char *path;
    // The type bits choose the call that creates the entry, and the lower twelve bits are set by
    // chmod.
    mode_t mode; /* with its type */
    uid_t owner;
} tree[] = {
    {"file", S_IFREG | 0644, 0},
    {"secret", S_IFREG | 0600, 0},
    {"shared", S_IFREG | 0666, 0},
    {"mine", S_IFREG | 0644, USER},
    {"set-id", S_IFREG | 06777, 0},
    {"fifo", S_IFIFO | 0666, 0},
    {"dir", S_IFDIR | 0755, 0},
    {"dir/file", S_IFREG | 0666, 0},
    {"closed", S_IFDIR | 0700, 0},
    {"closed/file", S_IFREG | 0666, 0},
    {"unlisted", S_IFDIR | 0711, 0},
    {"unlisted/file", S_IFREG | 0644, 0},
    {"unlisted/dir", S_IFDIR | 0755, 0},
    {"my-dir", S_IFDIR | 0755, USER},
    {"my-dir/strangers", S_IFREG | 0600, STRANGER},
    {"my-dir/set-id", S_IFREG | 02755, USER},
    {"my-dir/empty", S_IFDIR | 0755, STRANGER},
    {"sticky", S_IFDIR | 01777, 0},
    {"sticky/mine", S_IFREG | 0644, USER},
    {"sticky/strangers", S_IFREG | 0666, STRANGER},
    {"sticky/dir", S_IFDIR | 0777, STRANGER},
};

static void make_tree()
{
    for (const auto &[path, mode, owner] : tree) {
        if (S_ISDIR(mode))
            CHECK(mkdir(path, 0700) == 0);
        else if (S_ISFIFO(mode))
            CHECK(mkfifo(path, 0600) == 0);
        else {
            // O_EXCL makes the check below fail if something of the previous question is still
            // there.
            const int fd = open(path, O_CREAT | O_EXCL | O_WRONLY, 0600);
            // Ten bytes in every regular file: reading 5 at offset 8 gives 2, and seeking to -10
            // from the end gives 0 while -11 is before the start.
            CHECK(write(fd, "0123456789", 10) == 10 && close(fd) == 0);
        }
        // The owner comes before the mode, since chown may take away the set-id bits that chmod is
        // to set. As chmod does not heed the umask, the mode is exactly that of the table.
        CHECK(chown(path, owner, owner) == 0);
        CHECK(chmod(path, mode & 07777) == 0);
    }
    CHECK(symlink("file", "link") == 0 && symlink("nowhere", "dangling") == 0);
    CHECK(symlink("closed/file", "to-closed") == 0);
}

/* Whatever the question has made of it. */
static void remove_tree()
{
    // A directory that was not yet empty in the first pass can go in the second. Failures are
    // ignored, because a question may have removed, renamed or never created a name.
    for (int pass = 0; pass < 2; pass++) {
        for (const auto &entry : tree)
            unlink(entry.path);
        // These are the links and the names that questions may create. A new name can be a file or
        // a directory, so both ways to remove it are tried. A question that creates any other name
        // must add it here or remove it itself.
        for (const char *path : {"link", "dangling", "to-closed", "new", "nowhere", "my-dir/new",
                                 "sticky/new", "dir/new"})
            if (unlink(path) != 0)
                rmdir(path);
        // Backwards, so that "unlisted/dir" goes before "unlisted". For files rmdir merely fails.
        for (unsigned i = sizeof(tree) / sizeof(tree[0]); i > 0; i--)
            rmdir(tree[i - 1].path);
    }
}

/* Not known to the compiler, which would warn. */
static void *volatile nowhere = nullptr;
// Sixteen bytes below the top of the address space: not null, and a range of 10 bytes from here
// still ends before addresses wrap around.
static void *volatile end_of_memory = reinterpret_cast<void *>(-16l);
// Serves as source, as destination and for long names. Each child changes only its own copy.
static char text[5000];
static struct stat st;

template <class T = const char>
static T *bad()
{
    // Reading the volatile pointer at run time keeps the compiler from seeing that it is null. The
    // type is const char for paths unless the caller names another.
    return static_cast<T *>(nowhere);
}

static char *long_name(int length)
{
    // The length must stay below the size of `text`, as the terminator goes behind it. The result
    // is `text` itself, so a question can use that name again after the call, until something else
    // is stored there.
    memset(text, 'n', length);
    text[length] = '\0';
    return text;
}

// Returns 0 instead of the descriptor, so that the printed answer does not depend on which number
// was free. It also lets a following ?: go on to the next call. A failed open gives -1 and leaves
// its errno.
static int opened(const char *path, int flags = O_RDWR)
{
    const int fd = open(path, flags, 0666);
    return fd < 0 ? fd : close(fd);
}

// 0 is the end for reading and 1 the one for writing. The other end stays open until the child
// exits.
static int pipe_end(int end)
{
    int fds[2];
    return pipe(fds) == 0 ? fds[end] : -1;
}

/* Bits of the mode, as they are read: 755 is rwxr-xr-x. */
static int mode_of(const char *path)
{
    // A link is not followed, so the mode is that of the name itself.
    if (lstat(path, &st) != 0)
        return -1;
    const int mode = st.st_mode & 07777;
    // Puts the octal digits into a decimal number: 02755 gives 2 * 1000 + 7 * 100 + 5 * 10 + 5 =
    // 2755, and without the set-id bit it is 755.
    return (mode >> 9) * 1000 + (mode >> 6 & 7) * 100 + (mode >> 3 & 7) * 10 + (mode & 7);
}

static int set_times(const char *path, long access, long modification)
{
    // The seconds are fixed and differ by one; the arguments go into the nanoseconds, where 0 to
    // 999999999 is valid and UTIME_OMIT leaves that time as it is.
    timespec times[2] = {};
    times[0].tv_sec = 1000000000, times[0].tv_nsec = access;
    times[1].tv_sec = 1000000001, times[1].tv_nsec = modification;
    return utimensat(AT_FDCWD, path, times, 0);
}

// Answers are printed in this order. In a chain with ?: the first result that is not 0 is the
// answer: an error of -1 ends it, and a success of 0 leads on to the next call, so the last part
// can be a value to print, such as a size or a mode.
static constexpr struct {
    const char *what;
    long (*ask)();
} questions[] = {
    /* Descriptors. */
    {"read from none", [] { return long(read(-1, text, 1)); }},
    {"read from a closed one", [] { return long(read(60, text, 1)); }},
    {"read what is open for writing", [] { return long(read(open("shared", O_WRONLY), text, 1)); }},
    {"write what is open for reading", [] { return long(write(open("file", O_RDONLY), text, 1)); }},
    {"read to nowhere", [] { return long(read(open("file", O_RDONLY), bad<void>(), 1)); }},
    {"read to the end of memory",
     [] { return long(read(open("file", O_RDONLY), end_of_memory, 10)); }},
    {"read nothing to nowhere", [] { return long(read(open("file", O_RDONLY), bad<void>(), 0)); }},
    {"write from nowhere", [] { return long(write(open("shared", O_RDWR), bad<void>(), 1)); }},
    {"read behind the end", [] { return long(pread(open("file", O_RDONLY), text, 5, 100)); }},
    {"read at the end", [] { return long(pread(open("file", O_RDONLY), text, 5, 8)); }},
    {"read before the start", [] { return long(pread(open("file", O_RDONLY), text, 5, -1)); }},
    {"write before the start", [] { return long(pwrite(open("shared", O_RDWR), text, 5, -1)); }},
    {"read a pipe at a place", [] { return long(pread(pipe_end(0), text, 5, 0)); }},
    {"write a pipe at a place", [] { return long(pwrite(pipe_end(1), text, 5, 0)); }},
    {"seek in a pipe", [] { return long(lseek(pipe_end(0), 0, SEEK_SET)); }},
    {"seek before the start", [] { return long(lseek(open("file", O_RDONLY), -11, SEEK_END)); }},
    {"seek to the start", [] { return long(lseek(open("file", O_RDONLY), -10, SEEK_END)); }},
    {"seek behind the end", [] { return long(lseek(open("file", O_RDONLY), 10, SEEK_END)); }},
    {"seek from elsewhere", [] { return long(lseek(open("file", O_RDONLY), 0, 99)); }},
    {"write a file to appear longer",
     [] {
         const int fd = open("shared", O_RDWR | O_APPEND);
         // O_APPEND overrides this position: the 5 bytes go behind the 10 that are there, and the
         // position afterwards is 15, not 8.
         lseek(fd, 3, SEEK_SET);
         return long(write(fd, text, 5) == 5 ? lseek(fd, 0, SEEK_CUR) : -1);
     }},
    {"write a pipe's data out", [] { return long(fsync(pipe_end(0))); }},
    {"write out none", [] { return long(fdatasync(-1)); }},

    /* Lengths. */
    {"cut a file to less than nothing", [] { return long(truncate("shared", -1)); }},
    {"cut a directory", [] { return long(truncate("dir", 0)); }},
    {"cut a file that may only be read", [] { return long(truncate("file", 5)); }},
    {"cut what is open for reading", [] { return long(ftruncate(open("file", O_RDONLY), 0)); }},
    {"cut a pipe", [] { return long(ftruncate(pipe_end(1), 0)); }},
    {"lengthen a file",
     [] { return long(truncate("shared", 70000) ?: stat("shared", &st) ?: st.st_size); }},

    /* Opening. */
    {"open nowhere", [] { return long(open(bad(), O_RDONLY)); }},
    {"open a name at the end of memory",
     [] { return long(open(static_cast<char *>(end_of_memory), O_RDONLY)); }},
    {"open no name", [] { return long(opened("", O_RDONLY)); }},
    {"create a dangling link's target", [] { return long(opened("dangling", O_RDWR | O_CREAT)); }},
    {"create only a dangling link",
     [] { return long(opened("dangling", O_RDWR | O_CREAT | O_EXCL)); }},
    {"create only what is there", [] { return long(opened("shared", O_RDWR | O_CREAT | O_EXCL)); }},
    {"open a link itself", [] { return long(open("link", O_RDONLY | O_NOFOLLOW) == -1); }},
    {"open a file as a directory", [] { return long(opened("file", O_RDONLY | O_DIRECTORY)); }},
    {"open a directory for writing", [] { return long(opened("dir", O_WRONLY)); }},
    {"open a secret", [] { return long(opened("secret", O_RDONLY)); }},
    {"open for writing what may be read", [] { return long(opened("file")); }},
    {"open and empty what may be read", [] { return long(opened("file", O_RDONLY | O_TRUNC)); }},
    {"open in a closed directory", [] { return long(opened("closed/file", O_RDONLY)); }},
    {"open in one through a link", [] { return long(opened("to-closed", O_RDONLY)); }},
    {"open in an unlisted directory", [] { return long(opened("unlisted/file", O_RDONLY)); }},
    {"open an unlisted directory", [] { return long(opened("unlisted", O_RDONLY)); }},
    {"open from a file", [] { return long(openat(open("file", O_RDONLY), "file", O_RDONLY)); }},
    {"open from none", [] { return long(openat(-1, "file", O_RDONLY)); }},
    {"open the root from none", [] { return long(openat(-1, "/", O_RDONLY) < 0); }},
    {"remove nothing from none", [] { return long(unlinkat(-1, "/no such file", 0)); }},
    {"link to nothing from none", [] { return long(linkat(-1, "/no such file", -1, "/x", 0)); }},
    {"create with a mask",
     [] {
         // 0666 without the bits of 027 leaves 0640, so the answer is 640. The mask belongs to the
         // child and does not reach the next question.
         umask(027);
         return long(opened("my-dir/new", O_RDWR | O_CREAT) ?: mode_of("my-dir/new"));
     }},
    {"create for reading and write",
     [] {
         // The mode 0400 counts only for later opens: this descriptor may write all the same.
         // Opening the file again for writing is then refused to its ordinary owner, but not to
         // the superuser.
         const int fd = open("my-dir/new", O_RDWR | O_CREAT, 0400);
         return long(write(fd, text, 3) == 3 ? opened("my-dir/new") : -1);
     }},

    /* Names. */
    {"make a directory with the longest name",
     [] { return long(mkdir(long_name(255), 0777) ?: rmdir(text)); }},
    {"and a longer one", [] { return long(mkdir(long_name(256), 0777)); }},
    {"make one in a file", [] { return long(mkdir("file/new", 0777)); }},
    {"make one in none", [] { return long(mkdir("new/new", 0777)); }},
    {"make one where a dangling link is", [] { return long(mkdir("dangling", 0777)); }},
    {"make one in somebody's", [] { return long(mkdir("dir/new", 0777)); }},
    {"make a fifo in somebody's", [] { return long(mkfifo("dir/new", 0777)); }},
    {"make a fifo that is there", [] { return long(mkfifo("fifo", 0777)); }},
    {"make a device",
     [] {
         const long result = mknod("my-dir/new", S_IFCHR | 0666, 0x203);
#ifndef __mips__ /* in a container, not even the superuser may, but on the board he must */
         // Only the superuser's EPERM becomes a success, so that his answer is the same in a
         // container. The ordinary user's refusal is still reported.
         if (result < 0 && errno == EPERM && geteuid() == 0)
             return 0l;
#endif
         return result;
     }},
    {"remove a directory in use", [] { return long(rmdir("my-dir")); }},
    {"remove a file as a directory", [] { return long(rmdir("my-dir/strangers")); }},
    {"remove the directory itself", [] { return long(rmdir("my-dir/.")); }},
    {"remove in somebody's", [] { return long(unlink("dir/file")); }},
    {"remove a stranger's file", [] { return long(unlink("my-dir/strangers")); }},
    {"remove a stranger's directory", [] { return long(rmdir("my-dir/empty")); }},
    {"remove a directory by flag",
     [] { return long(unlinkat(open("my-dir", O_RDONLY), "empty", AT_REMOVEDIR)); }},
    {"remove from nowhere", [] { return long(unlink(bad())); }},
    {"remove from a sticky directory one's own", [] { return long(unlink("sticky/mine")); }},
    {"a stranger's file", [] { return long(unlink("sticky/strangers")); }},
    {"a stranger's directory", [] { return long(rmdir("sticky/dir")); }},
    {"link a directory", [] { return long(link("my-dir/empty", "my-dir/new")); }},
    {"link to a name that is there", [] { return long(link("mine", "my-dir/strangers")); }},
    {"link into somebody's directory", [] { return long(link("mine", "dir/new")); }},
    {"link nothing", [] { return long(link("nowhere", "my-dir/new")); }},
    {"link symbolically to a name that is there",
     [] { return long(symlink("x", "my-dir/empty")); }},
    {"read a file as a link", [] { return long(readlink("file", text, 10)); }},
    {"read a link in part", [] { return long(readlink("dangling", text, 3)); }},
    {"read a link to nowhere", [] { return long(readlink("dangling", bad<char>(), 10)); }},

    /* Renames. */
    {"rename a directory to a file",
     [] { return long(rename("my-dir/empty", "my-dir/strangers")); }},
    {"rename a file to a directory",
     [] { return long(rename("my-dir/strangers", "my-dir/empty")); }},
    {"rename a directory into itself",
     [] { return long(mkdir("my-dir/new", 0777) ?: rename("my-dir/new", "my-dir/new/new")); }},
    {"rename a directory to one in use",
     [] {
         // A directory with something in it is no valid target for the rename, unlike an empty
         // one.
         mkdir("my-dir/new", 0777);
         mkdir("my-dir/new/new", 0777);
         const int result = rename("my-dir/empty", "my-dir/new");
         // The rmdir below could change errno, which is read only after the question has returned.
         const int error = errno;
         // remove_tree knows "my-dir/new" but nothing below it. If this stayed, neither
         // "my-dir/new" nor "my-dir" could be removed, and the next tree could not be made.
         rmdir("my-dir/new/new");
         errno = error;
         return long(result);
     }},
    {"rename a file to its other name",
     [] {
         // The file now has three names. Renaming one of them to another name of the same file
         // succeeds and does nothing, so the number of links is still 3 and not 2.
         CHECK(link("mine", "my-dir/new") == 0 && link("mine", "sticky/new") == 0);
         return long(rename("my-dir/new", "sticky/new") ?: stat("mine", &st) ?: st.st_nlink);
     }},
    {"rename it from an open directory",
     [] {
         // The same case, but with the old name looked up from a descriptor and the new one from
         // the current directory.
         CHECK(link("mine", "my-dir/new") == 0 && link("mine", "sticky/new") == 0);
         return long(renameat(open("my-dir", O_RDONLY), "new", AT_FDCWD, "sticky/new")
                         ?: stat("mine", &st) ?: st.st_nlink);
     }},
    {"rename out of a sticky directory",
     [] { return long(rename("sticky/strangers", "my-dir/new")); }},
    {"rename in one", [] { return long(rename("sticky/strangers", "sticky/new")); }},
    {"rename one's own there", [] { return long(rename("sticky/mine", "sticky/new")); }},
    {"rename over a stranger's there",
     [] { return long(rename("sticky/mine", "sticky/strangers")); }},
    {"rename into somebody's directory",
     [] { return long(rename("my-dir/strangers", "dir/new")); }},
    {"rename out of one", [] { return long(rename("dir/file", "my-dir/new")); }},
    {"move a stranger's directory", [] { return long(rename("my-dir/empty", "sticky/new")); }},
    {"rename a stranger's directory", [] { return long(rename("my-dir/empty", "my-dir/new")); }},

    /* What is known of a file. */
    {"ask about nowhere", [] { return long(stat(bad(), &st)); }},
    {"ask and tell nowhere", [] { return long(stat("file", bad<struct stat>())); }},
    {"ask about none", [] { return long(fstat(-1, &st)); }},
    {"ask in a closed directory", [] { return long(stat("closed/file", &st)); }},
    {"access in an impossible way", [] { return long(access("file", 8)); }},
    {"write access", [] { return long(access("file", W_OK)); }},
    {"execute access that nobody has", [] { return long(access("shared", X_OK)); }},
    {"read access to a secret", [] { return long(access("secret", R_OK)); }},
    {"change a mode", [] { return long(chmod("mine", 0642) ?: mode_of("mine")); }},
    {"change somebody's mode", [] { return long(chmod("shared", 0777)); }},
    {"change an open file's mode", [] { return long(fchmod(open("shared", O_RDWR), 0777)); }},
    {"change none's mode", [] { return long(fchmod(-1, 0777)); }},
    {"give a file away", [] { return long(chown("mine", STRANGER, gid_t(-1))); }},
    {"take a file", [] { return long(chown("shared", USER, gid_t(-1))); }},
    {"give a file to a group", [] { return long(chown("mine", uid_t(-1), OTHER_GROUP)); }},
    {"give it to a group of others", [] { return long(chown("mine", uid_t(-1), STRANGERS)); }},
    {"give a link away", [] { return long(lchown("link", USER, gid_t(-1))); }},
    {"give an open file away", [] { return long(fchown(open("mine", O_RDONLY), 0, 0)); }},

    /* The right to run as somebody else ends with changes. */
    {"write a set-id file",
     [] { return long(write(open("set-id", O_WRONLY), "x", 1) == 1 ? mode_of("set-id") : -1); }},
    {"cut a set-id file", [] { return long(truncate("set-id", 1) ?: mode_of("set-id")); }},
    {"empty a set-id file",
     [] { return long(opened("set-id", O_WRONLY | O_TRUNC) ?: mode_of("set-id")); }},
    {"give a set-id file to a group",
     [] {
         // The owner may do this because he is in OTHER_GROUP. The answer tells whether the set-id
         // bit outlived the change: 2755 if so, 755 if not.
         return long(chown("my-dir/set-id", uid_t(-1), OTHER_GROUP) ?: mode_of("my-dir/set-id"));
     }},
    {"give a set-id file away",
     [] { return long(chown("set-id", STRANGER, STRANGERS) ?: mode_of("set-id")); }},
    {"rename a set-id file",
     [] { return long(rename("my-dir/set-id", "my-dir/new") ?: mode_of("my-dir/new")); }},

    {"map a file that is open only for writing",
     [] {
         const int fd = open("shared", O_WRONLY);
         // A shared mapping needs a descriptor that may be read, even if only writing is asked
         // for. The address of a success would vary, so it becomes 0.
         return long(mmap(nullptr, 1, PROT_WRITE, MAP_SHARED, fd, 0) == MAP_FAILED ? -1 : 0);
     }},

    /* Times. */
    {"set times", [] { return long(set_times("mine", 0, 999999999)); }},
    {"nanoseconds of a second", [] { return long(set_times("mine", 0, 1000000000)); }},
    {"negative ones", [] { return long(set_times("mine", -1, 0)); }},
    {"set a time and leave the other",
     [] {
         // The access time is omitted and the modification time gets 7 nanoseconds, which are read
         // back as the answer.
         return long(set_times("mine", UTIME_OMIT, 7) ?: stat("mine", &st) ?: st.st_mtim.tv_nsec);
     }},
    {"set times to now of what one may write",
     [] { return long(utimensat(AT_FDCWD, "shared", nullptr, 0)); }},
    {"and to others", [] { return long(set_times("shared", 1, 1)); }},
    {"and of what one may read", [] { return long(utimensat(AT_FDCWD, "file", nullptr, 0)); }},
    {"set times from nowhere",
     [] { return long(utimensat(AT_FDCWD, "mine", static_cast<timespec *>(end_of_memory), 0)); }},
    {"set none's times", [] { return long(futimens(-1, nullptr)); }},

    /* Places. */
    {"go to a file", [] { return long(chdir("file")); }},
    {"go to an open file", [] { return long(fchdir(open("file", O_RDONLY))); }},
    {"go to none", [] { return long(fchdir(-1)); }},
    {"go to a closed directory", [] { return long(chdir("closed")); }},
    {"go to an unlisted one", [] { return long(chdir("unlisted")); }},
    {"tell the place below an unlisted one",
     [] {
         // This groups as chdir ?: (getcwd ? 0 : -1), so getcwd is only asked after chdir has
         // succeeded. An ordinary user may pass through "unlisted" but not read it, and still has
         // to be told the path.
         return long(chdir("unlisted/dir") ?: getcwd(text, sizeof(text)) ? 0 : -1);
     }},
    {"have a root", [] { return long(chroot("dir")); }},
    {"tell the place in too little room", [] { return long(getcwd(text, 1) ? 0 : -1); }},
};

static const char *error_name(int error)
{
    static constexpr struct {
        int error;
        const char *name;
    } names[] = {
        {EPERM, "EPERM"},     {ENOENT, "ENOENT"},       {ENXIO, "ENXIO"},
        {EBADF, "EBADF"},     {EACCES, "EACCES"},       {EFAULT, "EFAULT"},
        {EBUSY, "EBUSY"},     {EEXIST, "EEXIST"},       {EXDEV, "EXDEV"},
        {ENOTDIR, "ENOTDIR"}, {EISDIR, "EISDIR"},       {EINVAL, "EINVAL"},
        {ESPIPE, "ESPIPE"},   {ENOTEMPTY, "ENOTEMPTY"}, {ENAMETOOLONG, "ENAMETOOLONG"},
        {ELOOP, "ELOOP"},     {ERANGE, "ERANGE"},
    };
    for (const auto &[number, name] : names)
        if (number == error)
            return name;
    // For an error that the table lacks, the number comes out before the question's own text,
    // since this runs while the arguments of the caller's print are evaluated.
    print("error ", error);
    return "another error";
}

static void ask_as(uid_t uid)
{
    static constexpr gid_t groups[] = {GROUP, OTHER_GROUP};
    print("user ", uid, ":");
    for (const auto &[what, ask] : questions) {
        // Made by the parent, which is still the superuser: the child may lack the right to create
        // files for other owners.
        make_tree();
        const pid_t pid = started(fork());
        if (pid == 0) {
            // The user goes last, because after setuid the process may no longer change its
            // groups. The uid also serves as the gid, and the second group comes from the list.
            if (uid != 0)
                CHECK(setgroups(2, groups) == 0 && setgid(uid) == 0 && setuid(uid) == 0);
            // A question can answer -1 without a failing call, and must not then be given an old
            // error.
            errno = 0;
            const long result = ask();
            if (result < 0)
                print(what, ": ", error_name(errno));
            else
                print(what, ": ", result);
            // Leaves at once, without returning into the parent's loop, and hands on the number of
            // checks that failed.
            _exit(failed_checks);
        }
        // Must come before the tree is removed, which the child still needs for its question.
        expect_success(pid);
        remove_tree();
    }
}

int main()
{
    // Only the superuser can chown the tree and change to another user. Skipping counts as
    // success.
    if (geteuid() != 0) {
        print("file_calls: skipped, only the superuser can act for others");
        return 0;
    }
    // The children inherit this, so modes given to mkdir, mkfifo and open in the questions take
    // effect in full unless a question sets a mask itself.
    umask(0);
    // With mode 0755 and the superuser as owner, the ordinary user can reach the tree but not
    // create, rename or remove names at its top.
    CHECK(mkdir("calls.test", 0755) == 0 && chdir("calls.test") == 0);
    ask_as(0);
    ask_as(USER);
    // rmdir succeeds only on an empty directory, so this also checks that remove_tree has left
    // nothing behind.
    CHECK(chdir("..") == 0 && rmdir("calls.test") == 0);
    return failed_checks != 0;
}
