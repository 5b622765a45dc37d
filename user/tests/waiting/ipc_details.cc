/*
 * Message queues and semaphores: this system's limits and rights, and what happens to those who
 * wait when descriptors are closed.
 */
#include "as_user.h"
#include "children.h"
#include "settings.h"
#include "threads.h"
#include <fcntl.h>
#include <grp.h>
#include <initializer_list>
#include <mqueue.h>
#include <poll.h>
#include <semaphore.h>
#include <string.h>
#include <sys/event.h>
#include <sys/module.h>
#include <sys/resource.h>
#include <sys/stat.h>

// Checks limits, permissions, wakeups and lifetimes of message queues and semaphores, with one
// function for each subject, run in order by main(). The functions act on a queue or semaphore
// directly and through children, helper threads or another user id, and compare the errno or
// length that comes back. Their order matters: open_queues() leaves its queue under name for
// users(), and caught keeps its count from no_signal_for_who_waits() to registered_one_is_gone().
// The exit status depends on failed_checks.
static const char *const name = "/details.test";
// Serves for sending and receiving alike. The contents do not matter, as the checks tell messages
// apart by their length.
static char text[16384];
static thread helper;

static int send_bytes(mqd_t queue, unsigned size, unsigned priority = 0)
{
    return mq_send(queue, text, size, priority) == 0 ? 0 : errno;
}

// A length and an error share the result: errors come back negated, so 1004 is a message and
// -EMSGSIZE a failure.
static int receive_bytes(mqd_t queue, unsigned size)
{
    const int length = mq_receive(queue, text, size, nullptr);
    return length < 0 ? -errno : length;
}

static void sizes()
{
    // With O_NONBLOCK the send to the full queue returns EAGAIN; otherwise the 33rd message would
    // wait forever, as nobody else receives.
    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR | O_NONBLOCK, 0600, nullptr);
    struct stat st;

    CHECK(send_bytes(queue, 1005) == EMSGSIZE);
    for (int i = 0; i < 32; i++)
        CHECK(send_bytes(queue, 1004) == 0);
    CHECK(send_bytes(queue, 1) == EAGAIN);
    // The buffer has to hold the largest message that the queue allows, here 1004 bytes, so 1000
    // is refused.
    CHECK(receive_bytes(queue, 1000) == -EMSGSIZE && receive_bytes(queue, 1004) == 1004);
    CHECK(fstat(queue, &st) == 0 && st.st_mode == 0600);
    CHECK(mq_close(queue) == 0 && mq_unlink(name) == 0);

    /* Larger ones have memory of their own. */
    const mq_attr large = {.mq_maxmsg = 3, .mq_msgsize = 16384};
    // This queue blocks and has three places, so no group below sends more than three messages
    // before they are taken out. Those of equal priority come back in the order of sending.
    const mqd_t other = mq_open(name, O_CREAT | O_RDWR, 0600, &large);
    for (unsigned size : {16384, 1005, 1004})
        CHECK(send_bytes(other, size) == 0);
    for (int size : {16384, 1005, 1004})
        CHECK(receive_bytes(other, 16384) == size);
    CHECK(send_bytes(other, 16385) == EMSGSIZE && send_bytes(other, 1, 32) == EINVAL);

    /* Priorities beyond the usual ones go first, also among themselves. */
    CHECK(change_setting("kern.mqueue.mq_prio_max", 1000) == 0);
    // Length and priority are the same number, so the lengths show the order: sent as 31, 40, 999,
    // they come back as 999, 40, 31.
    CHECK(send_bytes(other, 31, 31) == 0 && send_bytes(other, 40, 40) == 0);
    CHECK(send_bytes(other, 999, 999) == 0);
    for (int size : {999, 40, 31})
        CHECK(receive_bytes(other, 16384) == size);
    CHECK(change_setting("kern.mqueue.mq_prio_max", 32) == 0);

    /* One is left behind with messages in it. */
    CHECK(send_bytes(other, 5000) == 0 && mq_unlink(name) == 0);
}

static mqd_t open_existing()
{
    return mq_open(name, O_RDWR);
}

