/*
 * Checks how kern.hashstat answers a caller: with the size alone, with too small a buffer, for one
 * table picked by name, and with descriptions without counts. It registers a table of its own,
 * looks up the node's number once, and asks old_sysctl() as the kernel itself, reusing one path
 * whose last number it swaps.
 */
#include "kern/sysctl/hashstat.h"

#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "lib/libkern/string.h"
#include <span>

static int describe_table(hashstat_record *record, bool fill)
{
    strlcpy(record->hash_name, "test-table", sizeof(record->hash_name));
    if (fill)
        record->hash_size = 64;
    return 0;
}

KTEST(reports_fit_the_buffer)
{
    hashstat_register("test-table", describe_table);

    int name[] = {CTL_KERN, 0, CTL_QUERY};
    name[1] = sysctl_child_number(name, 1, "hashstat");
    KREQUIRE(name[1] != 0);

    std::size_t all = 0;
    KCHECK_EQ(old_sysctl(name, 2, nullptr, &all, nullptr, 0, nullptr), 0);
    KREQUIRE(all >= sizeof(hashstat_record) && all % sizeof(hashstat_record) == 0);

    hashstat_record got[2] = {};
    // One byte short of a record: not even a part of one may arrive.
    std::size_t length = sizeof(hashstat_record) - 1;
    KCHECK_EQ(old_sysctl(name, 2, got, &length, nullptr, 0, nullptr), ENOMEM);
    KCHECK_EQ(got[0].hash_name[0], 0);

    length = sizeof(got);
    // The table's name goes in as the new value, with its 0 counted: 10 characters and 1.
    KCHECK_EQ(old_sysctl(name, 3, got, &length, "test-table", 11, nullptr), 0);
    KCHECK_EQ(length, sizeof(hashstat_record));
    KCHECK_EQ(got[0].hash_size, 64);
    KCHECK_EQ(got[1].hash_name[0], 0);
    length = sizeof(got);
    KCHECK_EQ(old_sysctl(name, 3, got, &length, "nothing", 8, nullptr), ENOENT);
    KCHECK_EQ(length, 0);
    length = sizeof(got);
    // This form of query needs a name.
    KCHECK_EQ(old_sysctl(name, 3, got, &length, nullptr, 0, nullptr), EINVAL);

    /* Who only wants to know what there is gets no numbers, from none of them. */
    static hashstat_record described[16];
    name[2] = CTL_DESCRIBE;
    length = sizeof(described);
    KCHECK_EQ(old_sysctl(name, 3, described, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(length, all);
    for (const hashstat_record &record : std::span(described, length / sizeof(hashstat_record)))
        KCHECK(record.hash_name[0] && record.hash_size == 0 && record.hash_items == 0);
}
