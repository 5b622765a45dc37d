/* The choice of the root device where nobody is asked. */
#include "dev/disk/disklabel.h"
#include "dev/root/root.h"
#include "dev/root/root_names.h"
#include "dev/switch/conf.h"
#include "dev/switch/devsw.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static constinit cfdriver disk_cd = {.cd_name = "rdisk", .cd_class = DV_DISK};
static constinit cfattach disk_ca = {
    .ca_name = "rdisk",
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_attach = [](device *, device *, void *) {},
    .ca_detach = [](device *, int) { return 0; },
};
static constinit cfdriver *const drivers[] = {&disk_cd, nullptr};
static constinit cfattach *const disk_attachments[] = {&disk_ca, nullptr};
static constinit const cfattachinit_entry attachments[] = {{"rdisk", disk_attachments}, {}};
// FSTATE_STAR lets the one entry attach repeatedly with a new unit each time, which gives rdisk0
// and rdisk1.
static constinit cfdata table[] = {{"rdisk", "rdisk", 0, FSTATE_STAR, nullptr, 0, nullptr}, {}};
static constinit const cdevsw character = {.d_flag = D_DISK};
static constinit const bdevsw block = {.d_flag = D_DISK};

/* Two disks, and what was chosen before. */
class two_disks
{
public:
    // The device switch comes first, since disk_number needs a block major for "rdisk" before any
    // name can become a number.
    two_disks()
    {
        KCHECK_EQ(devsw_attach("rdisk", &block, &bmajor, &character, &cmajor), 0);
        KCHECK_EQ(config_init_component(drivers, attachments, table), 0);
        for (device *&disk : disks)
            disk = config_attach_pseudo(table);
    }
    // Undoes the constructor in reverse and resets what setroot changed, so that the next test
    // does not start from an old root.
    ~two_disks()
    {
        KCHECK_EQ(config_fini_component(drivers, attachments, table), 0);
        devsw_detach(&block, &character);
        rootspec = dumpspec = nullptr;
        root_device = nullptr;
        rootdev = dumpdev = dumpcdev = NODEV;
    }
    two_disks(const two_disks &) = delete;
    two_disks &operator=(const two_disks &) = delete;

    // With -1, devsw_attach picks free majors and stores them here for the expected numbers.
    int bmajor = -1, cmajor = -1;
    device *disks[2];
};

KTEST(names_tell_disk_and_partition)
{
    two_disks two;
    // The default partition is 3, which "rdisk0" gets. In "rdisk0p" the last letter gives 15,
    // while "q" is past the range and stays in the name. "rdisk" loses its "k" as a partition and
    // is looked up as "rdis". The name with many zeros is too long for the buffer even without its
    // letter.
    static constexpr struct {
        const char *name;
        int disk; /* -1: there is none */
        int partition;
    } cases[] = {
        {"rdisk0", 0, 3},      {"rdisk1", 1, 3},     {"rdisk1a", 1, 0},
        {"rdisk0p", 0, 15},    {"rdisk0q", -1, 0},   {"rdisk2", -1, 0},
        {"rdisk", -1, 0},      {"", -1, 0},          {"a", -1, 0},
        {"wedge:none", -1, 0}, {"NAME=none", -1, 0}, {"rdisk0000000000000a", -1, 0},
        {"rdisk00", -1, 0},    {"mainbus0b", 2, 0},
    };
    for (const auto &c : cases) {
        dev_t number = 4711;
        device *dev = parsedisk(c.name, strlen(c.name), 3, &number);
        // "mainbus0" exists but is no disk, so parsedisk returns it and leaves the 4711 in place.
        if (c.disk == 2) { /* no disk, and no number for it */
            KCHECK(dev != nullptr);
            KCHECK_EQ(number, 4711);
            continue;
        }
        KCHECK_EQ(dev, c.disk < 0 ? nullptr : two.disks[c.disk]);
        if (dev)
            KCHECK_EQ(number, MAKEDISKDEV(unsigned(two.bmajor), c.disk, c.partition));
    }
}

KTEST(root_and_dumps_are_on_the_disk_that_is_named)
{
    two_disks two;
    const int howto = boothowto;
    // A booted disk keeps the partition it is given, 4 in the second case. A rootspec without a
    // letter means partition 0, so the third case ignores both the booted disk and its 4.
    // "rdisk0g" gives 6. Dumps go to partition 1 of the root disk unless dumpspec is "none".
    const struct {
        const char *rootspec, *dumpspec;
        device *booted;
        int partition;
        int disk, root; /* what comes out */
        int dump;       /* -1: no dumps */
    } cases[] = {
        {nullptr, nullptr, two.disks[0], 0, 0, 0, 1},
        {nullptr, nullptr, two.disks[1], 4, 1, 4, 1},
        {"rdisk1", nullptr, two.disks[0], 4, 1, 0, 1},
        {"rdisk0g", "none", nullptr, 0, 0, 6, -1},
    };
    // With this flag set, setroot would ask on the console and the test would wait for a person.
    boothowto &= ~HOWTO_ASKNAME;
    for (const auto &c : cases) {
        // Set anew for each case, because setroot itself overwrites a null rootspec with bootspec.
        rootspec = c.rootspec;
        dumpspec = c.dumpspec;
        setroot(c.booted, c.partition);
        KCHECK_EQ(root_device, two.disks[c.disk]);
        KCHECK_EQ(rootdev, MAKEDISKDEV(unsigned(two.bmajor), c.disk, c.root));
        const bool dumps = c.dump >= 0;
        KCHECK_EQ(dumpdev, dumps ? MAKEDISKDEV(unsigned(two.bmajor), c.disk, c.dump) : NODEV);
        KCHECK_EQ(dumpcdev, dumps ? MAKEDISKDEV(unsigned(two.cmajor), c.disk, c.dump) : NODEV);
    }
    boothowto = howto;
}
