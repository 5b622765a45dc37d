/*
 * Asynchronous I/O that does not get on: requests wait behind one for a full pipe, and are
 * cancelled, counted, or left behind by threads, programs and processes that end.
 */
#include "children.h"
#include "settings.h"
#include "threads.h"
#include <aio.h>
#include <fcntl.h>
#include <initializer_list>
#include <pty.h>
#include <sched.h>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <termios.h>

static constexpr timespec MOMENT = {0, 50000000};

static char buffer[64], much[100000];
static int busy[2], fds[2];
static aiocb first, second, third;
static thread helper;

static aiocb request(int fd, int opcode = LIO_READ, unsigned size = 1)
{
    return {
        .aio_buf = vaddr_t(buffer), .aio_nbytes = size, .aio_fildes = fd, .aio_lio_opcode = opcode};
}

static int suspend(const aiocb *cb, const timespec *limit)
{
    return aio_suspend(&cb, 1, limit) == 0 ? 0 : errno;
}

/* Returns when the thread sleeps. */
static void start_helper(void (*function)(int), int argument = 0)
{
    CHECK(start_thread(&helper, function, argument) == 0);
    sleep_milliseconds(20);
}

/* The worker is busy with the first request, which writes to a full pipe. */
static void begin()
{
    CHECK(pipe(busy) == 0 && pipe(fds) == 0);
    CHECK(fcntl(busy[1], F_SETFL, O_NONBLOCK) == 0);
    while (write(busy[1], much, sizeof(much)) > 0)
        continue;
    CHECK(fcntl(busy[1], F_SETFL, 0) == 0);
    first = request(busy[1], LIO_WRITE);
    CHECK(aio_write(&first) == 0);
    sleep_milliseconds(20);
    CHECK(aio_error(&first) == EINPROGRESS);
}

static void let_worker_go_on()
{
    CHECK(read(busy[0], much, sizeof(much)) > 0);
}

static void end()
{
    let_worker_go_on();
    CHECK(suspend(&first, nullptr) == 0);
    CHECK(aio_error(&first) == 0 && first.aio_nbytes == 1 && aio_return(&first) == 1);
    CHECK(aio_return(&first) == -1 && errno == EINVAL);
    for (int fd : {busy[0], busy[1], fds[0], fds[1]})
        close(fd);
}

/* A read that waits holds up no other request but the next one from the same file. */
static void waiting_reads()
{
    int others[2];

    CHECK(pipe(fds) == 0 && pipe(others) == 0);
    first = request(fds[0]);
    second = request(fds[0]);
    third = request(others[0]);
    CHECK(aio_read(&first) == 0 && aio_read(&second) == 0 && aio_read(&third) == 0);
    aiocb fourth = request(others[1], LIO_WRITE);
    CHECK(aio_write(&fourth) == 0);
    CHECK(suspend(&fourth, nullptr) == 0 && aio_return(&fourth) == 1);
    CHECK(suspend(&third, nullptr) == 0 && aio_return(&third) == 1);
    CHECK(aio_error(&first) == EINPROGRESS && aio_error(&second) == EINPROGRESS);
    CHECK(write(fds[1], "x", 1) == 1);
    CHECK(suspend(&first, nullptr) == 0 && aio_return(&first) == 1 && buffer[0] == 'x');
    CHECK(aio_error(&second) == EINPROGRESS && aio_cancel(fds[0], &second) == AIO_CANCELED);
    for (int fd : {fds[0], fds[1], others[0], others[1]})
        close(fd);
}

/* Nobody is connected, and the terminal answers at once that there is nothing. */
static void reads_that_end_without_data()
{
    termios t;

    CHECK(openpty(&fds[0], &fds[1], nullptr, nullptr, nullptr) == 0 && tcgetattr(fds[1], &t) == 0);
    t.c_lflag &= ~ICANON;
    t.c_cc[VMIN] = t.c_cc[VTIME] = 0;
    CHECK(tcsetattr(fds[1], TCSANOW, &t) == 0);
    const int stream = socket(AF_LOCAL, SOCK_STREAM, 0);
    first = request(stream);
    second = request(fds[1]);
    CHECK(aio_read(&first) == 0 && aio_read(&second) == 0);
    CHECK(suspend(&second, &MOMENT) == 0 && aio_return(&second) == 0);
    CHECK(aio_error(&first) == ENOTCONN && aio_return(&first) == -1);
    for (int fd : {fds[0], fds[1], stream})
        close(fd);
}

