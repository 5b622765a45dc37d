/*
 * What a process sees of others beside kern.proc2: their arguments and environment, where they are,
 * their threads, and the record of kern.proc. Who is looked at may have written anything into his
 * memory.
 */
#include "abi/procinfo.h"
#include "abi/ps_strings.h"
#include "as_user.h"
#include "children.h"
#include "measure.h"
#include "settings.h"
#include "threads.h"
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/sysctl.h>

static constexpr int USER = 1000;
static constexpr unsigned STACK_TOP = 0x7fff8000;

static char answer[4096];
static std::size_t size; /* of what came */

/* 0 or the error number. */
template <class... Number>
static int ask(std::size_t room, Number... path)
{
    const int name[] = {CTL_KERN, int(path)...};
    memset(answer, 0x5a, sizeof(answer));
    size = room;
    return sysctl(name, sizeof(name) / sizeof(int), answer, &size, nullptr, 0) ? errno : 0;
}

static int arguments(pid_t pid, std::size_t room = sizeof(answer))
{
    return ask(room, KERN_PROC_ARGS, pid, KERN_PROC_ARGV);
}

static bool came(const char *bytes, std::size_t length)
{
    return size == length && memcmp(answer, bytes, length) == 0 && answer[length] == 0x5a;
}

/* A child whose arguments are what the function makes of them. It lives until it is killed. */
template <class Change>
static pid_t child_with(Change change)
{
    auto *strings = reinterpret_cast<ps_strings *>(STACK_TOP - sizeof(ps_strings));
    int ready[2];
    char byte;

    CHECK(pipe(ready) == 0);
    const pid_t child = started(fork());
    if (child == 0) {
        change(strings);
        write(ready[1], "", 1);
        for (;;)
            pause();
    }
    CHECK(read(ready[0], &byte, 1) == 1);
    close(ready[0]);
    close(ready[1]);
    return child;
}

static void read_good_arguments()
{
    static char *three[] = {const_cast<char *>("one"), const_cast<char *>(""),
                            const_cast<char *>("three"), nullptr};
    pid_t child = child_with([](ps_strings *strings) {
        strings->ps_argvstr = unsigned(three);
        strings->ps_nargvstr = 3;
    });
    CHECK(arguments(child) == 0 && came("one\0\0three", 11));
    CHECK(ask(sizeof(answer), KERN_PROC_ARGS, child, KERN_PROC_NARGV) == 0 && came("\0\0\0\3", 4));
    /* What does not fit is cut, wherever that is. */
    for (std::size_t room : {0, 1, 4, 5, 7, 10})
        CHECK(arguments(child, room) == 0 && came("one\0\0three", room));
    end_child(child);

    /* A full buffer ends the walk: what the vector says of its length costs nobody anything. */
    child = child_with([](ps_strings *strings) {
        strings->ps_argvstr = unsigned(three);
        strings->ps_nargvstr = 1 << 30;
        three[3] = three[2];
    });
    CHECK(arguments(child, 11) == 0 && came("one\0\0three", 11));
    end_child(child);

    /* The vector ends where it says, or at a null pointer before that. */
    child = child_with([](ps_strings *strings) {
        three[1] = nullptr;
        strings->ps_argvstr = unsigned(three);
        strings->ps_nargvstr = 1 << 30;
    });
    CHECK(arguments(child) == 0 && came("one", 4));
    end_child(child);
}

