/* Locks, conditions and barriers made from futexes, and what the calls themselves answer. */
#include "children.h"
#include "measure.h"
#include "threads.h"
#include <errno.h>
#include <initializer_list>
#include <limits.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

/* The child runs in the same memory, while the caller waits for its end. */
extern "C" [[gnu::returns_twice]] pid_t fork_inside() asm("__vfork14");

// Builds a mutex, a condition and a barrier from bare futex calls and lets six threads fight over
// them, after checking the calls one by one. Most checks of single calls use start_waiters(),
// which puts threads to sleep on words[0] in a known order; the main thread then wakes or moves
// them and looks at order, ended and results. Another group lets threads and processes end while
// they hold locks in a robust list. The threads array and the words are shared by all these steps,
// so each step joins its threads before the next one starts.
static constexpr int THREADS = 6;
static thread threads[THREADS];

/* 0: free, 1: taken, 2: and somebody may wait. */
struct mutex {
    int word;

    void lock_as(int taken)
    {
        // Only a free word is taken on the short way, with the value that the caller wants.
        int found = 0;
        if (__atomic_compare_exchange_n(&word, &found, taken, false, __ATOMIC_SEQ_CST,
                                        __ATOMIC_SEQ_CST))
            return;
        // Whoever comes here writes 2 before sleeping, so that the holder knows to wake somebody.
        // If the exchange finds 0, the lock is taken and stays marked 2, since others may still
        // sleep; at worst that costs a needless wake. If the word is no longer 2, the futex call
        // returns at once and the loop tries again.
        while (__atomic_exchange_n(&word, 2, __ATOMIC_SEQ_CST) != 0)
            futex(&word, FUTEX_WAIT | FUTEX_PRIVATE_FLAG, 2);
    }
    void lock() { lock_as(1); }
    void unlock()
    {
        // With 1 in the word nobody sleeps, and the system call is saved.
        if (__atomic_exchange_n(&word, 0, __ATOMIC_SEQ_CST) == 2)
            futex(&word, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
    }
};

// A counter of changes, not a flag: a sleeper compares it with the value that it saw while it
// still held the mutex. wait() may return without cause, so callers test their own condition in a
// loop.
struct condition {
    int changes;

    void wait(mutex &m)
    {
        // Must be read before the mutex is released. A signal that comes between unlock() and the
        // futex call then changes the counter, and the call returns instead of sleeping through
        // it.
        const int before = load(changes);
        m.unlock();
        futex(&changes, FUTEX_WAIT | FUTEX_PRIVATE_FLAG, before);
        m.lock_as(2); /* others may have been moved to the mutex together with this thread */
    }
    void signal()
    {
        __atomic_add_fetch(&changes, 1, __ATOMIC_SEQ_CST);
        futex(&changes, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
    }
    /* All go on, one after the other: the rest waits for the mutex at once. */
    void broadcast(mutex &m)
    {
        const int now = __atomic_add_fetch(&changes, 1, __ATOMIC_SEQ_CST);
        // One thread is woken, the others are moved to the word of the mutex. Since each takes the
        // mutex with the value 2, its unlock() wakes the next.
        const int woken = futex(&changes, FUTEX_CMP_REQUEUE | FUTEX_PRIVATE_FLAG, 1, nullptr,
                                &m.word, INT_MAX, now);
        CHECK(woken >= 0 || woken == -EAGAIN);
    }
};

// The last of THREADS callers lets the others go. The round number tells them that their own round
// is over, even if the next one has begun.
struct barrier {
    int missing, rounds;

