/*
 * Turns the name of a disk into its device and block device number, and a number back into its
 * device. Names go through parsedisk, which splits off a partition letter, looks up the rest with
 * finddevice, and lets disk_number build the number; getdisk puts the commands of the console
 * prompt in front of that. Both directions ask has_whole_units how a driver uses its minor
 * numbers, and must go on agreeing, or a number would lead back to another device.
 */
#include "dev/root/root_names.h"
#include "dev/disk/disklabel.h"
#include "dev/disk/wedge.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "dev/tree/deviter.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "lib/libkern/string.h"

static constexpr std::size_t NAME_SIZE = 16; /* of a device, with the NUL */

/* Wedges and flash memory: each unit is one piece, and the whole minor number is the unit. */
static bool has_whole_units(const char *driver)
{
    return strcmp(driver, "dk") == 0 || strcmp(driver, "flash") == 0;
}

bool uses_partitions(device *dev)
{
    return device_class(dev) == DV_DISK && !has_whole_units(device_cfdriver(dev)->cd_name);
}

// A device without partitions ignores the argument: unit 3 of "dk" gets minor 3 whatever the
// partition. On -1 the number is left untouched.
int disk_number(device *dev, int partition, dev_t *number)
{
    const int major = devsw_name2blk(device_xname(dev), nullptr, 0);
    if (major == -1)
        return -1;
    *number = uses_partitions(dev) ? MAKEDISKDEV(major, device_unit(dev), partition)
                                   : makedev(major, device_unit(dev));
    return 0;
}

/* The name in a reference to a wedge by name, or null. */
static const char *getwedgename(const char *text, std::size_t length)
{
    // The length tests refuse a prefix with nothing after it. The result points into the text and
    // runs to its NUL, not to the length, so the text has to end there.
    if (length > 6 && strncmp(text, "wedge:", 6) == 0)
        return text + 6;
    if (length >= 6 && strncasecmp(text, "NAME=", 5) == 0)
        return text + 5;
    return nullptr;
}

static device *finddevice(const char *name)
{
    const char *wedge = getwedgename(name, strlen(name));
    return wedge ? dkwedge_find_by_wname(wedge) : device_find_by_xname(name);
}

device *finddevice_of(dev_t number)
{
    const char *driver = devsw_blk2name(int(major(number)));
    if (!driver) {
        printf("unknown device major 0x%llx\n", static_cast<unsigned long long>(number));
        return nullptr;
    }
    char name[NAME_SIZE];
    // DISKUNIT drops the partition, so the number of sd1c leads to "sd1".
    const auto unit = has_whole_units(driver) ? minor(number) : unsigned(DISKUNIT(number));
    snprintf(name, sizeof(name), "%s%u", driver, unit);
    device *dev = finddevice(name);
    if (!dev)
        printf("device %s (0x%llx) not configured\n", name,
               static_cast<unsigned long long>(number));
    return dev;
}

// When nothing is found, the number keeps its old value; choose in setroot.cc relies on that. It
// is also untouched for a device that is neither a disk nor an interface.
device *parsedisk(const char *text, std::size_t length, int partition, dev_t *number)
{
    if (length == 0)
        return nullptr;
    device *dev;
    if (const char *wedge = getwedgename(text, length)) {
        dev = dkwedge_find_by_wname(wedge);
    } else {
        // A letter in range overrides the default partition: "sd0c" becomes "sd0" with partition
        // 2.
        const char last = text[length - 1];
        if (last >= 'a' && last < 'a' + MAXPARTITIONS) {
            partition = last - 'a';
            length--;
        }
        // Checked after the letter is gone, so 15 characters and the NUL just fit.
        if (length >= NAME_SIZE)
            return nullptr;
        char name[NAME_SIZE];
        strlcpy(name, text, length + 1);
        dev = finddevice(name);
    }
    if (!dev)
        return nullptr;
    if (device_class(dev) == DV_IFNET)
        *number = NODEV;
    else if (device_class(dev) == DV_DISK && disk_number(dev, partition, number) != 0)
        panic("parsedisk");
    return dev;
}

static void list_choices(bool for_dumps)
{
    printf("use one of:");
    for (device *dev : all_devices(DEVITER_F_ROOT_FIRST))
        if (uses_partitions(dev))
            printf(" %s[a-%c]", device_xname(dev), 'a' + MAXPARTITIONS - 1);
        else if (device_class(dev) == DV_DISK || (!for_dumps && device_class(dev) == DV_IFNET))
            printf(" %s", device_xname(dev));
    dkwedge_print_wnames();
    if (for_dumps)
        printf(" none");
    printf(" ddb halt reboot\n");
}

device *getdisk(const char *text, std::size_t length, int partition, dev_t *number, bool for_dumps)
{
    if (strcmp(text, "halt") == 0)
        kern_reboot(HOWTO_HALT, nullptr);
    if (strcmp(text, "reboot") == 0)
        kern_reboot(0, nullptr);
    // Null without a list of choices: the caller's loop simply prompts again once the debugger is
    // left.
    if (strcmp(text, "ddb") == 0) {
        console_debugger();
        return nullptr;
    }
    device *dev = parsedisk(text, length, partition, number);
    if (!dev)
        list_choices(for_dumps);
    return dev;
}
