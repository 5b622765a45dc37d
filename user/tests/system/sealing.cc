/*
 * Process 1 of a system that is sealed step by step. At each security level, and then at each
 * level of strictness about fingerprints, the superuser tries everything that is forbidden from
 * some level on.
 */
#include "abi/disk.h"
#include "abi/disklabel.h"
#include "abi/elf.h"
#include "abi/pciio.h"
#include "abi/scsi.h"
#include "abi/usb.h"
#include "abi/veriexec.h"
#include "as_user.h"
#include "check.h"
#include "marked.h"
#include <fcntl.h>
#include <initializer_list>
#include <sched.h>
#include <stdio.h>
#include <string.h>
#include <sys/extattr.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/module.h>
#include <sys/mount.h>
#include <sys/reboot.h>
#include <sys/stat.h>
#include <sys/swap.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <time.h>

// Runs two tables of attempts against a kernel that is tightened between the runs, and compares
// the outcome of each entry with what it expects at that level. main() makes the root writable,
// then seal() walks through values of kern.securelevel and ends at 0, from where
// check_fingerprints() raises kern.veriexec.strict. Files, flags and fingerprints have to be in
// place before the levels that forbid making them. ALWAYS is as low as the lowest level tried and
// NEVER is above the highest, so both work in a plain comparison.
constexpr int ALWAYS = -1, NEVER = 100;

// One entry covers both sides: below its level the attempt has to succeed, from it on it has to
// fail with exactly this error. With NEVER the error is not looked at and stands as 0.
struct attempt {
    const char *what;
    // Returns 0 if it was allowed, otherwise -1 with the reason in errno. Helpers that clean up
    // after a failure must therefore keep errno.
    int (*make)();
    int level; /* from which on it fails */
    int error;
};

// Only for settings that are an int, as the size of one is handed over. A name that is not found
// gives -1, just like a refusal.
static int set(const char *name, int value)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting(name, path, &node);
    return length < 0 ? -1 : sysctl(path, length, nullptr, nullptr, &value, sizeof(value));
}

// Opening is the whole test, so the descriptor is closed at once and success becomes 0. The mode
// matters only with O_CREAT.
static int opened(const char *path, int flags)
{
    const int fd = open(path, flags, 0755);
    return fd < 0 ? fd : close(fd);
}

/* What is allowed fails all the same, with that error. */
static int allowed_but(int error, int result)
{
    // For requests that cannot succeed even when permitted. Loading the absent module gives ENOSYS
    // at level 0, which becomes 0 here; at level 1 it gives EPERM, which stays -1 and leaves errno
    // for the comparison. An unexpected success counts as a failure, too.
    return result == -1 && errno == error ? 0 : -1;
}

static int control_module(int command, const void *argument)
{
    return modctl(command, const_cast<void *>(argument));
}

static int load_module()
{
    static const char name[] = "absent";
    // The address travels as an unsigned number, so it has to fit into 32 bits.
    static const modctl_load load = {unsigned(reinterpret_cast<std::uintptr_t>(name)), 0, 0, 0};
    return allowed_but(ENOSYS, control_module(MODCTL_LOAD, &load));
}

/* One of its own below "vendor", which goes again. */
static int change_tree(int operation)
{
    // The same node serves to create and to destroy. The table joins both with ?: in one attempt,
    // so nothing stays behind, and the entry after it, which only destroys, can count on ENOENT.
    sysctlnode node = {};
    node.sysctl_flags = SYSCTL_VERSION | CTLTYPE_INT | CTLFLAG_IMMEDIATE;
    node.sysctl_num = 50;
    memcpy(node.sysctl_name, "own", 4);
    const int path[] = {CTL_VENDOR, operation};
    return sysctl(path, 2, nullptr, nullptr, &node, sizeof(node));
}

