/* The process that has the image serves all others. */
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "ufs/mfs/mfs.h"
#include "ufs/ufs/inode.h"
#include "vfs/mount/mounting.h"

namespace
{
struct unmount_order {
    mfs_node *node;
    mount *mp;
    int flags;
};
} // namespace

static void end_attempt(unmount_order *order, mfs_attempt result)
{
    {
        mutex_guard guard(mfs_lock);
        order->node->mfs_unmounting = result;
        cv_broadcast(&order->node->mfs_wakeup);
    }
    mfs_release(order->node);
    vfs_rele(order->mp);
    kmem_delete(order);
}

static void carry_out_mfs_request(void *argument)
{
    auto *order = static_cast<unmount_order *>(argument);
    const int error = dounmount(order->mp, order->flags, curlwp);
    end_attempt(order, error ? mfs_attempt::failed : mfs_attempt::none);
    kthread_exit(0);
}

/*
 * Unmounting takes waiting for those who use the volume, and they wait for the server: so another
 * thread does it. When the process is going, the volume has to go too.
 */
static void begin_unmount(mfs_node *node, mount *mp)
{
    const bool exits = curlwp->l_flag & (LW_WEXIT | LW_WCORE);
    vfs_ref(mp);
    auto *order = kmem_new<unmount_order>();
    *order = {node, mp, exits ? int{MNT_FORCE} : 0};
    if (kthread_create(
            {.function = carry_out_mfs_request, .argument = order, .flags = KTHREAD_MPSAFE},
            nullptr, "mfsunmount"))
        end_attempt(order, mfs_attempt::failed);
}

static void discard_signals(proc *p)
{
    ksiginfo_queue dead;
    {
        mutex_guard guard(*p->p_lock);
        sigclearall(p, nullptr, &dead);
    }
    ksiginfo_queue_drain(&dead);
}

static void serve_mfs(mfs_node *node, mount *mp) LETS_GO(mfs_lock)
{
    for (;;) {
        mfs_serve_queue(node);
        if (node->mfs_unmounting == mfs_attempt::running) {
            cv_wait(&node->mfs_wakeup, &mfs_lock);
        } else if (node->mfs_stop) {
            return;
        } else if (node->mfs_unmounting == mfs_attempt::failed) {
            /* Where the process is stopped or exits, the next sleep would end at once, too. */
            node->mfs_unmounting = mfs_attempt::none;
            discard_signals(curproc());
            cv_timedwait(&node->mfs_wakeup, &mfs_lock, hz);
        } else if (cv_wait_sig(&node->mfs_wakeup, &mfs_lock) == 0) {
            continue;
        } else if (only_has_to_stop()) {
            /* Not while there is a volume, whose users wait for this thread. */
            cv_timedwait(&node->mfs_wakeup, &mfs_lock, hz);
        } else {
            node->mfs_unmounting = mfs_attempt::running;
            node->mfs_refs++;
            mutex_exit(&mfs_lock);
            begin_unmount(node, mp);
            mutex_enter(&mfs_lock);
        }
    }
}

static void mark_server(proc *p, bool serves)
{
    mutex_guard guard(*p->p_lock);
    p->p_flag = serves ? p->p_flag | PK_SERVES : p->p_flag & ~PK_SERVES;
}

int mfs_start(mount *mp, int)
{
    auto *node = static_cast<mfs_node *>(VFSTOUFS(mp)->um_devvp->v_data);
    mark_server(curproc(), true);
    {
        mutex_guard guard(mfs_lock);
        node->mfs_refs++;
        node->mfs_served = true;
        cv_broadcast(&node->mfs_wakeup);
        serve_mfs(node, mp);
    }
    mark_server(curproc(), false);
    mfs_release(node);
    return 0;
}
