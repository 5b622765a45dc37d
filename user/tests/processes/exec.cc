/*
 * Running programs. This one runs itself, with a first argument that says what to look at then, and
 * ends with 0 when all is as it should be.
 */
#include "abi/elf.h"
#include "abi/procinfo.h"
#include "children.h"
#include "settings.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <mqueue.h>
#include <sched.h>
#include <signal.h>
#include <spawn.h>
#include <string.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using strings = const char *const *;

// The program must be installed under this very path: it is run and copied from here, and
// look_at_script() compares its first argument with the same name.
static constexpr char self[] = "/bin/exec";
// An empty list, which also serves as a list of no arguments where lend_rights() needs one.
static constexpr const char *no_environment[] = {nullptr};
static constexpr int ARG_MAX = 256 * 1024;
static constexpr uid_t STRANGER = 4711; /* whom no process ever belonged to */

// Shared by everything that reads or builds a file or a long argument, so its contents last only
// until the next use. The whole program must fit into it for copy_self().
static char buffer[1 << 20];

/* What a child does, and how it ended: minus its error when exec refused. */
template <class Deed>
static int end_of(Deed deed)
{
    // Turns the three ways to end into one number. A code below 100 is the new program's own; a
    // deed that returns passes errno on as 100 + errno, so ENOENT, 2, leaves as 102 and is
    // returned as -2; a signal gives 1000 and its number. Codes of the new program must therefore
    // stay below 100 to be read as they are.
    int status = 0;
    const pid_t child = started(fork());

    if (child == 0) {
        deed();
        _exit(errno < 100 ? 100 + errno : 99);
    }
    CHECK(waitpid(child, &status, 0) == child);
    if (WIFSIGNALED(status))
        return 1000 + WTERMSIG(status);
    const int code = WEXITSTATUS(status);
    return code >= 100 ? 100 - code : code;
}

static int run(const char *path, strings arguments, strings environment = no_environment)
{
    return end_of([=] { execve(path, arguments, environment); });
}

// The second argument selects what main() does in the new program.
static int run(const char *path, const char *what)
{
    const char *const arguments[] = {path, what, nullptr};
    return run(path, arguments);
}

// Makes a new file each time, as a program from an earlier test may still be using the old one. It
// is closed before anyone runs it, since a file open for writing cannot be executed.
static void write_file(const char *path, const void *contents, unsigned size, mode_t mode = 0755)
{
    unlink(path);
    const int fd = open(path, O_CREAT | O_WRONLY | O_EXCL, mode);
    CHECK(fd >= 0 && write(fd, contents, size) == ssize_t(size) && close(fd) == 0);
    // The mode given to open() is cut by the umask, so the exact bits, set-user-ID among them, are
    // set here.
    CHECK(chmod(path, mode) == 0);
}

// Leaves the contents in the shared buffer and returns their size; a file larger than the buffer
// is cut off there.
static unsigned read_file(const char *path)
{
    const int fd = open(path, O_RDONLY);
    unsigned size = 0;
    for (ssize_t got; (got = read(fd, buffer + size, sizeof(buffer) - size)) > 0;)
        size += got;
    CHECK(fd >= 0 && close(fd) == 0);
    return size;
}

static void copy_self(const char *path, mode_t mode = 0755)
{
    write_file(path, buffer, read_file(self), mode);
}

/* --- What the new program looks at. --- */

static bool equal(strings got, strings wanted)
{
    for (; *got && *wanted; got++, wanted++)
        if (strcmp(*got, *wanted) != 0)
            return false;
    // Both lists must end together, or one that is merely the beginning of the other would pass.
    return !*got && !*wanted;
}

// The second string leads main() to look_at_arguments(). An empty string and one with a space must
// arrive as they are, neither dropped nor split.
static constexpr const char *sent_arguments[] = {"any name", "arguments", "", "two words", nullptr};
static constexpr const char *sent_environment[] = {"A=1", "", "LONG=value with = in it", nullptr};

static int look_at_arguments(strings arguments, strings environment)
{
    /* They end where the kernel's own record of them begins. */
    return equal(arguments, sent_arguments) && equal(environment, sent_environment) ? 0 : 1;
}

// Adds up all strings of both lists with their NULs. The sum must be 262144, which
// pass_as_much_as_possible() has put together to the byte.
static int count_bytes(strings arguments, strings environment)
{
    unsigned size = 0;
    for (strings list : {arguments, environment})
        for (; *list; list++)
            size += strlen(*list) + 1;
    return size == ARG_MAX ? 0 : 1;
}

/* It is told where it was found, behind the environment. */
static int look_at_path(const char *path, strings environment)
{
    while (*environment)
        environment++;
    // The auxiliary entries begin right behind the null pointer that ends the environment, and end
    // with AT_NULL.
    auto *entry = reinterpret_cast<const elf32_auxiliary *>(environment + 1);
    while (entry->a_type != AT_NULL && entry->a_type != AT_EXECPATH)
        entry++;
    return entry->a_type == AT_EXECPATH && strcmp((const char *)entry->a_v, path) == 0 ? 0 : 1;
}

// The old program sets both to 1 before it runs the new one, which must find the file's 1234 and
// zero again. Volatile keeps the compiler from assuming these values.
static volatile int in_data = 1234, in_bss;

/* That a child stops, though the old program did not want to hear of it. */
static bool hears_of_stops()
{
    const timespec limit = {2, 0};
    siginfo_t info;
    sigset_t set, old;

    // SIGCHLD is blocked before the fork, so that it stays pending until sigtimedwait() asks for
    // it, however early the child stops.
    sigemptyset(&set);
    sigaddset(&set, SIGCHLD);
    sigprocmask(SIG_BLOCK, &set, &old);
    const pid_t child = started(fork());
    if (child == 0)
        for (;;)
            kill(getpid(), SIGSTOP);
    // Had SA_NOCLDSTOP survived from the old program, no signal would come for a stop, and this
    // would give up after two seconds.
    const bool result = sigtimedwait(&set, &info, &limit) == SIGCHLD;
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // Takes the signal for the child's death, so that it is not delivered when the old mask
    // returns.
    sigtimedwait(&set, &info, &limit);
    sigprocmask(SIG_SETMASK, &old, nullptr);
    return result;
}