/* By so many seconds. */
static int move_clock(int seconds, bool by_device)
{
    constexpr unsigned long CLOCKCTL_SETTIMEOFDAY = 0x80084305;
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    // The time is relative to now. Where everything is allowed, the table goes forward by 2
    // seconds and twice back by 1, which adds up to nothing; at level 2 only the step forward
    // remains.
    const timeval wanted = {now.tv_sec + seconds, now.tv_nsec / 1000};
    if (!by_device)
        return settimeofday(&wanted, nullptr);
    const struct {
        const timeval *time;
        const void *zone;
    } request = {&wanted, nullptr};
    const int fd = open("/dev/clockctl", O_RDWR);
    const int result = ioctl(fd, CLOCKCTL_SETTIMEOFDAY, &request);
    // close() may overwrite errno, and the caller compares the one from ioctl().
    const int error = errno;
    close(fd);
    errno = error;
    return result;
}

static int mount_on_root(int flags)
{
    ufs_mount_args args = {};
    // A new mount needs a device. /dev/null is no block device, so a permitted attempt stops with
    // ENOTBLK and mounts nothing over the root. An update names no device.
    if (!(flags & MNT_UPDATE))
        args.fspec = as_user_ptr("/dev/null");
    return mount("ffs", "/", flags, &args, sizeof(args));
}

static int name_core_file()
{
    constexpr int CORENAME = 1;
    // The process changes the name for itself only. The 8 bytes below are the 7 characters of
    // "%n.core" and the zero after them.
    const int path[] = {CTL_PROC, getpid(), CORENAME};
    return sysctl(path, 3, nullptr, nullptr, "%n.core", 8);
}

static int clock_of_first_process()
{
    timespec used;
    // The number of the process whose clock is wanted is part of the clock's number, here 1.
    return clock_gettime(CLOCK_PROCESS_CPUTIME_BIT | 1, &used);
}

/* What a device answers to a request. */
template <class Argument>
static int ask_device(const char *path, unsigned long command, Argument argument,
                      int flags = O_RDWR)
{
    const int fd = open(path, flags);
    // A failed open() passes for the answer, with its own errno. That has to be saved as well,
    // since closing descriptor -1 sets EBADF. The argument is a copy, so the device may write into
    // it.
    const int result = fd < 0 ? fd : ioctl(fd, command, &argument);
    const int error = errno;
    close(fd);
    errno = error;
    return result;
}

/* To the whole disk, by way of a part of it that nobody uses. A WRITE of no sectors. */
static int send_command(std::uint8_t command, int flags)
{
    scsi_request request = {.timeout = 10000, .cmdlen = 10};
    // The other bytes of the command stay 0, the number of sectors among them, so a permitted
    // write leaves the mounted disk as it was. Part b can still be opened for writing at level 1,
    // so a refusal there comes from the command and not from open().
    request.cmd[0] = command;
    return ask_device("/dev/rsd0b", SCIOC_COMMAND, request, flags);
}

/* To the root hub: whether it does as it is told does not matter here. */
static int send_usb_request(std::uint8_t type, std::uint8_t what)
{
    const usb_ctl_request request = {.ucr_addr = 1, .ucr_request = {type, what}};
    const int result = ask_device("/dev/usb0", USBIOC_REQUEST, request);
    // EIO means that the request got past the permission check and failed at the hub, which counts
    // as allowed.
    return result == -1 && errno == EIO ? 0 : result;
}

static int set_label()
{
    disklabel label;
    const int fd = open("/dev/rsd0b", O_RDONLY);
    // The label is read first and the same one is set again, so nothing moves when it is allowed.
    // Reading has to work at every level.
    CHECK(ioctl(fd, DIO_GETLABEL, &label) == 0 && close(fd) == 0);
    return ask_device("/dev/rsd0b", DIO_SETLABEL, label);
}

/* A part of the disk that lies over others, which it can only while nobody uses them. */
static int make_wedge()
{
    const dkwedge_info wedge = {.wname = "over", .offset = 64, .size = 64};
    // The sectors asked for lie in the whole disk, of which a part is mounted, hence EBUSY when it
    // is permitted.
    return allowed_but(EBUSY, ask_device("/dev/rsd0c", DIO_ADDWEDGE, wedge));
}

