/* What a fault has locked, and how it finds its map entry. */
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "uvm/fault/impl.h"
#include "uvm/pmap/pmap.h"

// Raises the recorded peak of resident pages, and only if the fault was in the current process's
// own map; faults in the kernel's map or another address space leave it alone.
// uvmfault_unlockall() calls this while it still holds the map lock.
void uvmfault_update_stats(fault_lookup *ufi)
{
    const proc *p = curlwp->l_proc;
    KASSERT(p != NULL);

    vmspace *space = p->p_vmspace;
    if (!space || ufi->orig_map != &space->vm_map_)
        return;
    unsigned resident = pmap_resident_count(ufi->orig_map->pmap);
    if (resident > space->vm_rsspeak)
        space->vm_rsspeak = resident;
}

/* The record says which locks are held. */
void uvmfault_unlockall(fault_lookup *ufi) UNCHECKED_LOCKS
{
    if (krwlock *lock = fault_release(&ufi->object_lock))
        rw_exit(lock);
    if (krwlock *lock = fault_release(&ufi->amap_lock))
        rw_exit(lock);
    // Last of the three, so that the peak is brought up to date before the map is let go.
    if (krwlock *lock = fault_release(&ufi->map_lock)) {
        uvmfault_update_stats(ufi);
        rw_exit(lock);
    }
}

/* The locks go with the record: see uvmfault_unlockall(). */
bool uvmfault_lookup(fault_lookup *ufi, krw_t mode) UNCHECKED_LOCKS
{
    vm_map *map = ufi->orig_map;

    for (;;) {
        if (mode == RW_WRITER)
            vm_map_lock(map);
        else
            vm_map_lock_read(map);
        ufi->map = map;
        ufi->map_lock = &map->lock;
        // On failure the map stays locked and is in the record, so the caller still has to call
        // uvmfault_unlockall().
        if (!uvm_map_lookup_entry(map, ufi->orig_rvaddr, &ufi->entry))
            return false;
        if (!(ufi->entry->entry_type & UVM_ET_SUBMAP)) {
            // What uvmfault_relock() compares later to tell whether the entry can still be used.
            ufi->map_version = map->version;
            return true;
        }
        // Read before the unlock, since the entry may change afterwards. The same address is then
        // looked up in the submap.
        map = ufi->entry->object.submap;
        uvmfault_unlockall(ufi);
    }
}

/* The lock goes with the record: see uvmfault_unlockall(). */
bool uvmfault_relock(fault_lookup *ufi) UNCHECKED_LOCKS
{
    vm_map *map = ufi->map;

    if (!map)
        return true;
    cpu_count(CPU_COUNT_RELOCKS, 1);
    vm_map_lock_read(map);
    // The entry in the record may be gone or cover something else by now. The lock is dropped
    // again and map_lock stays unset, so the record holds true.
    if (ufi->map_version != map->version) {
        vm_map_unlock_read(map);
        return false;
    }
    ufi->map_lock = &map->lock;
    cpu_count(CPU_COUNT_RELOCKS_OK, 1);
    return true;
}

bool uvm_fault_take_writer(krw_t *lock_type, krwlock *lock)
{
    KASSERT(*lock_type == rw_lock_op(lock));
    *lock_type = RW_WRITER;
    // The type already says writer, even if this fails, so a new try with the same record takes
    // the lock for writing from the start.
    const bool upgraded = rw_tryupgrade(lock);
    cpu_count(upgraded ? CPU_COUNT_UPGRADE_OK : CPU_COUNT_UPGRADE_FAIL, 1);
    return upgraded;
}
