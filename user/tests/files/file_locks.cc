/* Locks on files: parts of them between processes, and whole ones between open files. */
#include "children.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

// Checks record locks, which fcntl puts on ranges of bytes, and whole-file locks from flock, on
// one file that main creates empty and removes at the end. Helpers turn the kernel's answer into a
// digit, forked children bring theirs back as an exit status, and pipes or short sleeps settle who
// acts first. Record locks belong to a process and go when it closes a descriptor of the file; a
// flock lock belongs to the open file, which dup and fork share. The expected answers rest on that
// difference.
static const char *const name = "locks.test";

// A length of 0 reaches to the end, however far the file grows. Nothing is written to the file, so
// the ranges lie behind its end, which record locks allow.
static struct flock part(short type, int start, int length)
{
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = start;
    lock.l_len = length;
    return lock;
}

// 0 is granted, 1 is held by another process, 2 is some other failure; after a 2 the callers look
// at errno.
static int lock_part(int fd, int command, short type, int start, int length)
{
    struct flock lock = part(type, start, length);
    return fcntl(fd, command, &lock) == 0 ? 0 : errno == EAGAIN || errno == EACCES ? 1 : 2;
}

/* What stands in the way: nothing, a shared or an exclusive lock. */
static int ask(int fd, short type, int start, int length)
{
    struct flock lock = part(type, start, length);
    if (fcntl(fd, F_GETLK, &lock) != 0)
        return -1;
    CHECK(lock.l_type == F_UNLCK || lock.l_pid != getpid());
    // 11 and 12 cannot be mistaken for the 0 to 2 of lock_part, which stand in the same output
    // line.
    return lock.l_type == F_UNLCK ? 0 : lock.l_type == F_RDLCK ? 11 : 12;
}

/* Takes one turn when it is told to, and tells when it is done. */
struct partner {
    int go[2], done[2];

    // Must be made before the fork, so that both processes hold the same two pipes.
    partner() { CHECK(pipe(go) == 0 && pipe(done) == 0); }
    ~partner()
    {
        for (int fd : {go[0], go[1], done[0], done[1]})
            close(fd);
    }
    partner(const partner &) = delete;
    void turn()
    {
        char byte = 0;
        write(go[1], &byte, 1);
        read(done[0], &byte, 1);
    }
    bool wait()
    {
        char byte;
        return read(go[0], &byte, 1) == 1 && byte == 0;
    }
    void answer()
    {
        char byte = 0;
        write(done[1], &byte, 1);
    }
};

/* Two processes take turns, each with random locks on the first bytes of the file. */
static void some_locks(const char *who, int fd)
{
    static constexpr short types[] = {F_RDLCK, F_WRLCK, F_UNLCK};
    output_line line;

    line.add(who);
    for (int i = 0; i < 12; i++) {
        // Starts from 0 to 11 with lengths from 1 to 6 touch bytes 0 to 16, few enough for the two
        // to collide.
        const int start = random_below(12), length = 1 + random_below(6);
        const short type = types[random_below(3)];
        line.add(" ");
        // F_GETLK needs a lock to test, so an unlock is asked about as an exclusive one.
        if (random_below(4) == 0)
            line.add(ask(fd, type == F_UNLCK ? short{F_WRLCK} : type, start, length));
        else
            line.add(lock_part(fd, F_SETLK, type, start, length));
    }
    line.add("\n");
}

static void random_locks()
{
    partner other;
    const int fd = open(name, O_RDWR);
    const pid_t child = started(fork());

    if (child == 0) {
        // With the state copied by fork, the child would draw the same numbers as the parent.
        random_state = 99;
        for (int turn = 0; turn < 30 && other.wait(); turn++) {
            some_locks("child:", fd);
            other.answer();
        }
        _exit(0);
    }
    for (int turn = 0; turn < 30; turn++) {
        some_locks("parent:", fd);
        other.turn();
    }
    waitpid(child, nullptr, 0);
    print("alone: ", ask(fd, F_WRLCK, 0, 0));
    close(fd);
}

