/*
 * Checks what becomes of vnodes at the end of their lives, and who gets their locks. The tests
 * work on vnodes of the running kernel: one of a device, a file in memory and the root. Uses and
 * holds are counted apart: a vnode without users is cleared, but its memory stays while it is
 * held, which lets a test look at it afterwards. Short pauses give other threads their turn.
 */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "dev/switch/number.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/threads.h"
#include "vfs/file/advlock.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/vnode_call.h"
#include "vfs/vnode/vnode_impl.h"

/* There is always a device with this number. */
static constexpr dev_t null_device = makedev(2, 2);

KTEST(a_vnode_that_is_gone_stays_while_it_is_held)
{
    vnode *vp;
    KREQUIRE(cdevvp(null_device, &vp) == 0);
    const unsigned count = numvnodes;
    vhold(vp);
    // Uses up the reference of cdevvp(). The vnode is cleared, but drop_reference() frees it only
    // if v_holdcnt is 0 too, so that the count falls with holdrele().
    vgone(vp);
    KCHECK_EQ(numvnodes, count);
    holdrele(vp);
    KCHECK_EQ(numvnodes, count - 1);
}

/* Nobody else may wake the drain thread for long, and a removed file would keep its space. */
KTEST(a_release_that_a_suspension_has_put_off_follows)
{
    static constexpr char contents[] = "x";
    vnode *vp = memfs_file(contents, sizeof(contents));
    mount *mp = vp->v_mount;
    vhold(vp);
    KREQUIRE(vfs_suspend(mp, 0) == 0);
    vrele_async(vp);
    // Time for the drain thread to try: fstrans_start_nowait() fails, and drain_release() leaves
    // the vnode on its list.
    kpause("test", false, 2, nullptr);
    KCHECK_EQ(vrefcnt(vp), 1);
    vfs_resume(mp);
    KCHECK(wait_until([vp] { return vrefcnt(vp) == 0; }));
    holdrele(vp);
}

static int lock_whole(vnode *vp, void *owner, int operation)
{
    flock whole = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    vop_advlock_args args = {&vop_advlock_args::desc, vp, owner, operation, &whole,
                             F_FLOCK | F_WAIT};
    return vn_advlock(&args);
}

/* It was somebody's turn to lock the file, and then he did not run before it was gone. */
KTEST(a_vnode_that_is_gone_is_locked_by_nobody)
{
    vnode *vp;
    int owner;
    KREQUIRE(cdevvp(null_device, &vp) == 0);
    // vgone() takes one reference with it; this one keeps the vnode for the thread and the check
    // of vi_locks.
    vref(vp);
    KCHECK_EQ(lock_whole(vp, &owner, F_SETLK), 0);
    test_threads threads;
    threads.start(
        [](void *file) {
            KCHECK_EQ(lock_whole(static_cast<vnode *>(file), file, F_SETLK), EBADF);
            kthread_exit(0);
        },
        vp);
    kpause("test", false, 1, nullptr);
    KCHECK_EQ(lock_whole(vp, &owner, F_UNLCK), 0);
    vgone(vp);
    threads.join();
    KCHECK(!VNODE_TO_VIMPL(vp)->vi_locks);
    vrele(vp);
}

KTEST(whoever_may_not_wait_for_a_vnode_shares_its_lock_or_goes_without)
{
    vnode *vp = rootvnode;
    vn_lock(vp, LK_SHARED | LK_RETRY);
    KCHECK_EQ(vn_lock(vp, LK_EXCLUSIVE | LK_NOWAIT), EBUSY);
    KREQUIRE(vn_lock(vp, LK_SHARED | LK_NOWAIT) == 0);
    VOP_UNLOCK(vp);
    VOP_UNLOCK(vp);
    KREQUIRE(vn_lock(vp, LK_EXCLUSIVE | LK_NOWAIT) == 0);
    VOP_UNLOCK(vp);
}

KTEST_PANICS(a_vnode_that_is_used_wrongly_is_described,
             "vrelel: missing VOP_CLOSE.*vnode 0x.*type VCHR.*vnode 0x.*type VCHR.*"
             "panic: state is LOADED, usecount 1, expected BLOCKED")
{
    vnode *vp;
    KREQUIRE(cdevvp(null_device, &vp) == 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD, NOCRED), 0);
    // The last reference goes with the device still open: check_unused() prints that, and does not
    // panic.
    vput(vp);

    KREQUIRE(cdevvp(null_device, &vp) == 0);
    VSTATE_ASSERT_UNLOCKED(vp, VS_BLOCKED);
}
