#include "abi/errno.h"
#include "abi/fcntl.h"
#include "dev/switch/number.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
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
    vgone(vp);
    KCHECK_EQ(numvnodes, count);
    holdrele(vp);
    KCHECK_EQ(numvnodes, count - 1);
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

namespace
{

/* Somebody who wants a whole file for himself, and waits for it. */
struct lock_request {
    vnode *vp;
    int error;
};

} // namespace

static int change_lock(vnode *vp, void *owner, int operation)
{
    flock range = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    return VOP_ADVLOCK(vp, owner, operation, &range, F_FLOCK | F_WAIT);
}

static void wait_for_lock(void *argument)
{
    auto *request = static_cast<lock_request *>(argument);
    request->error = change_lock(request->vp, request, F_SETLK);
    vrele(request->vp);
    kthread_exit(0);
}

/* Whoever waited is woken twice before he runs. */
KTEST(a_lock_becomes_free_just_before_its_file_is_revoked)
{
    lock_request request = {.error = -1};
    KREQUIRE(cdevvp(null_device, &request.vp) == 0);
    vref(request.vp);
    KREQUIRE(change_lock(request.vp, request.vp, F_SETLK) == 0);
    {
        test_threads threads;
        lwp *waiter = threads.start(wait_for_lock, &request, PRI_USER);
        KREQUIRE(wait_until([waiter] { return waiter->l_wchan != nullptr; }));
        KCHECK_EQ(change_lock(request.vp, request.vp, F_UNLCK), 0);
        vgone(request.vp);
    }
    KCHECK_EQ(request.error, EBADF);
}

KTEST_PANICS(a_vnode_that_is_used_wrongly_is_described,
             "vrelel: missing VOP_CLOSE.*vnode 0x.*type VCHR.*vnode 0x.*type VCHR.*"
             "panic: state is LOADED, usecount 1, expected BLOCKED")
{
    vnode *vp;
    KREQUIRE(cdevvp(null_device, &vp) == 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD, NOCRED), 0);
    vput(vp);

    KREQUIRE(cdevvp(null_device, &vp) == 0);
    VSTATE_ASSERT_UNLOCKED(vp, VS_BLOCKED);
}