/* Over the ends of pages: those of the vector, and those of the strings. */
static void read_long_arguments()
{
    constexpr std::size_t page = 8192, length = 3 * page, count = 3000;
    const pid_t child = child_with([](ps_strings *strings) {
        auto *text = static_cast<char *>(malloc(length));
        auto **vector = static_cast<char **>(malloc(count * sizeof(char *)));
        for (std::size_t i = 0; i < length; i++)
            text[i] = 'a' + i % 26;
        text[length - 1] = '\0';
        for (std::size_t i = 0; i < count; i++)
            vector[i] = text + length - 2; /* one character */
        vector[count - 1] = text;
        strings->ps_argvstr = unsigned(vector);
        strings->ps_nargvstr = count;
    });
    auto *all = static_cast<char *>(malloc(length + 2 * count));
    const int name[] = {CTL_KERN, KERN_PROC_ARGS, child, KERN_PROC_ARGV};
    std::size_t came = length + 2 * count;
    CHECK(sysctl(name, 4, all, &came, nullptr, 0) == 0 && came == 2 * (count - 1) + length);
    const char *text = all + 2 * (count - 1);
    CHECK(text[-2] == char('a' + (length - 2) % 26) && text[-1] == '\0');
    std::size_t right = 0;
    while (right < length - 1 && text[right] == char('a' + right % 26))
        right++;
    CHECK(right == length - 1 && text[right] == '\0');
    free(all);
    end_child(child);
}

static void read_bad_arguments()
{
    static char *vector[2];
    static const struct {
        unsigned string;
        unsigned array; /* 0: `vector` */
        int count;
    } cases[] = {
        {0x80000000, 0, 1},                                        /* the kernel's memory */
        {0xc0000000, 0, 1}, {0xffffffff, 0, 1}, {STACK_TOP, 0, 1}, /* nothing is there */
        {0, 0x80000000, 1}, {0, 0xfffffffc, 2}, {0, STACK_TOP - 2, 1}, {0, 0, -1},
    };
    for (const auto &c : cases) {
        const pid_t child = child_with([c](ps_strings *strings) {
            vector[0] = reinterpret_cast<char *>(c.string);
            strings->ps_argvstr = c.array ? c.array : unsigned(vector);
            strings->ps_nargvstr = c.count;
        });
        if (arguments(child) == 0 || answer[0] != 0x5a) {
            print("string ", c.string, ", array ", c.array, ", count ", c.count);
            failed_checks++;
        }
        end_child(child);
    }
}

static pid_t looked_at;

static int ask_for_mappings()
{
    constexpr int VM_PROC = 16, VM_PROC_MAP = 1;
    const int name[] = {CTL_VM, VM_PROC, VM_PROC_MAP, looked_at, 100};
    return sysctl(name, 5, nullptr, &size, nullptr, 0);
}

static void ask_without_privileges()
{
    looked_at = getpid();
    expect_error(USER, "arguments", [] { return -arguments(looked_at); }, 0);
    const auto environment = [] {
        return ask(sizeof(answer), KERN_PROC_ARGS, looked_at, KERN_PROC_ENV) ? -1 : 0;
    };
    expect_error(0, "environment", environment, 0);
    expect_error(USER, "environment of another user", environment, EPERM);
    expect_error(
        USER, "count of it",
        [] { return ask(4, KERN_PROC_ARGS, looked_at, KERN_PROC_NENV) ? -1 : 0; }, EPERM);
    expect_error(0, "mappings", ask_for_mappings, 0);
    expect_error(USER, "mappings of another user", ask_for_mappings, EPERM);
    looked_at = -1;
    expect_error(USER, "his own mappings", ask_for_mappings, 0);
}

static void ask_for_places()
{
    constexpr int itself = -1;
    CHECK(chdir("/dev") == 0);
    for (const pid_t pid : {itself, getpid()}) {
        CHECK(ask(100, KERN_PROC_ARGS, pid, KERN_PROC_CWD) == 0 && came("/dev", 5));
        CHECK(ask(3, KERN_PROC_ARGS, pid, KERN_PROC_CWD) == ENOSPC && size == 5);
        CHECK(memcmp(answer, "/deZ", 4) == 0);
        CHECK(ask(100, KERN_PROC_ARGS, pid, KERN_PROC_PATHNAME) == 0 && size == strlen(answer) + 1);
        CHECK(strstr(answer, "process_views"));
    }
    CHECK(chdir("/") == 0);

    /* A thread of the kernel has no arguments, and nobody is process 29999. */
    CHECK(arguments(0) == EINVAL && arguments(29999) == EINVAL && arguments(itself) == EINVAL);
    CHECK(ask(100, KERN_PROC_ARGS, 29999, KERN_PROC_CWD) == ESRCH);
    for (int what : {0, KERN_PROC_CWD + 1})
        CHECK(ask(100, KERN_PROC_ARGS, getpid(), what) == EINVAL);
}

