#include "abi/errno.h"
#include "abi/fcntl.h"
#include "dev/switch/number.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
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
