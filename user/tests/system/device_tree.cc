/*
 * The tree of devices, asked for in two ways, is the one that the kernel has told of on the
 * console. "device_tree busy" is for a kernel whose devices come and go meanwhile.
 */
#include "abi/drvctl.h"
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <unistd.h>

// Gathers the devices as pairs of name and parent from three sources: the kernel's log, the flat
// list from sysctl, and a walk from parent to children through /dev/drvctl. The three trees must
// agree, for root and again for user 1000 in a child. In between come property lists, wrong names
// and addresses, and buffers that are too small. With "busy" no trees are compared; instead each
// of 30 lists must be consistent in itself. main has to find the sysctl path before anything calls
// list_all.
constexpr unsigned MOST = 64, MAJOR = 167;

/* By its names alone. */
struct tree {
    unsigned count = 0;
    struct {
        char name[DEVICE_NAMESIZE], parent[DEVICE_NAMESIZE];
    } devices[MOST] = {};

    // The index of the device, or -1 if there is none of that name.
    int find(const char *name) const
    {
        for (unsigned i = 0; i < count; i++)
            if (strcmp(devices[i].name, name) == 0)
                return i;
        return -1;
    }
    void add(const char *name, const char *parent)
    {
        CHECK(count < MOST);
        strlcpy(devices[count].name, name, DEVICE_NAMESIZE);
        strlcpy(devices[count++].parent, parent, DEVICE_NAMESIZE);
    }
    // The order does not matter, as the sources list devices differently. Finding each device of
    // this tree in the other and comparing the counts is enough as long as no name occurs twice.
    bool same_as(const tree &other) const
    {
        for (unsigned i = 0; i < count; i++) {
            const int twin = other.find(devices[i].name);
            if (twin < 0 || strcmp(other.devices[twin].parent, devices[i].parent) != 0)
                return false;
        }
        return count == other.count;
    }
};

// Filled once by main with the numbers of hw.devices.
static int path[CTL_MAXNAME], path_length;

/* The number of records, or minus the error number. */
static int list_all(device_info *devices, std::size_t size)
{
    // size is the room in bytes before the call and the bytes filled after it.
    if (sysctl(path, path_length, devices, &size, nullptr, 0) != 0)
        return -errno;
    CHECK(size % sizeof(device_info) == 0);
    return size / sizeof(device_info);
}

/* A line of the log, such as "uhub0 at usb0: ..." or "mainbus0 (root)". */
static void follow(tree *told, char *line)
{
    // Must be looked for before the line is cut up, since strstr would stop at the first word's
    // new end.
    const bool without_driver = strstr(line, " not configured");
    char *words[3] = {line, nullptr, nullptr};
    // Cuts at the first two spaces. Where a line has fewer words, the pointers stop at its final
    // zero and give empty strings, so the comparisons below need no test for null.
    for (int i = 1; i < 3; i++) {
        words[i] = words[i - 1] + strcspn(words[i - 1], " ");
        if (*words[i])
            *words[i]++ = '\0';
    }
    // Turns "usb0: ..." into "usb0".
    words[2][strcspn(words[2], " :")] = '\0';
    if (strcmp(words[1], "(root)") == 0) {
        *told = {}; /* the text may begin with what an earlier run has left */
        told->add(words[0], "");
    } else if (strcmp(words[1], "at") == 0 && !without_driver) {
        told->add(words[0], words[2]);
    }
}

