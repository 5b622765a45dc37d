/*
 * What programs are told of devices: drivers, event counters, I/O statistics. The kernel's test
 * of the statistics runs this one, and has made up some of what it finds.
 */
#include "abi/sysctl.h"
#include "as_user.h"
#include "check.h"
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/module.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <unistd.h>

// Asks the kernel through sysctl and modctl, and checks the records that come back. Nearly
// everything lands in this one buffer, aligned for the 64-bit numbers that are read in place. The
// find functions search whatever answer came last, so their pointers are good until the buffer is
// filled again. The tests that read come first; after them modules are unloaded and loaded again,
// and at the end all physical memory is mapped.
alignas(8) static char answer[32768];

/* The length of the answer, or minus the error number. */
template <class... Number>
static int ask(std::size_t room, Number... path)
{
    const int name[] = {path...};
    // Lets callers see by a remaining '#' where the kernel has stopped writing.
    memset(answer, '#', sizeof(answer));
    return sysctl(name, sizeof...(path), answer, &room, nullptr, 0) ? -errno : int(room);
}

// A record of varying size: the group and the name follow each other from byte 28 on, each with
// its final zero, and run past the four bytes declared. length counts units of 8 bytes.
struct counter {
    std::uint64_t count, address, parent;
    unsigned char type, group_length, name_length, length;
    char strings[4];

    // For the group "test" this skips 4 letters and a zero, so the name starts at byte 33 of the
    // record.
    const char *name() const { return strings + group_length + 1; }
};

static const counter *find_counter(const char *group, const char *name, int size)
{
    // size is signed because ask returns errors as negative numbers; then nothing is searched and
    // the result is null.
    for (int at = 0; at < size;) {
        auto *c = reinterpret_cast<const counter *>(answer + at);
        if (strcmp(c->strings, group) == 0 && strcmp(c->name(), name) == 0)
            return c;
        // Records are padded to whole units: "test" and "busy" need 38 bytes and take 40, so
        // length is 5.
        at += c->length * 8;
    }
    return nullptr;
}

constexpr int KERN_EVCNT = 84, ANY = -1, INTERRUPTS = 1;

static void read_counters()
{
    int size = ask(sizeof(answer), CTL_KERN, KERN_EVCNT, ANY, 0);
    const counter *busy = find_counter("test", "busy", size);
    const counter *idle = find_counter("test", "idle", size);
    CHECK(busy && busy->count == 0x123456789 && busy->type == 1);
    CHECK(busy && busy->length * 8 == 40); /* 28 and two strings of 5 */
    const counter *built_in = find_counter("vmcmd", "calls", size);
    CHECK(built_in && built_in->count > 0);
    // A counter refers to its parent by the address that the parent's own record gives.
    CHECK(idle && idle->count == 0 && idle->parent == busy->address);
    CHECK(find_counter("busdma", "creates", size));
    CHECK(find_counter("cpu0", "int 5 (clock)", size));

    // A final 1 leaves out counters that are still zero. This overwrites the records that busy and
    // idle point to, so neither may be used from here on.
    size = ask(sizeof(answer), CTL_KERN, KERN_EVCNT, ANY, 1);
    CHECK(find_counter("test", "busy", size) && !find_counter("test", "idle", size));
    // Asking for one type leaves out idle even though zeros are wanted again.
    size = ask(sizeof(answer), CTL_KERN, KERN_EVCNT, INTERRUPTS, 0);
    CHECK(find_counter("test", "busy", size) && !find_counter("test", "idle", size));

    /* Whole records only, and how much room all would take. */
    CHECK(ask(100, CTL_KERN, KERN_EVCNT, INTERRUPTS, 0) == -ENOMEM);
    CHECK(answer[100] == '#');
    const int name[] = {CTL_KERN, KERN_EVCNT, INTERRUPTS, 0};
    std::size_t room = 0;
    // Without a buffer the kernel names the size of the present records and 1024 bytes on top.
    CHECK(sysctl(name, 4, nullptr, &room, nullptr, 0) == 0 && int(room) == size + 1024);

    // Neither a type 3 nor a final number 2 exists, and that is reported before the lack of room.
    CHECK(ask(100, CTL_KERN, KERN_EVCNT, 3, 0) == -EINVAL);
    CHECK(ask(100, CTL_KERN, KERN_EVCNT, 0, 2) == -EINVAL);
}

