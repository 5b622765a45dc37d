/* Settings, limits and constants that belong to no room of their own: below `kern` and `hw`. */
#include "abi/disklabel.h"
#include "abi/errno.h"
#include "abi/limits.h"
#include "abi/ucred.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/base/version.h"
#include "kern/cpu/cpu.h"
#include "kern/exec/exec_image.h"
#include "kern/process/life/fork.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/usage.h"
#include "kern/start/start.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/todr.h"
#include "lib/libkern/minmax.h"
#include "uvm/pager/pager.h"
#include "uvm/uvm.h"
#include <utility>

static constexpr int POSIX_2001 = 200112;

// Both numbers share one handler, which tells them apart by the node's number.
enum : int { HW_USERMEM = 6, HW_USERMEM64 = 14 };

static int sysctl_kern_boottime(const sysctl_request *r, const sysctlnode *node)
{
    timespec time = {};

    getnanoboottime(&time);
    return sysctl_lookup_in(r, node, time);
}

/* The clock moves with the offset: what the chip says stays true. */
static int sysctl_kern_rtc_offset(const sysctl_request *r, const sysctlnode *node)
{
    // The node has no data of its own, so the current offset is copied out and a new one comes
    // back in the same variable. When sysctl_new_int returns false there is nothing to set, and
    // error is the whole answer.
    int wanted = rtc_offset, error;
    timespec now;

    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    if (kauth_authorize_system(cred_of(curlwp), KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_RTCOFFSET,
                               KAUTH_ARG(wanted)))
        return EPERM;
    // Tested after the authorisation, so even writing the old value needs the privilege. An
    // unchanged offset leaves the clock untouched.
    if (wanted == rtc_offset)
        return 0;
    nanotime(&now);
    // The offset counts minutes and the clock seconds: going from 0 to 60 moves the time forward
    // by 3600 seconds. The cast makes the subtraction happen in time_t and not in int.
    now.tv_sec += (time_t{wanted} - rtc_offset) * 60;
    // The new offset is already in force while settime runs. If settime refuses, the old one
    // returns, so that clock and offset never change one without the other.
    const int before = std::exchange(rtc_offset, wanted);
    error = settime(curproc(), &now);
    if (error)
        rtc_offset = before;
    return error;
}

/* In milliseconds. */
static int sysctl_kern_forkfsleep(const sysctl_request *r, const sysctlnode *node)
{
    constexpr int most = 20000;
    // The variable is kept in clock ticks and converted on the way out: with hz at 100, 2 ticks
    // read as 20.
    int wanted = forkfsleep * 1000 / hz, error;

    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    if (wanted < 0 || wanted > most)
        return EINVAL;
    // Division rounds down, so a short wait could vanish. With hz at 100, 5 ms gives 0 ticks and
    // is raised to 1, while 15 ms also gives 1 and reads back as 10. Only an explicit 0 turns the
    // sleep off. The limit checked above also keeps the product within an int for ordinary clock
    // rates.
    forkfsleep = wanted ? max(wanted * hz / 1000, 1) : 0;
    return 0;
}

/* How much the console tells of devices: from nothing (0) to everything (4). */
static int sysctl_kern_messages(const sysctl_request *r, const sysctlnode *node)
{
    // The index is the level that programs see, and the entry is the flag that stands for it.
    // Level 2 is the absence of all four flags.
    static constexpr int levels[] = {HOWTO_SILENT, HOWTO_QUIET, 0, HOWTO_VERBOSE, HOWTO_DEBUG};
    constexpr int all = HOWTO_SILENT | HOWTO_QUIET | HOWTO_VERBOSE | HOWTO_DEBUG;
    constexpr int normal = 2;
    int level = normal, error;

    // A combination of flags that is not in the table, such as quiet and verbose together, matches
    // nothing and is reported as the normal level.
    for (unsigned i = 0; i < std::size(levels); i++)
        if ((boothowto & all) == levels[i])
            level = i;
    if (!sysctl_new_int(r, node, &level, &error))
        return error;
    // As an unsigned number a negative level becomes huge, so one comparison refuses both ends.
    if (unsigned(level) >= std::size(levels))
        return EINVAL;
    // Just the four message flags are replaced; the other boot flags in the same word survive.
    // Writing 3 clears all four and sets HOWTO_VERBOSE.
    boothowto = (boothowto & ~all) | levels[level];
    return 0;
}