/* What a process opened counts for it as long as it is open, wherever that is. */
static void open_queues()
{
    // Well above 512, so that EMFILE in the child comes from the limit on open queues and not from
    // the one on descriptors.
    const rlimit many = {1000, 1000};
    int opened = 0;

    CHECK(setrlimit(RLIMIT_NOFILE, &many) == 0);
    CHECK(mq_close(mq_open(name, O_CREAT | O_RDWR, 0600, nullptr)) == 0);
    // These are more failures than the 512 opens a process may have. If they counted, this process
    // could not open the queues at the end of the function.
    for (int i = 0; i < 600; i++)
        CHECK(mq_open("/none", O_RDWR) == -1 && errno == ENOENT);
    expect_success(in_child([&] {
        int first = -1, last = -1;
        // After the loop, last is the descriptor that was opened first, and first is the most
        // recent one.
        for (mqd_t queue; (queue = open_existing()) != -1; opened++)
            first = first == -1 ? (last = queue) : queue;
        CHECK(errno == EMFILE && opened == 512);
        CHECK(mq_close(last) == 0 && open_existing() != -1);

        /* A child begins anew, and closing what it inherited changes nothing for it. */
        expect_success(in_child([&] {
            // The lowest free descriptor is handed out first, so opening again fills the number
            // just closed, and last + i in the next round is still an inherited one.
            for (int i = 0; i < 20; i++)
                CHECK(mq_close(last + i) == 0 && open_existing() != -1);
        }));
    }));
    /* A server that leaves each of its queues to a child. */
    for (int i = 0; i < 20; i++) {
        // The child is forked while the descriptor is open, so either side may be the last to let
        // go of it, depending on which is faster.
        const mqd_t queue = open_existing();
        const pid_t child = in_child([] {});
        CHECK(mq_close(queue) == 0);
        expect_success(child);
    }
}

// Needs the queue that open_queues() left under name. Its mode 0600 keeps user 100 from opening
// it, and only its owner's side may remove it.
static void users()
{
    CHECK(error_as(100, [] { return mq_open(name, O_RDWR); }) == EACCES);
    CHECK(error_as(100, [] { return mq_unlink(name); }) == EACCES);
    CHECK(mq_unlink(name) == 0);

    /* Queues take memory also when nobody uses them. */
    CHECK(error_as(100, [] {
              const mq_attr largest = {.mq_maxmsg = 512, .mq_msgsize = 16384};
              char other[] = "/a";
              mqd_t queue;
              // Each queue may take 512 * 16384 bytes, which is 8 MiB. It is closed at once, so
              // neither descriptors nor open queues run out before the memory does. The names go
              // /a, /b, /c, and other ends as the name that was refused.
              for (; (queue = mq_open(other, O_CREAT | O_RDWR, 0600, &largest)) != -1; other[1]++)
                  mq_close(queue);
              /* One that is there takes no more when it is opened in the same way. */
              const int error = errno;
              // The limit is reached by now, but /a exists already and must still open. A failure
              // becomes EIO, which makes the comparison with ENOSPC fail.
              const mqd_t first = mq_open("/a", O_CREAT | O_RDWR, 0600, &largest);
              // Counts back from the refused name: if that was /d, then /c, /b and /a are removed.
              while (--other[1] >= 'a')
                  CHECK(mq_unlink(other) == 0);
              errno = first == -1 ? EIO : error;
              return -1;
          }) == ENOSPC);
}

static void polling()
{
    // With room for a single message the queue is either empty or full, so exactly one of POLLIN
    // and POLLOUT applies at a time.
    const mq_attr one = {.mq_maxmsg = 1, .mq_msgsize = 10};
    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, &one);
    pollfd fd = {queue, POLLIN | POLLOUT};

    CHECK(poll(&fd, 1, 0) == 1 && fd.revents == POLLOUT);
    fd.events = POLLIN;
    const pid_t child = in_child([&] {
        // The pause lets the parent fall asleep in poll() first, so that the message has to wake
        // it.
        sleep_milliseconds(20);
        CHECK(send_bytes(queue, 1) == 0);
    });
    CHECK(poll(&fd, 1, -1) == 1 && fd.revents == POLLIN);
    expect_success(child);
    fd.events = POLLOUT;
    CHECK(poll(&fd, 1, 0) == 0);
    const pid_t reader = in_child([&] {
        sleep_milliseconds(20);
        CHECK(receive_bytes(queue, 10) == 1);
    });
    CHECK(poll(&fd, 1, -1) == 1 && fd.revents == POLLOUT);
    expect_success(reader);
    CHECK(mq_close(queue) == 0 && mq_unlink(name) == 0);
}

