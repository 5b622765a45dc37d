/*
 * Feeds fsetown() a table of commands and numbers and compares the error and the stored owner,
 * then reads an owner back through fgetown() with and without the change of sign. One owner
 * variable runs through the whole table. A failing row must leave the value of the last success in
 * it, so the order of the rows matters.
 */
#include "abi/ioctl.h"
#include "io/descriptor/file.h"
#include "kern/test/processes.h"
#include "kern/thread/head.h"
#include <climits>

/* The process that a test runs in belongs to the group and session of process 0. */
KTEST(owners_exist)
{
    run_process([] {
        const pid_t self = curproc()->p_pid, group = curproc()->p_pgrp->pg_id;
        const struct {
            std::uint32_t command;
            pid_t wanted;
            int error;
            pid_t owner;
        } cases[] = {
            {0, self, 0, self},
            {0, 29999, ESRCH, self},
            {0, INT_MIN, EINVAL, self},
            {TIOCSPGRP, INT_MIN, EINVAL, self},
            {TIOCSPGRP, -group - 1, EINVAL, self},
            {TIOCSPGRP, 29999, EINVAL, self},
            {0, -29999, EINVAL, self},
            {0, 0, 0, 0},
            {TIOCSPGRP, group, 0, -group},
        };
        pid_t owner = 0, got;

        for (auto &c : cases) {
            KCHECK_EQ(fsetown(&owner, c.command, &c.wanted), c.error);
            KCHECK_EQ(owner, c.owner);
        }
        fgetown(-7, TIOCGPGRP, &got);
        KCHECK_EQ(got, 7);
        fgetown(-7, 0, &got);
        KCHECK_EQ(got, -7);
    });
}
