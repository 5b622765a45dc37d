/* Settings of the kernel that check what they are given. */
#include "abi/sysctl.h"
#include "abi/uvmexp.h"
#include "as_user.h"
#include "threads.h"
#include <string.h>
#include <sys/sysctl.h>
#include <time.h>

// Finds kernel settings by name, reads and writes them through sysctl(), and checks which values
// are accepted, which error the others give, and that a refused value leaves the old one in place.
// One function looks a name up and leaves its numeric path in shared variables; the reads and
// writes after it act on that path, so a setting has to be chosen before it is used. Later tests
// use the same path for structures, for single CPUs and for calls by a user without privileges.
// All of them work on the running kernel, so an accepted value stays until something else is
// written.
static int path[CTL_MAXNAME], length;
static sysctlnode node;

static void choose(const char *name)
{
    length = find_setting(name, path, &node);
    CHECK(length > 0);
}

// The -1 is what callers see if the call fails. A setting that is not exactly as wide as an int
// fails the check.
static int get()
{
    int value = -1;
    std::size_t size = sizeof(value);
    CHECK(sysctl(path, length, &value, &size, nullptr, 0) == 0 && size == sizeof(value));
    return value;
}

/* 0 or the error number. */
static int set(const void *value, std::size_t size)
{
    return sysctl(path, length, nullptr, nullptr, value, size) ? errno : 0;
}

static void set_numbers()
{
    // Rows for the same setting build on each other, and the last accepted one stays in force:
    // kern.messages ends at 2, net.inet.ip.ttl at 64.
    static const struct {
        const char *name;
        int value;
        int error;
        int result; /* what is read afterwards; unchanged if there is an error */
    } cases[] = {
        {"kern.forkfsleep", 1, 0, 10}, /* less than a tick counts as one */
        {"kern.forkfsleep", 20000, 0, 20000},
        {"kern.forkfsleep", 20001, EINVAL, 0},
        {"kern.forkfsleep", -1, EINVAL, 0},
        {"kern.forkfsleep", 0, 0, 0},
        {"kern.messages", 0, 0, 0},
        {"kern.messages", 4, 0, 4},
        {"kern.messages", 5, EINVAL, 0},
        {"kern.messages", -1, EINVAL, 0},
        {"kern.messages", 2, 0, 2},
        {"kern.maxproc", 30000, EINVAL, 0},
        {"kern.maxproc", -1, EINVAL, 0},
        {"kern.maxproc", 500, 0, 500},
        {"kern.coredump.setid.mode", 0640, 0, 0640},
        {"kern.coredump.setid.mode", 0600, 0, 0600},
        {"kern.maxfiles", 0x7fffffff, EINVAL, 0}, /* anybody's select() would ask for that much */
        {"kern.mqueue.mq_def_maxmsg", 0, EINVAL, 0},
        {"kern.aio_listio_max", 1 << 30, EINVAL, 0}, /* than there may be in all */
        {"kern.aio_max", 1, EINVAL, 0},
        {"net.interfaces.lo0.sndq.maxlen", -1, EINVAL, 0},
        {"net.inet.ip.ttl", 0, EINVAL, 0},
        {"net.inet.ip.ttl", 256, EINVAL, 0},
        {"net.inet.ip.ttl", 255, 0, 255},
        {"net.inet.ip.ttl", 64, 0, 64},
        {"net.inet.ip.maxfragpackets", -1, 0, -1}, /* any number */
        {"net.inet.ip.maxfragpackets", 200, 0, 200},
        {"net.inet.udp.recvspace", 0, EINVAL, 0},
        {"net.local.dgram.recvspace", -1, EINVAL, 0},
        {"kern.argmax", 1, EPERM, 0},
        {"kern.boothowto", 1, EPERM, 0},
    };
    for (const auto &c : cases) {
        choose(c.name);
        const int before = get(), error = set(&c.value, sizeof(c.value));
        const int after = get();
        // After an error the value must be the one read before, so the row's own result is
        // ignored: once 20000 is set, 20001 must give EINVAL and still read as 20000.
        if (error == c.error && after == (error ? before : c.result))
            continue;
        print(c.name, " = ", c.value, ": error ", error, ", ", after);
        failed_checks++;
    }
}

/* Programs know their names, but there is nothing to set. */
static void set_what_cannot_be_set()
{
    const int value = 1;
    for (const char *name :
         {"vfs.ffs.doclusterread", "vfs.ffs.doclusterwrite", "vfs.ffs.doreallocblks"}) {
        // The name has to be found, which choose() checks; only the write is refused.
        choose(name);
        CHECK(set(&value, sizeof(value)) == EOPNOTSUPP);
    }
}

/* Who asks for no number gets the next one. */
static void compare_numbers()
{
    int last = 0;
    for (const char *name :
         {"kern.veriexec", "kern.crypto", "ddb.dumpstack", "vm.anonmin", "kern.pmf", "kern.sched",
          "kern.timecounter", "kern.threadpool", "kern.hashstat", "kern.intr", "kern.pool",
          "kern.posix_aio", "kern.mqueue", "kern.pset", "vfs.wapbl", "net.bpf",
          "security.models"}) {
        choose(name);
        // The last element of a path is the setting's own number. It is compared across subtrees,
        // so vfs.wapbl must lie above kern.pset, and two equal numbers fail as well.
        CHECK(path[length - 1] > last);
        last = path[length - 1];
    }
}