static void cancelling()
{
    aiocb *const list[] = {&second, &third};

    CHECK(aio_cancel(0, nullptr) == AIO_NOTCANCELED); /* there was no request ever */
    CHECK(aio_error(&first) == -1 && errno == EINVAL);
    begin();
    CHECK(suspend(&first, &MOMENT) == EAGAIN);
    const timespec nothing = {}, least = {0, 1}, invalid = {0, 1000000000};
    CHECK(suspend(&first, &nothing) == EAGAIN && suspend(&first, &least) == EAGAIN);
    CHECK(suspend(&first, &invalid) == EINVAL);
    CHECK(aio_return(&first) == -1 && errno == EINVAL);

    second = request(fds[1], LIO_WRITE);
    third = request(fds[0]);
    CHECK(aio_write(&second) == 0 && aio_read(&third) == 0);
    CHECK(aio_read(&third) == -1 && errno == EINVAL); /* the record is in use */
    CHECK(aio_error(&third) == EINPROGRESS);
    CHECK(aio_cancel(fds[0], &second) == -1 && errno == EBADF);
    CHECK(aio_cancel(fds[1], nullptr) == AIO_CANCELED);
    CHECK(aio_error(&second) == ECANCELED && aio_return(&second) == -1);
    CHECK(aio_cancel(fds[0], &third) == AIO_CANCELED && aio_error(&third) == ECANCELED);
    CHECK(aio_cancel(busy[1], &first) == AIO_NOTCANCELED);
    CHECK(aio_cancel(busy[1], nullptr) == AIO_NOTCANCELED);

    /* A list that is taken back ends, and tells so. */
    second = request(fds[1], LIO_WRITE);
    third = request(fds[1], LIO_WRITE);
    start_helper([](int) {
        aiocb *const both[] = {&second, &third};
        CHECK(thread_call(SYS_lio_listio, LIO_WAIT, both, 2, nullptr) == -EIO);
    });
    CHECK(aio_cancel(fds[1], nullptr) == AIO_CANCELED);
    CHECK(join_thread(&helper) == 0);

    /* So does the wait for a single one. */
    second = request(fds[1], LIO_WRITE);
    CHECK(aio_write(&second) == 0);
    start_helper([](int) {
        const aiocb *const one = &second;
        CHECK(thread_call(SYS___aio_suspend50, &one, 1, nullptr) == 0);
    });
    CHECK(aio_cancel(fds[1], &second) == AIO_CANCELED);
    CHECK(join_thread(&helper) == 0);

    /* What is wrong with one entry stands in its record; the other is carried out. */
    second = request(fds[0], 77);
    third = request(fds[1], LIO_WRITE);
    CHECK(lio_listio(LIO_WAIT, list, 2, nullptr) == -1 && errno == EIO);
    CHECK(aio_error(&second) == EINVAL && aio_error(&third) == EINPROGRESS);
    CHECK(aio_cancel(fds[1], nullptr) == AIO_CANCELED);
    end();
}

static void limits()
{
    static aiocb many[513];
    const timespec now = {};
    sigset_t set = {};
    int told = 0;

    sigaddset(&set, SIGRTMIN);
    CHECK(sigprocmask(SIG_BLOCK, &set, nullptr) == 0);
    begin();
    for (int i = 0; i < 512; i++) {
        many[i] = request(fds[1], LIO_WRITE);
        many[i].aio_sigevent = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGRTMIN};
        CHECK(aio_write(&many[i]) == 0);
    }
    many[512] = request(fds[1], LIO_WRITE);
    CHECK(aio_write(&many[512]) == -1 && errno == EAGAIN);
    CHECK(aio_error(&many[512]) == EAGAIN);
    CHECK(aio_cancel(fds[1], nullptr) == AIO_CANCELED);
    CHECK(aio_error(&many[0]) == ECANCELED && aio_error(&many[511]) == ECANCELED);
    while (sigtimedwait(&set, nullptr, &now) == SIGRTMIN)
        told++;
    CHECK(told == 512);
    end();

    CHECK(change_setting("kern.aio_listio_max", setting("kern.aio_max") + 1) == EINVAL);
    CHECK(change_setting("kern.aio_max", 511) == EINVAL);
    CHECK(change_setting("kern.aio_listio_max", 0) == EINVAL);
}