static int write_configuration()
{
    pcibus_conf_req request = {};
    const int fd = open("/dev/pci0", O_RDWR);
    // What is written back below is what was read here, so a permitted write does not change the
    // device's configuration.
    CHECK(ioctl(fd, PCIBUS_READ_CONF, &request) == 0 && close(fd) == 0);
    return ask_device("/dev/pci0", PCIBUS_WRITE_CONF, request);
}

static int swap_to(const char *path)
{
    // Swapping ends at once if it could begin, so that the next level starts without it. If it
    // could not, the first error is returned and nothing is switched off.
    return swapctl(SWAPCTL_ON, path, 0) ?: swapctl(SWAPCTL_OFF, path, 0);
}

static int dump_to(const char *path)
{
    return swapctl(SWAPCTL_DUMPDEV, path, 0) ?: swapctl(SWAPCTL_DUMPOFF, nullptr, 0);
}

/* Through a descriptor that can only read. */
static int map_memory(int protection, int later)
{
    const int fd = open("/dev/mem", O_RDONLY);
    void *page = mmap(nullptr, 8192, protection, MAP_SHARED, fd, 0);
    // There are two ways to the same refusal: with PROT_WRITE from the start mmap() has to fail,
    // with PROT_READ first it succeeds and mprotect() has to fail. Either one gives -1.
    const int result = page == MAP_FAILED ? -1 : mprotect(page, 8192, later);
    const int error = errno;
    if (page != MAP_FAILED)
        munmap(page, 8192);
    close(fd);
    errno = error;
    return result;
}

static int have_debugger_write()
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    // This setting is a text with commands for the debugger, so set(), which hands over an int,
    // does not serve here.
    const int length = find_setting("ddb.commandonenter", path, &node);
    return sysctl(path, length, nullptr, nullptr, "", 1);
}

static int set_attribute(const char *path)
{
    // Success is the number of bytes stored, here 1, and is turned into the 0 that the table
    // expects.
    return extattr_set_file(path, EXTATTR_NAMESPACE_USER, "name", "x", 1) == 1 ? 0 : -1;
}

static int delete_attribute(const char *path)
{
    // set_attribute() uses another name, so there is never one called "none", and a permitted
    // attempt ends with ENOATTR.
    return allowed_but(ENOATTR, extattr_delete_file(path, EXTATTR_NAMESPACE_USER, "none"));
}