// True unless both calls are refused with exactly these errors. The old program has called
// SYS__sched_protect with 20, and that must not outlast it.
static bool has_ceiling()
{
    return thread_call(SYS__sched_protect, -2) != -ENOENT ||
           thread_call(SYS__sched_protect, -1) != -EINVAL;
}

// The other half of keep_what_belongs_to_the_process(), whose numbers for descriptors and signals
// it repeats; change both together. Each failed check sets a bit of its own, so the result tells
// which ones failed.
static int look_at_state()
{
    struct sigaction action;
    sigset_t mask;
    int wrong = 0;

    // If the request for notification were still there, this message would send SIGUSR1, whose
    // handler is gone, and that would end the program.
    mq_send(22, "x", 1, 0); /* which the old program wanted to hear of */
    if (in_data != 1234 || in_bss != 0)
        wrong |= 1;
    // Descriptor 20 was marked FD_CLOEXEC and must be closed already, 21 was not and must still be
    // open.
    if (close(20) == 0 || close(21) != 0)
        wrong |= 2;
    sigaction(SIGUSR1, nullptr, &action);
    // A handler is an address in the old program and cannot be kept, while an ignored signal,
    // checked next, stays ignored.
    if (action.sa_handler != SIG_DFL)
        wrong |= 4;
    sigaction(SIGUSR2, nullptr, &action);
    if (action.sa_handler != SIG_IGN)
        wrong |= 8;
    sigprocmask(SIG_BLOCK, nullptr, &mask);
    if (!sigismember(&mask, SIGHUP) || sigismember(&mask, SIGTERM))
        wrong |= 16;
    stack_t stack;
    sigaltstack(nullptr, &stack);
    if (!(stack.ss_flags & SS_DISABLE))
        wrong |= 32;
    sigpending(&mask);
    // SIGHUP was sent while it was blocked, and both the block and the waiting signal must come
    // along.
    if (!sigismember(&mask, SIGHUP))
        wrong |= 64;
    if (!hears_of_stops())
        wrong |= 128;
    return has_ceiling() ? 97 : wrong;
}

/* Somebody else's rights, and no way to be told what to write into. */
static int look_at_rights()
{
    static volatile char data[2 * 8192] = {1}; /* enough for a part of the file to be mapped */
    int wrong = data[0] == 1 ? 0 : 4;
    // The real user is still the caller, 100, and only the effective one comes from the file's
    // owner, 0.
    if (getuid() != 100 || geteuid() != 0 || !issetugid())
        wrong |= 1;
    // run_as_somebody() has closed 0 and 2. They must be open again, or the next file opened would
    // become standard input or error output.
    for (int fd = 0; fd < 3; fd++)
        if (fcntl(fd, F_GETFD) < 0)
            wrong |= 2;
    return wrong;
}

/* Locks are counted for the file's owner. */
static int lock_as_owner()
{
    return geteuid() == STRANGER && flock(open("/tmp/privileged", O_RDONLY), LOCK_EX) == 0 ? 0 : 1;
}

/* --- What is tried. --- */

static void pass_arguments()
{
    CHECK(run(self, sent_arguments, sent_environment) == 0);
    // A missing list of arguments is an error, while a missing environment, tried next, counts as
    // an empty one.
    CHECK(end_of([] { execve(self, nullptr, no_environment); }) == -EINVAL);
    CHECK(end_of([] {
              const char *const arguments[] = {self, "nothing", nullptr};
              execve(self, arguments, nullptr);
          }) == 0);
    CHECK(end_of([] { execve(self, strings(8), no_environment); }) == -EFAULT);
    CHECK(end_of([] { execve((const char *)8, sent_arguments, no_environment); }) == -EFAULT);
    // The list itself can be read, but one string in it lies at 0x80000000, where the kernel's
    // part of the MIPS address space begins.
    const char *const bad[] = {self, (const char *)0x80000000, nullptr};
    CHECK(run(self, bad) == -EFAULT);

    copy_self("/tmp/another");
    CHECK(run("/tmp/another", "path") == 0 && unlink("/tmp/another") == 0);
}

/* All strings together may take that many bytes, and not one more. */
static void pass_as_much_as_possible()
{
    static const char *arguments[ARG_MAX + 1];
    constexpr int piece = 100;
    // "exec" takes 5 bytes and "count" 6 with their NULs, which leaves 262144 - 11 = 262133.
    int left = ARG_MAX - int(sizeof("exec")) - int(sizeof("count")), count = 2;

    memset(buffer, 'x', piece);
    arguments[0] = "exec";
    arguments[1] = "count";
    // 2621 pieces of 100 bytes leave 33 for the last string. All of them point to the same text,
    // which is copied anew for each.
    for (; left > piece; left -= piece)
        arguments[count++] = buffer + 1; /* with its NUL as long as a piece */
    buffer[piece] = '\0';
    char *last = buffer + 1 + piece;
    memset(last, 'y', left);
    // 32 letters and a NUL fill the remaining 33 bytes exactly. The list needs no null pointer
    // set, as the static array is zero behind it.
    last[left - 1] = '\0';
    arguments[count] = last;
    CHECK(run(self, arguments) == 0);
    // The NUL moves on by one place, so the sum is 262145 and must be refused.
    last[left - 1] = 'y';
    last[left] = '\0';
    CHECK(run(self, arguments) == -E2BIG);

    /* Each takes a byte of text, and four for its address. */
    for (int i = 1; i < ARG_MAX - 10; i++)
        arguments[i] = "";
    arguments[1] = "nothing";
    // 262132 empty strings, 5 bytes for "exec" and 8 for "nothing" make 262145, again one too
    // many. Ending the list 90 places earlier gives 262055, which fits.
    arguments[ARG_MAX - 10] = nullptr;
    CHECK(run(self, arguments) == -E2BIG);
    arguments[ARG_MAX - 100] = nullptr;
    CHECK(run(self, arguments) == 0);
    CHECK(end_of([] {
              // The strings are within their limit here, but with their addresses they do not fit
              // into a stack of 64 KiB.
              constexpr rlimit small = {64 * 1024, 64 * 1024};
              setrlimit(RLIMIT_STACK, &small);
              execve(self, arguments, no_environment);
          }) == -ENOMEM);
}

