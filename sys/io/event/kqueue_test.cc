/*
 * Tests queues through kqueue_register and kevent1, from filters registered by the test itself to
 * threads racing on shared descriptors. The first test follows filter numbers from registration
 * through use by a note to their reuse; the second counts the notes that a followed child takes.
 * The last one opens pipes and queues in a shared_descriptors and lets several threads take random
 * steps on them. Their event calls go through call(), whose kevent_ops copy within kernel memory
 * and count what arrives. Results of single calls in that race are mostly ignored: what matters is
 * that events came and that all descriptors can be closed afterwards.
 */
#include "abi/fcntl.h"
#include "io/descriptor/syscalls.h"
#include "io/event/queue.h"
#include "io/event/syscalls.h"
#include "io/pipe/pipe.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include <span>

/* Registered filters have numbers of their own, and stay as long as notes use them. */
KTEST(filters_of_others)
{
    // Attaching fails for ident 5 alone, so one filter can show both a refused note and one that
    // stays.
    static const filterops operations = {
        .f_flags = FILTEROP_MPSAFE,
        .f_attach = [](knote *kn) { return kn->kn_kevent.ident == 5 ? ENOMEM : 0; },
        .f_detach = [](knote *) {},
        .f_event = [](knote *, long) { return 1; },
    };
    own_table table;
    int first = 0, second = 0, fd;

    KCHECK_EQ(kfilter_register("EVFILT_READ", &operations, &first), EEXIST);
    KCHECK_EQ(kfilter_register("", &operations, &first), EINVAL);
    KCHECK_EQ(kfilter_register("first", &operations, &first), 0);
    KCHECK_EQ(kfilter_register("second", &operations, &second), 0);
    KCHECK_EQ(kfilter_register("second", &operations, &second), EEXIST);
    // Registered numbers begin after those of the system and are given out in order.
    KCHECK(first >= int{EVFILT_SYSCOUNT} && second == first + 1);

    KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
    file *fp = fd_getfile(fd);
    auto kq = static_cast<kqueue *>(fp->f_data);
    auto change = [&](std::uint32_t ident, std::uint32_t flags) {
        struct kevent kev = {.ident = ident, .filter = std::uint32_t(first), .flags = flags};
        return kqueue_register(kq, &kev);
    };
    KCHECK_EQ(change(5, EV_ADD), ENOMEM);
    KCHECK_EQ(change(6, EV_ADD), 0);
    // The note with ident 6 still uses the filter.
    KCHECK_EQ(kfilter_unregister("first"), EBUSY);
    KCHECK_EQ(change(6, EV_DELETE), 0);
    // This also shows that the refused note with ident 5 left no use of the filter behind.
    KCHECK_EQ(kfilter_unregister("first"), 0);
    // The queue still exists, but the number no longer stands for a filter.
    KCHECK_EQ(change(6, EV_ADD), EINVAL);
    fd_putfile(fd);

    // An unknown name and a filter of the system fail in different ways: the first is not there,
    // the second may not go.
    KCHECK_EQ(kfilter_unregister("first"), ENOENT);
    KCHECK_EQ(kfilter_unregister("EVFILT_READ"), EINVAL);
    KCHECK_EQ(kfilter_register("third", &operations, &second), 0);
    KCHECK_EQ(second, first); /* a free number is used again */
    KCHECK_EQ(kfilter_unregister("second"), 0);
    KCHECK_EQ(kfilter_unregister("third"), 0);
}

// Returns the count after the change, so 0 just reads it, and a negative `by` takes back what an
// earlier call added.
static unsigned change_count_of_notes(int by)
{
    filedesc *table = curlwp->l_fd;
    const mutex_guard guard(table->fd_lock);

    return table->fd_notes += by;
}

/* A child that is followed takes two notes, as long as the program has not had its share. */
KTEST(followed_children_count)
{
    run_process([] {
        // Far above any share a program may have, yet it fits an int with either sign.
        constexpr int MANY = 1 << 30;
        struct kevent kev = {.ident = std::uint32_t(curproc()->p_pid),
                             .filter = EVFILT_PROC,
                             .flags = EV_ADD,
                             .fflags = NOTE_TRACK};
        int fd;

        KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
        KCHECK_EQ(kqueue_register(static_cast<kqueue *>(fd_guard(fd)->f_data), &kev), 0);
        // In the first round the child adds two notes to the one registered above, which makes 3.
        // In the second the count stands at MANY + 3, so the new child is not followed, and taking
        // MANY off gives 3 again.
        for (const int others : {0, MANY}) {
            change_count_of_notes(others);
            KCHECK_EQ(wait_for(P_PID, start_process([](void *) { end_process(0); })).error, 0);
            KCHECK_EQ(change_count_of_notes(-others), 3);
        }
    });
}

/*
 * Threads that add, delete and wait for events, write, read, close and open again, all on the same
 * descriptors: whatever one does, the others may be in the middle of it.
 */
struct shared_descriptors {
    // Few descriptors for many threads, so that they meet often: 6 threads with 1500 steps make
    // 9000 steps on 4 pipes and 3 queues.
    static constexpr int PIPES = 4, QUEUES = 3, THREADS = 6, STEPS = 1500;
    int pipes[PIPES][2];
    int queues[QUEUES];
    volatile unsigned events;

    // From 0 to count - 1.
    static int one_of(int count) { return ktest_random() % count; }

    // Without O_NONBLOCK, transfer() could sleep forever on an empty or full pipe.
    void open_pipe(int i) { KCHECK_EQ(pipe1(curlwp, pipes[i], O_NONBLOCK), 0); }
    void open_queue(int i)
    {
        int fd = -1;
        KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
        queues[i] = fd;
    }