struct statistics {
    char name[16];
    int busy, zero;
    std::uint64_t transfers, seeks, bytes;
    unsigned times[6];
    std::uint64_t read, bytes_read, written, bytes_written;
    unsigned more_times[6];
};
// The records are read straight out of the answer, so the members must add up to the kernel's
// layout without padding.
static_assert(sizeof(statistics) == 128);

constexpr int HW_DISKNAMES = 8, HW_IOSTATS = 9, HW_IOSTATNAMES = 15;

static void read_statistics()
{
    // The length leaves out the final zero, which is written all the same, as strcmp relies on it.
    CHECK(ask(sizeof(answer), CTL_HW, HW_DISKNAMES) == 7 && strcmp(answer, "td0 td1") == 0);
    // Room for 4 holds "td0" and its zero. The second name is dropped whole, not cut, and the
    // fifth byte stays untouched.
    CHECK(ask(4, CTL_HW, HW_DISKNAMES) == 3 && memcmp(answer, "td0\0#", 5) == 0);
    CHECK(ask(sizeof(answer), CTL_HW, HW_IOSTATNAMES) == 14);
    CHECK(strcmp(answer, "td0 server td1") == 0);

    auto *record = reinterpret_cast<const statistics *>(answer);
    CHECK(ask(sizeof(answer), CTL_HW, HW_IOSTATS, int(sizeof(statistics))) == 3 * 128);
    CHECK(strcmp(record[0].name, "td0") == 0 && record[0].busy == 0 && record[0].seeks == 1);
    CHECK(record[0].transfers == 1 && record[0].bytes_read == 4096 && record[0].written == 0);
    CHECK(strcmp(record[1].name, "server") == 0 && record[1].busy == 1);
    // The sum is 6442450941, too much for 32 bits, so a counter that wraps would be noticed.
    CHECK(record[2].bytes == 3 * 0x7fffffffull && record[2].written == 3);

    /* An older program knows less of a record, and a later one more. */
    CHECK(ask(sizeof(answer), CTL_HW, HW_IOSTATS, 48) == 3 * 48);
    // The first 48 bytes of a record reach from the name to the end of bytes; the next record
    // follows directly.
    CHECK(strcmp(answer + 48, "server") == 0);
    // Two records of 136 bytes take 272 of the 300, and a third does not fit. The kernel knows
    // just 128 bytes of each and leaves the other 8 as they were.
    CHECK(ask(300, CTL_HW, HW_IOSTATS, 136) == 2 * 136 && answer[128] == '#');
    CHECK(strcmp(answer + 136, "server") == 0);
}

// A number of -1 means that the driver has no device of that kind, as for "mem", which is no block
// device.
struct driver {
    int character, block;
    char name[24];
};

static const driver *find_driver(const char *name, int size)
{
    for (int at = 0; at < size; at += sizeof(driver)) {
        auto *d = reinterpret_cast<const driver *>(answer + at);
        if (strcmp(d->name, name) == 0)
            return d;
    }
    return nullptr;
}

static void read_drivers()
{
    constexpr int KERN_ROOT_DEVICE = 30, KERN_CONSDEV = 54, KERN_DRIVERS = 75;
    const int size = ask(sizeof(answer), CTL_KERN, KERN_DRIVERS);
    const driver *disk = find_driver("sd", size), *memory = find_driver("mem", size);
    CHECK(size > 0 && size % int(sizeof(driver)) == 0);
    CHECK(disk && disk->character == 8 && disk->block == 8);
    CHECK(memory && memory->character == 2 && memory->block == -1);
    // One record of 32 bytes fits into 40; the call fails, but nothing is written beyond that
    // record.
    CHECK(ask(40, CTL_KERN, KERN_DRIVERS) == -ENOMEM && answer[32] == '#');

    CHECK(ask(8, CTL_KERN, KERN_CONSDEV) == 8);
    CHECK(ask(4, CTL_MACHDEP, 1) == 4);
    CHECK(ask(5, CTL_MACHDEP, 1) == -EINVAL);
    CHECK(ask(16, CTL_KERN, KERN_ROOT_DEVICE) == 1); /* tests have none */
    int llsc = 0;
    CHECK(ask(4, CTL_MACHDEP, 4) == 4);
    memcpy(&llsc, answer, sizeof(llsc));
    CHECK(llsc == 1);
}