/* The request is for the file that the descriptor stood for, and that stays open so long. */
static void descriptor_changes()
{
    int others[2];

    begin();
    CHECK(pipe(others) == 0);
    const int writer = others[1];
    second = request(writer, LIO_WRITE);
    buffer[0] = 'x';
    CHECK(aio_write(&second) == 0);
    const int file = open("requests.test", O_RDWR | O_CREAT | O_TRUNC, 0600);
    CHECK(dup2(file, writer) == writer);
    CHECK(aio_cancel(writer, nullptr) == AIO_ALLDONE);
    end();
    CHECK(suspend(&second, nullptr) == 0 && aio_return(&second) == 1);
    CHECK(lseek(file, 0, SEEK_END) == 0);
    char got[2];
    CHECK(read(others[0], got, 2) == 1);
    CHECK(read(others[0], got, 2) == 0); /* the request was the last to write */
    close(file);
    close(writer);
    close(others[0]);
    unlink("requests.test");
}

/* A process that stops goes on with what it was at. */
static void stopped()
{
    int status;

    const pid_t child = in_child([] {
        begin();
        CHECK(kill(getpid(), SIGSTOP) == 0);
        sleep_milliseconds(20);
        CHECK(aio_error(&first) == EINPROGRESS);
        end();
    });
    CHECK(waitpid(child, &status, WUNTRACED) == child && WIFSTOPPED(status));
    CHECK(kill(child, SIGCONT) == 0);
    expect_success(child);
}

/* A wait with a limit would begin it anew after the handler, so it ends. */
static void interrupted()
{
    const struct sigaction action = {.sa_handler = [](int) {}, .sa_flags = SA_RESTART};
    const timespec limit = {2, 0};
    const pid_t me = getpid();

    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
    begin();
    const pid_t sender = in_child([me] {
        sleep_milliseconds(20);
        CHECK(kill(me, SIGUSR1) == 0);
    });
    CHECK(suspend(&first, &limit) == EINTR);
    expect_success(sender);
    end();
}

/* Another descriptor of the pipe is closed under a thread that writes to it, too. */
static void sent_off()
{
    begin();
    const int copy = dup(busy[1]);
    start_helper([](int fd) { CHECK(thread_call(SYS_write, fd, buffer, 1) == -EBADF); }, copy);
    CHECK(close(copy) == 0 && join_thread(&helper) == 0);
    end();
}

/* Writing to nobody is the request's failure, not the program's. */
static void broken_pipe()
{
    CHECK(pipe(fds) == 0 && close(fds[0]) == 0);
    first = request(fds[1], LIO_WRITE);
    CHECK(aio_write(&first) == 0 && suspend(&first, nullptr) == 0);
    CHECK(aio_error(&first) == EPIPE && aio_return(&first) == -1);
    close(fds[1]);
}

static int lock_byte(int fd, int at)
{
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = at;
    lock.l_len = 1;
    return fcntl(fd, F_SETLKW, &lock) == 0 ? 0 : errno;
}

/* What its threads wait for, as ^T tells it. */
static void expect_waits(const char *expected)
{
    static char line[200];
    static int ends[2];
    CHECK(openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr) == 0);
    const pid_t pid = in_child([&] {
        CHECK(setsid() > 0 && ioctl(ends[1], TIOCSCTTY, 0) == 0);
        begin();
        CHECK(start_thread(&helper, [](int) {}, 0) == 0);
        pause();
    });
    sleep_milliseconds(200);
    CHECK(write(ends[0], "\x14", 1) == 1 && read(ends[0], line, sizeof(line) - 1) > 0);
    CHECK(strstr(line, expected));
    end_child(pid);
    close(ends[0]);
    close(ends[1]);
}