static void refuse_what_is_no_program()
{
    write_file("/tmp/empty", "", 0);
    write_file("/tmp/text", "some text\n", 10);
    // A complete program that lacks only the permission to be executed, so its EACCES cannot come
    // from the contents.
    copy_self("/tmp/plain", 0644);
    static constexpr struct {
        const char *path;
        int error;
    } cases[] = {
        {"/tmp", EACCES}, {"/dev/console", EACCES}, {"/tmp/plain", EACCES},  {"/none", ENOENT},
        {"", ENOENT},     {"/bin/exec/", ENOTDIR},  {"/tmp/empty", ENOEXEC}, {"/tmp/text", ENOEXEC},
    };
    for (const auto &c : cases)
        if (const int result = run(c.path, "nothing"); result != -c.error) {
            print(c.path, ": ", result);
            CHECK(result == -c.error);
        }
    for (const char *path : {"/tmp/empty", "/tmp/text", "/tmp/plain"})
        unlink(path);
}

/* Memory that begins empty has a place in the file, too, but there may be nothing. */
static void run_with_empty_segment()
{
    // The place in the file, 0x7fff1000, is far behind its end, which must not matter as no bytes
    // are taken from there. Place and address both leave 0x1000 when divided by the alignment
    // 0x10000, as the format demands.
    static constexpr elf32_segment empty = {PT_LOAD, 0x7fff1000, 0x20001000,  0,
                                            0,       0x3000,     PF_R | PF_W, 0x10000};
    const unsigned size = read_file(self);
    const auto *header = reinterpret_cast<const elf32_header *>(buffer);
    auto *segments = reinterpret_cast<elf32_segment *>(buffer + header->e_phoff);
    unsigned i = 0;
    // Looks for an entry that is neither memory nor a note, so that overwriting it takes nothing
    // away that the program needs to run.
    while (i < header->e_phnum && (segments[i].p_type == PT_LOAD || segments[i].p_type == PT_NOTE))
        i++;
    CHECK(i < header->e_phnum);
    segments[i] = empty;
    write_file("/tmp/empty", buffer, size);
    CHECK(run("/tmp/empty", "nothing") == 0);
    unlink("/tmp/empty");
}

// Sets up one thing of each kind that exec must keep or drop, then runs look_at_state(), which
// knows the same numbers. It happens in a child, so the test's own state stays as it was.
static void keep_what_belongs_to_the_process()
{
    CHECK(end_of([] {
              static char stack[16384];
              const stack_t alternate = {vaddr_t(stack), sizeof(stack), 0};
              sigset_t blocked = {};

              in_data = 1;
              in_bss = 1;
              dup2(1, 20);
              dup2(1, 21);
              fcntl(20, F_SETFD, FD_CLOEXEC);
              const sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGUSR1};
              dup2(mq_open("/left", O_CREAT | O_WRONLY, 0600, nullptr), 22);
              // The name goes at once, so the queue lives only through descriptor 22, which the
              // new program inherits.
              CHECK(mq_unlink("/left") == 0 && mq_notify(22, &event) == 0);
              signal(SIGUSR1, [](int) {});
              signal(SIGUSR2, SIG_IGN);
              sigaddset(&blocked, SIGHUP);
              sigprocmask(SIG_SETMASK, &blocked, nullptr);
              // This must come after the mask is set, or SIGHUP would end the child here.
              kill(getpid(), SIGHUP);
              sigaltstack(&alternate, nullptr);
              struct sigaction quiet = {};
              quiet.sa_flags = SA_NOCLDSTOP;
              sigaction(SIGCHLD, &quiet, nullptr);
              const sched_param urgent = {5};
              CHECK(thread_call(SYS__sched_setparam, 0, 0, SCHED_RR, &urgent) == 0);
              CHECK(thread_call(SYS__sched_protect, 20) == 0);
              const char *const arguments[] = {self, "state", nullptr};
              execve(self, arguments, no_environment);
          }) == 0);
}

static void run_from_a_descriptor()
{
    CHECK(end_of([] {
              const int fd = open(self, O_RDONLY);
              fexecve(fd, sent_arguments, sent_environment);
          }) == 0);
    // Nothing is open as 50, so the descriptor is refused before any contents matter.
    CHECK(end_of([] { fexecve(50, sent_arguments, sent_environment); }) == -EBADF);

    /* One that has no name any more; a script is found by it. */
    copy_self("/tmp/nameless");
    write_file("/tmp/script", "#!/bin/exec script-0\n", 21);
    CHECK(end_of([] {
              const int fd = open("/tmp/nameless", O_RDONLY);
              // The open descriptor keeps the file alive after its name has gone, and a program
              // needs no more than that.
              unlink("/tmp/nameless");
              fexecve(fd, sent_arguments, sent_environment);
          }) == 0);
    CHECK(end_of([] {
              const int fd = open("/tmp/script", O_RDONLY);
              unlink("/tmp/script");
              // A script's interpreter is handed a path to open, and this script has none left.
              fexecve(fd, sent_arguments, sent_environment);
          }) == -ENOENT);
}

