/*
 * Puts descriptor tables through opening, duplicating, replacing, closing, copying and sharing,
 * and compares the numbers, errors and reference counts with what must come out. Most tests work
 * in an own_table with a chosen limit, and files that count their closes show when the last
 * reference went. Further down, threads compete for one table: first closers against sleeping
 * readers, then random users against each other. The last test does the same kind of check with
 * real child processes.
 */
#include "abi/fcntl.h"
#include "kern/process/limits/limits.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// The scan has no bound of its own: it relies on the extra entry model[LIMIT], which stays -1. A
// result of LIMIT therefore means that nothing is free from `from` on.
static int lowest_free(const int *model, int from)
{
    while (model[from] >= 0)
        from++;
    return from;
}

/* Descriptors come lowest first, whatever was opened, closed and replaced before. */
KTEST(random_operations_agree_with_a_model)
{
    static constexpr int LIMIT = 1300, FILES = 3;
    static int model[LIMIT + 1]; /* which file; -1: none */
    static memory_file files[FILES];
    file *fps[FILES];

    own_table table(LIMIT);
    for (int &m : model)
        m = -1;
    for (int i = 0; i < FILES; i++) {
        KREQUIRE(open_test_file(&files[i]) == i);
        // The pointers stay valid after fd_putfile(), because the steps below never close or
        // replace descriptors 0 to 2.
        fps[i] = fd_getfile(i);
        fd_putfile(i);
        model[i] = i;
    }

    for (int step = 0; step < 6000; step++) {
        const int fd = ktest_random() % LIMIT, which = ktest_random() % FILES;
        int got;
        // At first half of the steps duplicate and a quarter close, so the table fills up; from
        // step 4000 on a quarter duplicate and five in eight close, so it drains.
        switch (ktest_random() % (step < 4000 ? 4 : 8)) {
        case 0:
        case 1: {
            const int minimum = ktest_random() % 4 ? 0 : fd;
            const int wanted = lowest_free(model, minimum);
            const int error = fd_dup(fps[which], minimum, &got, false);
            KCHECK_EQ(error, wanted == LIMIT ? EMFILE : 0);
            if (!error) {
                KCHECK_EQ(got, wanted);
                model[got] = which;
            }
            break;
        }
        case 2:
            if (fd >= FILES && ktest_random() % 8 == 0) {
                KCHECK_EQ(fd_dup2(fps[which], fd, 0), 0);
                // The descriptor may have been open: then its old file is replaced, and the model
                // just forgets it.
                model[fd] = which;
            }
            break;
        default:
            if (fd >= FILES) {
                KCHECK_EQ(close_fd(fd), model[fd] < 0 ? EBADF : 0);
                model[fd] = -1;
            }
        }
    }

    int last = -1;
    for (int fd = 0; fd < LIMIT; fd++) {
        file *fp = fd_getfile(fd);
        KCHECK_EQ(fp, model[fd] < 0 ? nullptr : fps[model[fd]]);
        if (fp) {
            fd_putfile(fd);
            last = fd;
        }
    }
    // The highest open number has to come down with closes, not only go up with opens.
    KCHECK_EQ(curlwp->l_fd->fd_lastfile, last);
    for (file *fp : fps)
        KCHECK(fp->f_count > 0);
}

KTEST(a_table_closes_each_file_once)
{
    static memory_file kept, gone;
    {
        own_table table;
        int fd, last;
        KREQUIRE(open_test_file(&kept) == 0);
        file *fp = fd_getfile(0);
        // With descriptor 0 that makes 31 references, more than the 20 descriptors of a new table,
        // so it also has to grow.
        for (int i = 0; i < 30; i++)
            KCHECK_EQ(fd_dup(fp, 0, &last, false), 0);
        fd_putfile(0);
        fd = open_test_file(&gone);
        KCHECK_EQ(close_fd(fd), 0);
        KCHECK_EQ(gone.closed, 1);
        KCHECK_EQ(kept.closed, 0);
    }
    // The end of the table's scope dropped all 31 references, but only the last one closes the
    // file.
    KCHECK_EQ(kept.closed, 1);
}

