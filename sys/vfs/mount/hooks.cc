/*
 * Keeps a list of hooks and calls them on unmounts and on requests to export a mount.
 * vfs_hooks_init() has to come before all else, as the other functions take its mutex. The list is
 * linked through the caller's own structure, which therefore has to stay in place until it is
 * detached.
 */
#include "vfs/mount/hooks.h"

#include "abi/errno.h"
#include "kern/sync/mutex.h"

/* Held while hooks run, so they must not come and go by themselves. */
static constinit kmutex vfs_hooks_lock = {};
static constinit list<vfs_hooks, &vfs_hooks::vfs_hooks_list> vfs_hooks_head;

void vfs_hooks_init()
{
    mutex_init(&vfs_hooks_lock, MUTEX_DEFAULT, IPL_NONE);
}

int vfs_hooks_attach(vfs_hooks *hooks)
{
    mutex_guard guard(vfs_hooks_lock);
    // At the front, so the hooks attached last are called first.
    vfs_hooks_head.push_front(hooks);
    return 0;
}

int vfs_hooks_detach(vfs_hooks *hooks)
{
    mutex_guard guard(vfs_hooks_lock);
    // Looked for first, because only an entry that is in the list can be unlinked from it.
    for (vfs_hooks &other : vfs_hooks_head)
        if (&other == hooks) {
            vfs_hooks_head.remove(hooks);
            return 0;
        }
    return ESRCH;
}

void vfs_hooks_unmount(mount *mp)
{
    mutex_guard guard(vfs_hooks_lock);
    for (vfs_hooks &hooks : vfs_hooks_head)
        if (hooks.vh_unmount)
            hooks.vh_unmount(mp);
}

int vfs_hooks_reexport(mount *mp, user_ptr<const char> path, void *exports)
{
    int error = EJUSTRETURN;
    mutex_guard guard(vfs_hooks_lock);
    for (vfs_hooks &hooks : vfs_hooks_head)
        if (hooks.vh_reexport && (error = hooks.vh_reexport(mp, path, exports)))
            break;
    return error;
}
