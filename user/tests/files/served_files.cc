/*
 * What is different with files that lie on a server: they are removed while somebody has them open,
 * they are devices and FIFOs of this machine, and others change them.
 */
#include "abi/acct.h"
#include "abi/nfs.h"
#include "abi/pathconf.h"
#include "children.h"
#include "on_server.h"
#include "settings.h"
#include "sockets/rights.h"
#include <dirent.h>
#include <fcntl.h>
#include <grp.h>
#include <stdio.h>
#include <sys/event.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/un.h>

extern "C" long pathconf(const char *path, int name);

/* The names in a folder, and how many of them are hidden ones of removed files. */
struct names {
    explicit names(const char *path)
    {
        DIR *directory = opendir(path);
        while (const dirent *entry = readdir(directory)) {
            count++;
            // The client gives such a name to a file that is removed while it is open.
            hidden += strncmp(entry->d_name, ".nfs", 4) == 0;
        }
        closedir(directory);
    }
    // Starts at -2 to make up for "." and "..", so an empty folder has 0 names.
    int count = -2, hidden = 0;
};

static void fill(const char *path, const char *text)
{
    // A file that exists already is emptied, not replaced, so whoever has it open or watches it
    // sees the new text.
    const int fd = open(path, O_WRONLY | O_CREAT | O_TRUNC, 0644);
    CHECK(write(fd, text, strlen(text)) == int(strlen(text)));
    CHECK(close(fd) == 0);
}

// Reads at most 99 bytes, which leaves a final zero, and does not move the position of the
// descriptor. The comparison ends at the first zero byte, so zeros behind the text do not count.
static bool holds(int fd, const char *text)
{
    char found[100] = {};
    CHECK(pread(fd, found, sizeof(found) - 1, 0) >= 0);
    return strcmp(found, text) == 0;
}

// Opens the file anew each time, which makes the client ask the server whether it has changed. A
// file that cannot be opened gives false.
static bool holds(const char *path, const char *text)
{
    const int fd = open(path, O_RDONLY);
    const bool right = fd >= 0 && holds(fd, text);
    close(fd);
    return right;
}

static void wait_until_nothing_is_left()
{
    // The server may hear of the last removals a little after the close. This waits up to 50 times
    // 100 ms, five seconds in all.
    for (int i = 0; i < 50 && names(".").count > 0; i++)
        poll(nullptr, 0, 100);
    CHECK(names(".").count == 0);
}

/* They stay as long as they are open, under a name that hardly anybody sees. */
static void remove_open_files()
{
    fill("open", "one");
    // With two descriptors, closing the first must not yet remove the file; the text written
    // through it is read through the second afterwards.
    const int fd = open("open", O_RDWR), again = open("open", O_RDONLY);
    CHECK(unlink("open") == 0);
    CHECK(access("open", 0) == -1 && errno == ENOENT);
    CHECK(names(".").count == 1 && names(".").hidden == 1);
    // A new file under the old name, which must have nothing to do with the one still open.
    fill("open", "two");
    CHECK(pwrite(fd, "ONE", 3, 0) == 3);
    CHECK(close(fd) == 0);
    CHECK(holds(again, "ONE") && holds("open", "two"));

    fill("next", "three");
    const int replaced = open("open", O_RDONLY);
    CHECK(rename("next", "open") == 0);
    // The three are "open", now with the text of "next", and the hidden names of the file removed
    // before and of the one just replaced.
    CHECK(names(".").count == 3 && names(".").hidden == 2);
    CHECK(holds(replaced, "two") && holds("open", "three") && holds(again, "ONE"));
    close(replaced);
    close(again);
    CHECK(unlink("open") == 0);
    wait_until_nothing_is_left();
}

/* What was removed and closed is no longer in it, whatever else the server has to remove. */
static void remove_emptied_folders()
{
    for (int round = 0; round < 4; round++) {
        int files[40];
        CHECK(mkdir("full", 0755) == 0 && mkdir("last", 0755) == 0);
        for (int &fd : files) {
            // The file closed last is alone in its folder, and that folder is removed first. Its
            // hidden name must be gone by then, even if 39 others are still waiting.
            const char *path = &fd == &files[39] ? "last/file" : "full/file";
            fd = open(path, O_RDWR | O_CREAT, 0644);
            CHECK(fd >= 0 && unlink(path) == 0);
        }
        for (const int fd : files)
            close(fd);
        CHECK(rmdir("last") == 0 && rmdir("full") == 0);
    }
}

