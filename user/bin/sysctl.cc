/* sysctl [-aw] [NAME[=VALUE]]...: settings of the kernel, all of them or all below a name */
#include "abi/loadavg.h"
#include "abi/uvmexp.h"
#include "calendar.h"
#include "numbers.h"
#include "options.h"
#include <climits>
#include <errno.h>
#include <sys/sysctl.h>
#include <time.h>

static void print_memory(const void *record)
{
    auto *memory = static_cast<const uvmexp *>(record);
    // With pages of 4096 bytes this is 256, and each count of pages divided by it gives MiB,
    // rounded down.
    const int pages = (1 << 20) / memory->pagesize; /* of a MiB */

    printf("%d of %d MiB free, %d of %d MiB swap in use", memory->free / pages,
           memory->npages / pages, memory->swpginuse / pages, memory->swpages / pages);
}

static void print_load(const void *record)
{
    auto *load = static_cast<const loadavg *>(record);

    const char *before = "";
    for (const std::uint32_t average : load->ldavg) {
        // The averages are whole numbers in units of 1/fscale. With an fscale of 2048, 3072
        // becomes 150 hundredths and is printed as 1.50.
        const unsigned hundredths = average * 100 / load->fscale;
        printf("%s%u.%02u", before, hundredths / 100, hundredths % 100);
        before = " ";
    }
}

static void print_start(const void *record)
{
    // Of the record only the whole seconds are used, so the age is in whole seconds too.
    const long long start = static_cast<const timespec *>(record)->tv_sec;
    timespec now;

    clock_gettime(CLOCK_REALTIME, &now);
    printf("%s, %lld seconds ago", time_text(start), now.tv_sec - start);
}

/* What people ask for; other records are for programs. */
static constexpr struct {
    // The full name with its dots, as print_record compares all of it.
    const char *name;
    // Gets the record as the kernel gave it, and prints neither the name nor the end of the line;
    // print_record does both.
    void (*print)(const void *record);
} records[] = {
    {"kern.boottime", print_start},
    {"vm.loadavg", print_load},
    {"vm.uvmexp", print_memory},
};

// `record` is looked at only if its name is in `records`. Of others only the size is told, so null
// will do for them.
static void print_record(const char *name, const void *record, std::size_t size)
{
    for (const auto &known : records)
        if (strcmp(known.name, name) == 0) {
            printf("%s = ", name);
            known.print(record);
            printf("\n");
            return;
        }
    printf("%s: a record of %u bytes\n", name, unsigned(size));
}

/* False: the kernel refuses, or there is more than anybody wants to read. */
static bool print_value(const int *path, unsigned length, const sysctlnode &node, const char *name)
{
    static union {
        char text[4096];
        int number;
        long long large;
        bool truth;
    } value;
    // One byte is kept back for the zero that is put behind a string below. A larger value makes
    // sysctl fail.
    std::size_t size = sizeof(value) - 1;

    if (sysctl(path, length, &value, &size, nullptr, 0) != 0)
        return false;
    switch (node.sysctl_flags & SYSCTL_TYPEMASK) {
    case CTLTYPE_INT:
        if (strcmp(name, "kern.msgbuf") == 0) { /* the messages that dmesg prints */
            // Without a buffer, sysctl only tells the size. The null for the record is never read,
            // since this name is not in `records`.
            sysctl(path, length, nullptr, &size, nullptr, 0);
            print_record(name, nullptr, size);
            break;
        }
        printf(node.sysctl_flags & CTLFLAG_HEX        ? "%s = %#x\n"
               : node.sysctl_flags & CTLFLAG_UNSIGNED ? "%s = %u\n"
                                                      : "%s = %d\n",
               name, value.number);
        break;
    case CTLTYPE_QUAD:
        printf("%s = %lld\n", name, value.large);
        break;
    case CTLTYPE_BOOL:
        printf("%s = %d\n", name, value.truth);
        break;
    case CTLTYPE_STRING:
        // `size` is now what the kernel wrote, at most 4095, so this stays inside `text`.
        value.text[size] = '\0';
        printf("%s = %s\n", name, value.text);
        break;
    default:
        print_record(name, &value, size);
    }
    return true;
}

