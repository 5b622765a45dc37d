/* Scheduling parameters, affinities, ceilings and processor sets: who may set what. */
#include "abi/pset.h"
#include "abi/sysctl.h"
#include "children.h"
#include "measure.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <sched.h>
#include <string.h>
#include <sys/event.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <unistd.h>

// Calls the kernel's scheduling interfaces directly, compares the results and errors with fixed
// expectations, and measures with clocks whether threads and processes get the processor in time.
// Small wrappers turn each call into one number, so that a CHECK can chain several steps; these
// depend on what the steps before them left behind. The first tests start children or threads of
// their own. Those from parameters() to processor_sets() need the thread here to be running, held
// by the stage below until main sets that to 1. Tests that leave endless threads behind or give up
// privileges run in a child, whose end cleans up.
static thread other;
static int stage;

// Polls every 10 ms, so a thread may go on that much later than the store to stage. Whoever uses
// it again must first put stage back to 0.
static void wait_for_end(int)
{
    while (load(stage) == 0)
        sleep_milliseconds(10);
}

// Returns 0 or a negative error. With pid 0 it means the own process, and with lid 0 all threads
// of the process.
static int set(lwpid_t lid, int policy, int priority, pid_t pid = 0)
{
    const sched_param params = {priority};
    return thread_call(SYS__sched_setparam, pid, lid, policy, &params);
}

/* The class times 1000, and the priority. */
static int get(lwpid_t lid, pid_t pid = 0)
{
    // One number shows both values: SCHED_RR with priority 10 gives 2 * 1000 + 10 = 2010. Errors
    // are negative and cannot be mixed up with that.
    int policy = 0;
    sched_param params = {};
    const int error = thread_call(SYS__sched_getparam, pid, lid, &policy, &params);
    return error ? error : policy * 1000 + params.sched_priority;
}

static void parameters()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    // The shared class counts as 0, so this is the priority alone and can be given back to set()
    // below.
    const int shared = get(self);
    // Each step begins with what the one before it left. SCHED_NONE keeps the class and -1 keeps
    // the priority: after 2010, SCHED_NONE with 63 gives 2063, and SCHED_FIFO with -1 then gives
    // 1063. The refused steps must leave 1063 as it is.
    static constexpr struct {
        int policy, priority, error, then;
    } steps[] = {
        {SCHED_RR, 10, 0, 2010},       {SCHED_NONE, 63, 0, 2063},
        {SCHED_FIFO, -1, 0, 1063},     {SCHED_NONE, 64, -EINVAL, 1063},
        {3, 5, -EINVAL, 1063},         {-2, 5, -EINVAL, 1063},
        {SCHED_RR, -2, -EINVAL, 1063}, {SCHED_OTHER, 64, -EINVAL, 1063},
        {SCHED_FIFO, 0, 0, 1000},
    };

    for (const auto &step : steps) {
        CHECK(set(self, step.policy, step.priority) == step.error);
        CHECK(get(self) == step.then);
    }
    CHECK(set(self, SCHED_OTHER, -1) == 0 && get(self) < 64);
    /* Back to what it was told, of which the priority is the kernel's own business. */
    CHECK(set(self, SCHED_FIFO, 5) == 0 && set(self, SCHED_OTHER, shared) == 0 && get(self) < 64);
    CHECK(set(self, SCHED_NONE, shared) == 0 && get(self) < 64);
    // Neither a class nor a priority is given, and that succeeds even for a process that the next
    // line finds missing.
    CHECK(set(self, -1, -1, 99999) == 0);
    CHECK(set(0, SCHED_RR, 1, 99999) == -ESRCH && set(99999, SCHED_RR, 1) == -ESRCH);
    CHECK(get(0, 99999) == -ESRCH && get(0, -1) == -EINVAL && get(-1) == -EINVAL);

    /* All threads at once. */
    CHECK(set(0, SCHED_RR, 7) == 0 && get(self) == 2007 && get(other.id) == 2007);
    CHECK(set(0, SCHED_OTHER, -1, getpid()) == 0 && get(self) < 64 && get(other.id) < 64);
}

// A priority sets a ceiling, -1 takes back the latest one, and -2 asks for the ceiling in force,
// which is -ENOENT if there is none.
static int protect(int priority)
{
    return thread_call(SYS__sched_protect, priority);
}

static void ceilings()
{
    const lwpid_t self = thread_call(SYS__lwp_self);

    CHECK(protect(-1) == -EINVAL && protect(-2) == -ENOENT && protect(64) == -EPERM);
    CHECK(protect(5) == 0 && protect(-2) == -ENOENT && protect(-1) == 0); /* only counted */
    CHECK(set(self, SCHED_FIFO, 5) == 0);
    // A ceiling below the thread's own priority of 5 is refused, and the refused one is not
    // counted.
    CHECK(protect(4) == -EPERM && protect(20) == 0 && protect(-2) == 20);
    // Ceilings nest. The lower 10 within 20 leaves 20 in force, and the first -1 takes back only
    // the 10. The next line takes back the 20, after which one more -1 is an error.
    CHECK(protect(10) == 0 && protect(-2) == 20 && protect(-1) == 0 && protect(-2) == 20);
    CHECK(protect(-1) == 0 && protect(-2) == -ENOENT && protect(-1) == -EINVAL);

    /* What is left of it outside the real-time classes is the count. */
    CHECK(protect(63) == 0 && set(self, SCHED_OTHER, -1) == 0);
    CHECK(protect(-2) == -ENOENT && protect(-1) == 0 && protect(-1) == -EINVAL);
}