static void set_names()
{
    for (const char *name : {"kern.defcorename", "kern.coredump.setid.path"}) {
        char before[1024], after[1024];
        std::size_t size = sizeof(before);
        choose(name);
        CHECK(sysctl(path, length, before, &size, nullptr, 0) == 0 && size == strlen(before) + 1);
        // Lengths include the final zero: 12 characters and one more make 13, and an empty name
        // has length 1.
        CHECK(set("/tmp/%p.core", 13) == 0 && set("", 1) == EINVAL);
        size = sizeof(after);
        CHECK(sysctl(path, length, after, &size, nullptr, 0) == 0);
        CHECK(strcmp(after, "/tmp/%p.core") == 0);
        memset(after, 'x', sizeof(after)); /* whatever stands behind the text */
        memcpy(after, before, strlen(before) + 1);
        // The whole 1024 bytes are handed over, so the kernel has to stop at the zero. This also
        // puts the old name back.
        CHECK(set(after, sizeof(after)) == 0);
    }
}

/* The clock and the offset move together, or not at all. */
static void move_clock()
{
    timespec before, after;
    // The offset counts minutes, so 60 must move the clock by 3600 seconds.
    const int hour = 60, back = 0, never = 0x7fffffff;

    choose("kern.rtc_offset");
    clock_gettime(CLOCK_REALTIME, &before);
    CHECK(set(&hour, sizeof(hour)) == 0 && get() == hour);
    clock_gettime(CLOCK_REALTIME, &after);
    // The 60 seconds of room are for the time that passes between the two readings.
    CHECK(after.tv_sec - before.tv_sec >= 3600 && after.tv_sec - before.tv_sec < 3660);
    CHECK(set(&never, sizeof(never)) != 0 && get() == hour);
    CHECK(set(&back, sizeof(back)) == 0 && get() == back);
    // The new value is just an int at hand, the length of the path, since the call is to be
    // refused before it matters.
    expect_error(
        1000, "kern.rtc_offset", [] { return sysctl(path, length, nullptr, nullptr, &length, 4); },
        EPERM);
}

static void read_counts()
{
    uvmexp counts;
    std::size_t size = sizeof(counts);

    choose("vm.uvmexp");
    CHECK(sysctl(path, length, &counts, &size, nullptr, 0) == 0);
    CHECK(counts.ctxswitch > 0 && counts.traps > 0 && counts.intrs > 0 && counts.softints > 0);
    // The tests before this one have made more than 100 calls themselves, three for each row of
    // set_numbers() alone.
    CHECK(counts.syscalls > 100);
}

static void read_times()
{
    unsigned long long times[5];
    std::size_t size = sizeof(times);

    choose("kern.cp_time");
    CHECK(sysctl(path, length, times, &size, nullptr, 0) == 0 && size == sizeof(times));
    // Only the sum is sure to be above zero; a single counter may not have moved yet.
    CHECK(times[0] + times[1] + times[2] + times[3] + times[4] > 0);
    // One more number behind the path selects a CPU. The length itself stays as it is, so the
    // chosen path remains valid.
    path[length] = 0;
    CHECK(sysctl(path, length + 1, times, &size, nullptr, 0) == 0 && size == sizeof(times));
    path[length] = 1; /* there is one CPU */
    CHECK(sysctl(path, length + 1, times, &size, nullptr, 0) == -1 && errno == ENOENT);
}

// Handed over in a variable, because start_threads() is called without arguments.
static int threads_wanted;

static int start_threads()
{
    // Suspended threads do not end by themselves, so they all count at the same time. The array
    // holds the largest number that limit_threads() asks for.
    static thread crew[5];
    for (int i = 0; i < threads_wanted; i++)
        if ((errno = -start_thread(&crew[i], nullptr, 0, LWP_SUSPENDED)) != 0)
            return -1;
    return 0;
}

/* What one user may have, beside the first threads of his programs. */
static void limit_threads()
{
    choose("kern.maxlwp");
    const int before = get(), few = 4;
    CHECK(set(&few, sizeof(few)) == 0);
    for (threads_wanted = 4; threads_wanted <= 5; threads_wanted++) {
        // With a limit of 4, four threads must start and a fifth must give EAGAIN. The same
        // numbers must work for user 0, whom the limit does not bind.
        expect_error(1000, "threads", start_threads, threads_wanted > few ? EAGAIN : 0);
        expect_error(0, "threads", start_threads, 0);
    }
    CHECK(set(&before, sizeof(before)) == 0);
}

int main()
{
    set_numbers();
    set_what_cannot_be_set();
    compare_numbers();
    set_names();
    move_clock();
    read_counts();
    read_times();
    limit_threads();
    return failed_checks != 0;
}
