/*
 * Asynchronous I/O on files: many requests at once, lists of them, and the signals for their end.
 */
#include "children.h"
#include <aio.h>
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>

// Sends reads and writes to one small file through the aio calls and checks every result, alone,
// in lists and with signals. Requests are filled in by request(), started, and collected by
// result_of(), which waits for the end first. The steps build on each other: write_and_read()
// fills the file with letters that lists() expects to find again, and the signal handler that
// told_by_signal() installs serves lists() as well.
static const char *const name = "asynchronous.test";

static constexpr int COUNT = 20, SIZE = 1000;
static char buffers[COUNT][SIZE];
// A record and its buffer belong to the request until it has ended, so both must stay in place
// that long.
static struct aiocb requests[COUNT];

static struct aiocb request(int fd, off_t offset, void *buffer, unsigned size)
{
    struct aiocb cb = {};
    cb.aio_fildes = fd;
    cb.aio_offset = offset;
    cb.aio_buf = decltype(cb.aio_buf)(buffer);
    cb.aio_nbytes = size;
    cb.aio_sigevent.sigev_notify = SIGEV_NONE;
    return cb;
}

static int wait_for(struct aiocb *cb)
{
    // A null entry in the list is allowed, and must simply be passed over.
    const struct aiocb *list[] = {nullptr, cb};
    int error;

    // The wait can end early through a signal, so the state is asked for again each time.
    while ((error = aio_error(cb)) == EINPROGRESS)
        CHECK(aio_suspend(list, 2, nullptr) == 0 || errno == EINTR);
    return error;
}

/* The end of a request, as a number of bytes or a negative error. */
static int result_of(struct aiocb *cb)
{
    const int error = wait_for(cb);
    // Fetches the result and gives the record free for another request. That can be done once per
    // request, and only after its end.
    const int result = aio_return(cb);
    CHECK((result == -1) == (error != 0));
    return error ? -error : result;
}

static void write_and_read(int fd)
{
    for (int i = 0; i < COUNT; i++) {
        memset(buffers[i], 'a' + i, SIZE);
        requests[i] = request(fd, i * SIZE, buffers[i], SIZE);
        CHECK(aio_write(&requests[i]) == 0);
    }
    // Collected in reverse, so that the results do not depend on being fetched in the order of the
    // requests.
    for (int i = COUNT - 1; i >= 0; i--)
        CHECK(result_of(&requests[i]) == SIZE);

    struct aiocb sync = request(fd, 0, nullptr, 0);
    for (int how : {O_SYNC, O_DSYNC}) {
        CHECK(aio_fsync(how, &sync) == 0);
        CHECK(result_of(&sync) == 0);
    }
    CHECK(aio_fsync(O_RDWR, &sync) == -1 && errno == EINVAL);

    /* Shifted by half a buffer, so the last one is short. The descriptor's own place stays. */
    CHECK(lseek(fd, 17, SEEK_SET) == 17);
    // Request 3 covers bytes 3500 to 4499: 500 times 'd', then 500 times 'e'. The last one begins
    // at 19500 of 20000 and gets 500 bytes.
    for (int i = 0; i < COUNT; i++) {
        requests[i] = request(fd, i * SIZE + SIZE / 2, buffers[i], SIZE);
        CHECK(aio_read(&requests[i]) == 0);
    }
    for (int i = 0; i < COUNT; i++) {
        CHECK(result_of(&requests[i]) == (i < COUNT - 1 ? SIZE : SIZE / 2));
        CHECK(buffers[i][0] == 'a' + i && buffers[i][SIZE / 2 - 1] == 'a' + i);
        CHECK(i == COUNT - 1 || buffers[i][SIZE / 2] == 'a' + i + 1);
    }
    CHECK(lseek(fd, 0, SEEK_CUR) == 17);

    /* The same record once more means the same place. */
    struct aiocb cb = request(fd, SIZE, buffers[0], 10);
    for (int i = 0; i < 2; i++) {
        CHECK(aio_read(&cb) == 0 && result_of(&cb) == 10);
        CHECK(buffers[0][0] == 'b' && cb.aio_offset == SIZE);
    }
    // Offset 20000 is just the end of the file: that is no error, but gives 0 bytes.
    cb = request(fd, COUNT * SIZE, buffers[0], 10);
    CHECK(aio_read(&cb) == 0 && result_of(&cb) == 0);
    CHECK(aio_cancel(fd, nullptr) == AIO_ALLDONE && aio_cancel(fd, &cb) == AIO_ALLDONE);
    CHECK(aio_cancel(99, nullptr) == -1 && errno == EBADF);
}

static void refusals(int fd)
{
    const int reader = open(name, O_RDONLY), appending = open(name, O_WRONLY | O_APPEND);
    struct aiocb cb = request(99, 0, buffers[0], 10);

    // A descriptor that is not open, or not for this direction, does not stop the call itself; the
    // refusal comes as the result of the request.
    CHECK(aio_read(&cb) == 0 && result_of(&cb) == -EBADF);
    cb = request(reader, 0, buffers[0], 10);
    CHECK(aio_write(&cb) == 0 && result_of(&cb) == -EBADF);
    cb = request(appending, 0, buffers[0], 10);
    CHECK(aio_read(&cb) == 0 && result_of(&cb) == -EBADF);

    // With O_APPEND the offset 0 counts for nothing: the ten bytes go behind the 20000 that are
    // there.
    cb = request(appending, 0, buffers[1], 10);
    CHECK(aio_write(&cb) == 0 && result_of(&cb) == 10);
    print("the file has ", int(lseek(fd, 0, SEEK_END)), " bytes");
    close(reader);
    close(appending);
}

