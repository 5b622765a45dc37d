/*
 * Programs end while their threads hold locks in memory of their own, in a file and in shared
 * memory. Many do so at once, because there is no more memory, and the file's pages are on the
 * disk. Whoever waits for the locks hears of it, and the others get their memory.
 */
#include "children.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <sys/mman.h>

// Lets threads and processes end as owners of robust futexes and checks that each lock is marked
// for those who wait. owners_end() maps both areas, tries a single thread's exit with
// join_owner(), then starts processes that use up the memory, with a thread in wait_for_owner()
// for each lock. hold_locks() writes the word in in_memory last, so a value there tells others
// that both locks of that number are held.
static constexpr int OWNERS = 12, THREADS = 2, LOCKS = OWNERS * THREADS;
static constexpr int PAGE = 8192, MEMORY = 24 << 20; /* more than there is, for all of them */

struct robust_lock {
    robust_list link;
    int word;
};

static char *in_file, *in_memory; /* a page for each lock */
static thread threads[LOCKS];

static robust_lock &lock_in(char *memory, int number)
{
    return *reinterpret_cast<robust_lock *>(memory + number * PAGE);
}

static void hold_locks(int number)
{
    static struct {
        robust_list_head head;
        robust_lock own;
    } lists[THREADS];
    auto &[head, own] = lists[number % THREADS];
    robust_lock &first = lock_in(in_file, number), &second = lock_in(in_memory, number);
    const int self = thread_call(SYS__lwp_self);

    // Builds a ring from head through own, the lock in the file and the one in shared memory back
    // to head. The kernel follows it when the thread ends and finds each word at the same offset
    // from its link.
    head = {{unsigned(&own)}, offsetof(robust_lock, word), 0};
    own = {{unsigned(&first)}, self};
    first.link.next = unsigned(&second);
    second.link.next = unsigned(&head);
    CHECK(thread_call(SYS___futex_set_robust_list, &head, sizeof(head)) == 0);
    // FUTEX_WAITERS is set in advance, because the kernel wakes a sleeper on a dead owner's lock
    // only if it sees that bit.
    store(first.word, int(self | FUTEX_WAITERS));
    store(second.word, int(self | FUTEX_WAITERS));
}

[[noreturn]] static void hold_locks_and_memory(int owner)
{
    start_thread(
        &threads[0],
        [](int number) {
            hold_locks(number);
            for (;;)
                pause();
        },
        owner * THREADS + 1);
    hold_locks(owner * THREADS);
    while (load(lock_in(in_memory, owner * THREADS + 1).word) == 0)
        give_way();
    auto *memory = static_cast<volatile char *>(
        mmap(nullptr, MEMORY, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    // Writes to each of the 3072 pages in turn, over and over, so that they stay in use.
    for (int at = 0;; at = (at + PAGE) % MEMORY) {
        memory[at] = 1;
        if (at == 0)
            sleep_milliseconds(10);
    }
}

static void wait_for_owner(int number)
{
    for (char *memory : {in_file, in_memory}) {
        const int *word = &lock_in(memory, number).word;
        // futex() sleeps only while the word still equals value, so a mark set just after the load
        // is not slept through.
        for (int value; ((value = load(*word)) & FUTEX_OWNER_DIED) == 0;)
            futex(const_cast<int *>(word), FUTEX_WAIT, value);
    }
}

/* On its way out the thread waits for the disk. */
static void join_owner()
{
    static int may_end = 0;
    int &in_disk_page = lock_in(in_file, 0).word, &other = lock_in(in_memory, 0).word;

    store(may_end, 0);
    CHECK(start_thread(
              &threads[0],
              [](int number) {
                  hold_locks(number);
                  while (load(may_end) == 0)
                      give_way();
              },
              0) == 0);
    while (load(other) == 0)
        give_way();
    // Writes the page out and drops it from memory, so it has to be read back before the lock can
    // be marked.
    CHECK(msync(in_file, PAGE, MS_INVALIDATE | MS_SYNC) == 0);
    store(may_end, 1);
    give_way();
    CHECK(join_thread(&threads[0]) == 0);
    CHECK((in_disk_page & FUTEX_OWNER_DIED) && (other & FUTEX_OWNER_DIED));
    // Owner 0 uses the same lock next, and owners_end() would take a word that is not 0 as already
    // held.
    in_disk_page = other = 0;
}

static int owners_end()
{
    const int fd = open("locks", O_RDWR | O_CREAT | O_TRUNC, 0600);
    CHECK(ftruncate(fd, LOCKS * PAGE) == 0);
    constexpr int rw = PROT_READ | PROT_WRITE;
    in_file = static_cast<char *>(mmap(nullptr, LOCKS * PAGE, rw, MAP_SHARED, fd, 0));
    in_memory = static_cast<char *>(mmap(nullptr, LOCKS * PAGE, rw, MAP_SHARED | MAP_ANON, -1, 0));
    join_owner();

    pid_t owners[OWNERS];
    for (int i = 0; i < OWNERS; i++) {
        owners[i] = in_child([i] { hold_locks_and_memory(i); });
        while (load(lock_in(in_memory, i * THREADS).word) == 0)
            sleep_milliseconds(1);
    }
    for (int i = 0; i < LOCKS; i++)
        CHECK(start_thread(&threads[i], wait_for_owner, i) == 0);
    for (int i = 0; i < 100; i++) {
        msync(in_file, LOCKS * PAGE, MS_INVALIDATE | MS_SYNC);
        sleep_milliseconds(20);
    }

    int ended = 0, status;
    while (waitpid(-1, &status, WNOHANG) > 0)
        ended++;
    // Some owners must have been killed for lack of memory, but not all 12; the rest are killed
    // here.
    CHECK(ended > 0 && ended < OWNERS);
    for (const pid_t owner : owners)
        kill(owner, SIGKILL);
    while (wait(&status) > 0)
        ended++;
    CHECK(ended == OWNERS);
    // A waiter returns only after both its locks are marked, so a forgotten one shows as a hang.
    // The mappings have to stay until then.
    for (const thread &t : threads)
        CHECK(join_thread(&t) == 0);

    munmap(in_file, LOCKS * PAGE);
    munmap(in_memory, LOCKS * PAGE);
    close(fd);
    CHECK(unlink("locks") == 0);
    return failed_checks;
}

int main()
{
    return run_on_disk(owners_end);
}