static thread urgent;
// How many times the urgent thread has run since it was started, written by it and read by
// under_a_ceiling().
static int turns;

static void take_turns(int)
{
    for (int i = 0; i < 3; i++) {
        // Parks without a time limit, so each further step needs one unpark from the other side.
        thread_call(SYS_park, 3, 0, nullptr, 0, nullptr, nullptr);
        store(turns, i + 1);
    }
}

/* A ceiling keeps away those below it, who then come at once. */
static void under_a_ceiling()
{
    const lwpid_t self = thread_call(SYS__lwp_self);

    CHECK(start_thread(&urgent, take_turns, 0) == 0);
    CHECK(set(self, SCHED_FIFO, 5) == 0 && set(urgent.id, SCHED_FIFO, 10) == 0);
    // Time for the urgent thread to reach its first park.
    sleep_milliseconds(20);
    for (int i = 0; i < 3; i++) {
        // The urgent thread has priority 10. Under the ceiling 20 it must not run when it is
        // unparked, so turns is still i; under 7, in the second round, it runs at once and turns
        // is i + 1 already. When the ceiling goes, it must be i + 1 in each case.
        const int ceiling = i == 1 ? 7 : 20;
        CHECK(protect(ceiling) == 0);
        CHECK(thread_call(SYS__lwp_unpark, urgent.id, nullptr) == 0);
        CHECK(load(turns) == i + (ceiling < 10));
        CHECK(protect(-1) == 0);
        CHECK(load(turns) == i + 1);
    }
    CHECK(join_thread(&urgent) == 0);
    CHECK(set(self, SCHED_OTHER, -1) == 0);
}

// Bit n of the mask stands for CPU n, and a mask of 0 takes the restriction away. As with set(),
// lid 0 means all threads.
static int set_affinity(lwpid_t lid, unsigned cpus, pid_t pid = 0)
{
    return thread_call(SYS__sched_setaffinity, pid, lid, sizeof(cpus), &cpus);
}

static int get_affinity(lwpid_t lid)
{
    // A value that no test expects, so a call that succeeds without writing the mask is noticed.
    unsigned cpus = 77;
    const int error = thread_call(SYS__sched_getaffinity, 0, lid, sizeof(cpus), &cpus);
    return error ? error : int(cpus);
}

static int assign(int psid, int cpu, int *old = nullptr)
{
    return thread_call(SYS_pset_assign, psid, cpu, old);
}

static int bind(int type, int first, int second, int psid, int *old = nullptr)
{
    return thread_call(SYS__pset_bind, type, first, second, psid, old);
}

static void affinities()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    unsigned long long cpus = 0;

    CHECK(get_affinity(self) == 0);
    CHECK(set_affinity(other.id, 1) == 0 && get_affinity(other.id) == 1 && get_affinity(self) == 0);
    CHECK(set_affinity(0, 3) == 0 && get_affinity(other.id) == 3 && get_affinity(self) == 3);
    CHECK(set_affinity(0, 4) == -EPERM && get_affinity(self) == 3); /* there is no such CPU */
    CHECK(set_affinity(0, 0) == 0 && get_affinity(other.id) == 0 && get_affinity(self) == 0);
    CHECK(set_affinity(99999, 1) == -ESRCH && set_affinity(0, 1, 99999) == -ESRCH);
    // The size must be that of the kernel's own set: 4 bytes are taken, 8 are refused in both
    // directions.
    CHECK(thread_call(SYS__sched_setaffinity, 0, 0, 8, &cpus) == -EINVAL);
    CHECK(thread_call(SYS__sched_getaffinity, 0, 0, 8, &cpus) == -EINVAL);
    // The size is right here, so that the bad address is what the call fails for.
    CHECK(thread_call(SYS__sched_setaffinity, 0, 0, 4, 16) == -EFAULT);
}

/* The number of a node of the name, below others. */
static int find_node(const int *path, unsigned length, const char *name)
{
    static sysctlnode nodes[120];
    // Room for the path and CTL_QUERY after it, so length may be 3 at most.
    int query[4];
    std::size_t size = sizeof(nodes);
    // The query has to tell which version of the node structure it understands; it is passed as if
    // it were a new value.
    const sysctlnode version = {.sysctl_flags = SYSCTL_VERSION};

    memcpy(query, path, length * sizeof(int));
    query[length] = CTL_QUERY;
    // The size goes in as the room in bytes and comes back as what was filled, from which the loop
    // gets the number of nodes.
    CHECK(sysctl(query, length + 1, nodes, &size, &version, sizeof(version)) == 0);
    for (unsigned i = 0; i < size / sizeof(nodes[0]); i++)
        if (strcmp(nodes[i].sysctl_name, name) == 0)
            return nodes[i].sysctl_num;
    // Only the message tells of a missing name here; callers go on with 0 as the number.
    print("no node ", name);
    return 0;
}

static int read_number(const char *group, const char *name)
{
    int path[3] = {CTL_KERN}, value = -1;
    // The number of names so far. Without a group the name is looked up right below CTL_KERN and
    // the path has two parts; with one, the group becomes path[1], length becomes 2, and the path
    // has three.
    unsigned length = 1;
    std::size_t size = sizeof(value);

    if (group)
        path[length++] = find_node(path, 1, group);
    path[length] = find_node(path, length, name);
    CHECK(sysctl(path, length + 1, &value, &size, nullptr, 0) == 0);
    return value;
}