// Gives 0 or the error number, so that a result can be compared directly.
static int control(int command, void *argument)
{
    return modctl(command, argument) ? errno : 0;
}

static const modstat *find_module(const char *name, int count)
{
    // The answer to MODCTL_STAT begins with the number of modules in 4 bytes; the records follow
    // it.
    auto *records = reinterpret_cast<const modstat *>(answer + 4);
    for (int i = 0; i < count; i++)
        if (strcmp(records[i].ms_name, name) == 0)
            return &records[i];
    return nullptr;
}

static void list_modules()
{
    struct {
        void *base;
        unsigned length;
    } buffer = {answer, 0};
    // A length of 0 just asks for the size of the whole answer, which comes back in the same
    // member.
    CHECK(control(MODCTL_STAT, &buffer) == 0);
    const unsigned all = buffer.length;
    buffer.length = all;
    CHECK(control(MODCTL_STAT, &buffer) == 0 && buffer.length == all);

    int count;
    memcpy(&count, answer, sizeof(count));
    const modstat *ground = find_module("sysmon", count), *user = find_module("sysmon_wdog", count);
    CHECK(ground && ground->ms_refcnt == 1 && ground->ms_reqoffset == 0);
    CHECK(user && user->ms_refcnt == 0 && user->ms_class == 3);
    // The names of required modules stand behind the last record, and ms_reqoffset counts from
    // there. An offset of 0 means that nothing is required.
    const char *required = answer + 4 + count * sizeof(modstat);
    CHECK(user && strcmp(required + user->ms_reqoffset, "sysmon") == 0);

    memset(answer, '#', sizeof(answer));
    buffer.length = 4;
    // Room for the number alone is no error: the number is stored, no record is begun, and the
    // full size is still reported.
    CHECK(control(MODCTL_STAT, &buffer) == 0 && buffer.length == all && answer[4] == '#');
}

static void control_modules()
{
    char name[40] = "sysmon";
    // The request holds addresses as 32-bit numbers, not as pointers.
    const auto address = [](const void *p) {
        return unsigned(reinterpret_cast<std::uintptr_t>(p));
    };
    modctl_load load = {address(name), 0, 0, 0};

    CHECK(control(MODCTL_LOAD, &load) == EEXIST);
    // It cannot go while sysmon_wdog requires it.
    CHECK(control(MODCTL_UNLOAD, name) == EBUSY);
    char console[] = "cons";
    CHECK(control(MODCTL_UNLOAD, console) == EBUSY); /* whoever has it open */
    /* The cipher is in use without anybody having asked for its module. */
    char cipher[] = "aes", mode[] = "aes_ccm";
    CHECK(control(MODCTL_UNLOAD, mode) == 0 && control(MODCTL_UNLOAD, cipher) == EBUSY);
    // Puts back what was just unloaded. The flag is needed because a module sent away on request
    // is not loaded again without it.
    load = {address(mode), MODCTL_LOAD_FORCE, 0, 0};
    CHECK(control(MODCTL_LOAD, &load) == 0);
    load = {address(name), 0, 0, 0};
    // A length without an address for the properties.
    load.ml_propslen = 5;
    CHECK(control(MODCTL_LOAD, &load) == EINVAL);
    // One byte above 4096 is too long. With a length of 10 the size passes, and the contents are
    // what is refused.
    load = {address(name), 0, address(name), 4097};
    CHECK(control(MODCTL_LOAD, &load) == ENOMEM);
    load.ml_propslen = 10;
    CHECK(control(MODCTL_LOAD, &load) == EINVAL); /* no property list */
    char absent[] = "absent";
    load = {address(absent), 0, 0, 0};
    CHECK(control(MODCTL_LOAD, &load) == ENOSYS); /* nothing comes from files */
    load = {0x80001000, 0, 0, 0};
    CHECK(control(MODCTL_LOAD, &load) == EFAULT);
    // 39 letters and the zero that remains at the end: a proper string, but too long for a
    // module's name.
    memset(name, 'x', sizeof(name) - 1);
    CHECK(control(MODCTL_UNLOAD, name) == ENAMETOOLONG);
    CHECK(control(MODCTL_EXISTS, nullptr) == ENOSYS);
    CHECK(control(7, nullptr) == EINVAL);
}

static char clock_module[] = "clockctl";

