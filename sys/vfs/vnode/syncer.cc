#include "vfs/vnode/syncer.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/condvar.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode_impl.h"
#include <utility>

constinit std::int64_t syncdelay = 30;
constinit std::int64_t filedelay = 30;
constinit std::int64_t dirdelay = 15;
constinit std::int64_t metadelay = 10;
static constexpr int lockdelay = 1; /* until a vnode that could not be had is tried again */

static constexpr int syncer_maxdelay = 32;
static constexpr int syncer_last = syncer_maxdelay + 2;

struct syncer_slot {
    tailq<vnode_impl, &vnode_impl::vi_synclist> vnodes;
};

/*
 * A wheel, and the thread that turns it. The root has one, and each other mount its own, so that a
 * silent disk or server keeps nothing from others.
 */
struct syncer {
    syncer_slot slots[syncer_last];
    time_t turn; /* the next one, in seconds of the uptime: a long turn delays those after it */
    kcondvar turn_cv;
    bool has_to_drain; /* see vdrain_volume() */
    bool is_ending;
};

static constinit kmutex syncer_data_lock = {}; /* after a vnode's interlock */
static constinit syncer common = {};

void syncer_init()
{
    static constinit sysctllog *log = nullptr;
    static constexpr auto setting = [](const char *name, std::int64_t *seconds) -> sysctl_item {
        return {.number = CTL_CREATE,
                .name = name,
                .type = CTLTYPE_QUAD,
                .flags = CTLFLAG_READWRITE,
                .data = seconds};
    };
    static constexpr sysctl_item settings[] = {
        setting("delay", &syncdelay),
        setting("filedelay", &filedelay),
        setting("dirdelay", &dirdelay),
        setting("metadelay", &metadelay),
    };
    sysctl_create_group({.log = &log, .path = {CTL_VFS, CTL_CREATE}, .name = "sync"}, settings);
    mutex_init(&syncer_data_lock, MUTEX_DEFAULT, IPL_NONE);
}

static syncer *syncer_of(const mount *mp)
{
    return mp && mp->mnt_syncer ? mp->mnt_syncer : &common;
}

static time_t turn_after(std::int64_t delay)
{
    return time_uptime + 1 + clamp<std::int64_t>(delay, 0, syncer_maxdelay - 2);
}

static syncer_slot *slot_at(syncer *s, time_t turn)
{
    return &s->slots[turn % syncer_last];
}

static void add_to_worklist(vnode_impl *vip, std::int64_t delay) REQUIRES(syncer_data_lock)
{
    KASSERT(mutex_owned(&syncer_data_lock));
    if (vip->v_iflag & VI_ONWORKLST) {
        vip->vi_synclist_slot->vnodes.remove(vip);
    } else {
        KASSERT(mutex_owned(vip->v_interlock));
        mutex_is_held(*vip->v_interlock); /* without it comes only who finds it listed */
        vip->v_iflag |= VI_ONWORKLST;
        vip->vi_synced = 0;
    }
    syncer *s = syncer_of(mount_of_blocks(vip));
    vip->vi_synclist_slot = slot_at(s, min(turn_after(delay), s->turn + syncer_maxdelay));
    vip->vi_synclist_slot->vnodes.push_back(vip);
}

void vn_syncer_add_to_worklist(vnode *vp, std::int64_t delay)
{
    KASSERT(mutex_owned(vp->v_interlock));
    mutex_guard guard(syncer_data_lock);
    add_to_worklist(VNODE_TO_VIMPL(vp), delay);
}

void vn_syncer_remove_from_worklist(vnode *vp)
{
    KASSERT(mutex_owned(vp->v_interlock));
    if (!(vp->v_iflag & VI_ONWORKLST))
        return;
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    mutex_guard guard(syncer_data_lock);
    vp->v_iflag &= ~VI_ONWORKLST;
    vip->vi_synclist_slot->vnodes.remove(vip);
}

void vn_syncer_postpone(vnode *vp)
{
    mutex_guard guard(syncer_data_lock);
    if (!(vp->v_iflag & VI_ONWORKLST))
        return;
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    vip->vi_synced = 0;
    add_to_worklist(vip, syncdelay);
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
    mp->mnt_synclist_slot = turn_after(delay > 0 ? next % delay : 0);
}

void vfs_syncer_remove_from_worklist(mount *mp)
{
    KASSERT(mutex_owned(mp->mnt_updating));
    KASSERT((mp->mnt_iflag & IMNT_ONWORKLIST) != 0);
    mp->mnt_iflag &= ~IMNT_ONWORKLIST;
}

static void sync_mounts(const syncer *s)
{
    mount_walk walk;
    while (mount *mp = walk.trynext()) {
        if (!(mp->mnt_iflag & IMNT_ONWORKLIST) || syncer_of(mp) != s ||
            mp->mnt_synclist_slot > s->turn)
            continue;
        mp->mnt_synclist_slot = turn_after(mount_delay(mp));
        VFS_SYNC(mp, MNT_LAZY, curlwp->l_cred);
    }
}

/*
 * Takes the reference, and holds the vnode instead: while this waits for the disk or for the end of
 * a suspension, an unmount must not take the file for one in use.
 */