static void read_log(tree *told)
{
    int log[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting("kern.msgbuf", log, &node);
    std::size_t size = 0;
    CHECK(sysctl(log, length, nullptr, &size, nullptr, 0) == 0);
    // One byte more than the text, for the zero that ends a last line without a newline.
    auto *text = static_cast<char *>(malloc(size + 1));
    CHECK(text && sysctl(log, length, text, &size, nullptr, 0) == 0);

    for (char *line = text, *end; line < text + size; line = end + 1) {
        end = line;
        while (end < text + size && *end != '\n')
            end++;
        *end = '\0';
        // Skips to the closing bracket, then over it and the space behind it.
        if (*line == '[') /* the time */
            line += strcspn(line, "]") + 2;
        follow(told, line);
    }
    free(text);
}

// Returns 0 or the error number. The count is handed over even after an error, and starts as 0
// with the rest of the request.
static int ask(int fd, const char *name, device_info *children, unsigned room, unsigned *count)
{
    device_children request = {};
    strlcpy(request.dc_name, name, sizeof(request.dc_name));
    request.dc_buffer = unsigned(children);
    request.dc_room = room;
    const int error = ioctl(fd, DRVCTL_CHILDREN, &request) != 0 ? errno : 0;
    *count = request.dc_count;
    return error;
}

static void descend(int fd, const char *name, tree *found)
{
    // Each level of the recursion needs its own array, because its loop goes on after the levels
    // below have asked for theirs.
    device_info children[8];
    unsigned count;
    // The count tells how many children there are, not how many were stored, so more than 8 would
    // mean that some are missing here.
    CHECK(ask(fd, name, children, 8, &count) == 0 && count <= 8);
    for (unsigned i = 0; i < count; i++) {
        CHECK(strcmp(children[i].dev_parent, name) == 0);
        found->add(children[i].dev_name, name);
        descend(fd, children[i].dev_name, found);
    }
}

static void compare_trees(int fd)
{
    static device_info devices[MOST];
    static tree told, listed, found;
    // The trees are static and keep their contents; the child forked by main inherits full ones
    // and must begin with empty ones.
    told = listed = found = {};

    // The marks show up in the check of the padding below if the kernel leaves any byte behind a
    // name unwritten.
    memset(devices, '#', sizeof(devices));
    const int count = list_all(devices, sizeof(devices));
    for (int i = 0; i < count; i++) {
        const device_info &dev = devices[i];
        char name[32];
        strlcpy(name, dev.dev_driver, sizeof(name));
        // The new end is written first, because the digit then replaces the old one: "arbus" and
        // unit 0 give "arbus0". One digit is all that this can append.
        name[strlen(name) + 1] = '\0';
        name[strlen(name)] = '0' + dev.dev_unit;
        CHECK(strcmp(name, dev.dev_name) == 0 && dev.dev_state == DEVICE_ACTIVE);
        for (const auto &text : {dev.dev_name, dev.dev_parent, dev.dev_driver})
            for (unsigned at = strlen(text); at < DEVICE_NAMESIZE; at++)
                CHECK(text[at] == '\0');
        listed.add(dev.dev_name, dev.dev_parent);
    }
    read_log(&told);
    // The empty name stands for the top of the tree, so the walk begins with the devices that have
    // no parent.
    descend(fd, "", &found);
    // More than 5 devices are demanded so that trees which are all empty do not pass as equal.
    CHECK(count > 5 && listed.same_as(told));
    CHECK(found.same_as(told));
    print(count, " devices");
}

static void ask_for_properties(int fd)
{
    device_plist request = {"arbus0", {}};
    CHECK(ioctl(fd, DRVCTL_PROPERTIES, &request) == 0);
    // The kernel has mapped the text into this process, and the caller must unmap it. Its length
    // includes the final zero.
    auto *text = reinterpret_cast<char *>(request.dp_properties.pxr_addr);
    const unsigned length = request.dp_properties.pxr_len;
    CHECK(strlen(text) + 1 == length);
    for (const char *part : {"<key>device-driver</key>", "<string>arbus</string>",
                             "<string>mainbus0</string>", "<string>addr</string>"})
        CHECK(strstr(text, part));
    CHECK(munmap(text, length) == 0);
}

static void ask_nonsense(int fd)
{
    constexpr unsigned KERNEL = 0x80001000;
    static device_info devices[MOST];
    const auto space = unsigned(devices);
    // Near misses of mainbus0 show that names must match exactly. The last name is there to fill
    // the whole field, which the additional byte of the array makes possible.
    static constexpr char unknown[][DEVICE_NAMESIZE + 1] = {"nobody0", "mainbus", "mainbus00",
                                                            "mainbus0 ", "xxxxxxxxxxxxxxxx"};
    for (const auto &name : unknown) {
        // A name without a final zero inside the field is malformed; a shorter one is merely
        // unknown.
        const int expected = name[DEVICE_NAMESIZE - 1] ? EINVAL : ENXIO;
        device_children children = {{}, space, MOST, 0};
        device_plist properties = {};
        // memcpy and not strlcpy, which would put a zero at the end of the longest name.
        memcpy(children.dc_name, name, DEVICE_NAMESIZE);
        memcpy(properties.dp_name, name, DEVICE_NAMESIZE);
        CHECK(ioctl(fd, DRVCTL_CHILDREN, &children) == -1 && errno == expected);
        CHECK(ioctl(fd, DRVCTL_PROPERTIES, &properties) == -1 && errno == expected);
    }

    unsigned count;
    // With no room the null address is not used, and the call just counts.
    CHECK(ask(fd, "mainbus0", nullptr, 0, &count) == 0 && count >= 3);
    const unsigned all = count;
    for (const unsigned room : {1u, all - 1, all, all + 1, 0x04924925u, 0xffffffffu}) {
        memset(devices, '#', sizeof(devices));
        CHECK(ask(fd, "mainbus0", devices, room, &count) == 0 && count == all);
        // With 3 children and room for 1, the first record is written, the second keeps its marks,
        // and the count is still 3. Room beyond the number of children, however huge, changes
        // nothing.
        const unsigned filled = room < all ? room : all;
        CHECK(devices[filled - 1].dev_name[0] != '#' && devices[filled].dev_name[0] == '#');
    }
    // Null, the kernel's own memory, and an address so high that the records would run past the
    // end of the address space.
    for (const unsigned address : {0u, KERNEL, 0xfffffff0u})
        CHECK(ask(fd, "mainbus0", reinterpret_cast<device_info *>(address), all, &count) == EFAULT);
    CHECK(ioctl(fd, DRVCTL_CHILDREN + 2, &count) == -1 && errno == ENOTTY);

    std::size_t size = 0;
    CHECK(sysctl(path, path_length, nullptr, &size, nullptr, 0) == 0);
    memset(devices, '#', sizeof(devices));
    // One byte too few costs the last record alone: of 10 devices, 9 are stored although the call
    // fails.
    CHECK(list_all(devices, size - 1) == -ENOMEM);
    const unsigned last = size / sizeof(device_info) - 1;
    CHECK(devices[last - 1].dev_name[0] != '#' && devices[last].dev_name[0] == '#');
    CHECK(list_all(reinterpret_cast<device_info *>(KERNEL), size) == -EFAULT);
    CHECK(sysctl(path, path_length, nullptr, nullptr, devices, size) == -1 && errno == EPERM);
}

/* Whatever is listed hangs on something that stands before it, and there is one of each. */
static void look_while_devices_come_and_go(int fd)
{
    static device_info devices[MOST], children[MOST];
    // Opposite extremes, so that the first round sets both.
    int least = MOST, most = 0;

    for (int round = 0; round < 30; round++) {
        const int listed = list_all(devices, sizeof(devices));
        CHECK(listed > 0);
        least = listed < least ? listed : least;
        most = listed > most ? listed : most;
        tree seen;
        int suspended = 0, deactivated = 0;
        for (int i = 0; i < listed; i++) {
            const device_info &dev = devices[i];
            suspended += dev.dev_state == DEVICE_SUSPENDED;
            deactivated += dev.dev_state == DEVICE_DEACTIVATED;
            // Looked up before the device itself is added, so a parent that comes later in the
            // list counts as missing.
            CHECK(!dev.dev_parent[0] || seen.find(dev.dev_parent) >= 0);
            CHECK(seen.find(dev.dev_name) == -1);
            seen.add(dev.dev_name, dev.dev_parent);
        }
        CHECK(suspended == 1 && deactivated >= 1);
        // Takes one of the last four records in turn: of 10 devices those at 9, 8, 7, 6 and then 9
        // again. It may have gone since the list was made, hence ENXIO is as good as success.
        const device_info &any = devices[listed - 1 - round % 4];
        unsigned count;
        int error = ask(fd, any.dev_name, children, MOST, &count);
        CHECK(error == 0 || error == ENXIO);
        for (unsigned i = 0; i < count; i++)
            CHECK(strcmp(children[i].dev_parent, any.dev_name) == 0);

        device_plist request = {};
        memcpy(request.dp_name, any.dev_name, sizeof(request.dp_name));
        error = ioctl(fd, DRVCTL_PROPERTIES, &request) != 0 ? errno : 0;
        CHECK(error == 0 || error == ENXIO);
        if (error == 0) {
            auto *text = reinterpret_cast<char *>(request.dp_properties.pxr_addr);
            CHECK(strstr(text, any.dev_driver));
            CHECK(munmap(text, request.dp_properties.pxr_len) == 0);
        }
    }
    // If the number never changed, the rounds have not met any device coming or going.
    CHECK(most > least);
}

int main(int argc, char **argv)
{
    sysctlnode node;
    path_length = find_setting("hw.devices", path, &node);
    // An earlier run that was cut short may have left the node, so EEXIST will do.
    CHECK(mknod("/dev/drvctl", S_IFCHR | 0444, MAJOR << 8) == 0 || errno == EEXIST);
    const int fd = open("/dev/drvctl", O_RDONLY);
    CHECK(fd >= 0);

    if (argc > 1 && strcmp(argv[1], "busy") == 0) {
        look_while_devices_come_and_go(fd);
        unlink("/dev/drvctl");
        return failed_checks != 0;
    }
    compare_trees(fd);
    ask_for_properties(fd);
    ask_nonsense(fd);
    close(fd);

    /* Anybody may know. */
    const pid_t pid = started(fork());
    if (pid == 0) {
        CHECK(setuid(1000) == 0);
        // Opened anew after setuid, so that the right to open the device is tested too.
        compare_trees(open("/dev/drvctl", O_RDONLY));
        _exit(failed_checks != 0);
    }
    int status;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
    unlink("/dev/drvctl");
    return failed_checks != 0;
}