KTEST(limits)
{
    static memory_file memory;
    own_table table(64);

    // As an unsigned number, -1 is the largest there is; 20 is the first one past a new table.
    KCHECK_EQ(fd_getfile(-1), nullptr);
    KCHECK_EQ(fd_getfile(20), nullptr);
    KREQUIRE(open_test_file(&memory) == 0);
    file *fp = fd_getfile(0);
    int fd;
    for (int i = 1; i < 64; i++) {
        KCHECK_EQ(fd_dup(fp, 0, &fd, false), 0);
        // The table grows when a number does not fit: 20 brings it to 50, and 50 to 100, although
        // the limit is 64.
        KCHECK_EQ(curlwp->l_fd->fd_dt->dt_nfiles, i < 20 ? 20 : i < 50 ? 50 : 100);
    }
    KCHECK_EQ(fd_dup(fp, 0, &fd, false), EMFILE);
    KCHECK_EQ(fd_dup(fp, 64, &fd, false), EMFILE);
    KCHECK_EQ(fd_dup2(fp, 70, 0x8), EINVAL);
    fd_putfile(0);
}

KTEST(too_many_files)
{
    static memory_file memory;
    own_table table(1000);
    file *held[10], *fp;
    int fd, again;

    for (file *&f : held) {
        KREQUIRE((fd = open_test_file(&memory)) == 0);
        // This reference belongs to no descriptor and keeps the file alive after the close. So
        // each round gets descriptor 0 again, and closef() below must give the reference back.
        f = fd_getfile2(&proc0, fd);
        KCHECK_EQ(close_fd(fd), 0);
    }
    const unsigned before = maxfiles;
    maxfiles = nfiles + 5;
    int error;
    while ((error = fd_allocfile(&fp, &fd)) == 0)
        fd_clone(fp, fd, FREAD, &memory_fileops, &memory);
    // The limit is the whole system's, so it is put back before anything else is checked.
    maxfiles = before;
    KCHECK_EQ(error, ENFILE);

    /* The descriptor that was reserved for the file is free again. */
    KCHECK_EQ(fd_alloc(&proc0, 0, &again), 0);
    // `fd` still has the number that the failed fd_allocfile() had reserved.
    KCHECK_EQ(again, fd);
    fd_abort(&proc0, nullptr, again);
    for (file *f : held)
        KCHECK_EQ(closef(f), 0);
}

KTEST(a_child_gets_a_copy)
{
    static memory_file plain, queue;
    own_table table(400);
    file *fp;
    int fd;

    KREQUIRE(open_test_file(&plain) == 0);
    KREQUIRE(open_test_file(&queue, &memory_fileops, FREAD, DTYPE_KQUEUE) == 1);
    fp = fd_getfile(0);
    KCHECK_EQ(fd_dup(fp, 0, &fd, true), 0);
    KCHECK_EQ(fd_alloc(&proc0, 0, &fd), 0); /* 3: an open in progress */
    KCHECK_EQ(fd_dup2(fp, 299, 0), 0);
    KCHECK_EQ(fd_dup2(fp, 40, 0), 0);
    fd_putfile(0);
    KCHECK_EQ(close_fd(299), 0);
    // Closing 299 does not shrink the table. The copy below only has to reach 40, and so has 50
    // descriptors.
    KCHECK_EQ(curlwp->l_fd->fd_dt->dt_nfiles, 400);

    filedesc *parent = curlwp->l_fd;
    proc0.p_fd = curlwp->l_fd = fd_copy();
    KCHECK_EQ(curlwp->l_fd->fd_dt->dt_nfiles, 50);
    KCHECK_EQ(curlwp->l_fd->fd_lastfile, 40);
    // Descriptors 0, 2 and 40, in both tables. The fd_getfile() above counted in the descriptor,
    // not in the file.
    KCHECK_EQ(fp->f_count, 6);
    // The copy lacks 1, the event queue, and 3, the open in progress. Each round fills the number
    // it found, so the next one finds the following gap, and 4 comes last.
    for (int wanted : {1, 3, 4}) {
        KCHECK_EQ(fd_alloc(&proc0, 0, &fd), 0);
        KCHECK_EQ(fd, wanted);
        fd_abort(&proc0, nullptr, fd);
        KCHECK_EQ(fd_dup(fp, 0, &fd, false), 0);
    }

    /* A new program keeps what is not marked. */
    fd_closeexec();
    KCHECK_EQ(close_fd(2), EBADF);
    KCHECK_EQ(close_fd(0), 0);
    fd_free();
    // fd_free() gave up the copy, so both pointers must go back to the parent's table before it is
    // used again.
    proc0.p_fd = curlwp->l_fd = parent;
    fd_abort(&proc0, nullptr, 3);
    KCHECK_EQ(fp->f_count, 3);
    KCHECK_EQ(close_fd(2), 0);
}