static int set_limit(int count)
{
    int path[3] = {CTL_KERN};
    path[1] = find_node(path, 1, "pset");
    path[2] = find_node(path, 2, "psets_max");
    // Turned into a negative error, so that it compares like the results of thread_call().
    return sysctl(path, 3, nullptr, nullptr, &count, sizeof(count)) == 0 ? 0 : -errno;
}

static bool sets_are(const char *wanted)
{
    int path[3] = {CTL_KERN};
    char text[400] = "";
    std::size_t size = 0, length = sizeof(text);

    path[1] = find_node(path, 1, "pset");
    path[2] = find_node(path, 2, "list");
    // Without a buffer the call only tells the size, which includes the terminating zero: 4 for
    // "0:1". The second call must then deliver just as much.
    CHECK(sysctl(path, 3, nullptr, &size, nullptr, 0) == 0 && size == strlen(wanted) + 1);
    CHECK(sysctl(path, 3, text, &length, nullptr, 0) == 0 && length == size);
    return strcmp(text, wanted) == 0;
}

static void processor_sets()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    int set = 0, old = 77;

    CHECK(sets_are("0:1"));
    // A set whose number can't be delivered must not stay behind, as the list shows.
    CHECK(thread_call(SYS_pset_create, 16) == -EFAULT && sets_are("0:1"));
    CHECK(thread_call(SYS_pset_create, &set) == 0 && set == 1);
    CHECK(thread_call(SYS_pset_create, &set) == 0 && set == 2 && sets_are("0:1,1:2,2:2"));
    CHECK(thread_call(SYS_pset_destroy, 1) == 0 && sets_are("0:1,2:2"));
    // The default set 0 can't be destroyed, nor can set 1, which has just gone, nor numbers that
    // were never given out.
    for (int wrong : {0, -2, 1, 33, 99999, -99999})
        CHECK(thread_call(SYS_pset_destroy, wrong) == -EINVAL);

    CHECK(assign(PS_QUERY, 0, &old) == 0 && old == 0);
    // CPU 0 has to stay in the default set. Giving it to set 2 is refused, while PS_NONE puts it
    // where it already is.
    CHECK(assign(2, 0) == -EBUSY && assign(PS_NONE, 0) == 0);
    CHECK(assign(1, 0) == -EINVAL && assign(2, 1) == -EINVAL && assign(2, -1) == -EINVAL &&
          assign(2, 32) == -EINVAL);

    // Here -1 is the calling thread, so only that one moves to set 2. The queries after it find
    // the other thread still in set 0.
    CHECK(bind(P_LWPID, -1, 0, 2, &old) == 0 && old == 0);
    CHECK(bind(P_LWPID, other.id, -1, PS_QUERY, &old) == 0 && old == 0);
    CHECK(bind(P_LWPID, self, getpid(), PS_QUERY, &old) == 0 && old == 2);
    // PS_MYID is the caller's own set, now 2, and P_PID with -1 takes the whole process there, the
    // other thread included.
    CHECK(bind(P_PID, -1, 0, PS_MYID) == 0);
    CHECK(bind(P_LWPID, other.id, -1, PS_QUERY, &old) == 0 && old == 2);
    CHECK(bind(3, -1, 0, 2) == -EINVAL && bind(P_PID, -1, 0, 1) == -EINVAL);
    CHECK(bind(P_PID, 99999, 0, 2) == -ESRCH && bind(P_LWPID, 99999, -1, 2) == -ESRCH);
    CHECK(bind(P_PID, 0, 0, 2) == -EPERM);

    /* With a set its threads are free again. */
    CHECK(thread_call(SYS_pset_destroy, PS_MYID) == 0 && sets_are("0:1"));
    CHECK(bind(P_LWPID, -1, 0, PS_QUERY, &old) == 0 && old == 0);
    // The caller is back in the default set, so PS_MYID now names that one, which can't be
    // destroyed.
    CHECK(thread_call(SYS_pset_destroy, PS_MYID) == -EINVAL);

    // Numbers are given out from 1 again, as all sets have gone. The default set does not count
    // towards the limit of 32.
    for (int i = 1; i <= 32; i++)
        CHECK(thread_call(SYS_pset_create, &set) == 0 && set == i);
    CHECK(thread_call(SYS_pset_create, &set) == -ENOMEM);
    // With 32 sets in existence a limit of 31 is too low for them; the other two values are out of
    // range whatever exists.
    CHECK(set_limit(31) == -EBUSY && set_limit(0) == -EINVAL && set_limit(0x40000001) == -EINVAL);
    CHECK(set_limit(33) == 0 && thread_call(SYS_pset_create, &set) == 0 && set == 33);
    for (int i = 33; i > 0; i--)
        CHECK(thread_call(SYS_pset_destroy, i) == 0);
    // The limit belongs to the whole system, so it is put back. This works only after the sets
    // have been destroyed, since 33 of them would not fit.
    CHECK(set_limit(32) == 0 && read_number("pset", "psets_max") == 32);
}