/* The console's messages and lists of processes show the name: it must not steer a terminal. */
static void run_by_strange_name()
{
    static constexpr char path[] = "/tmp/closed/open/a\n\033[b\302\233\303\251";
    CHECK(mkdir("/tmp/closed", 0700) == 0 && mkdir("/tmp/closed/open", 0755) == 0);
    copy_self(path);
    CHECK(run(path, "name") == 0);
    /* To others it has nothing but that name. */
    CHECK(end_of([] {
              const char *const name = strrchr(path, '/') + 1;
              const char *const arguments[] = {name, "name", nullptr};
              // The directory is entered before the rights are given up: /tmp/closed lets only its
              // owner through. Afterwards the stranger can reach the program by its relative name,
              // but not by its whole path.
              CHECK(chdir("/tmp/closed/open") == 0 && setuid(STRANGER) == 0);
              execve(name, arguments, no_environment);
          }) == 0);
    CHECK(unlink(path) == 0 && rmdir("/tmp/closed/open") == 0 && rmdir("/tmp/closed") == 0);
}

static int look_at_name()
{
    kproc2 own;
    std::size_t size = sizeof(own);
    const int path[] = {CTL_KERN, KERN_PROC2, KERN_PROC_PID, getpid(), sizeof(own), 1};
    CHECK(sysctl(path, 6, &own, &size, nullptr, 0) == 0);
    // The newline and the escape each become a question mark, and so does the pair \302\233, which
    // is one control character in UTF-8. The letter \303\251 is harmless and stays whole.
    return strcmp(own.kp_comm, "a??[b?\303\251") == 0 ? 0 : 1;
}

static void share_memory_until_exec()
{
    int status;
    // Static and volatile: the child writes it in the parent's memory, and the parent must really
    // read it again.
    static volatile int seen = 0;
    const pid_t child = started(vfork());
    if (child == 0) {
        seen = 1;
        const char *const arguments[] = {self, "nothing", nullptr};
        // A failed attempt must leave the child able to go on in the borrowed memory and try
        // another program.
        execve("/none", arguments, no_environment);
        execve(self, arguments, no_environment);
        _exit(1);
    }
    CHECK(seen == 1 && waitpid(child, &status, 0) == child && status == 0);
}

/* The limit is the child's own, the stack is not. */
static void share_stack_until_exec()
{
    constexpr unsigned USED = 1 << 20;
    rlimit limit;
    int status;

    const pid_t child = started(vfork());
    if (child == 0) {
        getrlimit(RLIMIT_STACK, &limit);
        // Half of a mebibyte in the child, while the parent afterwards uses a whole one. If the
        // limit had reached the parent, the loop below would fail.
        limit.rlim_cur = USED / 2;
        _exit(setrlimit(RLIMIT_STACK, &limit) != 0);
    }
    CHECK(waitpid(child, &status, 0) == child && status == 0);
    volatile char *used = static_cast<char *>(__builtin_alloca(USED));
    // From the top down in steps of 1 KiB, as the stack grows downwards and each page should
    // adjoin what is already in use.
    for (unsigned i = USED; i > 0; i -= 1024)
        used[i - 1024] = 1;
}

/* A script is run by this program, which finds its arguments and says whether they are these. */
static int run_script(const char *text, strings arguments)
{
    write_file("/tmp/script", text, strlen(text));
    return run("/tmp/script", arguments, sent_environment);
}

static void run_scripts()
{
    static constexpr const char *none[] = {"script", nullptr};
    static constexpr const char *rest[] = {"script", "x y", nullptr};
    // Each row is a script's text, the arguments it is run with and the expected result. For 0,
    // look_at_script() has found the interpreter, its one argument, the script's path and then
    // what followed the first argument.
    static constexpr struct {
        const char *text;
        strings arguments;
        int result;
    } cases[] = {
        {"#!/bin/exec script-0\n", none, 0},
        {"#! \t/bin/exec \t script-1\nmore text\n", rest, 0},
        {"#!/bin/exec script-1", rest, -ENOEXEC}, /* no end of line */
        {"#!\n", none, -ENOEXEC},
        {"#!   \n", none, -ENOEXEC},
        {"#!/none\n", none, -ENOENT},
        {"#!/tmp\n", none, -EACCES},
        {"#!/tmp/script\n", none, -ENOEXEC}, /* itself */
        {"#!/tmp/script2\n", none, -ENOEXEC},
    };
    // A script whose own interpreter is a proper program; it may still not serve as the
    // interpreter of another script.
    write_file("/tmp/script2", "#!/bin/exec script-0\n", 21);
    for (const auto &c : cases)
        if (const int result = run_script(c.text, c.arguments); result != c.result) {
            print(c.text, result);
            CHECK(result == c.result);
        }

    /* The first line may have 1028 bytes. */
    char *line = buffer;
    memset(line, ' ', 1100);
    memcpy(line, "#!/bin/exec", 11);
    // "script-0" and its newline take the places 1019 to 1027, so the line has 1028 bytes. The
    // next attempt starts one place earlier with two spaces more, ends at 1028 and is one byte too
    // long.
    memcpy(line + 1019, "script-0\n", 10);
    CHECK(run_script(line, none) == 0);
    memcpy(line + 1018, "  script-0\n", 12);
    CHECK(run_script(line, none) == -ENOEXEC);

    /* An interpreter that is known, and too large. */
    write_file("/tmp/script", "#!/bin/exec script-0\n", 21);
    CHECK(end_of([] {
              // With no data allowed, the interpreter cannot get its memory, and this must be
              // reported while the old program can still be returned to.
              constexpr rlimit nothing = {0, 0};
              setrlimit(RLIMIT_DATA, &nothing);
              execve("/tmp/script", none, sent_environment);
          }) == -ENOMEM);
    unlink("/tmp/script");

    /* By a relative name, from elsewhere. */
    CHECK(end_of([] {
              write_file("/tmp/script", "#!/bin/exec script-0\n", 21);
              chdir("/tmp");
              // Called only "script", but look_at_script() expects "/tmp/script": the interpreter
              // must be given the whole path.
              execve("script", none, sent_environment);
          }) == 0);
    CHECK(end_of([] {
              chdir("/");
              execve("tmp/../bin/exec", sent_arguments, sent_environment);
          }) == 0);
    unlink("/tmp/script");
    unlink("/tmp/script2");
}