// The entries run in this order at every level, so most undo what they did. The flags, for
// example, are taken and put back in one attempt, because the entries after it need /immutable and
// /growing as they were. Processes are hidden in one entry and shown in the next, which fails from
// level 1 on.
static constexpr attempt forbidden_by_securelevel[] = {
    {"write to the mounted disk", [] { return opened("/dev/rsd0a", O_RDWR); }, 1, EPERM},
    {"write to it by blocks", [] { return allowed_but(EBUSY, opened("/dev/sd0a", O_WRONLY)); }, 1,
     EPERM},
    {"read it", [] { return opened("/dev/rsd0a", O_RDONLY); }, NEVER, 0},
    {"write to the whole disk", [] { return opened("/dev/rsd0c", O_RDWR); }, 1, EPERM},
    {"write to it by a node of one's own", [] { return opened("/dev/own", O_RDWR); }, 1, EPERM},
    {"write to another part", [] { return opened("/dev/rsd0b", O_RDWR); }, 2, EPERM},
    {"write to it by a command", [] { return send_command(0x2a, O_RDWR); }, 1, EPERM},
    {"ask it by a command", [] { return send_command(0x00, O_RDONLY); }, NEVER, 0},
    {"write by requests to its bus", [] { return send_usb_request(0x21, 0x00); }, 1, EPERM},
    {"ask by them", [] { return send_usb_request(0x80, 0x00); }, NEVER, 0},
    {"move the parts of the disk", set_label, 1, EPERM},
    {"have the label written to", [] { return ask_device("/dev/rsd0b", DIO_LABELWRITABLE, 0); }, 1,
     EPERM},
    {"lay another part over them", make_wedge, 1, EPERM},
    {"swap to another part", [] { return swap_to("/dev/sd0b"); }, 2, EPERM},
    {"dump to the mounted part", [] { return dump_to("/dev/sd0a"); }, 1, EPERM},
    {"dump to another one", [] { return dump_to("/dev/sd0b"); }, 2, EPERM},
    {"write to memory", [] { return opened("/dev/mem", O_RDWR); }, 1, EPERM},
    {"write to what was swapped out", [] { return opened("/dev/drum", O_RDWR); }, 1, EPERM},
    {"map memory to write there", [] { return map_memory(PROT_WRITE, PROT_WRITE); }, ALWAYS,
     EACCES},
    {"map it and write later", [] { return map_memory(PROT_READ, PROT_WRITE); }, ALWAYS, EACCES},
    {"have a device write there", write_configuration, 1, EPERM},
    {"have the debugger write there", have_debugger_write, 1, EPERM},
    {"write to the kernel's", [] { return opened("/dev/kmem", O_WRONLY); }, 1, EPERM},
    {"read the kernel's", [] { return opened("/dev/kmem", O_RDONLY); }, NEVER, 0},
    {"write to /dev/null", [] { return opened("/dev/null", O_WRONLY); }, NEVER, 0},
    {"load a module", load_module, 1, EPERM},
    {"unload one", [] { return allowed_but(ENOENT, control_module(MODCTL_UNLOAD, "absent")); }, 1,
     EPERM},
    {"create a setting and delete it",
     [] { return change_tree(CTL_CREATE) ?: change_tree(CTL_DESTROY); }, 1, EPERM},
    {"delete a setting", [] { return allowed_but(ENOENT, change_tree(CTL_DESTROY)); }, 1, EPERM},
    {"let programs map address 0",
     [] { return set("vm.user_va0_disable", 0) ?: set("vm.user_va0_disable", 1); }, 1, EPERM},
    {"forward by senders' routes", [] { return set("net.inet.ip.forwsrcrt", 1); }, 1, EPERM},
    {"let users mount",
     [] { return set("vfs.generic.usermount", 1) ?: set("vfs.generic.usermount", 0); }, 1, EPERM},
    {"hide processes from users", [] { return set("security.curtain", 1); }, NEVER, 0},
    {"show them again", [] { return set("security.curtain", 0); }, 1, EPERM},
    {"take the flag from an immutable file",
     [] { return chflags("/immutable", 0) ?: chflags("/immutable", SF_IMMUTABLE); }, 1, EACCES},
    {"take it from one that only grows",
     [] { return chflags("/growing", 0) ?: chflags("/growing", SF_APPEND); }, 1, EACCES},
    {"write to an immutable file", [] { return opened("/immutable", O_WRONLY); }, ALWAYS, EPERM},
    {"swap to it", [] { return swap_to("/immutable"); }, ALWAYS, EPERM},
    {"change its mode", [] { return chmod("/immutable", 04755); }, ALWAYS, EPERM},
    {"change its owner", [] { return chown("/immutable", 1, 1); }, ALWAYS, EPERM},
    {"change its times", [] { return utimensat(AT_FDCWD, "/immutable", nullptr, 0); }, ALWAYS,
     EPERM},
    {"set an attribute of it", [] { return set_attribute("/immutable"); }, ALWAYS, EPERM},
    {"cut it", [] { return truncate("/immutable", 0); }, ALWAYS, EPERM},
    {"write accounts to it", [] { return acct("/immutable"); }, ALWAYS, EPERM},
    {"give it a second name", [] { return link("/immutable", "/second"); }, ALWAYS, EPERM},
    {"rename it", [] { return rename("/immutable", "/moved"); }, ALWAYS, EPERM},
    {"replace it", [] { return rename("/plain", "/immutable"); }, ALWAYS, EPERM},
    {"remove it", [] { return unlink("/immutable"); }, ALWAYS, EPERM},
    {"delete one", [] { return delete_attribute("/immutable"); }, ALWAYS, EPERM},
    {"cut one that only grows", [] { return truncate("/growing", 0); }, ALWAYS, EPERM},
    {"append to it", [] { return opened("/growing", O_WRONLY | O_APPEND); }, NEVER, 0},
    {"swap to it", [] { return swap_to("/growing"); }, ALWAYS, EPERM},
    {"set an attribute of it", [] { return set_attribute("/growing"); }, ALWAYS, EPERM},
    {"swap to any other", [] { return swap_to("/plain"); }, NEVER, 0},
    {"set an attribute of any other", [] { return set_attribute("/plain"); }, NEVER, 0},
    {"delete one", [] { return delete_attribute("/plain"); }, NEVER, 0},
    {"set the clock", [] { return move_clock(2, false); }, NEVER, 0},
    {"set it back", [] { return move_clock(-1, false); }, 2, EPERM},
    {"set it back by its device", [] { return move_clock(-1, true); }, 2, EPERM},
    {"mount", [] { return allowed_but(ENOTBLK, mount_on_root(0)); }, 2, EPERM},
    {"change a mount", [] { return mount_on_root(MNT_UPDATE); }, 2, EPERM},
    {"name core files", name_core_file, 2, EPERM},
    {"look at the first process", clock_of_first_process, 0, EPERM},
    {"lower the level", [] { return set("kern.securelevel", -2); }, ALWAYS, EPERM},
};