/* What somebody may do who is not the superuser. */
static void without_privileges()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    int set_id, old = 77;

    // Must come before setuid(), because an ordinary user could not enter this class. What he may
    // do from there is tested next.
    CHECK(set(self, SCHED_RR, 10) == 0);
    CHECK(setuid(1000) == 0);
    // Raising the priority is refused, and so is another real-time class, even with a lower
    // priority.
    CHECK(set(self, SCHED_NONE, 11) == -EPERM && set(self, SCHED_FIFO, 5) == -EPERM);
    CHECK(set(self, SCHED_RR, 9) == 0 && get(self) == 2009);
    // Leaving the real-time class is allowed but can't be undone, not even with its lowest
    // priority.
    CHECK(set(self, SCHED_OTHER, -1) == 0 && set(self, SCHED_RR, 0) == -EPERM);
    // The parent still belongs to the superuser, so its parameters can't even be read.
    CHECK(get(0, getppid()) == -EPERM && set(0, SCHED_OTHER, -1, getppid()) == -EPERM);
    CHECK(get_affinity(self) == 0 && set_affinity(self, 1) == -EPERM);
    CHECK(thread_call(SYS_pset_create, &set_id) == -EPERM);
    CHECK(thread_call(SYS_pset_destroy, 1) == -EPERM);
    CHECK(assign(PS_NONE, 0) == -EPERM && bind(P_PID, -1, 0, PS_NONE) == -EPERM);
    // Questions change nothing and are allowed, though the same calls were refused above when they
    // would set something.
    CHECK(assign(PS_QUERY, 0, &old) == 0 && old == 0);
    CHECK(bind(P_PID, -1, 0, PS_QUERY, &old) == 0 && old == 0);
}

static void work(int loops)
{
    // The empty asm statement keeps the compiler from removing the loop.
    for (int i = 0; i < loops; i++)
        asm volatile("");
}

/* It is urgent as long as it is in the kernel. Back in the program, it does not keep others. */
static void waking_a_nice_process()
{
    constexpr int ROUNDS = 20, LONG = 1000000, SHORT = LONG / 10;
    // Subtracting the time at the start and adding it at the end leaves the duration; together
    // sums up all rounds this way.
    long long alone = -nanoseconds(), together = 0;
    int fds[2];

    work(LONG);
    alone += nanoseconds();
    CHECK(pipe(fds) == 0);
    const pid_t pid = in_child([&] {
        char byte;
        // Without this the child would hold the pipe open itself, and its read() would never see
        // the end that the parent makes by closing it.
        close(fds[1]);
        CHECK(setpriority(PRIO_PROCESS, 0, 20) == 0);
        while (read(fds[0], &byte, 1) == 1)
            work(LONG);
    });
    for (int i = 0; i < ROUNDS; i++) {
        sleep_milliseconds(50);
        together -= nanoseconds();
        CHECK(write(fds[1], "", 1) == 1);
        work(SHORT);
        together += nanoseconds();
    }
    // If the child finished its long work first, a round would take about 1.1 times alone, 22
    // times in all. Undisturbed, the rounds need about 2 times, and the limit is 10 times.
    CHECK(together < ROUNDS * alone / 2);
    close(fds[0]);
    close(fds[1]);
    expect_success(pid);
}

/* Many of them wait for long. Whoever computes beside them hardly notices. */
static void nice_jobs()
{
    static pid_t jobs[16];
    for (pid_t &job : jobs)
        job = in_child([] {
            CHECK(setpriority(PRIO_PROCESS, 0, 20) == 0);
            for (;;)
                work(1000);
        });
    // This clock counts only the processor time of the calling thread, while the loop below runs
    // by real time.
    const long long used = -nanoseconds((clockid_t)CLOCK_THREAD_CPUTIME_BIT);
    const long long start = nanoseconds();
    while (nanoseconds() < start + 8000000000)
        work(1000);
    // More than 5 of 8 seconds. An even share among 17 processes would be less than half a second.
    CHECK(used + nanoseconds((clockid_t)CLOCK_THREAD_CPUTIME_BIT) > 5000000000);
    for (const pid_t job : jobs) {
        CHECK(kill(job, SIGKILL) == 0);
        CHECK(waitpid(job, nullptr, 0) == job);
    }
}

/* A child begins as urgent as its parent is by then. */
static int priority_of_child()
{
    int status = 0;
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(get(0));
    // The priority comes back as the exit status, which keeps only 8 bits. That is enough for the
    // shared class, where get() is below 64.
    CHECK(waitpid(pid, &status, 0) == pid);
    return WEXITSTATUS(status);
}

// Serves as a thread that does nothing and as a signal handler that does nothing but interrupt a
// wait.
static void end_at_once(int) {}

/* A parent pays for what a child has used, not for what its threads had from each other. */
static void idle_threads()
{
    const int before = priority_of_child();
    expect_success(in_child([] {
        static thread idle[20];
        for (thread &each : idle)
            CHECK(start_thread(&each, end_at_once, 0) == 0);
        for (int i = 0; i < 10; i++) /* the end of the process takes the others along */
            CHECK(join_thread(&idle[i]) == 0);
    }));
    // Compares two children started the same way, before and after the threads. A loss of up to 4
    // is accepted.
    CHECK(priority_of_child() > before - 5);
}

static thread leaver, friend_of_it, collector;
static lwpid_t collected;