/* Each that may go, and back again. Meanwhile its device is still there, and says no. */
static void send_modules_away()
{
    static constexpr char CLOCK[] = "/dev/clockctl";
    CHECK(mknod(CLOCK, S_IFCHR | 0600, 69 << 8) == 0);
    // Two descriptors, both of which must be closed before the module can go.
    const int once = open(CLOCK, O_RDWR), twice = open(CLOCK, O_RDWR);
    CHECK(once >= 0 && twice >= 0 && control(MODCTL_UNLOAD, clock_module) == EBUSY);
    close(once);
    close(twice);
    expect_error(1000, "unloading", [] { return modctl(MODCTL_UNLOAD, clock_module); }, EPERM);

    struct {
        void *base;
        unsigned length;
    } buffer = {answer, sizeof(answer)};
    CHECK(control(MODCTL_STAT, &buffer) == 0);
    int count, gone = 0;
    memcpy(&count, answer, sizeof(count));
    // The loop walks through this list in place, so nothing inside may fill the buffer again. The
    // list stays true because each module that goes is loaded again before the next is tried.
    auto *modules = reinterpret_cast<modstat *>(answer + 4);
    for (int i = 0; i < count; i++) {
        char *name = modules[i].ms_name;
        if (modules[i].ms_refcnt != 0)
            continue;
        // Some modules may refuse, but just for these reasons.
        if (const int error = control(MODCTL_UNLOAD, name)) {
            CHECK(error == EBUSY || error == EPERM || error == EOPNOTSUPP);
            continue;
        }
        gone++;
        if (strcmp(name, clock_module) == 0)
            CHECK(open(CLOCK, O_RDWR) == -1 && errno == ENXIO);
        modctl_load load = {unsigned(reinterpret_cast<std::uintptr_t>(name)), 0, 0, 0};
        // Once sent away, a module is refused to a plain request; the flag then brings it back.
        CHECK(control(MODCTL_LOAD, &load) == EPERM);
        load.ml_flags = MODCTL_LOAD_FORCE;
        CHECK(control(MODCTL_LOAD, &load) == 0);
    }
    // Without this the test would pass even if every module had refused.
    CHECK(gone > 5);

    int refusals = 0;
    char queues[][20] = {"bufq_disksort", "bufq_fcfs", "bufq_priocscan"};
    // Here none is loaded again in between, so the last one left has to refuse.
    for (char *name : queues)
        refusals += control(MODCTL_UNLOAD, name) == EBUSY;
    CHECK(refusals >= 1); /* a disk may still come */
    for (char *name : queues) {
        modctl_load load = {unsigned(reinterpret_cast<std::uintptr_t>(name)), MODCTL_LOAD_FORCE};
        // The result does not matter, since a module that refused to go is still loaded.
        control(MODCTL_LOAD, &load);
    }
    const int again = open(CLOCK, O_RDWR);
    CHECK(again >= 0);
    close(again);
    unlink(CLOCK);
}

/* Whoever has all memory mapped is in nobody's way. */
static void look_at_all_memory()
{
    constexpr int HW_PHYSMEM = 5, PAGE = 8192;
    CHECK(ask(sizeof(answer), CTL_HW, HW_PHYSMEM) == sizeof(unsigned));
    unsigned size;
    memcpy(&size, answer, sizeof(size));
    CHECK(mknod("/dev/mem", S_IFCHR | 0600, 2 << 8) == 0);
    const int fd = open("/dev/mem", O_RDONLY);
    // volatile keeps the compiler from dropping the reads below, whose values nobody uses.
    auto *memory = static_cast<const volatile char *>(
        mmap(nullptr, size, PROT_READ | PROT_EXEC, MAP_SHARED, fd, 0));
    CHECK(memory != MAP_FAILED);
    // Mapping alone need not enter any page; one read in each makes the kernel do so.
    for (unsigned at = 0; at < size; at += PAGE)
        memory[at];
    // Forking and ending a child must work while this process has all those pages mapped.
    expect_success(in_child([] {}));
    CHECK(munmap(const_cast<char *>(memory), size) == 0 && close(fd) == 0);
    CHECK(unlink("/dev/mem") == 0);
}

int main()
{
    read_counters();
    read_statistics();
    read_drivers();
    list_modules();
    control_modules();
    send_modules_away();
    look_at_all_memory();
    return failed_checks != 0;
}
