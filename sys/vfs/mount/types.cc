/*
 * The types of file systems. Attaching one builds the vectors of its vnodes' operations from the
 * lists of those that it has.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vfs_impl.h"

constinit list<vfsops, &vfsops::vfs_list> vfs_list;
constinit kmutex vfs_list_lock = {}; /* and every `vfs_refcount` */

static void build_vector(const vnodeopv_desc &source, vnodeop_t *vector)
{
    for (const vnodeopv_entry_desc *entry = source.opv_desc_ops; entry->opve_op; entry++) {
        const vnodeop_desc *op = entry->opve_op;
        // Slot 0 is the default's own. Any other operation with offset 0 has no slot, and would
        // overwrite the default routine.
        if (op->vdesc_offset == 0 && op != &vop_default_desc) {
            printf("operation %s not listed in %s.\n", op->vdesc_name, "vfs_op_descs");
            panic("vfs_opv_init: bad operation");
        }
        vector[op->vdesc_offset] = entry->opve_impl;
    }
    if (!vector[0])
        panic("vfs_opv_init: operation vector without default routine.");
    // What the file system leaves out goes to its default routine, so no slot stays null. If a
    // list fills slots 0 and 3 only, then 1, 2 and all from 4 on get the routine of slot 0.
    for (int slot = 1; slot < VNODE_OPS_COUNT; slot++)
        if (!vector[slot])
            vector[slot] = vector[0];
}

void vfs_opv_init(const vnodeopv_desc *const *sources)
{
    for (; *sources; sources++) {
        // The memory has to be zeroed, since build_vector takes a null slot for one that no entry
        // has filled.
        auto *vector = kmem_zalloc_array<vnodeop_t>(VNODE_OPS_COUNT);
        build_vector(**sources, vector);
        *(*sources)->opv_desc_vector_p = vector;
    }
}

void vfs_opv_free(const vnodeopv_desc *const *sources)
{
    for (; *sources; sources++) {
        vnodeop_t **vector = (*sources)->opv_desc_vector_p;
        kmem_free_array(*vector, VNODE_OPS_COUNT);
        *vector = nullptr;
    }
}

static vfsops *find_type(const char *name) REQUIRES(vfs_list_lock)
{
    for (vfsops &vfs : vfs_list)
        if (strcmp(vfs.vfs_name, name) == 0)
            return &vfs;
    return nullptr;
}

int vfs_attach(vfsops *vfs)
{
    mutex_guard guard(vfs_list_lock);
    if (find_type(vfs->vfs_name))
        return EEXIST;
    // The vectors are ready before vfs_init runs, and both are done before the type is on the
    // list, where vfs_getopsbyname finds it.
    vfs_opv_init(vfs->vfs_opv_descs);
    vfs->vfs_init();
    vfs_list.push_front(vfs);
    vfs->vfs_refcount = 0;
    return 0;
}

int vfs_detach(vfsops *vfs)
{
    mutex_guard guard(vfs_list_lock);
    // References are taken under this same lock, so none can appear between this check and the
    // removal from the list.
    if (vfs->vfs_refcount > 0)
        return EBUSY;
    // Compared by address: a different type attached under the same name is not this one, and
    // stays.
    if (find_type(vfs->vfs_name) != vfs)
        return ESRCH;
    vfs_list.remove(vfs);
    vfs->vfs_done();
    vfs_opv_free(vfs->vfs_opv_descs);
    return 0;
}

vfsops *vfs_getopsbyname(const char *name)
{
    // Finding and counting are one step under the lock, so vfs_detach cannot come between them.
    // The caller gives the reference up with vfs_delref; an unknown name gives null and no
    // reference.
    mutex_guard guard(vfs_list_lock);
    vfsops *vfs = find_type(name);
    if (vfs)
        vfs->vfs_refcount++;
    return vfs;
}

void vfs_delref(vfsops *vfs)
{
    mutex_guard guard(vfs_list_lock);
    KASSERT(vfs->vfs_refcount > 0);
    vfs->vfs_refcount--;
}

void vfs_reinit()
{
    // A type may leave vfs_reinit null, unlike vfs_init and vfs_done, which are called unchecked.
    vfs_each_type([](vfsops *vfs) {
        if (vfs->vfs_reinit)
            vfs->vfs_reinit();
        return true;
    });
}
