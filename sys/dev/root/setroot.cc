/* The choice of the root device, of the device for dumps, and of the root's type. */
#include "dev/disk/disklabel.h"
#include "dev/disk/wedge.h"
#include "dev/root/root.h"
#include "dev/root/root_names.h"
#include "dev/switch/cons.h"
#include "dev/switch/devsw.h"
#include "dev/tree/deviter.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mount.h"

#ifndef ROOTSPEC
#define ROOTSPEC nullptr
#endif

constinit const char *rootspec = ROOTSPEC;
constinit const char *bootspec = nullptr;
constinit const char *dumpspec = nullptr;
constinit device *root_device = nullptr;
constinit dev_t rootdev = NODEV;
constinit dev_t dumpdev = NODEV;
constinit dev_t dumpcdev = NODEV;
constinit const char *rootfstype = ROOT_FSTYPE_ANY;

static constexpr int SWAP_PARTITION = 1;
// Only the search without questions is limited by this; when it runs out, setroot turns to the
// console.
static constexpr int SECONDS_TO_APPEAR = 20;
// How long one wait for a key lasts before ask_for_root tries its disk again.
static constexpr int SECONDS_TO_TYPE = 10;

namespace
{

/* A line typed on the console. */
struct answer {
    char text[128];
    std::size_t length;

    void read() { length = static_cast<std::size_t>(cngetsn(text, sizeof(text))); }
    bool is(const char *word) const { return strcmp(text, word) == 0; }
};

} // namespace

/* The swap space of the root disk, or any other that there is. */
static device *choose_dump_device(device *root)
{
    // The text is only compared with "none". For any other setting the device comes from dumpdev,
    // which must already hold its number.
    if (dumpspec) {
        if (strcmp(dumpspec, "none") == 0 || dumpdev == NODEV)
            return nullptr;
        return finddevice_of(dumpdev);
    }
    if (uses_partitions(root)) {
        // Same disk, other partition: with the root on sd1a, dumps go to sd1b.
        dumpdev = MAKEDISKDEV(major(rootdev), DISKUNIT(rootdev), SWAP_PARTITION);
        return root;
    }
    // A root on a wedge or an interface has no partition b, so the first wedge that is marked as
    // swap serves.
    for (device *dev : all_devices(DEVITER_F_ROOT_FIRST))
        if (device_is_a(dev, "dk") && device_class(dev) == DV_DISK && dkwedge_is_swap(dev))
            return disk_number(dev, 0, &dumpdev) == 0 ? dev : nullptr;
    return nullptr;
}

// The dump argument counts only while HOWTO_ASKNAME is set, and null then means no dumps.
// Otherwise it is replaced by choose_dump_device, which is why unattended callers pass null.
static void setroot_dump(device *root, device *dump)
{
    if (!(boothowto & HOWTO_ASKNAME))
        dump = choose_dump_device(root);
    if (!dump) {
        dumpdev = dumpcdev = NODEV;
        // Ends the line that take_root began with "root on".
        aprint_normal("\n");
        return;
    }
    dumpcdev = devsw_blk2chr(dumpdev);
    aprint_normal(" dumps on %s", device_xname(dump));
    if (uses_partitions(dump))
        aprint_normal("%c", DISKPART(dumpdev) + 'a');
    aprint_normal("\n");
}

// Expects rootdev to be set already. When the device will not do, root_device stays null, and that
// keeps the loop in setroot going.
static void take_root(device *root, device *dump)
{
    if (!root || (device_class(root) != DV_DISK && device_class(root) != DV_IFNET)) {
        printf("can't determine root device\n");
        return;
    }
    aprint_normal("root on %s", device_xname(root));
    if (uses_partitions(root))
        aprint_normal("%c", DISKPART(rootdev) + 'a');
    root_device = root;
    setroot_dump(root, dump);
}

/*
 * Until somebody types, the kernel goes on looking: after a power cut, a disk or a server may need
 * longer than this machine.
 */
static device *ask_for_root(device *booted, int partition)
{
    char usual[20] = ""; /* the device may go meanwhile */
    if (booted) {
        const char letter[2] = {uses_partitions(booted) ? char(partition + 'a') : '\0'};
        snprintf(usual, sizeof(usual), "%s%s", device_xname(booted), letter);
    }
    // Both a rootspec and the usual name may carry their own letter, so the search below passes 0
    // as the default partition.
    const char *wanted = rootspec ? rootspec : usual;

    for (bool attended = false;;) {
        printf("root device");
        if (booted)
            printf(" (default %s)", usual);
        printf(": ");
        // Each round waits for a key and then looks for the disk once. After the first key,
        // attended stays true and the kernel no longer chooses by itself, even if the answer is
        // wrong.
        while (!attended && !(attended = cnwait(SECONDS_TO_TYPE))) {
            if (device *dev = parsedisk(wanted, strlen(wanted), 0, &rootdev)) {
                printf("\n");
                // Tells ask_for_devices that nobody is there: it skips the other questions, and
                // setroot_dump picks the dump device.
                boothowto &= ~HOWTO_ASKNAME;
                return dev;
            }
        }
        answer a;
        a.read();
        if (a.length == 0 && booted)
            a.length = strlcpy(a.text, usual, sizeof(a.text));
        // An asterisk changes the default partition to the swap one: "sd0*" means sd0b. If that
        // finds nothing, the name without the asterisk goes on to getdisk, which lists the
        // choices.
        if (a.length > 0 && a.text[a.length - 1] == '*') {
            a.text[--a.length] = '\0';
            if (device *dev = parsedisk(a.text, a.length, SWAP_PARTITION, &rootdev))
                return dev;
        }
        if (device *dev = getdisk(a.text, a.length, partition, &rootdev, false))
            return dev;
    }
}

