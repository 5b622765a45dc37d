#include "vfs/vnode/syncer.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode_impl.h"

constinit std::int64_t syncdelay = 30;
constinit std::int64_t filedelay = 30;
constinit std::int64_t dirdelay = 15;
constinit std::int64_t metadelay = 10;
static constexpr int lockdelay = 1; /* until a vnode that somebody had locked is tried again */

static constexpr int syncer_maxdelay = 32;
static constexpr int syncer_last = syncer_maxdelay + 2;

using syncer_slot = tailq<vnode_impl, &vnode_impl::vi_synclist>;

/* Each has a wheel and a thread: whoever waits for a silent server keeps nothing from the disks. */
enum syncer_kind : int { ON_DISKS, ON_SERVERS, SYNCER_KINDS };

static constinit kmutex syncer_data_lock = {}; /* after a vnode's interlock */
static constinit syncer_slot syncer_workitem_pending[SYNCER_KINDS * syncer_last] = {};
static constinit int syncer_delayno[SYNCER_KINDS] = {}; /* the slot whose turn is next */

void vntblinit()
{
    static constinit sysctllog *log = nullptr;
    const sysctlnode *sync = nullptr;
    sysctl_createv({.log = &log,
                    .created = &sync,
                    .path = {CTL_VFS, CTL_CREATE},
                    .name = "sync",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    const struct {
        const char *name;
        std::int64_t *seconds;
    } settings[] = {{"delay", &syncdelay},
                    {"filedelay", &filedelay},
                    {"dirdelay", &dirdelay},
                    {"metadelay", &metadelay}};
    for (const auto &[name, seconds] : settings)
        sysctl_createv({.log = &log,
                        .parent = &sync,
                        .path = {CTL_CREATE},
                        .name = name,
                        .type = CTLTYPE_QUAD,
                        .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                        .data = seconds});
    mutex_init(&syncer_data_lock, MUTEX_DEFAULT, IPL_NONE);
    vfs_mount_sysinit();
    vfs_vnode_sysinit();
}

static syncer_kind kind_of(const mount *mp)
{
    return mp->mnt_flag & MNT_LOCAL ? ON_DISKS : ON_SERVERS;
}

/* The device of a disk may have its name on a server. */
static syncer_kind kind_of(const vnode *vp)
{
    return vp->v_type == VBLK || vp->v_type == VCHR ? ON_DISKS : kind_of(vp->v_mount);
}

static int slot_after(syncer_kind kind, std::int64_t delay)
{
    const auto wait = int(clamp<std::int64_t>(delay, 0, syncer_maxdelay - 2));
    return (syncer_delayno[kind] + wait) % syncer_last;
}

static void add(vnode_impl *vip, std::int64_t delay)
{
    KASSERT(mutex_owned(&syncer_data_lock));
    if (vip->v_iflag & VI_ONWORKLST) {
        syncer_workitem_pending[vip->vi_synclist_slot].remove(vip);
    } else {
        KASSERT(mutex_owned(vip->v_interlock));
        vip->v_iflag |= VI_ONWORKLST;
    }
    const syncer_kind kind = kind_of(vip);
    vip->vi_synclist_slot = kind * syncer_last + slot_after(kind, delay);
    syncer_workitem_pending[vip->vi_synclist_slot].push_back(vip);
}

void vn_syncer_add_to_worklist(vnode *vp, int delay)
{
    KASSERT(mutex_owned(vp->v_interlock));
    mutex_guard guard(syncer_data_lock);
    add(VNODE_TO_VIMPL(vp), delay);
}

void vn_syncer_remove_from_worklist(vnode *vp)
{
    KASSERT(mutex_owned(vp->v_interlock));
    if (!(vp->v_iflag & VI_ONWORKLST))
        return;
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    mutex_guard guard(syncer_data_lock);
    vp->v_iflag &= ~VI_ONWORKLST;
    syncer_workitem_pending[vip->vi_synclist_slot].remove(vip);
}

static std::int64_t mount_delay(const mount *mp)
{
    return mp->mnt_wapbl ? metadelay : syncdelay;
}

void vfs_syncer_add_to_worklist(mount *mp)
{
    /* Halves, quarters, ... of the wheel: mounts take their turns far from each other. */
    static constinit int start = 0, increment = 0, next = 0;
    KASSERT(mutex_owned(mp->mnt_updating));
    KASSERT((mp->mnt_iflag & IMNT_ONWORKLIST) == 0);

    next += increment;
    if (next == 0 || next > syncer_maxdelay) {
        start /= 2;
        increment /= 2;
        if (start == 0) {
            start = syncer_maxdelay / 2;
            increment = syncer_maxdelay;
        }
        next = start;
    }
    mp->mnt_iflag |= IMNT_ONWORKLIST;
    const std::int64_t delay = mount_delay(mp);
    mp->mnt_synclist_slot = delay > 0 ? int(next % delay) : 0;
}

void vfs_syncer_remove_from_worklist(mount *mp)
{
    KASSERT(mutex_owned(mp->mnt_updating));
    KASSERT((mp->mnt_iflag & IMNT_ONWORKLIST) != 0);
    mp->mnt_iflag &= ~IMNT_ONWORKLIST;
}

static void sync_mounts(syncer_kind kind)
{
    mount_walk walk;
    while (mount *mp = walk.trynext()) {
        if (!(mp->mnt_iflag & IMNT_ONWORKLIST) || kind_of(mp) != kind ||
            mp->mnt_synclist_slot != syncer_delayno[kind])
            continue;
        mp->mnt_synclist_slot = slot_after(kind, mount_delay(mp));
        VFS_SYNC(mp, MNT_LAZY, curlwp->l_cred);
    }
}

/* False: somebody has the vnode locked, or it is dying. With a lock that is given up meanwhile. */
static bool sync_vnode(vnode *vp) REQUIRES(syncer_data_lock)
{
    if (vcache_tryvget(vp) != 0)
        return false;
    mutex_exit(&syncer_data_lock);
    const bool locked = vn_lock(vp, LK_EXCLUSIVE | LK_NOWAIT) == 0;
    if (locked) {
        VOP_FSYNC(vp, curlwp->l_cred, FSYNC_LAZY, 0, 0);
        vput(vp);
    } else {
        vrele(vp);
    }
    mutex_enter(&syncer_data_lock);
    return locked;
}

[[noreturn]] static void turn_wheel(syncer_kind kind)
{
    for (;;) {
        const time_t began = time_second;
        sync_mounts(kind);

        mutex_guard guard(syncer_data_lock);
        syncer_slot &slot = syncer_workitem_pending[kind * syncer_last + syncer_delayno[kind]];
        syncer_delayno[kind] = (syncer_delayno[kind] + 1) % syncer_last;
        while (vnode_impl *vip = slot.first()) {
            const bool synced = sync_vnode(vip);
            if (slot.first() == vip)
                add(vip, synced ? syncdelay : lockdelay);
        }
        if (time_second == began)
            kpause("syncer", false, hz, &syncer_data_lock);
    }
}

void sched_sync(void *)
{
    turn_wheel(ON_DISKS);
}

void sched_sync_served(void *)
{
    turn_wheel(ON_SERVERS);
}