// Changed by the handler, hence volatile: how many signals came, the sum of their values, and how
// many did not come from asynchronous I/O.
static volatile int signals, sum, strange;

static void note_signal(int, siginfo_t *info, void *)
{
    signals = signals + 1;
    sum = sum + info->si_value.sival_int;
    strange = strange + (info->si_code != SI_ASYNCIO);
}

static void wait_for_signals(int count)
{
    sigset_t block, old;

    // The signal is blocked while the count is tested, and sigsuspend() lets it in and sleeps in
    // one step. Otherwise it could arrive between the test and the sleep, which then might not
    // end.
    sigemptyset(&block);
    sigaddset(&block, SIGUSR1);
    CHECK(sigprocmask(SIG_BLOCK, &block, &old) == 0);
    while (signals < count)
        sigsuspend(&old);
    CHECK(sigprocmask(SIG_SETMASK, &old, nullptr) == 0);
    CHECK(signals == count && strange == 0);
}

static struct sigevent signal_with(int value)
{
    struct sigevent event = {};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGUSR1;
    event.sigev_value.sival_int = value;
    return event;
}

static void told_by_signal(int fd)
{
    struct sigaction action = {};
    action.sa_sigaction = note_signal;
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);

    for (int i = 1; i <= 3; i++) {
        // A record on the stack will do here, because its result is fetched before the round is
        // over.
        struct aiocb cb = request(fd, 0, buffers[0], 10);
        cb.aio_sigevent = signal_with(i);
        CHECK(aio_read(&cb) == 0);
        wait_for_signals(i);
        CHECK(aio_error(&cb) == 0 && aio_return(&cb) == 10);
    }
    CHECK(sum == 6);
}

static void lists(int fd)
{
    struct aiocb *list[COUNT];

    for (int i = 0; i < COUNT; i++) {
        requests[i] = request(fd, i * SIZE, buffers[i], SIZE);
        requests[i].aio_lio_opcode = i % 2 ? LIO_READ : LIO_WRITE;
        // Even entries write capitals; odd ones read the small letters from before, into cleared
        // buffers, so that old contents cannot pass for a successful read.
        memset(buffers[i], i % 2 ? 0 : 'A' + i, SIZE);
        list[i] = &requests[i];
    }
    requests[4].aio_lio_opcode = LIO_NOP;
    list[6] = nullptr;
    CHECK(lio_listio(LIO_WAIT, list, COUNT, nullptr) == 0);
    for (int i = 0; i < COUNT; i++)
        if (i != 4 && i != 6) {
            CHECK(aio_error(&requests[i]) == 0 && aio_return(&requests[i]) == SIZE);
            // Entry 1 has read 'b', entry 2 still holds the 'C' that it wrote.
            CHECK(buffers[i][0] == (i % 2 ? 'a' : 'A') + i);
        }

    /* One signal for all of them. */
    struct sigevent event = signal_with(100);
    // The three single signals from before have left 3 and 6 here.
    signals = 0;
    sum = 0;
    CHECK(lio_listio(LIO_NOWAIT, list, 3, &event) == 0);
    wait_for_signals(1);
    CHECK(sum == 100);
    for (int i = 0; i < 3; i++)
        CHECK(result_of(&requests[i]) == SIZE);

    /* The others are not held up by one that fails. */
    requests[1].aio_fildes = 99;
    // The call only tells that something failed; which entry it was must be learnt from the
    // records.
    CHECK(lio_listio(LIO_WAIT, list, 3, nullptr) == -1 && errno == EIO);
    CHECK(result_of(&requests[0]) == SIZE && result_of(&requests[1]) == -EBADF);
    CHECK(result_of(&requests[2]) == SIZE);
    CHECK(lio_listio(77, list, 3, nullptr) == -1 && errno == EINVAL);
}

int main()
{
    unlink(name);
    const int fd = open(name, O_RDWR | O_CREAT, 0644);
    CHECK(fd >= 0);

    /*
     * What a process has left undone ends with it. This comes first: a child does not get the
     * threads with which other systems carry out its parent's requests.
     */
    for (int i = 0; i < 3; i++)
        expect_success(in_child([&] {
            for (int n = 0; n < COUNT; n++) {
                requests[n] = request(fd, n * SIZE, buffers[n], SIZE);
                CHECK(aio_write(&requests[n]) == 0);
            }
        }));
    // The children may have written any part of their requests, so the file is emptied before its
    // contents matter.
    CHECK(ftruncate(fd, 0) == 0);

    write_and_read(fd);
    refusals(fd);
    told_by_signal(fd);
    lists(fd);
    close(fd);
    unlink(name);
    print(failed_checks, " failed checks");
    return failed_checks != 0;
}
