#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/sync.h"
#include "vfs/vnode/syncer.h"
#include <utility>

static constinit mount *visited = nullptr;
static constinit int visits = 0;

static int count_visit(mount *mp, int waitfor, kauth_cred *)
{
    visits += mp == visited && waitfor == MNT_LAZY;
    return 0;
}

/* Some do so several times a second: the syncer comes as often as ever, and once a second at most.
 */
KTEST(a_file_system_has_its_turns_whatever_others_ask_of_it)
{
    const auto usual = std::exchange(memfs_vfsops.vfs_sync, count_visit);
    mount *mp = visited = vfs_mountalloc(vfs_getopsbyname("memfs"), nullptr);
    VFS_MOUNT(mp, {}, nullptr, nullptr);
    KREQUIRE(vfs_syncer_start(mp) == 0);
    mountlist_append(mp);
    mutex_enter(mp->mnt_updating);
    vfs_syncer_add_to_worklist(mp);
    mutex_exit(mp->mnt_updating);
    vfs_ref(mp);
    vnode *root;
    KREQUIRE(VFS_ROOT(mp, LK_NONE, &root) == 0);

    static constexpr void (*requests[])(mount *) = {
        [](mount *) {},
        [](mount *) { do_sys_sync(curlwp); },
        [](mount *used) { KCHECK_EQ(dounmount(used, 0, curlwp), EBUSY); },
    };
    for (const auto request : requests) {
        visits = 0;
        for (int i = 0; i < 500; i++) {
            request(mp);
            kpause("test", false, hz / 5, nullptr);
        }
        KCHECK(visits >= 3 && visits <= 101);
    }

    vrele(root);
    KCHECK_EQ(dounmount(mp, 0, curlwp), 0);
    vfs_rele(mp);
    memfs_vfsops.vfs_sync = usual;
}
