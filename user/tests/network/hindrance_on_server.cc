/*
 * Calls with memory that lies on a server, which says nothing. Others use the same files and the
 * same folder meanwhile, and start programs from there.
 */
#include "children.h"
#include "on_server.h"
#include <dirent.h>
#include <fcntl.h>
#include <string.h>
#include <sys/extattr.h>
#include <sys/mman.h>

// A file of the server is mapped as memory, and calls on a local disk get that memory as their
// buffer while the network loses everything. Another process has to finish its work on the same
// disk meanwhile; then the network returns and the call has to give its usual result. After that a
// process with much memory and unsaved changes is killed, and its memory has to be free although
// the server is silent. use_both() opens the files beforehand, so that children inherit them.
extern "C" int getdents(int fd, char *buffer, std::size_t) asm("__getdents30");

static constexpr int PAGE = 8192, PART = 65536, SPACE = EXTATTR_NAMESPACE_USER;
static int file, direct, served;
static char data[PART];

// The place of an entry also chooses its part of the mapping, so each call meets pages of its own
// that have not been fetched. "read" begins at the second byte, so its 8192 bytes touch two pages.
static constexpr struct {
    const char *what;
    int (*deed)(char *memory);
    int wanted;
} calls[] = {
    {"write", [](char *memory) { return int(pwrite(file, memory, PART, 0)); }, PART},
    {"write elsewhere", [](char *memory) { return int(pwrite(file, memory, PAGE, 9 * PART)); },
     PAGE},
    {"write directly", [](char *memory) { return int(pwrite(direct, memory, PAGE, 0)); }, PAGE},
    {"read", [](char *memory) { return int(pread(file, memory + 1, PAGE, 0)); }, PAGE},
    {"read directly", [](char *memory) { return int(pread(direct, memory, PAGE, 0)); }, PAGE},
    {"write to a server", [](char *memory) { return int(pwrite(served, memory, PAGE, 0)); }, PAGE},
    {"read a link", [](char *memory) { return int(readlink("/disk/link", memory, PAGE)); }, 4},
    {"set an attribute",
     [](char *memory) { return extattr_set_file("/disk/link", SPACE, "other", memory, 100); }, 100},
    {"get an attribute",
     [](char *memory) { return extattr_get_file("/disk/link", SPACE, "name", memory, 100); }, 5},
    {"list attributes",
     [](char *memory) { return extattr_list_file("/disk/link", SPACE, memory, 100); }, 5},
    {"list a folder",
     [](char *memory) {
         const int folder = open("/disk", O_RDONLY);
         return int(getdents(folder, memory, PAGE) > 0);
     },
     1},
};
static constexpr int CALLS = sizeof(calls) / sizeof(*calls);

// Works on the files and the folder that the waiting call uses. If that call kept one of them
// locked while its page is missing, this would wait too.
static void use_volume()
{
    char text[100];
    struct stat status;
    CHECK(pread(file, text, sizeof(text), 0) == sizeof(text));
    CHECK(pwrite(file, text, sizeof(text), PART) == sizeof(text));
    CHECK(fstat(file, &status) == 0 && fstat(direct, &status) == 0 &&
          stat("/disk/link", &status) == 0);
    CHECK(mkdir("/disk/new", 0755) == 0 && rmdir("/disk/new") == 0);
    CHECK(fsync(file) == 0);
}

// Looks every 100 ms, 50 times for 5 seconds. `status` stays -1 if the child is still running, so
// both a late and a failed child give false.
static bool ends(pid_t pid, int seconds)
{
    int status = -1;
    for (int tries = 10 * seconds; tries > 0 && waitpid(pid, &status, WNOHANG) == 0; tries--)
        poll(nullptr, 0, 100);
    return status == 0;
}

/* Calls whose memory has still to come from the server. */
static void call_with_missing_pages()
{
    const int fd = open("memory", O_RDWR | O_CREAT, 0644);
    CHECK(ftruncate(fd, CALLS * PART) == 0);
    char *const memory =
        static_cast<char *>(mmap(nullptr, CALLS * PART, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    CHECK(memory != MAP_FAILED);
    /* From behind, where nobody has read ahead. */
    for (int i = CALLS - 1; i >= 0; i--) {
        // The loss has to begin before the call, or its page would arrive at once. The pause of
        // 300 ms lets the call get stuck before the other process starts.
        command("loss 1");
        const pid_t caller =
            in_child([i, memory] { CHECK(calls[i].deed(memory + i * PART) == calls[i].wanted); });
        poll(nullptr, 0, 300);
        const pid_t other = in_child(use_volume);
        const bool free = ends(other, 5);
        // The caller can go on only when the server is heard again, so this comes before waiting
        // for it.
        command("loss 0");
        expect_success(caller);
        if (free)
            continue;
        print(calls[i].what, ": others wait");
        _exit(1);
    }
    CHECK(munmap(memory, CALLS * PART) == 0 && close(fd) == 0 && unlink("memory") == 0);
}

/* There is not enough for two. */
static void use_much_memory()
{
    // Volatile keeps the stores, though nobody reads them. One byte in each page is enough to make
    // the system provide it.
    static volatile char memory[60 << 20];
    for (unsigned at = 0; at < sizeof(memory); at += PAGE)
        memory[at] = 1;
}

/* When he is killed, neither he nor his memory waits for the server to have what he has changed. */
static void inherit_memory()
{
    int ready[2];
    char byte;
    CHECK(pipe(ready) == 0);
    const pid_t owner = in_child([&ready] {
        use_much_memory();
        CHECK(write(served, data, PART) == PART);
        write(ready[1], "", 1);
        pause();
    });
    // This leaves the owner with the last descriptor of the file, so it is closed for good when he
    // dies, with changes that cannot reach the server.
    close(served);
    // The byte comes when the memory is in use and the file is written. Only then may the network
    // fail.
    CHECK(read(ready[0], &byte, 1) == 1);
    command("loss 1");
    kill(owner, SIGKILL);
    poll(nullptr, 0, 1000);
    CHECK(waitpid(owner, nullptr, WNOHANG) == owner);
    // This succeeds only if the 60 MiB of the killed owner can be used again while the server is
    // still silent.
    CHECK(ends(in_child(use_much_memory), 20));
    command("loss 0");
}

static int use_both()
{
    mkdir("/disk", 0755);
    mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8);
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    CHECK(mount("ffs", "/disk", MNT_LOG, &args, sizeof(args)) == 0);
    file = open("/disk/file", O_RDWR | O_CREAT, 0644);
    CHECK(write(file, data, PART) == PART);
    direct = open("/disk/direct", O_RDWR | O_CREAT | O_DIRECT, 0644);
    CHECK(write(direct, data, PART) == PART);
    CHECK(symlink("file", "/disk/link") == 0);
    // The calls run from the last to the first, so attributes are listed before "other" is set.
    // The list is then one length byte and "name", 5 bytes in all.
    CHECK(extattr_set_file("/disk/link", SPACE, "name", "value", 5) == 5);
    served = open("served", O_RDWR | O_CREAT, 0644);

    call_with_missing_pages();
    inherit_memory();
    close(file);
    close(direct);
    CHECK(unlink("served") == 0 && unmount("/disk", 0) == 0);
    return failed_checks;
}

int main()
{
    return run_on_server(use_both);
}