static int look_at_script(strings arguments)
{
    static constexpr const char *none[] = {"/bin/exec", "script-0", "/tmp/script", nullptr};
    static constexpr const char *rest[] = {"/bin/exec", "script-1", "/tmp/script", "x y", nullptr};
    // "script-" has 7 characters, so index 7 is the digit that says which list to expect. main()
    // has checked those 7 before it calls this.
    return equal(arguments, arguments[1][7] == '0' ? none : rest) ? 0 : 1;
}

static int run_as_somebody(const char *path, const char *what)
{
    return end_of([=] {
        // Called as root, this changes the real, effective and saved user together, so no rights
        // are left but those the new program lends.
        setuid(100);
        close(0);
        close(2);
        const char *const arguments[] = {path, what, nullptr};
        execve(path, arguments, no_environment);
    });
}

/* While a spawned child waits for its files, the program that it found loses its rights. */
static void take_rights_back()
{
    using entry = posix_spawn_file_actions_entry;
    // Opening a FIFO for reading waits for a writer, so each gate holds the spawned child until
    // the parent opens it.
    static constexpr const char *gates[] = {"/tmp/gate1", "/tmp/gate2"};
    const entry opened[] = {{FAE_OPEN, 30, {.fae_path = vaddr_t(gates[0])}, O_RDONLY},
                            {FAE_OPEN, 31, {.fae_path = vaddr_t(gates[1])}, O_RDONLY}};
    int status = -1;

    for (const char *gate : gates)
        CHECK(mkfifo(gate, 0666) == 0);
    const pid_t child = started(fork());
    if (child == 0) {
        const posix_spawn_file_actions_t actions = {2, 2, vaddr_t(opened)};
        const char *const arguments[] = {self, "rights", nullptr};
        setuid(100);
        posix_spawn(nullptr, "/tmp/privileged", &actions, nullptr, arguments, no_environment);
        wait(&status);
        _exit(WEXITSTATUS(status));
    }
    for (const char *gate : gates) {
        // Returns only when the child is at this gate. After the first one the child has found its
        // program but cannot pass the second, so the chmod() below surely falls between finding it
        // and running it. One gate alone would leave that to chance.
        close(open(gate, O_WRONLY));
        CHECK(chmod("/tmp/privileged", 0755) == 0 && unlink(gate) == 0);
    }
    // Of the bits in look_at_rights() only 1 may be set: the rights are missing, the rest is in
    // order.
    CHECK(waitpid(child, &status, 0) == child && WEXITSTATUS(status) == 1);
}

/* A user sends his program two signals, but only after another one has taken its place. */
static void order_signals()
{
    int pipes[2];

    setuid(100);
    pipe(pipes);
    // A child like that of fork(), except that its end is announced to the parent with SIGKILL. It
    // ends as soon as it reads a byte from the pipe.
    if (started(thread_call(SYS___clone, int{SIGKILL}, nullptr)) == 0) {
        char byte;
        _exit(read(pipes[0], &byte, 1) != 1);
    }
    // outlive_orders() runs in the next program and knows the pipe and the message queue only as
    // 20 and 21.
    dup2(pipes[1], 20);
    dup2(mq_open("/orders", O_CREAT | O_WRONLY, 0600, nullptr), 21);
    const sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGKILL};
    CHECK(mq_notify(21, &event) == 0);
    const char *const arguments[] = {"/tmp/privileged", "orders", nullptr};
    execve(arguments[0], arguments, no_environment);
}

static int outlive_orders()
{
    int status = 1;
    // Full rights come first. The byte then lets the child end, and later a message arrives in the
    // queue: either would bring SIGKILL if the old program's wishes were still followed. Getting
    // as far as returning status is the proof that they are not.
    const bool is_ready = setuid(0) == 0 && mq_unlink("/orders") == 0 && write(20, "", 1) == 1;
    return is_ready && waitpid(-1, &status, 0) > 0 && mq_send(21, "x", 1, 0) == 0 ? status : 1;
}

static void lend_rights()
{
    copy_self("/tmp/privileged", 04755);
    CHECK(run_as_somebody("/tmp/privileged", "rights") == 0);
    CHECK(end_of(order_signals) == 0);
    /* A child without them finds no program by them. */
    CHECK(chmod("/tmp/privileged", 0700) == 0);
    // The real user is 100 and the effective one root. POSIX_SPAWN_RESETIDS makes the child's
    // effective user 100, too, and that child must be refused a file that only root may execute.
    CHECK(end_of([] {
              const posix_spawnattr_t attributes = {.sa_flags = POSIX_SPAWN_RESETIDS};
              setreuid(100, 0);
              // posix_spawn() returns its error, and end_of() reads it from errno.
              errno = posix_spawn(nullptr, "/tmp/privileged", nullptr, &attributes, no_environment,
                                  no_environment);
          }) == -EACCES);
    CHECK(chmod("/tmp/privileged", 04755) == 0);
    /* Nobody can be told what it is called. */
    CHECK(end_of([] {
              setuid(100);
              execve("/tmp/privileged", no_environment, no_environment);
          }) == 1000 + SIGABRT);
    /* A script lends none. */
    write_file("/tmp/script", "#!/bin/exec rights\n", 19, 04755);
    // 1 + 2 of look_at_rights(): the user's rights are unchanged, and the closed descriptors were
    // not opened again, as nothing was lent.
    CHECK(run_as_somebody("/tmp/script", "x") == 3);
    take_rights_back();
    // Changing the owner can clear the set-user-ID bit, so the mode is set after it.
    CHECK(chown("/tmp/privileged", STRANGER, 0) == 0 && chmod("/tmp/privileged", 04755) == 0);
    CHECK(run_as_somebody("/tmp/privileged", "lock") == 0);
    /* Each process has a copy of the data; the file does not change by that. */
    struct stat st;
    CHECK(chmod("/tmp/privileged", 02755) == 0);
    CHECK(run_as_somebody("/tmp/privileged", "nothing") == 0);
    // Writing to a file would take its set-group-ID bit away, so the unchanged mode shows that the
    // program's writes to its data stayed in memory.
    CHECK(stat("/tmp/privileged", &st) == 0 && (st.st_mode & 07777) == 02755);
    unlink("/tmp/script");
    unlink("/tmp/privileged");
}

