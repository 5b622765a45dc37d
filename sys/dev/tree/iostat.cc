/*
 * Keeps one record per transferring device on a global list and shows the records to programs
 * through sysctl. An owner reports each transfer with iostat_wait, if it queues, then iostat_busy
 * and iostat_unbusy; before a count changes, iostat_account charges the time since the last change
 * to the old count. The list lock guards the list, its count and the names, but not the counters.
 * The sysctl handlers walk the list under the read lock and copy out either names or fixed-layout
 * records. iostat_init must run before the first record is allocated, since it sets up that lock.
 */
#include "dev/tree/iostat.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/rwlock.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <utility>

static constinit tailq<io_stats, &io_stats::io_link> iostatlist;
static constinit krwlock iostatlist_lock = {};
static constinit int iostat_count = 0;

io_stats *iostat_alloc(io_stat_type type, void *parent, const char *name)
{
    auto *stats = kmem_new<io_stats>();
    stats->io_type = type;
    stats->io_parent = parent;
    // Cut to 15 characters and a NUL if longer; list_names and describe_io rely on the NUL being
    // there.
    strlcpy(stats->io_name, name, sizeof(stats->io_name));
    getmicrouptime(&stats->io_attachtime);

    rw_write_guard guard(iostatlist_lock);
    iostatlist.push_back(stats);
    iostat_count++;
    return stats;
}

// The record leaves the list under the write lock before it is freed, so no reader can be standing
// on it.
void iostat_free(io_stats *stats)
{
    {
        rw_write_guard guard(iostatlist_lock);
        if (iostat_count == 0)
            panic("iostat_free: iostat_count == 0");
        iostatlist.remove(stats);
        iostat_count--;
    }
    kmem_delete(stats);
}

// Names are not checked for duplicates, and the first match in the order of allocation is
// returned. The lock is dropped on return, so the caller must see to it that the record is not
// freed while in use.
io_stats *iostat_find(const char *name)
{
    KASSERT_TEXT(name != nullptr, "name != NULL");
    rw_read_guard guard(iostatlist_lock);
    for (io_stats &stats : iostatlist)
        if (strcmp(stats.io_name, name) == 0)
            return &stats;
    return nullptr;
}

void iostat_rename(io_stats *stats, const char *name)
{
    // The write lock is needed because readers compare and copy the names under the read lock.
    rw_write_guard guard(iostatlist_lock);
    strlcpy(stats->io_name, name, sizeof(stats->io_name));
}

// With a sum of 1.7 s, a time of 0.6 s and 3 times, the microseconds come to 700000 + 1800000 =
// 2500000: 2 s are carried and 500000 stay, which makes 3.5 s.
static void add_time(timeval *sum, const timeval &time, std::int64_t times)
{
    const std::int64_t microseconds = sum->tv_usec + time.tv_usec * times;
    sum->tv_sec += time.tv_sec * times + microseconds / 1000000;
    sum->tv_usec = static_cast<suseconds_t>(microseconds % 1000000);
}

/* The count is about to change: what passed since the stamp belongs to the old one. */
static void iostat_account(int count, timeval *stamp, timeval *sum, timeval *total,
                           const timeval &now)
{
    // The stamp moves even when the count is 0; otherwise the idle time would be charged to the
    // next transfer.
    const timeval passed = now - std::exchange(*stamp, now);
    if (count == 0)
        return;
    // Two transfers under way for 3 s add 6 s to `sum` but 3 s to `total`, so dividing the two
    // gives the mean number at work.
    add_time(sum, passed, count);
    add_time(total, passed, 1);
}

void iostat_wait(io_stats *stats)
{
    KASSERT(stats->io_wait >= 0);
    timeval now;
    getmicrouptime(&now);
    // The postfix increment hands over the old count, to which the time that has passed belongs.
    iostat_account(stats->io_wait++, &stats->io_waitstamp, &stats->io_waitsum, &stats->io_waittime,
                   now);
}

void iostat_busy(io_stats *stats)
{
    KASSERT(stats->io_wait >= 0);
    KASSERT(stats->io_busy >= 0);
    timeval now;
    getmicrouptime(&now);
    iostat_account(stats->io_wait, &stats->io_waitstamp, &stats->io_waitsum, &stats->io_waittime,
                   now);
    // An owner may call iostat_busy without iostat_wait before it, and then there is no waiting
    // transfer to take off.
    if (stats->io_wait != 0)
        stats->io_wait--;
    iostat_account(stats->io_busy++, &stats->io_busystamp, &stats->io_busysum, &stats->io_busytime,
                   now);
}

void iostat_unbusy(io_stats *stats, long bytes, int read)
{
    KASSERT(stats->io_busy > 0);
    timeval now;
    getmicrouptime(&now);
    stats->io_timestamp = now;
    iostat_account(stats->io_busy--, &stats->io_busystamp, &stats->io_busysum, &stats->io_busytime,
                   now);
    // A transfer that moved nothing still counts as busy time, but not as a read or a write.
    if (bytes <= 0)
        return;
    (read ? stats->io_rbytes : stats->io_wbytes) += bytes;
    (read ? stats->io_rxfer : stats->io_wxfer)++;
}

bool iostat_isbusy(const io_stats *stats)
{
    return stats->io_busy != 0;
}

void iostat_seek(io_stats *stats)
{
    stats->io_seek++;
}