static int caught;

/* Who waits for the message gets it, and nobody is told. */
static void no_signal_for_who_waits()
{
    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, nullptr);
    sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGUSR1};

    signal(SIGUSR1, [](int) { caught++; });
    CHECK(mq_notify(queue, &event) == 0);
    const pid_t child = in_child([&] { CHECK(receive_bytes(queue, 1004) == 1); });
    sleep_milliseconds(50);
    // The child should be asleep in mq_receive() by now. It takes the message, and the
    // registration remains unused.
    CHECK(send_bytes(queue, 1) == 0);
    expect_success(child);
    // The second message finds an empty queue and no receiver, so this one raises the signal.
    CHECK(caught == 0 && send_bytes(queue, 1) == 0 && caught == 1);
    event.sigev_signo = 64;
    CHECK(mq_notify(queue, &event) == -1 && errno == EINVAL);
    CHECK(mq_close(queue) == 0 && mq_unlink(name) == 0);
}

/* The registered process ends, and the descriptors that it shared stay open. */
static void registered_one_is_gone()
{
    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, nullptr);
    const sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGUSR1};

    // In the first round nobody is registered any more, and the message must pass without a
    // signal. In the second this process registers itself, which would fail with EBUSY if the dead
    // one still held the place, and withdraws with nullptr before sending.
    for (bool ask_again : {false, true}) {
        expect_success(beside_us([&] { CHECK(mq_notify(queue, &event) == 0); }));
        if (ask_again)
            CHECK(mq_notify(queue, &event) == 0 && mq_notify(queue, nullptr) == 0);
        CHECK(send_bytes(queue, 1) == 0 && receive_bytes(queue, 1004) == 1);
    }
    // This is still the one signal from no_signal_for_who_waits(), which has to run before.
    CHECK(caught == 1);
    CHECK(mq_close(queue) == 0 && mq_unlink(name) == 0);
}

static int result;

// Errors arrive in result as negative numbers, which the main thread reads after join_thread().
static void receive_in_thread(int queue)
{
    store(result, thread_call(SYS_mq_receive, queue, text, 1004, nullptr));
}

static void wait_in_thread(int id)
{
    store(result, thread_call(SYS__ksem_wait, id));
}

/* A descriptor is closed while a thread sleeps with it; others go on sleeping. */
static void closed_under_who_waits()
{
    // Both descriptors belong to one queue: the thread sleeps with queue, the child with other.
    // Closing queue ends only the thread's sleep, with EBADF, and the 7 bytes sent afterwards
    // reach the child.
    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, nullptr), other = open_existing();
    const pid_t child = in_child([&] { CHECK(receive_bytes(other, 1004) == 7); });

    CHECK(start_thread(&helper, receive_in_thread, queue) == 0);
    sleep_milliseconds(50);
    CHECK(mq_close(queue) == 0);
    CHECK(join_thread(&helper) == 0 && load(result) == -EBADF);
    CHECK(send_bytes(other, 7) == 0);
    expect_success(child);
    CHECK(mq_close(other) == 0 && mq_unlink(name) == 0);

    sem_t sem;
    CHECK(sem_init(&sem, 0, 0) == 0);
    CHECK(start_thread(&helper, wait_in_thread, sem.id) == 0);
    sleep_milliseconds(50);
    // A semaphore with a waiter cannot be destroyed. Its id is also a file descriptor, though, so
    // close() takes it away and the waiter gets EINVAL.
    CHECK(sem_destroy(&sem) == -1 && errno == EBUSY);
    CHECK(close(sem.id) == 0);
    CHECK(join_thread(&helper) == 0 && load(result) == -EINVAL);
}

static int jobs, pipe_ends[2], events; /* a semaphore or a queue, or what tells of a pipe's bytes */