/* A signal ends the wait for a thread just when that ends. Whoever waits for any gets it. */
static void end_of_a_wait()
{
    // No SA_RESTART, so the signal makes the wait return -EINTR rather than begin again.
    struct sigaction action = {{end_at_once}, {}, 0};
    sigaction(SIGUSR1, &action, nullptr);
    const auto leave = [](int) {
        wait_for_end(0);
        thread_call(SYS__lwp_kill, friend_of_it.id, SIGUSR1);
    };
    const auto wait_for_it = [](int) {
        CHECK(join_thread(&leaver) == -EINTR);
        wait_for_end(0);
    };
    const auto collect = [](int) { thread_call(SYS__lwp_wait, 0, &collected); };
    // Being the most urgent of the three, the leaver can send its signal and end before the friend
    // or the collector runs. Only then do the interrupted wait and the end of the thread coincide.
    CHECK(start_thread(&leaver, leave, 0) == 0 && set(leaver.id, SCHED_FIFO, 9) == 0);
    CHECK(start_thread(&friend_of_it, wait_for_it, 0) == 0);
    // The friend has to be waiting for the leaver before the collector starts to wait for any
    // thread.
    sleep_milliseconds(30);
    CHECK(start_thread(&collector, collect, 0) == 0 && set(collector.id, SCHED_FIFO, 8) == 0);
    sleep_milliseconds(30);
    store(stage, 1);
    sleep_milliseconds(100);
    CHECK(load(collected) == leaver.id);
    CHECK(join_thread(&friend_of_it) == 0 && join_thread(&collector) == 0);
    // The stage must be 0 again, as main later starts a thread that has to stay until it is set.
    stage = 0;
}

static thread hosts[5], guests[4];
static lwpid_t found[5];
static int answers[5], too_late;

static void wait_for_thread(int id)
{
    // Works only in threads whose structure is in hosts: the distance from its beginning is the
    // index for answers and found.
    const int number = this_thread() - hosts;
    answers[number] = thread_call(SYS__lwp_wait, id, &found[number]);
}

// How many hosts were given this thread. 0 means that it was lost, 2 that it was collected twice.
static int times_found(const thread &guest)
{
    int times = 0;
    for (const lwpid_t id : found)
        times += id == guest.id;
    return times;
}

/* Each thread that ends is collected by one of many, and nobody waits in vain. */
static void ends_for_many()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    CHECK(set(self, SCHED_FIFO, 5) == 0);

    /* The first one is interrupted when it has been told, and before it could come. */
    const auto wait_and_stay = [](int) {
        wait_for_thread(0);
        wait_for_end(0);
    };
    store(stage, 0);
    // Detached hosts can't be collected themselves, so a host that waits for any thread can only
    // get a guest.
    for (thread &host : hosts)
        CHECK(start_thread(&host, wait_and_stay, 0, LWP_DETACHED) == 0);
    sleep_milliseconds(20);
    CHECK(start_thread(&guests[0], end_at_once, 0) == 0);
    give_way();
    // The end of the guest has already woken this host, so it is not asleep any more. Its wait
    // must end with -EINTR all the same, and another host must get the guest.
    CHECK(thread_call(SYS__lwp_wakeup, hosts[0].id) == -ENODEV);
    sleep_milliseconds(20);
    CHECK(answers[0] == -EINTR && times_found(guests[0]) == 1);
    // One of five hosts was interrupted and one has the first guest, so three are left for these
    // three guests.
    for (int i = 1; i < 4; i++)
        CHECK(start_thread(&guests[i], end_at_once, 0) == 0);
    sleep_milliseconds(20);
    for (const thread &guest : guests)
        CHECK(times_found(guest) == 1);
    store(stage, 1);
    // The hosts look at the stage every 10 ms. They must be gone before their structures are used
    // again.
    sleep_milliseconds(30);

    /* Whoever waits until a thread stands still does not collect another one. */
    const auto suspend = [](int) { thread_call(SYS__lwp_suspend, guests[0].id); };
    // In the shared class the guest stays behind the real-time threads, so it has not ended yet
    // when it is to be suspended.
    CHECK(start_thread(&guests[0], end_at_once, 0) == 0 && set(guests[0].id, SCHED_OTHER, -1) == 0);
    CHECK(start_thread(&hosts[1], suspend, 0) == 0);
    CHECK(start_thread(&hosts[0], wait_for_thread, 0, LWP_DETACHED) == 0);
    CHECK(start_thread(&guests[1], end_at_once, 0) == 0);
    give_way();
    give_way();
    CHECK(load(found[0]) == guests[1].id);
    CHECK(join_thread(&hosts[1]) == 0 && thread_call(SYS__lwp_continue, guests[0].id) == 0);
    CHECK(join_thread(&guests[0]) == 0);

    /* Three wait for one another, once the fourth has gone. */
    CHECK(start_thread(&hosts[1], wait_for_thread, self) == 0);
    // This one waits for hosts[1], which waits for the main thread, which joins this one below: a
    // ring.
    CHECK(start_thread(&hosts[0], wait_for_thread, hosts[1].id) == 0);
    sleep_milliseconds(20);
    // While this detached thread exists, the ring is not yet a deadlock. When it ends, hosts[1]
    // gets -EDEADLK and ends, which lets the waits of hosts[0] and of the main thread succeed.
    CHECK(start_thread(&guests[0], sleep_milliseconds, 20, LWP_DETACHED) == 0);
    CHECK(join_thread(&hosts[0]) == 0 && answers[0] == 0 && answers[1] == -EDEADLK);

    /* One that has been woken, and has not run since. */
    CHECK(start_thread(&hosts[0], wait_for_thread, 0) == 0);
    sleep_milliseconds(20);
    CHECK(thread_call(SYS__lwp_wakeup, hosts[0].id) == 0);
    CHECK(join_thread(&hosts[0]) == 0 && answers[0] == -EINTR);

    /* Another one gets the last that could be waited for. All would hear of it if all waited. */
    CHECK(start_thread(&guests[2], sleep_milliseconds, 200, LWP_DETACHED) == 0);
    const auto collect_and_stay = [](int) {
        wait_for_thread(0);
        sleep_milliseconds(100);
        too_late = 1;
    };
    CHECK(start_thread(&hosts[0], collect_and_stay, 0, LWP_DETACHED) == 0);
    CHECK(start_thread(&hosts[1], collect_and_stay, 0, LWP_DETACHED) == 0);
    CHECK(start_thread(&guests[0], sleep_milliseconds, 20) == 0);
    give_way();
    // The main thread waits beside both hosts. guests[0] goes to hosts[0], and then nothing is
    // left to wait for: hosts and guests[2] are detached. So this must fail rather than sleep on.
    CHECK(thread_call(SYS__lwp_wait, 0, nullptr) == -ESRCH);
    CHECK(found[0] == guests[0].id);
    CHECK(start_thread(&guests[1], sleep_milliseconds, 20) == 0 && join_thread(&guests[1]) == 0);
    // The hosts stay for 100 ms after their waits. If too_late is still 0, the answer came without
    // waiting for them to end.
    CHECK(load(too_late) == 0);
}