static device *ask_for_dump(device *root)
{
    device *usual = uses_partitions(root) ? root : nullptr;
    for (;;) {
        printf("dump device");
        if (usual)
            printf(" (default %sb)", device_xname(usual));
        printf(": ");
        answer a;
        a.read();
        // Clears the number from an earlier round, as getdisk leaves it alone when it finds
        // nothing.
        dumpdev = NODEV;
        if (a.length == 0) {
            if (usual)
                dumpdev = MAKEDISKDEV(major(rootdev), DISKUNIT(rootdev), SWAP_PARTITION);
            return usual;
        }
        if (a.is("none"))
            return nullptr;
        if (device *dev = getdisk(a.text, a.length, SWAP_PARTITION, &dumpdev, true))
            return dev;
    }
}

/* A type that can be the root, by name; its record is never taken away. */
static const char *find_root_type(const char *name)
{
    vfsops *ops = vfs_getopsbyname(name);
    if (!ops)
        return nullptr;
    // A type without vfs_mountroot counts as not found, so it is neither offered nor accepted.
    const char *found = ops->vfs_mountroot ? ops->vfs_name : nullptr;
    vfs_delref(ops);
    return found;
}

static void list_root_types()
{
    printf("use one of: generic");
    mutex_guard guard(vfs_list_lock);
    for (const vfsops &ops : vfs_list)
        if (ops.vfs_mountroot)
            printf(" %s", ops.vfs_name);
    printf(" ddb halt reboot\n");
}

static void ask_for_type()
{
    const char *usual = find_root_type(rootfstype);
    for (;;) {
        printf("file system (default %s): ", usual ? usual : "generic");
        answer a;
        a.read();
        if (a.is("halt"))
            kern_reboot(HOWTO_HALT, nullptr);
        if (a.is("reboot"))
            kern_reboot(0, nullptr);
        // After the debugger, "ddb" falls through to the lookup, is no type, and so brings the
        // list and the prompt again.
        if (a.is("ddb"))
            console_debugger();
        // An empty line means "generic" only when there is no usual type; otherwise the next test
        // leaves rootfstype as it is.
        if (a.length == 0 ? !usual : a.is("generic")) {
            rootfstype = ROOT_FSTYPE_ANY;
            return;
        }
        if (a.length == 0)
            return;
        if (const char *type = find_root_type(a.text)) {
            rootfstype = type;
            return;
        }
        list_root_types();
    }
}

static void ask_for_devices(device *booted, int partition)
{
    device *root = ask_for_root(booted, partition);
    // Looked at only after ask_for_root, which may have cleared the flag.
    if (!(boothowto & HOWTO_ASKNAME)) {
        take_root(root, nullptr);
        return;
    }
    device *dump = ask_for_dump(root);
    ask_for_type();
    take_root(root, dump);
}

static void choose(device *booted, int partition)
{
    device *root;
    if (!rootspec) {
        root = booted;
        if (root)
            disk_number(root, partition, &rootdev);
    } else {
        root = parsedisk(rootspec, strlen(rootspec), 0, &rootdev);
        // A rootspec that names no device can still be served by a number already in rootdev.
        if (!root && rootdev != NODEV)
            root = finddevice_of(rootdev);
    }
    take_root(root, nullptr);
}

void setroot(device *booted, int partition)
{
    // An existing rootspec wins over bootspec and keeps its rootdev; without one, an old number
    // must not survive.
    if (!rootspec) {
        rootdev = NODEV;
        rootspec = bootspec;
    }
    if (!rootspec && !booted)
        boothowto |= HOWTO_ASKNAME;

    /* A disk may take its time to appear. */
    const time_t deadline = time_uptime + SECONDS_TO_APPEAR;
    root_device = nullptr;
    while (!root_device) {
        if (boothowto & HOWTO_ASKNAME) {
            ask_for_devices(booted, partition);
            continue;
        }
        choose(booted, partition);
        if (root_device)
            return;
        // One try each second for about 20 seconds, then the question on the console. If that
        // brings no usable root, the loop goes on.
        if (time_uptime < deadline)
            kpause("root", false, hz, nullptr);
        else
            boothowto |= HOWTO_ASKNAME;
    }
}