KTEST(an_open_may_leave_a_descriptor)
{
    static memory_file memory;
    own_table table;
    file *fp;
    int reserved, fd;

    KREQUIRE(fd_allocfile(&fp, &reserved) == 0);
    KCHECK_EQ(fd_clone(fp, reserved, FREAD | int{O_CLOEXEC}, &memory_fileops, &memory), EMOVEFD);
    KCHECK_EQ(curlwp->l_dupfd, reserved);
    KCHECK_EQ(fd_dupopen(reserved, false, FWRITE, &fd), EACCES);
    KCHECK_EQ(fd_dupopen(7, false, FREAD, &fd), EBADF);
    KCHECK_EQ(fd_dupopen(reserved, false, FREAD, &fd), 0);
    KCHECK_EQ(fd, 1);
    // With the mark taken off descriptor 1, one on its duplicate can only come from O_CLOEXEC.
    fd_set_exclose(curlwp, 1, false);
    for (int flag : {0, int{O_CLOEXEC}}) {
        KCHECK_EQ(fd_dupopen(1, false, FREAD | flag, &fd), 0);
        KCHECK_EQ(curlwp->l_fd->fd_dt->dt_ff[fd]->ff_exclose, flag != 0);
        KCHECK_EQ(close_fd(fd), 0);
    }
    // A move needs a second number while the old one is still taken: 0 and 1 are in use, so it
    // gets 2, and then 0 is empty.
    KCHECK_EQ(fd_dupopen(reserved, true, 0, &fd), 0);
    KCHECK_EQ(fd, 2);
    KCHECK_EQ(close_fd(reserved), EBADF);
    KCHECK_EQ(fp->f_count, 2);
    // The top twelve bits, 0x123, and the lowest eight, 0x45, join to the descriptor number
    // 0x12345.
    KCHECK_EQ(filedescopen(0x12300045, 0, 0, curlwp), EDUPFD);
    KCHECK_EQ(curlwp->l_dupfd, 0x12345);
}

/* A file in which readers sleep until they are told to go. */
struct slow_file {
    kmutex lock;
    kcondvar moved;
    unsigned readers;
    bool restarting;
    bool deaf; /* loses the first restart, as if the reader were not asleep yet */
    unsigned closed;
};

// Sleeps in a loop because a wakeup alone does not mean that it may go: a deaf restart wakes it
// with `restarting` still false.
static int slow_read(file *fp, off_t *, uio *, kauth_cred *, int)
{
    auto slow = static_cast<slow_file *>(fp->f_data);
    mutex_guard guard(slow->lock);
    slow->readers++;
    while (!slow->restarting)
        cv_wait(&slow->moved, &slow->lock);
    slow->readers--;
    return ERESTART;
}

// When deaf, the first call wakes the readers for nothing and they sleep again. Only a second call
// lets them go, so a close that restarts just once would wait for ever.
static void slow_restart(file *fp)
{
    auto slow = static_cast<slow_file *>(fp->f_data);
    mutex_guard guard(slow->lock);
    slow->restarting = !slow->deaf;
    slow->deaf = false;
    cv_broadcast(&slow->moved);
}

// No reader may be left by now. The odd result EIO lets close_too() recognize the one close that
// got as far as the file.
static int slow_close(file *fp)
{
    auto slow = static_cast<slow_file *>(fp->f_data);
    KCHECK_EQ(slow->readers, 0);
    slow->closed++;
    return EIO;
}

static constexpr fileops slow_fileops = {
    .fo_name = "slow",
    .fo_read = slow_read,
    .fo_close = slow_close,
    .fo_restart = slow_restart,
};

static void read_slowly(void *fd)
{
    const int number = *static_cast<int *>(fd);
    file *fp = fd_getfile(number);
    KCHECK_EQ(fp->f_ops->fo_read(fp, nullptr, nullptr, nullptr, 0), ERESTART);
    fd_putfile(number);
    kthread_exit(0);
}