/*
 * Whoever has started many jobs has a fair share for his commands: when he has used more than one
 * of them, each has a time slice before he goes on. He ends a job at once.
 */
static void jobs_in_the_background()
{
    pid_t jobs[20], commands[4];

    for (pid_t &job : jobs)
        job = in_child([] {
            for (;;)
                continue;
        });
    long long start = nanoseconds();
    for (int round = 0; round < 20; round++) {
        for (pid_t &command : commands)
            command = in_child([] { work(1000); });
        for (const pid_t command : commands)
            expect_success(command);
    }
    // The limit is 3 seconds for 80 commands, on average 150 ms for a round of four beside 20
    // jobs.
    CHECK(nanoseconds() - start < 20 * 150000000ll);

    start = nanoseconds();
    end_child(jobs[0]);
    CHECK(nanoseconds() - start < 500000000);
    // All are told to end before the first is waited for, so none competes with the others' ends
    // for longer than needed. The first job has been collected above.
    for (int i = 1; i < 20; i++)
        kill(jobs[i], SIGKILL);
    for (int i = 1; i < 20; i++)
        CHECK(waitpid(jobs[i], nullptr, 0) == jobs[i]);
}

[[noreturn]] static void compute(int)
{
    for (;;)
        continue;
}

static void work_for(int milliseconds)
{
    // Measured in the thread's own processor time, so that interruptions don't shorten the work.
    // The product is an int, which limits milliseconds to 2147.
    const long long end = nanoseconds((clockid_t)CLOCK_THREAD_CPUTIME_BIT) + milliseconds * 1000000;
    while (nanoseconds((clockid_t)CLOCK_THREAD_CPUTIME_BIT) < end)
        work(1000);
}

/* Somebody who has worked for half a second types on, and each key is answered at once. */
static void keys_beside_busy_programs()
{
    pid_t busy[40];
    int begin[2];

    CHECK(pipe(begin) == 0);
    const pid_t person = in_child([&] {
        char byte;
        // The half second of work comes before the others start; the parent's 600 ms leave time
        // for it. The byte then tells that all 40 are there.
        work_for(500);
        CHECK(read(begin[0], &byte, 1) == 1);
        sleep_milliseconds(1000);
        for (int i = 0; i < 10; i++) {
            const long long start = nanoseconds();
            sleep_milliseconds(200);
            work(20000);
            // 200 ms of this are the sleep itself, which leaves less than 100 ms for waking up and
            // the little work.
            CHECK(nanoseconds() - start < 300000000);
        }
    });
    sleep_milliseconds(600);
    for (pid_t &each : busy)
        each = in_child([] { compute(0); });
    CHECK(write(begin[1], "", 1) == 1);
    expect_success(person);
    for (const pid_t each : busy)
        kill(each, SIGKILL);
    for (const pid_t each : busy)
        CHECK(waitpid(each, nullptr, 0) == each);
    close(begin[0]);
    close(begin[1]);
}

/* A server gets more requests than it can answer. Others don't wait for them. */
static void commands_beside_an_overloaded_server()
{
    const pid_t server = in_child([] {
        // A request comes every 20 ms and needs 25 ms, 125% of one processor. As next moves on by
        // 20 however late it is, a server that has fallen behind starts the missed ones without
        // sleeping.
        for (int next = milliseconds();; next += 20) {
            const int now = milliseconds();
            if (next > now)
                sleep_milliseconds(next - now);
            // Collects the children that have ended without waiting for the rest; otherwise they
            // would pile up.
            while (waitpid(-1, nullptr, WNOHANG) > 0)
                continue;
            in_child([] { work_for(25); });
        }
    });
    for (int i = 0; i < 30; i++) {
        sleep_milliseconds(300);
        const long long start = nanoseconds();
        expect_success(in_child([] {
            work_for(2);
            sleep_milliseconds(1); /* until the disk has answered */
            work_for(2);
        }));
        // The command itself needs about 5 ms: two pieces of work of 2 ms and a sleep of 1 ms.
        CHECK(nanoseconds() - start < 200000000);
    }
    end_child(server);
}

