/*
 * Reads and sets values below `vm` through old_sysctl(), as a program would by number; find()
 * looks the number up by name. One test checks which settings are refused, the other how much of a
 * record is copied out.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

/* Its number below `vm`; 0 if there is none. */
static int find(const char *name)
{
    const int vm = CTL_VM;
    return sysctl_child_number(&vm, 1, name);
}

static int read(const char *name, void *to, std::size_t *size)
{
    const int path[] = {CTL_VM, find(name)};
    return old_sysctl(path, 2, to, size, nullptr, 0, nullptr);
}

static int write(const char *name, int value)
{
    const int path[] = {CTL_VM, find(name)};
    return old_sysctl(path, 2, nullptr, nullptr, &value, sizeof(value), nullptr);
}

// -1 stands for a failed read, so this suits only values that are never negative.
static int value_of(const char *name)
{
    int value = -1;
    std::size_t size = sizeof(value);
    return read(name, &value, &size) == 0 ? value : -1;
}

KTEST(shares_of_memory_keep_within_their_limits)
{
    // The attempts build on each other: 11 for `filemin` is refused while `anonmin` is 80, and
    // accepted once that is 10.
    const struct {
        const char *name;
        int value, error;
    } attempts[] = {
        {"inactivepct", 101, EINVAL}, {"inactivepct", -1, EINVAL}, {"inactivepct", 50, 0},
        {"anonmin", 81, EINVAL},      {"anonmin", 80, 0},          {"filemin", 11, EINVAL},
        {"anonmin", 10, 0},           {"filemin", 11, 0},          {"filemin", 10, 0},
        {"inactivepct", 33, 0},       {"maxslp", 1, EPERM},
    };
    for (const auto &each : attempts) {
        int before = value_of(each.name);
        KCHECK(before >= 0);
        KCHECK_EQ(write(each.name, each.value), each.error);
        // A refused value must leave the old one in place.
        KCHECK_EQ(value_of(each.name), each.error ? before : each.value);
    }
}

KTEST(programs_get_as_much_of_a_record_as_they_know)
{
    static uvmexp_sysctl full;
    static unsigned char buffer[1000];
    std::size_t size = sizeof(full);

    KCHECK_EQ(read("uvmexp2", &full, &size), 0);
    KCHECK_EQ(size, 712);
    KCHECK_EQ(full.free, uvm_availmem(false));
    KCHECK_EQ(full.npages, uvmexp.npages);
    KCHECK_EQ(full.bootpages, uvmexp.bootpages);

    // What comes back is the smaller of room and record: 400 of 712 bytes, or 712 where there is
    // room for 1000.
    const struct {
        const char *name;
        std::size_t room, wanted;
    } reads[] = {{"uvmexp2", 400, 400}, {"uvmexp2", 1000, 712}, {"uvmexp", 100, 100},
                 {"uvmexp", 1000, 316}, {"vmmeter", 1000, 48},  {"loadavg", 1000, 16}};
    for (const auto &each : reads) {
        memset(buffer, 0xa5, sizeof(buffer));
        size = each.room;
        KCHECK_EQ(read(each.name, buffer, &size), 0);
        KCHECK_EQ(size, each.wanted);
        // The byte after the record must still have its filling; the first condition avoids
        // looking past the buffer.
        KCHECK(each.wanted == sizeof(buffer) || buffer[each.wanted] == 0xa5);
    }
}