/* The worker is no thread of the program: who waits for others in vain hears of it all the same. */
static void worker_does_not_count()
{
    const int file = open("requests.test", O_RDWR | O_CREAT, 0600);
    CHECK(lock_byte(file, 0) == 0);
    const pid_t other = in_child([=] {
        begin();
        CHECK(start_thread(&helper, [](int) {}, 0) == 0);
        CHECK(lock_byte(file, 1) == 0 && lock_byte(file, 0) == 0);
    });
    sleep_milliseconds(100);
    CHECK(lock_byte(file, 1) == EDEADLK);
    close(file);
    expect_success(other);
    unlink("requests.test");

    expect_success(in_child([] {
        static thread third;
        const auto wait_for = [](int id) { thread_call(SYS__lwp_wait, id, nullptr); };
        const lwpid_t self = thread_call(SYS__lwp_self);
        begin();
        CHECK(thread_call(SYS__lwp_suspend, self) == -EDEADLK);
        start_helper(wait_for, self);
        CHECK(start_thread(&third, wait_for, helper.id) == 0);
        sleep_milliseconds(20);
        CHECK(join_thread(&third) == -EDEADLK);
    }));
    expect_waits(" [pause] ");
}

/* The requests of a real-time program are as urgent as it is. */
static void urgent_requests()
{
    expect_success(in_child([] {
        static constexpr sched_param urgent = {20}, less = {10};
        CHECK(thread_call(SYS__sched_setparam, 0, 0, SCHED_FIFO, &urgent) == 0);
        begin();
        CHECK(start_thread(
                  &helper,
                  [](int) {
                      for (;;)
                          continue;
                  },
                  0, LWP_DETACHED) == 0);
        CHECK(thread_call(SYS__sched_setparam, 0, helper.id, SCHED_FIFO, &less) == 0);
        let_worker_go_on();
        CHECK(suspend(&first, &MOMENT) == 0);
    }));
}

/* A file that grows too long is the program's, though the thread that writes blocks all signals. */
static void beyond_the_limit()
{
    expect_success(in_child([] {
        const rlimit limit = {0, 0};
        const timespec now = {};
        sigset_t set = {};

        sigaddset(&set, SIGXFSZ);
        CHECK(sigprocmask(SIG_BLOCK, &set, nullptr) == 0 && setrlimit(RLIMIT_FSIZE, &limit) == 0);
        first = request(open("requests.test", O_RDWR | O_CREAT, 0600), LIO_WRITE);
        CHECK(aio_write(&first) == 0 && suspend(&first, nullptr) == 0);
        CHECK(aio_error(&first) == EFBIG && sigtimedwait(&set, nullptr, &now) == SIGXFSZ);
    }));
    unlink("requests.test");
}

/* With requests in the queue and one being carried out; the last one belongs to a list. */
static void leave_requests()
{
    aiocb *const list[] = {&third};

    begin();
    second = request(fds[1], LIO_WRITE);
    third = request(fds[1], LIO_WRITE);
    CHECK(aio_write(&second) == 0);
    CHECK(lio_listio(LIO_NOWAIT, list, 1, nullptr) == 0);
}

static constexpr char self[] = "/bin/asynchronous_details";

static void endings()
{
    const char *const again[] = {self, "again", nullptr}, *const none[] = {nullptr};

    expect_success(in_child(leave_requests));
    const pid_t victim = in_child([] {
        leave_requests();
        suspend(&first, nullptr);
    });
    sleep_milliseconds(100);
    end_child(victim);

    /* The next program can leave requests of its own. */
    expect_success(in_child([&] {
        leave_requests();
        execve(self, again, none);
        CHECK(!"the program can be run again");
    }));

    /* With its last thread a program ends, though the worker is there. */
    expect_success(in_child([] {
        leave_requests();
        CHECK(thread_call(SYS__lwp_wait, 0, nullptr) == -ESRCH);
        if (failed_checks == 0)
            thread_call(SYS__lwp_exit);
    }));
    expect_success(in_child([] {
        begin();
        CHECK(start_thread(&helper, [](int) { sleep_milliseconds(50); }, 0) == 0);
        let_worker_go_on();
        thread_call(SYS__lwp_exit);
    }));
}

int main(int count, char **arguments)
{
    if (count > 1 && strcmp(arguments[1], "again") == 0) {
        begin();
        end();
        return failed_checks != 0;
    }
    cancelling();
    waiting_reads();
    reads_that_end_without_data();
    limits();
    descriptor_changes();
    stopped();
    interrupted();
    sent_off();
    broken_pipe();
    worker_does_not_count();
    urgent_requests();
    beyond_the_limit();
    endings();
    print(failed_checks, " failed checks");
    return failed_checks != 0;
}