/* Two who take turns go on doing so, however often somebody more urgent interrupts them. */
static void turns_of_real_time_threads()
{
    static thread crew[2];
    static int until;
    static long long used[2];
    const lwpid_t self = thread_call(SYS__lwp_self);

    until = milliseconds() + 2000;
    // Above the 5 of the crew, so each time this thread wakes from its 20 ms of sleep it
    // interrupts whichever of them is running.
    CHECK(set(self, SCHED_FIFO, 20) == 0);
    for (thread &each : crew) {
        const auto compute_until = [](int number) {
            while (milliseconds() < until)
                work(1000);
            used[number] = nanoseconds((clockid_t)CLOCK_THREAD_CPUTIME_BIT);
        };
        CHECK(start_thread(&each, compute_until, int(&each - crew)) == 0);
        CHECK(set(each.id, SCHED_RR, 5) == 0);
    }
    while (milliseconds() < until)
        sleep_milliseconds(20);
    for (const thread &each : crew)
        CHECK(join_thread(&each) == 0);
    // A fair division of the two seconds gives each about one. If interruptions always favoured
    // the same thread, the other would stay below the half second.
    CHECK(used[0] > 500000000 && used[1] > 500000000);
    CHECK(set(self, SCHED_OTHER, -1) == 0);
}

/* What is started in one go begins in that order, before jobs that compute already. */
static void order_of_commands()
{
    const pid_t jobs[] = {in_child([] { compute(0); }), in_child([] { compute(0); })};
    int ends[2];
    char order[6] = {};

    CHECK(pipe(ends) == 0);
    for (int i = 0; i < 20; i++) {
        pid_t commands[5];
        sleep_milliseconds(20);
        for (int number = 0; number < 5; number++)
            commands[number] = in_child([&] { write(ends[1], &"12345"[number], 1); });
        for (const pid_t command : commands)
            expect_success(command);
        // All five have ended, so their digits are in the pipe in the order in which they ran. The
        // sixth byte of order stays 0 and ends the string.
        CHECK(read(ends[0], order, 5) == 5 && strcmp(order, "12345") == 0);
    }
    for (const pid_t job : jobs)
        end_child(job);
    close(ends[0]);
    close(ends[1]);
}

static char much[1 << 20];

[[noreturn]] static void read_much(int)
{
    for (;;)
        thread_call(SYS_getrandom, much, sizeof(much), 0);
}

[[noreturn]] static void write_much(int random)
{
    for (;;)
        thread_call(SYS_write, random, much, sizeof(much));
}

[[noreturn]] static void send_many(int socket)
{
    static mmsghdr empty[1024];

    for (;;)
        thread_call(SYS_sendmmsg, socket, empty, 1024, 0);
}

/*
 * A server that computes answers at once all the same, and ends at once when it is told to, in the
 * middle of long calls, too.
 */
static void busy_server(int order, int end)
{
    // order is the signal that is sent, and end the status that waitpid() must deliver: 0 when the
    // handler for SIGTERM calls _exit(0), or the number of the signal when SIGQUIT kills the
    // server.
    int questions[2], answers[2], status;
    char byte = 0;
    long long longest = 0;

    CHECK(pipe(questions) == 0 && pipe(answers) == 0);
    const pid_t server = in_child([&] {
        static thread crew[8], reader, writer, sender;
        // The threads block all signals, so the signal has to be taken by the server's first
        // thread, which otherwise answers questions.
        constexpr sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
        // A core dump would take time and set another bit in the status, which then would not
        // equal the signal's number.
        constexpr rlimit no_core = {};
        struct sigaction action = {{[](int) { _exit(0); }}, {}, 0};
        sigaction(SIGTERM, &action, nullptr);
        CHECK(setrlimit(RLIMIT_CORE, &no_core) == 0);
        for (thread &each : crew)
            CHECK(start_thread(&each, compute, 0, 0, &all) == 0);
        int sockets[2];
        CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, sockets) == 0);
        CHECK(mknod("random", S_IFCHR | 0600, 39 << 8 | 1) == 0);
        const int random = open("random", O_WRONLY);
        // The open descriptor keeps working without the name, and the next call of busy_server()
        // can create the node again.
        CHECK(random != -1 && unlink("random") == 0);
        CHECK(start_thread(&reader, read_much, 0, 0, &all) == 0);
        CHECK(start_thread(&writer, write_much, random, 0, &all) == 0);
        CHECK(start_thread(&sender, send_many, sockets[0], 0, &all) == 0);
        while (read(questions[0], &byte, 1) == 1)
            write(answers[1], &byte, 1);
    });
    const pid_t others[] = {in_child([] { compute(0); }), in_child([] { compute(0); })};
    for (int i = 0; i < 10; i++) {
        sleep_milliseconds(100);
        const long long start = nanoseconds();
        CHECK(write(questions[1], &byte, 1) == 1 && read(answers[0], &byte, 1) == 1);
        const long long took = nanoseconds() - start;
        longest = took > longest ? took : longest;
    }
    // The slowest of the ten answers counts, not the average, so a single long kernel call that
    // holds up the server is noticed.
    CHECK(longest < 50000000);

    CHECK(set(0, SCHED_FIFO, 5) == 0); /* it is not its parent that waits for a turn */
    const long long start = nanoseconds();
    CHECK(kill(server, order) == 0 && waitpid(server, &status, 0) == server && status == end);
    CHECK(nanoseconds() - start < 5000000);
    CHECK(set(0, SCHED_OTHER, -1) == 0);
    for (const pid_t other : others)
        end_child(other);
    for (const int fd : {questions[0], questions[1], answers[0], answers[1]})
        close(fd);
}

static thread late;
static int ends[2], answer;
using way_to_wait = int (*)();