// Counts the renamings asked of the server so far. A file hidden instead of removed shows up here
// as one more.
static unsigned names_changed()
{
    constexpr int NFSPROC_RENAME = 14;
    std::size_t size = 0;
    auto *statistics = static_cast<nfs_statistics *>(read_setting("vfs.nfs.nfsstats", &size));
    CHECK(statistics && size == sizeof(*statistics));
    const unsigned calls = statistics->calls[NFSPROC_RENAME];
    free(statistics);
    return calls;
}

/* Nobody has them open, so they go at once, however long they are. */
static void remove_long_files()
{
    for (const char *name : {"long", "replaced", "next"}) {
        fill(name, "");
        // Makes 4 MiB without writing any data.
        CHECK(truncate(name, 4 << 20) == 0);
    }
    const unsigned before = names_changed();
    CHECK(unlink("long") == 0 && rename("next", "replaced") == 0);
    // Only the rename of the program itself may be counted: neither the file removed nor the one
    // replaced was open, so neither needs a hidden name.
    CHECK(names_changed() == before + 1 && unlink("replaced") == 0);
    wait_until_nothing_is_left();
}

/* A mapping may have written to a file that nobody has open. */
static void remove_one_of_two_names()
{
    fill("a", "before");
    CHECK(link("a", "b") == 0);
    const int fd = open("a", O_RDWR);
    char *memory =
        static_cast<char *>(mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    CHECK(memory != MAP_FAILED);
    // The mapping alone keeps the file in use from here on, and the text is written with no
    // descriptor open.
    close(fd);
    memcpy(memory, "behind", 6);
    CHECK(munmap(memory, 8192) == 0);
    CHECK(unlink("a") == 0);
    struct stat status;
    // The count of links must already be the new one, not one remembered from before the removal.
    CHECK(stat("b", &status) == 0 && status.st_nlink == 1);
    CHECK(holds("b", "behind"));
    CHECK(unlink("b") == 0);
    wait_until_nothing_is_left();
}

static void use_special_files()
{
    char text[10] = {};
    CHECK(mkfifo("fifo", 0600) == 0);
    // Opening a FIFO for reading or writing waits for the other side, so the writer has to be
    // another process.
    const pid_t writer = in_child([] {
        const int fd = open("fifo", O_WRONLY);
        CHECK(write(fd, "water", 5) == 5);
    });
    int fd = open("fifo", O_RDONLY);
    CHECK(read(fd, text, sizeof(text)) == 5 && strcmp(text, "water") == 0);
    close(fd);
    expect_success(writer);

    CHECK(mknod("zeros", S_IFCHR | 0666, 2 << 8 | 12) == 0);
    fd = open("zeros", O_RDWR);
    // The buffer still holds "water", so a zero at its start shows that something was read.
    CHECK(read(fd, text, sizeof(text)) == 10 && text[0] == 0);
    close(fd);

    sockaddr_un name = {};
    name.sun_family = AF_LOCAL;
    strcpy(name.sun_path, "socket");
    const auto *address = reinterpret_cast<const sockaddr *>(&name);
    const int server = socket(AF_LOCAL, SOCK_STREAM, 0), client = socket(AF_LOCAL, SOCK_STREAM, 0);
    // With room for one waiting connection, connect returns without an accept, and one process can
    // be both sides.
    CHECK(bind(server, address, sizeof(name)) == 0 && listen(server, 1) == 0);
    CHECK(connect(client, address, sizeof(name)) == 0);
    close(client);
    close(server);

    struct stat status;
    CHECK(stat("fifo", &status) == 0 && S_ISFIFO(status.st_mode));
    CHECK(stat("zeros", &status) == 0 && status.st_rdev == (2 << 8 | 12));
    CHECK(stat("socket", &status) == 0 && S_ISSOCK(status.st_mode));
    for (const char *path : {"fifo", "zeros", "socket"})
        CHECK(unlink(path) == 0);
}

static void set_attributes()
{
    constexpr timespec times[2] = {{1000000000, 123000000}, {1234567890, 456000000}};
    struct stat status;

    fill("file", "0123456789");
    CHECK(chmod("file", 04755) == 0 && chown("file", 12, 34) == 0);
    CHECK(utimensat(AT_FDCWD, "file", times, 0) == 0);
    // Cut to 4 bytes and then extended, the file must have zeros where "456789" was.
    CHECK(truncate("file", 4) == 0 && truncate("file", 100000) == 0);
    // Set once more because truncate has changed the time of modification.
    CHECK(utimensat(AT_FDCWD, "file", times, 0) == 0);
    // Asked by way of the other mount, so the answer does not come from what was remembered for
    // this path.
    CHECK(stat("/other/file", &status) == 0);
    CHECK(status.st_size == 100000 && status.st_uid == 12 && status.st_gid == 34);
    CHECK(status.st_atim.tv_sec == times[0].tv_sec && status.st_mtim.tv_sec == times[1].tv_sec &&
          status.st_mtim.tv_nsec == times[1].tv_nsec);
    // Old digits behind the fourth byte would make this fail, while zeros end the comparison.
    CHECK(holds("file", "0123"));
    CHECK(unlink("file") == 0);
}

/* What one program may do is no answer to others of the same user. */
static void ask_with_other_groups()
{
    static constexpr struct {
        gid_t group, further;
        // The order matters: the user is the same each time, and refusals alternate with
        // permissions, so an answer remembered for the user alone would be wrong in the next case.
        // Groups 30 and 31 are refused in either order, while 20 is enough as main or further
        // group.
        int error;
    } cases[] = {{30, 31, EACCES}, {20, 31, 0}, {30, 31, EACCES}, {30, 20, 0}, {31, 30, EACCES}};

    fill("file", "for group 20");
    CHECK(chown("file", 0, 20) == 0 && chmod("file", 0640) == 0);
    for (const auto &c : cases)
        expect_success(in_child([&] {
            // The user id comes last, as the right to change groups goes with it.
            CHECK(setgroups(1, &c.further) == 0 && setgid(c.group) == 0 && setuid(100) == 0);
            CHECK((open("file", O_RDONLY) < 0 ? errno : 0) == c.error);
        }));
    CHECK(unlink("file") == 0);
}

/* A program that does nothing, as a new file. */
static void install(const char *path)
{
    static char data[8192];
    const int from = open("/bin/exec", O_RDONLY), to = open(path, O_WRONLY | O_CREAT, 0755);
    for (int length; (length = int(read(from, data, sizeof(data)))) > 0;)
        CHECK(write(to, data, length) == length);
    CHECK(close(from) == 0 && close(to) == 0);
}

static void run(const char *path)
{
    expect_success(in_child([=] {
        const char *arguments[] = {path, "nothing", nullptr};
        // The third argument points at the final null of the list, which makes an empty
        // environment.
        execve(path, arguments, arguments + 2);
        // Reached only if execve fails; the condition is false, and the text says what went wrong.
        CHECK(!"started");
    }));
}

/* Whoever opens a file sees what others had written until they closed it. */
static void see_changes_of_others()
{
    fill("file", "mine");
    CHECK(holds("/other/file", "mine"));
    fill("/other/file", "yours");
    CHECK(holds("file", "yours"));
    fill("file", "no");
    CHECK(holds("/other/file", "no"));
    fill("next", "yes");
    CHECK(rename("next", "file") == 0 && holds("/other/file", "yes"));
    // Lets this side remember that there is no such name, just before the other side creates it.
    CHECK(access("new", 0) == -1);
    fill("/other/new", "yours");
    // Must find the file of the other side and empty it: "yours" is longer than "no", so a
    // leftover would show.
    fill("new", "no");
    CHECK(holds("new", "no") && unlink("new") == 0);
    install("program");
    install("next");
    for (int i = 0; i < 2; i++) /* after that, nothing is asked for the name any more */
        run("/other/program");
    CHECK(rename("next", "program") == 0);
    run("/other/program");
    CHECK(unlink("program") == 0);

    CHECK(rename("/other/file", "/other/moved") == 0);
    CHECK(holds("moved", "yes"));
    poll(nullptr, 0, 61000); /* names are good for that long at most */
    CHECK(access("file", 0) == -1 && errno == ENOENT);
    CHECK(unlink("moved") == 0);
}

static void watch(int queue, int fd)
{
    struct kevent change = {};
    change.ident = fd;
    change.filter = EVFILT_VNODE;
    // EV_CLEAR resets the event once it has been fetched, so each wait below tells only what is
    // new since the last one.
    change.flags = EV_ADD | EV_CLEAR;
    change.fflags = NOTE_WRITE | NOTE_EXTEND | NOTE_LINK | NOTE_RENAME;
    CHECK(kevent(queue, &change, 1, nullptr, 0, nullptr) == 0);
}

static void watch_changes_of_others()
{
    fill("file", "short");
    const int fd = open("file", O_RDONLY), queue = kqueue();
    watch(queue, fd);
    // Only an upper bound: kevent returns as soon as there is an event.
    constexpr timespec patience = {100, 0};
    struct kevent event = {};
    fill("/other/file", "longer than before");
    CHECK(kevent(queue, nullptr, 0, &event, 1, &patience) == 1);
    CHECK((event.fflags & (NOTE_WRITE | NOTE_EXTEND)) == (NOTE_WRITE | NOTE_EXTEND));
    /* Also when somebody here has seen it before the watcher hears of it. */
    fill("/other/file", "even longer than that");
    // Opening the file here brings its new size to this machine first, and the watcher must still
    // be told.
    CHECK(holds("file", "even longer than that"));
    CHECK(kevent(queue, nullptr, 0, &event, 1, &patience) == 1);
    CHECK((event.fflags & (NOTE_WRITE | NOTE_EXTEND)) == (NOTE_WRITE | NOTE_EXTEND));
    /* What grows here is known at once, and is no news when the server has it. */
    fill("file", "longer once more, and this time it is us");
    CHECK(kevent(queue, nullptr, 0, &event, 1, &patience) == 1 && event.fflags & NOTE_EXTEND);
    CHECK(rename("file", "moved") == 0 && rename("moved", "file") == 0);
    CHECK(kevent(queue, nullptr, 0, &event, 1, &patience) == 1 && event.fflags & NOTE_RENAME);
    CHECK(link("/other/file", "/other/link") == 0);
    // Other events may come before the link does, but none may report the growth a second time. A
    // failed check ends the loop, so it does not go on for ever when nothing comes.
    do {
        CHECK(kevent(queue, nullptr, 0, &event, 1, &patience) == 1);
        CHECK(!(event.fflags & NOTE_EXTEND));
    } while (!(event.fflags & NOTE_LINK) && failed_checks == 0);
    close(fd);
    CHECK(unlink("file") == 0 && unlink("link") == 0);

    /* Nothing happens in this one. */
    CHECK(mkdir("folder", 0755) == 0);
    const int folder = open("folder", O_RDONLY);
    constexpr timespec a_while = {20, 0};
    watch(queue, folder);
    // Here the whole time has to pass without any event.
    CHECK(kevent(queue, nullptr, 0, &event, 1, &a_while) == 0);
    close(folder);
    close(queue);
    CHECK(rmdir("folder") == 0);
}

/* Whatever size a process may give to its own files. */
static void record_how_a_process_ends()
{
    struct stat status;
    fill("records", "");
    CHECK(acct("records") == 0);
    expect_success(in_child([] {
        constexpr rlimit nothing = {};
        CHECK(setrlimit(RLIMIT_FSIZE, &nothing) == 0);
    }));
    // Switched off before the size is looked at, so exactly one record is expected, that of the
    // child. It must have been written although the child's own limit for files was 0.
    CHECK(acct(nullptr) == 0);
    CHECK(stat("records", &status) == 0 && status.st_size == sizeof(acct_record));
    CHECK(unlink("records") == 0);
}

/* More than fit into any cache of positions, and some go while the folder is read. */
static void read_large_folder()
{
    constexpr int many = 10000;
    static bool seen[many];
    char name[100];

    CHECK(mkdir("large", 0755) == 0 && chdir("large") == 0);
    fill("../file", "");
    for (int i = 0; i < many; i++) {
        snprintf(name, sizeof(name), "%05d-with-a-name-that-is-not-short", i);
        // Links to a single file, so the folder becomes large without 10000 files.
        CHECK(link("../file", name) == 0);
        seen[i] = false;
    }
    DIR *directory = opendir(".");
    int count = 0, twice = 0;
    while (const dirent *entry = readdir(directory)) {
        if (entry->d_name[0] == '.')
            continue;
        int number = 0;
        for (int i = 0; i < 5; i++)
            number = 10 * number + entry->d_name[i] - '0';
        count++;
        twice += seen[number];
        seen[number] = true;
        // Removing the entry just read must neither hide another one nor bring one back; count and
        // twice show both.
        CHECK(unlink(entry->d_name) == 0);
    }
    closedir(directory);
    CHECK(count == many && twice == 0);
    CHECK(chdir("..") == 0 && rmdir("large") == 0 && unlink("file") == 0);
}

static int mount_error(const nfs_source &source)
{
    nfs_args args = source.args;
    return mount("nfs", "/dev", 0, &args, sizeof(args)) == 0 ? 0 : errno;
}

static void refuse_wrong_arguments()
{
    nfs_source source;
    CHECK(find_nfs_source("10.0.0.2:/run/root", &source) == 0);
    // Each wrong value is put right before the next one is tried, so that every error has a single
    // cause.
    source.args.sotype = SOCK_RAW;
    CHECK(mount_error(source) == EPROTOTYPE);
    source.args.sotype = SOCK_STREAM;
    source.server.sin_family = 99;
    CHECK(mount_error(source) == EAFNOSUPPORT);
    source.server.sin_family = AF_INET;
    source.args.fhsize = -4;
    CHECK(mount_error(source) == EINVAL);
    source.args.fhsize = 12;
    CHECK(mount_error(source) != 0);
}

/* Not even by who owns the folder. */
static void keep_root()
{
    struct stat status;
    CHECK(revoke("/mnt") == -1 && errno == EBUSY && stat("/mnt/.", &status) == 0);
}

// The order is partly free, but each step must remove what it has made: several of them count the
// names in this folder and expect none at the end.
static int use_files()
{
    CHECK(pathconf(".", PC_NAME_MAX) == 255); /* the server says more than anybody here can use */
    keep_root();
    refuse_wrong_arguments();
    remove_open_files();
    remove_emptied_folders();
    remove_long_files();
    remove_one_of_two_names();
    use_special_files();
    set_attributes();
    ask_with_other_groups();
    see_changes_of_others();
    watch_changes_of_others();
    record_how_a_process_ends();
    read_large_folder();
    return 0;
}

static void mount_server(const char *server, const char *folder)
{
    nfs_source source;
    // The result does not matter, as the folder may exist already; if it cannot be used, mount
    // fails below.
    mkdir(folder, 0755);
    CHECK(find_nfs_source(server, &source) == 0);
    CHECK(mount("nfs", folder, 0, &source.args, sizeof(source.args)) == 0);
}

// The descriptor is all that the caller has left; on the server the file lives on under a hidden
// name.
static int open_removed_file(const char *path)
{
    const int fd = open(path, O_RDWR | O_CREAT, 0644);
    CHECK(fd >= 0 && unlink(path) == 0);
    return fd;
}

static void remove_hidden_names(const char *folder)
{
    char path[100];
    DIR *directory = opendir(folder);
    while (const dirent *entry = readdir(directory))
        if (strncmp(entry->d_name, ".nfs", 4) == 0) {
            snprintf(path, sizeof(path), "%s/%s", folder, entry->d_name);
            CHECK(unlink(path) == 0);
        }
    closedir(directory);
}

/* Nobody can be reached there any more, and some wait for an answer still. */
static int leave_silent_server()
{
    both_wires wires;
    mount_server("10.0.0.2:/run/root", "/gone");
    mount_server("10.0.1.2:/run/root", "/near");
    int gone[4];
    for (int &fd : gone)
        fd = open_removed_file("/gone/file");
    const int used = open_removed_file("/gone/file");
    remove_hidden_names("/near"); /* nobody else will */
    // Opened after the cleaning, so their hidden names are still there when the connection is cut.
    const int near = open_removed_file("/near/file"), lost = open_removed_file("/near/lost");

    ifreq request = {};
    strcpy(request.ifr_name, "wire0");
    CHECK(ioctl(wires.network(), IFIOC_GETFLAGS, &request) == 0);
    // The flags are read first, so that only this one changes.
    request.ifr_flags &= ~IFF_UP;
    CHECK(ioctl(wires.network(), IFIOC_SETFLAGS, &request) == 0);
    /* Lost files cannot be closed, nor hidden names go, which is nothing to the other server. */
    for (const int fd : gone)
        lose(fd);
    lose(lost);
    poll(nullptr, 0, 1000);
    close(near);
    // Not forced: the server that still answers must be left in the normal way, even with a lost
    // file.
    CHECK(unmount("/near", 0) == 0);
    const pid_t users[] = {
        in_child([] { CHECK(access("/gone/file", 0) == -1 && errno == EIO); }),
        in_child([] { CHECK(open("/gone/new", O_RDWR | O_CREAT, 0644) == -1 && errno == EIO); }),
        in_child([] { CHECK(mkdir("/gone/folder", 0755) == -1 && errno == EIO); }),
    };
    // Gives the three children time to get stuck waiting for the silent server.
    poll(nullptr, 0, 20000);
    // Ends the waiting: the calls of the children have to return with EIO.
    CHECK(unmount("/gone", MNT_FORCE) == 0);
    // Closing a file whose mount is already gone must not wait for the server either.
    close(used);
    for (pid_t user : users)
        expect_success(user);
    return failed_checks;
}

int main()
{
    // The second part runs only if the first returned 0.
    return run_on_server(use_files) || leave_silent_server();
}
