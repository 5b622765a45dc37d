/*
 * Calls the system call's handler directly and checks its errors, the lookups and what a child
 * inherits. The steps build on one another: the ranges left by the table are still there for the
 * later checks.
 */
#include "kern/test/processes.h"
#include "kern/thread/head.h"
#include "kern/thread/ras.h"
#include "kern/thread/syscalls.h"

static int rasctl(vaddr_t address, vsize_t length, int operation)
{
    const sys_rasctl_args arguments = {user_ptr<void>(address), length, operation};
    return sys_rasctl(curlwp, &arguments, nullptr);
}

static vaddr_t restart(vaddr_t address)
{
    return ras_lookup(curproc(), address);
}

static void look_up_and_purge(void *)
{
    KCHECK_EQ(restart(0x1004), 0x1000u);
    KCHECK_EQ(ras_purgeall(), 0);
    KCHECK_EQ(restart(0x1004), RAS_NOWHERE);
    end_process(0);
}

static void install_and_purge()
{
    // The order matters. 0x0ffc and 0x1007 overlap the range at 0x1000, whereas 0x1008 only
    // touches it. A length of 0x10 at 0x7ffffff0 ends exactly at the limit; 0x11 is one too many.
    static constexpr struct {
        vaddr_t address;
        vsize_t length;
        int operation, error;
    } cases[] = {
        {0x1000, 8, RAS_INSTALL, 0},
        {0x1000, 0, RAS_INSTALL, EINVAL},
        {0x80000001, 1, RAS_INSTALL, EINVAL},
        {0x7ffffff0, 0x11, RAS_INSTALL, EINVAL},
        {0x7ffffff0, 0x10, RAS_INSTALL, 0},
        {0x0ffc, 8, RAS_INSTALL, EEXIST},
        {0x1007, 8, RAS_INSTALL, EEXIST},
        {0x1008, 8, RAS_INSTALL, 0},
        {0x1008, 4, RAS_PURGE, ESRCH},
        {0x1008, 8, RAS_PURGE, 0},
        {0x1000, 8, 3, EINVAL},
    };
    for (auto &c : cases)
        KCHECK_EQ(rasctl(c.address, c.length, c.operation), c.error);

    KCHECK_EQ(restart(0x1000), RAS_NOWHERE);
    KCHECK_EQ(restart(0x1007), 0x1000u);
    KCHECK_EQ(restart(0x1008), RAS_NOWHERE);

    // The child purges its own copy, so the parent's range must still be found afterwards.
    start_process(look_up_and_purge);
    KCHECK_EQ(wait_for(P_ALL, 0).status, 0);
    KCHECK_EQ(restart(0x1007), 0x1000u);

    // Two ranges are left from the table; these 14 make 16, and one more is refused.
    for (unsigned i = 2; i < 16; i++)
        KCHECK_EQ(rasctl(0x1000 * i, 8, RAS_INSTALL), 0);
    KCHECK_EQ(rasctl(0x100000, 8, RAS_INSTALL), EINVAL);
    KCHECK_EQ(rasctl(0, 0, RAS_PURGE_ALL), 0);
    KCHECK_EQ(restart(0x1007), RAS_NOWHERE);
}

KTEST(sequences_start_again_and_are_inherited)
{
    run_process(install_and_purge);
}