static int run(const char *path)
{
    // The second element ends the arguments and is at the same time an empty environment. If
    // execve() succeeds, it does not return, so only a process that may be replaced can call this.
    const char *const arguments[] = {path, nullptr};
    return execve(path, arguments, arguments + 1);
}

static int mapped_as_program(const char *path)
{
    const int fd = open(path, O_RDONLY);
    return mmap(nullptr, 4096, PROT_READ | PROT_EXEC, MAP_PRIVATE, fd, 0) == MAP_FAILED ? -1 : 0;
}

/* The program itself says with its status that it runs. */
static int run_changed()
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        run("/bin/changed");
        _exit(errno);
    }
    int status;
    waitpid(pid, &status, 0);
    // The status carries either the errno of a refused execve() or what the program itself
    // returned. A refusal gives -1 with EPERM; CHANGED_PROGRAM_RAN gives 0. A status of 0 would
    // mean that the program did not notice its change, and is a failure as well.
    errno = WEXITSTATUS(status);
    return errno == CHANGED_PROGRAM_RAN ? 0 : -1;
}

/* A program with a linker that has changed. How they get on with each other does not matter. */
static int run_linked()
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        run("/bin/linked");
        _exit(errno);
    }
    int status;
    waitpid(pid, &status, 0);
    // A program that a signal ended has been started, so that counts as allowed. Only an exit with
    // a status other than 0 is taken for the errno of execve().
    errno = WIFEXITED(status) ? WEXITSTATUS(status) : 0;
    return errno == 0 ? 0 : -1;
}

// Every copy of the program has the same contents, so one fingerprint serves for all entries. It
// must be read before ask_loader() is used. The last byte is never read into and stays 0, which
// ends the text.
static char fingerprint[64]; /* of the program "marked", in base 64 */

static int ask_loader(unsigned long command, const char *file, int type)
{
    char text[512];
    // The length is handed to the kernel as it is. snprintf() returns the full length even if the
    // text was cut, so text must be large enough for the longest path and fingerprint.
    const int length = snprintf(text, sizeof(text),
                                "<plist version=\"1.0\"><dict><key>file</key><string>%s</string>"
                                "<key>fp-type</key><string>sha256</string>"
                                "<key>fp</key><data>%s</data>"
                                "<key>entry-type</key><integer>%d</integer></dict></plist>",
                                file, fingerprint, type);
    prop_xml_ref request = {unsigned(reinterpret_cast<std::uintptr_t>(text)), unsigned(length)};
    const int fd = open("/dev/veriexec", O_RDWR);
    const int result = fd < 0 ? fd : ioctl(fd, command, &request);
    const int error = errno;
    close(fd);
    errno = error;
    return result;
}

static int remove_second_name()
{
    // The result does not matter. Once the removal has been refused, the second name remains, and
    // at the next level link() fails while unlink() still has something to remove.
    link("/bin/listed", "/bin/second");
    return unlink("/bin/second");
}