static int stop = 0;

static void wait_for_end(int)
{
    while (!load(stop))
        futex(&stop, FUTEX_WAIT, 0);
}

static void list_threads()
{
    static thread threads[3];
    const auto *records = reinterpret_cast<const kinfo_lwp *>(answer);
    const pid_t pid = getpid();

    for (thread &t : threads)
        CHECK(start_thread(&t, wait_for_end, 0) == 0);
    CHECK(thread_call(SYS__lwp_setname, threads[1].id, "a name that is too long") == 0);
    CHECK(becomes_true([&] {
        CHECK(ask(sizeof(answer), KERN_LWP, pid, sizeof(kinfo_lwp), 10) == 0 && size == 4 * 128);
        int asleep = 0;
        for (int i = 0; i < 4; i++)
            asleep += strncmp(records[i].l_wmesg, "futex", 5) == 0;
        return asleep == 3;
    }));
    int found = 0;
    for (int i = 0; i < 4; i++) {
        CHECK(records[i].l_pid == pid);
        if (records[i].l_lid != threads[1].id)
            continue;
        found++;
        CHECK(strcmp(records[i].l_name, "a name that is ") == 0);
    }
    CHECK(found == 1);

    /* As many as fit, and as much of each as is wanted. */
    CHECK(ask(3 * 36, KERN_LWP, pid, 36, 10) == ENOMEM && size == 3 * 36);
    CHECK(answer[size] == 0x5a && records[0].l_lid != 0);
    CHECK(ask(sizeof(answer), KERN_LWP, pid, 136, 2) == ENOMEM && size == 2 * 136);
    CHECK(answer[128] == 0x5a && answer[135] == 0x5a && answer[2 * 136 - 1] == 0x5a);
    CHECK(ask(sizeof(answer), KERN_LWP, -1, sizeof(kinfo_lwp), 0) == ENOMEM && size == 0);
    for (int bad : {0, -1, -128})
        CHECK(ask(sizeof(answer), KERN_LWP, pid, bad, 10) == EINVAL);
    CHECK(ask(sizeof(answer), KERN_LWP, pid, 128, -1) == EINVAL);
    CHECK(ask(sizeof(answer), KERN_LWP, 29999, 128, 1) == ESRCH);
    CHECK(answer[0] == 0x5a);

    store(stop, 1);
    futex(&stop, FUTEX_WAKE, 3);
    for (const thread &t : threads)
        CHECK(join_thread(&t) == 0);
}

template <class Deed>
static void as_user(Deed deed)
{
    expect_success(in_child([&] {
        CHECK(setuid(USER) == 0);
        deed();
    }));
}

/* In a group of its own, whose first process stops before it replaces any. */
[[noreturn]] static void replace_workers()
{
    pid_t workers[20];
    const auto work = [] { pause(); };

    setpgid(0, 0);
    for (pid_t &worker : workers)
        worker = in_child(work);
    kill(getpid(), SIGSTOP);
    for (;;)
        for (pid_t &oldest : workers) {
            const pid_t next = in_child(work);
            end_child(oldest);
            oldest = next;
            sleep_a_moment(1);
        }
}

