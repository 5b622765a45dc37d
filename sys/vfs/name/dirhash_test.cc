/*
 * Checks which offsets the hash gives for a name, how gaps are kept and used up, and how
 * `dirhashsize` follows. The records are made up and lie 32 bytes apart, so a record's number also
 * gives its offset. The later tests look beyond one directory: which one loses its entries above
 * the limit, and how long a purge holds up other threads.
 */
#include "abi/dirent.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "vfs/name/dirhash.h"

static dirent record_of(unsigned i)
{
    dirent record = {};
    record.d_namlen = std::uint16_t(snprintf(record.d_name, sizeof record.d_name, "file%u", i));
    return record;
}

// Starts with a null `at` and passes each result back in, so that every candidate for the name is
// seen once.
static unsigned candidates(dirhash *dirh, const dirent &record, std::int64_t offset)
{
    unsigned found = 0;
    for (dirhash_entry *at = nullptr; dirhash_lookup(dirh, record.d_name, record.d_namlen, &at);)
        found += at->offset == offset;
    return found;
}

KTEST(names_and_gaps_of_a_directory)
{
    const std::uint32_t before = dirhashsize;
    dirhash *dirh = nullptr;
    dirhash_get(&dirh);
    // The second round enters the same records, which must neither count again nor take more
    // bytes.
    for (int again = 0; again < 2; again++)
        for (unsigned i = 0; i < 200; i++) {
            const dirent record = record_of(i);
            dirhash_enter(dirh, record.d_name, record.d_namlen, i * 32, 32, false);
        }
    KCHECK_EQ(dirh->num_files, 200u);
    KCHECK_EQ(dirhashsize, before + 200 * 32);
    dirh->flags |= DIRH_COMPLETE;
    const dirent unread = record_of(1000);
    // A record that was merely read adds nothing to a complete directory; below, `is_new` lets the
    // same name in.
    dirhash_enter(dirh, unread.d_name, unread.d_namlen, 1000 * 32, 32, false);
    KCHECK_EQ(candidates(dirh, unread, 1000 * 32), 0u);

    for (unsigned i = 0; i < 200; i += 2) {
        const dirent record = record_of(i);
        dirhash_remove(dirh, record.d_name, record.d_namlen, i * 32, 32);
    }
    for (unsigned i = 0; i < 200; i++)
        KCHECK_EQ(candidates(dirh, record_of(i), i * 32), i % 2);
    dirhash_entry *gap = nullptr;
    KCHECK(!dirhash_lookup_freed(dirh, 33, &gap));
    KCHECK(dirhash_lookup_freed(dirh, 32, &gap));
    const std::int64_t offset = gap->offset;
    // The new record takes one of the 100 gaps, so 99 stay and none of them has its offset.
    dirhash_enter(dirh, unread.d_name, unread.d_namlen, offset, 32, true);
    KCHECK_EQ(candidates(dirh, unread, offset), 1u);
    unsigned gaps = 0;
    for (gap = nullptr; dirhash_lookup_freed(dirh, 1, &gap); gaps++)
        KCHECK(gap->offset != offset);
    KCHECK_EQ(gaps, 99u);
    KCHECK(!dirhash_dir_isempty(dirh));
    dirhash_purge(&dirh);
    KCHECK(!dirh);
    KCHECK_EQ(dirhashsize, before);
}

KTEST(unused_directories_lose_their_names_first)
{
    const std::uint32_t limit = maxdirhashsize;
    // Room for 30 entries of 32 bytes. Three directories with 12 each make 36, and without the
    // second one 24 are left.
    maxdirhashsize = dirhashsize + 30 * 32;
    dirhash *directories[3] = {};
    for (unsigned d = 0; d < 3; d++) {
        dirhash_get(&directories[d]);
        for (unsigned i = 0; i < 12; i++) {
            const dirent record = record_of(i);
            dirhash_enter(directories[d], record.d_name, record.d_namlen, i * 32, 32, false);
        }
        directories[d]->flags |= DIRH_COMPLETE;
        if (d != 0)
            dirhash_put(directories[d]);
    }
    /* The first is the oldest, but in use. */
    KCHECK_EQ(directories[0]->num_files, 12u);
    KCHECK_EQ(directories[1]->num_files, 0u);
    // DIRH_COMPLETE must go with the entries, or the names lost would pass for names that do not
    // exist.
    KCHECK_EQ(directories[1]->flags, DIRH_PURGED);
    KCHECK_EQ(directories[2]->num_files, 12u);
    for (dirhash *&dirh : directories)
        dirhash_purge(&dirh);
    maxdirhashsize = limit;
}

KTEST(others_run_while_a_long_directory_goes)
{
    dirhash *dirh = nullptr;
    dirhash_get(&dirh);
    for (unsigned i = 0; i < 30000; i++) {
        const dirent record = record_of(i);
        dirhash_enter(dirh, record.d_name, record.d_namlen, i * 32, 32, false);
    }
    pause_watch others;
    dirhash_purge(&dirh);
    KCHECK(others.longest() < 5);
}
