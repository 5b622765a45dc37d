/*
 * Tests when the thread that writes back changes comes round. The first two tests mount a memfs
 * volume whose sync operation and whose root directory's fsync are replaced by counters, let real
 * time pass in kpause, and check that the counts lie within a range. The last one calls
 * vfs_write_files itself, and its replaced putpages adds a second file while the first is being
 * written. Counters and operation tables are static and shared with the replaced functions, so a
 * second volume of this kind must not exist at the same time.
 */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/wait_watch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/sync.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vnode_ops.h"
#include <utility>

/* A volume whose root directory always has something to write. */
namespace
{

struct visited_volume {
    static constinit inline mount *mp = nullptr;
    static constinit inline int visits = 0, directory_visits = 0;
    static constinit inline int seconds = 0; /* that each visit to the volume takes */
    static constinit inline vnodeop_t operations[VNODE_OPS_COUNT] = {};

    // Runs before the constructor's body, so the mount below already finds visit. The table
    // belongs to all of memfs: other memfs mounts come to visit, too, until the destructor puts
    // the usual function back.
    decltype(vfsops::vfs_sync) usual_sync = std::exchange(memfs_vfsops.vfs_sync, visit);
    vnodeop_t *usual_operations;
    vnode *root;

    visited_volume()
    {
        set_longest_wait(0); /* the disk may be slow */
        mp = vfs_mountalloc(vfs_getopsbyname("memfs"), nullptr);
        VFS_MOUNT(mp, {}, nullptr, nullptr);
        KASSERT(vfs_syncer_start(mp) == 0);
        mountlist_append(mp);
        // Keeps the mount record beyond dounmount, until vfs_rele in the destructor.
        vfs_ref(mp);
        {
            const mutex_guard guard(*mp->mnt_updating);
            vfs_syncer_add_to_worklist(mp);
        }
        KASSERT(VFS_ROOT(mp, LK_NONE, &root) == 0);
        // A copy of the table, so that only this one vnode gets the counting fsync.
        memcpy(operations, root->v_op, sizeof(operations));
        operations[vop_fsync_args::desc.vdesc_offset] = [](void *) {
            directory_visits++;
            return 0;
        };
        usual_operations = std::exchange(root->v_op, operations);
        const mutex_guard guard(*root->v_interlock);
        vn_syncer_add_to_worklist(root, 0);
    }
    // The root leaves the worklist before it gets its operations back, and its reference goes
    // before the unmount, which is to succeed here.
    ~visited_volume()
    {
        seconds = 0;
        {
            const mutex_guard guard(*root->v_interlock);
            vn_syncer_remove_from_worklist(root);
        }
        root->v_op = usual_operations;
        vrele(root);
        KCHECK_EQ(dounmount(mp, 0, curlwp), 0);
        vfs_rele(mp);
        memfs_vfsops.vfs_sync = usual_sync;
    }
    static int visit(mount *which, int waitfor, kauth_cred *)
    {
        if (which == mp && waitfor == MNT_LAZY) {
            visits++;
            // Sleeps second by second and reads the count anew each time, so that the destructor
            // cuts a long visit short by setting it to 0.
            for (int i = 0; i < seconds; i++)
                kpause("disk", false, hz, nullptr);
        }
        return 0;
    }
};

} // namespace

/* Some do so several times a second: the syncer comes as often as ever, or once a second. */
KTEST(a_volume_has_its_turns_whatever_others_ask_of_it)
{
    const visited_volume volume;
    static constexpr void (*requests[])(mount *) = {
        [](mount *) {},
        [](mount *) { do_sys_sync(curlwp); },
        [](mount *used) { KCHECK_EQ(dounmount(used, 0, curlwp), EBUSY); },
    };
    for (const auto request : requests) {
        volume.visits = 0;
        // 320 pauses of a fifth of a second make 64 seconds: at one visit a second that is 64, and
        // one more for the edges.
        for (int i = 0; i < 320; i++) {
            request(volume.mp);
            kpause("test", false, hz / 5, nullptr);
        }
        KCHECK(volume.visits >= 1 && volume.visits <= 65);
    }
}

/* What always changes is written once in its time, also where late turns follow each other. */
KTEST(a_slow_disk_gets_a_file_no_more_often)
{
    static constexpr struct {
        // With a delay of 30, 120 seconds hold 4 turns, or 3 if the first comes late. With a delay
        // of 0 there is about one a second.
        int delay, seconds, least, most; /* visits in two minutes */
    } cases[] = {{30, 0, 3, 4}, {30, 40, 2, 4}, {0, 0, 115, 121}};
    const std::int64_t usual = syncdelay;
    for (const auto &[delay, seconds, least, most] : cases) {
        syncdelay = delay;
        const visited_volume volume;
        volume.seconds = seconds;
        volume.directory_visits = 0;
        kpause("test", false, 120 * hz, nullptr);
        KCHECK(volume.directory_visits >= least && volume.directory_visits <= most);
    }
    syncdelay = usual;
}

/* While the first one is written, somebody adds the second. */
static constinit vnode *changed_files[2] = {};
// Also the index for add_changed_file: 0 before anything is written, 1 during the first write.
static constinit unsigned written_files = 0;
static constinit vnodeop_t file_operations[VNODE_OPS_COUNT] = {};

static void add_changed_file()
{
    vnode *vp = changed_files[written_files] = memfs_file("x", 1);
    vp->v_op = file_operations;
    const mutex_guard guard(*vp->v_interlock);
    vn_syncer_add_to_worklist(vp, filedelay);
}

KTEST(sync_does_not_wait_for_what_others_add_meanwhile)
{
    vnodeop_t *const usual = rootvnode->v_op;
    memcpy(file_operations, usual, sizeof(file_operations));
    file_operations[vop_putpages_args::desc.vdesc_offset] = [](void *arguments) {
        // The operation is called with the object's lock held and has to release it.
        rw_exit(static_cast<vop_putpages_args *>(arguments)->a_vp->v_uobj.vmobjlock);
        if (++written_files == 1)
            add_changed_file();
        return 0;
    };
    add_changed_file();
    vfs_write_files(rootvnode->v_mount);
    KCHECK_EQ(written_files, 1u);
    for (vnode *vp : changed_files) {
        vp->v_op = usual;
        {
            const mutex_guard guard(*vp->v_interlock);
            vn_syncer_remove_from_worklist(vp);
        }
        vrele(vp);
    }
}