static void waiting_for_a_lock()
{
    const int fd = open(name, O_RDWR), again = open(name, O_RDONLY);
    int status;

    CHECK(lock_part(fd, F_SETLK, F_WRLCK, 0, 10) == 0);
    CHECK(lock_part(again, F_SETLK, F_WRLCK, 50, 10) == 2 && errno == EBADF);
    partner other;
    const pid_t child = started(fork());
    if (child == 0) {
        /* Each has what the other one wants: one of them hears of it. */
        CHECK(lock_part(fd, F_SETLK, F_WRLCK, 20, 10) == 0);
        other.answer();
        // Sleeps until bytes 0 to 9 are free. Byte 5 is then locked as shared inside the child's
        // own range, so 0 and 0 give an exit status of 0.
        const int result = lock_part(fd, F_SETLKW, F_WRLCK, 0, 10);
        _exit(result * 10 + lock_part(fd, F_SETLK, F_RDLCK, 5, 1));
    }
    char byte;
    read(other.done[0], &byte, 1);
    // The byte was sent before the child began to wait. The pause lets it get there, as otherwise
    // there is no circle to find.
    sleep_a_moment(100);
    CHECK(lock_part(fd, F_SETLKW, F_WRLCK, 20, 10) == 2 && errno == EDEADLK);
    close(again); /* with any descriptor of the file, all locks of the process go */
    CHECK(waitpid(child, &status, 0) == child);
    print("the one that waited: ", WEXITSTATUS(status));
    close(fd);
}

static int lock_all(int fd, int how)
{
    return flock(fd, how) == 0 ? 0 : errno == EWOULDBLOCK ? 1 : 2;
}

static void whole_files()
{
    // first and copy are one open file with one lock; second is another and conflicts with them,
    // even within one process.
    const int first = open(name, O_RDWR), second = open(name, O_RDWR), copy = dup(first);
    int status;

    CHECK(lock_all(first, LOCK_SH) == 0 && lock_all(second, LOCK_SH | LOCK_NB) == 0);
    print("more: ", lock_all(copy, LOCK_EX | LOCK_NB));
    CHECK(lock_all(second, LOCK_UN) == 0);
    CHECK(lock_all(copy, LOCK_EX | LOCK_NB) == 0);
    close(first);
    CHECK(lock_all(second, LOCK_SH | LOCK_NB) == 1); /* by the copy */
    CHECK(lock_all(second, 77) == 2 && errno == EINVAL);

    const pid_t child = started(fork());
    if (child == 0) {
        // fork gave the child this open file as well. Kept open, it would hold the very lock that
        // the child waits for.
        close(copy);
        const int own = open(name, O_RDONLY);
        _exit(lock_all(own, LOCK_EX | LOCK_NB) * 10 + lock_all(own, LOCK_EX));
    }
    sleep_a_moment(100);
    close(copy);
    CHECK(waitpid(child, &status, 0) == child);
    print("after the last close: ", WEXITSTATUS(status));
    close(second);
}

/* One process waits for a lock while another one, with the same open file, gives up what it has. */
static void given_up_before_it_was_there()
{
    const int blocker = open(name, O_RDWR), shared = open(name, O_RDWR);
    CHECK(lock_all(blocker, LOCK_EX) == 0);
    const pid_t child = in_child([=] { CHECK(lock_all(shared, LOCK_EX) == 0); });
    sleep_a_moment(100);
    // The child is still waiting, so there is nothing to give up yet, and its request must survive
    // this.
    CHECK(lock_all(shared, LOCK_UN) == 0 && lock_all(blocker, LOCK_UN) == 0);
    expect_success(child);
    // The lock went to the shared open file, which the parent still has, so it outlasts the child.
    CHECK(lock_all(blocker, LOCK_EX | LOCK_NB) == 1);
    close(shared);
    CHECK(lock_all(blocker, LOCK_EX | LOCK_NB) == 0);
    close(blocker);
}

/* Behind the last offset nothing stays locked. */
static void up_to_the_last_offset()
{
    const int fd = open(name, O_RDWR);
    struct flock rest = part(F_UNLCK, 5, 0);
    // part() takes an int, so the length is set here. The last byte is 5 + (2^63 - 1 - 4) - 1, the
    // last offset itself.
    rest.l_len = 0x7fffffffffffffff - 4;
    CHECK(lock_part(fd, F_SETLK, F_WRLCK, 0, 0) == 0 && fcntl(fd, F_SETLK, &rest) == 0);
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(lock_part(fd, F_SETLK, F_WRLCK, 5, 0) != 0);
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
    close(fd);
}

int main()
{
    const int fd = open(name, O_RDWR | O_CREAT, 0600);
    CHECK(fd >= 0);
    close(fd);
    random_locks();
    waiting_for_a_lock();
    whole_files();
    given_up_before_it_was_there();
    up_to_the_last_offset();
    CHECK(unlink(name) == 0);
    return failed_checks != 0;
}