static unsigned closes_done, closes_late;

static void close_too(void *fd)
{
    switch (close_fd(*static_cast<int *>(fd))) {
    case EIO:
        closes_done++;
        break;
    case EBADF:
        closes_late++;
    }
    kthread_exit(0);
}

KTEST(a_close_waits_for_who_sleeps_in_the_file)
{
    // Static, so that the lambda without captures below can read it; hence it is cleared for each
    // round.
    static slow_file slow;

    for (bool deaf : {false, true}) {
        memset(static_cast<void *>(&slow), 0, sizeof(slow));
        cv_init(&slow.moved, "slow");
        slow.deaf = deaf;
        closes_done = closes_late = 0;

        own_table table;
        int fd = open_test_file(&slow, &slow_fileops);
        KREQUIRE(fd == 0);
        {
            test_threads threads;
            for (int i = 0; i < 3; i++)
                threads.start(read_slowly, &fd);
            // All readers must hold the descriptor before the first close, or a late one would get
            // a null file from fd_getfile().
            KCHECK(wait_until([] { return slow.readers == 3; }));
            for (int i = 0; i < 3; i++)
                threads.start(close_too, &fd);
        }
        KCHECK_EQ(closes_done, 1);
        KCHECK_EQ(closes_late, 2);
        KCHECK_EQ(slow.closed, 1);
        KCHECK_EQ(open_test_file(&slow, &slow_fileops), fd);
    }
}

/* Several threads open, use, replace and close the same few descriptors. */
static memory_file shared[4];

// Whoever finds a file gives it back exactly once, by fd_putfile() or fd_close(). If the
// descriptor is empty, a file is opened at the lowest free number, which need not be `fd`.
static void use_descriptors(void *)
{
    for (int i = 0; i < 400; i++) {
        const unsigned fd = ktest_random() % 24;
        int other;
        file *fp = fd_getfile(fd);
        if (!fp) {
            KCHECK(open_test_file(&shared[ktest_random() % 4]) >= 0);
            continue;
        }
        if (ktest_random() % 3 == 0)
            yield();
        // Others may have closed the descriptor during the yield, but the file must stay open
        // while it is held here.
        KCHECK(fp->f_count > 0 && fp->f_ops == &memory_fileops);
        switch (ktest_random() % 4) {
        case 0:
            KCHECK_EQ(fd_dup(fp, 0, &other, false), 0);
            fd_putfile(fd);
            break;
        case 1:
            fd_putfile(fd);
            break;
        default:
            fd_close(fd); /* EBADF when another one closes it too */
        }
    }
    kthread_exit(0);
}

KTEST(threads_share_a_table)
{
    own_table table(1000);
    // Declared after the table, so it is destroyed first, while the table still exists.
    test_threads threads;
    for (int i = 0; i < 6; i++)
        threads.start(use_descriptors, nullptr);
}

/* A child closes its own descriptors, or its parent's when they share the table. */
KTEST(processes_and_their_descriptors)
{
    static memory_file memory;
    run_process([] {
        KCHECK_EQ(open_test_file(&memory), 0);
        for (int flags : {0, int(FORK_SHAREFILES)}) {
            const pid_t child = start_process(
                [](void *) {
                    KCHECK_EQ(close_fd(0), 0);
                    KCHECK_EQ(open_test_file(&shared[0]), 0);
                    end_process(0);
                },
                nullptr, flags);
            KCHECK_EQ(wait_for(P_PID, child).error, 0);
            // The first child closed only its copy of descriptor 0. The second shares the table,
            // so its close drops the last reference to `memory`.
            KCHECK_EQ(memory.closed, flags ? 1 : 0);
            KCHECK_EQ(curlwp->l_fd->fd_refcnt, 1);
        }
        file *fp = fd_getfile(0);
        // The second child put this file into the shared table, where it outlives the child.
        KCHECK(fp && fp->f_data == &shared[0]);
        fd_putfile(0);
        // The first child's exit already closed shared[0] once; from 0, the end of this process
        // must bring it to 1.
        shared[0].closed = 0;
    });
    KCHECK_EQ(memory.closed, 1);
    KCHECK_EQ(shared[0].closed, 1);
}