static void change_files_that_run()
{
    int pipes[2];
    char byte;

    copy_self("/tmp/running");
    pipe(pipes);
    const int writer = open("/tmp/running", O_RDWR);
    // One descriptor open for writing, even the caller's own, is enough to refuse the program.
    CHECK(run("/tmp/running", "nothing") == -ETXTBSY);
    close(writer);

    const pid_t child = started(fork());
    if (child == 0) {
        dup2(pipes[1], 1);
        const char *const arguments[] = {self, "wait", nullptr};
        execve("/tmp/running", arguments, no_environment);
        _exit(1);
    }
    // The byte comes from wait_for_signal(), so the new program is surely running when the file is
    // touched below.
    CHECK(read(pipes[0], &byte, 1) == 1);
    CHECK(open("/tmp/running", O_WRONLY) == -1 && errno == ETXTBSY);
    CHECK(truncate("/tmp/running", 0) == -1 && errno == ETXTBSY);
    CHECK(unlink("/tmp/running") == 0);
    int status;
    kill(child, SIGUSR1);
    CHECK(waitpid(child, &status, 0) == child && status == 0);
    close(pipes[0]);
    close(pipes[1]);
}

static int wait_for_signal()
{
    sigset_t mask, user = {};
    sigaddset(&user, SIGUSR1);
    // Blocked before the byte is sent, as the parent may answer with SIGUSR1 at once, which would
    // otherwise end the process.
    sigprocmask(SIG_BLOCK, &user, &mask);
    write(1, "", 1);
    siginfo_t info;
    return sigtimedwait(&user, &info, nullptr) == SIGUSR1 ? 0 : 1;
}

// Returns a negative error if nothing was started, otherwise the child's status as waitpid() gives
// it, not just its exit code. Without a word it asks for a program that does not exist.
static int spawned(const char *what, const posix_spawn_file_actions_t *actions,
                   const posix_spawnattr_t *attributes)
{
    const char *const arguments[] = {self, what, nullptr};
    pid_t child = 0;
    int status;

    if (const int error = posix_spawn(&child, what ? self : "/none", actions, attributes, arguments,
                                      no_environment)) {
        // A failed attempt must not leave a process number behind.
        CHECK(child == 0);
        return -error;
    }
    CHECK(waitpid(child, &status, 0) == child);
    return status;
}

/* It fails, or ends, or runs: whatever the moment. */
static void take_files_away()
{
    static constexpr char path[] = "/tmp/vanishing";
    copy_self(path);
    const pid_t thief = started(fork());
    if (thief == 0)
        for (;;) {
            // Takes the file away from everyone who has it open, over and over, while the parent
            // tries to run it. The 50 results are not looked at; what counts is that each attempt
            // comes back.
            revoke(path);
            sleep_milliseconds(0);
        }
    for (int i = 0; i < 50; i++)
        run(path, "nothing");
    end_child(thief);
    // With the thief gone the file must work as before.
    CHECK(run(path, "nothing") == 0 && unlink(path) == 0);
}

/* The actions reach the child's descriptors and directory, and only those. */
static void spawn_programs()
{
    using entry = posix_spawn_file_actions_entry;
    // Carried out in this order: the relative name "spawned" is found in /tmp only after the
    // change of directory, and 30 may be closed only after it has become standard output. The new
    // program's print() then ends up in the file.
    const entry entries[] = {
        {FAE_CHDIR, 0, {.fae_path = vaddr_t("/tmp")}},
        {FAE_OPEN, 30, {.fae_path = vaddr_t("spawned")}, O_WRONLY | O_CREAT, 0600},
        {FAE_DUP2, 30, {.fae_newfildes = 1}},
        {FAE_CLOSE, 30},
    };
    const posix_spawn_file_actions_t actions = {4, 4, vaddr_t(entries)};
    unlink("/tmp/spawned");
    CHECK(spawned("spawned", &actions, nullptr) == 0);
    CHECK(read_file("/tmp/spawned") == 8 && memcmp(buffer, "spawned\n", 8) == 0);
    CHECK(unlink("/tmp/spawned") == 0);

    const entry bad[] = {{FAE_CLOSE, 40}};
    const posix_spawn_file_actions_t bad_actions = {1, 1, vaddr_t(bad)};
    // Announces 2^30 entries where there is one; the number must be refused before anything is
    // made of it.
    const posix_spawn_file_actions_t many_actions = {1, 1 << 30, vaddr_t(bad)};
    posix_spawnattr_t attributes = {.sa_flags = POSIX_SPAWN_RETURNERROR};
    CHECK(spawned("nothing", &bad_actions, nullptr) == -EBADF);
    CHECK(spawned("nothing", &bad_actions, &attributes) == -EBADF);
    CHECK(spawned("nothing", &many_actions, nullptr) == -EINVAL);
    CHECK(spawned(nullptr, nullptr, nullptr) == -ENOENT);
    /* Where one cannot be read, none is carried out. */
    const entry unreadable[] = {entries[0], entries[1], {FAE_CHDIR}};
    const posix_spawn_file_actions_t unreadable_actions = {3, 3, vaddr_t(unreadable)};
    // The third entry has no path. EFAULT instead of ENOENT shows that the entries are read before
    // the missing program matters, and the absent file below shows that the first two were not
    // carried out.
    CHECK(spawned(nullptr, &unreadable_actions, nullptr) == -EFAULT);
    CHECK(unlink("/tmp/spawned") == -1 && errno == ENOENT);
    CHECK(waitpid(-1, nullptr, 0) == -1 && errno == ECHILD); /* who fails was never there */

    attributes.sa_flags = POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK |
                          POSIX_SPAWN_SETSCHEDULER;
    attributes.sa_schedpolicy = SCHED_RR;
    attributes.sa_schedparam = {12};
    sigfillset(&attributes.sa_sigdefault);
    sigaddset(&attributes.sa_sigmask, SIGHUP);
    // Ignored here, so that look_at_attributes() can see it reset to the default by the set of all
    // signals above.
    signal(SIGUSR2, SIG_IGN);
    CHECK(spawned("attributes", nullptr, &attributes) == 0);
    signal(SIGUSR2, SIG_DFL);
}

