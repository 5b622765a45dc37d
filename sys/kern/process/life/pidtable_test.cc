/*
 * Drives the table of process numbers through random starts and ends, then through the death of a
 * group's leader. The array keeps the processes that hold a number and is the model that lookups
 * are compared with; both tests share it and leave it empty. The processes come straight from
 * proc_alloc, without threads and still in SIDL. The second test holds 300 of them at once, more
 * than the 32 slots the table starts with.
 */
#include "kern/base/evcnt.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sync/mutex.h"
#include "kern/test/ktest.h"

static constexpr unsigned MOST = 300;
static proc *processes[MOST];
static unsigned count;

/* The number of the process at that place, which is gone afterwards. */
static pid_t end_process(unsigned at)
{
    proc *p = processes[at];
    const pid_t pid = p->p_pid;

    processes[at] = processes[--count];
    {
        mutex_guard guard(proc_lock);
        proc_free_pid(pid);
    }
    proc_free_mem(p);
    return pid;
}

static void check_all_are_found()
{
    mutex_guard guard(proc_lock);
    for (unsigned i = 0; i < count; i++) {
        KCHECK_EQ(proc_find_raw(processes[i]->p_pid), processes[i]);
        KCHECK_EQ(proc_find(processes[i]->p_pid), nullptr); /* not alive yet */
    }
}

KTEST(numbers_are_unique_found_and_not_soon_used_again)
{
    static constexpr unsigned REST = 20; /* numbers that surely stay unused after an end */
    pid_t ended[REST] = {};

    for (unsigned step = 0; step < 4000; step++) {
        // Starts win 53 of 100 draws, so the count drifts up by about 6 in 100 steps. An empty
        // array forces a start, a full one an end.
        const bool grow = count == 0 || (count < MOST && ktest_random() % 100 < 53);
        if (!grow) {
            ended[step % REST] = end_process(ktest_random() % count);
            mutex_guard guard(proc_lock);
            KCHECK_EQ(proc_find_raw(ended[step % REST]), nullptr);
            continue;
        }
        proc *p = proc_alloc();
        KCHECK(p->p_pid > 0);
        for (unsigned i = 0; i < count; i++)
            KCHECK(processes[i]->p_pid != p->p_pid);
        for (pid_t pid : ended)
            KCHECK(pid != p->p_pid);
        // A start clears its place too, so numbers are remembered by steps: one freed at step 5 is
        // last compared at step 25.
        ended[step % REST] = 0;
        processes[count++] = p;
        if (step % 64 == 0)
            check_all_are_found();
    }
    check_all_are_found();
    while (count > 0)
        end_process(0);
}

KTEST(group_keeps_the_number_of_its_dead_leader)
{
    proc *leader = proc_alloc();
    proc *member = proc_alloc();
    const pid_t pid = leader->p_pid;
    pgrp group = {.pg_id = pid};

    mutex_enter(&proc_lock);
    pid_table_set_group(pid, &group);
    KCHECK_EQ(pgrp_find(pid), nullptr); /* nobody is in it */
    group.pg_members.push_front(member);
    KCHECK_EQ(pgrp_find(pid), &group);
    // The group keeps the slot out of the free queue, so the number is not given out again below.
    proc_free_pid(pid);
    KCHECK_EQ(proc_find_raw(pid), nullptr);
    mutex_exit(&proc_lock);
    proc_free_mem(leader);

    /* The table grows meanwhile, and the group is still found. */
    for (count = 0; count < MOST; count++) {
        processes[count] = proc_alloc();
        KCHECK(processes[count]->p_pid != pid);
    }
    mutex_enter(&proc_lock);
    KCHECK_EQ(pgrp_find(pid), &group);
    // The number has no process any more, so this is what queues the slot as free.
    pg_remove(pid);
    KCHECK_EQ(pgrp_find(pid), nullptr);
    proc_free_pid(member->p_pid);
    mutex_exit(&proc_lock);
    proc_free_mem(member);
    while (count > 0)
        end_process(0);
}
