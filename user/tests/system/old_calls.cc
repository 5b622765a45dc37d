/*
 * Programs of earlier releases make calls of their own, with smaller records. They are told what
 * today's programs are told, as far as it fits, and not a byte is written behind their records.
 */
#include "abi/old_records.h"
#include "children.h"
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <time.h>

// Calls the old entry points directly and holds their answers against today's calls, fixed numbers
// or the state they leave behind. main makes old.file and keeps it open in `file`, which several
// checks need, then runs the groups one after another and turns failed_checks into the exit
// status. Records are laid against the end of a mapped page, so that a byte too many faults
// instead of going unseen. Several checks change the whole system or the process, such as the
// clock, the host name and the file size limit, and put it back before they return.
static constexpr int PAGE = 8192;
static constexpr const char *PATH = "old.file";

extern "C" {
// The names have C linkage, as they must match the symbols exactly. Lengths are unsigned and
// offsets int, so both are 32 bits wide here, unlike size_t and off_t in today's calls.
int compat_43_creat(const char *path, mode_t);
int compat_43_fstat(int fd, stat43 *);
int compat_43_getdirentries(int fd, char *, unsigned, std::int32_t *base);
int compat_43_getdtablesize();
int compat_43_gethostname(char *, unsigned length);
int compat_43_getkerninfo(int op, void *, std::int32_t *size, int argument);
int compat_43_getpagesize();
int compat_43_getrlimit(int which, rlimit43 *);
int compat_43_getsockname(int fd, void *, socklen_t *);
int compat_43_killpg(pid_t, int signal);
int compat_43_lstat(const char *path, stat43 *);
char *compat_43_mmap(void *, unsigned length, int prot, int flags, int fd, int offset);
int compat_43_quota();
int compat_43_recvfrom(int fd, void *, unsigned, int flags, void *, socklen_t *);
int compat_43_recvmsg(int fd, msghdr43 *, int flags);
int compat_43_sendmsg(int fd, const msghdr43 *, int flags);
int compat_43_sethostname(const char *, unsigned length);
int compat_43_setrlimit(int which, const rlimit43 *);
unsigned compat_43_sigblock(unsigned mask);
unsigned compat_43_sigsetmask(unsigned mask);
int compat_43_sigstack(const sigstack43 *, sigstack43 *);
int compat_43_sigvec(int signal, const sigvec43 *, sigvec43 *);
int compat_43_stat(const char *path, stat43 *);
int compat_43_wait();
int compat_50_adjtime(const timeval50 *, timeval50 *);
int compat_50_clock_getres(clockid_t, timespec50 *);
int compat_50_clock_gettime(clockid_t, timespec50 *);
int compat_50_clock_settime(clockid_t, const timespec50 *);
int compat_50_getitimer(int which, itimerval50 *);
int compat_50_getrusage(int who, rusage50 *);
int compat_50_gettimeofday(timeval50 *, timezone *);
int compat_50_nanosleep(const timespec50 *, timespec50 *);
int compat_50_select(int count, void *, void *, void *, const timeval50 *);
int compat_50_pollts(pollfd *, int count, const timespec50 *, const sigset_t *);
int compat_50_setitimer(int which, const itimerval50 *, itimerval50 *);
int compat_50_settimeofday(const timeval50 *, const timezone *);
int compat_50_wait4(pid_t, int *status, int options, rusage50 *);
int compat_50___fstat30(int fd, stat50 *);
int compat_50___lstat30(const char *path, stat50 *);
int compat_50___ntp_gettime30(ntptimeval50 *);
int compat_50___stat30(const char *path, stat50 *);
int compat_60_sa_yield();
int compat_90_statvfs1(const char *path, statvfs90 *, int flags);
int compat_90_fstatvfs1(int fd, statvfs90 *, int flags);
int compat_90_getvfsstat(statvfs90 *, unsigned size, int flags);
}