/* The CPU that the rest of the name chooses, or -1: all of them. EINVAL, ENOENT. */
static int chosen_cpu(const sysctl_request *r, int *cpu)
{
    *cpu = r->namelen > 0 ? r->name[0] : -1;
    if (r->namelen > 1)
        return EINVAL;
    // The -1 for all CPUs comes only from leaving the number out; a caller who passes -1 gets
    // ENOENT. With 4 CPUs, 3 is accepted and 4 is not.
    return r->namelen == 1 && (*cpu < 0 || *cpu >= ncpu) ? ENOENT : 0;
}

/* An answer that was computed: the rest of the name has served. */
static int answer(sysctl_request r, const sysctlnode *node, void *data, std::size_t size)
{
    // The request came by value, so the caller's own name keeps its length. Without this, the
    // lookup would still see the CPU number that chosen_cpu has already used.
    r.namelen = 0;
    return sysctl_lookup_memory(&r, node, data, size);
}

/* What the CPUs did at the ticks of the clock. Who has room for one CPU's times gets their sum. */
static int sysctl_kern_cptime(const sysctl_request *r, const sysctlnode *node)
{
    using times = std::uint64_t[CP_STATES];
    int chosen;

    if (int error = chosen_cpu(r, &chosen))
        return error;
    // Without a chosen CPU, the size of the buffer decides. On 4 CPUs, room for exactly one set of
    // times gets the sum, and any other size gets four sets in a row. A caller who passes no
    // buffer and only asks for the size is told that of one set.
    const bool sum = chosen < 0 && (!r->oldp || *r->oldlenp == sizeof(times));
    const unsigned count = chosen >= 0 || sum ? 1 : ncpu;
    // The zeroes matter, since the loop below adds to what is there.
    auto *answers = kmem_zalloc_array<times>(count);
    for (int i = 0; i < ncpu; i++) {
        if (chosen >= 0 && i != chosen)
            continue;
        const std::uint64_t *of_cpu = cpu_lookup(i)->ci_schedstate.spc_cp_time;
        // A single row serves both the sum and a chosen CPU: asking for CPU 2 puts its times in
        // row 0. Otherwise each CPU has the row of its own number.
        for (unsigned state = 0; state < CP_STATES; state++)
            answers[count == 1 ? 0 : i][state] += of_cpu[state];
    }
    const int error = answer(*r, node, answers, count * sizeof(times));
    kmem_free_array(answers, count);
    return error;
}

// Takes its CPU from the name as cp_time does, but indices cannot be summed, so without a choice
// the answer is one number per CPU, whatever the size of the buffer.
static int sysctl_kern_cpid(const sysctl_request *r, const sysctlnode *node)
{
    int chosen;

    if (int error = chosen_cpu(r, &chosen))
        return error;
    const unsigned count = chosen >= 0 ? 1 : ncpu;
    auto *answers = kmem_zalloc_array<std::uint64_t>(count);
    for (unsigned i = 0; i < count; i++)
        answers[i] = cpu_lookup(chosen >= 0 ? chosen : i)->ci_data.cpu_index;
    const int error = answer(*r, node, answers, count * sizeof(*answers));
    kmem_free_array(answers, count);
    return error;
}

// The value lives in the node itself, so there is no variable behind it. Without CTLFLAG_READWRITE
// programs can only read it.
static constexpr sysctl_item constant(int number, const char *name, std::uint64_t value)
{
    return {.number = number,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_IMMEDIATE,
            .value = value};
}

// The cast is needed because data also serves writable nodes. This item lacks CTLFLAG_READWRITE,
// so the string is not open to change.
static constexpr sysctl_item text(const char *name, const char *value)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_STRING,
            .data = const_cast<char *>(value)};
}

/* Programs may change it; what it means decides the handler, if there is one. */
static constexpr sysctl_item setting(int number, const char *name, void *value,
                                     sysctl_handler *handler, std::uint32_t flags = 0)
{
    // With a null value the handler must supply the number itself, as those for rtc_offset and
    // messages do. With a value, the variable behind it must be an int, since that size is fixed
    // here.
    return {.number = number,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_READWRITE | flags,
            .data = value,
            .size = sizeof(int),
            .handler = handler};
}

static void create_ipc_nodes()
{
    constexpr int KERN_SYSVIPC = 82;
    int number = 2;

    // The parent comes first, as the three children are created below its path. They get the
    // numbers 2, 3 and 4 in the order of the list, and each reads as 0.
    sysctl_create_item({CTL_KERN, KERN_SYSVIPC},
                       {.number = KERN_SYSVIPC, .name = "ipc", .type = CTLTYPE_NODE});
    for (const char *name : {"sysvmsg", "sysvsem", "sysvshm"}) {
        sysctl_create_item({CTL_KERN, KERN_SYSVIPC, number}, constant(number, name, 0));
        number++;
    }
}