// Pool 0 waits at a semaphore, pool 1 at a queue and pool 2 at a kqueue for a pipe. Success is
// brought to 0 in each: a message of one byte gives 1 - 1 = 0. The loop never returns, so workers
// end with their process.
static void work(int pool)
{
    char job[1004];
    struct kevent event;

    for (;;) {
        int left = 0;
        if (pool == 0)
            left = thread_call(SYS__ksem_wait, jobs);
        else if (pool == 1)
            left = thread_call(SYS_mq_receive, jobs, job, sizeof(job), nullptr) - 1;
        else if (thread_call(SYS_kevent, events, nullptr, 0, &event, 1, nullptr) == 1)
            left = thread_call(SYS_read, pipe_ends[0], job, 1) - 1;
        // Should two workers hear of the same byte, the later one gets an error from the
        // nonblocking pipe, and left is not 0.
        if (left == 0)
            __atomic_add_fetch(&result, 1, __ATOMIC_SEQ_CST);
    }
}

// Counts the voluntary switches of all threads in the process, so a worker that wakes for nothing
// and sleeps again adds to the sum.
static long count_switches()
{
    rusage used;
    CHECK(thread_call(SYS___getrusage50, 0, &used) == 0);
    return used.ru_nvcsw;
}

/* A job is for one worker: the others sleep on, however many there are. */
static void pools_of_workers()
{
    constexpr int WORKERS = 30, JOBS = 20;
    static thread workers[WORKERS];
    sem_t sem;

    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, nullptr);
    CHECK(sem_init(&sem, 0, 0) == 0 && pipe2(pipe_ends, O_NONBLOCK) == 0);
    const struct kevent readable = {unsigned(pipe_ends[0]), EVFILT_READ, EV_ADD};
    // Each pool runs in a child of its own, whose end also ends the workers.
    for (int pool = 0; pool < 3; pool++)
        expect_success(in_child([&] {
            jobs = pool == 0 ? int(sem.id) : queue;
            // Made in the child because a kqueue is not inherited through fork().
            events = kqueue();
            CHECK(kevent(events, &readable, 1, nullptr, 0, nullptr) == 0);
            result = 0;
            for (thread &worker : workers)
                CHECK(start_thread(&worker, work, pool) == 0);
            // Gives the workers time to fall asleep, or their first switches would be counted too.
            sleep_milliseconds(100);
            const long before = count_switches();
            for (int i = 0; i < JOBS; i++) {
                CHECK(pool == 0   ? sem_post(&sem) == 0
                      : pool == 1 ? send_bytes(queue, 1) == 0
                                  : write(pipe_ends[1], "", 1) == 1);
                CHECK(becomes_true([&] { return load(result) == i + 1; }));
            }
            // The limit is 5 * 20 = 100 switches. Waking all 30 workers for each of the 20 jobs
            // would take about 600.
            CHECK(count_switches() - before < 5 * JOBS);
        }));
    CHECK(sem_destroy(&sem) == 0 && mq_close(queue) == 0 && mq_unlink(name) == 0);
    CHECK(close(pipe_ends[0]) == 0 && close(pipe_ends[1]) == 0);
}

// Returns 0 or an errno. Without O_EXCL a name that exists is simply opened, and closing leaves
// the name in place.
static int create_semaphore(const char *path)
{
    sem_t *sem = sem_open(path, O_CREAT, 0600, 0);
    return sem == SEM_FAILED ? errno : sem_close(sem);
}

/* As an ordinary user. */
static int open_in_groups(gid_t first, gid_t second)
{
    const gid_t groups[] = {first, second};
    // setuid() comes last because it gives up the right to make the other two calls.
    CHECK(setgroups(2, groups) == 0 && setgid(first) == 0 && setuid(100) == 0);
    return sem_open(name, 0) == SEM_FAILED ? -1 : 0;
}