    void change()
    {
        // EV_DELETE stands here twice: of eight choices four add, two delete, one disables and one
        // enables. Many hit notes that do not exist, and those errors are expected.
        static constexpr std::uint32_t flags[] = {
            EV_ADD,    EV_ADD | EV_CLEAR, EV_ADD | EV_ONESHOT, EV_ADD | EV_DISPATCH,
            EV_DELETE, EV_DELETE,         EV_DISABLE,          EV_ENABLE};
        struct kevent kev = {.flags = flags[one_of(std::size(flags))]};

        // Of six choices one is a timer, three are user events, one is a queue and the last a
        // pipe. The small ranges of idents make threads work on the same notes.
        switch (one_of(6)) {
        case 0:
            kev.ident = one_of(4);
            kev.filter = EVFILT_TIMER;
            kev.data = 1 + one_of(30);
            break;
        case 1:
        case 2:
        case 3:
            kev.ident = one_of(20);
            kev.filter = EVFILT_USER;
            kev.fflags = NOTE_TRIGGER;
            break;
        case 4:
            // This may be the very queue that gets the change, or close a ring; kqueue_kqfilter
            // must refuse both.
            kev.ident = queues[one_of(QUEUES)];
            kev.filter = EVFILT_READ;
            break;
        default: {
            const int end = one_of(2);
            kev.ident = pipes[one_of(PIPES)][end];
            kev.filter = end ? EVFILT_WRITE : EVFILT_READ;
        }
        }
        call(&kev, 1, 0, {});
    }

    // Room for 1 to 30 events and a limit of 0, 10 or 20 milliseconds, so some calls only look and
    // others sleep.
    void wait_for_events() { call(nullptr, 0, 1 + one_of(30), {0, one_of(3) * 10000000}); }

    void transfer()
    {
        char bytes[300];
        register_t moved;
        const int i = one_of(PIPES);
        const sys_read_args input = {pipes[i][0], as_user_ptr(bytes), sizeof(bytes)};
        const sys_write_args output = {pipes[i][1], as_user_ptr(bytes), sizeof(bytes)};

        if (one_of(2))
            sys_read(curlwp, &input, &moved);
        else
            sys_write(curlwp, &output, &moved);
    }

    /* A thread that finds the number taken by another one's new descriptor just uses that. */
    void reopen()
    {
        if (one_of(2)) {
            const int i = one_of(PIPES);
            // Closing a random end first lets either end go before the other. One of the next two
            // calls then meets a number that is free or already taken again.
            close_fd(pipes[i][one_of(2)]);
            close_fd(pipes[i][0]);
            close_fd(pipes[i][1]);
            open_pipe(i);
        } else {
            const int i = one_of(QUEUES);
            close_fd(queues[i]);
            open_queue(i);
        }
    }

    static void work(void *self)
    {
        auto shared = static_cast<shared_descriptors *>(self);

        for (int step = 0; step < STEPS; step++) {
            // Out of 100 steps about 50 change notes, 15 wait, 33 move bytes and 2 reopen.
            const int what = one_of(100);
            if (what < 50)
                shared->change();
            else if (what < 65)
                shared->wait_for_events();
            else if (what < 98)
                shared->transfer();
            else
                shared->reopen();
        }
        kthread_exit(0);
    }

private:
    static int fetch_limit(user_ptr<const void> from, void *to, std::size_t size)
    {
        memcpy(to, from.pointer(), size);
        return 0;
    }
    static int fetch_changes(void *, user_ptr<const struct kevent> list, struct kevent *to,
                             std::size_t index, int count)
    {
        memcpy(to, list.pointer() + index, count * sizeof(*to));
        return 0;
    }
    static int put_events(void *self, const struct kevent *, user_ptr<struct kevent>, std::size_t,
                          int count)
    {
        // `keo_private` is the object itself, set in call().
        auto shared = static_cast<shared_descriptors *>(self);
        shared->events = shared->events + count;
        // Sleeping in one of four calls holds up the scan while it hands over events, which gives
        // the others time to delete notes or close the queue.
        if (one_of(4) == 0)
            kpause("page", false, 1, nullptr); /* the program's memory may be anywhere */
        return 0;
    }

    void call(const struct kevent *changes, int count, int room, timespec limit)
    {
        const kevent_ops ops = {this, fetch_limit, fetch_changes, put_events};
        register_t result;
        // No list for events is given, as put_events only counts them. From change() the room is
        // 0, so kevent1 returns without waiting.
        kevent1(&result, queues[one_of(QUEUES)], as_user_ptr(changes), count, nullptr, room,
                as_user_ptr<const timespec>(&limit), &ops);
    }
};

KTEST(everything_at_once)
{
    static shared_descriptors shared;
    own_table table;

    // The object is static, so what an earlier run left has to go.
    shared = {};
    for (int i = 0; i < shared.PIPES; i++)
        shared.open_pipe(i);
    for (int i = 0; i < shared.QUEUES; i++)
        shared.open_queue(i);
    {
        test_threads threads;
        for (int i = 0; i < shared.THREADS; i++)
            threads.start(shared.work, &shared);
    }
    // Guards against a run in which the calls merely failed.
    KCHECK(shared.events > 500);
    // Closing ends the notes left on the descriptors. The last number is read in each round, as it
    // goes down while files close; -1 means an empty table.
    for (int fd = 0; fd <= curlwp->l_fd->fd_lastfile; fd++)
        close_fd(fd);
    KCHECK_EQ(curlwp->l_fd->fd_lastfile, -1);
}