static int list_names(const sysctl_request *r, bool disks_only)
{
    if (r->newp)
        return EPERM;
    if (r->namelen != 0)
        return EINVAL;

    rw_read_guard guard(iostatlist_lock);
    const user_ptr<char> to = r->oldp;
    std::size_t room = to ? *r->oldlenp : 0;
    std::size_t length = 0;
    for (const io_stats &stats : iostatlist) {
        if (disks_only && stats.io_type != IOSTAT_DISK)
            continue;
        const std::size_t name = strlen(stats.io_name);
        if (!to) {
            // One byte more per name covers the blanks between them and the last NUL: "sd0" and
            // "cd0" need 8.
            length += name + 1;
            continue;
        }
        /* The blank goes where the last name's NUL stands. */
        const std::size_t blank = length != 0;
        // Names are not cut: the list ends before the first one that does not fit with its NUL,
        // and that is no error.
        if (room < blank + name + 1)
            break;
        // The array starts as a blank. For the first name `blank` is 0 and the name overwrites it;
        // later names go behind it.
        char text[sizeof(stats.io_name) + 1] = " ";
        strlcpy(text + blank, stats.io_name, sizeof(text) - blank);
        if (int error = sysctl_copyout(r->l, text, to + length, blank + name + 1))
            return error;
        // The NUL is not counted, so the next copy lands on it: "sd0" leaves the length at 3, and
        // " cd0" is written from there, which makes 7.
        length += blank + name;
        room -= blank + name;
    }
    *r->oldlenp = length;
    return 0;
}

static int sysctl_hw_disknames(const sysctl_request *r, const sysctlnode *)
{
    return list_names(r, true);
}

static int sysctl_hw_iostatnames(const sysctl_request *r, const sysctlnode *)
{
    return list_names(r, false);
}

namespace
{

struct short_time {
    std::uint32_t seconds;
    std::uint32_t microseconds;
};

/* As programs see a record. */
struct io_sysctl {
    char name[16];
    std::int32_t busy;
    std::int32_t zero;
    std::uint64_t xfer;
    std::uint64_t seek;
    std::uint64_t bytes;
    short_time attachtime;
    short_time timestamp;
    short_time time;
    std::uint64_t rxfer;
    std::uint64_t rbytes;
    std::uint64_t wxfer;
    std::uint64_t wbytes;
    short_time waittime;
    short_time waitsum;
    short_time busysum;
};
// Programs depend on these offsets. One that asks for just the first 72 bytes gets everything up
// to `time`, without the split into reads and writes.
static_assert(sizeof(io_sysctl) == 128 && offsetof(io_sysctl, rxfer) == 72);

} // namespace

static short_time shorten(const timeval &tv)
{
    return {static_cast<std::uint32_t>(tv.tv_sec), static_cast<std::uint32_t>(tv.tv_usec)};
}

static io_sysctl describe_io(const io_stats &stats)
{
    io_sysctl record = {};
    memcpy(record.name, stats.io_name, sizeof(record.name));
    record.busy = stats.io_busy;
    record.xfer = stats.io_rxfer + stats.io_wxfer;
    record.seek = stats.io_seek;
    record.bytes = stats.io_rbytes + stats.io_wbytes;
    record.attachtime = shorten(stats.io_attachtime);
    // Taken from `io_busystamp`, so it moves when a transfer begins as well as when one ends.
    record.timestamp = shorten(stats.io_busystamp);
    record.time = shorten(stats.io_busytime);
    record.rxfer = stats.io_rxfer;
    record.rbytes = stats.io_rbytes;
    record.wxfer = stats.io_wxfer;
    record.wbytes = stats.io_wbytes;
    record.waittime = shorten(stats.io_waittime);
    record.waitsum = shorten(stats.io_waitsum);
    record.busysum = shorten(stats.io_busysum);
    return record;
}

static int sysctl_hw_iostats(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    /* Programs that know only the name ask for no size. */
    constexpr int NAME_ONLY = 16;
    // The number behind the node's name is the size of an element as the program knows it; the
    // default covers just the `name` field.
    const int wanted = r->namelen > 0 ? r->name[0] : NAME_ONLY;
    if (wanted <= 0)
        return EINVAL;
    const std::size_t element = wanted;

    rw_read_guard guard(iostatlist_lock);
    if (!r->oldp) {
        *r->oldlenp = iostat_count * element;
        return 0;
    }
    std::size_t done = 0;
    const std::size_t room = *r->oldlenp;
    for (const io_stats &stats : iostatlist) {
        // `done` never exceeds `room`, so the subtraction cannot wrap. Elements are written whole
        // or not at all.
        if (room - done < element)
            break;
        const io_sysctl record = describe_io(stats);
        // A smaller element gets the front of the record. With one of 200 bytes, records start at
        // 0, 200 and 400, and the 72 bytes behind each are left untouched.
        if (int error = sysctl_copyout(r->l, &record, r->oldp + done, min(element, sizeof(record))))
            return error;
        done += element;
    }
    *r->oldlenp = done;
    return 0;
}

void iostat_init()
{
    rw_init(&iostatlist_lock);
    static constexpr sysctl_item items[] = {
        {.number = 8, .name = "disknames", .type = CTLTYPE_STRING, .handler = sysctl_hw_disknames},
        {.number = 9, .name = "iostats", .type = CTLTYPE_STRUCT, .handler = sysctl_hw_iostats},
        {.number = 15,
         .name = "iostatnames",
         .type = CTLTYPE_STRING,
         .handler = sysctl_hw_iostatnames},
    };
    sysctl_create_items(CTL_HW, items);
}