static void semaphore_names()
{
    const int before = setting("kern.posix.semcnt");
    char long_name[600];

    for (const char *wrong : {"", "x", "/", "/a/b", "a/b"})
        CHECK(create_semaphore(wrong) == EINVAL);
    memset(long_name, 'x', sizeof(long_name));
    long_name[0] = '/';
    long_name[sizeof(long_name) - 1] = '\0';
    CHECK(create_semaphore(long_name) == ENAMETOOLONG);
    // Cuts the name to 510 characters with the slash, which is accepted; the 599 before were too
    // many.
    long_name[510] = '\0';
    CHECK(create_semaphore(long_name) == 0 && sem_unlink(long_name) == 0);

    // Starts at the highest value, so a post overflows. A wait and a post lead back to 0xffffffff,
    // which fstat() then reports as the size.
    sem_t *sem = sem_open(name, O_CREAT, 0600, ~0u), unnamed;
    struct stat st;
    char read_name[30];
    CHECK(sem_post(sem) == -1 && errno == EOVERFLOW);
    CHECK(sem_wait(sem) == 0 && sem_post(sem) == 0);
    CHECK(fstat(sem->id, &st) == 0 && st.st_mode == (S_IFLNK | 0600) && st.st_size == 0xffffffff);
    // Reading a named semaphore's descriptor gives the name with its final null, here 13 + 1 = 14
    // bytes.
    CHECK(read(sem->id, read_name, 30) == int(strlen(name)) + 1 && strcmp(read_name, name) == 0);
    CHECK(sem_destroy(sem) == -1 && errno == EINVAL);

    const int most = setting("kern.posix.semmax");
    CHECK(setting("kern.posix.semcnt") == before + 1);
    // The limit now equals the number in use: new semaphores fail with ENFILE, while opening name
    // again needs no new one.
    CHECK(change_setting("kern.posix.semmax", before + 1) == 0);
    CHECK(create_semaphore("/other") == ENFILE && create_semaphore(name) == 0);
    CHECK(sem_init(&unnamed, 0, 0) == -1 && errno == ENFILE);
    CHECK(change_setting("kern.posix.semmax", most) == 0);

    CHECK(sem_init(&unnamed, 0, 3) == 0);
    CHECK(fstat(unnamed.id, &st) == 0 && (st.st_mode & S_IFMT) == S_IFREG && st.st_size == 3);
    CHECK(_ksem_close(unnamed.id) == -1 && errno == EINVAL);
    CHECK(sem_destroy(&unnamed) == 0);
    CHECK(sem_trywait(&unnamed) == -1 && errno == EINVAL);
    CHECK(_ksem_post(1) == -1 && errno == EINVAL);

    CHECK(error_as(100, [] { return sem_open(name, 0) == SEM_FAILED ? -1 : 0; }) == EACCES);
    CHECK(error_as(100, [] { return sem_unlink(name); }) == EACCES);
    CHECK(sem_close(sem) == 0 && sem_unlink(name) == 0);
    const mode_t mask = umask(0);
    // Write permission alone lets others open it. The umask of 0 keeps that bit from being
    // removed.
    sem = sem_open(name, O_CREAT, 0602, 0);
    CHECK(error_as(100, [] { return sem_open(name, 0) == SEM_FAILED ? -1 : 0; }) == 0);
    CHECK(sem_close(sem) == 0 && sem_unlink(name) == 0);
    // The mask turns 0622 into 0620, so user 100 can get in only through the group. Groups 5 and 6
    // do not help, but 0 as a supplementary group does.
    umask(02);
    sem = sem_open(name, O_CREAT, 0622, 0);
    CHECK(error_as(0, [] { return open_in_groups(5, 6); }) == EACCES);
    CHECK(error_as(0, [] { return open_in_groups(5, 0); }) == 0);
    CHECK(sem_close(sem) == 0 && sem_unlink(name) == 0);
    umask(mask);

    /* One user cannot take all the names. */
    CHECK(error_as(100, [] {
              char own[] = "/own.aa";
              int error = 0;
              // The name is set from i after each creation, so .aa is opened twice before .ab and
              // .ac follow; i = 27 gives .bb.
              for (int i = 0; !(error = create_semaphore(own)) && i < 500; i++) {
                  own[5] = 'a' + i / 26;
                  own[6] = 'a' + i % 26;
              }
              // Read before the names are removed, since there must be room for others at the
              // moment when this user is refused.
              const int others = setting("kern.posix.semmax") - setting("kern.posix.semcnt");
              // Goes through all names that the loop can have made. Unlinking one that was never
              // created fails and may change errno, so error is put back afterwards.
              for (int i = 0; i < 500; i++) {
                  own[5] = 'a' + i / 26;
                  own[6] = 'a' + i % 26;
                  sem_unlink(own);
              }
              errno = error;
              return others > 0 ? -1 : 0;
          }) == ENFILE);
    CHECK(setting("kern.posix.semcnt") == before);
}