/* Each new worker begins before the oldest ends: there are never fewer, and no list shows fewer. */
static void list_what_moves()
{
    constexpr int KERN_FILE2 = 77, BY_PROCESS = 2, WORD = 4, MOST = sizeof(answer) / WORD;
    struct {
        int (*ask_for)();
        std::size_t all = 0;
    } lists[] = {
        {[] { return ask(sizeof(answer), KERN_PROC2, KERN_PROC_ALL, 0, WORD, MOST); }},
        {[] { return ask(sizeof(answer), KERN_LWP, -1, WORD, MOST); }},
        {[] { return ask(sizeof(answer), KERN_FILE2, BY_PROCESS, -1, WORD, MOST); }},
    };
    const pid_t group = in_child(replace_workers);
    CHECK(waitpid(group, nullptr, WUNTRACED) == group);
    for (auto &list : lists) {
        CHECK(list.ask_for() == 0);
        list.all = size;
    }
    CHECK(kill(group, SIGCONT) == 0);
    for (const auto &list : lists)
        for (const int end = milliseconds() + 500; milliseconds() < end;)
            CHECK(list.ask_for() == 0 && size >= list.all);
    CHECK(kill(-group, SIGKILL) == 0 && waitpid(group, nullptr, 0) == group);
}

/* Addresses in the kernel are for those who may see them. */
static void set_exposure(int level)
{
    set("kern.expose_address", level);
}

static void read_old_record()
{
    const auto *record = reinterpret_cast<const kproc *>(answer);

    const pid_t pid = getpid();
    const auto look = [&] {
        CHECK(ask(sizeof(answer), KERN_PROC, KERN_PROC_PID, pid) == 0 && size == 1280);
        CHECK(record->kp_proc.p_pid == pid && record->kp_eproc.e_vm_rssize > 0);
        CHECK(strcmp(record->kp_proc.p_comm, "process_views") == 0);
        return record->kp_eproc.e_paddr;
    };
    const unsigned address = look();
    CHECK(address >> 31 && record->kp_proc.p_psstrp == STACK_TOP - sizeof(ps_strings));
    CHECK(record->kp_eproc.e_ppid == getppid() && record->kp_eproc.e_ucred.cr_uid == 0);
    as_user([&] {
        const unsigned hidden = look();
        CHECK(hidden != address && look() == hidden);
        CHECK(record->kp_proc.p_psstrp != STACK_TOP - sizeof(ps_strings));
    });
    set_exposure(2);
    as_user([&] { CHECK(look() == address); });
    set_exposure(1);

    CHECK(ask(1279, KERN_PROC, KERN_PROC_PID, getpid()) == ENOMEM && size == 0);
    CHECK(ask(sizeof(answer), KERN_PROC, KERN_PROC_PID) == EINVAL);
    CHECK(ask(sizeof(answer), KERN_PROC, KERN_PROC_ALL, 0) == EINVAL);
}

/* Where users do not see each other's processes, no view shows any. */
static void look_through_curtain()
{
    const auto *threads = reinterpret_cast<const kinfo_lwp *>(answer);
    const pid_t pid = getpid();

    CHECK(ask(sizeof(answer), KERN_LWP, pid, sizeof(kinfo_lwp), 1) == 0 && size == 128);
    const std::uint64_t address = threads->l_laddr;
    as_user([&] {
        CHECK(ask(sizeof(answer), KERN_LWP, pid, sizeof(kinfo_lwp), 1) == 0 && size == 128);
        CHECK(threads->l_lid == pid && threads->l_laddr != address);
    });

    set("security.models.extensions.curtain", 1);
    as_user([&] {
        CHECK(ask(sizeof(answer), KERN_LWP, pid, sizeof(kinfo_lwp), 1) == 0 && size == 0);
        CHECK(ask(sizeof(answer), KERN_PROC, KERN_PROC_PID, pid) == 0 && size == 0);
        CHECK(ask(sizeof(answer), KERN_PROC2, KERN_PROC_PID, pid, sizeof(kproc2), 1) == 0);
        CHECK(size == 0);
        for (int what = KERN_PROC_ARGV; what <= KERN_PROC_CWD; what++)
            CHECK(ask(sizeof(answer), KERN_PROC_ARGS, pid, what) == EPERM && answer[0] == 0x5a);
    });
    set("security.models.extensions.curtain", 0);
}

int main()
{
    read_good_arguments();
    read_long_arguments();
    read_bad_arguments();
    ask_without_privileges();
    ask_for_places();
    list_threads();
    list_what_moves();
    read_old_record();
    look_through_curtain();
    return failed_checks != 0;
}