    void wait()
    {
        // Read before counting down: after that, the last thread may already have moved on to the
        // next round.
        const int round = load(rounds);
        if (__atomic_sub_fetch(&missing, 1, __ATOMIC_SEQ_CST) > 0) {
            while (load(rounds) == round)
                futex(&rounds, FUTEX_WAIT, round);
            return;
        }
        // The count must be full again before the round advances, because threads that are let go
        // may come to the next wait() at once.
        store(missing, THREADS);
        __atomic_add_fetch(&rounds, 1, __ATOMIC_SEQ_CST);
        futex(&rounds, FUTEX_WAKE, INT_MAX);
    }
};

static mutex lock;
static condition not_empty, all_there;
static barrier gate = {THREADS, 0};
// The first four are changed under the lock only, without atomic operations, so that a lock that
// lets two in shows in their values; so is ready.
static int inside, total, queued, taken, ready;

static void contend(int number)
{
    // A seed of its own for each thread, so that their pauses differ.
    unsigned state = number + 1;

    /* Some are more urgent than others; none may be left behind. */
    if (number % 3 != 0) {
        // Threads 1 and 5 get SCHED_FIFO, 2 and 4 SCHED_RR, with their number as priority; 0 and 3
        // stay as they were.
        const sched_param priority = {number};
        CHECK(thread_call(SYS__sched_setparam, 0, threads[number].id,
                          number % 2 ? SCHED_FIFO : SCHED_RR, &priority) == 0);
    }
    for (int round = 0; round < 10; round++) {
        for (int i = 0; i < 20; i++) {
            lock.lock();
            CHECK(inside++ == 0);
            // Read here and written back only after the pause: if another thread got in meanwhile,
            // its addition would be lost and the total too small.
            const int before = total;
            state = state * 1103515245 + 12345;
            // One time in two the thread gives way, and about one time in 32 it sleeps with the
            // lock held, which makes the others queue up.
            if (state >> 16 & 1)
                give_way();
            else if ((state >> 17 & 15) == 0)
                sleep_milliseconds(1);
            total = before + 1;
            CHECK(--inside == 0);
            lock.unlock();
        }
        // The first wait makes sure that all have added their 20, so the total is 120 after the
        // first round. The second keeps anyone from adding more before all have looked.
        gate.wait();
        CHECK(load(total) == (round + 1) * THREADS * 20);
        gate.wait();
    }

    /* Half of them produce what the others take. */
    for (int i = 0; i < 100; i++) {
        lock.lock();
        if (number % 2 == 0) {
            queued++;
            not_empty.signal();
        } else {
            // Tested again after each wait, as another consumer may have been faster.
            while (queued == 0)
                not_empty.wait(lock);
            queued--;
            taken++;
        }
        lock.unlock();
    }

    lock.lock();
    // The last to arrive does not wait itself, and releases the lock only after the others are
    // woken or moved.
    if (++ready == THREADS)
        all_there.broadcast(lock);
    while (ready < THREADS)
        all_there.wait(lock);
    lock.unlock();
}

static void locks_under_contention()
{
    int number = 0;

    for (thread &t : threads)
        CHECK(start_thread(&t, contend, number++) == 0);
    for (thread &t : threads)
        CHECK(join_thread(&t) == 0);
    // Six threads add 10 times 20 each, which makes 1200; three consumers take 100 each, and three
    // producers supply just that.
    CHECK(total == THREADS * 200 && taken == THREADS / 2 * 100 && queued == 0);
}

static int words[2], results[THREADS], order[THREADS], ended;
static int wait_op;
static const timespec *wait_limit;

static void wait_once(int number)
{
    // The bit of the thread's number counts only for FUTEX_WAIT_BITSET, where it lets single
    // waiters be chosen.
    results[number] = futex(&words[0], wait_op, 0, wait_limit, nullptr, 0, 1 << number);
    // The place in order is drawn atomically, so that each thread gets one of its own.
    order[__atomic_fetch_add(&ended, 1, __ATOMIC_SEQ_CST)] = number;
}

/* Threads that wait for the first word, in the order of their numbers. */
static void start_waiters(int count, int op, const timespec *limit = nullptr)
{
    words[0] = words[1] = ended = 0;
    wait_op = op;
    wait_limit = limit;
    for (int i = 0; i < count; i++) {
        // No wait ends with 1, so this value stands for one that is not over.
        results[i] = 1;
        CHECK(start_thread(&threads[i], wait_once, i) == 0);
        // Gives the thread time to fall asleep before the next one starts; the order in the queue
        // rests on this.
        sleep_milliseconds(10);
    }
}

static void join_waiters(int count)
{
    for (int i = 0; i < count; i++)
        CHECK(join_thread(&threads[i]) == 0);
}

static bool have_ended(int count)
{
    // Time for the woken threads to finish, and for one too many to show itself.
    sleep_milliseconds(20);
    return load(ended) == count;
}

static void who_is_woken()
{
    /* The first, two are moved, and two stay. */
    start_waiters(5, FUTEX_WAIT);
    // The word is 0, not 77, so nobody may be woken or moved.
    CHECK(futex(words, FUTEX_CMP_REQUEUE, 1, nullptr, &words[1], 2, 77) == -EAGAIN);
    // Thread 0 is woken, 1 and 2 go to the second word, 3 and 4 stay. The answer counts only the
    // one that was woken.
    CHECK(futex(words, FUTEX_CMP_REQUEUE, 1, nullptr, &words[1], 2, 0) == 1);
    CHECK(have_ended(1) && order[0] == 0);
    CHECK(futex(&words[1], FUTEX_WAKE, INT_MAX) == 2);
    CHECK(have_ended(3));
    CHECK(futex(words, FUTEX_REQUEUE, 0, nullptr, words, INT_MAX) == 0); /* to where they are */
    // Being moved to the same word must not have changed the order: thread 3 is still ahead of 4.
    CHECK(futex(words, FUTEX_WAKE, 1) == 1);
    CHECK(have_ended(4) && order[3] == 3);
    CHECK(futex(words, FUTEX_WAKE, INT_MAX) == 1);
    join_waiters(5);
    for (int i = 0; i < 5; i++)
        CHECK(results[i] == 0);

    /* By their bits; and private ones are not found by others. */
    start_waiters(4, FUTEX_WAIT_BITSET | FUTEX_PRIVATE_FLAG);
    CHECK(futex(words, FUTEX_WAKE, INT_MAX) == 0);
    // Bit 0x10 would be a fifth waiter, which is not there; 0xa is the bits of threads 1 and 3.
    CHECK(futex(words, FUTEX_WAKE_BITSET | FUTEX_PRIVATE_FLAG, 9, nullptr, nullptr, 0, 0x10) == 0);
    CHECK(futex(words, FUTEX_WAKE_BITSET | FUTEX_PRIVATE_FLAG, 9, nullptr, nullptr, 0, 0xa) == 2);
    CHECK(have_ended(2) && order[0] + order[1] == 1 + 3);
    CHECK(futex(words, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, INT_MAX) == 2);
    join_waiters(4);

    /* A more urgent thread runs before the call that wakes it is over. */
    const sched_param priority = {10};
    start_waiters(1, FUTEX_WAIT);
    CHECK(thread_call(SYS__sched_setparam, 0, threads[0].id, SCHED_FIFO, &priority) == 0);
    // The count is read without a pause on purpose: the woken thread must have finished by the
    // time the call returns.
    CHECK(futex(words, FUTEX_WAKE, 1) == 1 && load(ended) == 1);
    join_waiters(1);
}

static void changing_and_waking()
{
    // The word goes from before to after, and the comparison uses the old value: in the first case
    // 7 becomes 5, and as 7 equals 7, the waiter is woken. 4095 counts as positive, so -1 becomes
    // 4094. With the shift, 31 stands for 1 << 31, which added to 1 gives INT_MIN + 1.
    static constexpr struct {
        int code, before, after, woken;
    } cases[] = {
        {FUTEX_OP(FUTEX_OP_SET, 5, FUTEX_OP_CMP_EQ, 7), 7, 5, 1},
        {FUTEX_OP(FUTEX_OP_SET, 5, FUTEX_OP_CMP_NE, 7), 7, 5, 0},
        {FUTEX_OP(FUTEX_OP_ADD, 4095, FUTEX_OP_CMP_LT, 0), -1, 4094, 1},
        {FUTEX_OP(FUTEX_OP_ADD | FUTEX_OP_OPARG_SHIFT, 31, FUTEX_OP_CMP_GT, 0), 1, INT_MIN + 1, 1},
        {FUTEX_OP(FUTEX_OP_OR, 6, FUTEX_OP_CMP_GE, 4), 3, 7, 0},
        {FUTEX_OP(FUTEX_OP_ANDN, 6, FUTEX_OP_CMP_LE, 7), 7, 1, 1},
        {FUTEX_OP(FUTEX_OP_XOR, 6, FUTEX_OP_CMP_GE, 0), -1, -7, 0},
    };

    for (const auto &c : cases) {
        start_waiters(1, FUTEX_WAIT);
        words[1] = c.before;
        /* The waiter is behind the second word here. */
        CHECK(futex(&words[1], FUTEX_WAKE_OP, 1, nullptr, &words[1], 1, c.code) == 0);
        CHECK(words[1] == c.after);
        // The sleeper is not disturbed by this, as its word is compared only when it goes to
        // sleep.
        words[0] = c.before;
        CHECK(futex(&words[1], FUTEX_WAKE_OP, 1, nullptr, words, 1, c.code) == c.woken);
        CHECK(words[0] == c.after);
        // Ends the waiter in those cases where the comparison failed; in the others there is
        // nobody left to wake.
        futex(words, FUTEX_WAKE, 1);
        join_waiters(1);
    }
    // Refused are an operation beyond FUTEX_OP_XOR, a comparison beyond FUTEX_OP_CMP_GE, and a
    // shift by 32, too far for the word.
    for (int wrong : {FUTEX_OP(5, 0, 0, 0), FUTEX_OP(0, 0, 6, 0), FUTEX_OP(8, 32, 0, 0)})
        CHECK(futex(words, FUTEX_WAKE_OP, 1, nullptr, &words[1], 1, wrong) == -EINVAL);
}

static void time_limits()
{
    static constexpr timespec endless = {INT64_MAX, 999999999};
    constexpr long long LENGTH = 30000000;
    const timespec relative = {0, LENGTH}, none = {}, past = {-5, 0};
    int word = 0;

    for (int clock : {0, int{FUTEX_CLOCK_REALTIME}}) {
        const clockid_t id = clock ? CLOCK_REALTIME : CLOCK_MONOTONIC;
        const long long end = nanoseconds(id) + LENGTH;
        const timespec absolute = {end / 1000000000, std::int32_t(end % 1000000000)};
        // FUTEX_WAIT_BITSET takes a point in time, FUTEX_WAIT below a length of time, both here by
        // either clock.
        CHECK(futex(&word, FUTEX_WAIT_BITSET | clock, 0, &absolute, nullptr, 0, 1) == -ETIMEDOUT);
        CHECK(nanoseconds(id) >= end && nanoseconds(id) < end + 3 * LENGTH);
        CHECK(futex(&word, FUTEX_WAIT | clock, 0, &relative) == -ETIMEDOUT);
        // The second wait began no earlier than end, so it cannot be over before another 30 ms;
        // the upper bounds leave room for a busy machine.
        CHECK(nanoseconds(id) >= end + LENGTH && nanoseconds(id) < end + 6 * LENGTH);
    }
    // No time, or less than none, is a limit that has passed already, not a mistake; nanoseconds
    // outside 0 to 999999999 are one.
    CHECK(futex(&word, FUTEX_WAIT, 0, &none) == -ETIMEDOUT);
    CHECK(futex(&word, FUTEX_WAIT, 0, &past) == -ETIMEDOUT);
    for (const timespec wrong : {timespec{1, 1000000000}, timespec{1, -1}})
        CHECK(futex(&word, FUTEX_WAIT, 0, &wrong) == -EINVAL);

    /* A time that no clock will ever show. */
    for (int op : {FUTEX_WAIT, FUTEX_WAIT_BITSET}) {
        // As a length, this overflows as soon as the present time is added to it. It must neither
        // end the wait at once nor be refused.
        start_waiters(1, op, &endless);
        CHECK(have_ended(0) && futex(words, FUTEX_WAKE, 1) == 1);
        join_waiters(1);
        CHECK(results[0] == 0);
    }
}

static int handled;

static void signals()
{
    const timespec limit = {100, 0};
    struct sigaction action = {{[](int) { handled++; }}};

    /* The call ends, or waits on; with a time limit, which would begin anew, it ends. */
    for (int flags : {0, int{SA_RESTART}}) {
        action.sa_flags = flags;
        CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
        for (const timespec *time : {(const timespec *)nullptr, &limit}) {
            start_waiters(2, FUTEX_WAIT, time);
            handled = 0;
            CHECK(thread_call(SYS__lwp_kill, threads[0].id, SIGUSR1) == 0);
            // Of the four combinations only SA_RESTART without a limit keeps the thread waiting.
            // Then the wake finds both threads, else only the second, which got no signal.
            const bool ends = flags == 0 || time;
            CHECK(have_ended(ends) && handled == 1);
            CHECK(futex(words, FUTEX_WAKE, INT_MAX) == 2 - ends);
            join_waiters(2);
            CHECK(results[0] == (ends ? -EINTR : 0) && results[1] == 0);
        }
    }
}

static void refusals()
{
    int word = 5;
    // Two bytes into the word, so not aligned for an int.
    int *const odd = reinterpret_cast<int *>(reinterpret_cast<char *>(&word) + 2);
    int *const nowhere = reinterpret_cast<int *>(16);
    robust_list_head head = {}, *found;
    unsigned length;

    CHECK(futex(&word, FUTEX_WAIT, 4) == -EAGAIN);
    // Waiting at an address without memory answers like a value that does not match, while waking
    // there is a fault.
    CHECK(futex(nowhere, FUTEX_WAIT, 0) == -EAGAIN);
    CHECK(futex(&word, FUTEX_WAIT_BITSET, 5) == -EINVAL);
    CHECK(futex(odd, FUTEX_WAKE, 1) == -EINVAL && futex(odd, FUTEX_WAIT, 5) == -EINVAL);
    CHECK(futex(nowhere, FUTEX_WAKE, 1) == -EFAULT);
    CHECK(futex(&word, FUTEX_WAKE, -1) == -EINVAL);
    CHECK(futex(&word, FUTEX_REQUEUE, 1, nullptr, &words[0], -1) == -EINVAL);
    for (int op : {2, 6, 7, 8, 11, 12, 127})
        CHECK(futex(&word, op, 5) == -ENOSYS);

    // The length must be that of the head, 12 bytes here, and the head must be aligned.
    CHECK(thread_call(SYS___futex_set_robust_list, &head, 11) == -EINVAL);
    CHECK(thread_call(SYS___futex_set_robust_list, odd, 12) == -EINVAL);
    CHECK(thread_call(SYS___futex_set_robust_list, &head, 12) == 0);
    CHECK(thread_call(SYS___futex_get_robust_list, 0, &found, &length) == 0);
    CHECK(found == &head && length == 12);
    CHECK(thread_call(SYS___futex_get_robust_list, 99999, &found, &length) == -ESRCH);
    // The head is on this stack, so it is withdrawn before the function returns and its memory
    // gets another use.
    CHECK(thread_call(SYS___futex_set_robust_list, nullptr, 12) == 0);
}

/* Locks that tell who holds them, in a list for the time that he does not come back. */
struct robust_lock {
    robust_list link;
    int word;
};

static robust_lock held[4];
static robust_list_head held_list;

/* The words say: held and waited for, held, somebody else's, and just released. */
static void hold_locks(int self)
{
    static constexpr int OTHER = 3;

    // The list leads from 0 over 1 and 2 back to its head. The lowest bit in the first two links
    // is free, as the records are aligned, and must not keep the system from following them.
    for (int i = 0; i < 3; i++)
        held[i].link.next = i < 2 ? unsigned(&held[i + 1]) | 1 : unsigned(&held_list);
    // The second value is the way from a link to its word. The third names held[3], which is not
    // in the list, as the lock that was just being taken or released.
    held_list = {{unsigned(&held[0])}, offsetof(robust_lock, word), unsigned(&held[3])};
    store(held[1].word, self);
    store(held[2].word, OTHER);
    store(held[3].word, 0);
    CHECK(thread_call(SYS___futex_set_robust_list, &held_list, sizeof(held_list)) == 0);
    // Comes last, because other threads take a value here as the sign that the list is complete
    // and registered.
    store(held[0].word, int(self | FUTEX_WAITERS));
}

static void die_with_locks(int)
{
    hold_locks(thread_call(SYS__lwp_self));
    // Time for the others to fall asleep on the words, before this thread ends without clearing
    // its list.
    sleep_milliseconds(50);
}

static void wait_for_owner(int number)
{
    int *const word = &held[number].word;
    const int before = load(*word);

    CHECK(futex(word, FUTEX_WAIT, before) == 0);
    // The lock that was just released has no owner to be marked, so its word stays 0, but its
    // waiter must be woken all the same.
    CHECK(load(*word) == (number == 3 ? 0 : int(before | FUTEX_OWNER_DIED)));
}

/* The next owner is more urgent, and has it in a list of his own before the other one goes on. */
static void take_over(int)
{
    const sched_param priority = {10};

    CHECK(thread_call(SYS__sched_setparam, 0, this_thread()->id, SCHED_FIFO, &priority) == 0);
    wait_for_owner(0);
    // Spoils the link while the dead thread's list may still be worked on. As held[1] has to be
    // marked afterwards too, the system must have read this link before it woke the new owner.
    held[0].link.next = 0;
}

static void check_left_locks(int owner)
{
    CHECK(held[0].word == int(owner | FUTEX_OWNER_DIED | FUTEX_WAITERS));
    CHECK(held[1].word == int(owner | FUTEX_OWNER_DIED));
    // Somebody else's lock is left alone even though it is in the list, and so is the released
    // one.
    CHECK(held[2].word == 3 && held[3].word == 0);
}

static void dead_owners()
{
    // Set back to 0, or the waits for a new owner would take the old value for a sign.
    held[0].word = 0;
    CHECK(start_thread(&threads[0], die_with_locks, 0) == 0);
    CHECK(becomes_true([] { return load(held[0].word) != 0; }));
    CHECK(start_thread(&threads[1], take_over, 0) == 0);
    CHECK(start_thread(&threads[2], wait_for_owner, 3) == 0);
    for (int i = 0; i < 3; i++)
        CHECK(join_thread(&threads[i]) == 0);
    check_left_locks(threads[0].id);

    /* Another process, in the same memory. The waiter was there before. */
    held[0].word = 0;
    CHECK(start_thread(
              &threads[1],
              [](int) {
                  CHECK(becomes_true([] { return load(held[0].word) != 0; }));
                  wait_for_owner(0);
              },
              0) == 0);
    // This thread stands still until the child has ended, so the waiter has to be a thread that
    // was started before.
    const pid_t pid = fork_inside();
    if (pid == 0) {
        die_with_locks(0);
        _exit(0);
    }
    expect_success(pid);
    CHECK(join_thread(&threads[1]) == 0);
    check_left_locks(pid);

    /* Rings without an end, and lists that lead nowhere. Nobody has to wait for that. */
    const int start = milliseconds();
    for (unsigned next : {unsigned(&held[0]), 16u, 0x80001000u}) {
        const pid_t child = started(fork());
        if (child == 0) {
            hold_locks(thread_call(SYS__lwp_self));
            held[1].link.next = next;
            // For the second case the words are not aligned either.
            held_list.futex_offset += next == 16 ? 1 : 0;
            _exit(0);
        }
        expect_success(child);
    }
    CHECK(milliseconds() - start < 200);
}

/* The same word at another address, or in another process, is the same to both. */
static void shared_memory()
{
    auto *word = static_cast<int *>(
        mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));

