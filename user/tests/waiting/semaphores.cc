/* Semaphores of several processes: with a name, or in memory that they share. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <semaphore.h>
#include <signal.h>
#include <stdio.h>
#include <sys/mman.h>
#include <time.h>

// Checks semaphores in three settings: private to one process, found by a name, and in a mapping
// shared with children. The first two go through count_up_and_down, which needs a value of 2 and
// leaves 0, the value that names() then expects its child to find. The last lets workers, victims
// and an interrupted child wait on one semaphore, and checks that posts reach the workers alone.
// The name contains the process id and is inherited by the children.
static char name[32]; /* the machine may run this test several times at once */

static timespec in_milliseconds(int ms)
{
    timespec time;
    CHECK(clock_gettime(CLOCK_REALTIME, &time) == 0);
    // The sum may pass a full second, which is carried over: 990 ms plus 30 ms gives one second
    // more and 20000000 ns. The product is an int, so ms must stay below 2148.
    time.tv_nsec += ms * 1000000;
    time.tv_sec += time.tv_nsec / 1000000000;
    time.tv_nsec %= 1000000000;
    return time;
}

static int value_of(sem_t *sem)
{
    // No semaphore has this value, so a call that stores nothing is noticed.
    int value = -77;
    CHECK(sem_getvalue(sem, &value) == 0);
    return value;
}

static void count_up_and_down(sem_t *sem)
{
    const timespec past = {1, 0}, invalid = {1, 1000000000};

    CHECK(value_of(sem) == 2);
    CHECK(sem_wait(sem) == 0 && sem_trywait(sem) == 0);
    CHECK(sem_trywait(sem) == -1 && errno == EAGAIN);
    CHECK(sem_timedwait(sem, &past) == -1 && errno == ETIMEDOUT);
    CHECK(sem_timedwait(sem, &invalid) == -1 && errno == EINVAL);
    const timespec soon = in_milliseconds(30);
    CHECK(sem_timedwait(sem, &soon) == -1 && errno == ETIMEDOUT);
    // The wait must not have ended before its limit.
    const timespec now = in_milliseconds(0);
    CHECK(now.tv_sec > soon.tv_sec || (now.tv_sec == soon.tv_sec && now.tv_nsec >= soon.tv_nsec));
    CHECK(sem_post(sem) == 0 && value_of(sem) == 1);
    // A limit long past does no harm when the semaphore can be taken without waiting.
    CHECK(sem_timedwait(sem, &past) == 0 && value_of(sem) == 0);
}

static void names()
{
    // An earlier process with the same id may have left the name behind.
    sem_unlink(name);
    CHECK(sem_open(name, 0) == SEM_FAILED && errno == ENOENT);
    sem_t *sem = sem_open(name, O_CREAT | O_EXCL, 0600, 2);
    CHECK(sem != SEM_FAILED);
    CHECK(sem_open(name, O_CREAT | O_EXCL, 0600, 1) == SEM_FAILED && errno == EEXIST);
    count_up_and_down(sem);

    /* The value counts only for a new one. */
    expect_success(in_child([] {
        sem_t *same = sem_open(name, O_CREAT, 0600, 9);
        CHECK(same != SEM_FAILED && value_of(same) == 0 && sem_post(same) == 0);
        CHECK(sem_close(same) == 0);
    }));
    CHECK(value_of(sem) == 1);

    CHECK(sem_unlink(name) == 0);
    CHECK(sem_unlink(name) == -1 && errno == ENOENT);
    // The name is free although `sem` is still open, so this makes a second semaphore; the old one
    // keeps its 1.
    sem_t *other = sem_open(name, O_CREAT, 0600, 5);
    CHECK(other != SEM_FAILED && value_of(other) == 5 && value_of(sem) == 1);
    CHECK(sem_close(sem) == 0 && sem_close(other) == 0);

    /* It keeps its value while nobody has it open. */
    sem_t *again = sem_open(name, 0);
    CHECK(again != SEM_FAILED && value_of(again) == 5 && sem_close(again) == 0);
    CHECK(sem_unlink(name) == 0);
}

// Does nothing, but without a handler the signal would end the child instead of interrupting
// sem_wait.
static void handle(int) {}

struct shared {
    sem_t lock, go;
    int inside, total;
};

/* Some of those who wait are killed, some are interrupted; what is posted is for the others. */
static void processes()
{
    constexpr int WORKERS = 4, ROUNDS = 50;
    void *memory =
        mmap(nullptr, sizeof(shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    CHECK(memory != MAP_FAILED);
    auto *all = static_cast<shared *>(memory);
    pid_t workers[WORKERS], victims[WORKERS];

    CHECK(sem_init(&all->lock, 1, 1) == 0 && sem_init(&all->go, 1, 0) == 0);
    for (pid_t &victim : victims)
        victim = in_child([&] { sem_wait(&all->go); });
    for (pid_t &worker : workers)
        worker = in_child([&] {
            CHECK(sem_wait(&all->go) == 0);
            for (int i = 0; i < ROUNDS; i++) {
                CHECK(sem_wait(&all->lock) == 0);
                // Anything but 0 means that two workers hold the lock at once.
                CHECK(all->inside++ == 0);
                // Sleeping with the lock held, in rounds 0, 10, 20, 30 and 40, makes the others
                // really wait for it.
                if (i % 10 == 0)
                    sleep_a_moment(1);
                all->total++;
                all->inside--;
                CHECK(sem_post(&all->lock) == 0);
            }
        });
    struct sigaction action = {};
    action.sa_handler = handle;
    // Set before the fork so that the child inherits it; without SA_RESTART the wait ends with
    // EINTR.
    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
    const pid_t interrupted = in_child([&] { CHECK(sem_wait(&all->go) == -1 && errno == EINTR); });
    // Gives the children time to reach sem_wait; nothing has been posted yet, so none can get past
    // it.
    sleep_a_moment(50);
    expect_interruption(interrupted, SIGUSR1);
    for (pid_t victim : victims)
        end_child(victim);
    CHECK(value_of(&all->go) == 0);
    // Exactly one post for each worker. If one went to a dead victim, a worker would wait for
    // ever.
    for (int i = 0; i < WORKERS; i++)
        CHECK(sem_post(&all->go) == 0);
    for (pid_t worker : workers)
        expect_success(worker);
    print(all->total, " rounds");
    // The four posts are used up and the lock is free again. The total printed above should be 4 *
    // 50 = 200.
    CHECK(value_of(&all->go) == 0 && value_of(&all->lock) == 1);
    CHECK(sem_destroy(&all->lock) == 0 && sem_destroy(&all->go) == 0);
    CHECK(munmap(memory, sizeof(shared)) == 0);
}

int main()
{
    sem_t own;

    snprintf(name, sizeof(name), "/semaphore.%d", getpid());
    CHECK(sem_init(&own, 0, 2) == 0);
    count_up_and_down(&own);
    CHECK(sem_destroy(&own) == 0);
    names();
    processes();
    print(failed_checks, " failed checks");
    return failed_checks != 0;
}
