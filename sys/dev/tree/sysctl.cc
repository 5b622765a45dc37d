/*
 * Answers sysctl requests about the console, the root device, the root partition and the drivers'
 * major numbers. The first three handlers work out a value at each call and leave the exchange
 * with the program to a common helper. The list of drivers is copied out here, record by record.
 * sysctl_kern_device_setup() enters all four handlers under CTL_KERN.
 */
#include "dev/tree/sysctl.h"
#include "abi/errno.h"
#include "dev/disk/disklabel.h"
#include "dev/root/root.h"
#include "dev/switch/cons.h"
#include "dev/switch/devsw_table.h"
#include "dev/tree/device.h"
#include "kern/sysctl/functions.h"
#include "lib/libkern/string.h"

int sysctl_consdev(const sysctl_request *r, const sysctlnode *node)
{
    dev_t number = cn_tab ? cn_tab->cn_dev : NODEV;
    auto low = std::uint32_t(number);
    // The size of the program's buffer chooses the form: the whole number, or its low 32 bits. Any
    // other size, 0 included, is an error.
    if (*r->oldlenp == sizeof(number))
        return sysctl_lookup_in(r, node, number);
    return *r->oldlenp == sizeof(low) ? sysctl_lookup_in(r, node, low) : EINVAL;
}

int sysctl_root_device(const sysctl_request *r, const sysctlnode *node)
{
    return sysctl_report_text(r, node, root_device ? device_xname(root_device) : "");
}

static int sysctl_kern_root_partition(const sysctl_request *r, const sysctlnode *node)
{
    int partition = DISKPART(rootdev);
    return sysctl_lookup_in(r, node, partition);
}

namespace
{

/* A driver's name and majors, as programs see them. */
struct kinfo_drivers {
    // Programs step through an array of these, so the layout is fixed: 4 + 4 + 24 = 32 bytes.
    std::int32_t d_cmajor;
    std::int32_t d_bmajor;
    char d_name[24];
};
static_assert(sizeof(kinfo_drivers) == 32);

} // namespace

/* Rows only ever come, so the list can be walked while it grows. */
static int sysctl_kern_drivers(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    // An upper bound, since rows without a name are counted here but left out below.
    if (!r->oldp) {
        *r->oldlenp = devsw_conversions() * sizeof(kinfo_drivers);
        return 0;
    }
    const std::size_t room = *r->oldlenp;
    std::size_t done = 0;
    int error = 0;
    const tree_unlocked open;
    for (int i = 0; error == 0 && i < devsw_conversions(); i++) {
        const devsw_conv row = devsw_conversion(i);
        if (!row.d_name)
            continue;
        // The initialiser zeroes the whole name, so no old bytes of the stack follow a short one.
        kinfo_drivers record = {.d_cmajor = row.d_cmajor, .d_bmajor = row.d_bmajor};
        strlcpy(record.d_name, row.d_name, sizeof(record.d_name));
        // `done` grows only by records that fitted, so the difference cannot wrap. With room for
        // 70 bytes two records are copied; the third finds 6 left and gives ENOMEM, with a
        // reported length of 64.
        error = room - done < sizeof(record)
                    ? ENOMEM
                    : sysctl_copyout(r->l, &record, r->oldp + done, sizeof(record));
        if (error == 0)
            done += sizeof(record);
    }
    *r->oldlenp = done;
    return error;
}

void sysctl_kern_device_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = 30,
         .name = "root_device",
         .type = CTLTYPE_STRING,
         .handler = sysctl_root_device},
        {.number = 54,
         .name = "consdev",
         .type = CTLTYPE_STRUCT,
         .size = sizeof(dev_t),
         .handler = sysctl_consdev},
        {.number = 74,
         .name = "root_partition",
         .type = CTLTYPE_INT,
         .size = sizeof(int),
         .handler = sysctl_kern_root_partition},
        {.number = 75, .name = "drivers", .type = CTLTYPE_STRUCT, .handler = sysctl_kern_drivers},
    };
    sysctl_create_items(CTL_KERN, items);
}