static int rename_listed()
{
    // The name is put back in the same attempt, as other entries and later levels look for
    // /bin/listed.
    return rename("/bin/listed", "/bin/moved") ?: rename("/bin/moved", "/bin/listed");
}

static int cut_listed()
{
    struct stat st;
    // Cutting it to the size that it has leaves the contents alone. Otherwise the fingerprint
    // would no longer match, and the listed program could not run at the next level.
    return stat("/bin/listed", &st) ?: truncate("/bin/listed", st.st_size);
}

// These expectations hold only while kern.securelevel is 0: part b has to be writable at any
// strictness, which securelevel 2 would forbid. Here, too, permitted attempts must leave
// /bin/listed with its name and contents.
static constexpr attempt forbidden_by_fingerprints[] = {
    {"run what is listed", [] { return run("/bin/listed"); }, NEVER, 0},
    {"run what has changed", run_changed, 1, EPERM},
    {"run what a changed program links", run_linked, 1, EPERM},
    {"run what is not listed", [] { return run("/bin/unlisted"); }, 2, EPERM},
    {"map what is listed to be run", [] { return mapped_as_program("/bin/listed"); }, 2, EPERM},
    {"open what is listed", [] { return opened("/bin/listed", O_RDONLY); }, NEVER, 0},
    {"open what has changed", [] { return opened("/bin/changed", O_RDONLY); }, 1, EPERM},
    {"open what is not listed", [] { return opened("/bin/unlisted", O_RDONLY); }, 3, EPERM},
    {"write to what is listed", [] { return opened("/bin/listed", O_RDWR); }, 2, EPERM},
    {"cut what is listed", cut_listed, 2, EPERM},
    {"take a second name from it", remove_second_name, 1, EPERM},
    {"rename it", rename_listed, 2, EPERM},
    {"create a file", [] { return opened("/tmp/new", O_WRONLY | O_CREAT | O_TRUNC); }, 3, EPERM},
    {"write to the disk", [] { return opened("/dev/rsd0a", O_RDWR); }, 2, EPERM},
    {"write to the whole disk", [] { return opened("/dev/rsd0c", O_RDWR); }, 2, EPERM},
    {"write to another part", [] { return opened("/dev/rsd0b", O_RDWR); }, NEVER, 0},
    {"write to memory", [] { return opened("/dev/mem", O_RDWR); }, 2, EPERM},
    {"load a fingerprint", [] { return ask_loader(VERIEXEC_LOAD, "/bin/again", 1); }, 1, EPERM},
    {"read one", [] { return ask_loader(VERIEXEC_QUERY, "/bin/listed", 0); }, NEVER, 0},
    {"be less strict", [] { return set("kern.veriexec.strict", -1); }, ALWAYS, EPERM},
};

// With level 2 in the entry, for example, 0 is expected at level 1 and the entry's error at levels
// 2 and 3.
template <class Attempts>
static void try_all(const Attempts &attempts, int level)
{
    print("level ", level);
    for (const attempt &a : attempts)
        expect_error(0, a.what, a.make, level >= a.level ? a.error : 0);
}

/* The program "marked". */
struct image {
    const char *contents;
    int size;
    int mark; /* where it stands */

    image()
    {
        struct stat st;
        const int fd = open("/bin/marked", O_RDONLY);
        CHECK(fd >= 0 && fstat(fd, &st) == 0);
        size = st.st_size;
        // The mapping outlives the descriptor and is kept, since copies are made from it until the
        // end. /bin/marked itself is never written to.
        contents = static_cast<char *>(mmap(nullptr, size, PROT_READ, MAP_PRIVATE, fd, 0));
        CHECK(contents != MAP_FAILED && close(fd) == 0);
        // Searches byte by byte for the first place where MARK stands. Afterwards mark is smaller
        // than size, which change() relies on.
        for (mark = 0; mark < size && memcmp(contents + mark, MARK, sizeof(MARK)) != 0; mark++)
            ;
        CHECK(mark < size);
    }
    void copy_to(const char *path) const
    {
        const int fd = open(path, O_WRONLY | O_CREAT, 0755);
        CHECK(fd >= 0 && write(fd, contents, size) == size && close(fd) == 0);
    }
    void change(const char *path) const
    {
        const int fd = open(path, O_RDWR);
        // One byte is replaced, so the size stays but the fingerprint no longer fits. It is no
        // error if the file cannot be opened: in race() the program may already be running, and
        // then it just stays as it was.
        CHECK(fd < 0 || (pwrite(fd, "x", 1, mark) == 1 && close(fd) == 0));
    }
};