static void write_held(vnode *vp, off_t from = 0, off_t to = 0)
{
    vhold(vp);
    vrele(vp);
    vn_write_pages(vp, 0, from, to);
}

void vfs_write_files(mount *mp)
{
    int left = 0; /* what others add meanwhile comes last */
    {
        mutex_guard guard(*mp->mnt_vnodelock);
        for ([[maybe_unused]] const vnode &vp : mp->mnt_vnodelist)
            left++;
    }
    const auto is_listed = [](void *left, vnode *vp) -> bool {
        return (*static_cast<int *>(left))-- > 0 && vp->v_iflag & VI_ONWORKLST;
    };
    vnode_walk walk(mp);
    while (vnode *vp = walk.next(is_listed, &left)) {
        write_held(vp);
        holdrele(vp);
    }
}

/* Who uses the file may do so for ever: this waits until nobody has it locked. */
static bool write_description(vnode *vp)
{
    fstrans_guard in_mount;
    if (in_mount.start_nowait(vp->v_mount) != 0 || vn_lock(vp, LK_EXCLUSIVE) != 0)
        return false;
    VOP_FSYNC(vp, curlwp->l_cred, FSYNC_LAZY | FSYNC_NOPAGES, 0, 0);
    VOP_UNLOCK(vp);
    return true;
}

/*
 * What describes a file comes after its pages. A long file takes four visits, since others wait.
 * In how many seconds the next one is due.
 */
static std::int64_t sync_vnode(vnode_impl *vp) LETS_GO(syncer_data_lock)
{
    if (vcache_tryvget(vp) != 0)
        return lockdelay;
    mutex_exit(&syncer_data_lock);
    const off_t from = vp->vi_synced, to = from + max(off_t{1 << 20}, vp->v_size / 4 + 1);
    vp->vi_synced = to < vp->v_size ? to : 0;
    write_held(vp, from, to);
    std::int64_t delay = vp->vi_synced ? 0 : lockdelay;
    if (vp->vi_synced == 0 && vcache_tryvget(vp) == 0) {
        if (write_description(vp))
            delay = syncdelay;
        vrele(vp);
    }
    holdrele(vp);
    mutex_enter(&syncer_data_lock);
    return delay;
}

/* What is due then, which may take longer than the second until the next turn. */
static void turn_wheel(syncer *s)
{
    sync_mounts(s);

    mutex_guard guard(syncer_data_lock);
    syncer_slot &slot = *slot_at(s, s->turn++);
    while (vnode_impl *vip = slot.vnodes.first()) {
        const std::int64_t delay = sync_vnode(vip);
        if (slot.vnodes.first() == vip)
            add_to_worklist(vip, delay);
    }
}

static void work(syncer *s)
{
    if (s->has_to_drain) {
        s->has_to_drain = false;
        vdrain_volume(s);
    }
    if (s->turn <= time_uptime)
        turn_wheel(s);

    mutex_guard guard(syncer_data_lock);
    if (s->turn > time_uptime && !s->is_ending && !s->has_to_drain)
        cv_timedwait(&s->turn_cv, &syncer_data_lock, hz);
}

void sched_sync(void *)
{
    cv_init(&common.turn_cv, "syncer");
    for (;;)
        work(&common);
}

static void sync_volume(void *argument)
{
    auto *s = static_cast<syncer *>(argument);

    while (!s->is_ending)
        work(s);
    {
        mutex_guard guard(syncer_data_lock); /* who ended it may still be about to say so */
        /* Somebody has written to the device after the volume had gone. */
        for (syncer_slot &slot : s->slots)
            while (vnode_impl *device = slot.vnodes.first())
                add_to_worklist(device, metadelay);
    }
    cv_destroy(&s->turn_cv);
    kmem_delete(s);
    kthread_exit(0);
}

int vfs_syncer_start(mount *mp)
{
    auto *s = kmem_new<syncer>();

    s->turn = time_uptime;
    cv_init(&s->turn_cv, "syncer");
    const int error = kthread_create({.function = sync_volume,
                                      .argument = s,
                                      .priority = SYNCER_PRIORITY,
                                      .flags = KTHREAD_MPSAFE},
                                     nullptr, "volflush");
    if (error) {
        cv_destroy(&s->turn_cv);
        kmem_delete(s);
        return error;
    }
    mp->mnt_syncer = s;
    return 0;
}

void vfs_syncer_wake(const mount *mp)
{
    mutex_guard guard(syncer_data_lock);

    if (syncer *s = mp->mnt_syncer) {
        s->has_to_drain = true;
        cv_signal(&s->turn_cv);
    }
}

void vfs_syncer_hurry()
{
    mount_walk walk;
    while (mount *mp = walk.trynext())
        if (mp->mnt_syncer)
            mp->mnt_synclist_slot = 0;
}

void vfs_syncer_end(mount *mp)
{
    mutex_guard guard(syncer_data_lock);

    if (syncer *s = std::exchange(mp->mnt_syncer, nullptr)) {
        s->is_ending = true;
        cv_signal(&s->turn_cv);
    }
}