// Goes down the tree, each level putting the number of its current child at path[length] and
// calling itself with one more. All levels share `path`, so it needs room for the deepest name,
// and what is behind `length` is overwritten. Values that cannot be read are left out without a
// complaint.
static void print_all(int *path, unsigned length, const char *name)
{
    /* One record is 96 bytes, and the tree is not deep. */
    sysctlnode children[128];
    const int count = list_settings(path, length, children, 128);

    for (int i = 0; i < count; i++) {
        char whole[256];
        // Below kern, ostype becomes kern.ostype; at the top, where `name` is empty, there is no
        // dot before it.
        snprintf(whole, sizeof(whole), "%s%s%s", name, name[0] ? "." : "", children[i].sysctl_name);
        path[length] = children[i].sysctl_num;
        if ((children[i].sysctl_flags & SYSCTL_TYPEMASK) == CTLTYPE_NODE)
            print_all(path, length + 1, whole);
        else
            print_value(path, length + 1, children[i], whole);
    }
}

// Gives 0, or -1 with errno set, which main then uses for its complaint. The type of the setting
// decides how the text is read and how many bytes the kernel gets.
static int set(const int *path, unsigned length, const sysctlnode &node, const char *text)
{
    const unsigned type = node.sysctl_flags & SYSCTL_TYPEMASK;
    long long least = LLONG_MIN, most = LLONG_MAX, number;

    // The zero at the end goes along with the string.
    if (type == CTLTYPE_STRING)
        return sysctl(path, length, nullptr, nullptr, text, strlen(text) + 1);
    if (type == CTLTYPE_INT) {
        least = INT_MIN;
        // Settings shown in hex may use all 32 bits: 0xffffffff is accepted here and becomes the
        // int with the same bits below.
        most = node.sysctl_flags & CTLFLAG_HEX ? UINT_MAX : INT_MAX;
    } else if (type == CTLTYPE_BOOL) {
        least = 0;
        most = 1;
    } else if (type != CTLTYPE_QUAD) {
        // Folders of settings and records cannot be written as text.
        errno = EINVAL;
        return -1;
    }
    if (!read_number(text, least, most, &number, 0)) {
        errno = EINVAL;
        return -1;
    }
    // The kernel is given an object of the setting's own size, so the long long is first made into
    // an int or a bool.
    const int word = int(number);
    const bool truth = number != 0;
    if (type == CTLTYPE_INT)
        return sysctl(path, length, nullptr, nullptr, &word, sizeof(word));
    if (type == CTLTYPE_BOOL)
        return sysctl(path, length, nullptr, nullptr, &truth, sizeof(truth));
    return sysctl(path, length, nullptr, nullptr, &number, sizeof(number));
}

int main(int, char **names)
{
    int path[CTL_MAXNAME], status = 0;
    sysctlnode node;

    // Both flags are accepted but change nothing: a = is what sets a value, and no names means
    // all.
    options(names, "aw", "sysctl [-aw] [NAME[=VALUE]]...");
    if (!names[1])
        print_all(path, 0, "");
    while (char *name = *++names) {
        char *const value = strchr(name, '=');
        // Cuts the word in two, so that the name alone is looked up and appears in complaints.
        if (value)
            *value = '\0';
        const int length = find_setting(name, path, &node);
        // A value is set first and then read back below, so what is printed is what the kernel has
        // now.
        bool done = length != -1 && (!value || set(path, length, node, value + 1) == 0);
        if (done && (node.sysctl_flags & SYSCTL_TYPEMASK) == CTLTYPE_NODE)
            print_all(path, length, name);
        else if (done)
            done = print_value(path, length, node, name);
        if (!done) {
            warn("%s", name);
            status = 1;
        }
    }
    return status;
}