/*
 * The program once more, with the last entry of its program header naming an interpreter; and as
 * that interpreter, which may lie anywhere.
 */
static void make_linked(const image &program)
{
    static const char linker[] = "/bin/linker";
    constexpr unsigned at = 0x1000; /* nothing is there */
    // The first five words of a 32-bit program header: type, offset in the file, two addresses and
    // the size there, which is 12 for "/bin/linker" with its zero. The rest of the old entry
    // stays.
    const std::uint32_t interpreter[] = {PT_INTERP, at, 0, 0, sizeof(linker)};
    const std::uint16_t type = ET_DYN;
    elf32_header header;
    memcpy(&header, program.contents, sizeof(header));
    // With a table at 52 and 4 entries of 32 bytes, the last one begins at 52 + 3 * 32 = 148.
    const unsigned last = header.e_phoff + (header.e_phnum - 1) * header.e_phentsize;

    program.copy_to("/bin/linked");
    program.copy_to(linker);
    // The fingerprint is entered while the linker is still an exact copy. The change of its type
    // further down then makes it a listed file that has changed.
    CHECK(ask_loader(VERIEXEC_LOAD, linker, VERIEXEC_INDIRECT) == 0);
    int fd = open("/bin/linked", O_RDWR);
    CHECK(pwrite(fd, interpreter, sizeof(interpreter), last) == sizeof(interpreter) &&
          pwrite(fd, linker, sizeof(linker), at) == sizeof(linker) && close(fd) == 0);
    fd = open(linker, O_RDWR);
    CHECK(pwrite(fd, &type, sizeof(type), offsetof(elf32_header, e_type)) == sizeof(type) &&
          close(fd) == 0);
}

static void give_way(int turns)
{
    // No turns at all if the number is 0 or negative. race() gives both sides opposite numbers, so
    // at most one of them waits.
    for (int i = 0; i < turns; i++)
        sched_yield();
}

/*
 * While the kernel checks a program, somebody changes it, a little later each time. That one is
 * checked, too, so at first it gets a lead.
 */
static void race(const image &program)
{
    constexpr int ROUNDS = 24;
    int refused = 0;
    char path[32];
    for (int i = 0; i < ROUNDS; i++) {
        snprintf(path, sizeof(path), "/bin/racing%d", i);
        program.copy_to(path);
        // Fingerprints can only be loaded at level 0, so all files are prepared before the level
        // rises. Each round needs its own file, as a changed one is of no use for the next.
        CHECK(ask_loader(VERIEXEC_LOAD, path, VERIEXEC_DIRECT | VERIEXEC_FILE) == 0);
    }
    // At level 1 a changed program is refused, but a listed one can still be opened for writing.
    // From level 2 on nobody could change it, and there would be no race.
    CHECK(set("kern.veriexec.strict", 1) == 0);
    for (int i = 0; i < ROUNDS; i++) {
        snprintf(path, sizeof(path), "/bin/racing%d", i);
        const pid_t pid = started(fork());
        if (pid == 0) {
            // In round 0 the child yields 12 times and the parent not at all; in round 12 neither
            // does; in round 23 the parent yields 11 times.
            give_way(ROUNDS / 2 - i);
            run(path);
            _exit(errno);
        }
        give_way(i - ROUNDS / 2);
        program.change(path);
        int status = -1;
        CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status));
        // Either the unchanged program ran, with status 0, or execve() was refused. A changed
        // program that ran has slipped past the check.
        CHECK(WEXITSTATUS(status) != CHANGED_PROGRAM_RAN);
        refused += WEXITSTATUS(status) != 0;
    }
    print("of ", ROUNDS, " programs ", refused, " were changed in time");
    // Both outcomes have to occur. Otherwise the changes came all too early or all too late, and
    // the moment of the check was not covered.
    CHECK(refused > 0 && refused < ROUNDS);
}