    const pid_t pid = started(fork());
    if (pid == 0) {
        CHECK(futex(word, FUTEX_WAIT, 0) == 0 && *word == 1);
        _exit(failed_checks);
    }
    sleep_milliseconds(50);
    // A private wake does not look for waiters on shared memory, so the child sleeps on.
    CHECK(futex(word, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1) == 0);
    store(*word, 1);
    CHECK(futex(word, FUTEX_WAKE, INT_MAX) == 1);
    expect_success(pid);

    /* And it still is when its owner is killed. */
    *word = 0;
    const pid_t owner = started(fork());
    if (owner == 0) {
        // The list is empty, as its head points to itself; the word is known only as the lock that
        // was just being taken, with no distance to add.
        held_list = {{unsigned(&held_list)}, 0, unsigned(word)};
        thread_call(SYS___futex_set_robust_list, &held_list, sizeof(held_list));
        // Stored after the list is registered, since the parent kills this process soon after it
        // sees the value.
        store(*word, int(thread_call(SYS__lwp_self) | FUTEX_WAITERS));
        for (;;)
            pause();
    }
    CHECK(becomes_true([word] { return load(*word) != 0; }));
    CHECK(start_thread(
              &threads[0],
              [](int address) {
                  auto *left = reinterpret_cast<int *>(address);
                  CHECK(futex(left, FUTEX_WAIT, load(*left)) == 0);
              },
              int(word)) == 0);
    sleep_milliseconds(20);
    end_child(owner);
    CHECK(join_thread(&threads[0]) == 0);
    CHECK(*word == int(owner | FUTEX_WAITERS | FUTEX_OWNER_DIED));
    CHECK(munmap(word, 8192) == 0);
}

/* A process that forks writes to copies of its pages from then on. Its threads are still found. */
static void wait_across_a_fork()
{
    start_waiters(2, FUTEX_WAIT);
    const pid_t pid = started(fork());
    if (pid == 0)
        for (;;)
            pause();
    // Writing while the child still has the old page gives this process a copy of its own; the
    // sleeping threads must be found by the new one, too.
    store(words[0], 1);
    CHECK(futex(words, FUTEX_WAKE, 1) == 1);
    end_child(pid);
    // The second waiter is left until the child is gone, to see that its end does not lose anyone.
    CHECK(futex(words, FUTEX_WAKE, INT_MAX) == 1);
    join_waiters(2);
}

/* Words that nobody has touched yet, in memory that another thread is having locked. */
static void wake_in_memory_on_its_way()
{
    static constexpr int SIZE = 16 << 20, PAGE = 8192, INHERIT_SHARE = 0;
    static char *memory;
    static int locked;

    memory = static_cast<char *>(
        mmap(nullptr, SIZE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    CHECK(minherit(memory, SIZE, INHERIT_SHARE) == 0);
    store(locked, 0);
    CHECK(start_thread(
              &threads[0], [](int) { store(locked, mlock(memory, SIZE) == 0 ? 1 : -1); }, 0) == 0);
    // Goes down from the end, one page every millisecond, while the other thread is in mlock().
    // Nobody waits on these words, so the answer must be 0 and not an error. A failure of mlock()
    // sets -1, which ends the loop as well.
    for (char *word = memory + SIZE; load(locked) == 0;) {
        word -= PAGE;
        CHECK(futex(reinterpret_cast<int *>(word), FUTEX_WAKE, 1) == 0);
        sleep_milliseconds(1);
    }
    CHECK(join_thread(&threads[0]) == 0 && locked == 1);
    CHECK(munmap(memory, SIZE) == 0);
}

int main()
{
    refusals();
    who_is_woken();
    changing_and_waking();
    time_limits();
    signals();
    dead_owners();
    shared_memory();
    wait_across_a_fork();
    wake_in_memory_on_its_way();
    locks_under_contention();
    return failed_checks;
}