/* A record that ends with a page, behind which there is nothing. */
static char *end_of_page()
{
    // Set up once, at the first call; later calls get the same page, so one record overwrites
    // another. Both pages are mapped together, which makes the address behind the first one ours
    // to unmap. With a single page, some other mapping could lie there and take a stray write
    // without a fault.
    static char *const page = [] {
        auto *pages = static_cast<char *>(
            mmap(nullptr, 2 * PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
        CHECK(munmap(pages + PAGE, PAGE) == 0);
        return pages;
    }();
    // This address is itself not mapped. Callers subtract the size of their record: 64 bytes begin
    // at offset 8128 and end with byte 8191.
    return page + PAGE;
}

// Only reads the address as another type; nothing is copied or checked, so the caller answers for
// room and lifetime.
template <class Record>
static Record *at(char *address)
{
    return reinterpret_cast<Record *>(address);
}

// main opens it before the first check, since the fstat and fstatvfs1 entries, directories() and
// sockets() take it as an open descriptor of a plain file.
static int file; /* PATH */

/* Each writes a whole record: no byte more, and none less. */
static constexpr struct {
    const char *name;
    // The bytes the old layout takes, as a plain number and not as sizeof, so a struct that
    // changes in the header does not take the expected size along with it.
    unsigned size;
    // Gives 0 when the record was written and -1 with errno set when not. Calls with other good
    // answers are brought to this form: __ntp_gettime30 may return any number from 0 up,
    // getvfsstat a count.
    int (*ask)(char *to);
} records[] = {
    {"stat", 64, [](char *to) { return compat_43_stat(PATH, at<stat43>(to)); }},
    {"lstat", 64, [](char *to) { return compat_43_lstat(PATH, at<stat43>(to)); }},
    {"fstat", 64, [](char *to) { return compat_43_fstat(file, at<stat43>(to)); }},
    {"getrlimit", 8, [](char *to) { return compat_43_getrlimit(0, at<rlimit43>(to)); }},
    {"sigvec", 12, [](char *to) { return compat_43_sigvec(SIGUSR1, nullptr, at<sigvec43>(to)); }},
    {"sigstack", 8, [](char *to) { return compat_43_sigstack(nullptr, at<sigstack43>(to)); }},
    {"__stat30", 104, [](char *to) { return compat_50___stat30(PATH, at<stat50>(to)); }},
    {"__lstat30", 104, [](char *to) { return compat_50___lstat30(PATH, at<stat50>(to)); }},
    {"__fstat30", 104, [](char *to) { return compat_50___fstat30(file, at<stat50>(to)); }},
    {"clock_gettime", 8,
     [](char *to) { return compat_50_clock_gettime(CLOCK_REALTIME, at<timespec50>(to)); }},
    {"clock_getres", 8,
     [](char *to) { return compat_50_clock_getres(CLOCK_REALTIME, at<timespec50>(to)); }},
    {"gettimeofday", 8,
     [](char *to) { return compat_50_gettimeofday(at<timeval50>(to), nullptr); }},
    {"time zone", 8, [](char *to) { return compat_50_gettimeofday(nullptr, at<timezone>(to)); }},
    {"getitimer", 16, [](char *to) { return compat_50_getitimer(0, at<itimerval50>(to)); }},
    {"setitimer", 16,
     [](char *to) { return compat_50_setitimer(0, nullptr, at<itimerval50>(to)); }},
    {"adjtime", 8, [](char *to) { return compat_50_adjtime(nullptr, at<timeval50>(to)); }},
    {"getrusage", 72, [](char *to) { return compat_50_getrusage(0, at<rusage50>(to)); }},
    {"__ntp_gettime30", 24,
     [](char *to) { return compat_50___ntp_gettime30(at<ntptimeval50>(to)) < 0 ? -1 : 0; }},
    {"statvfs1", 2232, [](char *to) { return compat_90_statvfs1("/", at<statvfs90>(to), 0); }},
    {"fstatvfs1", 2232, [](char *to) { return compat_90_fstatvfs1(file, at<statvfs90>(to), 0); }},
    {"getvfsstat", 2232,
     [](char *to) {
         // The room is for one record, so the count must be 1, however many file systems are
         // mounted.
         return compat_90_getvfsstat(at<statvfs90>(to), sizeof(statvfs90), 0) == 1 ? 0 : -1;
     }},
};

// Asks twice for each record: once where it just fits, which fails if the call writes more, and
// once where its end is missing, which succeeds if the call writes less.
static void sizes()
{
    for (const auto &[name, size, ask] : records) {
        if (ask(end_of_page() - size) != 0) {
            print(name, ": error ", errno);
            failed_checks++;
        }
        // Cleared so that an EFAULT left from the first attempt cannot pass for the answer of the
        // second.
        errno = 0;
        // Four bytes further on, the last four lie outside the page. A record of 8 bytes then
        // begins at 8188, and its second half at 8192 must fault. A step of four keeps the address
        // aligned for 32-bit fields.
        if (ask(end_of_page() - size + 4) != -1 || errno != EFAULT) {
            print(name, ": the record is shorter, or the error is ", errno);
            failed_checks++;
        }
    }
}

/* What does not fit reads as "none", and can be written back. */
static void limits()
{
    constexpr std::uint64_t unlimited = 0x7fffffffffffffff;
    // Today's limits and what an old program must read. 1 << 32 needs 33 bits and becomes
    // 0x7fffffff; 0x7ffffffe still fits and stays; 0x80000000 is just too large and becomes
    // 0x7fffffff as well.
    static constexpr struct {
        rlimit now;
        rlimit43 old;
    } cases[] = {
        {{unlimited, unlimited}, {0x7fffffff, 0x7fffffff}},
        {{std::uint64_t{1} << 32, unlimited}, {0x7fffffff, 0x7fffffff}},
        {{0x7ffffffe, 0x80000000}, {0x7ffffffe, 0x7fffffff}},
    };
    rlimit43 old;
    rlimit now;

    for (const auto &c : cases) {
        CHECK(setrlimit(RLIMIT_FSIZE, &c.now) == 0);
        CHECK(compat_43_getrlimit(RLIMIT_FSIZE, &old) == 0);
        CHECK(old.rlim_cur == c.old.rlim_cur && old.rlim_max == c.old.rlim_max);
    }
    const rlimit43 none = {0x7fffffff, 0x7fffffff};
    // The old "none" must widen to the 64-bit one and not become a real limit of 2147483647 bytes.
    // The last case left a hard limit of 0x80000000, so raising it takes the superuser. It also
    // leaves the later checks without a limit.
    CHECK(compat_43_setrlimit(RLIMIT_FSIZE, &none) == 0 && getrlimit(RLIMIT_FSIZE, &now) == 0);
    CHECK(now.rlim_cur == unlimited && now.rlim_max == unlimited);
    // There is no limit with the number 12, and the call must say so instead of answering with
    // something else.
    CHECK(compat_43_getrlimit(12, &old) == -1 && errno == EINVAL);
    CHECK(getrlimit(RLIMIT_NOFILE, &now) == 0 && compat_43_getdtablesize() == int(now.rlim_cur));
}

static void times()
{
    const timespec50 moment = {0, 20000000};
    // Microseconds run from 0 to 999999, so this is the first value that is out of range.
    const timeval50 too_much = {1, 1000000};
    timespec50 old, later;
    timespec now;

    CHECK(compat_50_clock_gettime(CLOCK_REALTIME, &old) == 0);
    CHECK(clock_gettime(CLOCK_REALTIME, &now) == 0);
    // The old call comes first, so today's time cannot be earlier. The second may turn between the
    // two calls, as from 5.999 to 6.000, hence a difference of 1 is allowed.
    CHECK(now.tv_sec - old.tv_sec <= 1 && now.tv_sec >= old.tv_sec);
    CHECK(compat_50_nanosleep(&moment, nullptr) == 0);
    CHECK(compat_50_pollts(nullptr, 0, &moment, nullptr) == 0);
    CHECK(compat_50_clock_gettime(CLOCK_REALTIME, &later) == 0);
    // Two waits of 20 ms each make at least 40000000 ns. From 5.990 s to 6.032 s it is 1000000000
    // + 32000000 - 990000000 = 42000000. The ll keeps the sum in 64 bits, as three seconds in
    // nanoseconds no longer fit in 32.
    CHECK((later.tv_sec - old.tv_sec) * 1000000000ll + later.tv_nsec - old.tv_nsec >= 40000000);
    CHECK(compat_50_select(0, nullptr, nullptr, nullptr, &too_much) == -1 && errno == EINVAL);

    /* An alarm ends a sleep, which tells what was left of it. */
    const itimerval50 soon = {{0, 0}, {0, 20000}};
    const timespec50 long_time = {100, 0};
    // An empty handler is needed: by default the alarm would end the program, and an ignored
    // signal would not interrupt the sleep.
    signal(SIGALRM, [](int) {});
    // Goes off once, after 20000 microseconds, since the interval is zero.
    CHECK(compat_50_setitimer(0, &soon, nullptr) == 0);
    CHECK(compat_50_nanosleep(&long_time, &later) == -1 && errno == EINTR);
    // About 0.02 s of the 100 have passed, so some 99.98 are left, and the whole seconds read 99.
    CHECK(later.tv_sec == 99);
}

/* Whoever sets the clock sets today's. */
static void setting_the_clock()
{
    // Both ways to set the clock take seconds and milliseconds here and scale them to their own
    // unit, so that one loop can try the same times on each. 250 becomes 250000000 ns or 250000
    // microseconds.
    static constexpr int (*set[])(int second, int millisecond) = {
        [](int second, int millisecond) {
            const timespec50 wanted = {second, millisecond * 1000000};
            return compat_50_clock_settime(CLOCK_REALTIME, &wanted);
        },
        [](int second, int millisecond) {
            const timeval50 wanted = {second, millisecond * 1000};
            return compat_50_settimeofday(&wanted, nullptr);
        }};
    timespec50 before;
    timespec now;

    CHECK(compat_50_clock_gettime(CLOCK_REALTIME, &before) == 0);
    for (const auto set_to : set) {
        // 2000000000 is still below 2147483647, the most that 32 signed bits hold, so the old
        // record can carry it.
        CHECK(set_to(2000000000, 250) == 0 && clock_gettime(CLOCK_REALTIME, &now) == 0);
        CHECK(now.tv_sec == 2000000000 && now.tv_nsec >= 250000000);
        // 1000 ms scale to exactly one full second in the fraction, the first value out of range
        // in either unit.
        CHECK(set_to(1000000000, 1000) == -1 && errno == EINVAL);
        // Back to the time read at the start, after each way, so that the clock does not stay in
        // the future for the rest of the system. It loses only the time spent here.
        CHECK(compat_50_clock_settime(CLOCK_REALTIME, &before) == 0);
    }
}

static void children()
{
    rusage50 usage = {};
    int status = 7;
    const pid_t first = in_child([] { _exit(3); });

    // An exit code stands in the second byte of the status: 3 << 8 is 768.
    CHECK(compat_50_wait4(first, &status, 0, &usage) == first && status == 3 << 8);
    CHECK(usage.ru_counts[0] > 0); /* it took memory */
    // wait4 has already collected the only child, so nothing is left to wait for.
    CHECK(compat_43_wait() == -1 && errno == ECHILD);
    const pid_t second = in_child([] { poll(nullptr, 0, -1); });
    // The second child sleeps without end, so WNOHANG must return 0 at once and leave the status
    // alone: it still holds the 768 of the first child.
    CHECK(compat_50_wait4(second, &status, WNOHANG, &usage) == 0 && status == 3 << 8);
    kill(second, SIGKILL);
    CHECK(compat_43_wait() == second);
    // Group 0 is the caller's own and signal 0 is only checked, not sent; a real signal would hit
    // this program. 64 is no signal number and is refused.
    CHECK(compat_43_killpg(0, 0) == 0 && compat_43_killpg(0, 64) == -1 && errno == EINVAL);
}

static void signals()
{
    // Signal n has bit n - 1, so 0x10 is signal 5.
    constexpr std::uint32_t mask = 0x10 | 1u << (SIGUSR1 - 1); /* its own signal is always there */
    // A handler of 1 is SIG_IGN as a number. The flags are 0.
    const sigvec43 ignore = {1, 0x10, 0};
    struct sigaction now;
    sigvec43 old;

    CHECK(compat_43_sigvec(SIGUSR1, &ignore, nullptr) == 0);
    // Under the old rules interrupted calls start again unless a flag says otherwise, so flags of
    // 0 become SA_RESTART, and are read back as 0 further down.
    CHECK(sigaction(SIGUSR1, nullptr, &now) == 0 && now.sa_flags == SA_RESTART);
    CHECK(now.sa_handler == SIG_IGN && now.sa_mask.bits[0] == mask);
    CHECK(compat_43_sigvec(SIGUSR1, nullptr, &old) == 0);
    CHECK(old.sv_handler == 1 && old.sv_flags == 0 && old.sv_mask == mask);
    // sigblock adds to the mask and returns the one before: first 0, then 0x6. The mask is now 0x6
    // | 0x8 = 0xe.
    CHECK(compat_43_sigblock(0x6) == 0 && compat_43_sigblock(0x8) == 0x6);
    // sigsetmask replaces the mask and returns 0xe; blocking nothing then only reads it, and it
    // must be empty again.
    CHECK(compat_43_sigsetmask(0) == 0xe && compat_43_sigblock(0) == 0);

    signal(SIGSYS, SIG_DFL);
    int status;
    // The call ends its caller with SIGSYS, so it is made in a child. The default action is set
    // beforehand, in the parent, for the child to inherit.
    const pid_t pid = in_child([] { compat_60_sa_yield(); });
    CHECK(waitpid(pid, &status, 0) == pid && (status & 0x7f) == SIGSYS);
    CHECK(compat_43_quota() == -1 && errno == ENOSYS);
}

/* The same names in the same order as today's entries, however little is read at once. */
static void directories()
{
    char buffer[300];
    std::int32_t base;
    const int fd = open("/", O_RDONLY);
    DIR *directory = opendir("/");
    int length, count = 0;

    // Eight bytes are less than the smallest entry of 12. The answer is 0, and the position must
    // not move: the loop below still has to begin with the first entry.
    CHECK(compat_43_getdirentries(fd, buffer, 8, &base) == 0);
    while ((length = compat_43_getdirentries(fd, buffer, sizeof(buffer), &base)) > 0) {
        for (int place = 0; place < length; count++) {
            const auto *old = at<const dirent43>(buffer + place);
            const dirent *now = readdir(directory);
            CHECK(now && old->d_reclen % 4 == 0 && old->d_reclen >= 12);
            // Without this a length of 0 would keep `place` where it is, and the loop would never
            // end.
            if (!now || old->d_reclen < 12)
                return;
            // The old record has 32 bits for the file number, so only the low half of today's can
            // be compared.
            CHECK(old->d_fileno == std::uint32_t(now->d_fileno));
            CHECK(old->d_namlen == now->d_namlen && strcmp(old->d_name, now->d_name) == 0);
            place += old->d_reclen;
        }
    }
    // The loop ends at 0 as well as at an error, so the length tells which. Today's list must be
    // at its end too, or the old one has left something out.
    CHECK(length == 0 && count > 3 && !readdir(directory));
    closedir(directory);
    CHECK(compat_43_getdirentries(file, buffer, sizeof(buffer), &base) == -1 && errno == ENOTDIR);
    close(fd);
}

// The old message records hold addresses as plain integers.
static vaddr_t number(const void *address)
{
    return reinterpret_cast<vaddr_t>(address);
}

static void sockets()
{
    // `behind` catches what is written past the old address: its "abc" must survive the call.
    struct {
        sockaddr43 address;
        char behind[4];
    } name = {{}, "abc"};
    int ends[2], passed[2] = {file, file}, got[8] = {};
    char text[4] = "abc";
    iovec data = {text, 4};
    socklen_t length = 1;

    CHECK(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) == 0);
    memset(&name.address, 0x55, sizeof(name.address));
    CHECK(compat_43_getsockname(ends[0], &name, &length) == 0);
    CHECK(name.address.sa_family != 0x55 && (name.address.sa_family & 0xff) == 0x55); /* one byte */
    length = sizeof(name.address);
    CHECK(compat_43_getsockname(ends[0], &name, &length) == 0);
    CHECK(name.address.sa_family == AF_UNIX && strcmp(name.behind, "abc") == 0);

    const msghdr43 sent = {.msg_iov = number(&data),
                           .msg_iovlen = 1,
                           .msg_accrights = number(passed),
                           .msg_accrightslen = sizeof(passed)};
    // Lengths go in as the room there is and come out as what was used. The rights are bare
    // descriptors, without the header that today's control messages have.
    msghdr43 message = {.msg_name = number(&name),
                        .msg_namelen = sizeof(name.address),
                        .msg_iov = number(&data),
                        .msg_iovlen = 1,
                        .msg_accrights = number(got),
                        .msg_accrightslen = sizeof(got)};
    CHECK(compat_43_sendmsg(ends[0], &sent, 0) == 4);
    CHECK(compat_43_recvmsg(ends[1], &message, 0) == 4);
    // Two descriptors of four bytes each. The third place still holds its 0, so nothing was
    // written behind them.
    CHECK(message.msg_accrightslen == 8 && got[0] > 2 && got[1] > got[0] && got[2] == 0);
    CHECK(name.address.sa_family == AF_UNIX);
    CHECK(close(got[0]) == 0 && close(got[1]) == 0);

    /* Descriptors for which there is no room are closed again. */
    message.msg_accrightslen = 4;
    CHECK(compat_43_sendmsg(ends[0], &sent, 0) == 4);
    CHECK(compat_43_recvmsg(ends[1], &message, 0) == 4 && message.msg_accrightslen == 0);
    // dup takes the lowest free number. If that is again the first one received before, the two
    // descriptors that did not fit are not left open.
    const int next = dup(file);
    CHECK(next == got[0]);
    close(next);
    message.msg_accrightslen = 217;
    // Both messages have been taken, so a call that went on to receive would wait here for ever;
    // the length has to be refused first.
    CHECK(compat_43_recvmsg(ends[1], &message, 0) == -1 && errno == EINVAL);
    close(ends[0]);
    close(ends[1]);
}

static void the_system()
{
    std::int32_t size = 0, room;
    char *page = end_of_page() - PAGE;

    // end_of_page() works with PAGE as well, so it rests on this being the true size.
    CHECK(compat_43_getpagesize() == PAGE);
    // These are old protection and flag bits; today's PROT_READ | PROT_WRITE is 0x3. The write
    // below shows that they were translated.
    char *memory = compat_43_mmap(nullptr, PAGE, 0x6, 0x2, -1, 0); /* to read and write */
    CHECK(memory != MAP_FAILED);
    memory[0] = 1;
    munmap(memory, PAGE);

    CHECK(compat_43_getkerninfo(0, nullptr, &size, 0) == size && size > 0); /* all processes */
    size = 0;
    CHECK(compat_43_getkerninfo(0x6500, nullptr, &size, 0) == size && size > 94);
    // One byte less than the answer needs must fail, though the page behind it has room for more.
    room = size - 1;
    CHECK(compat_43_getkerninfo(0x6500, page, &room, 0) == -1 && errno == ENOMEM);
    room = size;
    CHECK(compat_43_getkerninfo(0x6500, end_of_page() - size, &room, 0) == size);
    const char *answer = end_of_page() - size; /* which need not be aligned */
    sysinfo43 info;
    memcpy(&info, answer, sizeof(info));
    // The strings follow the record, which gives their places as offsets from the start of the
    // answer.
    CHECK(strcmp(answer + info.machine, "velmora") == 0);
    CHECK(info.pagesize == PAGE && info.hostname < size);
    room = 4097;
    CHECK(compat_43_getkerninfo(0x6500, page, &room, 0) == -1 && errno == EINVAL);
    // 4096 is one less than the room refused just before, so now it is the request itself that is
    // turned down.
    room = PAGE / 2;
    CHECK(compat_43_getkerninfo(0x7700, page, &room, 0) == -1 && errno == EOPNOTSUPP);
}

static void host_name()
{
    const int path[] = {1, 10}; /* kern.hostname */
    char before[256], now[256];
    std::size_t size = sizeof(now);

    CHECK(compat_43_gethostname(before, sizeof(before)) == 0);
    // The length counts, not the NUL: of "fernwood" only "fern" is taken, and sysctl gives 5 bytes
    // with the NUL.
    CHECK(compat_43_sethostname("fernwood", 4) == 0);
    CHECK(sysctl(path, 2, now, &size, nullptr, 0) == 0 && size == 5 && strcmp(now, "fern") == 0);
    // This time the length takes in the NUL, which must not become part of the name. The name
    // belongs to the whole system and so has to be put back.
    CHECK(compat_43_sethostname(before, strlen(before) + 1) == 0);
    CHECK(compat_43_gethostname(now, sizeof(now)) == 0 && strcmp(now, before) == 0);
}

int main()
{
    // creat returns a descriptor for writing only; it is closed at once and the file opened again
    // for both.
    CHECK(close(compat_43_creat(PATH, 0644)) == 0);
    file = open(PATH, O_RDWR);
    sizes();
    limits();
    times();
    setting_the_clock();
    children();
    signals();
    directories();
    sockets();
    the_system();
    host_name();
    close(file);
    unlink(PATH);
    return failed_checks != 0;
}