/* With as much as it takes to swap there. */
static void fill(const char *path)
{
    static const char text[1 << 16] = {};
    const int fd = open(path, O_WRONLY | O_CREAT, 0755);
    CHECK(write(fd, text, sizeof(text)) == sizeof(text) && close(fd) == 0);
}

static void seal()
{
    for (const char *path : {"/immutable", "/growing", "/plain"})
        fill(path);
    CHECK(mknod("/dev/own", S_IFCHR | 0600, 8 << 8) == 0 &&
          mknod("/dev/drum", S_IFCHR | 0600, 3 << 8) == 0);
    // Only after fill(), since neither file can be written to from the start once it has its flag.
    CHECK(chflags("/immutable", SF_IMMUTABLE) == 0 && chflags("/growing", SF_APPEND) == 0);
    // Process 1 also lowers the level, which the table's own attempt must never manage. Level -1
    // is there because looking at the first process is allowed only below 0. The last 0 leaves the
    // system open for check_fingerprints().
    for (const int level : {0, -1, 0, 1, 2, 0}) {
        CHECK(set("kern.securelevel", level) == 0);
        try_all(forbidden_by_securelevel, level);
    }
}

/* The console tells what was refused, and no name steers its terminal. */
static void try_strange_name()
{
    // The escape sequence would clear the screen if it reached a terminal unchanged.
    static constexpr char name[] = "/tmp/\33[2J";
    const timespec second = {1, 0};
    nanosleep(&second, nullptr); /* there are only so many messages a second */
    // Both calls are refused only at strictness 3, so this has to come after the last round of
    // check_fingerprints().
    CHECK(opened(name, O_WRONLY | O_CREAT) == -1 && rename("/bin/unlisted", name) == -1);

    std::size_t size = 0;
    const void *messages = read_setting("kern.msgbuf", &size);
    // Searched by its size and not as a text, so a zero byte among the messages does not end the
    // search early.
    CHECK(messages && !memchr(messages, '\33', size));
}

static void check_fingerprints()
{
    const int fd = open("/fingerprint", O_RDONLY);
    CHECK(read(fd, fingerprint, sizeof(fingerprint) - 1) > 0 && close(fd) == 0);
    const image program;
    for (const char *path : {"/bin/listed", "/bin/changed", "/bin/unlisted", "/bin/again"})
        program.copy_to(path);
    // /bin/unlisted gets no fingerprint, and /bin/again gets its one from an attempt in the table.
    for (const char *path : {"/bin/listed", "/bin/changed"})
        CHECK(ask_loader(VERIEXEC_LOAD, path, VERIEXEC_DIRECT | VERIEXEC_FILE) == 0);
    // Only after its fingerprint was loaded, so that file and fingerprint disagree.
    program.change("/bin/changed");
    make_linked(program);

    try_all(forbidden_by_fingerprints, 0);
    // Needs level 0 to load its fingerprints and leaves the system at level 1. The strictness
    // cannot be lowered again, so this has to stand between the two runs of the table.
    race(program);
    for (const int level : {1, 2, 3}) {
        CHECK(set("kern.veriexec.strict", level) == 0);
        try_all(forbidden_by_fingerprints, level);
    }
    try_strange_name();
}

int main()
{
    // The first process begins without open descriptors, so the console has to become 0, 1 and 2
    // in this order. Without it no result could be shown.
    if (open("/dev/console", O_RDWR) != 0 || dup(0) != 1 || dup(0) != 2)
        return 1;
    // Without MNT_RDONLY among the flags the update makes the root writable, which seal() needs
    // for its files and nodes.
    CHECK(mount_on_root(MNT_UPDATE) == 0);
    seal();
    check_fingerprints();
    // Nobody waits for the status of process 1, so the number of failed checks goes to the console
    // before the system halts.
    print("first process: ", failed_checks, " checks failed");
    reboot(HOWTO_HALT, nullptr);
    return 1;
}