/* Who waits for a group hears that its last child never came to be; there are others elsewhere. */
static void wait_for_failing_child()
{
    static thread threads[2];
    static int result;

    // Keeps one child alive in a session and group of its own. The process thus has a child
    // throughout, and the wait below can fail only because its own group has none left.
    const pid_t other = started(fork());
    if (other == 0) {
        setsid();
        for (;;)
            pause();
    }
    sleep_milliseconds(50);
    CHECK(mkfifo("/tmp/fifo", 0600) == 0);
    store(result, 0);
    CHECK(start_thread(
              &threads[0],
              [](int) {
                  // The child waits at the FIFO until somebody opens it for writing, then fails at
                  // closing 40, which is not open.
                  const posix_spawn_file_actions_entry entries[] = {
                      {FAE_OPEN, 30, {.fae_path = vaddr_t("/tmp/fifo")}, O_RDONLY, 0},
                      {FAE_CLOSE, 40}};
                  const posix_spawn_file_actions_t actions = {2, 2, vaddr_t(entries)};
                  CHECK(spawned("nothing", &actions, nullptr) == -EBADF);
              },
              0) == 0);
    sleep_milliseconds(50);
    // 0 asks for any child in the caller's own group, which at this moment is only the one that
    // waits at the FIFO.
    CHECK(start_thread(
              &threads[1],
              [](int) { store(result, thread_call(SYS___wait450, 0, nullptr, 0, nullptr)); },
              0) == 0);
    sleep_milliseconds(50);
    CHECK(load(result) == 0);
    // Lets that child go on to its failure. The waiting thread must then be woken with ECHILD
    // instead of sleeping on for a child that never counted.
    const int fifo = open("/tmp/fifo", O_WRONLY);
    CHECK(becomes_true([] { return load(result) == -ECHILD; }, 100));
    end_child(other);
    CHECK(join_thread(&threads[0]) == 0 && join_thread(&threads[1]) == 0);
    CHECK(close(fifo) == 0 && unlink("/tmp/fifo") == 0);
}

/* Who waits for a child that does not get on can be killed. */
static void kill_while_spawning(int (*spawn)())
{
    const pid_t parent = started(fork());
    if (parent == 0) {
        // A session and group of its own, which the spawned child joins, so that the last kill()
        // here reaches it even when its parent is gone.
        setsid();
        _exit(spawn());
    }
    int status = 0;
    sleep_milliseconds(100);
    // Still in the middle of spawning, since the child has not got on.
    CHECK(waitpid(parent, &status, WNOHANG) == 0);
    kill(parent, SIGKILL);
    CHECK(becomes_true([&] { return waitpid(parent, &status, WNOHANG) == parent; }));
    kill(-parent, SIGKILL);
}

// Nobody opens the FIFO for writing here, so this returns only once somebody else does. Its
// callers must remove the FIFO.
static int spawn_child_at_fifo()
{
    const posix_spawn_file_actions_entry entry = {
        FAE_OPEN, 30, {.fae_path = vaddr_t("/tmp/fifo")}, O_RDONLY, 0};
    const posix_spawn_file_actions_t actions = {1, 1, vaddr_t(&entry)};
    CHECK(mkfifo("/tmp/fifo", 0600) == 0);
    return spawned("nothing", &actions, nullptr);
}

/* The child stops while it opens a file, goes on, and is started all the same. */
static void stop_while_spawning()
{
    int status = 0;
    const pid_t parent = started(fork());
    if (parent == 0) {
        setsid();
        _exit(spawn_child_at_fifo() != 0);
    }
    sleep_milliseconds(100);
    // Reaches the parent and the child at the FIFO alike, as both are in the group made by
    // setsid().
    kill(-parent, SIGSTOP);
    CHECK(waitpid(parent, &status, WUNTRACED) == parent && WIFSTOPPED(status));
    sleep_milliseconds(100);
    kill(-parent, SIGCONT);
    sleep_milliseconds(100);
    // With O_NONBLOCK this succeeds only if somebody has the FIFO open or is opening it for
    // reading, so it shows that the child is back at its work after the stop.
    const int fifo = open("/tmp/fifo", O_WRONLY | O_NONBLOCK);
    CHECK(fifo >= 0 && close(fifo) == 0);
    CHECK(waitpid(parent, &status, 0) == parent && status == 0);
    CHECK(unlink("/tmp/fifo") == 0);
}