// Each waits at most 50 ms until the pipe can be read and returns the number of ready descriptors:
// 1 if it was told, 0 if the time ran out.
static constexpr way_to_wait ways_to_wait[] = {
    [] {
        pollfd entry = {ends[0], POLLIN, 0};
        return poll(&entry, 1, 50);
    },
    [] {
        fd_set set;
        timeval limit = {0, 50000};
        FD_ZERO(&set);
        FD_SET(ends[0], &set);
        return select(ends[0] + 1, &set, nullptr, nullptr, &limit);
    },
    [] {
        const int queue = kqueue();
        struct kevent event = {unsigned(ends[0]), EVFILT_READ, EV_ADD};
        const timespec limit = {0, 50000000};
        const int count = kevent(queue, &event, 1, &event, 1, &limit);
        close(queue);
        return count;
    },
};

/* Whoever is told in time has not waited in vain, however late he gets the processor. */
static void told_in_time()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    char byte;

    CHECK(pipe(ends) == 0 && set(self, SCHED_FIFO, 5) == 0);
    for (auto way : ways_to_wait) {
        answer = -1;
        // The function travels through the thread's int argument and is cast back there, which
        // needs pointers that fit into an int.
        CHECK(start_thread(
                  &late, [](int call) { answer = reinterpret_cast<way_to_wait>(call)(); },
                  int(way)) == 0);
        sleep_milliseconds(10);
        CHECK(write(ends[1], "", 1) == 1);
        // The byte was written after about 10 ms, within the limit of 50. Computing for 80 ms
        // keeps the processor until that limit has passed, and the waiting thread must still
        // report 1.
        for (const long long end = nanoseconds() + 80000000; nanoseconds() < end;)
            continue;
        CHECK(join_thread(&late) == 0 && answer == 1);
        // Takes the byte out, or the next way would find the pipe ready before anything is
        // written.
        CHECK(read(ends[0], &byte, 1) == 1);
    }
    CHECK(set(self, SCHED_OTHER, -1) == 0);
    close(ends[0]);
    close(ends[1]);
}

static int spin_lock;

static void take_spin_lock()
{
    // The exchange returns the old value: 0 means that the lock was free and is now taken, 1 that
    // somebody has it.
    while (__atomic_exchange_n(&spin_lock, 1, __ATOMIC_SEQ_CST))
        give_way();
}

static void compute_half_a_millisecond()
{
    for (const long long begin = nanoseconds(); nanoseconds() - begin < 500000;)
        continue;
}

/* Computes, and has the lock for a moment now and then. */
static void compute_with_lock(int)
{
    for (;;) {
        take_spin_lock();
        compute_half_a_millisecond();
        store(spin_lock, 0);
        compute_half_a_millisecond();
    }
}

/* Who spins for a lock lets its holder run, though that one computes and so is less urgent. */
static void spinning_for_a_lock()
{
    long long longest = 0;

    CHECK(start_thread(&other, compute_with_lock, 0) == 0);
    // By then the other thread has computed for a second and has become less urgent than this one,
    // which slept.
    sleep_milliseconds(1000);
    for (int i = 0; i < 20; i++) {
        sleep_milliseconds(70);
        const long long begin = nanoseconds();
        take_spin_lock();
        const long long waited = nanoseconds() - begin;
        store(spin_lock, 0);
        longest = longest < waited ? waited : longest;
    }
    // The holder needs half a millisecond at most to release the lock. Longer waits come from its
    // not getting the processor.
    CHECK(longest < 40000000);
}

// 1 while it is the other thread's turn; that one sets it back to 0 as its answer.
static int turn;

static void answer_after_computing(int)
{
    for (const long long begin = nanoseconds(); nanoseconds() - begin < 1000000000;)
        continue;
    for (;;) {
        while (load(turn) == 0)
            give_way();
        store(turn, 0);
    }
}

/* Two threads hand the turn to and fro: none waits for the clock, though one is less urgent. */
static void taking_turns()
{
    CHECK(start_thread(&other, answer_after_computing, 0) == 0);
    // Longer than the second that the other thread computes first, so that it is ready to answer.
    sleep_milliseconds(1100);
    const long long begin = nanoseconds();
    for (int i = 0; i < 1000; i++) {
        store(turn, 1);
        while (load(turn) == 1)
            give_way();
    }
    // 1000 exchanges in a second leave 1 ms for each. If each had to wait for a clock tick of 10
    // ms, they would take 10 seconds.
    CHECK(nanoseconds() - begin < 1000000000);
}

int main()
{
    idle_threads();
    commands_beside_an_overloaded_server();
    waking_a_nice_process();
    nice_jobs();
    end_of_a_wait();
    jobs_in_the_background();
    order_of_commands();
    busy_server(SIGTERM, 0);
    busy_server(SIGQUIT, SIGQUIT);
    keys_beside_busy_programs();
    turns_of_real_time_threads();
    told_in_time();
    // Started only now, as the tests from here to processor_sets() compare this second thread with
    // the first. It is released after them, and its structure is used again by the children below.
    CHECK(start_thread(&other, wait_for_end, 0) == 0);
    parameters();
    ceilings();
    under_a_ceiling();
    affinities();
    processor_sets();
    CHECK(read_number(nullptr, "posix_sched") == 200112);
    CHECK(read_number("sched", "pri_min") == 0 && read_number("sched", "pri_max") == 63);
    store(stage, 1);
    CHECK(join_thread(&other) == 0);
    expect_success(in_child(ends_for_many));
    expect_success(in_child(spinning_for_a_lock));
    expect_success(in_child(taking_turns));

    // setuid() can't be undone, so the privileges are given up in a child, which reports its
    // failed checks as its exit status.
    const pid_t pid = started(fork());
    if (pid == 0) {
        without_privileges();
        _exit(failed_checks);
    }
    expect_success(pid);
    return failed_checks;
}