void sysctl_kern_setup(sysctllog **)
{
    static constexpr sysctl_item settings[] = {
        setting(6, "maxproc", &maxproc, sysctl_in_range<0, 29999>),
        /* Programs may hand over lists of as many, and the kernel has room for them. */
        setting(7, "maxfiles", &maxfiles, sysctl_in_range<0, 1 << 17>),
        setting(11, "hostid", &hostid, nullptr, CTLFLAG_HEX),
        setting(29, "rtc_offset", nullptr, sysctl_kern_rtc_offset),
        setting(65, "forkfsleep", nullptr, sysctl_kern_forkfsleep),
        setting(72, "dump_on_panic", &dumponpanic, nullptr),
        setting(CTL_CREATE, "messages", nullptr, sysctl_kern_messages),
        {.number = CTL_CREATE,
         .name = "no_sa_support",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE | CTLFLAG_IMMEDIATE,
         .value = 1},
    };
    // Read-only, but not constant: the handlers compute their answers at each request. The entry
    // for cp_time gives no size because its length depends on the number of CPUs and on the
    // caller's buffer.
    static constexpr sysctl_item facts[] = {
        {.number = CTL_CREATE,
         .name = "boothowto",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_HEX,
         .data = &boothowto,
         .size = sizeof(boothowto)},
        {.number = 83,
         .name = "boottime",
         .type = CTLTYPE_STRUCT,
         .size = sizeof(timespec),
         .handler = sysctl_kern_boottime},
        {.number = 51, .name = "cp_time", .type = CTLTYPE_STRUCT, .handler = sysctl_kern_cptime},
        {.number = 79, .name = "cp_id", .type = CTLTYPE_STRUCT, .handler = sysctl_kern_cpid},
        {.number = 16, .name = "profiling", .type = CTLTYPE_NODE, .handler = sysctl_notavail},
        {.number = 26, .name = "timex", .type = CTLTYPE_STRUCT, .handler = sysctl_notavail},
        text("configname", kernel_ident),
        text("buildinfo", ""),
    };
    static constexpr sysctl_item constants[] = {
        constant(8, "argmax", ARG_MAX),
        constant(17, "posix1version", POSIX_2001),
        constant(18, "ngroups", NGROUPS),
        constant(19, "job_control", 1),
        constant(20, "saved_ids", 0),
        constant(23, "maxpartitions", MAXPARTITIONS),
        constant(32, "fsync", 1),
        constant(37, "synchronized_io", 1),
        constant(38, "iov_max", IOV_MAX),
        constant(40, "mapped_files", 1),
        constant(41, "memlock", 1),
        constant(42, "memlock_range", 1),
        constant(43, "memory_protection", 1),
        constant(44, "login_name_max", 17),
        constant(49, "fscale", FSCALE),
        constant(50, "ccpu", ccpu),
        constant(57, "maxphys", MAXPHYS),
        constant(60, "monotonic_clock", POSIX_2001),
        constant(62, "labelsector", 0),
        constant(63, "labeloffset", 64),
        constant(CTL_CREATE, "labelusesmbr", 0),
        constant(66, "posix_threads", POSIX_2001),
        constant(67, "posix_semaphores", POSIX_2001),
        constant(68, "posix_barriers", POSIX_2001),
        constant(69, "posix_timers", POSIX_2001),
        constant(70, "posix_spin_locks", POSIX_2001),
        constant(71, "posix_reader_writer_locks", POSIX_2001),
    };

    sysctl_create_items(CTL_KERN, settings);
    sysctl_create_items(CTL_KERN, facts);
    sysctl_create_items(CTL_KERN, constants);
    create_ipc_nodes();
}

/* Memory that programs can have. As an int it ends at 4 GiB. */
static int sysctl_hw_usermem(const sysctl_request *r, const sysctlnode *node)
{
    const std::uint64_t bytes = (physmem - uvmexp.wired) * PAGE_SIZE;
    std::uint64_t whole = bytes;
    // Capped and not cut off: 6 GiB would wrap to 2 GiB in 32 bits, but is reported as 4 GiB less
    // one byte.
    std::uint32_t word = min(bytes, std::uint64_t{UINT32_MAX});

    return node->sysctl_num == HW_USERMEM ? answer(*r, node, &word, sizeof(word))
                                          : answer(*r, node, &whole, sizeof(whole));
}

void sysctl_hw_misc_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = HW_USERMEM,
         .name = "usermem",
         .type = CTLTYPE_INT,
         .handler = sysctl_hw_usermem},
        {.number = HW_USERMEM64,
         .name = "usermem64",
         .type = CTLTYPE_QUAD,
         .handler = sysctl_hw_usermem},
    };
    sysctl_create_items(CTL_HW, items);
}
