/* Mounts that are layered on others: they share the transactions of the one at the bottom. */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/threads.h"
#include "vfs/mount/fstrans_record.h"
#include "vfs/mount/mount.h"

namespace
{
// Members are initialised in the order of their declaration, and each mount needs the one before
// it as its lower mount, so the three must not be reordered.
struct stack_of_mounts {
    mount *bottom = on_top_of(nullptr);
    mount *middle = on_top_of(bottom);
    mount *top = on_top_of(middle);

    static mount *on_top_of(mount *lower)
    {
        mount *mp = vfs_mountalloc(vfs_getopsbyname("memfs"), nullptr);
        KCHECK_EQ(vfs_set_lowermount(mp, lower), 0);
        return mp;
    }

    ~stack_of_mounts()
    {
        // From the top down, so that a mount has let go of its lower one before that one is
        // released.
        for (mount *mp : {top, middle, bottom}) {
            vfs_set_lowermount(mp, nullptr);
            vfs_rele(mp);
        }
    }
};
} // namespace

/* In any order, by a thread that has been in none of them. */
static void enter_and_leave(void *argument)
{
    const auto &stack = *static_cast<stack_of_mounts *>(argument);
    mount *const orders[][3] = {{stack.bottom, stack.top, stack.middle},
                                {stack.top, stack.bottom, stack.middle},
                                {stack.middle, stack.top, stack.bottom}};
    for (const auto &[first, second, third] : orders) {
        fstrans_start(first);
        fstrans_start(second);
        fstrans_start(third);
        fstrans_done(first);
        fstrans_done(third);
        // One transaction of three is still open, and it keeps all three mounts held, whichever it
        // was started on. In the first round the bottom and the middle have been left, and the one
        // on the top counts for them as well.
        KCHECK(fstrans_held(first) && fstrans_held(second) && fstrans_held(third));
        fstrans_done(second);
        KCHECK(!fstrans_held(first) && !fstrans_held(second) && !fstrans_held(third));
    }
    kthread_exit(0);
}

// Runs while the test waits in join(), and the file system resumes only after that. A start that
// waits would never return here, so the one that gives EBUSY is used.
static void find_suspended(void *argument)
{
    const auto &stack = *static_cast<stack_of_mounts *>(argument);
    for (mount *mp : {stack.middle, stack.bottom, stack.top})
        KCHECK_EQ(fstrans_start_nowait(mp), EBUSY);
    kthread_exit(0);
}

KTEST(layered_mounts_are_entered_and_suspended_together)
{
    // Taken before the stack exists, and compared once its destructor has run at the end of the
    // inner block.
    const unsigned gone = fstrans_gone_count;
    {
        stack_of_mounts stack;
        test_threads threads;
        threads.start(enter_and_leave, &stack);
        threads.join();
        // The test's own thread gets records of these mounts as well, which outlast the stack and
        // are what the loop at the end is for.
        fstrans_start(stack.bottom);
        fstrans_start(stack.top);
        fstrans_done(stack.bottom);
        fstrans_done(stack.top);

        KREQUIRE(vfs_suspend(stack.top, 0) == 0);
        KCHECK(fstrans_is_owner(stack.bottom) && fstrans_is_owner(stack.middle));
        threads.start(find_suspended, &stack);
        threads.join();
        vfs_resume(stack.top);
        KCHECK_EQ(fstrans_getstate(stack.bottom), FSTRANS_NORMAL);
    }
    /* The thread gives up its records when it leaves another mount, the lower ones last. */
    for (int i = 0; i < 2; i++) {
        // The root's mount does not belong to the stack. Its record lags behind fstrans_unmounts
        // after the unmounts, so fstrans_try_leave() returns false, which calls for
        // fstrans_finish().
        fstrans_start(rootvnode->v_mount);
        fstrans_done(rootvnode->v_mount);
    }
    KCHECK_EQ(fstrans_gone_count, gone);
}