/* By their identifiers, semaphores serve processes that have no descriptor of them. */
static void shared_semaphores()
{
    sem_t sem, other;
    int fds[2];

    CHECK(pipe(fds) == 0);
    // Forked before sem_init(), so this child has no descriptor and knows the semaphore only by
    // the bytes from the pipe.
    const pid_t stranger = in_child([&] {
        CHECK(read(fds[0], &other, sizeof(other)) == sizeof(other));
        CHECK(sem_post(&other) == 0);
        CHECK(sem_destroy(&other) == -1 && errno == EINVAL);
        CHECK(read(fds[0], &other, sizeof(other)) == sizeof(other));
        CHECK(sem_post(&other) == -1 && errno == EINVAL);
    });
    CHECK(sem_init(&sem, 1, 0) == 0);
    CHECK(write(fds[1], &sem, sizeof(sem)) == sizeof(sem));
    CHECK(sem_wait(&sem) == 0);
    sleep_milliseconds(50);
    CHECK(sem_destroy(&sem) == 0);
    CHECK(write(fds[1], &sem, sizeof(sem)) == sizeof(sem));
    expect_success(stranger);

    /* The creator ends, and the child that has its descriptor later: who waits is told. */
    const pid_t waiting = in_child([&] {
        CHECK(read(fds[0], &other, sizeof(other)) == sizeof(other));
        CHECK(sem_wait(&other) == 0);
        CHECK(sem_wait(&other) == -1 && errno == EINVAL);
    });
    expect_success(in_child([&] {
        CHECK(sem_init(&sem, 1, 0) == 0);
        // Nobody waits for this child, so the creator ends at once and only the child's descriptor
        // keeps the semaphore alive. The pauses let the waiting process fall asleep before the
        // post, and again before the child ends.
        in_child([&] {
            sleep_milliseconds(50);
            CHECK(write(fds[1], &sem, sizeof(sem)) == sizeof(sem));
            sleep_milliseconds(50);
            CHECK(sem_post(&sem) == 0);
            sleep_milliseconds(50);
        });
    }));
    expect_success(waiting);

    /* The number of a closed descriptor may stand for something else by now. */
    CHECK(sem_init(&sem, 1, 0) == 0);
    // sem_init() took the lowest free descriptor, the one after the pipe's. That number now stands
    // for the pipe, and sem_destroy() must refuse it without closing it, as the successful
    // close(expected) shows.
    const int expected = fds[1] + 1;
    CHECK(close(expected) == 0 && dup2(fds[1], expected) == expected);
    CHECK(sem_destroy(&sem) == -1 && errno == EINVAL);
    CHECK(close(expected) == 0);
    close(fds[0]);
    close(fds[1]);
}

/* Modules stay while anything of theirs is there. */
static void modules()
{
    sem_t sem;
    // Returns the errno if the module cannot go. Otherwise it is loaded again at once, because the
    // functions that follow need it.
    const auto unload = [](const char *module) {
        if (modctl(MODCTL_UNLOAD, module) != 0)
            return errno;
        const modctl_load again = {std::uint32_t(module), MODCTL_LOAD_FORCE, 0, 0};
        CHECK(modctl(MODCTL_LOAD, &again) == 0);
        return 0;
    };

    const mqd_t queue = mq_open(name, O_CREAT | O_RDWR, 0600, nullptr);
    // Without a name the queue exists only through its descriptor, and that is enough to keep the
    // module busy.
    CHECK(mq_unlink(name) == 0 && sem_init(&sem, 0, 0) == 0);
    for (const char *module : {"mqueue", "ksem"})
        CHECK(unload(module) == EBUSY);
    CHECK(mq_close(queue) == 0 && sem_destroy(&sem) == 0);
    for (const char *module : {"mqueue", "ksem", "aio"})
        CHECK(unload(module) == 0);
}

int main()
{
    mq_unlink(name);
    modules();
    sizes();
    open_queues();
    users();
    polling();
    no_signal_for_who_waits();
    registered_one_is_gone();
    closed_under_who_waits();
    pools_of_workers();
    semaphore_names();
    shared_semaphores();
    print(failed_checks, " failed checks");
    return failed_checks != 0;
}