/* Processes that stop for somebody to look at them keep nobody else, and go on only when told. */
static void stop_for_a_look()
{
    kill_while_spawning([] {
        CHECK(change_setting("proc.curproc.stopexec", 1) == 0);
        return spawned("nothing", nullptr, nullptr);
    });

    /* A child that begins with a program stops when it has one. */
    int status = 0;
    CHECK(end_of([&] {
              static const char *const arguments[] = {self, "nothing", nullptr};
              pid_t child = 0;
              CHECK(change_setting("proc.curproc.stopfork", 1) == 0);
              CHECK(posix_spawn(&child, self, nullptr, nullptr, arguments, no_environment) == 0);
              CHECK(waitpid(child, &status, WUNTRACED) == child && WIFSTOPPED(status));
              kill(child, SIGCONT);
              CHECK(waitpid(child, &status, 0) == child && status == 0);
              // Ends with the child's own count of failures, so that end_of() does not take a
              // leftover errno for the result.
              _exit(failed_checks);
          }) == 0);

    const pid_t child = started(fork());
    if (child == 0)
        _exit(change_setting("proc.curproc.stopexit", 1) == 0 ? 3 : 4);
    CHECK(waitpid(child, &status, WUNTRACED) == child && WIFSTOPPED(status));
    // Another signal must neither wake the stopped process nor change how it ends: after SIGCONT
    // it still leaves with 3.
    kill(child, SIGUSR1);
    sleep_milliseconds(50);
    CHECK(waitpid(child, &status, WNOHANG) == 0);
    kill(child, SIGCONT);
    CHECK(waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 3);
}

/* Whichever thread runs the new program, it is the only one there. */
static void leave_threads_behind()
{
    static thread threads[4];
    // These are static because the functions for the threads capture nothing and could not reach
    // them otherwise.
    static constexpr const char *arguments[] = {self, "threads", nullptr};
    static const auto exec = [](int) { execve(self, arguments, no_environment); };
    static const auto sleep = [](int) { sleep_milliseconds(100000); };
    static const auto compute = [](int) {
        for (;;)
            give_way();
    };

    for (bool by_first : {true, false}) {
        const int ended = end_of([=] {
            // One thread sleeps, one keeps computing and one is never let run: exec has to end all
            // three kinds, called once by the first thread and once by a fourth.
            start_thread(&threads[0], sleep, 0);
            start_thread(&threads[1], compute, 0);
            start_thread(&threads[2], compute, 0, LWP_SUSPENDED);
            sleep_milliseconds(20);
            if (by_first)
                exec(0);
            start_thread(&threads[3], exec, 0);
            sleep(0);
        });
        if (ended != 0)
            print(by_first ? "the first" : "another", " thread's program: ", ended);
        CHECK(ended == 0);
    }
}

static int look_for_threads()
{
    // With no other thread left there is nobody to wait for, hence ESRCH. The one that remains
    // must also be reachable under the number it gets for itself.
    const int left = thread_call(SYS__lwp_wait, 0, nullptr);
    return left == -ESRCH && thread_call(SYS__lwp_kill, thread_call(SYS__lwp_self), 0) == 0 &&
                   !this_thread()
               ? 0
               : 1;
}

static int look_at_attributes()
{
    int policy;
    sched_param parameters;

    // 2 stands for wrong scheduling, 1 below for a wrong group or signal state. The expected
    // values are those that spawn_programs() puts into the attributes.
    if (thread_call(SYS__sched_getparam, 0, 0, &policy, &parameters) != 0 || policy != SCHED_RR ||
        parameters.sched_priority != 12)
        return 2;
    struct sigaction action;
    sigset_t mask;

    sigaction(SIGUSR2, nullptr, &action);
    sigprocmask(SIG_BLOCK, nullptr, &mask);
    return getpgrp() == getpid() && action.sa_handler == SIG_DFL && sigismember(&mask, SIGHUP) ? 0
                                                                                               : 1;
}

// Runs the tests in turn; they share names in /tmp, so each must clean up before the next. The
// FIFO left by spawn_child_at_fifo() is removed here, because the next test makes it again.
static int try_everything()
{
    pass_arguments();
    pass_as_much_as_possible();
    refuse_what_is_no_program();
    run_with_empty_segment();
    keep_what_belongs_to_the_process();
    run_from_a_descriptor();
    run_by_strange_name();
    share_memory_until_exec();
    share_stack_until_exec();
    run_scripts();
    lend_rights();
    change_files_that_run();
    take_files_away();
    spawn_programs();
    wait_for_failing_child();
    kill_while_spawning(spawn_child_at_fifo);
    CHECK(unlink("/tmp/fifo") == 0);
    stop_while_spawning();
    stop_for_a_look();
    leave_threads_behind();
    return failed_checks != 0;
}

// One program in two roles: a word known here makes it the new program under test, which looks at
// one thing and returns 0 if that is right, and any other word starts all tests. A missing word
// gives 98, which end_of() passes on unchanged.
int main(int, char **argv, char **environment)
{
    const char *what = argv[1];
    const auto is = [=](const char *word) { return strcmp(what, word) == 0; };
    if (!what)
        return 98;
    if (is("nothing"))
        return 0;
    if (is("arguments"))
        return look_at_arguments(argv, environment);
    if (is("count"))
        return count_bytes(argv, environment);
    if (is("path"))
        return look_at_path(argv[0], environment);
    if (is("name"))
        return look_at_name();
    if (is("state"))
        return look_at_state();
    if (is("rights"))
        return look_at_rights();
    if (is("orders"))
        return outlive_orders();
    if (is("lock"))
        return lock_as_owner();
    if (is("spawned")) {
        print(what);
        return 0;
    }
    if (is("attributes"))
        return look_at_attributes();
    if (is("threads"))
        return look_for_threads();
    if (is("wait"))
        return wait_for_signal();
    if (strncmp(what, "script-", 7) == 0)
        return look_at_script(argv);

    return try_everything();
}
